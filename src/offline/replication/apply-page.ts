import type { ServerRow } from '../../foundation/connection/types.ts';
import type { Database, Row, SqlValue, Transaction } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import type { LayerMetadata } from '../../resources/metadata.ts';
import { attributesOf } from '../../resources/metadata.ts';
import { columnTypesOf, mayBeEmptyText } from '../tables/columns.ts';
import { type Column, joinVersions, timeOf } from '../tables/joined-changes.ts';
import { NOT_REFUSED, raiseRows, writeBookmarks } from './device-tables.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';

/** Fields of a pulled row that are never stored from it: the device numbers and retires versions by itself. */
export const IGNORED_FIELDS = ['_SEQ_ID', '_RETIREDBY', '_RETIREDDATE'];

/** Names a record for its whole life. Key fields don't: several flats may share the number of their house. */
const RECORD_ID = '_QEL_ID';

export interface Page {
  rows: ServerRow[];
  /** The number of its last version. */
  recordTo: number;
  isFirstLoad: boolean;
  /** Ids of records of which nothing stays but what the page brings, and what waits to be sent. */
  renewed?: string[];
  /** All versions that the data service has of those records of the page that were changed on this device too. */
  there?: ServerRow[];
}

/** The records, by their ids, for which a page has brought what holds from now on. */
export interface AppliedChanges extends Record<'Insert' | 'Update' | 'Delete', string[]> {
  /** Those that now say what was changed here and what somebody else has changed. They wait to be sent. */
  joined: Row[];
}

/**
 * Stores a page of record versions and moves the table's bookmarks, all or nothing. Versions that the device has already are
 * left out. Of the current versions of a record the latest stays, wherever it was made, and the others are retired. Rows that
 * were written here and wait to be sent get new numbers, so that they stand above the bookmark again. Where others have changed
 * other fields of a record than this device, a further version says both.
 */
export async function applyPage(
  database: Database,
  table: ReplicatedTable,
  page: Page,
): Promise<AppliedChanges> {
  const changes: AppliedChanges = { Insert: [], Update: [], Delete: [], joined: [] };
  const { lastRowId = 0, nextSyncId = 1 } = table;
  const next: ReplicatedTable = { ...table, nextSyncId: Math.max(nextSyncId, page.recordTo + 1 || 0) };
  const name = quoted(table.tableName);

  await database.transaction((transaction) => {
    if (page.renewed) {
      transaction.executeMany(
        `DELETE FROM ${name} WHERE ${RECORD_ID} = ? AND _SEQ_ID <= ? AND ${NOT_REFUSED}`,
        page.renewed.map((id) => [id, lastRowId, table.tableName]),
      );
    }
    if (page.rows.length === 0) {
      writeBookmarks(transaction, next);
      return;
    }
    const highest = `SELECT max(_SEQ_ID) AS number FROM ${name}`;
    const store = () =>
      transaction.execute(highest, [], ({ rows: [{ number }] }) => {
        const before = number ?? 0;
        insertRows(transaction, table, page);
        retireReplaced(transaction, name, page, before);
        transaction.execute(highest, [], ({ rows: [{ number: last }] }) => {
          // Whatever stands above the former bookmark now was written here.
          const hasNews = (last ?? 0) > before;
          if (hasNews) next.lastRowId = Math.max(lastRowId, last);
          writeBookmarks(transaction, next);
          if (!hasNews) return;
          settleVersions(transaction, name, before, changes, () => {
            if (before <= lastRowId) return;
            raiseRows(transaction, table.tableName, '_SEQ_ID > ? AND _SEQ_ID <= ?', [lastRowId, before]);
          });
        });
      });
    if (page.isFirstLoad || page.renewed || directionOf(table) === 'pull') store();
    else joinChanges(transaction, table, page, changes, store);
  });
  table.lastRowId = next.lastRowId;
  table.nextSyncId = next.nextSyncId;
  return changes;
}

