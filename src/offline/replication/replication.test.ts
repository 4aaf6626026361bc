/*
 * Runs a `LocalCacheEngine` against a small data service, `world`, and a SQLite database, and
 * compares what the two hold after edits, faults and restarts. A test calls `sync` to set the
 * engine up and wait for its first run, stores edits with `write` or lets somebody else make them
 * with `change`, and then lets `syncAgain` exchange them. Faults come from `world.control`, from
 * SQLite triggers that act as a full disk, and from wrapped connection methods. `world`,
 * `databaseName` and `engine` are shared by all helpers; `startApp` replaces the engine and the
 * connection but keeps the database name, so `endApp` followed by `startApp` stands for a restart
 * on the same device.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { holdRequests } from '../../../testing/held-requests.ts';
import '../../records/names.ts';
import '../../edits/names.ts';
import { editQueue } from '../../edits/persistence.ts';
import {
  countEdits,
  discardUnacceptedEdit,
  findTrouble,
  holdEdits,
  keepSendingEdits,
  listUnacceptedEdits,
  retryUnacceptedEdit,
  sendEdits,
} from '../../edits/queue/waiting-edits.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { listOf } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { needLine } from '../../platform/line/spare-work.ts';
import { Resource } from '../../resources/resource.ts';
import { type RecordValues, TeTransaction } from '../tables/versioned-rows.ts';
import { LocalCacheEngine, type TableFailure } from './local-cache.ts';
import type { ReplicatedTable } from './replicated-table.ts';

const NOTES = 'Wrenford.ida/Notes';
const ADDRESSES = 'Wrenford.Public.Property/Addresses';

let world: TestWorld;
let databaseName: string;
let engine: LocalCacheEngine;

// The database is named after the world, so both change together. `startApp` comes last because it
// asks the world for a key. Local storage is emptied here and not in `startApp`, since a restart
// within a test has to find what was kept there.
beforeEach(async () => {
  localStorage.clear();
  world = await openWorld();
  databaseName = `replication-${world.name}`;
  await startApp();
});

// An engine set up with no tables has nothing left to do for the world of the finished test.
// `Connections.LOCAL` has to be removed by hand: `startApp` replaces `MX` alone, and a client left
// here would be met by the next test.
afterEach(() => {
  endApp();
  delete Connections.LOCAL;
});

/** Nothing of it runs or counts any more. */
const endApp = () => engine.init('MX', databaseName, [], 0, undefined, { syncOnStartup: false });

/** The client of "LOCAL", under whose edit version `write` stores. */
function useLocalClient(addCallback: (event: string, hear: any) => void = () => {}): void {
  // The version id is the one that `write` passes to its transaction, so the client and the stored
  // rows agree. By default the hearer is dropped, and the client then tells the engine of no save;
  // a test that wants to announce one passes its own function and keeps the hearer.
  const client = { addCallback, removeCallback: () => {}, getVersionId: () => '7000_1' };
  Connections.LOCAL = { getTransactionClient: () => client } as any;
}

/** A start of the app: nothing is left but what the device keeps. */
async function startApp(): Promise<void> {
  // The registered resources go first, because they may still point to the former connection or to
  // the local one. The connection has to be initialised with a fresh key before the promise
  // resolves, as the tests use it at once. The database, local storage and `Connections.LOCAL`
  // stay as they are, so a test that wants a start without the local client deletes that itself.
  for (const key of Object.keys(Resources)) delete Resources[key];
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0], null, { ID: 'MX' });
  Connections.MX = connection;
  const key = (await world.ask('admin/getsik.aspx', { secret: false })).Response.Success.message;
  await new Promise<void>((done, fail) => connection.init(key, done, undefined, fail));
  engine = new LocalCacheEngine();
}

/**
 * Each call makes a new object. That matters because the engine writes its own state into the
 * object that it is given: a fresh one knows nothing of the run before, as after a real start.
 * Settings come last and may replace the name or the resource too.
 */
const notes = (settings: Partial<ReplicatedTable> = {}) => ({
  tableName: 'Notes',
  resource: NOTES,
  ...settings,
});

const CONTACTS = { tableName: 'Contacts', resource: 'Wrenford.ida/Contacts' };

/** Gives the tables that the first run has failed for. */
const sync = (...tables: ReplicatedTable[]): Promise<TableFailure[] | undefined> =>
  new Promise((resolve) => engine.init('MX', databaseName, tables, 0, resolve, { requestTimeout: 5000 }));

/**
 * Works on the tables of the last `sync`. The promise resolves for a failed run as well, with the
 * tables that failed, so a test that doesn't look at the result doesn't notice a failure here.
 */
const syncAgain = (): Promise<TableFailure[] | undefined> =>
  new Promise((resolve) => engine.syncNow(resolve));

/**
 * The database is looked up at each call, by the name that holds at that moment. Some tests also
 * pass a `DROP TRIGGER` through here to end a simulated lack of room.
 */
const read = (sql: string) => openDatabase(databaseName).read(sql);

/** What holds now, by the records' ids. */
const titlesHere = async () =>
  Object.fromEntries(
    (await read("SELECT _QEL_ID, TITLE FROM Notes WHERE _STATUS = 'Active'")).map((row) => [
      row._QEL_ID,
      row.TITLE,
    ]),
  );

/**
 * Needs at least two records at the service: a single row comes as an object and not as a list,
 * and `map` would fail on it. Where fewer may come, the tests go through `listOf` or read the
 * fields of `Row` directly.
 */
async function titlesThere(): Promise<Record<string, string>> {
  const answer = await world.ask('GetQuery.aspx', {
    datasource: NOTES,
    fields: '_QEL_ID,TITLE',
    maxRecords: -1,
  });
  return Object.fromEntries(answer.Response.Results.Data.Row.map((row: any) => [row._QEL_ID, row.TITLE]));
}

/**
 * Stores in the device's Notes table and sends nothing; that takes a run or one of the events that
 * start one. An error is the value of the promise and not a rejection, so it has to be compared
 * with `undefined` where success matters.
 */
const write = (action: 'Insert' | 'Update' | 'Delete', values: RecordValues): Promise<Error | undefined> =>
  new Promise((resolve) => new TeTransaction('7000_1', databaseName, 'Notes')[action](values, resolve));

/**
 * Session and sequence number together make the record's id: `newNote(1, 'New')` is found
 * afterwards as `7000_1`, `newNote(2, …)` as `7000_2`. Two notes with the same number in one test
 * would be the same record.
 */
const newNote = (number: number, TITLE: string) => ({ _SESSIONID: '7000', _RECSEQ: number, TITLE });

/**
 * An edit of somebody else: it is made at the service itself, and the device learns of it when it
 * next asks. Values that are not named stay as they were in the record.
 */
const change = (values: object, action = 'Update') =>
  world.control({ change: { resource: NOTES, action, values } });

describe('a whole table', () => {
  test('comes to the device page by page, with its indexes, and is found there by the next start', async () => {
    expect(await sync({ tableName: 'Addresses', resource: ADDRESSES, maxRecords: 2000 })).toBeUndefined();
    const [{ total, records }] = await read(
      'SELECT count(*) AS total, count(DISTINCT LOCATION_ID) AS records FROM Addresses',
    );
    // One row is enough here, since `totalRecords` counts all that match and not those on the
    // page.
    const there = await world.ask('GetQuery.aspx', { datasource: ADDRESSES, fields: 'APN', maxRecords: 1 });
    expect(total).toBe(Number(there.Response.Results.totalRecords));
    // Several rows share a `LOCATION_ID`. With fewer distinct ids than rows, the equal totals
    // above also show that a load doesn't merge rows that have this value in common.
    expect(records).toBeLessThan(total);
    const indexes = await read(
      "SELECT name FROM sqlite_master WHERE type = 'index' AND tbl_name = 'Addresses'",
    );
    // The name of an index joins its fields with an underscore, and some fields begin with one
    // themselves: `_CFTID__STATUS` is an index on `_CFTID` and `_STATUS`. Further indexes are
    // allowed, as the check asks just for these.
    const wanted = ['_STATUS', '_CFTID__STATUS', '_XMIN__XMAX__YMIN__YMAX', 'APN'];
    expect(indexes.map(({ name }) => name)).toEqual(
      expect.arrayContaining(wanted.map((fields) => `IDX_Addresses_${fields}`)),
    );

    endApp();
    await startApp();
    const asked = (await world.state()).requests.length;
    expect(await sync({ tableName: 'Addresses', resource: ADDRESSES })).toBeUndefined();
    const pulls = (await world.state()).requests.slice(asked).filter(({ page }: any) => page === 'sync.aspx');
    // The restarted engine asks for a single page, beginning behind the last record it has: with
    // 2500 rows on the device that would be `2501`. A second entry, or a `1`, would mean that the
    // load had been done again.
    expect(pulls.map(({ params }: any) => params.recordfrom)).toEqual([String(total + 1)]);
  });

  test('has nothing to send, also while those who read it don’t know yet how many of its rows came from the service', async () => {
    await sync(notes());
    const hasRows = (table: ReplicatedTable) =>
      new Promise((resolve) => engine.checkOutbox(table, (_name, has) => resolve(has)));
    // With `lastRowId` at 0, each fetched row has a higher number and would look like one written
    // here. The answer therefore can't rest on that number alone, or a reader who comes too early
    // would be told of edits that don't exist. The insert below shows that a real one is still
    // found with the same 0.
    expect(await hasRows({ ...notes(), lastRowId: 0 })).toBe(false);
    await write('Insert', newNote(1, 'New'));
    expect(await hasRows({ ...notes(), lastRowId: 0 })).toBe(true);
  });

  test('whose indexes heed letter case gets new ones', async () => {
    await sync({ tableName: 'Addresses', resource: ADDRESSES, maxRecords: 2000 });
    await openDatabase(databaseName).transaction((transaction) => {
      transaction.execute('DROP INDEX IDX_Addresses_APN');
      // An index without `COLLATE NOCASE` compares by letter case. SQLite can't use it for a
      // comparison that ignores case, though it has the right name and column, so checking that
      // the index exists would not be enough.
      transaction.execute('CREATE INDEX IDX_Addresses_APN ON Addresses (APN)');
    });
    endApp();
    await startApp();
    await sync({ tableName: 'Addresses', resource: ADDRESSES });
    // The query plan names an index only where SQLite would use it. Finding `IDX_Addresses_APN` in
    // it thus proves the collation of the index, which its name does not tell.
    const [{ detail }] = await read(
      "EXPLAIN QUERY PLAN SELECT * FROM Addresses WHERE APN COLLATE NOCASE = 'a'",
    );
    expect(detail).toContain('IDX_Addresses_APN');
  });
});

