import { QelEvent } from '../../foundation/events/event.ts';
import { localTime } from '../../records/answers/date-texts.ts';
import { type ShapeBuilder, ShapeKind } from '../flat-shapes.ts';
import { wkbReader } from './wkb-reader.ts';

/**
 * The data service's binary rows: a columns row, then one values row per record. A row is four bytes that hold its
 * type (the upper two bits) and the length of the rest; all numbers are little-endian.
 */

/** Names of the row types by their number. */
const BDS_ROW_HEADER_TYPES = ['column', 'value', 'exception', 'stringException'] as const;

/** Names of the value types by their code. */
const BDS_FIELD_TYPES = [
  'int',
  'double',
  'char',
  'bool',
  'byte',
  'uint',
  'wkb',
  'esrishape',
  'datetime',
  'long',
] as const;

const HEADER_LENGTH = 4;

interface RowEvents {
  columns: QelEvent<Uint8Array>;
  values: QelEvent<Uint8Array>;
  error: QelEvent<Uint8Array | Error>;
  readable: QelEvent<void>;
}

/** Cuts a stream into rows and announces each, its header included. The rows are parts of the given bytes. */
export class BdsRowReader {
  canRead = false;
  private held: Uint8Array<ArrayBufferLike> = new Uint8Array(0);
  private hasFailed = false;
  private readonly events: RowEvents = {
    columns: new QelEvent(),
    values: new QelEvent(),
    error: new QelEvent(),
    readable: new QelEvent(),
  };

  on(name: 'columns' | 'values', callback: (row: Uint8Array) => void): void;
  on(name: 'error', callback: (row: Uint8Array | Error) => void): void;
  on(name: 'readable', callback: () => void): void;
  on(name: keyof RowEvents, callback: (row: any) => void): void {
    this.events[name].addCallback(callback);
  }

  /** Whether bytes are left that are no whole row. */
  isCutOff(): boolean {
    return this.held.length > 0;
  }

  next(): void {
    this.canRead = true;
    this.events.readable._notify();
  }

  /** Takes the next piece of the stream; after an error row, nothing more. */
  read(bytes: Uint8Array): void {
    if (this.hasFailed) return;
    let rest = bytes;
    if (this.held.length) {
      rest = new Uint8Array(this.held.length + bytes.length);
      rest.set(this.held);
      rest.set(bytes, this.held.length);
    }
    const view = new DataView(rest.buffer, rest.byteOffset, rest.byteLength);
    let start = 0;
    while (start + HEADER_LENGTH <= rest.length) {
      const header = view.getUint32(start, true);
      const end = start + HEADER_LENGTH + (header & 0x3fffffff);
      if (end > rest.length) break;
      this.announce(BDS_ROW_HEADER_TYPES[header >>> 30], rest.subarray(start, end));
      start = end;
    }
    this.held = rest.subarray(start);
  }

  private announce(type: (typeof BDS_ROW_HEADER_TYPES)[number], row: Uint8Array): void {
    if (type === 'column') this.events.columns._notify(row);
    else if (type === 'value') this.events.values._notify(row);
    else {
      this.hasFailed = true;
      this.events.error._notify(type === 'stringException' ? row : new Error('row type 2 not supported!'));
    }
  }
}

/** The message of a string exception row. */
export function messageOf(row: Uint8Array): string {
  return textOf(row.subarray(HEADER_LENGTH));
}

export interface BdsColumn {
  name: string;
  /** The code of the value type. */
  type: number;
}

export type BdsRow = { [field: string]: unknown };

/** The field whose geometry is collected flat. */
const GEOMETRY = 'GEOMETRY';

/** Turns rows into column lists and field maps. */
export class BdsFormatter {
  private columns: BdsColumn[] | null = null;

  /**
   * @param shapes collects the rows' own geometries, one shape a row, in place of their text; what can't be flat stays
   * a text
   */
  constructor(
    _lazyGeometry = false,
    _keyFields: string[] | null = null,
    _toWkt = true,
    private readonly shapes: ShapeBuilder | null = null,
  ) {}

  /** Whether the rows have a geometry at all. */
  hasGeometry(): boolean {
    return this.columns?.some(({ name, type }) => name === GEOMETRY && type === 6) ?? false;
  }

