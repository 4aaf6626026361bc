import { Qel } from '../names/names.ts';
import { ApplicationObjectNames, registryOf } from '../registries/application-objects.ts';
import { error } from './log.ts';
import { getRootElement } from './map-element.ts';

export interface Unit {
  /** The unit into which all units of the category are converted; its entry names itself. */
  standardUnit: string;
  /** How many standard units one of this unit is. */
  factor: number;
  category: string;
}

interface Amount {
  value: number | null;
  unit: string | null;
}

interface FailedConversion {
  value: -1;
  unit: '';
  error: unknown;
}

/** The conversion table, which configuration registers as "conversionTable". */
function conversionTable(registry: any): Record<string, Unit> | undefined {
  return registry?.getObjectByName?.('conversionTable') ?? undefined;
}

function entryOf(table: Record<string, Unit> | undefined, unit: string): Unit | undefined {
  return table && Object.hasOwn(table, unit) ? table[unit] : undefined;
}

function sameUnit(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}

/** The value in the standard unit of its kind; as it came when the table doesn't know the unit. */
export function normalizeUnit(amount: { value?: unknown; unit?: unknown }, registry: unknown): Amount {
  const value = typeof amount?.value === 'number' ? amount.value : null;
  const unit = typeof amount?.unit === 'string' && amount.unit ? amount.unit : null;
  const entry = unit === null ? undefined : entryOf(conversionTable(registry), unit);
  if (entry && value !== null) return { value: value * entry.factor, unit: entry.standardUnit };
  error('normalizeValue: Error. Could not normalize value; returning original values.');
  error('Missing one or more required parameters.');
  return { value, unit };
}

/** The amount in another unit of the same kind. */
export function convertUnit(
  amount: unknown,
  sourceUnit: unknown,
  targetUnit: unknown,
  registry: unknown,
): Amount | FailedConversion {
  if (
    typeof amount !== 'number' ||
    typeof sourceUnit !== 'string' ||
    typeof targetUnit !== 'string' ||
    typeof registry !== 'object' ||
    !registry
  ) {
    return { value: -1, unit: '', error: 'Missing one or more parameters or they are of the wrong type.' };
  }
  if (sameUnit(sourceUnit, targetUnit)) return { value: amount, unit: sourceUnit };
  const normalized = normalizeUnit({ value: amount, unit: sourceUnit }, registry);
  if (sameUnit(normalized.unit ?? '', targetUnit)) return normalized;

  const table = conversionTable(registry);
  const source = entryOf(table, normalized.unit ?? '');
  const target = entryOf(table, targetUnit);
  const failure = conversionFailure(normalized.unit, source, target);
  if (failure === undefined) return { value: normalized.value! / target!.factor, unit: targetUnit };
  error('convertValue: Error. Could not convert value.');
  return { value: -1, unit: '', error: failure };
}

function conversionFailure(normalizedUnit: string | null, source?: Unit, target?: Unit): string | undefined {
  if (!source || !target) {
    return 'originalUnit or convertedUnit are not strings that match any name-value pair on the conversion table.';
  }
  if (source.standardUnit !== normalizedUnit) {
    return 'Failed to recieve a normalized unit from Qel.Util.normalizeUnit.';
  }
  if (source.category !== target.category) {
    return 'Cannot convert a unit to a different category of measurement.';
  }
  return undefined;
}

/** The lightbox in which the page shows the results grid. */
interface GridLightbox {
  /** The link that opens it. */
  element: HTMLElement;
  wrapper?: HTMLElement;
  content?: HTMLElement;
  /** Fits the lightbox to its content again. */
  fit?(): void;
}

function setSize(element: HTMLElement, height: number, width: number): void {
  element.style.height = `${height}px`;
  element.style.width = `${width}px`;
}

/** The results grid: tabs with one grid each. */
export interface GridObject {
  getCount(): number;
  hasActiveTab(): boolean;
  getTabByIndex(index: number): { grid?: { resize(): void; setSizes?(): void } };
}

/** Fits the results grid, which the page registers as "gridObject", to the screen of the phone. */
export function resizeGrid(map: any, lightbox?: GridLightbox | null, gridContainerId?: string): void {
  if (Qel.CommandContext?.appVersion !== 'mobile') return;
  const registry = registryOf(map);
  const gridObject = registry?.getObjectByName(ApplicationObjectNames.GRID_OBJECT);
  if (!gridObject) return;
  const grids = Array.from(
    { length: gridObject.getCount() },
    (_, index) => gridObject.getTabByIndex(index).grid,
  );
  for (const grid of grids) grid?.resize();

  const page = document.documentElement;
  const isPortrait = (screen.orientation?.angle ?? 0) % 180 === 0;
  const height = isPortrait ? getRootElement(map).clientHeight - 20 : page.clientHeight - 100;
  const width = page.clientWidth - 100;
  const container = registry?.getObjectByName(ApplicationObjectNames.RESULTS_LIST_CONTAINER);
  if (container) {
    setSize(container, height, width);
    for (const box of container.querySelectorAll<HTMLElement>('.gridbox'))
      setSize(box, height - 50, width - 50);
  }
  if (!lightbox) return;

  for (const part of [lightbox.wrapper, lightbox.content]) if (part) part.style.width = 'auto';
  lightbox.fit?.();
  lightbox.element.setAttribute('href', `#${gridContainerId}`);
  lightbox.element.classList.add('surfaceEditor');
  lightbox.element.click();
  const gridParent = document.getElementById(gridContainerId ?? '')?.parentElement;
  if (gridParent) gridParent.style.padding = '1px';
  if (!gridObject.hasActiveTab()) return;
  setTimeout(() => {
    for (const grid of grids) {
      grid?.setSizes?.();
      grid?.resize();
    }
  }, 100);
}
