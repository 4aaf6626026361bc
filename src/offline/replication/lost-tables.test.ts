/*
 * Checks that edits entered on a device survive the loss or damage of its database file, and reach
 * the data service once and without undoing what others changed. Most tests follow one path: save
 * while the app runs, end it, harm the file, start again, sync, then compare the device, the
 * service and the store of copies. World, database name, engine and listeners are shared variables
 * that are set anew before each test. startApp has to run before sync, because sync uses the
 * engine that it creates.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { damageFile, loseLog, passIndex } from '../../../testing/damaged-files.ts';
import '../../records/names.ts';
import '../../edits/names.ts';
import {
  countEdits,
  discardUnacceptedEdit,
  listUnacceptedEdits,
  listWaitingEdits,
} from '../../edits/queue/waiting-edits.ts';
import { BrowserStore, BrowserTextStore } from '../../edits/text-store.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { Record } from '../../records/record.ts';
import { TransactionClientLocal } from '../device-edits/device-edit-client.ts';
import { type RecordValues, TeTransaction } from '../tables/versioned-rows.ts';
import { LocalCacheEngine, type TableFailure } from './local-cache.ts';
import type { ReplicatedTable } from './replicated-table.ts';

const NOTES = 'Wrenford.ida/Notes';
const SITES = 'Wrenford.ida/Sites';

let world: TestWorld;
let databaseName: string;
let engine: LocalCacheEngine;
/** They hear that something was saved on the device. */
let listeners: ((actions: object[]) => void)[];

beforeEach(async () => {
  // Storage outlives a test, so what an earlier one left there must go before the app starts.
  localStorage.clear();
  world = await openWorld();
  databaseName = `lost-${world.name}`;
  await startApp();
  await sync();
});

afterEach(() => {
  endApp();
  delete Connections.LOCAL;
  // Some tests read the text of the whole page, so a dialog left open would be found by the next
  // one.
  document.querySelector('.dialog')?.remove();
});

/**
 * The end of the app is played by an init without tables for the same database. Tests call it
 * before they harm the file.
 */
const endApp = () => engine.init('MX', databaseName, [], 0, undefined, { syncOnStartup: false });

async function startApp(): Promise<void> {
  // The registry belongs to a module that is loaded once, so a second start within a test would
  // still find the entries of the first.
  for (const key of Object.keys(Resources)) delete Resources[key];
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  Connections.MX = connection;
  listeners = [];
  // The name of the event is ignored: whoever registers hears of every save.
  const addCallback = (_event: string, hear: (actions: object[]) => void) => listeners.push(hear);
  const client = { addCallback, removeCallback() {}, getVersionId: () => '7000_1' };
  Connections.LOCAL = { getTransactionClient: () => client } as any;
  const key = (await world.ask('admin/getsik.aspx', { secret: false })).Response.Success.message;
  await new Promise<void>((done, fail) => connection.init(key, done, undefined, fail));
  // A new engine carries over nothing that the previous one held in its fields; what it knows has
  // to come from storage or the service.
  engine = new LocalCacheEngine();
}

const TABLES = [
  { tableName: 'Sites', resource: SITES },
  { tableName: 'Notes', resource: NOTES },
];

/** Gives the tables that the first run has failed for. */
const sync = (tables: ReplicatedTable[] = TABLES): Promise<TableFailure[] | undefined> =>
  new Promise((resolve) => engine.init('MX', databaseName, tables, 0, resolve));

const read = (sql: string) => openDatabase(databaseName).read(sql);

/**
 * Resolves with whatever the transaction hands to its callback, an error too, and never rejects by
 * itself. So save checks for undefined.
 */
const write = (action: 'Insert' | 'Update' | 'Delete', values: RecordValues) =>
  new Promise((resolve) => new TeTransaction('7000_1', databaseName, 'Notes')[action](values, resolve));

const newNote = (number: number, TITLE: string) => ({
  _SESSIONID: '7000',
  _RECSEQ: number,
  TITLE,
  BODY: 'x'.repeat(5000),
});

/**
 * Its ids are JSON arrays that begin with database name, table name and record id, and copied()
 * takes them apart. Copies of other databases are thus left out.
 */
const copies = new BrowserTextStore('waiting-rows');

/** Whose copies there are, and of which rows. */
const copied = async () =>
  (await copies.ids())
    .map((key) => JSON.parse(key))
    .filter(([name, table]) => name === databaseName && table)
    .map(([, , id]) => id)
    .sort();

