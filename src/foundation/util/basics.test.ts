/*
 * Checks the helpers that make ids, follow dotted names to values and classes, and find
 * connections and temporary folders. Names are published into the real namespace, under `Qel.Test`
 * or names of their own, while only the connection is removed after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { publish, publishGlobal } from '../names/names.ts';
import { Connections } from '../registries/connections.ts';
import {
  createPackage,
  getConnectionId,
  getGuid,
  getPackage,
  getTemporaryPath,
  isInstanceOf,
  isInstanceOfAny,
} from './basics.ts';

afterEach(() => {
  delete Connections.TEST;
});

test('ids are digits, and never the same', () => {
  // Many of these calls share a millisecond, so the time alone couldn't keep the ids apart.
  const ids = Array.from({ length: 1000 }, getGuid);
  expect(new Set(ids).size).toBe(1000);
  expect(ids.every((id) => /^\d+$/.test(id))).toBe(true);
});

test('names lead to published values and own members only', () => {
  class Sample {}
  publish('Qel.Test.Sample', Sample);
  publishGlobal('sampleSettings', { level: 0 });
  expect(getPackage('Qel.Test.Sample')).toBe(Sample);
  // The 0 must come back as a value, not as something missing.
  expect(getPackage('sampleSettings.level')).toBe(0);
  expect(getPackage('Qel.Test.Missing.Sample')).toBeUndefined();
  // Globals of the page are out of reach unless published.
  expect(getPackage('document.body')).toBeUndefined();
  expect(getPackage('a.constructor', { a: {} })).toBeUndefined();
  expect(isInstanceOf(new (class extends Sample {})(), 'Qel.Test.Sample')).toBe(true);
  expect(isInstanceOfAny(new Sample(), ['Qel.Missing', 'Qel.Test.Sample'])).toBe(true);
  expect(isInstanceOfAny(new Sample(), null)).toBe(false);
  // An arrow function has no `prototype`, so it isn't taken for a class; `instanceof` would throw
  // on it.
  publish('Qel.Test.run', () => {});
  expect(isInstanceOf(new Sample(), 'Qel.Test.run')).toBe(false);
});

test('a missing path is made, but not into the page itself', () => {
  const root: any = { a: { kept: 1 } };
  createPackage('a.b.c', root);
  expect(root).toEqual({ a: { kept: 1, b: { c: {} } } });
  createPackage('Plugins.Sample');
  expect(getPackage('Plugins.Sample')).toEqual({});
  // The path must not continue into the browser's own `Worker`, which would gain a member.
  createPackage('Worker.Sample');
  expect('Sample' in Worker).toBe(false);
});

test('a connection has an id while it is registered', () => {
  const connection = {};
  expect(getConnectionId(connection)).toBeNull();
  Connections.TEST = connection as any;
  expect(getConnectionId(connection)).toBe('TEST');
  expect(getConnectionId(null)).toBeNull();
});

// Only the first folder of each name counts, so `_T12` further down gives nothing. In the joined
// text the first name has no match and the second supplies `Acct_T5`.
test.each([
  ['_t12/Layer', '_t12'],
  ['Acct/Parcels,Acct_T5/Parcels', 'Acct_T5'],
  ['Acct/_T12/Layer', ''],
  [null, ''],
])('the temporary folder of %s is "%s"', (resourceName, folder) => {
  expect(getTemporaryPath(resourceName)).toBe(folder);
});
