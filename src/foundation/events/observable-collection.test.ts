/*
 * Runs the operations of the collection against a table, then checks how an object announces
 * writes to its properties. Each row gives the starting items, the operation, its return value,
 * the items left and the announcement, with null where there must be none. Every row gets a new
 * collection whose only listener records what it hears.
 */
import { expect, test, vi } from 'vitest';
import { ObservableCollection, ObservableObject } from './observable-collection.ts';

/**
 * Stands for a function given as a value, which `el` and `attr` refuse with false.
 */
const callback = () => {};

// Positions are announced as the caller gave them: `insert(-1, 9)` into [1, 2] puts 9 at index 1
// but announces -1. Adding an empty list or removing beyond the end changes nothing and is
// announced all the same, with an empty list of items. Sorting without a comparison goes by text,
// so 10 comes before 9.
test.each<[string, any[], (items: ObservableCollection) => unknown, unknown, any[], object | null]>([
  ['add', [], (items) => items.add('a'), 1, ['a'], { action: 0, newItems: ['a'], newStartingIndex: 0 }],
  [
    'addRange',
    [1],
    (items) => items.addRange([2, 3]),
    3,
    [1, 2, 3],
    { action: 0, newItems: [2, 3], newStartingIndex: 1 },
  ],
  [
    'addRange of nothing',
    [1],
    (items) => items.addRange([]),
    1,
    [1],
    { action: 0, newItems: [], newStartingIndex: 1 },
  ],
  ['addRange of no list', [1], (items) => items.addRange('ab' as any), 1, [1], null],
  [
    'insert from the end',
    [1, 2],
    (items) => items.insert(-1, 9),
    3,
    [1, 9, 2],
    { action: 0, newItems: [9], newStartingIndex: -1 },
  ],
  [
    'insertRange',
    [1, 2],
    (items) => items.insertRange(1, [8, 9]),
    4,
    [1, 8, 9, 2],
    { action: 0, newItems: [8, 9], newStartingIndex: 1 },
  ],
  [
    'remove',
    [1, 2, 1],
    (items) => items.remove(1),
    true,
    [2, 1],
    { action: 1, oldItems: [1], oldStartingIndex: 0 },
  ],
  ['remove of a stranger', [1], (items) => items.remove(5), false, [1], null],
  [
    'removeAt beyond the end',
    [1],
    (items) => items.removeAt(4),
    1,
    [1],
    { action: 1, oldItems: [], oldStartingIndex: 4 },
  ],
  [
    'removeAt of several',
    [1, 2, 3],
    (items) => items.removeAt(1, 5),
    1,
    [1],
    { action: 1, oldItems: [2, 3], oldStartingIndex: 1 },
  ],
  [
    'el',
    [1, 2, 3],
    (items) => items.el(1, 9),
    true,
    [1, 9, 3],
    { action: 2, oldItems: [2], oldStartingIndex: 1, newItems: [9], newStartingIndex: 1 },
  ],
  ['el outside', [1], (items) => items.el(5, 9), undefined, [1], null],
  ['el with a function', [1], (items) => items.el(0, callback), false, [1], null],
  ['clear', [], (items) => items.clear(), undefined, [], { action: 4 }],
  ['sort', [9, 10], (items) => items.sort(), undefined, [10, 9], { action: 4 }],
  ['sort by nothing', [9, 10], (items) => items.sort(null), undefined, [10, 9], { action: 4 }],
  ['reverse', [1, 2], (items) => items.reverse(), undefined, [2, 1], { action: 4 }],
])('%s announces its change', (_name, start, change, result, items, announced) => {
  const collection = new ObservableCollection(start);
  const changes: any[] = [];
  collection.collectionChanged.addCallback((event) => {
    // The length must be up to date by the time callbacks run. `_notify` catches a failure here,
    // but the push is then skipped, so the comparison of `changes` at the end fails.
    expect(event.sender.length).toBe(items.length);
    changes.push(event);
  });
  expect(change(collection)).toEqual(result);
  expect(collection.toArray()).toEqual(items);
  // Comparing the whole list also catches a double announcement, say from `remove`, which works
  // through `removeAt`.
  expect(changes).toEqual(announced ? [{ sender: collection, ...announced }] : []);
});

test('a property announces every write, and common names are refused', () => {
  const object = new ObservableObject();
  const changed = vi.fn();
  object.propertyChanged.addCallback(changed);
  expect([object.attr('title', 'A'), object.attr('title', 'A'), object.attr('title')]).toEqual([
    true,
    true,
    'A',
  ]);
  expect([object.attr('toString', 'B'), object.attr('title', callback)]).toEqual([undefined, false]);
  // The second write of 'A' counts although it changes nothing; the read and the two refused
  // writes announce nothing.
  expect(changed).toHaveBeenCalledTimes(2);
});
