import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Connections } from '../../foundation/registries/connections.ts';
import { loginToken } from '../../state/login-token.ts';
import { settings } from '../settings.ts';
import { Authentication, type LoginEnd } from './authentication.ts';

/** The in-app browser of a phone, led by the test from page to page. */
class InAppBrowser extends EventTarget {
  show = vi.fn();
  close = vi.fn(() => this.dispatchEvent(new Event('exit')));
  constructor(
    readonly address: string,
    readonly features: string,
  ) {
    super();
  }
  arrive(url: string) {
    this.dispatchEvent(Object.assign(new Event('loadstop'), { url }));
  }
}

const RETURN = 'https://files.test/login-successful.html';
const alert = vi.fn();
let browser: InAppBrowser | undefined;

beforeEach(async () => {
  browser = undefined;
  alert.mockClear();
  await loginToken.forget();
  vi.stubGlobal('device', { uuid: 'a/b' });
  vi.stubGlobal('navigator', { notification: { alert } });
  const open = (address: string, _target: string, features: string) => {
    browser = new InAppBrowser(address, features);
    return browser;
  };
  vi.stubGlobal('cordova', { InAppBrowser: { open } });
  Connections.MX = {} as any;
});
afterEach(() => {
  delete Connections.MX;
  vi.unstubAllGlobals();
});

async function openLogin() {
  const done = vi.fn();
  const failed = vi.fn();
  const options = { loginUrl: 'https://service.test/login.aspx?', dummyUrl: RETURN };
  await Authentication.mobileAuthenticate('MX', done, options, failed);
  return { done, failed, page: browser! };
}

test('the key and the token of a login are decoded, and the token opens the next one out of sight', async () => {
  const first = await openLogin();
  expect([first.page.address, first.page.features]).toEqual([
    'https://service.test/login.aspx?DEVICEID=a%2Fb&rurl=https%3A%2F%2Ffiles.test%2Flogin-successful.html',
    'location=no,toolbar=no,hidden=no',
  ]);
  first.page.arrive('https://service.test/login.aspx?step=2');
  expect(first.done).not.toHaveBeenCalled();
  first.page.arrive(`${RETURN}?&SIK=k%2B1%3D&Token=t%20%26`);
  first.page.arrive(`${RETURN}?&SIK=k2`);
  expect(first.done.mock.calls).toEqual([['k+1=']]);
  expect(first.failed).not.toHaveBeenCalled();
  await vi.waitFor(async () => expect(await loginToken.read()).toBe('t &'));

  const second = await openLogin();
  expect(second.page.address).toMatch(/&TOKEN=t%20%26$/);
  expect(second.page.features).toContain('hidden=yes');
  // The token is refused: the service asks for a password, and the user has to see that. One such page may be a gateway's.
  second.page.arrive('https://service.test/login.aspx');
  await vi.waitFor(() => expect(browser).not.toBe(second.page));
  const shown = browser!;
  shown.arrive('https://service.test/login.aspx');
  await vi.waitFor(() => expect(shown.show).toHaveBeenCalled());
  expect(second.page.show).not.toHaveBeenCalled();
  // The service has moved, and leads on from the return address to the same page elsewhere.
  shown.arrive('https://new.test/login-successful.html?&sik=k3');
  expect(second.done.mock.calls).toEqual([['k3']]);
});

test.each<[string, (page: InAppBrowser) => void, LoginEnd, string?]>([
  ['without an answer', (page) => page.arrive(RETURN), 'refused', RETURN],
  ['without a key', (page) => page.arrive(`${RETURN}?&token=kept`), 'refused', 'Missing session key'],
  ['that is garbled', (page) => page.arrive(`${RETURN}?&sik=%E0%A4%A`), 'refused'],
  ['that the user closes', (page) => page.close(), 'refused'],
  [
    'that does not load',
    (page) => page.dispatchEvent(Object.assign(new Event('loaderror'), { message: 'no line' })),
    'no answer',
    'load error: no line',
  ],
])('a login %s fails once', async (_how, fail, end, message) => {
  const { done, failed, page } = await openLogin();
  fail(page);
  expect([done.mock.calls, failed.mock.calls]).toEqual([[], [[end, message]]]);
  expect(page.close).toHaveBeenCalled();
  if (message === 'Missing session key') {
    await vi.waitFor(async () => expect(await loginToken.read()).toBe('kept'));
  }
});

test('where nobody else hears of a failure, the user does', async () => {
  await Authentication.mobileAuthenticate('MX', vi.fn());
  browser!.arrive(`${settings.loginReturnAddress}?&`);
  expect(alert.mock.calls.map(([text]) => text)).toEqual(['Missing session key']);
  expect(document.body.textContent).toContain('Login fails.Please try later.');
});

test('a browser is led to a login page of another host and back; a link from elsewhere logs nobody in', async () => {
  const here = location.href;
  const visited: string[] = [];
  const options = {
    loginUrl: 'https://service.test/login.aspx?',
    goTo: (address: string) => void visited.push(address),
  };
  const logIn = async () => {
    const done = vi.fn();
    await Authentication.browserAuthenticate('MX', done, vi.fn(), options);
    return done.mock.calls.flat();
  };
  const arriveAt = (address: string) => history.replaceState(null, '', address);
  arriveAt('?return=guessed?&sik=foreign');
  expect(await logIn()).toEqual([]);
  const [wayBack] = visited.map((address) => new URL(address).searchParams.get('rurl')!);
  arriveAt(`${wayBack}?&SIK=k%2B1&Token=t`);
  expect([await logIn(), location.search, await loginToken.read()]).toEqual([['k+1'], '', 't']);
  // It serves once.
  arriveAt(`${wayBack}?&SIK=k%2B1&Token=t`);
  expect(await logIn()).toEqual([]);
  expect(visited[1]).toContain('&TOKEN=t');
  arriveAt(here);
});