/** Has records that were changed here take in what the page brings of their other fields, before it is stored. */
function joinChanges(
  transaction: Transaction,
  { tableName, metadata, lastRowId = 0 }: ReplicatedTable,
  { rows, there = [] }: Page,
  changes: AppliedChanges,
  done: () => void,
): void {
  const name = quoted(tableName);
  const columns = enteredColumnsIn(rows[0], metadata);
  const unsent = `SELECT DISTINCT ${RECORD_ID} FROM ${name} WHERE _SEQ_ID > ? AND _STATUS = 'Active'`;
  transaction.execute(unsent, [lastRowId], ({ rows: waiting }) => {
    const ids = new Set([...waiting, ...there].map((row) => row[RECORD_ID]));
    const others = rows.filter((row) => ids.has(row[RECORD_ID]));
    const joinNext = (index: number) => {
      if (index === others.length) {
        done();
        return;
      }
      const other = others[index];
      const versions = `SELECT * FROM ${name} WHERE ${RECORD_ID} = ? AND ${NOT_REFUSED} ORDER BY _SEQ_ID`;
      transaction.execute(versions, [other[RECORD_ID], tableName], ({ rows: here }) => {
        const versionsThere = there.filter((row) => row[RECORD_ID] === other[RECORD_ID]);
        const exchanged = here.findLast(({ _SEQ_ID }) => _SEQ_ID <= lastRowId);
        const joined = joinVersions(here, other, versionsThere, exchanged, columns);
        if (joined) {
          replaceVersion(transaction, name, joined);
          changes.joined = [...changes.joined.filter((row) => row[RECORD_ID] !== joined[RECORD_ID]), joined];
        }
        joinNext(index + 1);
      });
    };
    joinNext(0);
  });
}

/** Puts a version in the place of the one that it was made of. That goes out too: what was entered is there to be read again. */
export function replaceVersion(
  transaction: Transaction,
  name: string,
  { _SEQ_ID: former, ...row }: Row,
): void {
  transaction.execute(
    `UPDATE ${name} SET _STATUS = 'Deleted', _RETIREDBY = ?, _RETIREDDATE = ? WHERE _SEQ_ID = ?`,
    [row._CREATEDBY, row._CREATEDDATE, former],
  );
  const places = Object.keys(row).map(() => '?');
  transaction.execute(
    `INSERT INTO ${name} (${Object.keys(row).map(quoted).join()}) VALUES (${places.join()})`,
    Object.values(row),
  );
}

function insertRows(
  transaction: Transaction,
  { tableName, metadata }: ReplicatedTable,
  { rows, isFirstLoad }: Page,
): void {
  const isDeleted = (row: ServerRow) => row._STATUS === 'Deleted';
  const stored = isFirstLoad ? rows.filter((row) => !isDeleted(row)) : rows;
  const columns = columnsIn(rows[0], metadata);
  const values = stored.map((row) => columns.map(({ name, write }) => write(row[name])));
  // Only the index of versions can refuse a row: any other failure takes the page back.
  if (values.length > 0) {
    transaction.executeMany(
      `INSERT OR IGNORE INTO ${quoted(tableName)} (${columns.map(({ name }) => quoted(name)).join()})
       VALUES (${columns.map(() => '?').join()})`,
      values,
    );
  }
  // A record may have been deleted since an earlier page brought it.
  const deleted = isFirstLoad ? rows.filter(isDeleted) : [];
  if (deleted.length > 0) {
    transaction.executeMany(
      `DELETE FROM ${quoted(tableName)} WHERE ${RECORD_ID} = ?`,
      deleted.map((row) => [row[RECORD_ID]]),
    );
  }
}