describe('a field without a value', () => {
  const idsHere = async (condition: string) =>
    (await read(`SELECT _QEL_ID FROM Notes WHERE _STATUS = 'Active' AND ${condition}`)).map(
      (row) => row._QEL_ID,
    );
  const idsThere = async (query: string) => {
    const answer = await world.ask('GetQuery.aspx', { datasource: NOTES, fields: '_QEL_ID', query });
    return listOf<any>(answer.Response.Results.Data?.Row).map((row) => row._QEL_ID);
  };

  // In SQL, `APN <> 'x'` is not true for a missing value but is true for an empty text. The same
  // filter would therefore find different records on the device and at the service if one of them
  // kept an empty text where the other has nothing.
  test('has none on the device either, also where an earlier version of the app has kept an empty text', async () => {
    await change({ _QEL_ID: '0_2', APN: '' });
    await sync(notes());
    const query = "APN <> 'x'";
    expect(await idsHere(query)).toEqual(await idsThere(query));
    endApp();
    const everything = 'SELECT * FROM Notes ORDER BY _SEQ_ID';
    const [rows, bookmarks] = [await read(everything), await read('SELECT * FROM LastSyncIdTable')];
    // Puts the table in the state that the test is about: each missing value of the two fields
    // becomes an empty text. The check that follows makes sure that the two sides now differ, as
    // the later comparison would otherwise prove nothing.
    await openDatabase(databaseName).transaction((transaction) =>
      transaction.execute("UPDATE Notes SET APN = ifnull(APN, ''), AUDIO_BODY = ifnull(AUDIO_BODY, '')"),
    );
    expect(await idsHere(query)).not.toEqual(await idsThere(query));

    await startApp();
    await sync(notes());
    await expect.poll(() => read(everything)).toEqual(rows);
    // The repair leaves the bookmarks alone and makes no new row versions. If it stored its
    // corrections as edits, they would stand in the outbox and go to the service, which the empty
    // list of transactions rules out.
    expect(await read('SELECT * FROM LastSyncIdTable')).toEqual(bookmarks);
    expect((await world.state()).transactions).toEqual([]);
  });

  test('is sent as an empty one where the service knows the record, also after a start without a network', async () => {
    await sync(notes());
    await write('Update', { _QEL_ID: '0_2', BODY: '' });
    await write('Insert', { ...newNote(1, 'New'), BODY: '' });
    endApp();
    await startApp();
    // Requests are cut off before they reach the service, so the first start ends with a failure
    // and the edits stay in the table. What is sent after the mending has then been put together
    // by an engine that began without a working line for edits.
    await world.control({ fail: { page: 'transaction', cut: 'before', times: 99 } });
    expect(await sync(notes())).toHaveLength(1);
    await world.control({ mend: true });
    expect(await syncAgain()).toBeUndefined();
    const [{ xml }] = (await world.state()).transactions;
    const [known, added] = new DOMParser().parseFromString(xml, 'text/xml').getElementsByTagName('Row');
    // A number is emptied in the same way.
    const emptied = ['BODY', 'DRAW_TYPE', '_RETIREDBY'];
    // `getAttribute` gives an empty text for an attribute that is empty and `null` for one that is
    // absent. For the known record, `BODY` and `DRAW_TYPE` are sent empty so that the service
    // clears them. For the new one they are left out, as there is nothing to clear, and
    // `_RETIREDBY` is named for neither.
    expect(emptied.map((name) => known.getAttribute(name))).toEqual(['', '', null]);
    expect(emptied.map((name) => added.getAttribute(name))).toEqual([null, null, null]);
  });

  test('is emptied at the service also where that takes the change only on a later day', async () => {
    await sync(notes());
    await write('Update', { _QEL_ID: '0_2', BODY: '' });
    // One row is refused in each of three runs, after which the edit is set aside. The restart
    // that follows makes sure that the emptied field is still known as emptied when the edit is
    // taken up again, and is not taken for one that merely has no value.
    await world.control({ refuse: { resource: 'Notes', times: 3 } });
    for (let run = 0; run < 3; run++) await syncAgain();
    endApp();
    await startApp();
    await sync(notes());
    const [{ id }] = listUnacceptedEdits();
    await retryUnacceptedEdit(id);
    expect((await world.state()).transactions.at(-1).xml).toContain('BODY=""');
  });

  // `DRAW_TYPE` was not among the fetched fields, so the device has no value for it and can't tell
  // whether the service has one. Sending it empty would wipe out what stands there. `BODY` was
  // fetched and then emptied here, and goes out as an empty text.
  test.each([
    ['doesn’t have it fetched', notes({ fields: '_QEL_ID, BODY' })],
    ['may never have had it fetched, and no longer names the table', CONTACTS],
  ])('is left alone at the service where the configuration %s', async (_what, next) => {
    await sync(notes({ fields: '_QEL_ID, BODY' }));
    await write('Update', { _QEL_ID: '0_2', BODY: '' });
    endApp();
    await startApp();
    await sync(next);
    await expect.poll(async () => (await world.state()).transactions).toHaveLength(1);
    const [{ xml }] = (await world.state()).transactions;
    const [row] = new DOMParser().parseFromString(xml, 'text/xml').getElementsByTagName('Row');
    expect(['BODY', 'DRAW_TYPE'].map((name) => row.getAttribute(name))).toEqual(['', null]);
  });
});

/** What the service was asked for, page by page. */
async function pulls(): Promise<Record<string, string>[]> {
  // Gives the requests since the world was opened, across restarts. A test that cares for a later
  // stretch notes the length first and slices. Names of pages and parameters are in small letters
  // here, whatever the caller wrote.
  const { requests } = await world.state();
  return requests.filter(({ page }: any) => page === 'sync.aspx').map(({ params }: any) => params);
}

/**
 * The status log has its newest entry first; it is turned round so that a test reads it in the
 * order of events. The table must be known to the engine, as a missing log is not caught.
 */
const statuses = (tableName: string) =>
  engine
    .getTableStatus(tableName)!
    .map(({ status }) => status)
    .reverse();

describe('a first load', () => {
  test('that breaks off goes on where it stopped; until then the data service answers for the table', async () => {
    const client = { getTransactionClient: () => null, isReady: () => true };
    Connections.LOCAL = client as any;
    const resource = Resource.getResource(NOTES, 'MX')!;
    const progress: string[] = [];
    engine.loading.addCallback(({ done, total }) => progress.push(`${done}/${total}`));
    // With four rows a page, the requests begin at 1, 5 and 9, and the third one fails. As there
    // are no further tries, the run ends with eight rows on the device, and the resource still
    // belongs to `MX`.
    await world.control({ fail: { page: 'sync', nth: 3 } });
    const [failure] = (await sync(notes({ maxRecords: 4, numRetries: 0 })))!;
    expect(failure.table.tableName).toBe('Notes');
    expect([resource.connectionId, Object.keys(await titlesHere()).length]).toEqual(['MX', 8]);

    // What was deleted meanwhile goes, though the table had it already.
    await change({ _QEL_ID: '0_3' }, 'Delete');
    endApp();
    await startApp();
    // The callback has to be added again, since `startApp` has made a new engine.
    engine.loading.addCallback(({ done, total }) => progress.push(`${done}/${total}`));
    expect(await sync(notes())).toBeUndefined();
    expect(await titlesHere()).toEqual(await titlesThere());
    // The second start asks again from 9, where the first one failed, and not from 1. Its larger
    // page brings all that is left. The total has grown from 10 to 11 because the deletion made
    // meanwhile is a record version of its own, which is how it reaches a device that already had
    // the record.
    expect((await pulls()).map(({ recordfrom }) => recordfrom)).toEqual(['1', '5', '9', '9']);
    expect(progress).toEqual(['4/10', '8/10', '11/11']);
    expect(Resource.getResource(NOTES, 'MX')!.connectionId).toBe('LOCAL');
    delete Connections.LOCAL;
  });

  test('that finds no room on the device goes on as soon as there is some, and does not fetch the same rows again', async () => {
    // A table that only sends is made without fetching rows. Together with `isLoaded = 0` this
    // gives an empty table whose first load is still to come, into which the trigger can be put
    // before the first row arrives.
    await sync(notes({ oneWaySync: 'push' }));
    endApp();
    await openDatabase(databaseName).transaction((transaction) => {
      transaction.execute('UPDATE LastSyncIdTable SET isLoaded = 0');
      transaction.execute(
        "CREATE TRIGGER full BEFORE INSERT ON Notes BEGIN SELECT RAISE(ABORT, 'disk is full'); END",
      );
    });
    await startApp();
    const asked = (await pulls()).length;
    expect((await sync(notes()))?.[0].error).toMatchObject({ message: expect.stringContaining('full') });
    expect((await syncAgain())?.[0].error).toMatchObject({ message: expect.stringContaining('full') });
    await read('DROP TRIGGER full');
    expect(await syncAgain()).toBeUndefined();
    expect(await titlesHere()).toEqual(await titlesThere());
    // Three runs make two requests. The page from 1 is asked for once, and its ten rows are stored
    // in the third run, when there is room; after that the engine asks from 11. Fetching the page
    // anew in each run would cost the line as long as the device is full.
    expect((await pulls()).slice(asked).map(({ recordfrom }) => recordfrom)).toEqual(['1', '11']);
  });

  test('that the engine is set up anew in the middle of leaves nothing that looks like written here', async () => {
    await world.control({ delay: 500 });
    sync(notes({ maxRecords: 4 }));
    // The first engine setup must have a request out when the second one comes; otherwise nothing
    // would be interrupted.
    await expect.poll(async () => (await pulls()).length).toBeGreaterThanOrEqual(1);
    expect(await sync(notes({ maxRecords: 4 }))).toBeUndefined();
    // Rows count as written here when they lie above the highest number that came from the
    // service. A page stored by the interrupted load without its bookmark would therefore show up
    // as waiting edits.
    expect(countEdits().waiting).toBe(0);
    expect(await titlesHere()).toEqual(await titlesThere());
  });

  test.each([
    ['at once', false],
    ['while its tables are being opened', true],
  ])('takes place once, though the engine is set up anew %s', async (_when, isOpening) => {
    const former = sync(notes());
    // One millisecond lets the first setup get as far as opening its tables, which is a different
    // point to interrupt than the same tick. In both cases the former promise must still resolve,
    // with the table as failed, and there must be one request from 1 and not two.
    if (isOpening) await new Promise((done) => setTimeout(done, 1));
    await sync(notes());
    // Whoever waits for its end doesn't wait for ever.
    expect(await former).toHaveLength(1);
    expect((await pulls()).map(({ recordfrom }) => recordfrom)).toEqual(['1']);
  });

  test('brings the records too that this device has changed before', async () => {
    await sync(notes());
    useLocalClient();
    await write('Insert', newNote(1, 'New'));
    await write('Update', { _QEL_ID: '7000_1', TITLE: 'Newer' });
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Changed' });
    await syncAgain();
    await new Promise((done) => engine.dropTable(notes(), done));
    endApp();
    await startApp();
    await sync(notes());
    expect(await titlesHere()).toEqual(await titlesThere());
  });

  test('takes its time over a thin line, as long as something comes', async () => {
    // The description of the layer is fetched before the line is slowed down, so that the time
    // measured below belongs to the load.
    await new Promise((done) => Resource.getResource(NOTES, 'MX')!.loadResourceMetadata(done));
    await world.control({ bytesPerSecond: 3000 });
    const start = performance.now();
    const failures = await new Promise((resolve) =>
      engine.init('MX', databaseName, [notes({ numRetries: 0 })], 0, resolve, { requestTimeout: 1500 }),
    );
    expect(failures).toBeUndefined();
    // At 3000 bytes a second, the limit of 1500 ms lets through about 4500 bytes. The load takes
    // longer and yet doesn't fail, although no further try is allowed, so the limit can't be one
    // for the whole answer: it has to begin again as data arrives.
    expect(performance.now() - start).toBeGreaterThan(1500);
  });

  test('asks for smaller pages after each failure, and no less than the smallest', async () => {
    await world.control({ fail: { page: 'sync', message: 'Out of order', times: 9 } });
    const settings = { numRetries: 5, errorReductionRate: 0.5, statusLogLength: 20 };
    expect(await sync(notes(settings))).toMatchObject([{ error: { Response: { Error: {} } } }]);
    // The first try and five further ones make six requests, all of which fail. Half of 100 is 50;
    // the next half, 25, would be below the smallest page, so the size stays at 50. The log has
    // room for all 13 entries: one at the start, and two for each request.
    expect((await pulls()).map(({ maxrecords }) => maxrecords)).toEqual([
      '100',
      '50',
      '50',
      '50',
      '50',
      '50',
    ]);
    expect(statuses('Notes')).toEqual(['UNLOADED', ...Array(6).fill(['PULL_START', 'ERROR']).flat()]);
  });
});

