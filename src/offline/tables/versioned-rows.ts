import type { DraftMark } from '../../edits/drafts/draft-marks.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { isGiven } from '../../foundation/util/texts.ts';
import {
  type Database,
  openDatabase,
  type Row,
  type SqlValue,
  type StatementResult,
  type Transaction,
} from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { readDateText } from '../../records/answers/date-texts.ts';
import { ORIGIN_FIELDS } from '../../records/key-fields.ts';
import { keyFieldsOf, type LayerMetadata } from '../../resources/metadata.ts';
import { type ColumnTypes, columnTypesOf, LAST_TIME, storedValue } from './columns.ts';
import { writeMark } from './draft-marks.ts';
import { isEnd, isSameValue, MARKS, timeOf } from './joined-changes.ts';

/** A record's values by the names of its fields. */
export interface RecordValues {
  [field: string]: any;
}

/** Where a shape lies. It is calculated anew each time, and goes with the shape. */
const PLACE = /^(SIDX|_CFTID|_GEO_TYPE|_[XY](MIN|MAX|_COORD))$/;

const NO_LATER =
  'The record can not be changed: it is dated at the end of the year 9999, and only a later change would count.';

/** A change that makes no sense for the record as it is. Whatever else fails is the device's fault, such as a lack of room. */
export class RefusedChange extends Error {}

/** A change of a record that isn't there, or not any more. */
export class NoSuchRecord extends RefusedChange {}

type WriteCallback = (failure?: Error) => void;

/** The condition under which a row belongs to a record. */
interface Search {
  condition: string;
  values: SqlValue[];
}

/** A row's values for a new one, which gets a number of its own. */
function withoutNumber({ _SEQ_ID: _number, ...values }: Row): Row {
  return values;
}

function withoutNulls(record: RecordValues): RecordValues {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value != null));
}

/**
 * Writes changed records into one table of the device. No values are changed in place: each change retires the record's
 * row and adds a new one, whose number stands above all that the data service has, so that it is sent as a version of its own.
 * Each operation is a transaction, and calls back once: with nothing, or with the reason why nothing was written. The mark of the
 * draft that it stores is written with it.
 */
export class TeTransaction {
  readonly db: Database;
  metadata: LayerMetadata | null = null;
  columns: ColumnTypes | null = null;
  /** The text that both are made of. */
  private description: string | null = null;

  constructor(
    /** Stands in each row that is written here. */
    readonly versionId: string | null,
    readonly dbName: string,
    readonly tableName: string,
  ) {
    this.db = openDatabase(dbName);
  }

  /** Gives the schema types of the columns, or the reason why there are none. The layer may get other fields at any time. */
  getColumns(transaction: Transaction, callback: (columns: ColumnTypes | Error) => void): void {
    const sql = 'SELECT metadata FROM LastSyncIdTable WHERE tableName = ?';
    this.execute(transaction, sql, [this.tableName], ({ rows: [row] }) => {
      if (!row) {
        callback(new Error(`Table "${this.tableName}" does not exist!`));
        return;
      }
      if (!this.columns || this.description !== row.metadata) {
        this.description = row.metadata;
        this.metadata = JSON.parse(row.metadata ?? 'null');
        this.columns = columnTypesOf(this.metadata);
      }
      callback(this.columns);
    });
  }

  /** Adds a record. One that was deleted comes back. */
  Insert(record: RecordValues, callback: WriteCallback, mark?: DraftMark): void {
    record._QEL_ID = `${record._SESSIONID}_${record._RECSEQ}`;
    const search = byId(record._QEL_ID);
    this.write(callback, mark, (transaction) => {
      this.needColumns(transaction, (columns) => {
        this.findCurrent(transaction, [search], (current) => {
          if (current) throw new RefusedChange('Failed to insert because record already exists');
          this.stamp(transaction, record, record._QEL_ID, () => {
            this.takeInUnseen(transaction, this.valuesOf(record, columns), (values) => {
              this.insertRow(transaction, values);
              this.execute(
                transaction,
                `UPDATE ${quoted(this.tableName)} SET _RETIREDBY = ?, _RETIREDDATE = ?
                 WHERE _QEL_ID = ? AND _STATUS = 'Deleted' AND _RETIREDBY IS NULL`,
                [record._CREATEDBY, record._CREATEDDATE, record._QEL_ID],
              );
            });
          });
        });
      });
    });
  }

