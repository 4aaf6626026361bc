import type { UnacceptedEdit } from '../../edits/queue/waiting-edits.ts';
import type { ServerRow } from '../../foundation/connection/types.ts';
import type { Database, Row, Transaction } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { isEnd, joinVersions, timeAfter } from '../tables/joined-changes.ts';
import { columnsIn, replaceVersion } from './apply-page.ts';
import { NOT_REFUSED, REFUSED, raiseRows } from './device-tables.ts';
import type { ReplicatedTable } from './replicated-table.ts';

interface Entry {
  tableName: string;
  rowNumber: number;
  action: string;
  words: string;
  row: Row;
}

const idOf = ({ tableName, rowNumber }: Pick<Entry, 'tableName' | 'rowNumber'>) =>
  `${rowNumber} ${tableName}`;

/**
 * The rows that the data service has refused for good. They stay in their tables, behind the bookmark, until the user sends them
 * again or throws them away.
 */
export class RefusedRows {
  private entries: Entry[] = [];

  constructor(
    private readonly database: Database,
    private readonly tables: ReplicatedTable[],
  ) {}

  async load(): Promise<void> {
    const lists = this.tables.map(async ({ tableName }): Promise<Entry[]> => {
      const rows = await this.database.read(
        `SELECT kept.*, refused.action AS _refusedAction, refused.words AS _refusalWords
         FROM ${REFUSED} AS refused JOIN ${quoted(tableName)} AS kept ON kept._SEQ_ID = refused.rowNumber
         WHERE refused.tableName = ? AND refused.words IS NOT NULL ORDER BY refused.rowNumber`,
        [tableName],
      );
      return rows.map(({ _refusedAction: action, _refusalWords: words, ...row }) => {
        return { tableName, rowNumber: row._SEQ_ID, action, words, row };
      });
    });
    // A table that isn't there has none.
    this.entries = (await Promise.all(lists.map((list) => list.catch(() => [])))).flat();
  }

  /** Keeps a row that is in its table, within the transaction that moves the bookmark behind it. */
  add(transaction: Transaction, { tableName }: ReplicatedTable, row: Row, words: string): void {
    const earlier = `SELECT 1 FROM ${quoted(tableName)} WHERE _QEL_ID = ? AND _SEQ_ID < ?`;
    transaction.execute(
      `INSERT INTO ${REFUSED} (tableName, rowNumber, recordId, action, words)
       VALUES (?, ?, ?, CASE WHEN ? THEN 'Delete' WHEN EXISTS (${earlier}) THEN 'Update' ELSE 'Insert' END, ?)`,
      [tableName, row._SEQ_ID, row._QEL_ID, isEnd(row) ? 1 : 0, row._QEL_ID, row._SEQ_ID, words],
    );
  }

  /**
   * A later version that was made of a refused one says all that it said. `added` are refused ones of this transaction. Tells whether there
   * was one.
   */
  replace(
    transaction: Transaction,
    { tableName }: ReplicatedTable,
    later: readonly Row[],
    added: readonly Row[],
  ): boolean {
    const ids = new Set([...this.entries.map(({ row }) => row), ...added].map(({ _QEL_ID }) => _QEL_ID));
    const versions = later.filter(({ _QEL_ID }) => ids.has(_QEL_ID));
    if (versions.length === 0) return false;
    transaction.executeMany(
      `DELETE FROM ${REFUSED} WHERE tableName = ? AND words IS NOT NULL AND rowNumber IN
       (SELECT _SEQ_ID FROM ${quoted(tableName)} WHERE _QEL_ID = ? AND _RETIREDBY = ? AND _RETIREDDATE = ?)`,
      versions.map(({ _QEL_ID, _CREATEDBY, _CREATEDDATE }) => [tableName, _QEL_ID, _CREATEDBY, _CREATEDDATE]),
    );
    return true;
  }