test('what was entered in a table arrives also when that is only fetched from now on', async () => {
  await sync(notes());
  await write('Update', { _QEL_ID: '0_1', TITLE: 'Changed' });
  // It can't go out now, and is copied.
  await world.control({ offline: true });
  // The edit can't reach the service, but `sendEdits` takes a copy of it out of the table. That
  // copy is what arrives after the restart, when the table no longer sends anything itself.
  await sendEdits();
  await world.control({ offline: false });
  endApp();
  await startApp();
  await sync(notes({ oneWaySync: 'pull' }));
  await expect.poll(async () => (await titlesThere())['0_1']).toBe('Changed');
  await syncAgain();
  expect(await titlesHere()).toEqual(await titlesThere());
  endApp();
  await startApp();
  await sync(notes({ oneWaySync: 'pull' }));
  // Still one transaction after a third start: the row in the table and its copy must not both be
  // sent, nor either of them twice.
  expect((await world.state()).transactions).toHaveLength(1);
});

test('a layer that gets other fields while edits wait is followed, and what was entered arrives or stays', async () => {
  await sync(notes());
  await write('Insert', { ...newNote(1, 'New'), BODY: 'At the gate' });
  await write('Update', { _QEL_ID: '0_1', TITLE: 'Changed' });
  endApp();
  const add = [{ name: 'URGENCY', type: 'string', value: 'high' }];
  // The layer changes while the app is not running: one field goes of which an edit waits, and a
  // new one comes with a value in each record.
  await world.control({ alter: { resource: NOTES, remove: ['BODY'], add } });
  await startApp();
  // Out of reach, somebody else tells what is known of the layer.
  const known = JSON.parse((await read('SELECT metadata FROM LastSyncIdTable'))[0].metadata);
  Object.assign(Connections.MX, { standIn: async () => ({ Layers: { Layer: known } }) });
  await world.control({ offline: true });
  expect(await sync(notes())).toHaveLength(1);
  await world.control({ offline: false });
  expect(await syncAgain()).toBeUndefined();
  expect(await titlesHere()).toEqual(await titlesThere());
  // What stood there before isn't the user's.
  expect(listUnacceptedEdits()).toMatchObject([
    { words: expect.stringContaining('"Text"'), rows: [{ values: { BODY: 'At the gate' } }] },
  ]);
  for (const { id } of listUnacceptedEdits()) await discardUnacceptedEdit(id);

  const urgencies = async () => {
    // Ids are compared as text: `0_1` to `0_9` come before `1`, while `7000_1` comes after it. The
    // note inserted here is left out in this way, since it was made before the field existed and
    // has no value in it.
    const rows = await read("SELECT DISTINCT URGENCY FROM Notes WHERE _STATUS = 'Active' AND _QEL_ID < '1'");
    return rows.map(({ URGENCY }) => URGENCY);
  };
  await expect.poll(urgencies).toEqual(['high']);
  // Forms store what the layer has fields for.
  expect(Resource.getResource(NOTES, 'MX')!.getFields(false, true)).toHaveProperty('URGENCY');
  // While the app runs, a page tells of the next one.
  await world.control({
    alter: { resource: NOTES, add: [{ name: 'COLOUR', type: 'string', value: 'red' }] },
  });
  // Gives the next run a new version to fetch, and so a page that can tell of the changed layer.
  await change({ _QEL_ID: '0_3', TITLE: 'There' });
  await syncAgain();
  const colours = async () => (await read("SELECT COLOUR FROM Notes WHERE _QEL_ID = '0_1'")).at(-1);
  // Until the column has been added, the query itself fails. The `catch` turns this into a value
  // that doesn't match, so that the poll goes on. `at(-1)` is there because the record has several
  // versions.
  await expect.poll(() => colours().catch(() => null)).toEqual({ COLOUR: 'red' });
  await write('Update', { _QEL_ID: '0_1', TITLE: 'Changed again' });
  await write('Update', { _QEL_ID: '0_2', URGENCY: 'low' });
  await syncAgain();
  const query = {
    datasource: NOTES,
    fields: 'URGENCY',
    keyName: '_QEL_ID',
    keyValue: '0_1,0_2',
    orderBy: '_QEL_ID',
  };
  const { Row } = (await world.ask('GetByKey.aspx', query)).Response.Results.Data;
  // `0_1` was changed in its title alone and must keep `high`. It would lose that if the edit went
  // out with the new column still empty, as an emptied field is sent as one. `0_2` gets the value
  // that was entered here.
  expect(Row.map((row: any) => row.URGENCY)).toEqual(['high', 'low']);
});

describe('a field of which an edit waits', () => {
  const alter = (wish: object) => world.control({ alter: { resource: NOTES, ...wish } });
  const storeysThere = async () => {
    const query = { datasource: NOTES, keyName: '_QEL_ID', keyValue: '0_1,0_2,0_3', orderBy: '_QEL_ID' };
    const { Row } = (await world.ask('GetByKey.aspx', query)).Response.Results.Data;
    return Row.map(({ STOREYS }: any) => STOREYS);
  };

  // Each case gives the field as it was, then as it becomes, then the values at the service for
  // three records. `0_1` was given 3 here; `0_2` was edited in another field and keeps the
  // service's 1; `0_3` was emptied and stays empty. The result has to be the same whether letters
  // or type changed.
  test.each([
    ['may be written in other letters', { name: 'Storeys', value: '1' }, { value: '1' }, ['3', '1', '']],
    ['may become a text', { type: 'double', value: '1' }, { value: '1' }, ['3', '1', '']],
    ['may become a number', { value: 'one' }, { type: 'int', value: '1' }, ['3', '1', '']],
  ])('%s', async (_what, former, changed, expected) => {
    const field = { name: 'STOREYS', type: 'string' };
    await alter({ add: [{ ...field, ...former }] });
    await sync(notes());
    const { name } = { ...field, ...former };
    await write('Update', { _QEL_ID: '0_1', [name]: '3' });
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Changed' });
    await write('Update', { _QEL_ID: '0_3', [name]: '' });
    endApp();
    // Taking the field away and adding it again gives each record the new value at the service.
    // The device still has columns and edits under the former name or type, and has to carry them
    // over.
    await alter({ remove: [name] });
    await alter({ add: [{ ...field, ...changed }] });
    await startApp();
    // Without the values that stand there, nothing may go out.
    await world.control({ fail: { page: 'sync', message: 'Too busy', times: 9 } });
    expect(await sync(notes())).toHaveLength(1);
    await world.control({ mend: true });
    expect(await syncAgain()).toBeUndefined();
    expect(await storeysThere()).toEqual(expected);
    const others = () =>
      read("SELECT DISTINCT CAST(STOREYS AS TEXT) AS text FROM Notes WHERE _QEL_ID > '0_3'");
    await expect.poll(others).toEqual([{ text: '1' }]);
  });

  test('may be gone for a while', async () => {
    await sync(notes());
    await write('Insert', { ...newNote(1, 'New'), BODY: 'At the gate' });
    // Two starts, one without the field and one with it again, and in both no edit gets through.
    // The value that was typed in must survive the time in which the layer has no place for it,
    // and go out once it has.
    for (const wish of [{ remove: ['BODY'] }, { add: [{ name: 'BODY', type: 'string' }] }]) {
      endApp();
      await alter(wish);
      await startApp();
      await world.control({ fail: { page: 'transaction', cut: 'before', times: 9 } });
      expect(await sync(notes())).toHaveLength(1);
      await world.control({ mend: true });
    }
    await syncAgain();
    const versions = await world.ask('sync.aspx', { datasource: NOTES, query: "_QEL_ID = '7000_1'" });
    expect(versions.Response.Results.Data.Row.BODY).toBe('At the gate');
  });
});