  /**
   * Somebody else may have changed a record before it was deleted here, and the device has heard of that only since. Where the record comes
   * back as this device had known it, it takes in their values.
   */
  private takeInUnseen(transaction: Transaction, values: Row, proceed: (values: Row) => void): void {
    const sql = `SELECT * FROM ${quoted(this.tableName)} WHERE _QEL_ID = ?`;
    this.execute(transaction, sql, [values._QEL_ID], ({ rows }) => {
      const end = rows.find(isEnd);
      const others = rows.filter((row) => row !== end);
      others.sort((one, other) => timeOf(one) - timeOf(other) || one._SEQ_ID - other._SEQ_ID);
      const last = others.at(-1);
      const isSame = (name: string) =>
        isSameValue(this.columns?.[name]?.toLowerCase() ?? '', values[name], end?.[name]);
      const isAsKnown = (name: string) => !MARKS.test(name) && isSame(PLACE.test(name) ? 'GEOMETRY' : name);
      const taken = end && last ? Object.keys(values).filter(isAsKnown) : [];
      proceed({ ...values, ...Object.fromEntries(taken.map((name) => [name, last?.[name]])) });
    });
  }

  /**
   * Changes the fields that have a value. An empty text takes the former one away; null only says that nobody asked for it.
   * `_STATUS` "Deleted" ends the record, and "Active" brings one back that was deleted here.
   */
  Update(record: RecordValues, callback: WriteCallback, mark?: DraftMark): void {
    if (record._STATUS === 'Deleted') {
      this.Delete(record, callback, mark);
      return;
    }
    const comesBack = record._STATUS === 'Active';
    this.write(callback, mark, (transaction) => {
      this.needColumns(transaction, (columns) => {
        this.findChangeable(transaction, this.searchesFor(record), comesBack, (current) => {
          if (!current) throw new NoSuchRecord('Failed to update because record does not exist');
          // A version without a change of its own would take the place of what somebody else changes meanwhile.
          const keys = (this.metadata && keyFieldsOf(this.metadata)) ?? [];
          const names = Object.keys(withoutNulls(record));
          if (names.every((name) => ORIGIN_FIELDS.includes(name) || keys.includes(name))) return;
          this.stamp(transaction, record, current._QEL_ID, () => {
            const kept = Object.entries(current).filter(([name]) => name in columns);
            const row = {
              ...withoutNumber(Object.fromEntries(kept)),
              ...this.valuesOf(withoutNulls(record), columns),
              ...identityOf(current),
              _RETIREDBY: null,
              _RETIREDDATE: null,
            };
            const store = (values: Row) => this.replaceRow(transaction, current, values);
            if (isEnd(current)) this.takeInUnseen(transaction, row, store);
            else store(row);
          });
        });
      });
    });
  }

  /** Marks a record as deleted. That is a version of its own too. */
  Delete(record: RecordValues, callback: WriteCallback, mark?: DraftMark): void {
    this.write(callback, mark, (transaction) => {
      this.findCurrent(transaction, this.searchesFor(record), (current) => {
        if (!current) {
          throw new NoSuchRecord('Failed to delete because record does not exist or is already deleted.');
        }
        const stamps: RecordValues = {};
        this.stamp(transaction, stamps, current._QEL_ID, () => {
          this.replaceRow(transaction, current, {
            ...withoutNumber(current),
            ...identityOf(current),
            ...stamps,
            _STATUS: 'Deleted',
          });
        });
      });
    });
  }

  /** Puts a text in the place of another that means the same, such as a photo in the place of its address. */
  replaceText(id: string, column: string, former: string, text: string): void {
    this.write(
      (failure) => failure && logError(failure),
      undefined,
      (transaction) => {
        const name = quoted(column);
        const sql = `UPDATE ${quoted(this.tableName)} SET ${name} = ? WHERE _QEL_ID = ? AND ${name} = ?`;
        this.execute(transaction, sql, [text, id, former]);
      },
    );
  }

  private write(
    callback: WriteCallback,
    mark: DraftMark | undefined,
    work: (transaction: Transaction) => void,
  ): void {
    const written = this.db.transaction((transaction) => {
      if (mark) writeMark(transaction, mark);
      work(transaction);
    });
    written.then(
      () => callSafely(callback),
      (failure) => callSafely(callback, failure),
    );
  }

  private execute(
    transaction: Transaction,
    sql: string,
    values: SqlValue[],
    done?: (result: StatementResult) => void,
  ): void {
    transaction.execute(sql, values, done, () => {
      const written = sql.startsWith('INSERT') ? `\nvals: ${values.join().slice(0, 2000)}` : '';
      logError(`Error executing sql:\nstmt: ${sql}${written}`);
    });
  }

  private needColumns(transaction: Transaction, proceed: (columns: ColumnTypes) => void): void {
    this.getColumns(transaction, (columns) => {
      if (columns instanceof Error) throw columns;
      proceed(columns);
    });
  }