  /** One entry per row: a column list or a field map. */
  deserialize(chunk: Uint8Array | null | undefined, _toJson = true): (BdsColumn[] | BdsRow)[] | null {
    if (!chunk?.length) return null;
    const view = new DataView(chunk.buffer, chunk.byteOffset, chunk.byteLength);
    const found: (BdsColumn[] | BdsRow)[] = [];
    let start = 0;
    while (start + HEADER_LENGTH <= chunk.length) {
      const header = view.getUint32(start, true);
      const from = start + HEADER_LENGTH;
      const end = from + (header & 0x3fffffff);
      if (end > chunk.length) throw new Error('BDS: a row runs past its end');
      if (header >>> 30 === 0) {
        this.columns = readColumns(chunk, view, from, end);
        found.push(this.columns);
      } else if (header >>> 30 === 1) found.push(this.readValues(chunk, view, from, end));
      start = end;
    }
    return found;
  }

  private readValues(bytes: Uint8Array, view: DataView, from: number, end: number): BdsRow {
    if (!this.columns) throw new Error('Columns must be deserialized first.');
    const shapesBefore = this.shapes?.length ?? 0;
    try {
      const row: BdsRow = {};
      let offset = from;
      for (const { name, type } of this.columns) {
        const length = view.getUint32(offset, true);
        offset += 4;
        if (offset + length > end)
          throw new Error(`BDS: the value of "${name}" runs past the end of its row`);
        if (length === 0) row[name] = '';
        else if (this.shapes && type === 6 && name === GEOMETRY) {
          if (!wkbReader.addTo(this.shapes, view, offset, offset + length))
            row[name] = readValue(type, bytes, view, offset, length);
        } else row[name] = readValue(type, bytes, view, offset, length);
        offset += length;
      }
      // A row without a flat geometry keeps its place among them.
      if (this.shapes?.length === shapesBefore) this.shapes.beginShape(ShapeKind.none);
      return row;
    } catch (failure) {
      this.shapes?.cutTo(shapesBefore);
      throw failure;
    }
  }
}

function readColumns(bytes: Uint8Array, view: DataView, from: number, end: number): BdsColumn[] {
  const columns: BdsColumn[] = [];
  let offset = from;
  while (offset < end) {
    const length = view.getUint32(offset, true);
    const typeAt = offset + 3 + length;
    if (length < 1 || typeAt >= end) throw new Error('BDS: a column runs past the end of its row');
    columns.push({ name: textOf(bytes.subarray(offset + 4, typeAt)), type: bytes[typeAt] });
    offset = typeAt + 1;
  }
  return columns;
}

/** Hot: every value of every record but the geometries. */
function readValue(type: number, bytes: Uint8Array, view: DataView, offset: number, length: number): unknown {
  switch (type) {
    case 0:
      return view.getInt32(offset, true);
    case 1:
      return view.getFloat64(offset, true);
    case 2:
      return textOf(bytes.subarray(offset, offset + length));
    case 3:
      return bytes[offset] !== 0;
    case 4:
      return bytes[offset];
    case 5:
      return view.getUint32(offset, true);
    case 6:
      return wkbReader.toWKT(bytes.subarray(offset, offset + length));
    case 8:
    case 11:
      return dateOf(view.getBigInt64(offset, true));
    case 9:
      return Number(view.getBigInt64(offset, true));
    default:
      throw new Error(`Type not supported! (${BDS_FIELD_TYPES[type] ?? type})`);
  }
}

/** More characters than that don't fit into one call. */
const MOST_CHARACTERS = 8192;

/** One character a byte. */
function textOf(bytes: Uint8Array): string {
  if (bytes.length <= MOST_CHARACTERS) return String.fromCharCode.apply(null, bytes as unknown as number[]);
  let text = '';
  for (let i = 0; i < bytes.length; i += MOST_CHARACTERS) {
    text += textOf(bytes.subarray(i, i + MOST_CHARACTERS));
  }
  return text;
}

const UTC_BIT = 2n ** 62n;
/** The year 1970 in ticks of 100 nanoseconds since the year 1. */
const TICKS_TO_1970 = 621355968000000000n;

/** Databases tell no zone with most dates. Such a one is the same day wherever the device is. */
function dateOf(ticks: bigint): Date {
  const isUniversal = ticks >= UTC_BIT;
  const plain = isUniversal ? ticks - UTC_BIT : ticks;
  const date = new Date(Number((plain - TICKS_TO_1970) / 10_000n));
  if (isUniversal) return date;
  const day = [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()] as const;
  const time = [date.getUTCHours(), date.getUTCMinutes(), date.getUTCSeconds(), date.getUTCMilliseconds()];
  return localTime(...day, ...time);
}