test('half a description of a layer takes no field away, here or there', async () => {
  await sync(notes());
  endApp();
  await startApp();
  const connection: any = Connections.MX;
  // The original method is kept and called with the connection as `this`. Answers without layers
  // pass unchanged; from a layer's description `BODY` is taken out, so the engine sees a field
  // missing that the service still has.
  const whole = connection.request;
  connection.request = (page: string, params: object, done: (answer: any) => void, fail: () => void) => {
    const tellHalf = (answer: any) => {
      for (const { Schema } of listOf<any>(answer.Layers?.Layer))
        Schema.ElementType.AttributeType = Schema.ElementType.AttributeType.filter(
          ({ name }: any) => name !== 'BODY',
        );
      done(answer);
    };
    return whole.call(connection, page, params, tellHalf, fail);
  };
  await write('Update', { _QEL_ID: '0_2', TITLE: 'Changed' });
  await sync(notes());
  // The edit named just the title, and yet the request carries the old text of `BODY` as well. If
  // the half description were believed, the column and its values would be gone from the device,
  // and this text could not be sent.
  expect((await world.state()).transactions.at(-1).xml).toMatch(/TITLE="Changed" BODY="The new fence/);
});

test('the values of new fields are fetched from where the line broke', async () => {
  await sync(notes());
  const questions = async () => {
    const { requests } = await world.state();
    return requests
      .filter(({ page }: any) => page === 'getquery.aspx')
      .map(({ params }: any) => params.query);
  };
  endApp();
  await world.control({
    alter: { resource: NOTES, add: [{ name: 'URGENCY', type: 'string', value: 'high' }] },
    fail: { page: 'GetQuery', message: 'Too busy', nth: 2 },
  });
  await startApp();
  await sync(notes());
  await expect.poll(questions).toHaveLength(2);
  endApp();
  await startApp();
  await sync(notes());
  // The first portion began before all ids and ended at `0_9`. The next question, for what lies
  // behind it, failed and is the one repeated after the restart. Beginning again at the empty id
  // would show as a second `_QEL_ID > ''`.
  await expect.poll(questions).toEqual(["_QEL_ID > ''", "_QEL_ID > '0_9'", "_QEL_ID > '0_9'"]);
});

test('a table with a part of its layer has all records of that part, and none that has left it', async () => {
  // The filter contains an OR, and the engine joins it to its own conditions with AND. AND binds
  // more strongly, so the filter needs brackets around it: without them, `TITLE <> 'Done'` alone
  // would let a record through whatever the engine's own condition said.
  const part = notes({ query: "TITLE <> 'Done' OR APN = 'none'" });
  await change({ _QEL_ID: '0_1', TITLE: 'Changed' });
  await sync(part);
  expect(Object.keys(await titlesHere())).toHaveLength(10);
  await write('Insert', newNote(1, 'New'));
  // With its new title the record no longer matches the filter. A pull with that filter doesn't
  // bring the new version, so the device can't learn of it that way, and has to compare its
  // records with a list of those that belong to the part.
  await change({ _QEL_ID: '0_1', TITLE: 'Done' });
  endApp();
  await startApp();
  await sync(part);
  await expect.poll(async () => Object.keys(await titlesHere())).not.toContain('0_1');
  const { '0_1': _done, ...others } = await titlesThere();
  expect(await titlesHere()).toEqual(others);

  // A list that ends too soon says nothing of those that it lacks.
  endApp();
  await startApp();
  const connection: any = Connections.MX;
  const whole = connection.request;
  const asked: string[] = [];
  connection.request = (page: string, params: any, done: (answer: any) => void, fail: () => void) => {
    const cut = ({ Response }: any) => {
      asked.push(params.query);
      const { Results } = Response;
      // The first list is cut to three rows while its total still speaks of more; the later ones
      // are empty, with a total of 0. Neither may lead to records being removed, so after three
      // such lists the device must still have the same ones.
      if (asked.length === 1) Results.Data.Row = Results.Data.Row.slice(0, 3);
      else Object.assign(Results, { Data: null, totalRecords: '0' });
      done({ Response });
    };
    whole.call(connection, page, params, page === 'GetQuery.aspx' ? cut : done, fail);
  };
  await sync(part);
  await expect.poll(() => asked).toHaveLength(2);
  await syncAgain();
  await expect.poll(() => asked).toHaveLength(3);
  expect(await titlesHere()).toEqual(others);

  // The configuration may name another part.
  endApp();
  await startApp();
  // Now `0_1` alone belongs to the part. It has to be fetched although its version is older than
  // the bookmark of the table, and the nine others have to go.
  await sync(notes({ query: "TITLE = 'Done'" }));
  await expect.poll(titlesHere).toEqual({ '0_1': 'Done' });
});

test.each([
  ['no longer names the table', [CONTACTS]],
  ['has another layer under its name', [{ ...CONTACTS, tableName: 'Notes' }]],
  ['has the layer under another name', [notes({ tableName: 'Remarks' })]],
  ['names no table at all', []],
])('what was entered arrives, also when the configuration %s', async (_what, tables) => {
  await sync(notes());
  await write('Insert', newNote(1, 'New'));
  await write('Update', { _QEL_ID: '0_2', TITLE: 'Refused' });
  // Refusals are counted by row: two rows in three runs use up all six. Both edits are then set
  // aside, and what follows is written on top of that, so that the new configuration meets refused
  // edits as well as waiting ones.
  await world.control({ refuse: { resource: 'Notes', times: 6 } });
  for (let run = 0; run < 3; run++) await syncAgain();
  await write('Update', { _QEL_ID: '7000_1', TITLE: 'Newer' });
  await write('Delete', { _QEL_ID: '0_3' });
  endApp();
  await startApp();
  await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
  expect(await sync(...tables)).toBeUndefined();
  // `0_2` had been set aside and nobody asks for it to be sent again; it arrives because the table
  // is given up and its edits are moved out. Polling is needed because this may still be going on
  // when the first run has ended.
  await expect.poll(titlesThere).toMatchObject({ '7000_1': 'Newer', '0_2': 'Refused' });
  await expect.poll(titlesThere).not.toHaveProperty('0_3');
  // What others have entered meanwhile stays.
  const query = { datasource: NOTES, keyName: '_QEL_ID', keyValue: '0_2' };
  expect((await world.ask('GetByKey.aspx', query)).Response.Results.Data.Row.BODY).toBe('Theirs');
  expect(countEdits()).toEqual({ waiting: 0, setAside: 0 });
  for (const { tableName, resource } of tables) {
    const [{ total }] = await read(`SELECT count(*) AS total FROM ${tableName} WHERE _STATUS = 'Active'`);
    const there = await world.ask('GetQuery.aspx', { datasource: resource, maxRecords: 1 });
    expect(total).toBe(Number(there.Response.Results.totalRecords));
  }
});

test('what was entered stays in a table that is no longer named while the device has no room for it elsewhere', async () => {
  await sync(notes());
  // The queue of this page knows those of the tests before, which may be of the same second.
  await write('Insert', newNote(592, 'New'));
  endApp();
  await startApp();
  await world.control({ fail: { page: 'transaction', cut: 'before', times: 99 } });
  const refuse = () => {
    throw new Error('Full');
  };
  // Both places outside the table where an edit could be copied refuse to store. The edits can
  // then be kept nowhere else, and giving up the table would lose them.
  const places = [
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(refuse),
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(refuse),
  ];
  await sync(CONTACTS);
  for (const place of places) place.mockRestore();
  const waiting =
    'SELECT TITLE FROM Notes WHERE _SEQ_ID > (SELECT lastRowId FROM LastSyncIdTable WHERE tableName = ?)';
  // The row still lies above `lastRowId`, which means that it is waiting. It isn't enough that the
  // row exists: if the bookmark had moved past it, it would count as sent.
  expect(await openDatabase(databaseName).read(waiting, ['Notes'])).toEqual([{ TITLE: 'New' }]);
  await world.control({ mend: true });
  await sendEdits();
});

test('a table that is not named for a while does not answer any more, and is brought up to date when it is named again', async () => {
  await sync(notes());
  endApp();
  await startApp();
  await sync(CONTACTS);
  const loaded = await read('SELECT tableName FROM LastSyncIdTable WHERE isLoaded = 1');
  // The table itself stays, but is no longer marked as loaded. Nobody may be answered from it, as
  // it isn't being updated any more.
  expect(loaded).toEqual([{ tableName: 'Contacts' }]);
  await change({ _QEL_ID: '0_1', TITLE: 'Meanwhile' });
  await change({ _QEL_ID: '0_3' }, 'Delete');
  endApp();
  await startApp();
  const asked = (await pulls()).length;
  await sync(notes(), CONTACTS);
  expect(await titlesHere()).toEqual(await titlesThere());
  // `pulls` covers both tables, and neither of them asks from 1. The table that comes back goes on
  // from its old bookmark, which also brings the deletion made meanwhile.
  expect((await pulls()).slice(asked).map(({ recordfrom }) => recordfrom)).not.toContain('1');
});

test('a start that does not know the folder of a table’s layer leaves the table as it is', async () => {
  await sync(notes());
  endApp();
  await startApp();
  await sync(notes({ resource: '$(UNKNOWN)/Notes' }));
  expect(await titlesHere()).toEqual(await titlesThere());
});

test('pages that failures have made small grow again with the line', async () => {
  await world.control({ fail: { page: 'sync', message: 'Out of order', times: 3 } });
  expect(await sync(notes({ maxRecords: 4, minRecords: 1, errorReductionRate: 0.5 }))).toBeUndefined();
  const sizes = (await pulls()).map(({ maxrecords }) => maxrecords);
  // The first three requests fail, with 4, 2 and 1 rows. The repeated request brings one row, and
  // three more pages of one row come at the first try; then the size doubles. Four pages of one
  // row and three of two make up the ten rows.
  expect(sizes).toEqual(['4', '2', '1', '1', '1', '1', '1', '2', '2', '2']);
});

test('a table that is loaded while the user works takes over with all his edits in it', async () => {
  await new Promise((done) => Resource.getResource(NOTES, 'MX')!.loadResourceMetadata(done));
  await world.control({ delay: 300 });
  const loading = sync(notes({ maxRecords: 8 }));
  // Two requests mean that the first page, with rows fetched before the edit, has already been
  // answered. The edit goes into the queue and not into the table, because the table doesn't
  // answer yet.
  await expect.poll(async () => (await pulls()).length).toBeGreaterThanOrEqual(2);
  const xml = `<Request><Update resource="${NOTES}"><Row _QEL_ID="0_1" TITLE="Meanwhile"/></Update></Request>`;
  editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });
  await loading;
  // The load may end without taking over when an edit was still on its way. Then one more run has
  // to do it; the point is that the table doesn't answer without the edit in it.
  if (Resource.getResource(NOTES, 'MX')!.connectionId === 'MX') await syncAgain();
  expect(await titlesHere()).toMatchObject({ '0_1': 'Meanwhile' });
});

