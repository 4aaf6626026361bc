/*
 * Drives the log-out commands and the clearing of kept files against a rendered Desktop, then
 * checks what is left in localStorage, the login token, the edit queue and the device cache. Setup
 * leaves one waiting edit for noor and two for ida, who stays the current user, and a fake service
 * that can't take them. Reloads are cancelled and counted, so a count of 1 marks a log-out that
 * went through and 0 one that was called off. Buttons are pressed by their label, so the tests
 * follow the same notices and dialogs as a user.
 */
import { render } from 'preact';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type FakeService, fakeService, SESSION } from '../../testing/fake-service.ts';
import { clearCaches } from '../commands/toolbar/clear-caches.ts';
import { RWKLogout } from '../commands/toolbar/full-logout.ts';
import '../edits/names.ts';
import { editQueue } from '../edits/persistence.ts';
import { countEdits } from '../edits/queue/waiting-edits.ts';
import { Connection } from '../foundation/connection/remote-connection.ts';
import { publish, resolveName } from '../foundation/names/names.ts';
import { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { deviceCache } from '../offline/kept-files/device-cache.ts';
import { Desktop } from '../panels/containers.tsx';
import '../panels/names.ts';
import { setupQelStore } from '../start/store-tree.ts';
import { buildApplicationContext, publishApplication } from '../state/application-context.ts';
import { setConfig } from '../state/branches/config.ts';
import { loginToken } from '../state/login-token.ts';
import '../surfaces/names.ts';
import { SurfaceContainerFactory } from '../surfaces/container-factory.ts';
import { Logout } from './commands/panel-commands.ts';

const page = document.body.appendChild(document.createElement('main'));
let reloads = 0;
let service: FakeService;

/**
 * fetch rejects with a TypeError when the line is dead, whereas an HTTP error status would still
 * give a response.
 */
const cut = () => {
  throw new TypeError('Failed to fetch');
};

/** The page would end with the test in it. */
function holdReload(event: any): void {
  // Other navigations pass untouched; a cancelled reload leaves the document, and with it the
  // test's own state, in place.
  if (event.navigationType !== 'reload') return;
  event.preventDefault();
  reloads += 1;
}

/** An edit that finds no network. */
function edit(user: string): void {
  // The user id stays set after the call, so the last edit decides who is logged in.
  Connections.MX.userId = user;
  const xml = `<Request><Insert resource="Notes"><Row TITLE="by ${user}"/></Insert></Request>`;
  editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });
}

/**
 * While no button has exactly this label, the click on undefined throws, which makes waitFor try
 * again. The first click that succeeds ends the wait, so a button is pressed once.
 */
const press = (label: string) =>
  vi.waitFor(() => {
    const buttons = [...document.querySelectorAll<HTMLElement>('.logout-notice button, dialog[open] button')];
    buttons.find(({ textContent }) => textContent === label)!.click();
  });

beforeEach(async () => {
  reloads = 0;
  localStorage.clear();
  (globalThis as any).navigation.addEventListener('navigate', holdReload);
  // The speed test gets an answer while the other three calls fail: the line looks alive, yet the
  // edits added below stay in the queue.
  service = fakeService({
    'getfile.aspx': () => ({ speed: 'test' }),
    'version.aspx': cut,
    'transaction.aspx': cut,
    'getversioninfo.aspx': cut,
  });
  const connection = new Connection('https://page.data.test/InitSession.aspx', null, { ID: 'MX' });
  Connections.MX = connection;
  await new Promise<void>((done, fail) => connection.init('key', done, undefined, fail));
  publishApplication(buildApplicationContext(Connections.MX), '');
  SurfaceContainerFactory.surfaceContainers.fullscreenpanel = resolveName(
    'Qel.Toolkit.UI.Surfaces.FullScreenPanel' as string,
  );
  setupQelStore();
  render(<Desktop />, page);
  await loginToken.keep('token');
  // noor comes first and ida last, so that the log-outs act for ida and noor's edit shows whether
  // another user's data survives.
  edit('noor');
  edit('ida');
  edit('ida');
  localStorage.setItem('lastFields', 'x');
  // With these, the tables on the device go on with their versions and numbers.
  for (const user of ['noor', SESSION.UserId]) localStorage.setItem(`FieldPorter_${user}_RECSEQ`, '7');
});

afterEach(() => {
  // Comes before the queues are emptied, so that the cleanup meets the real setItem again and not
  // the one that throws.
  vi.restoreAllMocks();
  (globalThis as any).navigation.removeEventListener('navigate', holdReload);
  render(null, page);
  // The user is switched before each discardAll, just as when the edits were added. The connection
  // can be deleted only after this loop, which still writes to it.
  for (const user of ['noor', 'ida']) {
    Connections.MX.userId = user;
    editQueue.discardAll();
  }
  delete Connections.MX;
  vi.unstubAllGlobals();
});

test('logging out says that edits wait, and keeps them for the next login', async () => {
  new Logout().exec();
  await press('Cancel');
  expect([reloads, await loginToken.read()]).toEqual([0, 'token']);

  // The command is given again on each try, but only while no dialog is open, so that repeated
  // tries don't pile up questions.
  await vi.waitFor(() => {
    if (!document.querySelector('dialog[open]')) new Logout().exec();
    expect(document.querySelector('dialog[open]')?.textContent).toContain('2 changes are not sent');
  });
  await press('Log out');
  await vi.waitFor(() => expect(reloads).toBe(1));
  // A plain log-out drops the token and leaves both of ida's edits waiting.
  expect([countEdits('ida').waiting, await loginToken.read()]).toEqual([2, null]);
});

