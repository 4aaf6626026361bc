/*
 * Measures how fast pulled rows get into the device's tables through applyPage, against plain
 * inserts in the same database and against PowerSync tables that take the same records. The setup
 * runs at the top level, in order: it fetches one page, fills Parcels with ten copies of it,
 * leaves Fresh empty for first loads, and brings the rival's parcels to the same content. The
 * benches share these tables and empty none of them between runs, so each run makes dates or ids
 * that were not used before.
 */
import { bench, describe } from 'vitest';
import { openWorld } from '../dev/service/test-world.ts';
import type { ServerRow } from '../src/foundation/connection/types.ts';
import { applyPage } from '../src/offline/replication/apply-page.ts';
import { columnsOf, DeviceTables } from '../src/offline/replication/device-tables.ts';
import type { ReplicatedTable } from '../src/offline/replication/replicated-table.ts';
import { openDatabase } from '../src/platform/database/database.ts';
import { quoted } from '../src/platform/database/quoted.ts';
import { type Indexes, RivalTable } from './rival-device.ts';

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
/**
 * Each call moves the date on by one second: the first gives 2030-01-01T00:00:00Z, the second
 * 2030-01-01T00:00:01Z. The ids stay, so the rows are new versions of records and not further
 * ones.
 */
const changedRows = (): ServerRow[] => {
  const _CREATEDDATE = `${new Date(Date.UTC(2030, 0, 1, 0, 0, second++)).toISOString().slice(0, 19)}Z`;
  return rows.map((row) => ({ ...row, _CREATEDDATE }));
};

const parcels = await newTable('Parcels');
// Copy 0 keeps the ids of the answer and copies 1 to 9 get ids such as 3_17, so each row becomes
// ten records. Later changes touch copy 0 only, a tenth of the table.
for (let copy = 0; copy < 10; copy++) {
  const page = rows.map((row) => ({ ...row, _QEL_ID: copy ? `${copy}_${row._RECSEQ}` : row._QEL_ID }));
  await applyPage(tables.database, parcels, { rows: page, recordTo: 0, isFirstLoad: true });
}
await tables.createIndexes(parcels);

const fresh = await newTable('Fresh');

const columns = columnsOf(Layers.Layer);
await tables.database.transaction((transaction) =>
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

  // Goes into the ids, 1_17 and then 2_17, since a first load has to bring records that the table
  // doesn't hold yet.
  let load = 0;
  bench('of a first load', async () => {
    load++;
    const page = rows.map((row) => ({ ...row, _QEL_ID: `${load}_${row._RECSEQ}` }));
    await applyPage(tables.database, fresh, { rows: page, recordTo: 0, isFirstLoad: true });
  });

  bench('plain prepared inserts in the same database', async () => {
    const values = changedRows().map((row) => columns.map(({ name }) => row[name]));
    await tables.database.transaction((transaction) => transaction.executeMany(insert, values));
  });
});

/** The indexes of a table on the device, but the one of its row numbers. */
async function indexesOf(tableName: string): Promise<Indexes> {
  // Gives one row for each field of an index; the order by seqno keeps the fields of a compound
  // index in their places.
  const parts = await tables.database.read(
    `SELECT list.name AS name, part.name AS field FROM pragma_index_list(?) AS list, pragma_index_info(list.name) AS part
     ORDER BY list.seq, part.seqno`,
    [tableName],
  );
  const indexes: Indexes = {};
  for (const { name, field } of parts) {
    indexes[name] ??= [];
    indexes[name].push(field);
  }
  return indexes;
}

const fields = columns.map(({ name }) => name);
const newRival = async (name: string, indexes: Indexes): Promise<RivalTable> => {
  const rival = new RivalTable(name, fields, indexes);
  await rival.open();
  return rival;
};

/** Stand in the texts of answers for what is different each time. */
const [DATE, LOAD] = ['2029-01-01T00:00:00Z', '#load#'];
const changed = rows.map((row) => ({ ...row, _CREATEDDATE: DATE }));
const added = rows.map((row) => ({ ...row, _QEL_ID: `${LOAD}_${row._RECSEQ}` }));
const nextDate = () => String(changedRows()[0]._CREATEDDATE);

const rivalParcels = await newRival('parcels', await indexesOf('Parcels'));
const rivalFresh = await newRival('fresh', {});
const [changedBatch, addedBatch] = [rivalParcels.batchOf(changed), rivalFresh.batchOf(added)];
// Swapping the mark for the copy's number turns #load#_17 into 3_17, in the id and in the record's
// text alike, so the rival gets the same ids as Parcels.
for (let copy = 1; copy < 10; copy++) {
  await rivalParcels.apply(rivalParcels.batchOf(added).replaceAll(LOAD, String(copy)));
}
await rivalParcels.apply(rivalParcels.batchOf(rows));
await rivalParcels.apply(changedBatch);
const dates = await rivalParcels.values('_CREATEDDATE');
// Nine added copies and the answer itself make 10 × 1000 rows, of which the changed batch has to
// replace 1000 and add none. An answer with fewer rows than asked for ends the run here too.
if (dates.length !== 10 * ROWS || dates.filter((date) => date === DATE).length !== ROWS) {
  throw new Error(`PowerSync has not applied its batches: it has ${dates.length} rows`);
}

/** From the text of an answer to what the app reads. The aim is to be ahead of the other. */
describe(`the text of ${ROWS} changed parcels, with the same indexes`, () => {
  const text = JSON.stringify(changed);

  bench('a page', async () => {
    const page = JSON.parse(text.replaceAll(DATE, nextDate()));
    await applyPage(tables.database, parcels, { rows: page, recordTo: 0, isFirstLoad: false });
  });

  bench("PowerSync's batch", async () => {
    await rivalParcels.apply(changedBatch.replaceAll(DATE, nextDate()));
  });
});

describe(`the text of ${ROWS} new parcels, in a first load`, () => {
  const text = JSON.stringify(added);
  let load = 0;

  // The letter keeps ids such as a1_17 apart from the 1_17 of the earlier first load into the same
  // table. Both benches raise one counter, so neither uses a number twice.
  bench('a page', async () => {
    const page = JSON.parse(text.replaceAll(LOAD, `a${++load}`));
    await applyPage(tables.database, fresh, { rows: page, recordTo: 0, isFirstLoad: true });
  });

  bench("PowerSync's batch", async () => {
    await rivalFresh.apply(addedBatch.replaceAll(LOAD, `a${++load}`));
  });
});
