/*
 * Puts values through the validator classes and checks which pass and with what message. A table
 * holds right and wrong values for classes that answer within the call; separate tests cover
 * bounds, the phone's language, long texts and the fetched script. The helper answerOf reduces an
 * answer to true or to what came with the failure. In each test console.error is replaced, so that
 * expected reports stay quiet and can be counted.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { inLanguage } from '../../../testing/time-zone.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { INCOMPLETE_VALUE } from './incomplete-value.ts';
import { Script } from './script-validator.ts';
import type { Validator } from './types.ts';
import * as validators from './validators.ts';

// Regex runs its pattern in the script host within the call, so the host has to be there before.
beforeAll(loadScriptHost);
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/** True, or what the failure says beside being one. */
function answerOf(validator: Validator, value: unknown, others: object = {}): unknown {
  let answer: unknown = 'no answer';
  validator.validate({ ...others, A: value }, 'A', (isValid, detail) => {
    answer = isValid === true || [isValid, detail];
  });
  return answer;
}

/**
 * Lets a row find its class by name. "Date" is the validator here, while new Date() in the rows is
 * the built-in one.
 */
const classes: Record<string, new (params: any) => Validator> = { ...validators };

// Some rows turn on one detail. Three emoji have a length of 6 and exceed a maximum of 5. A
// maximum of 2019-01-01 lasts to the end of that day, but one with T12:00 already excludes 12:01.
// A half-filled value is enough for Required, yet is no date.
test.each<[name: string, params: object, passing: unknown[], failing: unknown[]]>([
  [
    'Required',
    {},
    ['0', false, 0, new Date(), [1], INCOMPLETE_VALUE],
    [undefined, null, '', ' \u00a0\n', [], {}],
  ],
  [
    'Digits',
    {},
    [undefined, '', '1e3', '-4.5', '.5', '5.', '0x1F', 'Infinity', 7],
    ['1,000', '12px', '+0x10', '  ', true, Number.NaN],
  ],
  ['Email', {}, ['', 'a.b+c@d-e.fg.com'], ['a@b.c', 'a@b', '@b.com', 'a b@c.de', 'a@b@c.de', 7]],
  [
    'Url',
    {},
    [undefined, 'https://a.bc', 'a-b.c.de/Path with/blanks_', 'a.b.c'],
    ['', 'a.b', 'Host.com', 'a.bc?d=1', 'ftp://a.bc', 'a.bc:80'],
  ],
  [
    'UsPhone',
    {},
    ['  ', '(555)123-4567', '555 123 4567', '5551234567'],
    ['555.123.4567', '+15551234567', '1-555-123-4567'],
  ],
  ['Regex', { Regex: '^a' }, [undefined, 'abc'], ['', 'Abc']],
  ['Regex', {}, ['', 'anything'], []],
  // The last one would take years: what can't be tested in time passes.
  ['Regex', { Regex: '^(\\w+ ?)+$' }, ['two words', `${'a'.repeat(40)}!`], ['two!']],
  ['Regex', { Regex: '^(\\w+-?)+$' }, ['a-b'], ['a b']],
  ['Length', { MAX: '5' }, ['', '12345', '😀abc', 12], ['123456', '😀😀😀', 123456]],
  ['Range', { min: '10' }, ['', undefined, ' 12 ', '0x1A', 10, '10'], ['   ', '12abc', 9]],
  [
    'Date',
    { min: '2019-01-01' },
    ['', '2019-01-01', '2024-02-29', '7/4/2019', '12/31/2019', '2019-07-04 09:05:00.0', new Date()],
    ['7/4/2018', '2018-12-31T23:59', '2023-02-29', '11/31/2023', 'soon', INCOMPLETE_VALUE],
  ],
  [
    'Date',
    { max: '2019-01-01' },
    ['2019-01-01', new Date(2019, 0, 1, 23, 59)],
    ['2019-01-02', new Date(2019, 0, 2)],
  ],
  ['Date', { max: '2019-01-01T12:00' }, ['2019-01-01T12:00'], ['2019-01-01T12:01']],
  ['Equality', { value: 'Yes' }, [undefined, 'YES', new Date()], ['no', '']],
  ['Equality', { value: 'Yes', isEqual: 'False' }, ['no', ''], ['yes']],
  ['Equality', { value: '$(B.C)' }, ['deep'], ['$(B.C)']],
])('%s with %o tells right from wrong', (name, params, passing, failing) => {
  const validator = new classes[name](params);
  const passes = (value: unknown) => answerOf(validator, value, { B: { C: 'Deep' } }) === true;
  // The passing values go first: in Regex, the text of 41 characters runs out of time and sets the
  // limit to 21, half of it rounded up. So "two!" with its 4 is still tested, and fails.
  expect(passing.filter((value) => !passes(value))).toEqual([]);
  expect(failing.filter(passes)).toEqual([]);
});

