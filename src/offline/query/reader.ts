import { QelEvent } from '../../foundation/events/event.ts';
import { error as logError } from '../../foundation/util/log.ts';
import {
  type Database,
  openDatabase,
  type Row,
  type SqlValue,
  type Transaction,
} from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { type Columns, columnNamed, comparedColumn, type SqlPart } from '../filter/sql.ts';

/** The databases of the device by name. Each is opened once and stays open. */
export const WebSqlConnection = {
  getSqlConnection(params?: { dbName?: string } | null): Database | null {
    if (!params?.dbName) {
      logError(params ? 'Invalid Database Name' : 'Require the Database Name');
      return null;
    }
    return openDatabase(params.dbName);
  },
};

/** A box in degrees. */
export interface Extent {
  xMin: number;
  yMin: number;
  xMax: number;
  yMax: number;
}

/** What to read of one table. */
interface ReaderOptions {
  tableName: string;
  /** The columns that the table has: no other name gets into the statement. */
  columns: Columns;
  /** The names of those to read; all when there is none. */
  fields: readonly string[];
  /** All of them must hold. */
  conditions: readonly SqlPart[];
  /** Records whose box lies apart from this one are left out. */
  extent?: Extent | null;
  /** Names joined by ",". */
  orderBy?: string;
  /** Directions in the same order; what begins with "d" is descending. */
  sortDir?: string;
  maxRecords?: number | null;
}

/** The most rows of a statement whose caller names no number. */
const MOST_ROWS = 100_000;

function orderOf({ orderBy, sortDir, columns }: ReaderOptions): string {
  const directions = String(sortDir ?? '').split(',');
  const terms = String(orderBy ?? '')
    .split(',')
    .map((name, i) => ({ name, isDescending: /^\s*d/i.test(directions[i] ?? '') }))
    .filter(({ name }) => name.trim())
    .map(
      ({ name, isDescending }) => comparedColumn(columnNamed(name, columns)) + (isDescending ? ' DESC' : ''),
    );
  return terms.length > 0 ? ` ORDER BY ${terms.join(', ')}` : '';
}

function boxCondition({ xMin, yMin, xMax, yMax }: Extent): SqlPart {
  return {
    sql: '"_XMIN" <= ? AND "_XMAX" >= ? AND "_YMIN" <= ? AND "_YMAX" >= ?',
    values: [xMax, xMin, yMax, yMin],
  };
}

/** The statement that reads current rows. Fails when a name is no column of the table. */
function selectStatement(options: ReaderOptions): SqlPart {
  const { tableName, columns, fields, extent, maxRecords } = options;
  const names = fields.map((field) => quoted(columnNamed(field, columns).name));
  const conditions = [...options.conditions, ...(extent ? [boxCondition(extent)] : [])];
  // Nearly all rows are current. The "+" keeps the database from looking for them in the index of states.
  const where = [...conditions.map(({ sql }) => `(${sql})`), `+"_STATUS" = 'Active'`].join(' AND ');
  const limit = maxRecords && maxRecords > 0 ? maxRecords : MOST_ROWS;
  return {
    sql: `SELECT ${names.join(', ') || '*'} FROM ${quoted(tableName)} WHERE ${where}${orderOf(options)} LIMIT ${limit}`,
    values: conditions.flatMap(({ values }) => values as SqlValue[]),
  };
}

/** Runs one statement and tells each row of its result. */
export class WebSqlReader {
  readonly onData = new QelEvent<Row>();
  readonly onEnd = new QelEvent<void>();
  readonly onError = new QelEvent<Error>();
  numRecordsRead = 0;
  isClosed = false;
  private readonly statement: SqlPart;

  constructor(
    private readonly transaction: Pick<Transaction, 'execute'>,
    options: ReaderOptions,
  ) {
    this.statement = selectStatement(options);
  }

  read(): void {
    const { sql, values } = this.statement;
    const take = ({ rows }: { rows: Row[] }) => {
      for (const row of rows) {
        this.numRecordsRead++;
        this.onData._notify(row);
      }
      this.onEnd._notify();
    };
    this.transaction.execute(sql, values, take, (failure) => this.onError._notify(failure));
  }

  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    for (const event of [this.onData, this.onEnd, this.onError]) event.clear();
  }
}

/** Opens the way from a query to the rows of its table. */
export class WebSqlAdapter {
  private database: Database | null;

  constructor(private readonly options: ReaderOptions & { dbName: string }) {
    this.database = WebSqlConnection.getSqlConnection(options);
  }

  /** Gives a reader. Its one statement needs no transaction around it, and so travels together with others. */
  connect(callback: (reader: WebSqlReader) => void): void {
    const { database } = this;
    if (!database) throw new Error('There is no database to read from.');
    const execute: Transaction['execute'] = (sql, values, done, failed) => {
      database.read(sql, values).then((rows) => done?.({ rows, rowsAffected: 0 }), failed);
    };
    callback(new WebSqlReader({ execute }, this.options));
  }

  close(): void {
    this.database = null;
  }
}
