/*
 * Counts how often failing pictures are loaded again, with `Image` and `fetch` replaced and the
 * timers faked. Setting `src` counts one load and then reports an error; what the stubbed `fetch`
 * answers sets the pace expected, seven loads a minute or one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { awaitPicture } from './lost-pictures.ts';

let loads = 0;

beforeEach(() => {
  loads = 0;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.stubGlobal(
    'Image',
    class {
      onerror = () => {};
      set src(_address: string) {
        loads++;
        // Comes after the running code, so a handler set later than `src` is still called.
        // Microtasks aren't faked and run while the timers are advanced.
        queueMicrotask(() => this.onerror());
      }
    },
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Without an answer `fetch` rejects, whereas a 502 or 404 resolves.
 */
const gone = () => Promise.reject(new TypeError('Failed to fetch'));

test.each<[string, (init: RequestInit) => Promise<Response>, number]>([
  ['without an answer is asked for every few seconds', gone, 7],
  ['behind a gateway too', async () => new Response(null, { status: 502 }), 7],
  ['that its server doesn’t have once a minute', async () => new Response(null, { status: 404 }), 1],
  [
    'so does one whose server lets nobody read that',
    ({ mode }) => (mode === 'cors' ? gone() : Promise.resolve(new Response())),
    1,
  ],
])('a picture %s, however many cards show it', async (_which, answer, inMinute) => {
  vi.stubGlobal('fetch', (_address: string, init: RequestInit) => answer(init));
  const ends = [1, 2, 3].map(() => awaitPicture('https://service.test/a.png', () => {}));
  // Two minutes go by first, so that early tries don't count towards the pace.
  await vi.advanceTimersByTimeAsync(120_000);
  const before = loads;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(loads - before).toBe(inMinute);
  for (const end of ends) end();
  await vi.advanceTimersByTimeAsync(120_000);
  // The same number as before: once all three have ended, two more minutes bring no load.
  expect(loads - before).toBe(inMinute);
});

test('a hundred pictures that fail together put one question to their server', async () => {
  const fetch = vi.fn(async () => new Response(null, { status: 404 }));
  vi.stubGlobal('fetch', fetch);
  const ends = Array.from({ length: 100 }, (_, i) => awaitPicture(`https://service.test/${i}.png`, () => {}));
  await vi.advanceTimersByTimeAsync(3000);
  expect([loads, fetch.mock.calls.length]).toEqual([100, 1]);
  for (const end of ends) end();
});
