/*
 * Drives the start of the app from the splash page to the usable map, and then its session through
 * expiry, new logins and lost networks, against the service of a `TestWorld`. Where a test needs
 * trouble, it orders it through `world.control`, lets `startApp` or a running session meet it, and
 * reads the outcome from the page, the registries and `world.state`. The tests share one document
 * and one set of loaded modules, so `beforeEach` puts back the page, the addresses and the login,
 * and some tests wait for an older notice to go. Most expectations stand in `vi.waitFor`, since
 * the app goes on by itself after an event or a click.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { beginStoring } from '../edits/operation-groups.ts';
import { editQueue } from '../edits/persistence.ts';
import { belongsToEdits, findLogin, watchSending } from '../edits/queue/waiting-edits.ts';
import { BrowserTextStore } from '../edits/text-store.ts';
import { isSwitchedOnline, switchOnline } from '../foundation/connection/connectivity.ts';
import type { IRemoteConnection } from '../foundation/connection/types.ts';
import { resolveName } from '../foundation/names/names.ts';
import { appRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { mapControl } from '../platform/map-control/map-control.ts';
import { showUnsavedEdits } from '../screens/unsaved-edits/unsaved-edits.tsx';
import { loginToken } from '../state/login-token.ts';
import { AppInstantiator } from './app-instantiator.ts';
import { startApp } from './entry.ts';
import { forgetLastStart } from './last-start.ts';
import { Authentication } from './login/authentication.ts';
import { returnToService } from './login/renewed-session.ts';
// Loaded before the start: in a test it comes in a thousand files, and the login would wait behind them.
import './rooms.ts';
import { settings } from './settings.ts';

/** The whole way from the loaded page to the usable app, against the data service. */
let world: TestWorld;

