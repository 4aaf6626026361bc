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
  /** What the data service has said so far, by table and record. */
  there: Map<string, ServerRow[]>;
}

/**
 * "copy" leaves the tables as they are, and does without the data service: what needs its word stays in them. "ask" gets that word, and
 * "leave" reads all out with it, since the tables are to go. While that goes on, nothing can be saved.
 */
type Step = 'copy' | 'ask' | 'leave';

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

/** Where the list of tables is damaged in part, the others can be read, and these are as good as never made. */
const orAbsent =
  <Nothing>(nothing: Nothing) =>
  (failure: Error): Nothing =>
    /no such table/i.test(failure.message) ? nothing : orNothing(nothing)(failure);

const isThere = (database: Database, tableName: string): Promise<boolean> =>
  database.read(`SELECT 1 FROM ${quoted(tableName)} LIMIT 0`).then(() => true, orAbsent(false));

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

const nameOf = ({ tableName }: ReplicatedTable, id: string) => `${tableName} ${id}`;

/**
 * Gets all versions that the data service has of these records. Without an answer, nothing may go out or be deleted. A layer that it has no
 * longer has none, but for a table without its bookmark, a refusal may mean anything.
 */
async function askFor(table: ReplicatedTable, ids: string[], damaged: Damaged): Promise<void> {
  const { there } = damaged;
  const open = ids.filter((id) => !there.has(nameOf(table, id)));
  for (let first = 0; first < open.length; first += PORTION) {
    const portion = open.slice(first, first + PORTION);
    const rows = await pullVersions(table, portion, damaged).catch((failure) => {
      if (table.lastRowId === undefined || !isRefusal(failure)) throw failure;
      return [];
    });
    for (const id of portion)
      there.set(
        nameOf(table, id),
        rows.filter(({ _QEL_ID }) => _QEL_ID === id),
      );
  }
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
    .catch(orAbsent([]));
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
  /** Some of these records were refused before, as far as that can be told: all that was entered in them belongs together. */
  isMixed: boolean;
  /** The last row that waits. */
  last: number | undefined;
  unreadable: number;
}

async function findUnsent(table: ReplicatedTable, damaged: Damaged, step: Step): Promise<Unsent> {
  const { database } = damaged;
  const { tableName } = table;
  const description = `SELECT metadata FROM ${BOOKMARKS} WHERE tableName = ?`;
  const [{ metadata } = {} as Row] = await database.read(description, [tableName]).catch(orAbsent([]));
  callSafely(() => {
    if (metadata) table.metadata = JSON.parse(metadata);
  });
  const { rows, unreadable } = await findWaiting(table, damaged);
  const listed = `SELECT rowNumber, recordId FROM ${REFUSED} WHERE tableName = ? AND words IS NOT NULL`;
  const list = await database.read(listed, [tableName]).catch(orAbsent(null));
  const isMixed = !list || list.some(({ recordId }) => rows.some((row) => row.recordId === recordId));
  const refused = (step !== 'copy' && list) || [];
  const records = new Map<string, number[]>();
  for (const { rowNumber, recordId } of [...refused, ...rows])
    records.set(recordId, [...(records.get(recordId) ?? []), rowNumber]);
  if (step !== 'copy') await askFor(table, [...records.keys()], damaged);
  const numbers = new Set<number>(refused.map(({ rowNumber }) => rowNumber));
  return { table, records, refused: numbers, isMixed, last: rows.at(-1)?.rowNumber, unreadable };
}

/** Hands out the edits of a table one by one, since photos are large. Tells whether all could be read. */
async function readOut(
  { table, records, refused, unreadable }: Unsent,
  { database, connection, there }: Damaged,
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
    const edit = unsentIn(versions, there.get(nameOf(table, id)) ?? [], described, connection);
    if (edit) await give(edit);
  }
  return { isAllThere, isClear };
}

/**
 * Reads what the data service doesn't have out of damaged tables, as far as that is possible, and gives it to the queue of edits. Tells
 * whether something may be lost.
 */
export async function saveUnsent(
  configured: readonly ReplicatedTable[],
  damaged: Damaged,
  step: Step,
): Promise<boolean> {
  needRoomInQueue();
  const isCopy = step === 'copy';
  const { database, connectionId } = damaged;
  const needSameFile = await readDamaged(database);
  const isListWhole = await database
    .read('SELECT count(*) FROM sqlite_master')
    .then(() => true, orNothing(false));
  const columns = 'tableName, lastRowId, resourceName';
  const bookmarks = (await isThere(database, BOOKMARKS))
    ? await readRows(database, BOOKMARKS, 1, MOST_TABLES, { columns })
    : { rows: [] };
  const tables = new Map<string, ReplicatedTable>();
  for (const table of configured) tables.set(table.tableName, { ...table, lastRowId: undefined });
  for (const { tableName, lastRowId, resourceName } of bookmarks.rows)
    tables.set(tableName, { resource: resourceName, ...tables.get(tableName), tableName, lastRowId });
  const moveBookmark = (tableName: string, to: number) =>
    database
      .read(`UPDATE ${BOOKMARKS} SET lastRowId = ? WHERE tableName = ?`, [to, tableName])
      .then(() => true, orAbsent(false));

  let isAllThere = true;
  // Nothing goes out before the data service has answered for all of them.
  const found: Unsent[] = [];
  for (const table of tables.values()) {
    const { tableName, lastRowId } = table;
    if (directionOf(table) === 'pull') continue;
    if (!(await isThere(database, tableName))) {
      isAllThere &&= isListWhole || isCopy;
      continue;
    }
    const isUnclear = lastRowId === undefined || damaged.unclear.has(tableName);
    if (isCopy && (isUnclear || !(await moveBookmark(tableName, lastRowId)))) continue;
    found.push(await findUnsent(table, damaged, step));
  }
  if (step === 'ask') return true;
  for (const unsent of found) {
    if (isCopy) {
      const trial = await readOut(unsent, damaged, async () => {});
      if (!trial.isAllThere || !trial.isClear || unsent.isMixed) {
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
