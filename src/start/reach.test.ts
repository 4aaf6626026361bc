import { afterEach, expect, test, vi } from 'vitest';
import { isServiceInReach, isServiceItself, isServiceMissing } from './reach.ts';

afterEach(() => vi.unstubAllGlobals());

const page = '<!DOCTYPE html><html><body>Welcome</body></html>';
const app = () => `<!doctype html><html><head><title>${document.title}</title></head></html>`;
const fails = () => Promise.reject(new TypeError('Failed to fetch'));

// The booleans stand for in reach, the service itself, and missing. A status of 500 with a page is
// unclear, which counts as in reach but not as the service itself: true, false, false.
test.each<[string, (options: RequestInit) => Promise<Response>, boolean, boolean, boolean?]>([
  ['the service refuses the question', async () => new Response('{"Response":{"Error":{}}}'), true, true],
  ['the service breaks down over it', async () => new Response(page, { status: 500 }), true, false],
  ['a gateway stands in for it', async () => new Response(page, { status: 503 }), false, false],
  ['a company’s network lets nobody in', async () => new Response(page, { status: 403 }), false, false],
  [
    'a proxy on the way does, in a word',
    async () => new Response('Forbidden', { status: 403 }),
    false,
    false,
  ],
  ['the service refuses with a status too', async () => new Response('{}', { status: 403 }), true, true],
  ['a wireless network wants a login', async () => new Response(page), false, false],
  [
    'nobody may read the answer',
    ({ mode }) => (mode === 'no-cors' ? Promise.resolve(new Response()) : fails()),
    true,
    false,
  ],
  ['nobody answers', fails, false, false],
  ['the host has no service', async () => new Response(page, { status: 404 }), false, false, true],
  ['the host has only the app', async () => new Response(app()), false, false, true],
])('when %s', async (_case, answer, isInReach, isItself, isMissing = false) => {
  vi.stubGlobal('fetch', (_address: string, options: RequestInit) => answer(options));
  // Every question fetches anew, so a row builds a new Response at each call: a body can be read
  // only once.
  const found = [await isServiceInReach(), await isServiceItself(), await isServiceMissing()];
  expect(found).toEqual([isInReach, isItself, isMissing]);
});
