/*
 * Runs phone and browser logins against a page that the tests lead. The stubbed opener makes a
 * Page for each window, the tests fire its load, error and exit events, and the callbacks push the
 * outcome to `ends`. A case is then judged by the ends in their order and by how often each page
 * was shown. The kept token, the list of pages and the stubs are shared, so they are set afresh
 * before each test. The last test needs no Page: it rewrites the document's own address to play
 * the way back.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { Connections } from '../../foundation/registries/connections.ts';
import { openWindow } from '../../platform/shell/windows.ts';
import { loginToken } from '../../state/login-token.ts';
import { settings } from '../settings.ts';
import { Authentication, type LoginEnd } from './authentication.ts';

/**
 * A page that a phone's plugin opens, led by the test. There is one at a time: `show` and `close` mean the newest, whoever calls
 * them.
 */
class Page extends EventTarget {
  static all: Page[] = [];
  static isIphone = false;
  /**
   * Counts an opening in view as well as later calls of `show`, so 0 means that the user never saw
   * the page.
   */
  shown = 0;
  isClosed = false;
  constructor(
    readonly address: string,
    readonly features: string,
  ) {
    super();
    Page.all.push(this);
    if (features.includes('hidden=no')) this.shown++;
  }
  show() {
    Page.all.at(-1)!.shown++;
  }
  close() {
    const page = Page.all.at(-1)!;
    // An iPhone says nothing of the end of a page that was never shown.
    if (page.isClosed || (Page.isIphone && !page.shown)) return;
    // Set before the event goes out, so that a listener which closes the page again doesn't cause
    // a second exit.
    page.isClosed = true;
    page.tell('exit');
  }
  tell(type: string, more = {}) {
    this.dispatchEvent(Object.assign(new Event(type), more));
  }
  arrive(url: string) {
    this.tell('loadstop', { url });
  }
}

const RETURN = 'https://files.test/login-successful.html';
const LOGIN = 'https://service.test/login.aspx';
const alert = vi.fn();
/** How the logins of a test have ended, one after the other: with a key or without. */
let ends: string[];

beforeEach(async () => {
  ends = [];
  Page.all = [];
  Page.isIphone = false;
  alert.mockClear();
  // A token left by another test would open the first page out of sight.
  await loginToken.forget();
  vi.stubGlobal('device', { uuid: 'a/b' });
  vi.stubGlobal('navigator', { notification: { alert } });
  const open = (address: string, _target: string, features: string) => new Page(address, features);
  vi.stubGlobal('cordova', { InAppBrowser: { open } });
  // A key is refused when its connection isn't registered; an empty entry is enough for that
  // check.
  Connections.MX = {} as any;
});
afterEach(() => {
  delete Connections.MX;
  vi.unstubAllGlobals();
});

async function openLogin() {
  const done = vi.fn((key: string) => void ends.push(key));
  const failed = vi.fn((end: string) => void ends.push(end));
  const options = { loginUrl: `${LOGIN}?`, dummyUrl: RETURN };
  // This settles once the page is opened, not when the login ends, so the newest page is the one
  // of this login.
  await Authentication.mobileAuthenticate('MX', done, options, failed);
  return { done, failed, page: Page.all.at(-1)! };
}

