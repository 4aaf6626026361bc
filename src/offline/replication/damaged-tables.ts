import { editQueue } from '../../edits/persistence.ts';
import type { TransactionRequest } from '../../edits/request-rows.ts';
import { type IRemoteConnection, isRefusal, type ServerRow } from '../../foundation/connection/types.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { lastRowOf, orNothing, readDamaged, readRows } from '../../platform/database/damage.ts';
import type { Database, Row, SqlValue } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { enteredColumnsIn } from './apply-page.ts';
import { BOOKMARKS, REFUSED } from './device-tables.ts';
import { editOf, needRoomInQueue } from './former-tables.ts';
import { type Column, changesIn, isSameVersion } from './joined-changes.ts';
import { type PullTarget, pullVersions } from './page-request.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';

/** More than any configuration has. */
const MOST_TABLES = 1000;

/** Where nothing tells how many rows a table has had. */
const MOST_WAITING = 1000;

/** So many records are asked for with one request. */
const PORTION = 100;

interface Damaged extends PullTarget {
  connection: IRemoteConnection;
  connectionId: string;
  /** Names of tables that were read in vain without the data service. It takes long, and they don't get better. */
  unclear: Set<string>;
}

/** The columns say what the layer is like, also where its description can't be read. */
function describedBy(row: Row): ReplicatedTable['metadata'] {
  const names = Object.keys(row).filter((name) => name !== '_SEQ_ID' && /^[\p{L}_][\p{L}\w]*$/u.test(name));
  return {
    Schema: {
      ElementType: {
        AttributeType: names.map((name) => ({
          name,
          Datatype: { type: typeof row[name] === 'number' ? 'double' : 'string' },
        })),
      },
    },
  };
}

const deviceOf = (version: unknown) => String(version).split('_')[0];

/** Somebody else's version has taken the place of this one. What both have entered stands in a later one, if this one said more. */
const isPassed = ({ _RETIREDBY, _CREATEDBY }: Row) =>
  Boolean(_RETIREDBY) && deviceOf(_RETIREDBY) !== deviceOf(_CREATEDBY);

interface Versions {
  /** The last one that can be read says all that those before it said. */
  rows: Row[];
  /** Later ones that can't be read. */
  unreadable: number;
  /** The one before them all. */
  former: Row | undefined;
  /** It can be told whether there is one. */
  isClear: boolean;
}

async function readVersions(tableName: string, numbers: number[], database: Database): Promise<Versions> {
  const select = `SELECT * FROM ${quoted(tableName)}`;
  const rows: Row[] = [];
  let unreadable = 0;
  for (const number of numbers) {
    const sql = `${select} NOT INDEXED WHERE _SEQ_ID = ?`;
    const [row] = await database.read(sql, [number]).catch(orNothing([]));
    unreadable = row ? 0 : unreadable + 1;
    if (row) rows.push(row);
  }
  const before = `${select} WHERE _QEL_ID = ? AND _SEQ_ID < ? ORDER BY _SEQ_ID DESC LIMIT 1`;
  const found = await database.read(before, [rows[0]?._QEL_ID, numbers[0]]).catch(orNothing(null));
  return { rows, unreadable, former: found?.[0], isClear: found !== null };
}

/**
 * All versions that the data service has of these records. Without an answer, nothing may go out or be deleted. A layer that it has no
 * longer has none, but for a table without its bookmark, a refusal may mean anything.
 */
async function findThere(table: ReplicatedTable, ids: string[], damaged: Damaged): Promise<ServerRow[]> {
  const there: ServerRow[] = [];
  for (let first = 0; first < ids.length; first += PORTION) {
    const portion = ids.slice(first, first + PORTION);
    const rows = await pullVersions(table, portion, damaged).catch((failure) => {
      if (table.lastRowId === undefined || !isRefusal(failure)) throw failure;
      return [];
    });
    there.push(...rows);
  }
  return there;
}

/**
 * What a record was before it was changed here, where the device can't tell: each value that the data service has or had counts as old.
 * It would take the place of what somebody else has entered since.
 */
function formerThere(row: Row, there: ServerRow[], { metadata }: ReplicatedTable): Row {
  const columns = enteredColumnsIn(row as ServerRow, metadata);
  const versions = there.map((version): Row => {
    return Object.fromEntries(columns.map(({ name, write }) => [name, write(version[name])]));
  });
  const isOld = (column: Column) =>
    versions.some((version) => Object.keys(changesIn(row, version, [column])).length === 0);
  const old = columns.filter(isOld).map(({ name }) => [name, row[name]]);
  return { ...versions.at(-1), ...Object.fromEntries(old) };
}

/** What was entered in a record and the data service doesn't have. `there` are the versions that it has, where it was asked. */
function unsentIn(
  { rows, former }: Versions,
  there: ServerRow[],
  table: ReplicatedTable,
  connection: IRemoteConnection,
): TransactionRequest | null {
  const row = rows.at(-1)!;
  const isThere = (version: Row) => there.some((other) => isSameVersion(version, other));
  if (isThere(row)) return null;
  const known = rows.findLast(isThere) ?? (table.lastRowId === undefined ? null : former);
  const base = known ?? (there.length > 0 ? formerThere(row, there, table) : undefined);
  // A later version that can't be read may have taken its place: what was entered counts all the same.
  const current = row._RETIREDBY ? { ...row, _STATUS: 'Active', _RETIREDBY: null, _RETIREDDATE: null } : row;
  const versions = base ? [{ ...base, _SEQ_ID: 0, _RETIREDBY: row._CREATEDBY }, current] : [current];
  return editOf(versions, { ...table, lastRowId: 0 }, connection);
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
    .catch(orNothing([]));
  const to = counter?.seq ?? Math.max(await lastRowOf(database, tableName), from + MOST_WAITING);
  const isOwn: [string, SqlValue[]] = ['AND _CREATEDBY GLOB ?', [`${device}_*`]];
  // Without its bookmark, all that was ever entered here may wait.
  const [condition, values] = lastRowId === undefined ? isOwn : ['', []];
  const columns = '_SEQ_ID AS rowNumber, _QEL_ID AS recordId';
  return readRows(database, tableName, from, to, { columns, condition, values });
}

