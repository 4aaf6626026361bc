/*
 * Follows edits from a change in the app to the row at a test service, with the app's real modules
 * loaded in iframes. An `App` is one such page: `App.start` removes the earlier ones and what they
 * held in memory, while localStorage and IndexedDB, which pages of one origin share, carry the
 * session and the waiting edits across. The tests use `world` to lose the network, cut requests,
 * refuse rows or end a session, then ask the service itself what arrived. Storage is emptied
 * before each test, or edits left waiting could reach the next one.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { readSavedSession } from '../foundation/connection/saved-session.ts';
import type { Record } from '../records/record.ts';
import { BrowserTextStore } from './text-store.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';
const NOTES = 'Wrenford.ida/Notes';

/** What the test needs of the app. Each page loads these modules anew, as a start of the app does. */
interface Modules {
  connection: typeof import('../foundation/connection/remote-connection.ts');
  connections: typeof import('../foundation/registries/connections.ts');
  undo: typeof import('../foundation/undo/operation-manager.ts');
  answers: typeof import('../records/answers/answer-reader.ts');
  resources: typeof import('../resources/resource.ts');
}

/**
 * The keys become import names and properties of `window.modules` in the script below, where the
 * list of them turns into `connection,connections,undo,answers,resources`. So they have to be
 * valid identifiers and match `Modules`.
 */
const MODULES: { [name in keyof Modules]: string } = {
  connection: 'foundation/connection/remote-connection.ts',
  connections: 'foundation/registries/connections.ts',
  undo: 'foundation/undo/operation-manager.ts',
  answers: 'records/answers/answer-reader.ts',
  resources: 'resources/resource.ts',
};

let world: TestWorld;

beforeEach(async () => {
  localStorage.clear();
  // `localStorage.clear()` doesn't reach this store, so its entries are removed one by one.
  const copies = new BrowserTextStore('waiting-edit-copies');
  for (const id of await copies.ids()) await copies.remove(id);
  world = await openWorld();
});

afterEach(closeWindows);

function closeWindows(): void {
  for (const frame of document.querySelectorAll('iframe')) frame.remove();
}

/** The app in a page of its own. */
class App {
  private constructor(private readonly modules: Modules) {}

  /** The pages before it end at once, whatever they were doing. */
  static async start(session: 'online' | 'from the last session'): Promise<App> {
    closeWindows();
    return App.open(session);
  }

  /** Leaves the pages before it open. */
  static async open(session: 'online' | 'from the last session'): Promise<App> {
    const frame = document.createElement('iframe');
    const names = Object.entries(MODULES);
    // A srcdoc page takes over the origin and base address of the page around it. So the `/src/`
    // paths resolve, and the app finds the storage that earlier pages wrote to.
    frame.srcdoc = `<script type="module">
      import '/src/records/names.ts';
      import '/src/edits/names.ts';
      ${names.map(([name, path]) => `import * as ${name} from '/src/${path}';`).join('\n')}
      window.modules = { ${Object.keys(MODULES)} };
    </script>`;
    document.body.append(frame);
    // Module scripts run before the load event, so `window.modules` is set once this resolves.
    await new Promise((loaded) => frame.addEventListener('load', loaded));
    const app = new App((frame.contentWindow as any).modules);
    await app.startSession(session);
    return app;
  }

  private async startSession(session: 'online' | 'from the last session'): Promise<void> {
    const { Connection } = this.modules.connection;
    const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
    // Registered before the login, because `logIn` takes the connection from here.
    this.modules.connections.Connections.MX = connection;
    if (session === 'online') await this.logIn('init');
    else await new Promise<void>((done, fail) => connection.initOffline('', done, undefined, fail));
  }

  /** After a start without a network, the way back is `offlineToOnline`. */
  async logIn(way: 'init' | 'offlineToOnline'): Promise<void> {
    const connection = this.modules.connections.Connections.MX as any;
    const key = (await world.ask('admin/getsik.aspx', { secret: false })).Response.Success.message;
    await new Promise<void>((done, fail) => connection[way](key, done, undefined, fail));
    // Written behind the login. A page that ends before leaves the next one with the session of another test.
    await expect.poll(async () => (await readSavedSession())?.Candy).toBe(connection._candy);
    // Resolves only after the version is made, so that the edits following a login find it there.
    await new Promise<void>((done, fail) =>
      connection.getTransactionClient().createVersion('Quarro App', '', done, fail),
    );
  }

