import type { ServerRow } from '../../foundation/connection/types.ts';
import type { Database, Row, SqlValue, Transaction } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { readDateText } from '../../records/answers/date-texts.ts';
import type { LayerMetadata } from '../../resources/metadata.ts';
import { attributesOf } from '../../resources/metadata.ts';
import { mayBeEmptyText } from '../tables/columns.ts';
import { inTransaction, NOT_REFUSED, raiseRows, writeBookmarks } from './device-tables.ts';
import type { ReplicatedTable } from './replicated-table.ts';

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
}

/** The records, by their ids, for which a page has brought what holds from now on. */
export type AppliedChanges = Record<'Insert' | 'Update' | 'Delete', string[]>;

/**
 * Stores a page of record versions and moves the table's bookmarks, all or nothing. Versions that the device has already are
 * left out. Of the current versions of a record the latest stays, wherever it was made, and the others are retired. Rows that
 * were written here and wait to be sent get new numbers, so that they stand above the bookmark again.
 */
export async function applyPage(
  database: Database,
  table: ReplicatedTable,
  page: Page,
): Promise<AppliedChanges> {
  const changes: AppliedChanges = { Insert: [], Update: [], Delete: [] };
  const { lastRowId = 0, nextSyncId = 1 } = table;
  const next: ReplicatedTable = { ...table, nextSyncId: Math.max(nextSyncId, page.recordTo + 1 || 0) };
  const name = quoted(table.tableName);

  await inTransaction(database, (transaction) => {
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
    transaction.execute(highest, [], ({ rows: [{ number }] }) => {
      const before = number ?? 0;
      insertRows(transaction, table, page);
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
  });
  table.lastRowId = next.lastRowId;
  table.nextSyncId = next.nextSyncId;
  return changes;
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

export interface Column {
  name: string;
  write(value: unknown): SqlValue;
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
    columns.push({ name, write: isTruth ? asTruth : mayBeEmptyText(name, type) ? asReceived : orNothing });
  }
  return columns;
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

/** When a version was made, in milliseconds since 1970. */
export const timeOf = ({ _CREATEDDATE }: Row) => readDateText(String(_CREATEDDATE))?.getTime() ?? 0;

/** The latest first; of two of the same time, the one that was stored last. */
const byAge = (one: Row, other: Row) => timeOf(other) - timeOf(one) || other._SEQ_ID - one._SEQ_ID;