test('a bound has its own message, and bounds that exclude each other are dropped', () => {
  const messages = { minMessage: 'low', maxMessage: 'high' };
  const range = new validators.Range({ min: '1', max: '5', ...messages });
  expect([answerOf(range, 0), answerOf(range, 9)]).toEqual([
    [false, 'low'],
    [false, 'high'],
  ]);
  // The empty value is asked first, because Range drops crossed bounds even before it skips a
  // value. The 7 then meets no bounds, and the report comes once.
  const crossed = new validators.Range({ min: '10', max: '5' });
  expect([answerOf(crossed, ''), answerOf(crossed, 7)]).toEqual([true, true]);
  expect(console.error).toHaveBeenCalledTimes(1);
  expect(answerOf(new validators.Date(), 'soon')).toEqual([false, 'Value is not a date']);
});

test('a number is one as the phone writes it', () =>
  inLanguage('de-DE', () => {
    const range = new validators.Range({ min: '2.5', max: '3' });
    const isFine = (typed: string) => answerOf(range, typed) === true;
    expect(['2,4', '2,5', '2.5'].map(isFine)).toEqual([false, true, true]);
    expect(answerOf(new validators.Digits(), '1.234,5')).not.toBe(true);
  }));

test('an address of many points takes no time', () => {
  const start = performance.now();
  // Both texts have over 400,000 characters and an end that can't match. Ten seconds are plenty
  // for steps in proportion to that, but not for their square, 160 billion.
  answerOf(new validators.Url(), `${'a.b-'.repeat(100_000)}?`);
  answerOf(new validators.Email(), `a@${'a.b-'.repeat(100_000)}?`);
  expect(performance.now() - start).toBeLessThan(10_000);
});

test('a script is fetched until it is there, sees the form alone, and passes with nothing but true', async () => {
  const answers: unknown[] = [
    new Error('offline'),
    new Error('offline'),
    'return dictionary[fieldName] === params.wanted && typeof document === "undefined"',
  ];
  const getFile = vi.fn((_params, success, fail) => {
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    setTimeout(() => (answer instanceof Error ? fail(answer) : success(answer)));
  });
  Connections.MX = { getFile } as any;
  const params = { File: 'Checks/a.js', ConnectionId: 'LOCAL', wanted: '$(B)', Message: 'Not $(B)' };
  const script = new Script(params);
  const ask = (value: unknown, B = 'x') =>
    new Promise((resolve) => script.validate({ A: value, B }, 'A', (...answer) => resolve(answer)));
  expect(await ask('x')).toEqual([false, expect.stringContaining('could not be checked')]);
  expect(await ask('x')).toEqual([true, 'Not x']);
  expect(await ask('y')).toEqual([false, 'Not x']);
  expect(await ask('')).toEqual([true]);
  // One fetch by the constructor and one by each of the first two questions; after that, the
  // compiled script is kept.
  expect(getFile).toHaveBeenCalledTimes(3);

  // The first instance keeps its compiled script, so this text needs a new one. Its 1 arrives
  // unchanged: turning down all but true is left to whoever takes the answer.
  answers[0] = 'return 1';
  const truthy = new Script(params);
  expect(await new Promise((resolve) => truthy.validate({ A: 'x' }, 'A', resolve))).toBe(1);
  expect(() => new Script({})).toThrow('"File"');
});
