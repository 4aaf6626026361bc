/*
 * Tries isSameObject on pairs of values, from plain numbers to records, record sets and objects
 * that hold themselves. It is stricter than the comparison of field contents: types must match,
 * null differs from undefined, and the order of keys counts.
 */
import { expect, test } from 'vitest';
import { isSameObject } from './compare.ts';
import { Record } from './record.ts';
import { RecordSet } from './record-set.ts';

function recordOf(values: { [name: string]: unknown }): Record {
  const record = new Record();
  record.setVals(values);
  return record;
}

function setOf(...records: Record[]): RecordSet {
  const set = new RecordSet();
  set.addRecordCollection(records);
  return set;
}

/**
 * Without the list of open pairs, comparing two such objects would follow self without end.
 */
function ringOf(value: unknown): unknown {
  const ring: any = { value };
  ring.self = ring;
  return ring;
}

// Joined, the keys of both objects in the fifth case read abc, so names are compared one by one.
// Dates need their instants compared, as they have no keys that could differ.
test.each([
  ['not a number twice', Number.NaN, Number.NaN, true],
  ['a number and its text', 0, '0', false],
  ['null and nothing', null, undefined, false],
  ['the same keys in another order', { a: 1, b: 2 }, { b: 2, a: 1 }, false],
  ['keys that only look the same when joined', { ab: 1, c: 2 }, { a: 1, bc: 2 }, false],
  ['a list and an object with its positions', ['x'], { 0: 'x' }, true],
  ['lists that differ inside', [1, [2]], [1, [3]], false],
  ['two days', new Date(0), new Date(1), false],
  ['one instant', new Date(5), new Date(5), true],
  ['records with the same values', recordOf({ A: [1] }), recordOf({ A: [1] }), true],
  ['records with other values', recordOf({ A: 1 }), recordOf({ A: 2 }), false],
  ['a record and a plain object', recordOf({}), {}, false],
  ['sets with the same records', setOf(recordOf({ _QEL_ID: 1 })), setOf(recordOf({ _QEL_ID: 1 })), true],
  ['sets of another length', setOf(recordOf({ _QEL_ID: 1 })), setOf(), false],
  ['objects that hold themselves', ringOf(1), ringOf(1), true],
  ['objects that hold themselves and differ', ringOf(1), ringOf(2), false],
])('comparing %s', (_what, one, other, isSame) => {
  expect(isSameObject(one, other)).toBe(isSame);
});
