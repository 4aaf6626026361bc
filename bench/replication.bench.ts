import { bench, describe } from 'vitest';
import { openWorld } from '../dev/service/test-world.ts';
import type { ServerRow } from '../src/foundation/connection/types.ts';
import { applyPage } from '../src/offline/replication/apply-page.ts';
import { columnsOf, DeviceTables, inTransaction } from '../src/offline/replication/device-tables.ts';
import type { ReplicatedTable } from '../src/offline/replication/replicated-table.ts';
import { openDatabase } from '../src/platform/database/database.ts';
import { quoted } from '../src/platform/database/quoted.ts';

const ROWS = 1000;
const PARCELS = 'Wrenford.Public.Property/Parcels';

const world = await openWorld();
const { Layers } = await world.ask('BrowseLayers.aspx', { layers: PARCELS });
const answer = await world.ask('sync.aspx', { datasource: PARCELS, maxRecords: ROWS, showSchema: false });
const rows: ServerRow[] = answer.Response.Results.Data.Row;

const tables = new DeviceTables(openDatabase(`bench-${world.name}`));
await tables.open();
const newTable = async (tableName: string): Promise<ReplicatedTable> => {
  const table = { tableName, resource: PARCELS, metadata: Layers.Layer, lastRowId: 0, nextSyncId: 1 };
  await tables.create(table);
  return table;
};

/** The same records, changed once more. */
let second = 0;
const changedRows = (): ServerRow[] => {
  const _CREATEDDATE = `${new Date(Date.UTC(2030, 0, 1, 0, 0, second++)).toISOString().slice(0, 19)}Z`;
  return rows.map((row) => ({ ...row, _CREATEDDATE }));
};

const parcels = await newTable('Parcels');
for (let copy = 0; copy < 10; copy++) {
  const page = rows.map((row) => ({ ...row, _QEL_ID: copy ? `${copy}_${row._RECSEQ}` : row._QEL_ID }));
  await applyPage(tables.database, parcels, { rows: page, recordTo: 0, isFirstLoad: true });
}
await tables.createIndexes(parcels);

const fresh = await newTable('Fresh');

const columns = columnsOf(Layers.Layer);
await inTransaction(tables.database, (transaction) =>
  transaction.execute(
    `CREATE TABLE Plain (${columns.map(({ name, type }) => `${quoted(name)} ${type}`).join()})`,
  ),
);
const insert = `INSERT INTO Plain VALUES (${columns.map(() => '?').join()})`;

/** At most four times the plain inserts. */
describe(`${ROWS} pulled parcels`, () => {
  bench('new versions of records that the device has, with all indexes', async () => {
    await applyPage(tables.database, parcels, { rows: changedRows(), recordTo: 0, isFirstLoad: false });
  });

  let load = 0;
  bench('of a first load', async () => {
    load++;
    const page = rows.map((row) => ({ ...row, _QEL_ID: `${load}_${row._RECSEQ}` }));
    await applyPage(tables.database, fresh, { rows: page, recordTo: 0, isFirstLoad: true });
  });

  bench('plain prepared inserts in the same database', async () => {
    const values = changedRows().map((row) => columns.map(({ name }) => row[name]));
    await inTransaction(tables.database, (transaction) => transaction.executeMany(insert, values));
  });
});
