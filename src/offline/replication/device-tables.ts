import { orLater } from '../../platform/database/damage.ts';
import type { Database, Row, SqlValue, Transaction } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { attributesOf, type LayerMetadata } from '../../resources/metadata.ts';
import { type Column, columnsOf as comparableColumns, comparedColumn } from '../filter/sql.ts';
import { declaredTypeOf } from '../tables/columns.ts';
import { directionOf, type ReplicatedTable, type TableMetadata } from './replicated-table.ts';

/** One row per table: how far its rows have been exchanged with the data service. */
export const BOOKMARKS = 'LastSyncIdTable';

/**
 * Rows that the data service has refused for good, by their numbers, with its words. One without words was thrown away: its
 * record is to be fetched anew.
 */
export const REFUSED = 'RefusedRows';

/** Tables of which no row has an empty text any more where a field has no value. */
const CLEARED = 'ClearedTables';

/** So many rows are changed while others wait for the database. */
const ROWS_AT_ONCE = 200;

export interface Bookmarks {
  tableName: string;
  lastRowId: number;
  nextSyncId: number;
  resourceName: string;
  /** As JSON. */
  metadata: string | null;
  /** The first load has ended. Until then, the table holds a part of the resource and answers nothing. */
  isLoaded: 0 | 1;
}

/** Numbers the rows in the order in which they were stored. */
const ROW_NUMBER = '_SEQ_ID';

/** A condition that spares refused rows. It takes the table's name as a value. */
export const NOT_REFUSED = `${ROW_NUMBER} NOT IN (SELECT rowNumber FROM ${REFUSED} WHERE tableName = ? AND words IS NOT NULL)`;

/**
 * The bookmark behind the rows that the data service has. It takes the table's name as a value. While a page is being stored, the
 * table in memory doesn't know of it yet: its rows would count as written here.
 */
export const LAST_EXCHANGED = `(SELECT lastRowId FROM ${BOOKMARKS} WHERE tableName = ?)`;

type Exchanged = Pick<ReplicatedTable, 'lastRowId' | 'arrived'>;

/** A condition for rows behind it, also where the device had no room to move it. It takes the table's name as a value. */
const isBehindBookmark = ({ lastRowId = 0 }: Exchanged, row: string) =>
  `${row}.${ROW_NUMBER} > max(${lastRowId}, ${LAST_EXCHANGED})`;

/** The same for those that the data service has yet to get. */
export const isUnsent = (table: Exchanged, row: string) =>
  `${isBehindBookmark(table, row)} AND ${row}.${ROW_NUMBER} NOT IN (${table.arrived ?? ''})`;

/** The names of the table's columns, without that of the row number, and how each is declared. */
export function columnsOf(metadata: LayerMetadata | null | undefined): { name: string; type: string }[] {
  return attributesOf(metadata ?? null)
    .filter(({ name }) => name.toUpperCase() !== ROW_NUMBER)
    .map(({ name, Datatype }) => ({ name, type: declaredTypeOf(Datatype?.type) }));
}

const inCapitals = (name: string) => name.toUpperCase();

/** The schema types of the layer's fields by their names in capitals. */
const typesOf = (metadata: LayerMetadata | null | undefined) =>
  new Map(
    attributesOf(metadata ?? null).map(({ name, Datatype }) => [
      inCapitals(name),
      String(Datatype?.type).toLowerCase(),
    ]),
  );

/**
 * What the table is to know of its layer. Of new, changed and returned fields nobody knows here what the data service has in them: they
 * are noted as open.
 */
function withOpenFields(given: LayerMetadata, table: ReplicatedTable): TableMetadata {
  const { metadata: former } = table;
  const types = typesOf(former);
  const changed = [...typesOf(given)].filter(([name, type]) => types.get(name) !== type);
  const open = new Set([...changed.map(([name]) => name), ...(former?.openFields ?? []).map(inCapitals)]);
  const openFields = columnsOf(given).flatMap(({ name }) => (open.has(inCapitals(name)) ? name : []));
  const openFrom = changed.length === 0 ? former?.openFrom : undefined;
  const isOpen = openFields.length > 0 && directionOf(table) !== 'push';
  return { ...given, ...(isOpen && { openFields, openFrom }), part: former?.part };
}