beforeEach(async () => {
  world = await openWorld();
  // Page names are appended directly to this address, so whatever follows a question mark has to
  // go first.
  const [address] = world.address('').split('?');
  // The shared object is changed in place, so that modules which have already imported it see the
  // addresses of this test's world.
  Object.assign(settings, {
    serviceAddress: address,
    dataCentreAddress: address,
    loginAddress: `${address}login.aspx?`,
    loginReturnAddress: `${address}login-successful.html`,
  });
  // The document outlives a test. Without a new splash and the removal of the ready mark,
  // `isReady` could report the start of the test before.
  document.body.innerHTML = '<div id="root"><div class="splash">Splash</div></div>';
  delete document.documentElement.dataset.ready;
  await loginToken.forget();
  // Each on a device that knows of no start.
  forgetLastStart(connection()?.userId ?? null);
});
afterEach(() => {
  // Takes away `cordova` and `device`, so that the tests after the phone's run as in a desktop
  // browser.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const isReady = () => document.documentElement.dataset.ready === 'true';
const card = () => document.querySelector<HTMLElement>('#progress-tracker');
/**
 * Looked up at each call, because a start may register another connection. Before the first start
 * there may be none, which is why `beforeEach` reads the user with a question mark.
 */
const connection = () => Connections.MX as IRemoteConnection;

test('on a phone the user logs in, and the app starts behind its card', async () => {
  vi.stubGlobal('cordova', {});
  vi.stubGlobal('device', { uuid: 'phone 1' });
  // Not awaited here: the device event and the click on the login button, which this start needs,
  // come further down.
  const starting = startApp();
  document.dispatchEvent(new Event('deviceready'));

  // A missing frame or document makes the callback throw, and `vi.waitFor` takes that like a
  // failed expectation: it tries again. The non-null marks rely on this.
  const loginButton = await vi.waitFor(() => {
    const frame = document.querySelector('iframe')!;
    expect(frame.checkVisibility()).toBe(true);
    const button = frame.contentDocument!.querySelector('button')!;
    expect(button).toBeTruthy();
    return button;
  });
  // The login lies over the splash; nothing of the app has been drawn into the root yet.
  expect(document.querySelector('#root')?.textContent).toBe('Splash');
  loginButton.click();

  await vi.waitFor(() => expect(card()?.textContent).toContain('Loading Map'));
  expect(isReady()).toBe(false);
  await starting;
  expect(isReady()).toBe(true);
  // The card is hidden at the end, not removed, so its visibility is checked and not its absence.
  expect(card()?.checkVisibility()).toBe(false);
  expect(await loginToken.read()).toBeTruthy();

  // The configuration that the map composition names has arrived, and edits go into a version of their own.
  expect(StoreManager.get('QEL.OVV.VantuConfig')).toMatchObject({ login: 'ida', ConnectionId: 'LOCAL' });
  await vi.waitFor(() => {
    const items = StoreManager.get('QEL.OVV.VantuMenu')?.MapController?.menus.View;
    expect(items?.map(({ Label }) => Label)).toEqual(['Home', 'Here']);
  });
  // Sorted, so that the order in which the service lists the two versions doesn't matter.
  const { versions } = await world.state();
  expect(versions.map(({ name, status }: any) => `${name} ${status}`).sort()).toEqual([
    'MeridaxDashboard ACTIVE',
    'Quarro App ACTIVE',
  ]);
  // The name leads to both the registry and the map's name. The database name ends in the user's
  // id, so two users on one device don't share their tables.
  const { applicationObjects, mapName } = resolveName('Qel.CommandContext');
  expect([mapName, applicationObjects.getObjectByName('appdb' as string)]).toEqual([
    'qelMapDiv',
    `FieldPorter_${connection().userId}`,
  ]);
  await vi.waitFor(() => expect(document.querySelector('iframe')).toBeNull());
});

test('in a desktop browser it logs in by itself; a step that fails ends the start-up in an alert', async () => {
  await world.control({ fail: { page: 'version.aspx' } });
  await startApp();
  // The login itself went through, so the alert belongs to the later step whose page was told to
  // fail.
  expect(connection()).toMatchObject({ account: 'Wrenford', login: 'ida' });
  expect(card()?.textContent).toMatch(
    /^Alert!The app could not get ready to save your changes. Please Try To Restart The Application\s*Restart/,
  );
  expect(isReady()).toBe(false);
});

test('when the login fails, the splash offers a new start', async () => {
  await world.control({ fail: { page: 'getsik' } });
  await startApp();
  // A failed login comes before there is a card, so the splash has to show the stop.
  expect(document.querySelector('.splash.is-stopped')).toBeTruthy();
  expect(card()).toBeNull();
});

test('when the map can not be made, the card offers a new start', async () => {
  vi.spyOn(mapControl(), 'Map').mockImplementation(() => {
    throw new Error('no graphics');
  });
  await startApp();
  expect(card()?.textContent).toContain('Restart Application');
});

const questions = () => document.querySelectorAll('dialog[open]');
/**
 * Throws when no open dialog has a button with exactly this text. Some tests use that:
 * `vi.waitFor(() => press('Yes'))` repeats until the question has come, and clicks once.
 */
const press = (label: string) =>
  [...questions()]
    .flatMap((question) => [...question.querySelectorAll('button')])
    .find((button) => button.textContent === label)!
    .click();

test('when the session expires during the start, a yes begins it again, without an alert', async () => {
  // Replaced for the test, which needs to know that a restart was asked for but must itself go on.
  const restart = vi.spyOn(AppInstantiator, 'restart').mockReturnValue();
  // Not awaited, since the session has to expire while the map is still loading.
  startApp();
  await vi.waitFor(() => expect(card()?.textContent).toContain('Loading Map'));
  await world.control({ expire: true });
  await vi.waitFor(() => expect(questions()).toHaveLength(1));
  press('Yes');
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce());
  expect(card()?.textContent).not.toContain('Alert');
});

/** What comes by itself waits until a finger is lifted again. */
function touch(): void {
  for (const type of ['pointerdown', 'pointerup']) document.dispatchEvent(new Event(type));
}

test('an expired session asks once, logs in again and goes on; after a no or a failed login the next edit asks', async () => {
  await startApp();
  // Resolves on a refusal too, so that a test can compare both outcomes as plain words and doesn't
  // hang on the refused one.
  const ask = () =>
    new Promise<string>((resolve) => {
      connection().getJson(
        'GetDirectories.aspx',
        { directories: 'App.Vantu' },
        () => resolve('answer'),
        () => resolve('refused'),
      );
    });

  /** No touch brings the question back, but what the user saves does, also where the device's tables take it. */
  const isAskedAgain = async () => {
    touch();
    expect(await ask()).toBe('refused');
    expect(questions()).toHaveLength(0);
    // An empty list is enough, as it is the beginning of storing that brings the question. The
    // order counts: the touch and the refused request before it must have left no dialog open.
    beginStoring([])(() => {});
    await vi.waitFor(() => expect(questions()).toHaveLength(1));
  };

  await world.control({ expire: true });
  // Two requests that are refused together must share one question, hence the count of one below.
  expect(await Promise.all([ask(), ask()])).toEqual(['refused', 'refused']);
  expect(questions()).toHaveLength(1);
  press('No');
  await vi.waitFor(() => expect(document.body.textContent).toContain('To log in later, open the menu.'));
  // Ends with the question open; the next `press('Yes')` answers that one.
  await isAskedAgain();
  await world.control({ fail: { page: 'getsik' } });
  // An earlier test has left such a notice.
  await vi.waitFor(() => expect(document.body.textContent).not.toContain('Login fails'), 10_000);
  press('Yes');
  await vi.waitFor(() => expect(document.body.textContent).toContain('Login fails'));
  await isAskedAgain();
  // Spied on only now, so that the failed login before can't account for the redraw.
  const redraw = vi.spyOn(resolveName('map')!, 'askAgain');
  const waysToLogin: unknown[] = [];
  // Notes at each report whether a login is still missing. The last entry has to be null, or
  // whoever listens would go on offering one.
  const stopWatching = watchSending(() => waysToLogin.push(findLogin()));
  press('Yes');
  await vi.waitFor(() => expect(document.body.textContent).toContain('Session is refreshed.'));
  stopWatching();
  expect(redraw).toHaveBeenCalled();
  // Whoever has told of the missing login hears that it is there.
  expect(waysToLogin.at(-1)).toBeNull();
  expect(await ask()).toBe('answer');
  // The next test looks whether there is such a notice.
  await vi.waitFor(() => expect(document.body.textContent).not.toContain('Session is refreshed.'), 10_000);
});

// A row holds the words for the title, what must be true beforehand, what begins the login, and
// the sign that it came. The login is begun without being awaited, as it can't end before the
// service is mended.
test.each<[string, prepare: () => Promise<void>, logIn: () => void, isThere: () => void]>([
  ['at the start', async () => {}, startApp, () => expect(isReady()).toBe(true)],
  [
    'after a yes',
    async () => {
      await startApp();
      await world.control({ expire: true });
      // Needs no callbacks: it is sent to meet the expired session and so bring up the question.
      connection().getJson('GetDirectories.aspx', { directories: 'App.Vantu' });
      await vi.waitFor(() => expect(questions()).toHaveLength(1));
    },
    () => press('Yes'),
    () => expect(document.body.textContent).toContain('Session is refreshed.'),
  ],
  [
    'on the way back from a start without a line',
    async () => {
      await startApp();
      switchOnline(false);
      await new Promise<void>((resolve) => connection().initOffline('', resolve));
    },
    () => {
      // Comes before the event, so that the event finds it waiting for an occasion to log in.
      returnToService(appRegistry()!, vi.fn(), vi.fn());
      document.dispatchEvent(new Event('visibilitychange'));
    },
    () => expect(isSwitchedOnline()).toBe(true),
  ],
])('a login that loses one question %s comes all the same', async (_when, prepare, logIn, isThere) => {
  await prepare();
  // The count falls with each request that fails. Once it is at 98 or less, the login has surely
  // met the failure, and 99 is high enough that it doesn't run out before the mend.
  await world.control({ fail: { page: 'getsik', cut: 'before', times: 99 } });
  logIn();
  await vi.waitFor(async () => expect((await world.state()).fail[0].times).toBeLessThan(99));
  // By itself, the browser asks once more at once.
  await new Promise((resolve) => setTimeout(resolve, 200));
  await world.control({ mend: true });
  await vi.waitFor(isThere, 20_000);
});

test('a session key that is spent, since the answer to it got lost, gives way to a new one', async () => {
  // Holds for the first call only. The next one reaches the real method, which fetches a key that
  // the service accepts.
  vi.spyOn(Authentication, 'desktopAuthenticate').mockImplementationOnce((_connection, start) =>
    start('spent'),
  );
  await startApp();
  expect(isReady()).toBe(true);
});

test('when somebody else logs in, the app starts again before anything is sent', async () => {
  await startApp();
  const restart = vi.spyOn(AppInstantiator, 'restart').mockReturnValue();
  // The replaced login below reads this variable at each call, so a new value further down changes
  // who logs in next.
  let login = 'noor';
  vi.spyOn(Authentication, 'desktopAuthenticate').mockImplementation(async (_connection, start) =>
    start((await world.ask('admin/getsik.aspx', { login })).Response.Success.message),
  );
  await world.control({ expire: true });
  connection().getJson('GetDirectories.aspx', { directories: 'App.Vantu' });
  await vi.waitFor(() => expect(questions()).toHaveLength(1));
  press('Yes');
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce());
  expect(document.body.textContent).not.toContain('Session is refreshed.');

  // The same holds on the way back from a start without the service.
  login = 'ida';
  switchOnline(false);
  await new Promise<void>((resolve) => connection().initOffline('', resolve));
  const [goOn, beginAgain] = [vi.fn(), vi.fn()];
  returnToService(appRegistry()!, goOn, beginAgain);
  // While the service is out of order, its "no" to a login isn't the last word.
  await world.control({ fail: { page: 'InitSession.aspx', status: 500, times: 3 } });
  document.dispatchEvent(new Event('visibilitychange'));
  // The list is empty when all three failures are used up, so what follows is a real answer of the
  // service.
  await vi.waitFor(async () => expect((await world.state()).fail).toEqual([]));
  // The touch is repeated with each try, because the new start may become due only after an
  // earlier touch and then waits for the next one.
  await vi.waitFor(() => {
    touch();
    expect(beginAgain).toHaveBeenCalledOnce();
  });
  // The start without the service must not go on as the former user, so the connection stays
  // switched off as well.
  expect([goOn.mock.calls.length, isSwitchedOnline()]).toEqual([0, false]);
  // The switch belongs to a module and would otherwise stay off for the tests that follow.
  switchOnline(true);
});