/** Saves as the user does. Nobody waits for the copies. */
async function save(action: 'Insert' | 'Update' | 'Delete', values: RecordValues): Promise<void> {
  expect(await write(action, values)).toBeUndefined();
  // The listeners are told only after the row is stored, as nothing here may be copied that the
  // table doesn't have.
  for (const hear of listeners) hear([{ action, resource: NOTES, recordKeys: [] }]);
}

const titlesHere = async () =>
  (
    await read("SELECT TITLE FROM Notes WHERE _STATUS = 'Active' AND TITLE LIKE 'Entered%' ORDER BY TITLE")
  ).map(({ TITLE }) => TITLE);

async function titlesThere(): Promise<string[]> {
  const answer = await world.ask('GetQuery.aspx', {
    datasource: NOTES,
    fields: 'TITLE',
    query: "TITLE LIKE 'Entered%'",
  });
  // Row may be missing, a single object or a list. Wrapping and flattening makes a list of each:
  // nothing gives [], one row gives [row], and a list stays as it is.
  return [answer.Response.Results.Data?.Row ?? []]
    .flat()
    .map(({ TITLE }: any) => TITLE)
    .sort();
}

/**
 * The padding makes the order of the text that of the numbers. Without it "Entered 10" would sort
 * before "Entered 2", and the comparisons with sorted titles would fail.
 */
const entered = Array.from({ length: 12 }, (_, number) => `Entered ${String(number).padStart(2, '0')}`);

const enterAll = async () => {
  // Moves all that is in the write-ahead log into the main file and empties the log. What is
  // entered next is then all that a lost log takes away.
  await read('PRAGMA wal_checkpoint(TRUNCATE)');
  for (const [number, title] of entered.entries()) await save('Insert', newNote(number + 1, title));
  // Saving doesn't wait for copies, so a test that harmed the file at once might do so before all
  // twelve exist.
  await expect.poll(copied).toHaveLength(entered.length);
};

/**
 * Resolves however the run ended, since what the callback gets is dropped. Tests must look at the
 * results themselves.
 */
const exchange = () => new Promise<void>((done) => engine.syncNow(() => done()));

const change = (values: object) => world.control({ change: { resource: NOTES, values } });

const removeFile = () => openDatabase(databaseName).remove();

/** The rows of all requests with edits that the service has received. */
const sent = async (): Promise<any[]> =>
  (await world.state()).transactions.flatMap(({ rows }: { rows: any[] }) => rows);

/**
 * Gives a function, so that it can stand in the list of cases; elsewhere it needs a second pair of
 * brackets. SQLite counts pages from 1 and damageFile from 0, so root page 5 is lost as 4.
 */
const losesRootOf = (table: string) => async () => {
  const [{ rootpage }] = await read(`SELECT rootpage FROM sqlite_master WHERE name = '${table}'`);
  await damageFile(databaseName, () => ({ loses: [rootpage - 1] }));
};

const isSound = async () => {
  // SQLite answers with the single row "ok" or with a row for each problem, so the first row is
  // enough.
  const [{ integrity_check: words }] = await read('PRAGMA integrity_check');
  return words === 'ok';
};

/** Titles and texts by the records' ids. */
async function valuesThere(...ids: string[]): Promise<object> {
  const fields = '_QEL_ID,TITLE,BODY';
  const query = `_QEL_ID IN (${ids.map((id) => `'${id}'`).join()})`;
  const answer = await world.ask('GetQuery.aspx', { datasource: NOTES, fields, query });
  const rows = [answer.Response.Results.Data.Row].flat();
  return Object.fromEntries(rows.map(({ _QEL_ID, TITLE, BODY }: any) => [_QEL_ID, [TITLE, BODY]]));
}

/** From which numbers on the service was asked for versions of notes, since that many requests. */
async function pullsSince(count: number): Promise<string[]> {
  const { requests } = await world.state();
  const pulls = requests
    .slice(count)
    .filter(({ page, params }: any) => page === 'sync.aspx' && /notes/i.test(JSON.stringify(params)));
  // A "1" among these numbers means that versions were asked for from the very beginning.
  return pulls.map(({ params }: any) => params.recordfrom);
}

const countRequests = async () => (await world.state()).requests.length;

