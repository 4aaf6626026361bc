/*
 * Holds the ordered table to its main rule: a name has one position, and positions run from 0
 * without gaps after inserting and removing. The types kept per name and the lookup without regard
 * to case are covered too. Each test fills a table of its own.
 */
import { expect, test } from 'vitest';
import { OrderedHashtable } from './field-table.ts';

function tableOf(...names: string[]): OrderedHashtable {
  const table = new OrderedHashtable();
  for (const name of names) table.setByName(name, `value of ${name}`);
  return table;
}

// An index beyond the end appends: with three names, 5 gives 4, while D then stands at position 3.
// A negative index or a known name gives -1 and changes nothing.
test.each([
  ['before the beginning', -1, 'D', -1, 'ABC'],
  ['beyond the end', 5, 'D', 4, 'ABCD'],
  ['in the middle', 1, 'D', 1, 'ADBC'],
  ['where the name already stands', 0, 'A', -1, 'ABC'],
])('inserting %s keeps names and positions together', (_where, index, name, result, order) => {
  const table = tableOf('A', 'B', 'C');
  expect(table.insertAtIndex(index, name, 'new')).toBe(result);
  expect(table.getNames().join('')).toBe(order);
  expect(table.getNames().map((known) => table.getIndexByName(known))).toEqual([...order].map((_, i) => i));
  expect(table.getByName('A')).toBe('value of A');
});

test('removed names are gone, and those behind them move up', () => {
  const table = tableOf('A', 'B', 'C', 'D');
  expect(table.remove('B')).toBe(1);
  expect(table.remove('B')).toBe(-1);
  expect(table.getByIndex(1)).toBe('value of C');
  // A is gone although the call throws: names removed before the failing one are not put back.
  expect(() => table.removeAll(['A', 'X'])).toThrow(
    'GridControl.removeAll: failed to remove X\n\twhen removing: A,X',
  );
  expect(table.getNames()).toEqual(['C', 'D']);
  expect(table.getIndexByName('D')).toBe(1);
  expect(table.getByIndex(2)).toBeUndefined();
});

test('the first type of a name stays, also when the table is emptied', () => {
  const table = new OrderedHashtable();
  table.setByName('GEOMETRY', null, 'wkt');
  table.setByName('GEOMETRY', null, 'string');
  table.clear();
  table.setByName('GEOMETRY', 1, 'int');
  // The type is kept under its field type's name, so wkt reads back as geometry.
  expect(table.getDataTypeByName('GEOMETRY')).toBe('geometry');
  expect(table.getCount()).toBe(1);
});

test('a name is found without regard to case, the first one first', () => {
  const table = tableOf('Apn', 'APN');
  expect(table.getByNameCaseInsensitive('apn')).toBe('value of Apn');
  expect(table.getByNameCaseInsensitive('owner')).toBeUndefined();
});