/** A table with something to read out. */
interface Unsent {
  table: ReplicatedTable;
  /** Row numbers by record. */
  records: Map<string, number[]>;
  refused: ReadonlySet<number>;
  /** What the data service has of these records, where it was asked. */
  there: ServerRow[];
  /** The last row that waits. */
  last: number | undefined;
  unreadable: number;
}

async function findUnsent(table: ReplicatedTable, damaged: Damaged, isLast: boolean): Promise<Unsent> {
  const { database } = damaged;
  const { tableName } = table;
  const description = `SELECT metadata FROM ${BOOKMARKS} WHERE tableName = ?`;
  const [{ metadata } = {} as Row] = await database.read(description, [tableName]).catch(orNothing([]));
  callSafely(() => {
    if (metadata) table.metadata = JSON.parse(metadata);
  });
  const { rows, unreadable } = await findWaiting(table, damaged);
  const listed = `SELECT rowNumber, recordId FROM ${REFUSED} WHERE tableName = ? AND words IS NOT NULL`;
  const refused = isLast ? await database.read(listed, [tableName]).catch(orNothing([])) : [];
  const records = new Map<string, number[]>();
  for (const { rowNumber, recordId } of [...refused, ...rows])
    records.set(recordId, [...(records.get(recordId) ?? []), rowNumber]);
  const there = isLast ? await findThere(table, [...records.keys()], damaged) : [];
  const numbers = new Set<number>(refused.map(({ rowNumber }) => rowNumber));
  return { table, records, refused: numbers, there, last: rows.at(-1)?.rowNumber, unreadable };
}

/** Hands out the edits of a table one by one, since photos are large. Tells whether all could be read. */
async function readOut(
  { table, records, refused, there, unreadable }: Unsent,
  { database, connection }: Damaged,
  give: (edit: TransactionRequest) => Promise<void>,
): Promise<{ isAllThere: boolean; isClear: boolean }> {
  let isAllThere = unreadable === 0;
  let isClear = true;
  for (const [id, numbers] of records) {
    const versions = await readVersions(table.tableName, numbers, database);
    if (versions.unreadable > 0) isAllThere = false;
    isClear &&= versions.isClear;
    const row = versions.rows.at(-1);
    if (!row || (isPassed(row) && !refused.has(row._SEQ_ID))) continue;
    const described = { ...table, metadata: table.metadata ?? describedBy(row) };
    const versionsThere = there.filter(({ _QEL_ID }) => _QEL_ID === id);
    const edit = unsentIn(versions, versionsThere, described, connection);
    if (edit) await give(edit);
  }
  return { isAllThere, isClear };
}

/**
 * Reads what the data service doesn't have out of damaged tables, as far as that is possible, and gives it to the queue of edits. Tells
 * whether something may be lost.
 *
 * With `isLast` the tables are to go: the data service says what it has of each record, and what it has refused goes too. Otherwise a table
 * keeps what it can't tell by itself, or would give again each time.
 */
export async function saveUnsent(
  configured: readonly ReplicatedTable[],
  damaged: Damaged,
  isLast: boolean,
): Promise<boolean> {
  needRoomInQueue();
  const { database, connectionId } = damaged;
  const needSameFile = await readDamaged(database);
  const present = await database
    .read("SELECT name FROM sqlite_master WHERE type = 'table'")
    .catch(orNothing(null));
  const columns = 'tableName, lastRowId, resourceName';
  const bookmarks = await readRows(database, BOOKMARKS, 1, MOST_TABLES, { columns });
  const tables = new Map<string, ReplicatedTable>();
  for (const table of configured) tables.set(table.tableName, { ...table, lastRowId: undefined });
  for (const { tableName, lastRowId, resourceName } of bookmarks.rows)
    tables.set(tableName, { resource: resourceName, ...tables.get(tableName), tableName, lastRowId });
  const moveBookmark = (tableName: string, to: number) =>
    database
      .read(`UPDATE ${BOOKMARKS} SET lastRowId = ? WHERE tableName = ?`, [to, tableName])
      .then(() => true, orNothing(false));

  // Nothing goes out before the data service has answered for all of them.
  const found: Unsent[] = [];
  for (const table of tables.values()) {
    const { tableName, lastRowId } = table;
    if (directionOf(table) === 'pull' || !present?.some(({ name }) => name === tableName)) continue;
    const isUnclear = lastRowId === undefined || damaged.unclear.has(tableName);
    if (!isLast && (isUnclear || !(await moveBookmark(tableName, lastRowId)))) continue;
    found.push(await findUnsent(table, damaged, isLast));
  }
  let isAllThere = present !== null || !isLast;
  for (const unsent of found) {
    if (!isLast) {
      const trial = await readOut(unsent, damaged, async () => {});
      if (!trial.isAllThere || !trial.isClear) {
        damaged.unclear.add(unsent.table.tableName);
        continue;
      }
    }
    const result = await readOut(unsent, damaged, async (edit) => {
      editQueue.add({ connectionId, ...edit });
      await editQueue.whenKept();
      needRoomInQueue();
    });
    isAllThere &&= result.isAllThere;
    await needSameFile();
    if (unsent.last !== undefined) await moveBookmark(unsent.table.tableName, unsent.last);
  }
  await needSameFile();
  return isAllThere;
}