test('the key and the token of a login are decoded, and the token opens the next one out of sight', async () => {
  const first = await openLogin();
  expect([first.page.address, first.page.features]).toEqual([
    'https://service.test/login.aspx?DEVICEID=a%2Fb&rurl=https%3A%2F%2Ffiles.test%2Flogin-successful.html',
    'location=no,toolbar=no,hidden=no',
  ]);
  first.page.arrive('https://service.test/login.aspx?step=2');
  expect(first.done).not.toHaveBeenCalled();
  // Names count in any case and values are decoded: `k%2B1%3D` becomes `k+1=`. The next arrival
  // brings another key, but the login is over by then.
  first.page.arrive(`${RETURN}?&SIK=k%2B1%3D&Token=t%20%26`);
  first.page.arrive(`${RETURN}?&SIK=k2`);
  expect(first.done.mock.calls).toEqual([['k+1=']]);
  expect(first.failed).not.toHaveBeenCalled();
  await vi.waitFor(async () => expect(await loginToken.read()).toBe('t &'));

  const second = await openLogin();
  expect(second.page.address).toMatch(/&TOKEN=t%20%26$/);
  expect(second.page.features).toContain('hidden=yes');
  // The token is refused: the service asks for a password, and the user has to see that. One such page may be a gateway's.
  second.page.arrive(LOGIN);
  // The exit of the hidden page opens the third one after 500 ms of real time, which is within
  // waitFor's default of a second.
  await vi.waitFor(() => expect(Page.all).toHaveLength(3));
  const shown = Page.all[2];
  shown.arrive(LOGIN);
  await vi.waitFor(() => expect(shown.shown).toBe(1));
  expect(second.page.shown).toBe(0);
  // The service has moved, and leads on from the return address to the same page elsewhere.
  shown.arrive('https://new.test/login-successful.html?&sik=k3');
  expect(second.done.mock.calls).toEqual([['k3']]);
});

describe.each(['an Android phone', 'an iPhone'])('%s', (phone) => {
  const wait = (milliseconds: number) => void vi.advanceTimersByTime(milliseconds);
  /** The first page wants a password, and the next one is opened. */
  const leave = (page: Page): Page => {
    page.arrive(LOGIN);
    // Long enough for both phones: after an exit the next page opens in 500 ms, and without one in
    // 3000 ms.
    wait(3000);
    return Page.all.at(-1)!;
  };

  // Without a token the first page opens in view and counts as shown from the start. The status is
  // what the service answers when it is asked before a hidden page is shown.
  test.each<
    [string, token: string | null, () => Promise<void>, ends: string[], shown: number[], status?: number]
  >([
    [
      'shows a password page however late it comes, and whatever it still says of the one before',
      'refused',
      async () => {
        const { page } = await openLogin();
        wait(14_000);
        page.arrive(LOGIN);
        // The page has been left by now, so neither this load nor the error after it may end the
        // login.
        page.arrive(`${LOGIN}?step=2`);
        page.tell('loaderror', { message: 'net::ERR_ABORTED' });
        wait(3000);
        // A late or repeated exit must not open a third page: the newest one is no longer the page
        // that tells it.
        page.tell('exit');
        // Each page has a patience of its own. The login is now 29 s old, but the second page at
        // most 14.5 s.
        wait(12_000);
        Page.all[1].arrive(LOGIN);
        // Once a page has loaded, its patience is called off, and the user may take a minute over
        // the password.
        wait(60_000);
      },
      [],
      [0, 1],
    ],
    [
      'does not show an error page of the service, which nobody could close',
      'refused',
      async () => leave((await openLogin()).page).arrive(LOGIN),
      ['no answer'],
      [0, 0],
      500,
    ],
    [
      'does not show a page again after a wrong password, and goes on after a second tap',
      null,
      async () => {
        const { page } = await openLogin();
        page.arrive(LOGIN);
        page.arrive(`${LOGIN}?wrong`);
        // A load that was cut short is no failure: the key that follows still counts.
        page.tell('loaderror', { code: -999, message: 'cancelled' });
        page.arrive(`${RETURN}?&sik=k`);
      },
      ['k'],
      [1],
    ],
    [
      'takes a key that only the second page brings',
      'kept',
      async () => leave((await openLogin()).page).arrive(`${RETURN}?&sik=k`),
      ['k'],
      [0, 0],
    ],
    [
      'ends the login once when the user closes the second page',
      'refused',
      async () => {
        const page = leave((await openLogin()).page);
        // Shown by hand, because an iPhone's page would otherwise tell no exit when it is closed.
        page.show();
        page.close();
        page.tell('exit');
        wait(60_000);
      },
      ['refused'],
      [0, 1],
    ],
    [
      'does not close the page of the next login after a key that was spent',
      'kept',
      async () => {
        (await openLogin()).page.arrive(`${RETURN}?&sik=k1`);
        const { page } = await openLogin();
        // Goes past the 5000 ms after which the first login closes its page. As `close` hits the
        // newest page, a late one that got through would show on the second.
        wait(6000);
        expect(page.isClosed).toBe(false);
        page.arrive(`${RETURN}?&sik=k2`);
      },
      ['k1', 'k2'],
      [0, 0],
    ],
    [
      'does not close the page of the next login when the former one gets no answer',
      'kept',
      async () => {
        await openLogin();
        wait(10_000);
        const { page } = await openLogin();
        // The first login has now waited 16 s and given up, the second only 6 s. Giving up must
        // not close the newer page.
        wait(6000);
        expect(page.isClosed).toBe(false);
        page.arrive(`${RETURN}?&sik=k`);
      },
      ['no answer', 'k'],
      [0, 0],
    ],
    [
      'does not wait for ever when the user has opened another page meanwhile',
      'refused',
      async () => {
        leave((await openLogin()).page).arrive(LOGIN);
        // Opened while the login still asks whether its page may be shown. The page can't be shown
        // after that, so the login has to end.
        openWindow('https://help.test/');
      },
      ['no answer'],
      [0, 0, 0],
    ],
  ])('%s', async (_what, token, happen, expected, shown, status = 200) => {
    Page.isIphone = phone === 'an iPhone';
    if (token) await loginToken.keep(token);
    vi.stubGlobal('fetch', async () => new Response('{}', { status }));
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await happen();
    vi.useRealTimers();
    // What is asked before a page is shown is answered by then.
    await new Promise((resolve) => setTimeout(resolve, 50));
    // The list of counts also pins how many pages were opened.
    expect([ends, Page.all.map((page) => page.shown)]).toEqual([expected, shown]);
  });
});

