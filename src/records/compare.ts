import type { OrderedHashtable } from './field-table.ts';
import { Record } from './record.ts';
import { RecordSet } from './record-set.ts';

/** Pairs being compared; one that is met again within itself counts as the same there. */
type OpenPairs = [unknown, unknown][];

function isSame(one: any, other: any, open: OpenPairs): boolean {
  if (typeof one !== typeof other) return false;
  if (typeof one !== 'object') return one === other || (Number.isNaN(one) && Number.isNaN(other));
  if (one === null || other === null) return one === other;
  if (one === other || open.some((pair) => pair[0] === one && pair[1] === other)) return true;
  open.push([one, other]);
  const areSame = haveSameContent(one, other, open);
  open.pop();
  return areSame;
}

function haveSameContent(one: any, other: any, open: OpenPairs): boolean {
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((item, i) => isSame(item, other[i], open));
  }
  if (one instanceof Date && other instanceof Date) return Object.is(one.getTime(), other.getTime());
  if (one instanceof Record) return other instanceof Record && haveSameValues(one, other, open);
  if (one instanceof RecordSet) {
    if (!(other instanceof RecordSet) || one.getCount() !== other.getCount()) return false;
    const others = other.toArray();
    return one.toArray().every((record, i) => haveSameValues(record, others[i], open));
  }
  const names = Object.keys(one);
  const otherNames = Object.keys(other);
  return (
    names.length === otherNames.length &&
    names.every((name, i) => name === otherNames[i] && isSame(one[name], other[name], open))
  );
}

/** The fields in their order, then those that were only ever written into the live field map. */
function fieldNames({ _columnNames: names, _fieldArray: values }: OrderedHashtable): string[] {
  const stored = Object.keys(values);
  return stored.length === names.length ? names : [...new Set([...names, ...stored])];
}

function haveSameValues(one: OrderedHashtable, other: OrderedHashtable, open: OpenPairs): boolean {
  const names = fieldNames(one);
  const otherNames = fieldNames(other);
  return (
    names.length === otherNames.length &&
    names.every(
      (name, i) => name === otherNames[i] && isSame(one._fieldArray[name], other._fieldArray[name], open),
    )
  );
}

/**
 * Whether two values have the same content. Objects need the same keys in the same order; records compare by their
 * field values, record sets by their records in order, dates by their instant.
 */
export function isSameObject(one: unknown, other: unknown): boolean {
  return isSame(one, other, []);
}