  /** The ways to find a record's row, the quickest first. A record that was read with few fields has only its keys. */
  private searchesFor(record: RecordValues): Search[] {
    const { _SESSIONID: session, _RECSEQ: sequence, _QEL_ID: id } = record;
    const searches: Search[] = [];
    if (isGiven(session) && isGiven(sequence)) {
      searches.push(byId(`${session}_${sequence}`));
      const condition = '_SESSIONID = ? AND CAST(_RECSEQ AS TEXT) = ?';
      searches.push({ condition, values: [session, String(sequence)] });
    } else if (isGiven(id)) searches.push(byId(id));
    else {
      const keys = (this.metadata && keyFieldsOf(this.metadata)) ?? [];
      if (keys.length > 0 && keys.every((key) => isGiven(record[key]))) {
        const condition = keys.map((key) => `${quoted(key)} = ?`).join(' AND ');
        searches.push({ condition, values: keys.map((key) => record[key]) });
      }
    }
    return searches;
  }

  private findCurrent(
    transaction: Transaction,
    [search, ...others]: Search[],
    found: (row: Row | undefined) => void,
  ): void {
    if (!search) {
      found(undefined);
      return;
    }
    const sql = `SELECT * FROM ${quoted(this.tableName)} WHERE ${search.condition} AND _STATUS = 'Active' LIMIT 1`;
    this.execute(transaction, sql, search.values, ({ rows: [row] }) => {
      if (row) found(row);
      else this.findCurrent(transaction, others, found);
    });
  }

  /** The current version of the record or, where it may come back, the one with which it was deleted on this device. */
  private findChangeable(
    transaction: Transaction,
    searches: Search[],
    comesBack: boolean,
    found: (row: Row | undefined) => void,
  ): void {
    this.findCurrent(transaction, searches, (current) => {
      const [search] = searches;
      if (current || !comesBack || !search) {
        found(current);
        return;
      }
      const end = `${search.condition} AND _STATUS = 'Deleted' AND _RETIREDBY IS NULL AND _CREATEDBY = ?`;
      const sql = `SELECT * FROM ${quoted(this.tableName)} WHERE ${end} LIMIT 1`;
      this.execute(transaction, sql, [...search.values, this.versionId], ({ rows: [row] }) => found(row));
    });
  }

  /**
   * Marks the values as a new version of the record. It is later than all versions so far, also when the device's clock is
   * slow, or when the record was changed within the same second.
   */
  private stamp(transaction: Transaction, record: RecordValues, id: string, proceed: () => void): void {
    const sql = `SELECT _CREATEDDATE FROM ${quoted(this.tableName)} WHERE _QEL_ID = ?`;
    this.execute(transaction, sql, [id], ({ rows }) => {
      const times = rows.map((row) => readDateText(String(row._CREATEDDATE))?.getTime() ?? 0);
      const time = new Date(Math.max(Date.now(), ...times.map((each) => each + 1000)));
      if (time.getTime() > LAST_TIME) throw new RefusedChange(NO_LATER);
      record._QEL_ID = id;
      record._CREATEDBY = this.versionId;
      record._CREATEDDATE = `${time.toISOString().slice(0, 19)}Z`;
      record._RETIREDBY = null;
      record._RETIREDDATE = null;
      record._STATUS = 'Active';
      proceed();
    });
  }

  private valuesOf(record: RecordValues, columns: ColumnTypes): Row {
    const values: Row = {};
    const names = Object.keys(columns);
    for (const [field, value] of Object.entries(record)) {
      // As the data service, the table heeds no letter case.
      const name =
        field in columns ? field : names.find((column) => column.toUpperCase() === field.toUpperCase());
      if (!name || name.toUpperCase() === '_SEQ_ID') continue;
      values[name] = storedValue(this.metadata, name, columns[name], value);
    }
    return values;
  }

  private replaceRow(transaction: Transaction, current: Row, row: Row): void {
    this.execute(
      transaction,
      `UPDATE ${quoted(this.tableName)} SET _RETIREDBY = ?, _RETIREDDATE = ?, _STATUS = 'Deleted'
       WHERE (_SEQ_ID = ? OR _QEL_ID = ?) AND (_STATUS = 'Active' OR _RETIREDBY IS NULL)`,
      [row._CREATEDBY, row._CREATEDDATE, current._SEQ_ID, current._QEL_ID],
    );
    this.insertRow(transaction, row);
  }

  private insertRow(transaction: Transaction, row: Row): void {
    const names = Object.keys(row);
    const sql = `INSERT INTO ${quoted(this.tableName)} (${names.map(quoted).join()}) VALUES (${names.map(() => '?').join()})`;
    this.execute(transaction, sql, Object.values(row));
  }
}

function byId(id: string): Search {
  return { condition: '_QEL_ID = ?', values: [id] };
}

/** The marks that name a record for its whole life. */
function identityOf({ _QEL_ID, _SESSIONID, _RECSEQ }: Row): Row {
  return { _QEL_ID, _SESSIONID, _RECSEQ: _RECSEQ === null ? null : String(_RECSEQ) };
}
