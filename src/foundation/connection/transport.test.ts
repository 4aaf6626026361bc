/*
 * Checks `send` with a replaced `fetch`: how work done ahead gives way to requests under way, and
 * how a redirected POST is repeated.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { workAhead } from '../../platform/line/spare-work.ts';
import { send } from './transport.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('what nobody waits for goes after what is under way, and on a dead line all the same', async () => {
  vi.useFakeTimers();
  const answers: (() => void)[] = [];
  const answer = () => new Promise((resolve) => answers.push(() => resolve(new Response('{}'))));
  vi.stubGlobal('fetch', answer);
  const ask = () => send({ url: '/', method: 'GET', form: 'json' });
  // When the line is free, `send` reaches `fetch` before it returns, so `answers[0]` and
  // `answers[1]` exist at once. `answers[2]` belongs to the request that follows the first answer.
  const asked = [ask().then(ask), ask()];
  const done: string[] = [];
  for (const name of ['menu', 'card']) workAhead(() => done.push(name));
  // Whoever gets an answer asks for more.
  answers[0]();
  await vi.advanceTimersByTimeAsync(1000);
  expect(done).toEqual([]);

  await vi.advanceTimersByTimeAsync(20_000);
  expect(done).toEqual(['menu']);
  answers[1]();
  await asked[1];
  await vi.advanceTimersByTimeAsync(10);
  expect(done).toEqual(['menu', 'card']);
  answers[2]();
  await Promise.all(asked);
});

test('a service that has moved gets the whole request, never in the clear, and its refusal counts then', async () => {
  const answerOf = (message: string) => JSON.stringify({ Response: { Error: { message } } });
  const requests: [string, string | undefined][] = [];
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit) => {
    requests.push([url, body as string]);
    const isMoved = url === 'https://old.test/a.aspx';
    const answer = new Response(answerOf(isMoved ? 'Missing parameter' : 'Refused'));
    // A constructed `Response` has `redirected` false and an empty `url`, so both are set on the
    // object itself.
    return Object.defineProperties(answer, {
      redirected: { value: isMoved },
      url: { value: 'http://new.test/a.aspx' },
    });
  });
  const sent = send({ url: 'https://old.test/a.aspx', method: 'POST', body: 'x=1', form: 'json' });
  await expect(sent).rejects.toMatchObject({ Response: { Error: { message: 'Refused' } } });
  // The refusal after the redirection brings a second request with the same body, its http address
  // turned into https. That one no longer goes to the original address, so its refusal is final.
  expect(requests).toEqual([
    ['https://old.test/a.aspx', 'x=1'],
    ['https://new.test/a.aspx', 'x=1'],
  ]);
});
