/*
 * Measures how fast the device's own database answers the requests of the data service. Each group
 * sets them beside a yardstick: the same statement by hand, a full scan, a hash join or the
 * service itself. The setup runs once, in top-level awaits while the module loads, and so stays
 * out of the measured times: the session and the local connection come first, then the copied
 * parcels, then two generated tables. The connection and the database share the name `queries`, so
 * that a request and its counterpart by hand meet the same rows.
 */
import { bench, describe } from 'vitest';
import { openWorld } from '../dev/service/test-world.ts';
import type { Connection } from '../src/foundation/connection/remote-connection.ts';
import { listOf } from '../src/foundation/connection/types.ts';
import { Connections } from '../src/foundation/registries/connections.ts';
import { LocalConnection } from '../src/offline/connection/local-connection.ts';
import { DeviceTables } from '../src/offline/replication/device-tables.ts';
import type { ReplicatedTable } from '../src/offline/replication/replicated-table.ts';
import { openDatabase } from '../src/platform/database/database.ts';
import { ask, copyToDevice } from '../testing/device-copy.ts';
import { makeDeviceTable, SYSTEM_FIELDS } from '../testing/device-tables.ts';
import { openSession } from '../testing/session.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';
const ROWS = 100_000;
const LINKED = 2000;

const world = await openWorld();
const remote = await openSession(world);
const local = new LocalConnection({ name: 'queries' }, remote);
Connections.LOCAL = local;

const database = openDatabase('queries');
await copyToDevice(remote, PARCELS, database, 'parcels');

const field = (name: string, type = 'string') => ({ name, Datatype: { type } });
const box = ['_XMIN', '_XMAX', '_YMIN', '_YMAX'].map((name) => field(name, 'double'));
/**
 * Serves twice, for making a table and for its indexes. OWNER and the four bounds are added
 * because `fill` inserts into them.
 */
const metadata = { Schema: { ElementType: { AttributeType: [...SYSTEM_FIELDS, field('OWNER'), ...box] } } };

/** Records in tiles of their own, spread over one tile of level 10. */
async function fill(table: string, count: number): Promise<void> {
  await makeDeviceTable(database, table, metadata, `a/${table}`);
  // 7919 is odd, so the first 65536 numbers get different tiles, scattered instead of in order;
  // later ones repeat them. Number 1 gives 7919, in base 4 1323233, padded to 01323233. Without
  // the padding, small numbers would have shorter keys, of another level.
  const tileOf = (i: number) => `0231201233${((i * 7919) % 4 ** 8).toString(4).padStart(8, '0')}`;
  await database.transaction((transaction) => {
    // Record i covers i to i + 1 across and 0 to 1 upwards, in the bounds as in the polygon.
    // Owners repeat after LINKED records: each has 50 in `many`, but one in `some`.
    transaction.executeMany(
      `INSERT INTO ${table} (_QEL_ID, _CFTID, _STATUS, _CREATEDDATE, OWNER, GEOMETRY, _XMIN, _XMAX, _YMIN, _YMAX)
       VALUES (?, ?, 'Active', ?, ?, ?, ?, ?, ?, ?)`,
      Array.from({ length: count }, (_, i) => [
        ...[`0_${i}`, tileOf(i), '2025-01-06T08:00:00Z', `Owner ${i % LINKED}`],
        // As long as that of a parcel with a bend in the road: the rows of a county don't fit into the database's memory.
        `POLYGON((${`${i}.00000000001 0,`.repeat(25)}${i} 1,${i + 1} 1,${i + 1} 0,${i}.00000000001 0))`,
        ...[i, i + 1, 0, 1],
      ]),
    );
  });
  await new DeviceTables(database).createIndexes({ tableName: table, metadata } as ReplicatedTable);
}
await fill('many', ROWS);
await fill('some', LINKED);

/** The aim is twice the time of the statement. */
describe(`one bucket among ${ROWS} records`, () => {
  // `next` is `tile` with its last digit raised by one, so the half-open range by hand holds just
  // the keys that begin with `tile`. Change both together.
  const [tile, next] = ['0231201233012', '0231201233013'];

  bench('asked of "LOCAL"', async () => {
    await ask(local, 'GetQuery.aspx', {
      datasource: 'a/many',
      fields: '_QEL_ID,GEOMETRY',
      query: `_CFTID like '${tile}%'`,
    });
  });

  bench('the same statement by hand', async () => {
    await database.read('SELECT _QEL_ID, GEOMETRY FROM many WHERE _CFTID >= ? AND _CFTID < ?', [tile, next]);
  });
});

