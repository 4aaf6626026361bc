/*
 * Checks that two changes of one record reach the data service in the order they were saved,
 * though one may wait in the device's table while the other goes straight to the service. The
 * tests save through one local client; those with a network then sync and ask the service for the
 * row, while the offline one expects the second change to be refused. World, client and cache are
 * made anew before each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { holdRequests } from '../../../testing/held-requests.ts';
import { openSession } from '../../../testing/session.ts';
import '../../edits/names.ts';
import '../../records/names.ts';
import '../replication/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { Record } from '../../records/record.ts';
import { GetByKeyRowAction, IRowAction } from '../../records/row-actions.ts';
import { Resource } from '../../resources/resource.ts';
import { LocalCache } from '../replication/local-cache.ts';
import { TransactionClientLocal } from './device-edit-client.ts';

/** Some changes of a record go into its table, and others straight to the data service. All must arrive, in their order. */

const NOTES = 'Wrenford.ida/Notes';

let world: TestWorld;
let client: TransactionClientLocal;

beforeEach(async () => {
  world = await openWorld();
  const connection = await openSession(world);
  await new Promise((done) => Resource.getResource(NOTES, 'MX')!.loadResourceMetadata(done));
  // The client, the cache and setRoom must all name the same database, or the trigger would be set
  // where no change is written.
  client = new TransactionClientLocal(connection, { name: `order-${world.name}` });
  await new Promise<void>((done, fail) => client.createVersion('App', '', () => done(), fail));
  Connections.LOCAL = { getTransactionClient: () => client, isReady: () => true } as any;
  const tables = [{ tableName: 'Notes', resource: NOTES }];
  await new Promise((done) => LocalCache.init('MX', `order-${world.name}`, tables, 0, done));
});

afterEach(() => {
  LocalCache.init('MX', '', [], 0, undefined, { syncOnStartup: false });
  delete Connections.LOCAL;
});

/**
 * The value of APN comes from the row that the action finds, which only the data service can look
 * up, so a change with these fields can't go through the table.
 */
const LOOK_UP = {
  APN: '{Found.APN}',
  [IRowAction.QEL_ROW_ACTION_FIELD]: [
    new GetByKeyRowAction({
      name: 'Found',
      datasource: 'Wrenford.Public.Property/Parcels',
      keyFields: 'APN',
      keyValues: '16-117-10',
    }),
  ],
};

/** Gives why it was not written, or null. */
function save(values: object): Promise<string | null> {
  const record = new Record('_QEL_ID', NOTES);
  // Session and sequence joined give 0_3, the same as _QEL_ID, so each save changes the same
  // record.
  const marks = { _QEL_ID: '0_3', _SESSIONID: '0', _RECSEQ: '3' };
  for (const [name, value] of Object.entries({ ...marks, ...values })) record.val(name, value);
  client.beginTransaction();
  client.update(record, NOTES);
  // A failure is resolved as text rather than rejected, so a test can compare null with a reason.
  return new Promise((heard) =>
    client.commit((report) => heard('outcomes' in report ? report.outcomes[0] : String(report.failure))),
  );
}

/**
 * The trigger makes each insert into Notes abort. Room can be given back only after it was taken,
 * since dropping a trigger that isn't there fails.
 */
const setRoom = (hasRoom: boolean) =>
  openDatabase(`order-${world.name}`).transaction((transaction) =>
    transaction.execute(
      hasRoom
        ? 'DROP TRIGGER full'
        : "CREATE TRIGGER full BEFORE INSERT ON Notes BEGIN SELECT RAISE(ABORT, 'disk is full'); END",
    ),
  );

test.each<[string, () => Promise<unknown>]>([
  [
    'one that looks something up',
    async () => {
      await save({ BODY: 'first' });
      await save({ TITLE: 'second', ...LOOK_UP });
    },
  ],
  [
    'one that the device has no room for',
    async () => {
      await save({ BODY: 'first' });
      await setRoom(false);
      await save({ TITLE: 'second' });
    },
  ],
  [
    'one behind another that the device had no room for',
    async () => {
      await setRoom(false);
      // Held before the first save, so that the table can't yet have heard of "first" when
      // "second" is saved.
      const news = holdRequests(/sync\.aspx/i);
      await save({ BODY: 'first' });
      await setRoom(true);
      await save({ TITLE: 'second' });
      news.letGo();
    },
  ],
])('%s leaves what was saved before', async (_what, saveBoth) => {
  await saveBoth();
  await new Promise((done) => LocalCache.syncNow(done));
  const query = { datasource: NOTES, keyName: '_QEL_ID', keyValue: '0_3' };
  const { Row } = (await world.ask('GetByKey.aspx', query)).Response.Results.Data;
  // The second save carries no BODY, so finding both values shows that neither change undid the
  // other.
  expect(Row).toMatchObject({ BODY: 'first', TITLE: 'second' });
});

test('what can not go out before an earlier change is refused while that waits for the network', async () => {
  await world.control({ offline: true });
  expect(await save({ BODY: 'first' })).toBeNull();
  expect(await save({ TITLE: 'second', ...LOOK_UP })).toContain('earlier change');
});