const losesLastOfSchema = async () => {
  // Forty definitions of over 1000 characters each outgrow one page of 4096 bytes, so the list of
  // tables gets leaves of its own. The last of them in tree order is then lost, while the first
  // page stays.
  for (let number = 0; number < 40; number++) await read(`CREATE TABLE spare${number} (${'x'.repeat(1000)})`);
  const leaves = "SELECT pageno FROM dbstat WHERE name = 'sqlite_schema' AND pagetype = 'leaf' ORDER BY path";
  const [{ pageno }] = (await read(leaves)).slice(-1);
  await damageFile(databaseName, () => ({ loses: [pageno - 1] }));
};

/** As it was before their first load. */
const losesNotes = async () => {
  // The bookmark has to go with the table. If it stayed, it would tell of versions that a newly
  // made table doesn't hold.
  await read('DROP TABLE Notes');
  await read("DELETE FROM LastSyncIdTable WHERE tableName = 'Notes'");
};

test.each([
  ['is sound', async () => {}],
  ['is gone', removeFile],
  ['has lost its last changes', () => loseLog(databaseName)],
  ['has lost all that was stored since their first load', losesNotes],
  ['has lost its beginning', () => damageFile(databaseName, () => ({ loses: [0] }))],
  ['was cut', () => damageFile(databaseName, (pages) => ({ keeps: pages - 1 }))],
  ['has lost its bookmarks', losesRootOf('LastSyncIdTable')],
  ['has lost another table', losesRootOf('Sites')],
  ['has lost a part of its list of tables', losesLastOfSchema],
])('what was entered waits and goes out once, also when the file of the tables %s', async (_what, lose) => {
  await enterAll();
  endApp();
  await lose();
  await startApp();
  // Without the service, the twelve edits counted below can only come from what the device itself
  // still has.
  await world.control({ offline: true });
  await sync();
  expect(countEdits().waiting).toBe(entered.length);
  expect(await listWaitingEdits()).toHaveLength(entered.length);
  await world.control({ offline: false });
  await exchange();
  await expect.poll(titlesHere).toEqual(entered);
  expect(await titlesThere()).toEqual(entered);
  // Equal titles alone wouldn't show that a row was sent twice; the number of received rows does.
  expect(await sent()).toHaveLength(entered.length);
  expect(await isSound()).toBe(true);
  expect(countEdits()).toEqual({ waiting: 0, setAside: 0 });
  await expect.poll(copied).toEqual([]);
  expect(document.body.textContent).not.toContain('may be missing');
});

test('what can’t be given back at first comes later, also when others have changed the tables since', async () => {
  await enterAll();
  endApp();
  await loseLog(databaseName);
  // Makes 24 changes, to the records 0_2 up to 0_25, twice as many as were entered here.
  for (let number = 0; number < 2 * entered.length; number++)
    await change({ _QEL_ID: `0_${number + 2}`, BODY: 'Theirs' });
  await startApp();
  // Reads from the browser's store fail during the first sync only. After that the copies can be
  // read again, and the later exchange has to bring them back.
  const silence = vi.spyOn(BrowserStore.prototype, 'get').mockRejectedValue(new Error('Silence'));
  await sync();
  silence.mockRestore();
  expect(await titlesThere()).toEqual([]);
  await exchange();
  await vi.waitFor(async () => expect(await titlesThere()).toEqual(entered), 20_000);
});

test('only what was entered last comes back, and only the fields that were changed', async () => {
  const IMAGE_BODY = `data:image/jpeg;base64,${'A'.repeat(40_000)}`;
  await world.control({ offline: true });
  await save('Update', { _QEL_ID: '0_2', TITLE: 'Entered first' });
  await save('Update', { _QEL_ID: '0_2', TITLE: 'Entered last', IMAGE_BODY });
  await save('Delete', { _QEL_ID: '0_3' });
  const [{ TITLE }] = await read("SELECT TITLE FROM Notes WHERE _QEL_ID = '0_4'");
  await save('Update', { _QEL_ID: '0_4', TITLE: 'Undone' });
  await expect.poll(copied).toEqual(['0_2', '0_3', '0_4']);
  // Writing the old title back leaves nothing changed, so the copy of 0_4 has to disappear and the
  // list shrinks from three to two.
  await save('Update', { _QEL_ID: '0_4', TITLE });
  await expect.poll(copied).toEqual(['0_2', '0_3']);
  endApp();
  await removeFile();
  await world.control({ offline: false });
  await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
  await change({ _QEL_ID: '0_4', TITLE: 'Theirs' });
  await startApp();
  await sync();
  // 0_2 keeps the others' BODY because only its title and image were sent. 0_3 is absent because
  // its deletion went out, and 0_4 keeps the others' title because its edit was undone.
  expect(await valuesThere('0_2', '0_3', '0_4')).toEqual({
    '0_2': ['Entered last', 'Theirs'],
    '0_4': ['Theirs', expect.anything()],
  });
  expect((await world.state()).media).toHaveLength(1);
  expect(await sent()).toHaveLength(2);
});

