/*
 * Checks that emptying a slot leaves the handles of the other observers valid, and that unusable
 * names or callbacks get no handle.
 */
import { expect, test } from 'vitest';
import { IndexedCallbacks } from './indexed-callbacks.ts';

test.each([
  ['one by its index', 0, 'bc'],
  ['one by the text of its index', '1', 'ac'],
  ['none for an index outside the list', 7, 'abc'],
  ['all without an index', undefined, ''],
])('removal empties %s, and the other indexes stay valid', (_what, index, left) => {
  const observers = new IndexedCallbacks<Record<string, (text: string) => void>>();
  let calls = '';
  // Each callback appends its own letter, so `calls` spells out who still listens, in order: with
  // slot 0 emptied, 'bc'.
  const indexes = [...'abc'].map((letter) =>
    observers.addCallback('changed', (text) => (calls += letter + text)),
  );
  expect(indexes).toEqual([0, 1, 2]);
  observers.removeCallback('changed', index);
  observers.notify('changed', '');
  expect(calls).toBe(left);
  // The emptied slots still count, so the next handle is 3 and a vacated one isn't given out
  // again.
  expect(observers.addCallback('changed', () => {})).toBe(3);
});

test('names that every object has, and what is no function, are refused', () => {
  const observers = new IndexedCallbacks<Record<string, (text: string) => void>>();
  expect(observers.addCallback('constructor', () => {})).toBeNull();
  expect(observers.addCallback('', () => {})).toBeNull();
  expect(observers.addCallback('changed', null as any)).toBeNull();
});