/** A version that this device has replaced at the data service without knowing it is over here too, whatever its time. */
function retireReplaced(transaction: Transaction, name: string, { rows }: Page, before: number): void {
  const replaced = rows.filter(({ _RETIREDBY }) => _RETIREDBY);
  if (replaced.length === 0) return;
  transaction.executeMany(
    `UPDATE ${name} SET _STATUS = 'Deleted', _RETIREDBY = ?, _RETIREDDATE = ?
     WHERE ${RECORD_ID} = ? AND _CREATEDDATE = ? AND _CREATEDBY = ? AND _SEQ_ID > ?`,
    replaced.map((row) => [
      row._RETIREDBY,
      row._RETIREDDATE,
      row[RECORD_ID],
      row._CREATEDDATE,
      row._CREATEDBY,
      before,
    ]),
  );
}

const asReceived = (value: unknown) => value as SqlValue;

const orNothing = (value: unknown) => (value === '' ? null : (value as SqlValue));

const asTruth = (value: unknown) => (value == null ? null : orNothing(String(value).toLowerCase()));

/** The columns that a row has values for. The data service may have got fields since the table was made. */
export function columnsIn(row: ServerRow, metadata: LayerMetadata | null | undefined): Column[] {
  const columns: Column[] = [];
  for (const { name, Datatype } of attributesOf(metadata ?? null)) {
    if (!Object.hasOwn(row, name) || IGNORED_FIELDS.includes(name)) continue;
    const type = Datatype?.type?.toLowerCase() ?? '';
    const isTruth = type === 'boolean' || type === 'bool';
    columns.push({
      name,
      type,
      write: isTruth ? asTruth : mayBeEmptyText(name, type) ? asReceived : orNothing,
    });
  }
  return columns;
}

/** The same without calculated fields, which are never sent. */
export function enteredColumnsIn(row: ServerRow, metadata: LayerMetadata | null | undefined): Column[] {
  const entered = columnTypesOf(metadata ?? null);
  return columnsIn(row, metadata).filter(({ name }) => name in entered);
}

/** Retires all but the latest version of each record that has got a new one, and notes what has changed by that. */
function settleVersions(
  transaction: Transaction,
  name: string,
  before: number,
  changes: AppliedChanges,
  done: () => void,
): void {
  const current = `SELECT ${RECORD_ID}, _SEQ_ID, _CREATEDDATE, _CREATEDBY, _STATUS FROM ${name}
    WHERE _RETIREDBY IS NULL AND ${RECORD_ID} IN (SELECT ${RECORD_ID} FROM ${name} WHERE _SEQ_ID > ?)`;
  transaction.execute(current, [before], ({ rows }) => {
    const records = new Map<string, Row[]>();
    for (const row of rows) {
      const versions = records.get(row[RECORD_ID]);
      if (versions) versions.push(row);
      else records.set(row[RECORD_ID], [row]);
    }
    const retired: SqlValue[][] = [];
    for (const [id, versions] of records) {
      const [latest, ...others] = versions.length > 1 ? versions.sort(byAge) : versions;
      for (const { _SEQ_ID } of others) retired.push([latest._CREATEDBY, latest._CREATEDDATE, _SEQ_ID]);
      if (latest._SEQ_ID <= before) continue;
      if (latest._STATUS === 'Deleted') {
        if (others.length > 0) changes.Delete.push(id);
        // Whoever shows records has let go one that was deleted.
      } else if (others.length > 0 && others[0]._STATUS !== 'Deleted') changes.Update.push(id);
      else if (latest._STATUS === 'Active') changes.Insert.push(id);
    }
    if (retired.length > 0) {
      transaction.executeMany(
        `UPDATE ${name} SET _STATUS = 'Deleted', _RETIREDBY = ?, _RETIREDDATE = ? WHERE _SEQ_ID = ?`,
        retired,
      );
    }
    done();
  });
}

/** The latest first; of two of the same time, the one that was stored last. */
const byAge = (one: Row, other: Row) => timeOf(other) - timeOf(one) || other._SEQ_ID - one._SEQ_ID;
