/*
 * Follows one host from a slow line to a fast one, and checks who gets each connection that
 * becomes free.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isConnectionFree, takeConnection, waitForConnection } from './connections.ts';

// Only the clock is faked, so promises go on as usual.
beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }));
afterEach(() => void vi.useRealTimers());

/** Takes all that can be had at once. */
function takeAll(address: string): (() => void)[] {
  const ends = [];
  while (isConnectionFree(address)) ends.push(takeConnection(address));
  return ends;
}

test('on a slow line what can wait leaves a connection to the user, and requests come before images', async () => {
  const address = 'https://service.test/page?q=1';
  const ends = takeAll(address);
  expect(ends).toHaveLength(5);
  expect(isConnectionFree('https://tiles.test/1')).toBe(true);

  const begun: number[] = [];
  const requests = [1, 2].map(async (number) => {
    const end = await waitForConnection(address);
    begun.push(number);
    return end;
  });
  vi.advanceTimersByTime(2000);
  // It lasted 2000 ms, so the line stays slow with a limit of 5. Four remain taken, which leaves
  // room for the first waiting request alone.
  ends[0]();
  ends.push(await requests[0]);
  expect(begun).toEqual([1]);
  expect(isConnectionFree(address)).toBe(false);
  ends[1]();
  ends.push(await requests[1]);
  for (const end of ends.slice(2)) end();
  // The last ones have ended at once.
  expect(takeAll(address)).toHaveLength(6);
});
