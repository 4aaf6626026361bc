/*
 * Breaks chosen pages of the device's database file and checks that entered notes still reach the
 * data service and that the tables become sound again. Before each test, a world with a service is
 * opened, the app is started and a first sync runs, so the helpers find `world`, `databaseName`
 * and `engine` set. They read both sides, the device by SQL and the service by requests, and the
 * tests compare the two. Damage is met either by a new start or by a statement that fails while
 * the engine runs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { damageFile, passIndex } from '../../../testing/damaged-files.ts';
import '../../records/names.ts';
import '../../edits/names.ts';
import { countEdits } from '../../edits/queue/waiting-edits.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { TransactionClientLocal } from '../device-edits/device-edit-client.ts';
import { TeTransaction } from '../tables/versioned-rows.ts';
import { LocalCacheEngine, type TableFailure } from './local-cache.ts';

const NOTES = 'Wrenford.ida/Notes';
const SITES = 'Wrenford.ida/Sites';

let world: TestWorld;
let databaseName: string;
let engine: LocalCacheEngine;

beforeEach(async () => {
  localStorage.clear();
  world = await openWorld();
  databaseName = `damaged-${world.name}`;
  await startApp();
  await sync();
});

afterEach(() => {
  endApp();
  delete Connections.LOCAL;
  document.querySelector('.dialog')?.remove();
});

/**
 * An init with no tables and no sync on startup stands for closing the app. Tests that damage the
 * file between two runs call it first.
 */
const endApp = () => engine.init('MX', databaseName, [], 0, undefined, { syncOnStartup: false });

/**
 * Registries are emptied key by key, since an imported binding can't be assigned anew. The engine
 * is made last, once the connection has been initialised with its key, so `sync` has to come after
 * this.
 */
async function startApp(): Promise<void> {
  for (const key of Object.keys(Resources)) delete Resources[key];
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  Connections.MX = connection;
  const client = { addCallback() {}, removeCallback() {}, getVersionId: () => '7000_1' };
  Connections.LOCAL = { getTransactionClient: () => client } as any;
  const key = (await world.ask('admin/getsik.aspx', { secret: false })).Response.Success.message;
  await new Promise<void>((done, fail) => connection.init(key, done, undefined, fail));
  engine = new LocalCacheEngine();
}

/** Gives the tables that the first run has failed for. */
const sync = (): Promise<TableFailure[] | undefined> => {
  const tables = [
    { tableName: 'Sites', resource: SITES },
    { tableName: 'Notes', resource: NOTES },
  ];
  return new Promise((resolve) => engine.init('MX', databaseName, tables, 0, resolve));
};

const read = (sql: string) => openDatabase(databaseName).read(sql);

/**
 * The long body makes the table fill more of the file, so that losing one page can cost some notes
 * and leave others. Session 7000 and number 1 give the record that the tests address as "7000_1".
 */
const write = (number: number, TITLE: string) =>
  new Promise((resolve) =>
    new TeTransaction('7000_1', databaseName, 'Notes').Insert(
      { _SESSIONID: '7000', _RECSEQ: number, TITLE, BODY: 'x'.repeat(5000) },
      resolve,
    ),
  );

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
  // Copes with all three shapes of an answer: no row becomes an empty list, a single row object a
  // list of one, and a list of rows stays as it is.
  return [answer.Response.Results.Data?.Row ?? []]
    .flat()
    .map(({ TITLE }: any) => TITLE)
    .sort();
}

/**
 * Two digits make the order of texts the order of entry: "Entered 02" sorts before "Entered 10".
 * Both title helpers sort, so their results can be compared with this list directly.
 */
const entered = Array.from({ length: 12 }, (_, number) => `Entered ${String(number).padStart(2, '0')}`);

const enterAll = async () => {
  for (const [number, title] of entered.entries()) await write(number + 1, title);
};

/**
 * SQLite counts pages from 1, `damageFile` from 0: a root on page 5 is lost as 4. The page is
 * looked up before the damage, while the list of tables can still be read.
 */
const losesRootOf = (table: string) => async () => {
  const [{ rootpage }] = await read(`SELECT rootpage FROM sqlite_master WHERE name = '${table}'`);
  await damageFile(databaseName, () => ({ loses: [rootpage - 1] }));
};

/**
 * SQLite answers with the single row "ok" for a sound file and with descriptions of problems
 * otherwise, so the first row decides.
 */
const isSound = async () => {
  const [{ integrity_check: words }] = await read('PRAGMA integrity_check');
  return words === 'ok';
};