/** Gives a field its column, with what `old` held. That stays under a spare name where its type is another one. */
function fitColumn(
  transaction: Transaction,
  table: string,
  { name, type }: { name: string; type: string },
  old: Row | undefined,
  spareName: string,
): void {
  const [column, spare] = [quoted(name), quoted(spareName)];
  const add = () => transaction.execute(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
  const rename = (to: string) =>
    transaction.execute(`ALTER TABLE ${table} RENAME COLUMN ${quoted(old!.name)} TO ${to}`);
  if (!old) add();
  // The index of versions needs those of the system as they are.
  else if (name.startsWith('_')) return;
  else if (old.type !== type) {
    rename(spare);
    add();
    const text = `CASE typeof(${spare}) WHEN 'real' THEN printf('%.15g', ${spare}) ELSE CAST(${spare} AS TEXT) END`;
    transaction.execute(`UPDATE ${table} SET ${column} = ${text}, ${spare} = NULL`);
  } else if (old.name !== name) rename(column);
}

/** The table's bookmarks, which a page's rows need to be written with. */
export function writeBookmarks(transaction: Transaction, table: ReplicatedTable): void {
  transaction.execute(`UPDATE ${BOOKMARKS} SET lastRowId = ?, nextSyncId = ? WHERE tableName = ?`, [
    table.lastRowId,
    table.nextSyncId,
    table.tableName,
  ]);
}

export function writeDescription(
  transaction: Transaction,
  { tableName }: ReplicatedTable,
  metadata: LayerMetadata,
): void {
  transaction.execute(`UPDATE ${BOOKMARKS} SET metadata = ? WHERE tableName = ?`, [
    JSON.stringify(metadata),
    tableName,
  ]);
}

/**
 * Gives rows new numbers above all others, in their order. They are written anew, since the counter of row numbers doesn't
 * follow a change of the numbers themselves, and would give them out a second time.
 */
export function raiseRows(
  transaction: Transaction,
  tableName: string,
  condition: string,
  values: SqlValue[],
): void {
  const name = quoted(tableName);
  const sql = `SELECT * FROM ${name} WHERE ${condition} ORDER BY ${ROW_NUMBER}`;
  transaction.execute(sql, values, ({ rows }) => {
    if (rows.length === 0) return;
    const columns = Object.keys(rows[0]).filter((column) => column !== ROW_NUMBER);
    transaction.executeMany(
      `DELETE FROM ${name} WHERE ${ROW_NUMBER} = ?`,
      rows.map((row) => [row[ROW_NUMBER]]),
    );
    transaction.executeMany(
      `INSERT INTO ${name} (${columns.map(quoted).join()}) VALUES (${columns.map(() => '?').join()})`,
      rows.map((row) => columns.map((column) => row[column])),
    );
  });
}

/** The replicated tables in the application database, and their bookmarks. */
export class DeviceTables {
  /** Their first load may still be under way. */
  private readonly dropped = new Set<string>();
  private hasEnded = false;
  readonly database: Database;

  constructor(database: Database) {
    this.database = {
      read: (sql, values) => database.read(sql, values),
      overwriteDeleted: () => database.overwriteDeleted(),
      transaction: (work) =>
        database.transaction((transaction) => {
          if (this.hasEnded) throw new Error('These tables are exchanged by somebody else now.');
          work(transaction);
        }),
    };
  }

  /**
   * Nothing is written through this object any more. Whoever has read the bookmarks would take rows that come after that for
   * ones that were written here.
   */
  end(): void {
    this.hasEnded = true;
  }

  /** The bookmarks of all tables that the device has, also of those whose first load was broken off. */
  async open(): Promise<Map<string, Bookmarks>> {
    await this.database.transaction((transaction) => {
      transaction.execute(
        `CREATE TABLE IF NOT EXISTS ${BOOKMARKS}
           (tableName UNIQUE, lastRowId INTEGER, nextSyncId INTEGER, resourceName, metadata, isLoaded INTEGER)`,
      );
      transaction.execute(
        `CREATE TABLE IF NOT EXISTS ${REFUSED} (tableName, rowNumber INTEGER, recordId, action, words)`,
      );
      transaction.execute(`CREATE TABLE IF NOT EXISTS ${CLEARED} (tableName)`);
    });
    const rows = (await this.database.read(`SELECT * FROM ${BOOKMARKS}`)) as Bookmarks[];
    return new Map(rows.map((row) => [row.tableName, row]));
  }

  /** Makes the table with the index by which a version of a record is stored once, and its bookmarks. */
  async create(table: ReplicatedTable): Promise<void> {
    const { tableName, metadata } = table;
    if (this.dropped.has(tableName)) throw new Error(`${tableName} was taken off the device.`);
    const columns = columnsOf(metadata);
    const declarations = columns.map(({ name, type }) => `${quoted(name)} ${type}`.trim());
    await this.database.transaction((transaction) => {
      const number = `${ROW_NUMBER} INTEGER PRIMARY KEY AUTOINCREMENT`;
      transaction.execute(
        `CREATE TABLE IF NOT EXISTS ${quoted(tableName)} (${[...declarations, number].join()})`,
      );
      const version = ['_QEL_ID', '_CREATEDDATE', '_CREATEDBY'];
      const parts = version.map((name): Column => ({ name, holds: 'text' }));
      createIndex(transaction, tableName, parts, 'UNIQUE');
      transaction.execute(`DELETE FROM ${BOOKMARKS} WHERE tableName = ?`, [tableName]);
      transaction.execute(
        `INSERT INTO ${BOOKMARKS} (tableName, lastRowId, nextSyncId, resourceName, metadata, isLoaded)
         VALUES (?, ?, ?, ?, ?, 0)`,
        [
          tableName,
          table.lastRowId,
          table.nextSyncId,
          table.resource.toLowerCase(),
          metadata ? JSON.stringify(metadata) : null,
        ],
      );
    });
    table.columns = declarations;
    table.tableCreated = true;
  }

  /** Has the next pull ask for all records that the table is to hold now, where its configuration names another part of the layer. */
  async followQuery(table: ReplicatedTable): Promise<void> {
    const { query: part = '', metadata } = table;
    if (!metadata || part === (metadata.part ?? '')) return;
    const next = { ...table, nextSyncId: 1 };
    await this.database.transaction((transaction) => {
      writeBookmarks(transaction, next);
      writeDescription(transaction, table, { ...metadata, part });
    });
    table.nextSyncId = next.nextSyncId;
    table.metadata = { ...metadata, part };
  }

  /** Keeps what is known of the table's layer. */
  async describe(table: ReplicatedTable, metadata: LayerMetadata): Promise<void> {
    await this.database.transaction((transaction) => writeDescription(transaction, table, metadata));
    table.metadata = metadata;
  }

  /** Gives the table the columns of a layer whose fields have changed. Those that the layer has no longer keep what waits to be sent. */
  async reshape(table: ReplicatedTable, given: LayerMetadata): Promise<void> {
    const { tableName } = table;
    const metadata = withOpenFields(given, table);
    if (JSON.stringify(metadata) === JSON.stringify(table.metadata)) return;
    const present = await this.database.read('SELECT name, type FROM pragma_table_info(?)', [tableName]);
    const columns = new Map(present.map((column) => [inCapitals(column.name), column]));
    await this.database.transaction((transaction) => {
      for (const field of columnsOf(given)) {
        const spareName = `${field.name} ${present.length}`;
        fitColumn(transaction, quoted(tableName), field, columns.get(inCapitals(field.name)), spareName);
      }
      writeDescription(transaction, table, metadata);
    });
    table.metadata = metadata;
    await this.createIndexes(table);
  }

  /** Makes the indexes that the first load does without, where they are missing. */
  async createIndexes({ tableName, metadata }: ReplicatedTable): Promise<void> {
    const columns = comparableColumns(attributesOf(metadata ?? null));
    // The index of versions begins with the record's id. The directory of buckets counts current records by their tiles,
    // and a tap looks for boxes: both without reading the rows themselves.
    const wishes = indexedFieldsOf(metadata).filter((fields) => fields.length < 3);
    const wanted = [['_STATUS'], ['_CFTID', '_STATUS'], ['_XMIN', '_XMAX', '_YMIN', '_YMAX'], ...wishes];
    const indexes = wanted
      .map((fields) => fields.map((field) => columns.get(field.toUpperCase())))
      .filter((fields): fields is Column[] => fields.every(Boolean));
    const known = await this.database.read(
      "SELECT name, sql FROM sqlite_master WHERE type = 'index' AND tbl_name = ?",
      [tableName],
    );
    const isThere = (fields: Column[]) =>
      known.some(
        ({ name, sql }) => name === nameOfIndex(tableName, fields) && sql.endsWith(`(${partsOf(fields)})`),
      );
    const missing = indexes.filter((fields) => !isThere(fields));
    if (missing.length === 0) return;
    await this.database.transaction((transaction) => {
      for (const fields of missing) {
        // One that was made when letter case still counted finds nothing now.
        transaction.execute(`DROP INDEX IF EXISTS ${quoted(nameOfIndex(tableName, fields))}`);
        createIndex(transaction, tableName, fields);
      }
      // With the numbers of their values, the database chooses the index that leaves the fewest rows.
      transaction.execute(`ANALYZE ${quoted(tableName)}`);
    });
  }

  /** Says whether the table is whole, and answers for its resource. */
  async noteLoaded({ tableName }: ReplicatedTable, isLoaded: boolean): Promise<void> {
    await this.database.transaction((transaction) =>
      transaction.execute(`UPDATE ${BOOKMARKS} SET isLoaded = ? WHERE tableName = ?`, [
        isLoaded ? 1 : 0,
        tableName,
      ]),
    );
  }

  /** Whether a version that was made here has taken the place of another one since the table was last cleared. */
  async hasReplaced({ tableName }: ReplicatedTable, device: string): Promise<boolean> {
    const sql = `SELECT 1 FROM ${quoted(tableName)} WHERE _STATUS = 'Deleted' AND _RETIREDBY LIKE ? LIMIT 1`;
    return (await this.database.read(sql, [`${device}%`])).length > 0;
  }

  /**
   * Takes away versions that are over, and that the data service has. Where a later one waits to be sent, or was refused and may be
   * sent again, they tell that it has the record.
   */
  async clearRetired({ tableName, lastRowId }: ReplicatedTable): Promise<void> {
    const name = quoted(tableName);
    await this.database.transaction((transaction) =>
      transaction.execute(
        `DELETE FROM ${name} WHERE _STATUS = 'Deleted' AND ${ROW_NUMBER} <= ? AND ${NOT_REFUSED}
         AND _QEL_ID NOT IN (SELECT _QEL_ID FROM ${name} WHERE ${ROW_NUMBER} > ?)
         AND _QEL_ID NOT IN (SELECT recordId FROM ${REFUSED} WHERE tableName = ?)`,
        [lastRowId, tableName, lastRowId, tableName],
      ),
    );
  }

  /**
   * Earlier versions of the app kept an empty text for each field without a value. Takes them out of the table's rows, a few at a
   * time, since the user works meanwhile. A table is gone through once; what breaks off begins anew with the next start.
   */
  async clearEmptyTexts({ tableName, metadata }: ReplicatedTable): Promise<void> {
    const [known] = await this.database.read(`SELECT 1 FROM ${CLEARED} WHERE tableName = ?`, [tableName]);
    const columns = columnsOf(metadata).flatMap((column) =>
      column.name.startsWith('_') ? [] : quoted(column.name),
    );
    if (known || columns.length === 0) return;
    const name = quoted(tableName);
    const values = columns.map((column) => `${column} = nullif(${column}, '')`);
    // What the user changes meanwhile is written anew behind all others, with what it held.
    const next = `SELECT ${ROW_NUMBER} AS number FROM ${name} WHERE ${ROW_NUMBER} > ? ORDER BY ${ROW_NUMBER} LIMIT ${ROWS_AT_ONCE}`;
    const findLast = async (done: number): Promise<number | null> =>
      (await this.database.read(`SELECT max(number) AS last FROM (${next})`, [done]))[0].last;
    let done = 0;
    for (let last = await findLast(0); last !== null; last = await findLast(done)) {
      const range = [done, last];
      await this.database.transaction((transaction) =>
        transaction.execute(
          `UPDATE ${name} SET ${values.join()}
           WHERE ${ROW_NUMBER} > ? AND ${ROW_NUMBER} <= ? AND '' IN (${columns.join()})`,
          range,
        ),
      );
      done = last;
    }
    await this.database.transaction((transaction) =>
      transaction.execute(`INSERT INTO ${CLEARED} (tableName) VALUES (?)`, [tableName]),
    );
  }

  /** Writes down what the table's last push had no room for. Until then, the next start sends those rows again. */
  async noteExchanged(table: ReplicatedTable): Promise<void> {
    const [{ noted }] = await this.database.read(`SELECT ${LAST_EXCHANGED} AS noted`, [table.tableName]);
    if (noted === null || noted >= (table.lastRowId ?? 0)) return;
    await this.database
      .transaction((transaction) => writeBookmarks(transaction, table))
      .catch(orLater(undefined));
  }

  async countRows({ tableName }: ReplicatedTable): Promise<number> {
    const [row] = await this.database.read(`SELECT count(*) AS total FROM ${quoted(tableName)}`);
    return row.total;
  }

  /** How many rows wait to be sent, and the number of the last one. */
  async countOutbox(table: ReplicatedTable): Promise<{ total: number; records: number; last: number }> {
    const { tableName } = table;
    const unsent = `CASE WHEN ${isUnsent(table, 'waiting')} THEN _QEL_ID END`;
    const [{ total, records, last }] = await this.database.read(
      `SELECT count(${unsent}) AS total, count(DISTINCT ${unsent}) AS records, max(${ROW_NUMBER}) AS last
       FROM ${quoted(tableName)} AS waiting WHERE ${isBehindBookmark(table, 'waiting')}`,
      [tableName, tableName, tableName],
    );
    return { total, records, last: last ?? 0 };
  }

  /** The newest records that wait to be sent, with the beginnings of their values; `isNew` where the service has none yet. */
  listWaiting(table: ReplicatedTable): Promise<Row[]> {
    const { tableName, metadata } = table;
    const name = quoted(tableName);
    const columns = columnsOf(metadata).map((column) => {
      const field = quoted(column.name);
      return `CASE typeof(${field}) WHEN 'text' THEN substr(${field}, 1, 200) ELSE ${field} END AS ${field}`;
    });
    return this.database.read(
      `SELECT ${columns.join()}, NOT EXISTS (SELECT 1 FROM ${name} AS former
         WHERE former._QEL_ID = waiting._QEL_ID AND NOT (${isUnsent(table, 'former')})) AS isNew
       FROM ${name} AS waiting WHERE ${isUnsent(table, 'waiting')} AND _RETIREDBY IS NULL
       ORDER BY ${ROW_NUMBER} DESC LIMIT 50`,
      [tableName, tableName],
    );
  }

  /**
   * The next rows to send, in their order, up to the one with that number: as many as the limits allow, and at least one. Before
   * those with `isKnown`, the data service gets or has another version of their record.
   */
  async readOutbox(
    { tableName, lastRowId, metadata }: ReplicatedTable,
    last: number,
    maxRows: number,
    maxCharacters: number,
  ): Promise<Row[]> {
    const name = quoted(tableName);
    const waiting = `FROM ${name} AS waiting WHERE ${ROW_NUMBER} > ? AND ${ROW_NUMBER} <= ? ORDER BY ${ROW_NUMBER} LIMIT ?`;
    const length = columnsOf(metadata).map((column) => `coalesce(length(${quoted(column.name)}), 0)`);
    const sizes = await this.database.read(`SELECT ${length.join(' + ') || 0} AS size ${waiting}`, [
      lastRowId,
      last,
      maxRows,
    ]);
    let characters = 0;
    const tooMany = sizes.findIndex(({ size }) => {
      characters += size;
      return characters > maxCharacters;
    });
    const count = tooMany < 0 ? sizes.length : Math.max(tooMany, 1);
    if (count === 0) return [];
    const earlier = `SELECT 1 FROM ${name} AS earlier
      WHERE earlier._QEL_ID = waiting._QEL_ID AND earlier.${ROW_NUMBER} < waiting.${ROW_NUMBER}`;
    return this.database.read(`SELECT *, EXISTS (${earlier}) AS isKnown ${waiting}`, [
      lastRowId,
      last,
      count,
    ]);
  }

  /** Takes tables off the device for good: a load that is under way doesn't bring them back. */
  async drop(tables: ReplicatedTable[]): Promise<void> {
    for (const { tableName } of tables) this.dropped.add(tableName);
    await this.remove(tables);
  }

  async remove(tables: ReplicatedTable[]): Promise<void> {
    await this.database.transaction((transaction) => {
      for (const { tableName } of tables) {
        for (const list of [BOOKMARKS, REFUSED, CLEARED])
          transaction.execute(`DELETE FROM ${list} WHERE tableName = ?`, [tableName]);
        transaction.execute(`DROP TABLE IF EXISTS ${quoted(tableName)}`);
      }
    });
  }
}

const nameOfIndex = (tableName: string, fields: Column[]) =>
  `IDX_${tableName}_${fields.map((field) => field.name).join('_')}`;

const partsOf = (fields: Column[]) => fields.map(comparedColumn).join();

function createIndex(transaction: Transaction, tableName: string, fields: Column[], kind = ''): void {
  const name = nameOfIndex(tableName, fields);
  transaction.execute(
    `CREATE ${kind} INDEX IF NOT EXISTS ${quoted(name)} ON ${quoted(tableName)} (${partsOf(fields)})`,
  );
}

/** The resource's own wishes: fields, and pairs of them joined by ";". */
function indexedFieldsOf(metadata: LayerMetadata | null | undefined): string[][] {
  const wishes = metadata?.Schema?.ElementType?.IndexedFields ?? metadata?.IndexedFields;
  const entries = String(wishes ?? '').split(',');
  return entries.filter((entry) => entry.trim()).map((entry) => entry.split(';').map((name) => name.trim()));
}
