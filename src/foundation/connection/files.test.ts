/*
 * Checks which files `getBestFile` hands on, and in which order, when paths are missing or get no
 * answer. Each case names the answers of the first round, those of later rounds and the contents
 * expected from the callback. Fake timers let the repeated attempts run without real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getBestFile } from './files.ts';
import { OFFLINE_MESSAGE } from './types.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * A refusal by the service settles that a path has no file; the offline error leaves it open and
 * causes another attempt.
 */
const missing = { Response: { Error: { message: 'file not found' } } };
const unanswered = new Error(OFFLINE_MESSAGE);

test.each<[string, Record<string, unknown>, Record<string, unknown>, unknown[]]>([
  ['a file that is there', { own: 'own' }, {}, ['own']],
  ['the next one for a missing file', { own: missing, all: 'all' }, {}, ['all']],
  ['nothing when there is none', { own: missing, all: missing }, {}, [undefined]],
  ['the better file once the line is back', { own: unanswered, all: 'all' }, { own: 'own' }, ['all', 'own']],
  ['nothing new when there is no better one', { own: unanswered, all: 'all' }, { own: missing }, ['all']],
  ['the file after a line that brought none', { own: unanswered, all: unanswered }, { own: 'own' }, ['own']],
])('getBestFile gives %s', async (_what, first, later, expected) => {
  const answers = { ...first };
  const getFile = ({ FILE }: any, success: any, error: any) => {
    const answer = answers[FILE];
    if (typeof answer === 'string') success(answer);
    else error(answer);
  };
  const given: unknown[] = [];
  getBestFile({ getFile, getJson: vi.fn() }, ['own', 'all'], (content) => given.push(content));
  // The first round is over by now, as the fake answers at once; only repeated attempts see these
  // answers.
  Object.assign(answers, later);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(given).toEqual(expected);
});