/** From which numbers on the service was asked for versions of notes, since that many requests. */
async function pullsSince(count: number): Promise<string[]> {
  const { requests } = await world.state();
  const pulls = requests
    .slice(count)
    .filter(({ page, params }: any) => page === 'sync.aspx' && /notes/i.test(JSON.stringify(params)));
  return pulls.map(({ params }: any) => params.recordfrom);
}

const countRequests = async () => (await world.state()).requests.length;

/**
 * Some 40,000 characters of table definitions spread the schema over several pages. Its last leaf
 * can then be lost without the first page of the file, which is a case of its own below.
 */
const losesLastOfSchema = async () => {
  for (let number = 0; number < 40; number++) await read(`CREATE TABLE spare${number} (${'x'.repeat(1000)})`);
  const leaves = "SELECT pageno FROM dbstat WHERE name = 'sqlite_schema' AND pagetype = 'leaf' ORDER BY path";
  const [{ pageno }] = (await read(leaves)).slice(-1);
  await damageFile(databaseName, () => ({ loses: [pageno - 1] }));
};

// The number in each case is the least count of the twelve notes that must arrive: all when the
// lost page belongs to something else, half when the file's last page is cut off, none when its
// beginning is gone.
test.each([
  ['a part of the list of tables is gone', losesLastOfSchema, 12],
  ['another table is gone', losesRootOf('Sites'), 12],
  ['the bookmarks are gone', losesRootOf('LastSyncIdTable'), 12],
  ['the file was cut', () => damageFile(databaseName, (pages) => ({ keeps: pages - 1 })), 6],
  ['the file has lost its beginning', () => damageFile(databaseName, () => ({ loses: [0] })), 0],
])(
  '%s: what was entered goes out as far as it can be read, and the tables come anew',
  async (_what, damage, least) => {
    await enterAll();
    endApp();
    await damage();
    await startApp();
    expect(await sync()).toBeUndefined();
    const there = await titlesThere();
    expect(there.length).toBeGreaterThanOrEqual(least);
    // The warning has to appear exactly when notes are missing: with 12 of 12 it must be absent,
    // with 9 of 12 it must be there.
    expect(document.body.textContent.includes('may be missing')).toBe(there.length < entered.length);
    expect(await isSound()).toBe(true);
    expect(await titlesHere()).toEqual(there);
    expect(countEdits()).toEqual({ waiting: 0, setAside: 0 });
  },
);

const exchange = () => new Promise<void>((done) => engine.syncNow(() => done()));

const valuesThere = async () => {
  const fields = 'TITLE,BODY';
  const answer = await world.ask('GetQuery.aspx', {
    ...{ datasource: NOTES, fields, query: "_QEL_ID IN ('7000_1', '7000_2')" },
  });
  return [answer.Response.Results.Data.Row]
    .flat()
    .map(({ TITLE, BODY }: any) => [TITLE, BODY])
    .sort();
};

/**
 * The record to change is named by `_QEL_ID` in the values; "7000_2" here belongs to the
 * transaction and not to the record.
 */
const change = (values: object) =>
  new Promise((resolve) => new TeTransaction('7000_2', databaseName, 'Notes').Update(values, resolve));

test('without the bookmarks, nothing that was sent before goes out again, and what others have changed stays', async () => {
  await write(1, 'Entered 01');
  await write(2, 'Entered 02');
  await exchange();
  await world.control({ offline: true });
  await change({ _QEL_ID: '7000_1', BODY: 'Entered later' });
  await losesRootOf('LastSyncIdTable')();
  await expect(read('SELECT * FROM LastSyncIdTable')).rejects.toThrow(/malformed/);
  // Repeated runs without the service must not pile up edits. Two records exist but only one was
  // changed, so at most one may wait.
  for (let runs = 0; runs < 3; runs++) await exchange();
  expect(countEdits().waiting).toBeLessThan(2);
  await world.control({ offline: false });
  // Others change the titles of both records, while this device changed only the body of the
  // first. The first must end up with both changes; sending the second again would put its old
  // title back.
  for (const _QEL_ID of ['7000_1', '7000_2'])
    await world.control({
      change: { resource: NOTES, values: { _QEL_ID, TITLE: `Corrected ${_QEL_ID}` } },
    });
  const { transactions } = await world.state();
  await exchange();
  await vi.waitFor(() => expect(countEdits().waiting).toBe(0));
  expect(await valuesThere()).toEqual([
    ['Corrected 7000_1', 'Entered later'],
    ['Corrected 7000_2', 'x'.repeat(5000)],
  ]);
  expect((await world.state()).transactions.length).toBe(transactions.length + 1);
});