test('somebody else who logs in is told of edits that the device had no room for', async () => {
  await startApp();
  const restart = vi.spyOn(AppInstantiator, 'restart').mockReturnValue();
  vi.spyOn(Authentication, 'desktopAuthenticate').mockImplementation(async (_connection, start) =>
    start((await world.ask('admin/getsik.aspx', { login: 'noor' })).Response.Success.message),
  );
  await world.control({ expire: true });
  // Taken before the spy replaces it; the replacement calls it for the other keys and would
  // otherwise call itself without end.
  const { setItem } = Storage.prototype;
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    // Refuses just the keys of edits, so that the rest of the app can store as usual. The text
    // store below has to refuse too, for the edit to find no room on the device.
    if (belongsToEdits(key)) throw new DOMException('full', 'QuotaExceededError');
    setItem.call(this, key, value);
  });
  vi.spyOn(BrowserTextStore.prototype, 'put').mockRejectedValue(new Error('Full'));
  const xml = '<Request><Insert resource="Wrenford.ida/Notes"><Row TITLE="big"/></Insert></Request>';
  editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });
  await vi.waitFor(() => press('Yes'));
  await vi.waitFor(() => expect(document.body.textContent).toContain('1 change is not sent yet'));
  // The restart would lose the edit, so it has to wait until the user agrees to that.
  expect(restart).not.toHaveBeenCalled();
  await vi.waitFor(() => press('Continue Without Saving'));
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce());
});

