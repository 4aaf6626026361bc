import type { Field } from './county/resource.ts';
import type { Row, Value } from './database.ts';
import type { Shape } from './shapes.ts';

/** The binary rows of bucket queries: a columns row, then one values row per record. All numbers little-endian. */

/** Codes of the value types by the type of the field; everything else travels as text. */
const CODES: Partial<Record<Field['type'], number>> = { int: 0, double: 1, bool: 3, wkt: 6, datetime: 8 };
const TEXT = 2;

const VALUES_ROW = 1;
/** 100 nanoseconds from the year 1 to 1970, and the mark of a time in UTC. */
const TICKS_TO_1970 = 621355968000000000n;
const UTC = 1n << 62n;

class Bytes {
  private buffer = Buffer.alloc(65_536);
  length = 0;

  /** The place of the next bytes, for which there is room then. */
  private next(size: number): number {
    while (this.length + size > this.buffer.length)
      this.buffer = Buffer.concat([this.buffer, Buffer.alloc(this.buffer.length)]);
    this.length += size;
    return this.length - size;
  }

  byte(value: number): void {
    const place = this.next(1);
    this.buffer[place] = value;
  }

  whole(value: number): void {
    const place = this.next(4);
    this.buffer.writeUInt32LE(value >>> 0, place);
  }

  double(value: number): void {
    const place = this.next(8);
    this.buffer.writeDoubleLE(value, place);
  }

  ticks(value: bigint): void {
    const place = this.next(8);
    this.buffer.writeBigInt64LE(value, place);
  }

  text(value: string): void {
    // One byte a character; there is no place for others.
    const text = value.replace(/[\u0100-\uffff]/g, '?');
    const place = this.next(text.length);
    this.buffer.write(text, place, 'latin1');
  }

  /** Writes something behind its length, which is only known afterwards. */
  measured(write: () => void, type = 0): void {
    const place = this.next(4);
    write();
    this.buffer.writeUInt32LE(((type << 30) | (this.length - place - 4)) >>> 0, place);
  }

  end(): Uint8Array {
    return this.buffer.subarray(0, this.length);
  }
}

/** Seven decimals, as in the texts. */
const degrees = (value: number) => Math.round(value * 1e7) / 1e7;

function writeWkb(bytes: Bytes, { kind, parts }: Shape): void {
  const single = { point: 1, line: 2, area: 3 }[kind];
  const header = (type: number) => {
    bytes.byte(1);
    bytes.whole(type);
  };
  const points = (list: number[]) => {
    for (const value of list) bytes.double(degrees(value));
  };
  const counted = (list: number[]) => {
    bytes.whole(list.length / 2);
    points(list);
  };
  if (parts.length > 1) {
    header(single + 3);
    bytes.whole(parts.length);
  }
  for (const part of parts) {
    header(single);
    if (kind === 'point') points(part[0]);
    else if (kind === 'line') counted(part[0]);
    else {
      bytes.whole(part.length);
      for (const ring of part) counted(ring);
    }
  }
}

function writeValue(bytes: Bytes, value: Value, code: number): void {
  if (value === null || value === '') return;
  if (code === 0) bytes.whole(Number(value));
  else if (code === 1) bytes.double(Number(value));
  else if (code === 3) bytes.byte(value && value !== 'false' ? 1 : 0);
  else if (code === 8) bytes.ticks(UTC + TICKS_TO_1970 + BigInt(Date.parse(String(value))) * 10_000n);
  else bytes.text(String(value));
}

/** @param shapeOf the geometry of a row */
export function writeBds(fields: Field[], rows: Row[], shapeOf: (row: Row) => Shape | null): Uint8Array {
  const bytes = new Bytes();
  const columns = fields.map(({ name, type }) => ({ name, code: CODES[type] ?? TEXT }));
  bytes.measured(() => {
    for (const { name, code } of columns) {
      bytes.whole(name.length + 1);
      bytes.text(name);
      bytes.byte(code);
    }
  });
  for (const row of rows) {
    bytes.measured(() => {
      for (const { name, code } of columns) {
        bytes.measured(() => {
          const shape = code === 6 ? shapeOf(row) : null;
          if (shape) writeWkb(bytes, shape);
          else if (code !== 6) writeValue(bytes, row[name], code);
        });
      }
    }, VALUES_ROW);
  }
  return bytes.end();
}