  get manager() {
    return this.modules.undo.OperationManager;
  }

  async resource(name: string) {
    const resource = this.modules.resources.Resource.getResource(name, 'MX')!;
    // The callback has to come without a network too: after an offline start, a test gets a layer
    // here that isn't described yet.
    await new Promise((done) => resource.loadResourceMetadata(done));
    return resource;
  }

  async parcel(number: string): Promise<Record> {
    const query = { datasource: PARCELS, fields: '*', query: `APN = '${number}'` };
    const connection = this.modules.connections.Connections.MX;
    const answer = await new Promise<any>((done, fail) => connection.query(query, done, fail));
    return this.modules.answers.JSON2RecordSet(answer, ['_QEL_ID'], PARCELS)[0].getByIndex(0)!;
  }

  /** Does the edits in one group, and tells what its callbacks hear. */
  save(edit: () => void): Promise<string> {
    this.manager.beginOperationGroup('edit');
    edit();
    // Closing the group sends the edit, so its outcome is heard here. A failure resolves as well,
    // with the message of the error or of the service's answer, which lets the tests compare plain
    // texts such as '1 of 1 written', 'offline' or 'No room'.
    return new Promise((heard) =>
      this.manager.endOperationGroup(
        (_answer, attempted, written) => heard(`${written} of ${attempted} written`),
        (error) => heard(error.message ?? error.Response.Error.message),
      ),
    );
  }

  async changeOwner(parcel: Record, owner: string): Promise<string> {
    const resource = await this.resource(PARCELS);
    // Takes the parcel in as the former record without saving anything, because of the `false`.
    // The clone has the same key, so its `addRecord` finds this one and sends an update; without
    // this step it would count as an insert.
    resource.addRecord(parcel, null, null, false);
    const changed = parcel.clone();
    changed.val('OWNER_NAME_1', owner);
    return this.save(() => resource.addRecord(changed));
  }

  async addNote(title: string, body = ''): Promise<string> {
    const resource = await this.resource(NOTES);
    const note = resource.getNewRecord();
    note.val('TITLE', title);
    note.val('BODY', body);
    return this.save(() => resource.addRecord(note));
  }

  sendWaiting(): Promise<boolean> {
    // In these tests the answer is false while the network is lost, and true once nothing is left
    // waiting.
    return new Promise((answer) => this.manager.dequeue(answer));
  }
}

/** What stands at the data service, asked past the app. */
async function rowsOf(datasource: string, query: string): Promise<any[]> {
  const { Response } = await world.ask('GetQuery.aspx', { datasource, query, orderBy: '_CREATEDDATE' });
  // No row, a single row object and an array of rows all become a list: a missing `Row` gives
  // `[[]].flat()`, which is empty.
  return [Response.Results.Data?.Row ?? []].flat();
}

const ownerOf = async (number: string) => (await rowsOf(PARCELS, `APN = '${number}'`))[0].OWNER_NAME_1;
/**
 * Sorted, so this tells which notes are there and how often, but not in which order they came.
 */
const noteTitles = async () => (await rowsOf(NOTES, "TITLE LIKE 'test %'")).map((row) => row.TITLE).sort();

/** Every row that the service has received, in order. */
async function received(): Promise<string[]> {
  const { transactions } = await world.state();
  // An inserted row of 'Wrenford.ida/Notes' reads 'Insert Notes: success'. The status keeps
  // refused rows apart from written ones.
  return transactions.flatMap(({ rows }: any) =>
    rows.map(({ action, resource, status }: any) => `${action} ${resource.split('/').pop()}: ${status}`),
  );
}

