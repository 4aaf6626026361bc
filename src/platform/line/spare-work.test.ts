/*
 * Drives the spare and ahead queues through whole schedules on faked timers and checks the order
 * in which work begins. The tests share the queues and counters of the one imported module, so
 * each must end the needs and requests it has opened, or the next one starts on a busy line.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { takeLine } from './line.ts';
import { inSpareTime, needLine, workAhead } from './spare-work.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('what has time comes one by one, the most urgent first, while nobody needs the line', async () => {
  const begun: string[] = [];
  const ends: (() => void)[] = [];
  const piece = (name: string, rank: number) => {
    const work = () => {
      // A piece stays at work until its entry in "ends" is called. Entries stand in the order of
      // beginning, so ends[0] belongs to "short", though "long" was handed in first.
      begun.push(name);
      return new Promise<void>((resolve) => ends.push(resolve));
    };
    return inSpareTime(work, () => rank);
  };
  const endNeed = needLine();
  piece('long', 9);
  piece('short', 1);
  await vi.advanceTimersByTimeAsync(5000);
  expect(begun).toEqual([]);
  endNeed();
  await vi.advanceTimersByTimeAsync(1000);
  expect(begun).toEqual(['short']);

  // Somebody asks for something during the first piece. On a line that is never free, the other one has its turn in the end.
  const endOther = needLine();
  ends[0]();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(begun).toEqual(['short']);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(begun).toEqual(['short', 'long']);
  ends[1]();
  endOther();
});

test('a piece that fails tells its caller, and the next one follows', async () => {
  const failing = inSpareTime(() => Promise.reject(new Error('no line')));
  const next = inSpareTime(async () => 'came');
  // Takes up both promises before the clock moves, so that the rejection has a handler when it
  // comes.
  const ends = Promise.allSettled([failing, next]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect((await ends).map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
});

test('what is done ahead waits while answers are awaited, and keeps what has time waiting for some seconds only', async () => {
  const begun: string[] = [];
  const address = 'https://service.test/page';
  // Two open answers reach BUSY, so the cards would get a turn only after LONGEST_PAUSE, far
  // beyond the 5000 ms that pass here.
  const ends = [takeLine('asked', address), takeLine('asked', address)];
  const card = () => {
    begun.push('card');
    const end = takeLine('asked', address);
    setTimeout(end, 200);
  };
  for (let count = 0; count < 60; count++) workAhead(card);
  await vi.advanceTimersByTimeAsync(5000);
  expect(begun).toEqual([]);
  for (const end of ends) end();
  inSpareTime(async () => void begun.push('table'));
  await vi.advanceTimersByTimeAsync(6000);
  expect(begun).toContain('table');
  expect(begun.indexOf('table')).toBeGreaterThan(10);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(begun).toHaveLength(61);
});
