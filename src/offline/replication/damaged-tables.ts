import { editQueue } from '../../edits/persistence.ts';
import type { IRemoteConnection } from '../../foundation/connection/types.ts';
import { orNothing, readDamaged, readRows } from '../../platform/database/damage.ts';
import type { Database, Row, SqlValue } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { BOOKMARKS, REFUSED } from './device-tables.ts';
import { editOf, needRoomInQueue } from './former-tables.ts';
import { requestFor } from './push.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';

/** More than any configuration has. */
const MOST_TABLES = 1000;

/** Where nothing tells how many rows a table has had. */
const MOST_WAITING = 1000;

interface Damaged {
  database: Database;
  connection: IRemoteConnection;
  connectionId: string;
  /** Begins the names of all edit versions of this device. */
  device: string | undefined;
}

/** The columns say what the layer is like, also where its description can't be read. */
function describedBy(row: Row): ReplicatedTable['metadata'] {
  const names = Object.keys(row).filter((name) => name !== '_SEQ_ID' && /^[\p{L}_][\p{L}\w]*$/u.test(name));
  return {
    Schema: { ElementType: { AttributeType: names.map((name) => ({ name, Datatype: { type: 'string' } })) } },
  };
}

/** A version without the mark that another one has taken its place: what was entered counts all the same. */
const asCurrent = (row: Row): Row =>
  row._RETIREDBY ? { ...row, _STATUS: 'Active', _RETIREDBY: null, _RETIREDDATE: null } : row;

/** Gives what was entered in a record to the queue of edits. Tells how many of its unsent versions can't be read. */
async function handOver(
  table: ReplicatedTable,
  numbers: number[],
  { database, connection, connectionId }: Damaged,
): Promise<number> {
  const select = `SELECT * FROM ${quoted(table.tableName)}`;
  let unreadable = 0;
  let row: Row | undefined;
  // The last one says all that those before it said.
  for (const number of numbers.toReversed()) {
    [row] = await database.read(`${select} NOT INDEXED WHERE _SEQ_ID = ?`, [number]).catch(orNothing([]));
    if (row) break;
    unreadable += 1;
  }
  if (!row) return unreadable;
  const before = `${select} WHERE _QEL_ID = ? AND _SEQ_ID < ? ORDER BY _SEQ_ID DESC LIMIT 1`;
  const [former] = await database.read(before, [row._QEL_ID, numbers[0]]).catch(orNothing([]));
  const described = { ...table, lastRowId: numbers[0] - 1, metadata: table.metadata ?? describedBy(row) };
  const edit =
    // Nobody knows which of these the data service has. It does, by their whole versions.
    table.lastRowId === undefined
      ? requestFor(described, [{ ...row, isKnown: true }], connection)
      : editOf(former ? [former, asCurrent(row)] : [asCurrent(row)], described, connection);
  if (edit) {
    editQueue.add({ connectionId, ...edit });
    await editQueue.whenKept();
    needRoomInQueue();
  }
  return unreadable;
}

/** The rows that the data service doesn't have, by number and record, and how many more there may be. */
async function findWaiting(
  { tableName, lastRowId }: ReplicatedTable,
  { database, device }: Damaged,
): Promise<{ rows: Row[]; unreadable: number }> {
  if (lastRowId === undefined && !device) return { rows: [], unreadable: 1 };
  const from = (lastRowId ?? 0) + 1;
  const [counter] = await database
    .read('SELECT seq FROM sqlite_sequence WHERE name = ?', [tableName])
    .catch(orNothing([{ seq: from + MOST_WAITING }]));
  const isOwn: [string, SqlValue[]] = ['AND _CREATEDBY LIKE ?', [`${device}%`]];
  // Without its bookmark, all that was ever entered here goes out: what the data service has, it knows.
  const [condition, values] = lastRowId === undefined ? isOwn : ['', []];
  const columns = '_SEQ_ID AS rowNumber, _QEL_ID AS recordId';
  return readRows(database, tableName, from, counter?.seq ?? 0, { columns, condition, values });
}

/**
 * Reads what the data service doesn't have out of damaged tables, as far as that is possible, and gives it to the queue of edits.
 * With `isLast` also what was refused, which the tables list themselves until they go. Tells whether something may be lost. What is given
 * twice does no harm.
 */
export async function saveUnsent(
  configured: readonly ReplicatedTable[],
  damaged: Damaged,
  isLast: boolean,
): Promise<boolean> {
  const { database } = damaged;
  await readDamaged(database);
  const present = await database
    .read("SELECT name FROM sqlite_master WHERE type = 'table'")
    .catch(orNothing(null));
  if (!present) return false;
  const columns = 'tableName, lastRowId, resourceName';
  const bookmarks = await readRows(database, BOOKMARKS, 1, MOST_TABLES, { columns });
  const tables = new Map<string, ReplicatedTable>();
  for (const table of configured) tables.set(table.tableName, { ...table, lastRowId: undefined });
  for (const { tableName, lastRowId, resourceName } of bookmarks.rows)
    tables.set(tableName, { resource: resourceName, ...tables.get(tableName), tableName, lastRowId });
  let isAllThere = true;
  for (const table of tables.values()) {
    const { tableName } = table;
    if (directionOf(table) === 'pull' || !present.some(({ name }) => name === tableName)) continue;
    const description = `SELECT metadata FROM ${BOOKMARKS} WHERE tableName = ?`;
    const [{ metadata } = {} as Row] = await database.read(description, [tableName]).catch(orNothing([]));
    if (metadata) table.metadata = JSON.parse(metadata);
    const waiting = await findWaiting(table, damaged);
    const listed = `SELECT rowNumber, recordId FROM ${REFUSED} WHERE tableName = ? AND words IS NOT NULL`;
    const refused = isLast ? await database.read(listed, [tableName]).catch(orNothing([])) : [];
    const records = new Map<string, number[]>();
    for (const { rowNumber, recordId } of [...refused, ...waiting.rows])
      records.set(recordId, [...(records.get(recordId) ?? []), rowNumber]);
    let { unreadable } = waiting;
    for (const numbers of records.values()) unreadable += await handOver(table, numbers, damaged);
    if (unreadable > 0) isAllThere = false;
    const last = waiting.rows.at(-1)?.rowNumber;
    if (last === undefined) continue;
    await database
      .read(`UPDATE ${BOOKMARKS} SET lastRowId = ? WHERE tableName = ?`, [last, tableName])
      .catch(orNothing([]));
  }
  return isAllThere;
}