  list(): UnacceptedEdit[] {
    return this.entries.map((entry) => {
      const values = Object.entries(entry.row).filter(([, value]) => value !== null && value !== '');
      const table = this.tables.find(({ tableName }) => tableName === entry.tableName);
      return {
        id: idOf(entry),
        savedAt: Date.parse(entry.row._CREATEDDATE) || 0,
        words: entry.words,
        rows: [
          {
            action: entry.action,
            resource: table?.resource ?? entry.tableName,
            values: Object.fromEntries(values.map(([name, value]) => [name, String(value)])),
          },
        ],
      };
    });
  }

  /** Puts the row among those that are to be sent. */
  async retry(id: string): Promise<void> {
    const entry = this.entries.find((each) => idOf(each) === id);
    if (!entry) return;
    const { tableName, rowNumber } = entry;
    await this.database.transaction((transaction) => {
      raiseRows(transaction, tableName, '_SEQ_ID = ?', [rowNumber]);
      this.joinCurrent(transaction, entry);
      transaction.execute(`DELETE FROM ${REFUSED} WHERE tableName = ? AND rowNumber = ?`, [
        tableName,
        rowNumber,
      ]);
    });
    await this.load();
  }

  /** Somebody else's version may hold since: it takes in what was refused. Where he has deleted the record, it comes back. */
  private joinCurrent(transaction: Transaction, { tableName, action, row }: Entry): void {
    const metadata = this.tables.find((table) => table.tableName === tableName)?.metadata;
    const name = quoted(tableName);
    const sql = `SELECT * FROM ${name} WHERE _QEL_ID = ? AND (_RETIREDBY IS NULL OR _SEQ_ID < ?) AND ${NOT_REFUSED} ORDER BY _SEQ_ID`;
    transaction.execute(sql, [row._QEL_ID, row._SEQ_ID, tableName], ({ rows }) => {
      const current = rows.find(({ _RETIREDBY }) => !_RETIREDBY);
      const former = rows.findLast(({ _SEQ_ID }) => _SEQ_ID < row._SEQ_ID);
      if (!current || !former || current._CREATEDBY === row._CREATEDBY) return;
      if (action === 'Delete') {
        const _CREATEDDATE = isEnd(current) ? null : timeAfter(row, current);
        const end = { ...current, _STATUS: 'Deleted', _CREATEDBY: row._CREATEDBY, _CREATEDDATE };
        if (_CREATEDDATE) replaceVersion(transaction, name, end);
        return;
      }
      const own = { ...row, _STATUS: 'Active', _RETIREDBY: null, _RETIREDDATE: null };
      const other = { ...current, _STATUS: 'Active' } as ServerRow;
      const joined = joinVersions([former, own], other, [], former, columnsIn(other, metadata));
      if (joined) replaceVersion(transaction, name, { ...joined, _SEQ_ID: current._SEQ_ID });
    });
  }

  /** The row stays until the data service has told what its record is like. */
  async discard(id: string): Promise<void> {
    const entry = this.entries.find((each) => idOf(each) === id);
    if (!entry) return;
    await this.database.transaction((transaction) =>
      transaction.execute(`UPDATE ${REFUSED} SET words = NULL WHERE tableName = ? AND rowNumber = ?`, [
        entry.tableName,
        entry.rowNumber,
      ]),
    );
    await this.load();
  }

  /** The ids of records whose last edit was thrown away. */
  async discarded({ tableName }: ReplicatedTable): Promise<string[]> {
    const rows = await this.database.read(
      `SELECT DISTINCT recordId FROM ${REFUSED} WHERE tableName = ? AND words IS NULL`,
      [tableName],
    );
    return rows.map(({ recordId }) => recordId);
  }

  /** The records are as the data service has them again. */
  async forget({ tableName }: ReplicatedTable, recordIds: string[]): Promise<void> {
    await this.database.transaction((transaction) =>
      transaction.executeMany(
        `DELETE FROM ${REFUSED} WHERE tableName = ? AND recordId = ? AND words IS NULL`,
        recordIds.map((id) => [tableName, id]),
      ),
    );
    await this.load();
  }
}