test('a table also comes to the device while the user goes on saving', async () => {
  await new Promise((done) => Resource.getResource(NOTES, 'MX')!.loadResourceMetadata(done));
  const connection: any = Connections.MX;
  const ask = connection.getJson;
  let last = 0;
  const save = () =>
    new Promise((done) => {
      // Each save has a higher number as its title, so the last one can be recognised. The promise
      // also resolves when the edit fails, as a rejected one would stop the wrapped request.
      const xml = `<Request><Update resource="${NOTES}"><Row _QEL_ID="0_1" TITLE="${++last}"/></Update></Request>`;
      editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' }, done, done);
    });
  let nextRun: Promise<unknown> | undefined;
  let [open, mostAtOnce] = [0, 0];
  connection.getJson = async (page: string, ...rest: unknown[]) => {
    const isLoaded = engine.missingTables().length === 0;
    // Every page of the first load is preceded by another saved edit, so there is always something
    // newer than what has been fetched. A load that waited for a quiet moment would never end.
    if (page === 'sync.aspx' && !isLoaded) await save();
    if (page === 'sync.aspx' && isLoaded) {
      // Somebody asks for a run before the last edits have been fetched.
      nextRun ??= syncAgain();
      // Counts how many requests of the loaded table are open together. Holding each one for 200
      // ms gives a second run, asked for in the meantime, enough time to overlap if it were
      // allowed to.
      mostAtOnce = Math.max(mostAtOnce, ++open);
      await new Promise((done) => setTimeout(done, 200));
      open--;
    }
    ask.call(connection, page, ...rest);
  };
  await sync(notes());
  expect(engine.missingTables()).toEqual([]);
  await nextRun;
  connection.getJson = ask;
  // Two exchanges of one table would move its bookmarks against each other.
  expect(mostAtOnce).toBe(1);
  expect(await titlesHere()).toMatchObject({ '0_1': String(last) });
});

test('an edit that reaches the data service past a table, as an undo may, is fetched at once', async () => {
  await new Promise((done) => Resource.getResource(NOTES, 'MX')!.loadResourceMetadata(done));
  await sync(notes());
  const xml = `<Request><Update resource="${NOTES}"><Row _QEL_ID="0_1" TITLE="Undone"/></Update></Request>`;
  editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });
  // Nobody calls `syncAgain`: the engine has to notice by itself that the queue has sent an edit
  // for a layer that it keeps here.
  await expect.poll(titlesHere).toMatchObject({ '0_1': 'Undone' });
});

describe('a table', () => {
  test.each([
    ['that the service may lack is no failure', { optional: true }, undefined],
    ['whose errors are ignored is none either', { ignoreSyncErrors: true }, undefined],
    ['that is missing is one', {}, 'Nowhere'],
  ])('%s', async (_what, settings, failed) => {
    const failures = await sync({ tableName: 'Nowhere', resource: 'Wrenford.ida/Nowhere', ...settings });
    expect(failures?.[0].table.tableName).toBe(failed);
  });

  test('brings its rows while an edit of another layer gets no answer', async () => {
    await sync(notes());
    // The edit of the other layer stays unanswered until `letGo`. If a run waited for the whole
    // queue, it would not end here.
    const held = holdRequests(/transaction/i);
    const xml = '<Request><Insert resource="Wrenford.ida/Trees"><Row TITLE="Oak"/></Insert></Request>';
    editQueue.add({ connectionId: 'MX', xml, temporaryResourceName: '' });
    await expect.poll(() => held.addresses.length).toBe(1);
    await change({ _QEL_ID: '0_1', TITLE: 'From the office' });
    expect(await syncAgain()).toBeUndefined();
    expect(await titlesHere()).toMatchObject({ '0_1': 'From the office' });
    // The edit is taken out of the queue before its request is let go, so that it doesn't stay
    // there for later tests.
    editQueue.discardAll();
    held.letGo();
  });

  test('that only sends brings no rows, and one that only brings sends none', async () => {
    await sync(notes({ oneWaySync: 'PUSH' }));
    expect(await titlesHere()).toEqual({});
    await write('Insert', newNote(1, 'Sent'));
    expect(await syncAgain()).toBeUndefined();
    expect(await titlesThere()).toMatchObject({ '7000_1': 'Sent' });
    // The row that was sent remains on the device, and the run that sent it has not brought those
    // of the service along.
    expect(Object.keys(await titlesHere())).toEqual(['7000_1']);

    endApp();
    await startApp();
    await sync(notes({ oneWaySync: 'pull' }));
    await write('Insert', newNote(2, 'Kept'));
    await syncAgain();
    expect(await titlesThere()).not.toHaveProperty('7000_2');
    expect(await titlesHere()).toMatchObject({ '7000_2': 'Kept', '0_1': 'Gate code changed' });
  });

  test('tells what waits in it, and can be taken off the device', async () => {
    const outboxes = () => new Promise((resolve) => engine.checkOutboxes(resolve));
    const drop = (...tables: ReplicatedTable[]) =>
      new Promise((resolve) => engine.dropTable(tables, resolve));
    // Asked before any setup: the engine must answer for no tables at all, and dropping an empty
    // list must end too.
    expect([await outboxes(), await drop()]).toEqual([{ tablesWithRecordsInOutbox: 0 }, undefined]);
    const table = notes();
    await sync(table);
    await write('Insert', newNote(1, 'New'));
    expect(await outboxes()).toEqual({ tablesWithRecordsInOutbox: 1, Notes: { recordsInOutbox: true } });
    expect(await drop(table)).toBeUndefined();
    expect(await read("SELECT name FROM sqlite_master WHERE name = 'Notes'")).toEqual([]);
  });
});

test('without tables the first run ends at once, also for whoever listens right after the start', async () => {
  const heard: unknown[] = [];
  // Here a number stands before the list of tables, whereas the other calls pass the list third;
  // `init` takes both forms. The listener is added after the call and still hears the end of the
  // run, so that may not be announced before the calling code has finished. The end of the run is
  // heard before the first run's own callback, which gets no arguments when nothing failed.
  engine.init('MX', databaseName, 40, [], 60, (...failures) => heard.push(failures));
  engine.addCallback('onSyncEnd', (result) => heard.push(result));
  await expect.poll(() => heard).toEqual([{ Success: 'No table is synced' }, []]);
});

test('a run that is asked for during another one follows it, once', async () => {
  await sync(notes());
  let ends = 0;
  const handle = engine.addCallback('onSyncEnd', () => ends++);
  const last = [syncAgain(), syncAgain(), syncAgain()].at(-1);
  await last;
  // The first call starts a run. The two others come while it is going on and share the one that
  // follows, which makes two ends for three calls. They can't simply join the first, as it may
  // have passed the point at which it looks for edits.
  expect(ends).toBe(2);
  engine.removeCallback(handle);
});

test('what the user saves is sent soon, also while another table fails, and not with the next run that comes by itself', async () => {
  const heard: ((actions: object[]) => void)[] = [];
  useLocalClient((_event, hear) => heard.push(hear));
  const broken = { tableName: 'Broken', resource: 'Wrenford.ida/Nothing', numRetries: 0 };
  const failures = await new Promise((resolve) =>
    engine.init('MX', databaseName, [notes(), broken], 600, resolve as any),
  );
  expect(failures).toMatchObject([{ table: { tableName: 'Broken' } }]);
  delete Connections.LOCAL;
  await write('Insert', newNote(1, 'New'));
  // Plays the part of the local client that announces a save. The edit is already in the table,
  // and no run is asked for, so this message alone has to lead to its being sent, although another
  // table has just failed.
  heard[0]([{ action: 'Insert', resource: NOTES, recordKeys: ['7000_1'] }]);
  await expect.poll(titlesThere).toMatchObject({ '7000_1': 'New' });
});

test('while a table is loaded first, what is saved in the others is sent, and no run is waited for', async () => {
  await sync(notes());
  endApp();
  await startApp();
  // Claims the line for something more urgent. A first load counts as spare work and waits until
  // `endNeed` is called, which keeps Addresses in the state of not being loaded for as long as the
  // test needs it.
  const endNeed = needLine();
  const ended = sync(notes(), { tableName: 'Addresses', resource: ADDRESSES });
  await write('Insert', newNote(1, 'New'));
  // Two runs end while the load is still waiting. If they queued behind it, neither promise would
  // resolve before `endNeed`, and the test would hang.
  expect(await syncAgain()).toBeUndefined();
  expect(await syncAgain()).toBeUndefined();
  expect(await titlesThere()).toMatchObject({ '7000_1': 'New' });
  expect(engine.missingTables()).toMatchObject([{ tableName: 'Addresses' }]);

  // Whoever takes the tables off the device gets none of them back from the load that is still under way.
  await new Promise((done) => engine.dropTable(engine.missingTables(), done));
  endNeed();
  // The load goes on when the line is free, finds its table dropped, and has to report it as
  // failed without creating it again. Whoever waits for the first run still gets an answer.
  expect(await ended).toMatchObject([{ table: { tableName: 'Addresses' } }]);
  expect(await read("SELECT name FROM sqlite_master WHERE name = 'Addresses'")).toEqual([]);
});

test('a row that is refused while a table is loaded first is soon tried again', async () => {
  await sync(notes());
  endApp();
  await startApp();
  const endNeed = needLine();
  engine.init('MX', databaseName, [notes(), { tableName: 'Addresses', resource: ADDRESSES }], 600);
  await syncAgain();
  // One refusal is enough for the first attempt to fail and for the next one to succeed. No
  // further run is asked for after that, so the engine has to come back to the row by itself while
  // the other table is still missing.
  await world.control({ refuse: { resource: 'Notes', times: 1 } });
  await write('Insert', newNote(1, 'New'));
  await syncAgain();
  expect(await titlesThere()).not.toHaveProperty('7000_1');
  await expect.poll(titlesThere).toMatchObject({ '7000_1': 'New' });
  expect(engine.missingTables()).toMatchObject([{ tableName: 'Addresses' }]);
  endNeed();
});