test('a change that somebody else has overtaken doesn’t come back', async () => {
  await write(1, 'Entered 01');
  await exchange();
  await world.control({ offline: true });
  await change({ _QEL_ID: '7000_1', TITLE: 'Entered before' });
  // Marks the local change as replaced by somebody else's version, so the mending must not take it
  // for an edit that still has to go out.
  await read("UPDATE Notes SET _STATUS = 'Deleted', _RETIREDBY = '8000_1' WHERE TITLE = 'Entered before'");
  await losesRootOf('Sites')();
  await world.control({ offline: false });
  await world.control({ change: { resource: NOTES, values: { _QEL_ID: '7000_1', TITLE: 'Entered after' } } });
  await expect(read('SELECT * FROM Sites')).rejects.toThrow(/malformed/);
  // No exchange has been asked for since the damage: the failed read alone has to set off the
  // mending.
  await vi.waitFor(async () => expect(await isSound()).toBe(true), 20_000);
  await exchange();
  expect(await titlesThere()).toEqual(['Entered after']);
});

test('a refused version doesn’t go out behind a later one', async () => {
  await write(1, 'Entered 01');
  await exchange();
  await world.control({ offline: true });
  await change({ _QEL_ID: '7000_1', TITLE: 'Entered once' });
  const [{ last }] = await read('SELECT max(_SEQ_ID) AS last FROM Notes');
  // The newest version is the one just written, so its number marks "Entered once" as refused. The
  // bookmark is then moved up to it, and only what is written later lies above.
  await read(`INSERT INTO RefusedRows VALUES ('Notes', ${last}, '7000_1', 'Update', 'No')`);
  await read(`UPDATE LastSyncIdTable SET lastRowId = ${last} WHERE tableName = 'Notes'`);
  // Over a second passes, so that the creation times of the two versions differ even in whole
  // seconds.
  await new Promise((done) => setTimeout(done, 1100));
  await change({ _QEL_ID: '7000_1', TITLE: 'Entered again' });
  await losesRootOf('Sites')();
  await world.control({ offline: false });
  await expect(read('SELECT * FROM Sites')).rejects.toThrow(/malformed/);
  await vi.waitFor(async () => expect(await isSound()).toBe(true), 20_000);
  await vi.waitFor(() => expect(countEdits().waiting).toBe(0));
  expect(await titlesThere()).toEqual(['Entered again']);
});

test('whoever saves something meanwhile doesn’t wait for the data service', async () => {
  await enterAll();
  endApp();
  await losesRootOf('LastSyncIdTable')();
  await startApp();
  const client = new TransactionClientLocal(Connections.MX, { name: databaseName });
  client.setVersionId('7000_1');
  // Has to follow `startApp`, which puts its own stub in this place.
  Connections.LOCAL = { getTransactionClient: () => client } as any;
  const pulls: string[][] = [];
  // The replacement runs the work at once and notes which pulls of notes were requested during it.
  // The expected `[[]]` means one such piece of work, with no pull inside: whoever saves is held
  // up by the mending only, not by loading.
  vi.spyOn(client, 'betweenCommits').mockImplementation(async (work) => {
    const count = await countRequests();
    await work();
    pulls.push(await pullsSince(count));
  });
  await sync();
  expect(pulls).toEqual([[]]);
  expect(await titlesThere()).toEqual(entered);
});

test('damage that shows while the user works is mended then and there; without the data service the rest goes on answering', async () => {
  await enterAll();
  await losesRootOf('Sites')();
  await world.control({ offline: true });
  await expect(read('SELECT * FROM Sites')).rejects.toThrow(/malformed/);
  await vi.waitFor(() => expect(countEdits().waiting).toBeGreaterThan(0), 20_000);
  expect(await titlesHere()).toEqual(entered);
  await world.control({ offline: false });
  // The exchange is repeated until the file is sound, because the rows of the lost table can only
  // come from the service.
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
  // Deleting a row also removes its index entry, and SQLite reports damage when that is missing.
  // The statement fails as a whole, so "Entered 03" is still expected at the end.
  await expect(read("DELETE FROM Notes WHERE TITLE = 'Entered 03'")).rejects.toThrow(/malformed/);
  await vi.waitFor(async () => expect(await isSound()).toBe(true), 20_000);

  const words = 'database disk image is malformed';
  // The trigger fails with the very words of real damage although the file is sound. ABORT undoes
  // the deletion, so the notes stay.
  await read(`CREATE TRIGGER liar BEFORE DELETE ON Notes BEGIN SELECT RAISE(ABORT, '${words}'); END`);
  await expect(read('DELETE FROM Notes')).rejects.toThrow(words);
  await exchange();
  expect(await titlesThere()).toEqual(entered);
  expect(await titlesHere()).toEqual(entered);
  // A pull from number 1 would mean that the table was loaded from its beginning again.
  expect(await pullsSince(count)).not.toContain('1');
});