test('a parcel is found, read, changed, changed back, and changed again', async () => {
  const app = await App.start('online');
  const parcel = await app.parcel('11-100-01');
  const before = parcel.val('OWNER_NAME_1');
  expect(parcel.val('GEOMETRY').getArea()).toBeGreaterThan(100);

  expect(await app.changeOwner(parcel, 'Okafor, "Ada" & Söhne')).toBe('1 of 1 written');
  expect(await ownerOf('11-100-01')).toBe('Okafor, "Ada" & Söhne');
  app.manager.undo();
  // `undo` gives nothing to wait for, so the service is asked until the former owner is back.
  await expect.poll(() => ownerOf('11-100-01')).toBe(before);
  app.manager.redo();
  await expect.poll(() => ownerOf('11-100-01')).toBe('Okafor, "Ada" & Söhne');
  // The change, its undo and its redo each go out as an update of their own.
  expect(await received()).toEqual(Array(3).fill('Update Parcels: success'));
  expect(app.manager.hasPendingTransactions()).toBe(false);
});

test('edits made while the network is lost survive a new start, and arrive once each', async () => {
  const first = await App.start('online');
  const parcel = await first.parcel('11-100-02');
  await first.addNote('test 1');
  await world.control({ offline: true });
  expect(await first.changeOwner(parcel, 'Lindqvist, Eva')).toBe('offline');
  // Neither takes the waiting update back. Both join it, so three updates of this parcel are sent
  // later.
  first.manager.undo();
  first.manager.redo();
  const body = 'Gate <b>locked</b>.\n\tCall "first" 📷';
  // Set in this page only. The request for 'test 2' has to keep its folder across the new start,
  // while 'test 3' and 'test 4' from the next page go without one.
  (await first.resource(NOTES)).useStagingFolder = true;
  expect(await first.addNote('test 2', body)).toBe('offline');

  const second = await App.start('from the last session');
  expect(second.manager.hasPendingTransactions()).toBe(true);
  expect(await second.addNote('test 3')).toBe('offline');
  expect(await second.sendWaiting()).toBe(false);
  await world.control({ offline: false });
  await second.logIn('offlineToOnline');
  // The network is back, but earlier edits still wait. This one queues behind them instead of
  // overtaking them, and is reported as 'offline' until `sendWaiting` takes them all.
  expect(await second.addNote('test 4')).toBe('offline');
  expect(await second.sendWaiting()).toBe(true);

  expect(await received()).toEqual([
    'Insert Notes: success',
    ...Array(3).fill('Update Parcels: success'),
    ...Array(3).fill('Insert Notes: success'),
  ]);
  const { requests } = await world.state();
  // The last six are the three updates and the notes 'test 2' to 'test 4', in the order they were
  // made. Attempts that failed earlier come before them and are cut off.
  const sent = requests.filter(({ page }: any) => page === 'transaction.aspx').slice(-6);
  expect(sent.map(({ params }: any) => params.folder_location ?? '')).toEqual([
    '',
    '',
    '',
    'STAGING',
    '',
    '',
  ]);
  expect(await ownerOf('11-100-02')).toBe('Lindqvist, Eva');
  expect(await noteTitles()).toEqual(['test 1', 'test 2', 'test 3', 'test 4']);
  expect((await rowsOf(NOTES, "TITLE = 'test 2'"))[0].BODY).toBe(body);
  expect(await second.addNote('test 5')).toBe('1 of 1 written');
});

test('an edit made before its layer was described arrives without what the layer has no field for', async () => {
  // Leaves a session for the offline start below. It doesn't ask for the layer, so no description
  // of it is at hand when the note is written.
  await App.start('online');
  await world.control({ offline: true });
  const app = await App.start('from the last session');
  const notes = await app.resource(NOTES);
  const note = notes.getNewRecord();
  note.val('TITLE', 'test 1');
  // `foreignFields` finds nothing foreign while the layer is unknown, so this name waits along
  // with the note. It has to be dropped before sending, or the service would refuse the whole
  // record.
  note.val('PLAN', 'shown in the form alone');
  expect(await app.save(() => notes.addRecord(note))).toBe('offline');
  await world.control({ offline: false });
  await app.logIn('offlineToOnline');
  expect(await app.sendWaiting()).toBe(true);
  expect(await received()).toEqual(['Insert Notes: success']);
});

