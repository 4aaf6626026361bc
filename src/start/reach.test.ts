import { afterEach, expect, test, vi } from 'vitest';
import { isServiceInReach, isServiceItself } from './reach.ts';

afterEach(() => vi.unstubAllGlobals());

const page = '<!DOCTYPE html><html><body>Welcome</body></html>';
const fails = () => Promise.reject(new TypeError('Failed to fetch'));

test.each<[string, (options: RequestInit) => Promise<Response>, boolean, boolean]>([
  ['the service refuses the question', async () => new Response('{"Response":{"Error":{}}}'), true, true],
  ['the service breaks down over it', async () => new Response(page, { status: 500 }), true, true],
  ['a gateway stands in for it', async () => new Response(page, { status: 503 }), false, false],
  ['a wireless network wants a login', async () => new Response(page), false, false],
  [
    'nobody may read the answer',
    ({ mode }) => (mode === 'no-cors' ? Promise.resolve(new Response()) : fails()),
    true,
    false,
  ],
  ['nobody answers', fails, false, false],
])('when %s', async (_case, answer, isInReach, isItself) => {
  vi.stubGlobal('fetch', (_address: string, options: RequestInit) => answer(options));
  expect([await isServiceInReach(), await isServiceItself()]).toEqual([isInReach, isItself]);
});
