/*
 * Checks the name tree by putting values in with `publish` and `publishGlobal` and reading them
 * back with `resolveName`; what is published stays on the global object for the tests that follow.
 */
import { expect, test } from 'vitest';
import { namespace, publish, publishGlobal, resolveName } from './names.ts';

test('a namespace keeps what stands in it, and a later definition of a name wins', () => {
  publish('Qel.Util.sample', 1);
  namespace('Qel.Util');
  expect(resolveName('Qel.Util.sample' as string)).toBe(1);
  publish('Qel.Util.sample', 2);
  expect(resolveName('Qel.Util.sample' as string)).toBe(2);
});

// `Worker` fails at the first step, being no published global; `Qel.constructor` passes it, but is
// no own member.
test.each([
  'Worker',
  'Function',
  'Qel.constructor',
  'Qel.Util.constructor.constructor',
  'Qel.Util.missing.step',
  '',
])('the configured name "%s" leads nowhere', (name) => {
  expect(resolveName(name)).toBeUndefined();
});

test('a published global is found by name', () => {
  publishGlobal('sampleGlobal', { inner: 5 });
  expect(resolveName('sampleGlobal.inner' as string)).toBe(5);
});