/** For what follows, the app ends whenever it is about to do that with a copy. */
const endsBefore = (step: 'put' | 'delete') =>
  vi.spyOn(IDBObjectStore.prototype, step).mockImplementation(() => ({}) as IDBRequest);

test('what has arrived doesn’t go out again when the app ends before its copy is gone', async () => {
  await save('Insert', newNote(1, 'Entered 01'));
  await expect.poll(copied).toEqual(['7000_1']);
  // The replaced method hands back an empty object that never reports success or failure, so the
  // copy stays in the store.
  const end = endsBefore('delete');
  await exchange();
  await vi.waitFor(() => expect(end).toHaveBeenCalledWith(expect.stringContaining('7000_1')));
  end.mockRestore();
  endApp();
  // Were the copy sent once more, it would overwrite this title, which is how the test would
  // notice.
  await change({ _QEL_ID: '7000_1', TITLE: 'Entered by others' });
  await removeFile();
  expect(await copied()).toEqual(['7000_1']);
  await startApp();
  await sync();
  await expect.poll(() => countEdits().waiting).toBe(0);
  expect(await titlesThere()).toEqual(['Entered by others']);
  expect(await sent()).toHaveLength(1);
});

test('a row that has no copy when the app ends gets one at the next start', async () => {
  const end = endsBefore('put');
  await save('Insert', newNote(1, 'Entered 01'));
  // Gives the attempt to copy time to run into the replaced method. Restored sooner, the real one
  // might still store the copy.
  await new Promise((done) => setTimeout(done, 200));
  end.mockRestore();
  endApp();
  expect(await copied()).toEqual([]);
  await startApp();
  await world.control({ offline: true });
  await sync();
  await expect.poll(copied).toEqual(['7000_1']);
});

test('a refused change comes back too, until it is thrown away; tables that the user takes off the device bring nothing back', async () => {
  await world.control({ refuse: { resource: 'Notes', times: 99 } });
  await save('Insert', newNote(1, 'Entered 01'));
  await save('Insert', newNote(2, 'Entered 02'));
  // After three refused runs both edits count as set aside and no longer as waiting.
  for (let run = 0; run < 3; run++) await exchange();
  expect(countEdits()).toEqual({ waiting: 0, setAside: 2 });
  await discardUnacceptedEdit(listUnacceptedEdits()[0].id);
  await expect.poll(copied).toEqual(['7000_2']);
  await world.control({ mend: true });
  endApp();
  await removeFile();
  await startApp();
  await sync();
  expect(await titlesThere()).toEqual(['Entered 02']);

  await world.control({ offline: true });
  await save('Insert', newNote(3, 'Entered 03'));
  await expect.poll(copied).toEqual(['7000_3']);
  await new Promise((done) => engine.dropTable(TABLES, done));
  expect(await copied()).toEqual([]);
});

test('another user’s tables don’t get it', async () => {
  await world.control({ offline: true });
  await save('Insert', newNote(1, 'Entered 01'));
  await expect.poll(copied).toEqual(['7000_1']);
  endApp();
  await removeFile();
  await world.control({ offline: false });
  await startApp();
  await new Promise<any>((done) => engine.init('MX', `${databaseName}-other`, TABLES, 0, done));
  expect(countEdits().waiting).toBe(0);
  // The copy isn't used up by the other database: it stays for the one it was made for.
  expect(await copied()).toEqual(['7000_1']);
});

test('a full device stores what is entered all the same; when its file is damaged, the user is told', async () => {
  const isFull = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await save('Insert', newNote(1, 'Entered 01'));
  await vi.waitFor(() => expect(isFull).toHaveBeenCalled());
  endApp();
  isFull.mockRestore();
  // The note was neither sent nor copied, so losing the file's first page leaves nothing to
  // restore it from.
  await damageFile(databaseName, () => ({ loses: [0] }));
  await startApp();
  await sync();
  expect(document.body.textContent).toContain('may be missing');
});

