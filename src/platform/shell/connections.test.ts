import { expect, test } from 'vitest';
import { isConnectionFree, takeConnection, waitForConnection } from './connections.ts';

test('what can wait leaves a connection to the user; requests come before images, and other hosts are free', async () => {
  const address = 'https://service.test/page?q=1';
  const ends: (() => void)[] = [];
  while (isConnectionFree(address)) ends.push(takeConnection(address));
  expect(ends).toHaveLength(5);
  expect(isConnectionFree('https://tiles.test/1')).toBe(true);

  const begun: number[] = [];
  const requests = [1, 2].map(async (number) => {
    const end = await waitForConnection(address);
    begun.push(number);
    return end;
  });
  ends[0]();
  ends.push(await requests[0]);
  expect(begun).toEqual([1]);
  expect(isConnectionFree(address)).toBe(false);
  ends[1]();
  ends.push(await requests[1]);
  for (const end of ends.slice(2)) end();
  expect(isConnectionFree(address)).toBe(true);
});