test('after a no, edits that wait ask for no login by themselves, and go out after one from their list', async () => {
  await startApp();
  await world.control({ expire: true });
  const xml = '<Request><Insert resource="Wrenford.ida/Notes"><Row TITLE="late"/></Insert></Request>';
  editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });
  // The requests that belong to sending edits: those for a version and those for a transaction.
  const sendings = async () =>
    (await world.state()).requests.filter(({ page }: { page: string }) => /version|transaction/.test(page));
  // The question may come from the map, before the edit has been tried.
  await vi.waitFor(async () => expect((await sendings()).at(-1).params.xml).toContain('TITLE="late"'));
  await vi.waitFor(() => expect(questions()).toHaveLength(1));
  // Also when nobody answers it.
  expect(findLogin()).not.toBeNull();
  press('No');
  const before = await sendings();
  document.dispatchEvent(new Event('visibilitychange'));
  // That nothing happens can't be waited for: `vi.waitFor` would be content at its first look. So
  // a fixed pause gives a wrong request the time to show up.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(await sendings()).toEqual(before);

  // A login that fails is tried again when the network is back.
  const network = vi.spyOn(navigator, 'onLine', 'get');
  // The value changes before the event, since a listener may ask `navigator.onLine` as soon as it
  // hears of it.
  const setNetwork = (isThere: boolean) => {
    network.mockReturnValue(isThere);
    window.dispatchEvent(new Event(isThere ? 'online' : 'offline'));
  };
  showUnsavedEdits();
  await world.control({ offline: true });
  setNetwork(false);
  await vi.waitFor(() => press('Log in'));
  await vi.waitFor(() => expect(document.querySelector('.toasts')?.textContent).toContain('Login fails'));
  expect(findLogin()).not.toBeNull();
  await world.control({ mend: true });
  setNetwork(true);
  // Nobody presses anything after the network is back: the login is repeated by itself, the
  // waiting edit goes out, and the open list tells of it.
  await vi.waitFor(() => expect(questions()[0].textContent).toContain('All your changes are sent.'));
  expect(findLogin()).toBeNull();
});

test('a first load that fails leaves the tables to the data service, and a later run brings them', async () => {
  await world.control({ fail: { page: 'sync.aspx', message: 'Out of order', times: 999 } });
  const notes: string[] = [];
  // The card shows this text only for a while during the start, so every change of the page is
  // noted from before the start until its end.
  const observer = new MutationObserver(() => notes.push(card()?.textContent ?? ''));
  observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
  // Of a user whose tables no other test has loaded.
  vi.spyOn(Authentication, 'desktopAuthenticate').mockImplementation(async (_connection, start) =>
    start((await world.ask('admin/getsik.aspx', { login: 'noor' })).Response.Success.message),
  );
  await startApp();
  observer.disconnect();
  expect(isReady()).toBe(true);
  expect(notes.join()).toContain('The rest follows while you work.');
  await world.control({ mend: true });
  const { LocalCache } = await import('../offline/replication/local-cache.ts');
  // The callback gets the failures of the run; undefined means that there were none.
  expect(await new Promise((resolve) => LocalCache.syncNow(resolve))).toBeUndefined();
});
