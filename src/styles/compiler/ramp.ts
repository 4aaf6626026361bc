import { readConfiguredDate, readDateText } from '../../records/answers/date-texts.ts';
import { readShapeOverrides, type ShapeOverrides } from './shape-overrides.ts';
import { attributeOf, attributesOf, childrenOf } from './style-document.ts';

type DataValue = string | number | Date | null;

export interface RampEntry {
  dataValue: DataValue;
  styleValue: string | null;
  /** Only where the ramp chooses among images. */
  overrides?: ShapeOverrides;
}

/** What a ramp chooses for a record; nothing when it leaves the record's style as it is. */
export type Choice = Pick<RampEntry, 'styleValue' | 'overrides'> | undefined;

const NUMBER = /^(-?\d*\.?\d+)?$/;

function numberOrNull(value: number): number | null {
  return Number.isNaN(value) ? null : value;
}

/** What a data value becomes. One that says nothing in its type stands for records without a value. */
function readerOf(dataType: string): (text: string | null) => DataValue {
  switch (dataType) {
    case 'string':
      return (text) => text;
    case 'double':
      return (text) => numberOrNull(Number.parseFloat(text ?? ''));
    case 'date':
      return (text) => (text ? readConfiguredDate(text) : null);
    default:
      return (text) => numberOrNull(Number.parseInt(text ?? '', 10));
  }
}

function dataTypeOf(element: Element, method: string, entries: readonly Element[]): string {
  const declared = attributeOf(element, 'dataType');
  if (declared) return declared.toLowerCase();
  if (method === 'distinct') return 'string';
  const first = attributeOf(entries[0], 'dataValue');
  return first !== null && NUMBER.test(first) ? 'double' : 'date';
}

/** The key under which a value is found among distinct ones: the same for equal values of the same type only. */
function distinctKey(value: unknown): unknown {
  return value instanceof Date ? `date ${value.getTime()}` : value;
}

/** A colour between two of the form "#RRGGBB". */
function blendColours(lower: string, upper: string, fraction: number): string {
  const channels = [1, 3, 5].map((start) => {
    const from = Number.parseInt(lower.slice(start, start + 2), 16);
    const to = Number.parseInt(upper.slice(start, start + 2), 16);
    const channel = Math.round(from + (to - from) * fraction);
    return Math.min(255, Math.max(0, channel)).toString(16).padStart(2, '0');
  });
  return `#${channels.join('')}`;
}

function blend(lower: string, upper: string, fraction: number): string {
  if (lower.startsWith('#')) return blendColours(lower, upper, fraction);
  const from = Number.parseFloat(lower);
  const value = from + (Number.parseFloat(upper) - from) * fraction;
  if (Number.isNaN(value)) return lower;
  return String(value < 1 ? Math.round(value * 100) / 100 : Math.round(value));
}

/** Chooses a rendering property by the value of a record's field. */
export class Ramp {
  readonly dataItem: string;
  /** The rendering property that is chosen. */
  styleItem: string;
  readonly method: string;
  readonly entries: RampEntry[];
  readonly isAscending: boolean;
  /** Serves records without a value, which the data service tells as an empty text and the device as null. */
  private readonly emptyEntry: RampEntry | undefined;
  /** The entries that serve records with a value. */
  private readonly valued: readonly RampEntry[];
  private readonly distinct = new Map<unknown, RampEntry>();
  private readonly hasDates: boolean;

  constructor(element: Element, styleItem: string) {
    const method = attributeOf(element, 'method')?.toLowerCase();
    const entryElements = childrenOf(element, 'RampEntry');
    if (!method || entryElements.length === 0)
      throw new Error('A ramp of the style has no method or no entry');
    this.method = method;
    this.styleItem = styleItem;
    this.dataItem = attributeOf(element, 'dataItem') ?? '';
    const dataType = dataTypeOf(element, method, entryElements);
    const readData = readerOf(dataType);
    this.hasDates = dataType === 'date';
    this.entries = entryElements.map((entry) => this.readEntry(entry, readData));

    const last = this.entries[this.entries.length - 1];
    const nullEntry = last.dataValue === null ? last : undefined;
    this.valued = nullEntry ? this.entries.slice(0, -1) : this.entries;
    this.isAscending =
      method === 'distinct' ||
      (this.valued.length > 0 && this.valued[0].dataValue! < this.valued[this.valued.length - 1].dataValue!);
    for (const entry of this.valued) {
      const key = distinctKey(entry.dataValue);
      if (!this.distinct.has(key)) this.distinct.set(key, entry);
    }
    this.emptyEntry = this.distinct.get('') ?? nullEntry;
  }

  private readEntry(element: Element, readData: (text: string | null) => DataValue): RampEntry {
    const styleValue = attributeOf(element, 'styleValue');
    const entry: RampEntry = {
      dataValue: readData(attributeOf(element, 'dataValue')),
      styleValue: styleValue === 'NULL' ? null : styleValue,
    };
    if (this.styleItem === 'STROKE_DASHARRAY')
      entry.styleValue = entry.styleValue?.replaceAll(' ', ',') ?? null;
    if (this.styleItem === 'IMAGE' && this.method !== 'smooth_linear') {
      const others = attributesOf(element).filter(([name]) => !/^(dataValue|styleValue|label)$/.test(name));
      entry.overrides = readShapeOverrides(others);
    }
    return entry;
  }

  /** Hot: every ramp for every record that is drawn. */
  choose(recordValue: any): Choice {
    const value = this.hasDates && typeof recordValue === 'string' ? readDateText(recordValue) : recordValue;
    if (value == null || value === '') return this.emptyEntry;
    if (this.method === 'distinct') return this.distinct.get(distinctKey(value));
    if (this.method === 'smooth_linear') return this.interpolate(value);
    const next = this.findBeyond(value, 1);
    return this.valued[(next < 0 ? this.valued.length : next) - 1];
  }

  /** The position of the first entry that the value has not reached; -1 when it has reached all. */
  private findBeyond(value: any, start: number): number {
    const { valued, isAscending } = this;
    for (let index = start; index < valued.length; index++) {
      const { dataValue } = valued[index];
      if (dataValue === null) continue;
      if (isAscending ? value < dataValue : value > dataValue) return index;
    }
    return -1;
  }

  private interpolate(value: any): Choice {
    const next = this.findBeyond(value, 0);
    if (next <= 0) return this.valued[next < 0 ? this.valued.length - 1 : 0];
    const [lower, upper] = this.isAscending ? [next - 1, next] : [next, next - 1];
    const from = this.valued[lower];
    const to = this.valued[upper];
    const fraction = (value - Number(from.dataValue)) / (Number(to.dataValue) - Number(from.dataValue));
    const canBlend = from.styleValue !== null && to.styleValue !== null && Number.isFinite(fraction);
    if (!canBlend) return from;
    return { styleValue: blend(from.styleValue!, to.styleValue!, fraction) };
  }
}