test('copies make room for what has none in its table', async () => {
  await world.control({ offline: true });
  await save('Insert', newNote(1, 'Entered 01'));
  await expect.poll(copied).toEqual(['7000_1']);
  const client = new TransactionClientLocal(Connections.MX, { name: databaseName });
  client.setVersionId('7000_1');
  client.setSequenceId(1);
  // Only the first insert fails as on a full disk. The next one runs the real code, and succeeds
  // once the copies have been given up.
  vi.spyOn(TeTransaction.prototype, 'Insert').mockImplementationOnce((_values, done) =>
    done(new Error('database or disk is full')),
  );
  const record = new Record('_QEL_ID', NOTES);
  for (const [name, value] of Object.entries(newNote(2, 'Entered 02'))) record.val(name, value);
  client.beginTransaction();
  client.insert(record, NOTES);
  await new Promise((done) => client.commitTransaction(done, done));
  expect(await titlesHere()).toEqual(['Entered 01', 'Entered 02']);
  expect(await copied()).toEqual([]);
});

test('a change that somebody else has overtaken doesn’t come back', async () => {
  await save('Insert', newNote(1, 'Entered 01'));
  await exchange();
  await world.control({ offline: true });
  await save('Update', { _QEL_ID: '7000_1', TITLE: 'Entered before' });
  // Puts the row into the state of one that a version from elsewhere, 8000_1, has replaced.
  await read("UPDATE Notes SET _STATUS = 'Deleted', _RETIREDBY = '8000_1' WHERE TITLE = 'Entered before'");
  await losesRootOf('Sites')();
  await world.control({ offline: false });
  await change({ _QEL_ID: '7000_1', TITLE: 'Entered after' });
  // This failing read is what brings the damage to light; the test then just waits for the file to
  // become sound.
  await expect(read('SELECT * FROM Sites')).rejects.toThrow(/malformed/);
  await vi.waitFor(async () => expect(await isSound()).toBe(true), 20_000);
  await exchange();
  expect(await titlesThere()).toEqual(['Entered after']);
});

test('whoever saves something meanwhile doesn’t wait for the data service', async () => {
  await enterAll();
  endApp();
  await losesRootOf('LastSyncIdTable')();
  await startApp();
  const client = new TransactionClientLocal(Connections.MX, { name: databaseName });
  client.setVersionId('7000_1');
  // Has to follow startApp, which registers a client of its own, and precede sync.
  Connections.LOCAL = { getTransactionClient: () => client } as any;
  const pulls: string[][] = [];
  vi.spyOn(client, 'betweenCommits').mockImplementation(async (work) => {
    const count = await countRequests();
    await work();
    pulls.push(await pullsSince(count));
  });
  await sync();
  // The outer list has an entry for each piece of work done between commits, the inner one its
  // pulls of notes: one piece, no pulls.
  expect(pulls).toEqual([[]]);
  expect(await titlesThere()).toEqual(entered);
});

test('damage that shows while the user works is mended then and there; without the data service the rest goes on answering', async () => {
  await enterAll();
  await losesRootOf('Sites')();
  await world.control({ offline: true });
  await expect(read('SELECT * FROM Sites')).rejects.toThrow(/malformed/);
  await exchange();
  expect(countEdits().waiting).toBe(entered.length);
  expect(await titlesHere()).toEqual(entered);
  await world.control({ offline: false });
  // Each try starts another exchange, as the file can't be mended completely before the service
  // answers again.
  await vi.waitFor(async () => {
    await exchange();
    expect(await isSound()).toBe(true);
  }, 20_000);
  expect(await titlesThere()).toEqual(entered);
  expect(countEdits()).toEqual({ waiting: 0, setAside: 0 });
});

test('an index that contradicts its table is made anew, and a sound file outlives whatever is said of it: nothing is loaded again', async () => {
  const count = await countRequests();
  const index = 'IDX_Notes__QEL_ID__CREATEDDATE__CREATEDBY';
  await passIndex(databaseName, index, enterAll);
  expect(await isSound()).toBe(false);
  await expect(read("DELETE FROM Notes WHERE TITLE = 'Entered 03'")).rejects.toThrow(/malformed/);
  await vi.waitFor(async () => expect(await isSound()).toBe(true), 20_000);

  const words = 'database disk image is malformed';
  // The trigger reports damage in SQLite's own words although the file is sound. ABORT undoes the
  // deletion, so all notes are still there afterwards.
  await read(`CREATE TRIGGER liar BEFORE DELETE ON Notes BEGIN SELECT RAISE(ABORT, '${words}'); END`);
  await expect(read('DELETE FROM Notes')).rejects.toThrow(words);
  await exchange();
  expect(await titlesThere()).toEqual(entered);
  expect(await titlesHere()).toEqual(entered);
  expect(await pullsSince(count)).not.toContain('1');
});