test('an edit arrives whose layer has lost a field meanwhile, and what stood there stays on the device', async () => {
  const app = await App.start('online');
  const notes = await app.resource(NOTES);
  await world.control({ offline: true });
  const note = notes.getNewRecord();
  note.val('TITLE', 'test 1');
  note.val('BODY', 'The gate is locked');
  expect(await app.save(() => notes.addRecord(note))).toBe('offline');
  await world.control({ offline: false, alter: { resource: NOTES, remove: ['BODY'] } });
  expect(await app.sendWaiting()).toBe(true);
  expect(await noteTitles()).toEqual(['test 1']);
  // Exactly one entry may hold the text: the report of the lost field, not the edit that has been
  // sent. The backslashes belong to the stored text, where quotes are escaped as in JSON.
  const kept = Object.values(localStorage).filter((text) => text.includes('The gate is locked'));
  expect(kept).toEqual([expect.stringContaining('no place for \\"Text\\"')]);
});

test.each(['before', 'after'])('an edit whose line breaks %s it was written is there once', async (cut) => {
  const app = await App.start('online');
  // The browser itself tries again on a new line.
  await world.control({ fail: { page: 'transaction', cut, times: 9 } });
  // Cut 'after', the note is already written though the app hears of a failure. Sending it again
  // must not add a second row, which would show as 'test 1' twice.
  expect(await app.addNote('test 1')).toBe('offline');
  await world.control({ mend: true });
  expect(await app.sendWaiting()).toBe(true);
  expect(await noteTitles()).toEqual(['test 1']);
});

test('an edit that was on its way when the app was closed goes out after the next start', async () => {
  const first = await App.start('online');
  await first.resource(NOTES);
  await world.control({ delay: 300, fail: { page: 'transaction', cut: 'before' } });
  // Neither is awaited, since the page ends before their outcome matters. The layer was loaded
  // above, before the delay was set.
  first.addNote('test 1');
  first.addNote('test 2');
  // An empty list means that the service has used up the fault, so a request was under way and cut
  // when the next start closes this page.
  await expect.poll(async () => (await world.state()).fail).toEqual([]);
  const second = await App.start('online');
  await world.control({ delay: 0 });
  expect(await second.sendWaiting()).toBe(true);
  expect(await noteTitles()).toEqual(['test 1', 'test 2']);
});

test('neither an ended session nor an ended version loses an edit', async () => {
  const app = await App.start('online');
  const versions = (await world.state()).versions;
  await world.ask('version.aspx', { action: 'publish', versionid: versions[0].id });
  expect(await app.addNote('test 1')).toBe('1 of 1 written');
  await world.control({ expire: true });
  expect(await app.addNote('test 2')).toBe('offline');

  // Opened by its name, the world still has its rows: 'test 1' is expected there beside the note
  // that waited.
  world = await openWorld(world.name);
  const next = await App.start('online');
  expect(await next.sendWaiting()).toBe(true);
  expect(await noteTitles()).toEqual(['test 1', 'test 2']);
});

test('what the service refuses is reported and does not hold up what follows', async () => {
  const app = await App.start('online');
  await world.control({ refuse: { resource: 'Notes', times: 3 } });
  expect(await app.addNote('test 1')).toMatch(/refus/i);
  await world.control({ fail: { page: 'transaction', message: 'No room', times: 3 } });
  expect(await app.addNote('test 2')).toBe('No room');
  // A refused edit must not stay in the queue, or 'test 3' would wait behind it and be reported as
  // 'offline'.
  expect(app.manager.hasPendingTransactions()).toBe(false);
  expect(await app.addNote('test 3')).toBe('1 of 1 written');
});

test('a note from a second window goes out from the first, also when that comes only after its end', async () => {
  const first = await App.start('online');
  await first.addNote('test 1');
  const second = await App.open('online');
  // The network is there, but the first window does the sending. The second hears 'offline', and
  // its note arrives without a call of `sendWaiting`.
  expect(await second.addNote('test 2')).toBe('offline');
  await expect.poll(noteTitles).toEqual(['test 1', 'test 2']);
  expect(await second.sendWaiting()).toBe(true);
  await world.control({ offline: true });
  expect(await second.addNote('test 3')).toBe('offline');
  // Closes both windows with 'test 3' still waiting, so the new page has to find it in the storage
  // and send it.
  const next = await App.start('from the last session');
  await world.control({ offline: false });
  await next.logIn('offlineToOnline');
  expect(await next.sendWaiting()).toBe(true);
  expect(await noteTitles()).toEqual(['test 1', 'test 2', 'test 3']);
});
