export const FEET_PER_METER = 3.280839895;
export const SQUFEET_PER_SQUMETER = 10.763910417;

/** Units of one kind in order. Each step divides what the steps before it have left. */
interface UnitLadder {
  steps: number[];
  /** Below its cut-off a value is told in this unit; the last unit has none. */
  cutoffs: number[];
  labels: string[];
}

/** What a measurement style says about units. */
interface UnitProperties {
  units?: string;
  significantDigits?: number | string;
  lengthUnitSteps?: string;
  lengthUnitCutoffs?: string;
  lengthUnitLabels?: string;
  areaUnitSteps?: string;
  areaUnitCutoffs?: string;
  areaUnitLabels?: string;
}

const SQUARE_FEET_PER_ACRE = 43_560;

/** Serve where a style names no units. */
const FEET_AND_MILES: UnitLadder = { steps: [1, 5280], cutoffs: [5280], labels: ['ft', 'mi'] };
const FEET_AND_ACRES: UnitLadder = {
  steps: [1, SQUARE_FEET_PER_ACRE],
  cutoffs: [SQUARE_FEET_PER_ACRE],
  labels: ['sq ft', 'ac'],
};
const METRES: UnitLadder = { steps: [1, 1000], cutoffs: [1000], labels: ['m', 'km'] };
const SQUARE_METRES: UnitLadder = { steps: [1, 10_000], cutoffs: [10_000], labels: ['sq m', 'ha'] };
const DEFAULT_DIGITS = 3;

/** Gives nothing for steps that are no numbers to divide by. */
function readLadder(
  steps: string | undefined,
  cutoffs: string | undefined,
  labels: string | undefined,
): UnitLadder | null {
  const numbers = (text: string | undefined) =>
    String(text ?? '')
      .split(',')
      .filter((part) => part.trim() !== '')
      .map(Number);
  const ladder = {
    steps: numbers(steps),
    cutoffs: numbers(cutoffs),
    labels: String(labels ?? '')
      .split(',')
      .map((label) => label.trim()),
  };
  return ladder.steps.length > 0 && ladder.steps.every((step) => step > 0) ? ladder : null;
}

/** The first unit in which the value stays below the cut-off, else the last. */
function unitFor(value: number, { steps, cutoffs }: UnitLadder): number {
  let rest = value;
  for (let unit = 0; unit < steps.length; unit++) {
    rest /= steps[unit];
    if (!(unit in cutoffs) || rest < cutoffs[unit]) return unit;
  }
  return steps.length - 1;
}

/** Halves are rounded up, and zeros at the end left out. */
export function withDigits(value: number, digits: number): string {
  if (value === 0 || !Number.isFinite(value)) return String(value);
  const [, exponent] = value.toExponential().split('e');
  const shift = digits - 1 - Number(exponent);
  const rounded =
    shift >= 0
      ? Math.round(value * 10 ** shift) / 10 ** shift
      : Math.round(value / 10 ** -shift) * 10 ** -shift;
  return String(rounded);
}

/** Writes measures in the units of a style. */
export class MeasureTexts {
  private readonly lengths: UnitLadder;
  private readonly areas: UnitLadder;
  private readonly lengthFactor: number;
  private readonly areaFactor: number;
  private readonly digits: number;

  constructor(properties: UnitProperties) {
    const isMetric = String(properties.units).toLowerCase() === 'meters';
    this.lengthFactor = isMetric ? 1 : FEET_PER_METER;
    this.areaFactor = isMetric ? 1 : SQUFEET_PER_SQUMETER;
    this.lengths =
      readLadder(properties.lengthUnitSteps, properties.lengthUnitCutoffs, properties.lengthUnitLabels) ??
      (isMetric ? METRES : FEET_AND_MILES);
    this.areas =
      readLadder(properties.areaUnitSteps, properties.areaUnitCutoffs, properties.areaUnitLabels) ??
      (isMetric ? SQUARE_METRES : FEET_AND_ACRES);
    this.digits = Number.parseInt(String(properties.significantDigits), 10) || DEFAULT_DIGITS;
  }

  /** The unit for lengths up to that many metres, so that all lengths of one drawing are told in the same. */
  lengthUnit(metres: number): number {
    return unitFor(metres * this.lengthFactor, this.lengths);
  }

  length(metres: number, unit: number): string {
    return this.write(metres * this.lengthFactor, unit, this.lengths);
  }

  /** Each area is told in its own unit. */
  area(squareMetres: number): string {
    const value = squareMetres * this.areaFactor;
    return this.write(value, unitFor(value, this.areas), this.areas);
  }

  private write(value: number, unit: number, { steps, labels }: UnitLadder): string {
    const inUnit = steps.slice(0, unit + 1).reduce((rest, step) => rest / step, value);
    return `${withDigits(inUnit, this.digits)} ${labels[unit] ?? ''}`.trimEnd();
  }
}