describe(`one key among ${ROWS} records`, () => {
  bench('asked of "LOCAL"', async () => {
    // The key exists as long as ROWS is above 77777.
    await ask(local, 'GetByKey.aspx', { datasource: 'a/many', keyName: '_QEL_ID', keyValue: '0_77777' });
  });

  bench('the same statement by hand', async () => {
    await database.read('SELECT * FROM many WHERE _QEL_ID = ?', ['0_77777']);
  });
});

/** The aim is not to read the rows: a statement without an index takes the time of the last one. */
describe(`places among ${ROWS} records`, () => {
  bench('a tap on the map', async () => {
    // This point lies inside the box of record 77 alone, away from the edges that neighbours
    // share.
    await ask(local, 'Identify.aspx', { datasource: 'a/many', long: 77.5, lat: 0.5 });
  });

  bench('the directory of all', async () => {
    // All generated tiles begin with these ten digits, so the directory has to account for the
    // whole table.
    await ask(local, 'GetDD.ashx', { layer: 'a/many', CftId: '0231201233', minBucketSize: 50 });
  });

  bench('a look at every row', async () => {
    // No geometry equals this word, so the count is 0 after every row has been compared.
    await database.read("SELECT count(*) FROM many WHERE GEOMETRY = 'none'");
  });
});

/** The aim is a time that grows with the number of records, as a join by hash does. */
describe(`links of ${LINKED} records to ${LINKED}`, () => {
  // Owners are unique in `some`, so each record is linked to itself alone: 2000 records, 2000
  // links.
  const request = (maxRecords: number) => ({
    datasource: 'a/some',
    fields: '_QEL_ID,SAME(_QEL_ID)',
    maxRecords,
    links: { SAME: { Class: 'Qel.Sorbel.Links.KeyLink', To: 'a/some', FromKey: 'OWNER', ToKey: 'OWNER' } },
  });

  bench('asked of "LOCAL"', async () => {
    await ask(local, 'GetQuery.aspx', request(LINKED));
  });

  bench('a tenth of them', async () => {
    await ask(local, 'GetQuery.aspx', request(LINKED / 10));
  });

  bench('both tables read and joined by hash', async () => {
    const read = () => database.read('SELECT _QEL_ID, OWNER FROM some');
    const [from, to] = await Promise.all([read(), read()]);
    // Lists are made for all owners first, then filled with positions in `to`, not with keys. Rows
    // of the same owner would share one list.
    const byOwner = new Map<string, number[]>(from.map(({ OWNER }) => [OWNER, []]));
    for (const [i, { OWNER }] of to.entries()) byOwner.get(OWNER)?.push(i);
    for (const row of from) row.Link = byOwner.get(row.OWNER);
  });
});

/** What a streamed layer asks for when the map shows the town. The aim is not to be slower than the service next door. */
describe('directory and buckets of a view of the whole town', async () => {
  const [first] = listOf(
    (await ask(remote, 'GetQuery.aspx', { datasource: PARCELS, query: "APN = '11-100-01'" })).Response.Results
      .Data.Row,
  );
  const cells = [String((first as any)._CFTID).slice(0, 10)];
  // The directory has to come first, as its rows carry the query of each bucket; the buckets are
  // then asked for all at once.
  const show = async (connection: Connection | LocalConnection) => {
    const directory = await ask(connection, 'GetDD.ashx', {
      layer: PARCELS,
      CftId: cells.join(),
      minBucketSize: 50,
    });
    const buckets = listOf<any>(directory.Response.Results.Data.Row).map(({ QUERY }) =>
      ask(connection, 'GetQuery.aspx', {
        datasource: PARCELS,
        query: QUERY,
        fields: '_QEL_ID,_CFTID,GEOMETRY,_GEO_TYPE,_X_COORD,_Y_COORD,_SYMBOLOGY,LABEL',
        maxRecords: -1,
        showSchema: false,
      }),
    );
    const answers = await Promise.all(buckets);
    return answers.reduce((sum, answer) => sum + Number(answer.Response.Results.totalRecords), 0);
  };

  bench('from "LOCAL"', async () => {
    await show(local);
  });

  bench('from the development data service', async () => {
    await show(remote);
  });
});
