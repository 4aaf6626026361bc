/*
 * Checks who gets a connection, under a faked clock, since takeLine measures answers with
 * `performance.now` and beginDrawing sets a timer. Hosts, queues and counts of requests under way
 * live in the module and outlast a test, so whatever a test takes it also ends. A host starts out
 * slow, with five connections for what can wait.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { beginDrawing, mayGo, type Rank, takeLine, waitForLine } from './line.ts';

beforeEach(() => void vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

/** Takes all that can be had at once. */
function takeAll(rank: Rank, address: string): (() => void)[] {
  const ends = [];
  while (mayGo(rank, address)) ends.push(takeLine(rank, address));
  return ends;
}

test('on a slow line what can wait leaves a connection to the user, and records come before images', async () => {
  const address = 'https://service.test/page?q=1';
  const ends = takeAll('ground', address);
  expect(ends).toHaveLength(5);
  expect(mayGo('asked', address)).toBe(true);
  expect(mayGo('ground', 'https://tiles.test/1')).toBe(true);

  const begun: string[] = [];
  const requests = (['spare', 'records', 'records'] as const).map(async (rank) => {
    const end = await waitForLine(rank, address);
    begun.push(rank);
    return end;
  });
  // Ended at once, the request would make the host fast, and with room for six two of the waiting
  // would go. After 2000 ms, over the limit of 1000, it stays slow and one goes.
  vi.advanceTimersByTime(2000);
  ends[0]();
  ends.push(await requests[1]);
  expect(begun).toEqual(['records']);
  expect(mayGo('ground', address)).toBe(false);
  ends[1]();
  ends.push(await requests[2]);
  ends[2]();
  ends.push(await requests[0]);
  expect(begun).toEqual(['records', 'records', 'spare']);
  // Whoever says twice that a request has ended frees one connection.
  for (const end of [...ends, ...ends]) end();
  // The last ones have ended at once.
  const all = takeAll('ground', address);
  expect(all).toHaveLength(6);
  for (const end of all) end();
});

test('the sharp ground comes tile by tile while others need the line, and not while records are drawn', () => {
  const address = 'https://tiles.test/2';
  const endRecords = takeLine('records', 'https://service.test/page');
  const endTile = takeLine('sharpGround', address);
  // On a slow host one tile may be under way while records load, even from another host: here 1 <
  // 1 fails.
  expect(mayGo('sharpGround', address)).toBe(false);
  expect(mayGo('names', address)).toBe(true);
  endRecords();
  expect(mayGo('sharpGround', address)).toBe(true);
  endTile();

  const endDrawing = beginDrawing();
  expect((['ground', 'names', 'sharpGround'] as const).map((rank) => mayGo(rank, address))).toEqual([
    ...[true, false, false],
  ]);
  endDrawing();
  // Nobody calls its end, so the timer must do it after 1000 ms.
  beginDrawing();
  vi.advanceTimersByTime(1000);
  expect(mayGo('sharpGround', address)).toBe(true);
});
