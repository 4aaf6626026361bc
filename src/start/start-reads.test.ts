/*
 * Checks how StartReads shares, repeats and remembers questions, with a fake connection in place
 * of the data service and a clock that moves when a test advances it. Answers come back
 * synchronously, so time passes just in silence and in the pauses between tries. The questions of
 * one start reach the next through local storage, under the user's id.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { NOT_KEPT_CODE, TIMEOUT_MESSAGE } from '../foundation/connection/types.ts';
import { START_PATIENCE } from './reach.ts';
import { StartReads } from './start-reads.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
// Brings back the real clock and the real navigator.onLine, which the last test replaces.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A service that gives these answers in turn; an error is a failure. */
function serviceWith(...answers: unknown[]) {
  const getJson = vi.fn((_page: string, _params: object, success: any, error: any) => {
    // The last answer stays and is given again: with "first" and "second", the third call gets
    // "second" too.
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    if (answer instanceof Error) error(answer);
    else success(answer);
  });
  return { getJson, getFile: vi.fn() };
}

/**
 * Resolves on a refusal as well, so tests compare failures as values. Handing over a success
 * callback also marks the question as waited for.
 */
const ask = (reads: StartReads, folder = 'A') =>
  new Promise((resolve) => reads.getJson('BrowsePath.aspx', { folder }, resolve, resolve));

test('what was asked early is not asked again, until the start is over', async () => {
  const service = serviceWith('first', 'second');
  const reads = new StartReads(service);
  // Without a callback, the question is merely sent early; the ask below then shares its answer.
  reads.getJson('BrowsePath.aspx', { folder: 'A' });
  expect(await ask(reads)).toBe('first');
  expect(service.getJson).toHaveBeenCalledOnce();
  reads.end();
  expect(await ask(reads)).toBe('second');
});

test('what a start has waited for, the next one of the same user asks at once', async () => {
  // Each start gets a service of its own, so asked() lists the questions of that start alone.
  const begin = (user: string) => {
    const service = serviceWith('answer');
    const reads = new StartReads(service);
    reads.askAsLastTime(user);
    return { reads, asked: () => service.getJson.mock.calls.map(([, params]) => params) };
  };
  const first = begin('ida');
  // Nobody waits for this one, so it is not remembered.
  first.reads.getJson('BrowsePath.aspx', { folder: 'Unused' });
  await ask(first.reads, 'A');
  await ask(first.reads, 'B');
  first.reads.rememberQuestions('ida');

  expect(begin('otto').asked()).toEqual([]);
  const second = begin('ida');
  expect(second.asked()).toEqual([{ folder: 'A' }, { folder: 'B' }]);
  expect(await ask(second.reads, 'B')).toBe('answer');
  expect(second.asked()).toHaveLength(2);
  second.reads.rememberQuestions('ida');
  // The second start sent A and B early but waited just for B, so A drops out of the list.
  expect(begin('ida').asked()).toEqual([{ folder: 'B' }]);
});

const refusal = (message: string, code?: string) =>
  Object.assign(new Error(message), { Response: { Error: { message, code } } });

test.each<[string, unknown, object | undefined]>([
  ['a newer answer takes its place', 'new', { answer: 'new' }],
  ['a file that is gone does too', refusal('File not found'), { refusal: refusal('File not found') }],
  ['a service that is out of order does not', refusal('Out of order'), { answer: 'old' }],
])('what the device knows is only asked for after the start; %s', async (_what, answer, next) => {
  // Has to be built exactly as StartReads builds its keys, from the page and the parameters in
  // this order.
  const known = JSON.stringify(['BrowsePath.aspx', { folder: 'A' }]);
  const service = serviceWith(answer);
  const reads = new StartReads(service, undefined, Promise.resolve(new Map([[known, { answer: 'old' }]])));
  expect(await ask(reads)).toBe('old');
  expect(await reads.isAllKnown()).toBe(true);
  expect(service.getJson).not.toHaveBeenCalled();
  reads.end();
  // renew() takes its questions from storage, so they have to be written first. An answer that the
  // service refuses without calling the file missing falls back to "old".
  reads.rememberQuestions('ida');
  expect((await reads.renew('ida'))?.get(known)).toEqual(next);
});

test('a question that is left in silence is sent once more', async () => {
  const service = serviceWith();
  // The first call answers nothing at all; after 6000 ms of silence the second one is sent and
  // answers.
  service.getJson.mockImplementationOnce(() => {});
  service.getJson.mockImplementationOnce((_page, _params, success) => success('second'));
  const answer = ask(new StartReads(service));
  await vi.advanceTimersByTimeAsync(6000);
  expect(await answer).toBe('second');
});

test('a question without an answer is asked again for 15 seconds, a refused one is not', async () => {
  const lost = new Error(TIMEOUT_MESSAGE);
  // Two lost tries with a pause of 1000 ms after each: the third, at 2000 ms, brings "late".
  const service = serviceWith(lost, lost, 'late');
  const late = ask(new StartReads(service));
  await vi.advanceTimersByTimeAsync(5000);
  expect(await late).toBe('late');

  const silent = new StartReads(serviceWith(lost));
  const answer = ask(silent);
  // Tries go on until another pause would pass the limit; then the failure is handed on and kept
  // in unanswered.
  await vi.advanceTimersByTimeAsync(START_PATIENCE);
  expect(await answer).toBe(lost);
  expect(silent.unanswered).toBe(lost);

  const refusing = serviceWith(refusal('no such folder'));
  await ask(new StartReads(refusing));
  expect(refusing.getJson).toHaveBeenCalledOnce();
});

test.each<[string, boolean, unknown]>([
  ['without all its files counts for nothing while the line is gone for a moment', false, 'late'],
  ['with all its files ends the question', true, refusal('File not found', NOT_KEPT_CODE)],
])('the “not there” of a device %s', async (_which, hasFiles, expected) => {
  // The network counts as gone, but the app is not switched offline. Without all files the refusal
  // is in doubt and the question is repeated after 1000 ms; with them it is final.
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  const service = serviceWith(refusal('File not found', NOT_KEPT_CODE), 'late');
  const answer = ask(new StartReads(service, () => hasFiles));
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answer).toEqual(expected);
});