test('a device without room keeps nobody from logging out', async () => {
  // The spy sits on the prototype, because assigning to localStorage.setItem itself would store an
  // item of that name. It starts after the setup has written its edits.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  new Logout().exec();
  await press('Log out');
  await vi.waitFor(() => expect(reloads).toBe(1));
});

test.each([
  ['log-out', () => new Logout().exec()],
  ['full log-out', () => new RWKLogout().exec()],
])('a %s asks before it ends a form that is being filled in', async (_name, leave) => {
  const form = document.createElement('form');
  const field = form.appendChild(document.createElement('input'));
  const panel = new (resolveName('Qel.Toolkit.UI.Surfaces.WorkflowPanel' as string))({ id: 'visit' });
  panel.render(form, () => panel.show());
  // The event has to bubble, or a listener on the form or the panel around the field would hear
  // nothing of the typing.
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  leave();
  await press('Go on');
  await vi.waitFor(() => expect(document.querySelector('dialog[open]')).toBeNull());
  expect([reloads, form.checkVisibility(), document.querySelector('.logout-notice')]).toEqual([
    0,
    true,
    null,
  ]);
  panel.remove();
});

test.each([
  ['log-out', () => new Logout().exec(), 'nobody can use the app'],
  ['full log-out', () => new RWKLogout().exec(), 'nobody can use the app'],
  ['clearing of kept files', () => clearCaches(), 'can’t be started again'],
])('on a line that is dead, though the phone has a network, a %s asks first', async (_name, leave, words) => {
  // With this the last working answer of the setup fails too.
  service.answers['getfile.aspx'] = cut;
  // Without waiting edits, the dialog can only be about the dead line.
  editQueue.discardAll();
  deviceCache.init(Connections.MX, new ObjectRegistry());
  deviceCache.set('getfile', 'Conf/list.xml', '<a/>');
  leave();
  await vi.waitFor(() => expect(document.querySelector('dialog[open]')?.textContent).toContain(words));
  await press('Cancel');
  await vi.waitFor(() => expect(document.querySelector('dialog[open], .logout-notice')).toBeNull());
  // Reading the file back shows that cancelling left the kept files alone, which matters most for
  // the clearing command.
  const file = await new Promise((heard) => deviceCache.get('getfile', 'Conf/list.xml', null, heard));
  expect([reloads, await loginToken.read(), file]).toEqual([0, 'token', '<a/>']);
});

test('a full log-out loses edits only when the user goes on without saving, and never those of others', async () => {
  // Each drop reports a failure, so the log-out has to finish although the table can't be removed.
  const dropTable = vi.fn((_tables: object[], done: (failure?: unknown) => void) => done(new Error('busy')));
  publish('Qel.Core.LocalCache', {
    getAllTableStatuses: () => ({ Sites: { table: { resource: 'Sites' } } }),
    checkOutboxes: (done: (outboxes: object) => void) =>
      done({ tablesWithRecordsInOutbox: 0, Sites: { recordsInOutbox: false, error: 'locked' } }),
    // Saving fails here, which brings up the notice with the choice between Cancel and going on
    // without saving.
    syncNow: (done: (errors?: object) => void) => done([{ error: new Error('no line') }]),
    dropTable,
    clearSyncCycleTimeout: vi.fn(),
  });
  deviceCache.init(Connections.MX, new ObjectRegistry());
  deviceCache.set('getfile', 'Conf/list.xml', '<a/>');
  const logout = new RWKLogout({ maxTries: '2' });
  logout.exec();
  await vi.waitFor(() =>
    expect(document.querySelector('.logout-notice button')?.closest('section')?.textContent).toMatch(
      /^2 changes are not sent yet. An error occurred/,
    ),
  );
  await press('Cancel');
  await vi.waitFor(() => expect(document.querySelector('.logout-notice')).toBeNull());
  expect([countEdits('ida').waiting, localStorage.getItem('lastFields'), reloads]).toEqual([2, 'x', 0]);

  logout.exec();
  await press('Continue Without Saving');
  await vi.waitFor(() => expect(reloads).toBe(1));
  // The spy counts over both runs of the command: one table that stays busy, with maxTries at '2',
  // gives two calls in all.
  expect(dropTable).toHaveBeenCalledTimes(2);
  expect(await deviceCache.hasFiles()).toBe(false);
  expect([countEdits('ida').waiting, countEdits('noor').waiting]).toEqual([0, 1]);
  expect([localStorage.getItem('lastFields'), await loginToken.read()]).toEqual([null, null]);
  // The setup stored such a number for noor and for SESSION.UserId; only noor's may remain.
  expect(Object.keys(localStorage).filter((key) => key.endsWith('_RECSEQ'))).toEqual([
    'FieldPorter_noor_RECSEQ',
  ]);
  // Searching all stored values for the edits' titles avoids relying on the keys under which the
  // queue keeps them.
  expect(Object.values(localStorage).join()).toContain('by noor');
  expect(Object.values(localStorage).join()).not.toContain('by ida');
  // afterEach doesn't take this name back, and the next test must not find the fake cache.
  publish('Qel.Core.LocalCache', undefined);
});

test('a full log-out in a second window leaves the tables to the first, and says so', async () => {
  StoreManager.getStore().dispatch(
    setConfig({ localCacheTables: [{ tableName: 'Notes', resource: 'a/Notes' }] }),
  );
  new RWKLogout().exec();
  await vi.waitFor(() => expect(document.body.textContent).toContain('Another window keeps your data'));
  // Nothing has been given up at this point: no reload, and both the stored field and the token
  // are still there.
  expect([reloads, localStorage.getItem('lastFields'), await loginToken.read()]).toEqual([0, 'x', 'token']);
});