describe('a change', () => {
  // Comes after the outer `beforeEach`, so each test below begins with a loaded Notes table and a
  // bookmark at its end. The local client is set after the first run; a test that restarts the app
  // keeps it unless it deletes it.
  beforeEach(async () => {
    await sync(notes());
    useLocalClient();
  });

  test('made here reaches the data service, once, and comes back as the same version', async () => {
    expect(await write('Insert', newNote(1, 'New'))).toBeUndefined();
    expect(await write('Update', { _QEL_ID: '0_2', TITLE: 'Corrected' })).toBeUndefined();
    expect(await write('Delete', { _QEL_ID: '0_3' })).toBeUndefined();
    expect(await syncAgain()).toBeUndefined();
    expect(await titlesThere()).toEqual(await titlesHere());
    expect(await titlesThere()).toMatchObject({ '7000_1': 'New', '0_2': 'Corrected' });
    await syncAgain();
    // The second run finds nothing to send, so the bookmark has moved past all three edits. The
    // single row counted below shows that the sent version was recognised when the service gave it
    // back, and not stored a second time.
    expect((await world.state()).transactions).toHaveLength(1);
    expect(await read("SELECT count(*) AS total FROM Notes WHERE _QEL_ID = '7000_1'")).toEqual([
      { total: 1 },
    ]);
  });

  test('made a moment ago is sent too when all edits are to be sent', async () => {
    await write('Insert', newNote(1, 'New'));
    expect(await sendEdits()).toEqual({ isEmpty: true, notAccepted: 0 });
    expect(await titlesThere()).toMatchObject({ '7000_1': 'New' });
  });

  test('with a photo goes out by itself after a request that was too much for the line', async () => {
    const IMAGE_BODY = `data:image/jpeg;base64,${'A'.repeat(80_000)}`;
    for (const number of [1, 2, 3]) await write('Insert', { ...newNote(number, 'Photo'), IMAGE_BODY });
    await world.control({ fail: { page: 'transaction', cut: 'before', times: 99 } });
    expect(await syncAgain()).toHaveLength(1);
    await world.control({ mend: true });
    expect(await syncAgain()).toBeUndefined();
    const { transactions } = await world.state();
    // Requests that were cut off before the service don't count here. After the failure one row
    // goes alone, and once that has worked, the other two go together. Three photos of 80,000
    // characters in one request might fail over and over again on a weak line.
    expect(transactions.map(({ rows }: any) => rows.length)).toEqual([1, 2]);
  });

  test('with a photo in a section that its field has no room for goes without it, and the photo is listed', async () => {
    const met = (photo: string) => JSON.stringify([{ NAME: 'Ida', PHOTO: photo }]);
    const photo = `data:image/jpeg;base64,${'A'.repeat(8000)}`;
    await write('Insert', { ...newNote(1, 'Met'), BODY: met(photo) });
    await write('Insert', { ...newNote(2, 'Met too'), BODY: met(photo.slice(0, 2000)) });
    expect(await syncAgain()).toBeUndefined();
    const asked = { datasource: NOTES, fields: 'BODY', query: "_SESSIONID = '7000'", orderBy: '_QEL_ID' };
    const { Row } = (await world.ask('GetQuery.aspx', asked)).Response.Results.Data;
    // The photo of 8000 characters makes the text too long for `BODY`, so it is sent with an empty
    // `PHOTO` while the name in the same section stays. The one of 2000 characters fits and goes
    // out unchanged. Only the first is listed, so that the user can learn which photo is missing
    // at the service.
    expect(Row.map(({ BODY }: any) => BODY)).toEqual([met(''), met(photo.slice(0, 2000))]);
    const [aside, ...others] = editQueue.setAside();
    expect([aside.words, others]).toEqual([expect.stringContaining('no room for the photos in BODY'), []]);
    editQueue.discard(aside.id);
  });

  test('of a record with a photo leaves the photo at home when the service has it', async () => {
    const photosThere = async () => (await world.state()).media.length;
    const photo = (letter: string) => `data:image/jpeg;base64,${letter.repeat(40_000)}`;
    await write('Insert', { ...newNote(1, 'New'), IMAGE_BODY: photo('A') });
    await write('Update', { _QEL_ID: '7000_1', TITLE: 'Offline too' });
    expect(await syncAgain()).toBeUndefined();
    await write('Update', { _QEL_ID: '7000_1', TITLE: 'The next day' });
    expect(await syncAgain()).toBeUndefined();
    // Three versions of the record have been sent, two of them in the first run, and the photo was
    // uploaded once. The later versions name the stored photo; sending an empty field there would
    // take it away from the record.
    expect(await photosThere()).toBe(1);
    const versions = await world.ask('sync.aspx', { datasource: NOTES, query: "_QEL_ID = '7000_1'" });
    const rows = versions.Response.Results.Data.Row;
    expect(rows.map((row: any) => [row.TITLE, row.IMAGE_BODY])).toEqual(
      ['New', 'Offline too', 'The next day'].map((title) => [title, rows[0].IMAGE_BODY]),
    );

    // Another one goes out. The version that was made here names it, before the record takes in what somebody else has put in its place.
    await write('Update', { _QEL_ID: '7000_1', IMAGE_BODY: photo('B') });
    await syncAgain();
    await change({ _QEL_ID: '7000_1', IMAGE_BODY: 'none' });
    await write('Update', { _QEL_ID: '7000_1', TITLE: 'At the same time' });
    await syncAgain();
    expect(await photosThere()).toBe(2);
    const later = await world.ask('sync.aspx', { datasource: NOTES, query: "TITLE = 'At the same time'" });
    const photos = later.Response.Results.Data.Row.map((row: any) => [row._STATUS, row.IMAGE_BODY]);
    // Two rows bear the same title. The first is the version as it was made here, which refers to
    // the second photo; the other is the merged one, with the value that somebody else has set.
    // Since `photosThere` still gives 2, neither has uploaded a photo again.
    expect(photos).toEqual([
      ['Deleted', 'GetMedia.aspx?id=2.jpg'],
      ['Active', 'none'],
    ]);
  });

  test('made without a network goes out when that is back', async () => {
    const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
    dispatchEvent(new Event('offline'));
    await write('Insert', newNote(1, 'Cellar'));
    // The real value has to be back before the event is sent out, as whoever hears `online` may
    // ask `navigator.onLine` and would otherwise still find it false.
    line.mockRestore();
    dispatchEvent(new Event('online'));
    await expect.poll(titlesThere).toMatchObject({ '7000_1': 'Cellar' });
  });

  test('made without a session goes out when there is one again', async () => {
    // Sending is held back while there is no session, so the edit just waits in the table.
    // `keepSendingEdits` has to start it without anyone asking for a run.
    holdEdits(() => {});
    await write('Insert', newNote(1, 'Cellar'));
    keepSendingEdits();
    await expect.poll(titlesThere).toMatchObject({ '7000_1': 'Cellar' });
  });

  test('made there reaches the device, and whoever shows the records', async () => {
    const heard: string[] = [];
    Resource.getResource(NOTES, 'MX')!.watchRecords(({ records: [record], action }) => {
      expect(record.val('_CREATEDDATE')).toBeInstanceOf(Date);
      heard.push(`${action} ${record.val('TITLE')}`);
    });
    await change({ _QEL_ID: '0_1', TITLE: 'Office' });
    await change({ _SESSIONID: '9', _RECSEQ: '1', TITLE: 'Brand new' }, 'Insert');
    await change({ _QEL_ID: '0_4' }, 'Delete');
    expect(await syncAgain()).toBeUndefined();
    expect(await titlesHere()).toEqual(await titlesThere());
    // Listeners hear of new records first, then of changed ones and then of deleted ones, not in
    // the order in which the edits were made: the update came before the insert. Below, a record
    // that becomes active again is announced as an insert, since it was no longer among those
    // shown.
    expect(heard).toEqual(['Insert Brand new', 'Update Office', expect.stringMatching(/^Delete /)]);
    heard.length = 0;
    await change({ _QEL_ID: '0_4', _STATUS: 'Active', TITLE: 'Back again' });
    await syncAgain();
    expect(heard).toEqual(['Insert Back again']);
  });

  test('made while a page is under way is sent all the same, and of two versions the later one stays', async () => {
    await change({ _QEL_ID: '0_1', TITLE: 'Office' });
    await change({ _QEL_ID: '0_2', TITLE: 'Office' });
    const pages = holdRequests(/sync\.aspx/i);
    const run = syncAgain();
    await expect.poll(() => pages.addresses).toHaveLength(1);
    // Both writes happen while the answer is held, so their rows get their numbers before those of
    // the page are stored. Moving the bookmark to the end of the table after the page would then
    // count them as fetched, and they would not be sent.
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Later' });
    await write('Insert', newNote(2, 'Meanwhile'));
    pages.letGo();
    await run;
    await syncAgain();
    const here = await titlesHere();
    expect(here).toEqual(await titlesThere());
    // The title of `0_2` is not named here: its two versions may bear the same second, and then
    // either may win. What has to hold is that both sides agree, which the comparison above
    // checks.
    expect(here).toMatchObject({ '0_1': 'Office', '7000_2': 'Meanwhile' });
  });

  describe('and one of somebody else in another field of the same record both hold', () => {
    // Also checks that the device has the same three values as the service, so each use of it
    // covers both sides. The result is in the order title, body, APN.
    const fieldsThere = async (id: string) => {
      const question = { datasource: NOTES, query: `_QEL_ID = '${id}'`, fields: '*' };
      const { TITLE, BODY, APN } = (await world.ask('GetQuery.aspx', question)).Response.Results.Data.Row;
      const [here] = await read(
        `SELECT TITLE, BODY, APN FROM Notes WHERE _STATUS = 'Active' AND _QEL_ID = '${id}'`,
      );
      expect(here).toEqual({ TITLE, BODY, APN });
      return [TITLE, BODY, APN];
    };
    /** Versions of one second have no order. */
    const nextSecond = () => new Promise((done) => setTimeout(done, 1100));

    test.each([
      ['just now', false],
      ['long ago, before its changes go out', true],
    ])(
      'whichever is later, when the device has heard of others %s; of one field, the later value does',
      async (_when, isStale) => {
        await write('Update', { _QEL_ID: '0_1', TITLE: 'Mine', BODY: 'Mine' });
        await write('Update', { _QEL_ID: '0_3', TITLE: 'Mine' });
        await nextSecond();
        await change({ _QEL_ID: '0_1', BODY: 'Theirs', APN: '1' });
        await change({ _QEL_ID: '0_2', BODY: 'Theirs', APN: '2' });
        await change({ _QEL_ID: '0_3', TITLE: 'Theirs' });
        await nextSecond();
        await write('Update', { _QEL_ID: '0_2', TITLE: 'Mine', BODY: 'Mine' });
        await write('Update', { _QEL_ID: '0_3', APN: '3' });
        if (isStale) {
          endApp();
          delete Connections.LOCAL;
          await startApp();
          await sync(notes());
          expect((await world.state()).transactions).toHaveLength(1);
        } else await syncAgain();
        // Each field goes by its own latest change. In `0_1` the title is from here, and the later
        // body and APN from there. In `0_2` both edited the body, and the one from here is later.
        // In `0_3` the later title from there stays, although this device has written a still
        // later version of the record with a new APN.
        expect(await fieldsThere('0_1')).toEqual(['Mine', 'Theirs', '1']);
        expect(await fieldsThere('0_2')).toEqual(['Mine', 'Mine', '2']);
        expect(await fieldsThere('0_3')).toMatchObject({ 0: 'Theirs', 2: '3' });
      },
    );

    test.each([
      ['a new one', 'Insert', newNote(1, 'Attic')],
      ['a change', 'Update', { _QEL_ID: '7000_1', TITLE: 'Attic', _STATUS: 'Active' }],
    ] as const)(
      'also when the record was deleted here, and comes back with %s, as this device had known it',
      async (_what, action, note) => {
        const known = { BODY: 'Mine', APN: '1', DRAW_TYPE: '3', GEOMETRY: 'POINT(1 1)', _XMIN: 1 };
        await write('Insert', { ...newNote(1, 'Cellar'), ...known });
        await syncAgain();
        await nextSecond();
        const moved = { GEOMETRY: 'POINT(2 2)', DRAW_TYPE: '4' };
        await change({ _QEL_ID: '7000_1', BODY: 'Theirs', ...moved });
        await nextSecond();
        await write('Delete', { _QEL_ID: '7000_1' });
        await syncAgain();
        // Where a shape lies is calculated anew each time.
        await write(action, { ...note, ...known, GEOMETRY: 'POINT (1 1)', _XMIN: 1.0000001 });
        await syncAgain();
        expect(await fieldsThere('7000_1')).toEqual(['Attic', 'Theirs', '1']);
        const shape =
          "SELECT GEOMETRY, _XMIN, DRAW_TYPE FROM Notes WHERE _STATUS = 'Active' AND _QEL_ID = '7000_1'";
        // What somebody else moved stays moved: the shape and the drawing type are theirs, and
        // `_XMIN` belongs to the new shape and not to the one just written. The type is a number
        // here because the column holds numbers.
        expect(await read(shape)).toEqual([{ GEOMETRY: 'POINT(2 2)', _XMIN: 2, DRAW_TYPE: 4 }]);
      },
    );

    test.each([
      ['earlier', false],
      ['later', true],
    ])(
      'also when the one of somebody else is %s, and comes with a page that is under way',
      async (_when, isLater) => {
        if (!isLater) await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
        const pages = holdRequests(/sync\.aspx/i);
        const run = syncAgain();
        await expect.poll(() => pages.addresses).toHaveLength(1);
        // Versions made within one second have no order, so the pause makes sure which of the two
        // is the later one. In the other case it lies between the edit made here and theirs.
        if (!isLater) await nextSecond();
        await write('Update', { _QEL_ID: '0_2', TITLE: 'Mine' });
        if (isLater) {
          await nextSecond();
          await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
        }
        pages.letGo();
        await run;
        await syncAgain();
        expect(await fieldsThere('0_2')).toMatchObject({ 0: 'Mine', 1: 'Theirs' });
      },
    );

    test('also when the line breaks behind the change, and the next start begins without one', async () => {
      await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
      await nextSecond();
      await write('Update', { _QEL_ID: '0_2', TITLE: 'Mine' });
      // Just the pages for fetching fail; edits can still be sent. The device therefore doesn't
      // learn how its change was received, nor what the other one was, and even the next start has
      // to do without that until the line is mended.
      await world.control({ fail: { page: 'sync', cut: 'before', times: 99 } });
      expect(await syncAgain()).toHaveLength(1);
      endApp();
      await startApp();
      expect(await sync(notes())).toHaveLength(1);
      await world.control({ mend: true });
      await syncAgain();
      expect(await fieldsThere('0_2')).toMatchObject({ 0: 'Mine', 1: 'Theirs' });
    });

    test('also when the device had no room for the other one, until this one was sent', async () => {
      // The trigger refuses only the version of the other user, so edits made here can still be
      // stored. The pull fails, the edit below is made without knowledge of the other one, and the
      // bookmark may not have moved past the version that found no room.
      await openDatabase(databaseName).transaction((transaction) =>
        transaction.execute(
          "CREATE TRIGGER full BEFORE INSERT ON Notes WHEN NEW.BODY = 'Theirs' BEGIN SELECT RAISE(ABORT, 'disk is full'); END",
        ),
      );
      await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
      expect(await syncAgain()).toHaveLength(1);
      await nextSecond();
      await write('Update', { _QEL_ID: '0_2', TITLE: 'Mine' });
      await read('DROP TRIGGER full');
      await syncAgain();
      expect(await fieldsThere('0_2')).toMatchObject({ 0: 'Mine', 1: 'Theirs' });
    });

    test('while a change is on its way, and whoever shows the record hears of it', async () => {
      const heard: string[] = [];
      Resource.getResource(NOTES, 'MX')!.addCallback('recordChanged', (records: any[], action: string) =>
        heard.push(...records.map((record) => `${action} ${record.val('TITLE')} ${record.val('BODY')}`)),
      );
      await write('Update', { _QEL_ID: '0_2', TITLE: 'Mine' });
      await write('Update', { _QEL_ID: '0_4', TITLE: 'Mine' });
      // Holds the request with the edits, so that the other changes are made while the device has
      // sent its own and has no answer yet.
      const edits = holdRequests(/transaction\.aspx/i);
      const run = syncAgain();
      await expect.poll(() => edits.addresses).toHaveLength(1);
      await nextSecond();
      await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
      await change({ _QEL_ID: '0_4', TITLE: 'Theirs', BODY: 'Theirs' });
      edits.letGo();
      await run;
      expect(await fieldsThere('0_2')).toMatchObject({ 0: 'Mine', 1: 'Theirs' });
      // Each record is announced once, with its final values. The order of the two doesn't matter,
      // hence the sorting. In `0_4` both had changed the title, and the later one, from there, is
      // shown.
      expect(heard.sort()).toEqual(['Update Mine Theirs', 'Update Theirs Theirs']);
    });
  });

  describe('of a record that somebody else deletes', () => {
    const nextSecond = () => new Promise((done) => setTimeout(done, 1100));
    const unsent = () => listUnacceptedEdits().map(({ words, rows: [{ values }] }) => [values.BODY, words]);
    // Needs an edit in the list, and sends the first one again. The whole record must come back,
    // not just what was edited: the title is the one from before the deletion, and the photo is
    // named by its place at the service, so it has been uploaded.
    const brought = async (BODY: string) => {
      const [{ id }] = listUnacceptedEdits();
      expect(await retryUnacceptedEdit(id)).toEqual({ isEmpty: true, notAccepted: 0 });
      await syncAgain();
      const asked = "SELECT TITLE, BODY, IMAGE_BODY FROM Notes WHERE _STATUS = 'Active' AND _QEL_ID = '0_2'";
      const IMAGE_BODY = expect.stringMatching(/^GetMedia/);
      expect(await read(asked)).toEqual([{ TITLE: 'Fence over the line', BODY, IMAGE_BODY }]);
      expect(await titlesThere()).toHaveProperty('0_2');
    };

    test.each([
      ['when the device has just heard of the others', false],
      ['long after that', true],
    ])(
      'without knowing of it is kept with its photo, and brings the record back if it is wanted, %s',
      async (_when, isStale) => {
        const IMAGE_BODY = `data:image/jpeg;base64,${'A'.repeat(8000)}`;
        await write('Update', { _QEL_ID: '0_2', BODY: 'Mine', IMAGE_BODY });
        await nextSecond();
        await change({ _QEL_ID: '0_2' }, 'Delete');
        if (isStale) {
          endApp();
          await startApp();
          await sync(notes());
        } else await syncAgain();
        expect(await titlesHere()).not.toHaveProperty('0_2');
        expect(await titlesThere()).not.toHaveProperty('0_2');
        // One more run must not list the same edit again; the next check expects exactly one.
        await syncAgain();
        expect(unsent()).toEqual([['Mine', expect.stringContaining('deleted')]]);
        await brought('Mine');
      },
    );

    test.each([
      ['only an earlier one', 'Earlier'],
      ['neither that nor an earlier one', 'As it was'],
    ])('who knows %s is kept, also long after it was sent', async (_what, BODY) => {
      await change({ _QEL_ID: '0_2', BODY: 'As it was' });
      await syncAgain();
      for (const text of ['Earlier', 'Mine']) await write('Update', { _QEL_ID: '0_2', BODY: text });
      await syncAgain();
      endApp();
      await startApp();
      await sync(notes());
      await nextSecond();
      // The deletion carries the text that its author had before him. This is older than `Mine`,
      // so he can't have seen the last edit, and that edit is put in the list although the service
      // had long accepted it. It makes no difference whether he was one version behind or two.
      await change({ _QEL_ID: '0_2', BODY, _STATUS: 'Deleted' });
      await syncAgain();
      expect(unsent()).toEqual([['Mine', expect.stringContaining('deleted')]]);
      for (const { id } of listUnacceptedEdits()) await discardUnacceptedEdit(id);
    });

    test('and that was refused before brings the record back when it is sent again', async () => {
      await write('Update', { _QEL_ID: '0_2', TITLE: 'Refused' });
      await world.control({ refuse: { resource: 'Notes', times: 3 } });
      for (let run = 0; run < 3; run++) await syncAgain();
      await nextSecond();
      await change({ _QEL_ID: '0_2' }, 'Delete');
      await syncAgain();
      const [{ id }] = listUnacceptedEdits();
      // The edit had been set aside before the deletion arrived. Sending it again has to make the
      // record active at the service, which a mere change of the title would not do.
      expect(await retryUnacceptedEdit(id)).toEqual({ isEmpty: true, notAccepted: 0 });
      expect(await titlesThere()).toMatchObject({ '0_2': 'Refused' });
      expect(await titlesHere()).toEqual(await titlesThere());
    });

    test('who has read it is over with the record', async () => {
      await write('Update', { _QEL_ID: '0_2', BODY: 'Mine' });
      await syncAgain();
      await nextSecond();
      // Here the deletion names no other values, so the record goes with the text `Mine` in it.
      // Whoever deleted it had the edit before him, and nothing is left to ask the user about.
      await change({ _QEL_ID: '0_2' }, 'Delete');
      await syncAgain();
      expect(await titlesHere()).not.toHaveProperty('0_2');
      expect(unsent()).toEqual([]);
    });
  });

  test('goes out also where the layer has a field that no request can name', async () => {
    await world.control({
      alter: { resource: NOTES, add: [{ name: '1ST %', type: 'string' }] },
    });
    endApp();
    await startApp();
    await sync(notes());
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Mine', '1ST %': 'Mine' });
    expect(await syncAgain()).toBeUndefined();
    expect(await titlesThere()).toMatchObject({ '0_2': 'Mine' });
  });

  test('goes out without a question before it where the device has just heard of the others', async () => {
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Mine' });
    const asked = (await world.state()).requests.length;
    await syncAgain();
    const pages = (await world.state()).requests.slice(asked).map(({ page }: any) => page.toLowerCase());
    // The device has fetched everything a moment ago, so it sends at once and fetches afterwards.
    // Asking first would cost each save a further round trip; after a long time without news,
    // other tests expect the merging to work all the same.
    expect(pages.filter((page: string) => /sync|transaction/.test(page))).toEqual([
      'transaction.aspx',
      'sync.aspx',
    ]);
  });

  test('is kept where the service refuses it, and does not hold up the others', async () => {
    await write('Insert', newNote(1, 'No'));
    await write('Insert', newNote(2, 'Yes'));
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Neither' });
    await world.control({
      refuse: { recseq: '1', action: 'Replicate', message: 'The parcel is locked', times: 3 },
    });
    // A refused row is not a failure of the table: the run ends well, and the other two rows are
    // accepted. The refusal appears in the status log and in `findTrouble` instead.
    expect(await syncAgain()).toBeUndefined();
    expect(await titlesThere()).toMatchObject({ '7000_2': 'Yes', '0_2': 'Neither' });
    const [refusal] = engine.getTableStatus('Notes')!.filter(({ status }) => status === 'ERROR');
    expect(refusal).toMatchObject({ debug: 'The parcel is locked', context: 1 });
    expect(countEdits()).toEqual({ waiting: 1, setAside: 0 });
    expect(findTrouble()).toBe('The parcel is locked');

    await syncAgain();
    await syncAgain();
    // The third refusal moves the edit from the waiting ones to those set aside. From then on it
    // is no longer reported as trouble and isn't sent by itself; it takes `retryUnacceptedEdit` to
    // send it again.
    expect(countEdits()).toEqual({ waiting: 0, setAside: 1 });
    expect(findTrouble()).toBeNull();
    const [edit] = listUnacceptedEdits();
    expect(edit).toMatchObject({
      words: 'The parcel is locked',
      rows: [{ action: 'Insert', resource: NOTES }],
    });
    expect(await retryUnacceptedEdit(edit.id)).toEqual({ isEmpty: true, notAccepted: 0 });
    expect(await titlesThere()).toMatchObject({ '7000_1': 'No' });
  });

  test('that a full device can’t tick off goes out once, and holds up none behind it', async () => {
    await openDatabase(databaseName).transaction((transaction) =>
      transaction.execute(
        "CREATE TRIGGER full BEFORE UPDATE ON LastSyncIdTable BEGIN SELECT RAISE(ABORT, 'disk is full'); END",
      ),
    );
    for (const number of [1, 2]) {
      await write('Insert', newNote(number, 'New'));
      await syncAgain();
      expect(countEdits().waiting).toBe(0);
    }
    await read('DROP TRIGGER full');
    // Another run while there is room writes the bookmark down at last. Without it the restart
    // would find both notes above the old one, and the list below would have further entries.
    await syncAgain();
    endApp();
    await startApp();
    await sync(notes());
    const sent = (await world.state()).transactions.map(({ xml }: any) => xml.match(/(?<=_RECSEQ=")\d+/g));
    expect(sent).toEqual([['1'], ['2']]);
  });

  test('that is refused on a full device holds up none behind it, and those go out once', async () => {
    await write('Insert', newNote(1, 'No'));
    await write('Insert', newNote(2, 'Beside it'));
    // The next portion.
    await write('Insert', { ...newNote(3, 'Behind it'), BODY: 'x'.repeat(5_000_000) });
    await openDatabase(databaseName).transaction((transaction) =>
      transaction.execute(
        "CREATE TRIGGER full BEFORE INSERT ON Notes WHEN NEW.TITLE = 'No' BEGIN SELECT RAISE(ABORT, 'disk is full'); END",
      ),
    );
    await world.control({ refuse: { recseq: '1', message: 'No such parcel', times: 9 } });
    const sent = async () =>
      (await world.state()).transactions.map(({ xml }: any) => xml.match(/(?<=_RECSEQ=")\d+/g).join());
    for (let run = 0; run < 2; run++) {
      await syncAgain();
      expect(findTrouble()).toBe('No such parcel');
      expect(countEdits().waiting).toBe(1);
    }
    // The first run sends notes 1 and 2 together and then 3. Note 1 is refused and can't be stored
    // anew behind the others because of the trigger, so it keeps its number in front of them. The
    // second run sends it alone: the two behind it are known to have arrived, although the
    // bookmark can't move past the refused one.
    expect(await sent()).toEqual(['1,2', '3', '1']);
    await read('DROP TRIGGER full');
    await world.control({ mend: true });
    await syncAgain();
    expect(await sent()).toEqual(['1,2', '3', '1', '1']);
    expect(countEdits()).toEqual({ waiting: 0, setAside: 0 });
    expect(await titlesThere()).toMatchObject({
      '7000_1': 'No',
      '7000_2': 'Beside it',
      '7000_3': 'Behind it',
    });
  });

  test('that was refused arrives with the next one of its record', async () => {
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Refused' });
    await world.control({ refuse: { resource: 'Notes', times: 3 } });
    for (let run = 0; run < 3; run++) await syncAgain();
    expect(countEdits()).toEqual({ waiting: 0, setAside: 1 });
    await write('Update', { _QEL_ID: '0_2', BODY: 'More' });
    // The new edit names the body alone. Its version is built upon the refused one and brings the
    // title along, so the refused edit is done with as well and leaves the list.
    await syncAgain();
    expect(await titlesThere()).toMatchObject({ '0_2': 'Refused' });
    expect(countEdits()).toEqual({ waiting: 0, setAside: 0 });
  });

  test('that was refused and is sent again takes in what somebody else has changed since', async () => {
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Refused' });
    await world.control({ refuse: { resource: 'Notes', times: 3 } });
    for (let run = 0; run < 3; run++) await syncAgain();
    // Made after the refusal and fetched by the next run, while the refused edit is set aside.
    // Sending that again must not bring back the old body which its version was made with.
    await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
    await syncAgain();
    const [{ id }] = listUnacceptedEdits();
    expect(await retryUnacceptedEdit(id)).toEqual({ isEmpty: true, notAccepted: 0 });
    expect(await titlesThere()).toMatchObject({ '0_2': 'Refused' });
    expect(await read("SELECT TITLE, BODY FROM Notes WHERE _STATUS = 'Active' AND _QEL_ID = '0_2'")).toEqual([
      { TITLE: 'Refused', BODY: 'Theirs' },
    ]);
  });

  test('that was refused with the one before it stands in the list once, and not as a deletion', async () => {
    await write('Update', { _QEL_ID: '0_2', TITLE: 'One' });
    await write('Update', { _QEL_ID: '0_2', BODY: 'Two' });
    await world.control({ refuse: { resource: 'Notes', times: 6 } });
    for (let run = 0; run < 3; run++) await syncAgain();
    const [{ id, rows }, ...others] = listUnacceptedEdits();
    // The two updates are separate versions, and both were refused three times, which uses up the
    // six refusals. The list shows them as one update with both values. The first version is
    // retired by the second, and must not be read as a deletion of the record.
    expect([rows, others]).toMatchObject([[{ action: 'Update', values: { TITLE: 'One', BODY: 'Two' } }], []]);
    await retryUnacceptedEdit(id);
    expect(await titlesThere()).toMatchObject({ '0_2': 'One' });
  });

  test('that deletes a record, was refused and is sent again does so also where somebody else has changed it since', async () => {
    await write('Delete', { _QEL_ID: '0_2' });
    await world.control({ refuse: { resource: 'Notes', times: 3 } });
    for (let run = 0; run < 3; run++) await syncAgain();
    // A change that is later than the refused deletion. By time alone it would win and keep the
    // record, but sending the edit again is a new decision of the user and has to count as later.
    await change({ _QEL_ID: '0_2', BODY: 'Theirs' });
    await syncAgain();
    await retryUnacceptedEdit(listUnacceptedEdits()[0].id);
    expect(await titlesThere()).not.toHaveProperty('0_2');
    expect(await titlesHere()).toEqual(await titlesThere());
  });

  test('that is thrown away leaves what the service has', async () => {
    await write('Update', { _QEL_ID: '0_2', TITLE: 'Wrong' });
    await write('Insert', newNote(1, 'Wrong too'));
    await world.control({ refuse: { resource: 'Notes', times: 6 } });
    for (let run = 0; run < 3; run++) await syncAgain();
    // The next start clears away what was retired, and not what may still be sent.
    endApp();
    await startApp();
    await sync(notes());
    // As long as the edits are in the list, the device goes on showing them, also after a restart.
    // They may be sent again, so neither row may be cleared away yet.
    expect(await titlesHere()).toMatchObject({ '0_2': 'Wrong', '7000_1': 'Wrong too' });
    for (const { id } of listUnacceptedEdits()) await discardUnacceptedEdit(id);
    await syncAgain();
    // Throwing away the update has to bring back the title that the service has, and throwing away
    // the insert has to remove the note, as the service has never had it.
    expect(await titlesHere()).toEqual(await titlesThere());
    expect(countEdits()).toEqual({ waiting: 0, setAside: 0 });
  });
});