test.each<[string, (page: Page) => void, LoginEnd, string?]>([
  ['without an answer', (page) => page.arrive(RETURN), 'refused', RETURN],
  ['without a key', (page) => page.arrive(`${RETURN}?&token=kept`), 'refused', 'Missing session key'],
  ['that is garbled', (page) => page.arrive(`${RETURN}?&sik=%E0%A4%A`), 'refused'],
  ['that the user closes', (page) => page.close(), 'refused'],
  [
    'that does not load',
    (page) => page.tell('loaderror', { message: 'no line' }),
    'no answer',
    'load error: no line',
  ],
])('a login %s fails once', async (_how, fail, end, message) => {
  const { done, failed, page } = await openLogin();
  // A failing login closes its page, and the exit told by that must not fail it a second time.
  fail(page);
  expect([done.mock.calls, failed.mock.calls]).toEqual([[], [[end, message]]]);
  expect(page.isClosed).toBe(true);
  // The token is kept before the key is looked for, so it outlasts a login without a key.
  if (message === 'Missing session key') {
    await vi.waitFor(async () => expect(await loginToken.read()).toBe('kept'));
  }
});

test('where nobody else hears of a failure, the user does', async () => {
  await Authentication.mobileAuthenticate('MX', vi.fn());
  // Without options the return address comes from the settings. Nothing follows `?&`, so the
  // answer is there but holds no key.
  Page.all[0].arrive(`${settings.loginReturnAddress}?&`);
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
  // No mark has been stored yet, so this key is ignored and the user is led to the login page,
  // which fills `visited`.
  arriveAt('?return=guessed?&sik=foreign');
  expect(await logIn()).toEqual([]);
  const [wayBack] = visited.map((address) => new URL(address).searchParams.get('rurl')!);
  // The return address already has a query with the mark. The answer is read from `?&` onwards, so
  // the second question mark does no harm.
  arriveAt(`${wayBack}?&SIK=k%2B1&Token=t`);
  expect([await logIn(), location.search, await loginToken.read()]).toEqual([['k+1'], '', 't']);
  // It serves once.
  arriveAt(`${wayBack}?&SIK=k%2B1&Token=t`);
  // The mark went with the first return, so the same address now counts as a link from elsewhere,
  // and the way out carries the kept token.
  expect(await logIn()).toEqual([]);
  expect(visited[1]).toContain('&TOKEN=t');
  arriveAt(here);
});
