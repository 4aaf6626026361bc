/*
 * Checks requests that a script answers, and the older helpers for addresses, forms and cookies.
 * The fake service builds its scripted answers from the parameters it receives, because a script
 * has to call the function names that `getJson` made up for that request.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { FakeRequest } from '../../../../testing/fake-service.ts';
import { fakeService } from '../../../../testing/fake-service.ts';
import { loadScriptHost } from '../../../platform/scripts/script-host.ts';
import {
  _constructParamsDict,
  _constructUrlFromHashtable,
  _constructUrlFromHashtableUseEncoding,
  _joinArr,
  DoPostDirect,
  getCookie,
  setCookie,
} from '../classic-helpers.ts';
import { getJson } from './script-requests.ts';

beforeAll(loadScriptHost);
afterEach(() => vi.unstubAllGlobals());

const answerWith = (call: (params: Record<string, string>) => string) => (request: FakeRequest) =>
  call(request.params);

test('the answer calls the function that the request named, and can do nothing else', async () => {
  // The first call takes both functions of the request out of the register, so 'again' reaches
  // nobody. `missing()` then throws, but the calls before it are still delivered, and the failure
  // is only logged because the request is done.
  const service = fakeService({
    'locate.aspx': answerWith(
      ({ obssuccessmethod: answer }) =>
        `window.${answer}({ found: typeof document }, 2); ${answer}('again'); missing();`,
    ),
    'refuse.aspx': answerWith(
      ({ obserrormethod }) => `${obserrormethod}({ Response: { Error: { message: 'no' } } })`,
    ),
  });
  const success = vi.fn();
  const error = vi.fn();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  getJson('https://other.test/Locate.aspx?a=1', success, error);
  getJson('https://other.test/Refuse.aspx?output=xml', success, error);
  getJson('https://other.test/Missing.aspx', undefined, error);
  await vi.waitFor(() => expect(error).toHaveBeenCalledTimes(2));
  expect(success.mock.calls).toEqual([[{ found: 'undefined' }, 2]]);
  expect(error.mock.calls).toContainEqual([{ Response: { Error: { message: 'no' } } }]);
  // An address that already contains `output=` keeps its own value.
  expect(service.requests.map(({ params }) => params.output)).toEqual(['json', 'xml', 'json']);
  expect(service.requests[0].url.search).toMatch(
    /^\?a=1&obsId=window&obsSuccessMethod=S\d+&obsErrorMethod=E\d+&/,
  );
  vi.restoreAllMocks();
});

test('an answer that does not come is a time-out, and is delivered all the same when it comes late', async () => {
  let late = '';
  fakeService({
    'slow.aspx': answerWith(({ obssuccessmethod }) => {
      // An empty answer calls nothing, so the time-out error follows 250 + 2000 ms after it has
      // run.
      late ||= `${obssuccessmethod}('late')`;
      return '';
    }),
    'next.aspx': () => late,
  });
  const success = vi.fn();
  const error = vi.fn();
  getJson('https://other.test/Slow.aspx', success, error);
  await vi.waitFor(() => expect(error).toHaveBeenCalled());
  expect(error).toHaveBeenCalledWith({ Response: { Error: { message: 'Timeout' } } });
  // The time-out leaves the functions registered, and an answer may call any registered function,
  // so the second request's answer reaches the first one's `success`.
  getJson('https://other.test/Next.aspx');
  await vi.waitFor(() => expect(success).toHaveBeenCalledWith('late'));
});

test('addresses from parameter tables', () => {
  const table = { a: 'x y', b: null, c: [1, 2] };
  expect(_constructUrlFromHashtable('Q.aspx', table)).toBe('Q.aspx?a=x%20y&b=&c=1%2C2');
  // `%E9@/` is what `escape` gives, `%C3%A9%40%2F` in the next check what `encodeURIComponent`
  // gives, so the two helpers can't be exchanged.
  expect(_constructUrlFromHashtable('Q.aspx?x', { e: 'é@/' })).toBe('Q.aspx?x&e=%E9@/');
  expect(_constructUrlFromHashtableUseEncoding('Q.aspx', { e: 'é@/' })).toBe('Q.aspx?e=%C3%A9%40%2F');
  expect(_constructUrlFromHashtable('Q.aspx', {})).toBe('Q.aspx');
  expect(_joinArr([1, [2, 3]])).toBe('1\n2,3');
  // Empty text and missing names are dropped, while 0 and false stay: a test for truthiness would
  // lose them.
  expect(_constructParamsDict({ a: '', b: 0, c: false }, ['a', 'b', 'c', 'd'])).toEqual({ b: 0, c: false });
});

test('a post through a hidden form leaves nothing behind', async () => {
  const before = document.body.childElementCount;
  await new Promise<void>((resolve) => DoPostDirect('about:blank', { submit: 'a' }, resolve));
  expect(document.body.childElementCount).toBe(before);
});

test('cookies are read as they were written', () => {
  // A longer name with the same beginning is written first, and the other value holds an equals
  // sign, so a loose match of names or a split at each `=` would show.
  setCookie('kk', 'other', 1);
  setCookie('k', 'v=w');
  expect([getCookie('k'), getCookie('missing')]).toEqual(['v=w', null]);
  setCookie('k', '', -1);
  expect(getCookie('k')).toBeNull();
});
