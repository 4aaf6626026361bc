import { onThisClock } from '../foundation/util/clock-face.ts';
import { clone } from '../foundation/util/copies.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import { readDateText } from './answers/date-texts.ts';
import { NUMBER_TYPES } from './answers/number-texts.ts';
import { isSameObject } from './compare.ts';
import { ValueMap } from './field-table.ts';
import type { Record } from './record.ts';

/** Undefined, null, an empty text and an empty list or table are all no value; so are a date and a number that are none. */
function isNothing(value: any): boolean {
  if (value == null || value === '' || Number.isNaN(value)) return true;
  if (value instanceof Date) return Number.isNaN(value.getTime());
  return isPlain(value) && Object.keys(value).length === 0;
}

/** A list or a table, which is changed in place, and has no text of its own. */
function isPlain(value: any): boolean {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return Array.isArray(value) || !prototype || !Object.getPrototypeOf(prototype);
}

/** The data service keeps whole seconds. */
function secondOf(value: any): number | undefined {
  const date = typeof value === 'string' ? readDateText(value) : value;
  if (date === null) return undefined;
  return Math.floor(Number(date instanceof Date ? onThisClock(date) : date) / 1000);
}

const isShape = (value: any): boolean => typeof value?.getBounds === 'function';

function shapeText(value: any): string {
  return String(typeof value === 'string' ? (readWkt(value) ?? value) : value);
}

function fromJson(value: any): any {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

function isSamePlain(one: any, other: any): boolean {
  if (!isPlain(one) || !isPlain(other) || Array.isArray(one) !== Array.isArray(other)) return false;
  if (Array.isArray(one) && one.length !== other.length) return false;
  return [...new Set([...Object.keys(one), ...Object.keys(other)])].every((name) =>
    isSameContent(one[name], other[name]),
  );
}

/**
 * Whether two values of a field say the same: lists and tables by what is in them, dates by their moment, shapes by their text.
 * "No value" has many forms. With a data type, a number is also the same as any text of it.
 */
export function isSameContent(one: any, other: any, dataType?: string): boolean {
  if (one === other) return true;
  if (isNothing(one) || isNothing(other)) return isNothing(one) && isNothing(other);
  if (one instanceof Date || other instanceof Date) return secondOf(one) === secondOf(other);
  if (isPlain(one) || isPlain(other)) return isSamePlain(fromJson(one), fromJson(other));
  if (isShape(one) || isShape(other)) return shapeText(one) === shapeText(other);
  if (typeof one === 'object' || typeof other === 'object') return isSameObject(one, other);
  if (NUMBER_TYPES.has(dataType!) && String(one).trim() && String(other).trim()) {
    const [first, second] = [Number(one), Number(other)];
    if (!Number.isNaN(first) && !Number.isNaN(second)) return first === second;
  }
  const isYes = (value: unknown) => /^(1|true)$/i.test(String(value));
  if (dataType === 'bool') return isYes(one) === isYes(other);
  return String(one) === String(other);
}

/** Hot: a record of an answer that nobody else has yet. Of its values only lists and tables are changed in place. */
export function noteNew(record: Record): void {
  const values = record._fieldArray;
  record._asRead = values;
  for (const name in values) {
    if (!isPlain(values[name])) continue;
    record._beforeChange();
    record._asRead[name] = clone(values[name]);
  }
}

/**
 * What the record holds now is what it was read or last stored with. Called after a save is kept, and by whoever lays unsent edits
 * over a record that was just read. With `names` this goes for these fields alone, and `values` may tell what they were read with.
 */
export function noteAsRead(
  record: Record,
  names?: readonly string[],
  values: ValueMap = record._fieldArray,
): void {
  // Copies of the record share the former one.
  const asRead: ValueMap = Object.assign(new ValueMap(), names && record._asRead);
  for (const name of names ?? record.getNames()) asRead[name] = clone(values[name]);
  record._asRead = asRead;
}

/**
 * The names of the fields that differ from what the record was read or last stored with, whoever has changed them; null when nobody
 * knows how it was read. Calculated fields are none of them, nor are fields that the record no longer has: it says nothing of those.
 */
export function changedFields(record: Record): string[] | null {
  const former = record._asRead;
  if (!former) return null;
  if (former === record._fieldArray) return [];
  return record
    .getNames()
    .filter(
      (name) =>
        !record._calculatedFields?.has(name) &&
        !isSameContent(former[name], record._fieldArray[name], record.getDataTypeByName(name)),
    );
}

/** The record as it was read or last stored, as far as anybody knows: an undo of what is stored now goes back to that. */
export function asItWas(record: Record): Record {
  const former = record.clone();
  for (const [name, value] of Object.entries(valuesAsRead(record) ?? {})) former.val(name, clone(value));
  return former;
}

/** What the changed fields were read or last stored with, null for no value; null when nobody knows it. */
export function valuesAsRead(record: Record): ValueMap | null {
  const changed = changedFields(record);
  return changed && Object.fromEntries(changed.map((name) => [name, record._asRead![name] ?? null]));
}
