import type { Sqlite3Static, Database as SqliteDatabase } from '@sqlite.org/sqlite-wasm';
import type { County } from './county/county.ts';
import { type Field, type Resource, type SeedRow, STANDARD_FIELDS } from './county/resource.ts';
import { SEEDED_RESOURCES } from './county/tables.ts';
import { Failure } from './failure.ts';
import { RowWriter, readRows } from './fast-rows.ts';
import { type Condition, quoted, readFilter } from './filter-text.ts';
import {
  type Box,
  boxesMeet,
  geometryCode,
  innerPoint,
  quadkeyOfBox,
  readWkt,
  type Shape,
  writeWkt,
} from './shapes.ts';

export type Value = string | number | null;
export type Row = Record<string, Value>;

/** Folders may be separated by "." or "/", in any letter case: one form for looking things up. */
export const normalName = (name: string) => name.trim().toLowerCase().replaceAll('/', '.');

/** One table: every change of a record adds a row and retires the one before. */
export interface Table {
  resource: Resource;
  /** Name in the database. */
  sqlName: string;
  /** Column names by their upper-case form. */
  columns: ReadonlyMap<string, string>;
  isSeeded: boolean;
}

const SQL_TYPES: Record<string, string> = {
  int: 'INTEGER',
  double: 'REAL',
  string: 'TEXT COLLATE NOCASE',
};

const DEFAULTS: Record<string, string> = {
  _SESSIONID: '0',
  _CREATEDBY: '1',
  _CREATEDDATE: '2025-01-06T08:00:00Z',
  _STATUS: 'Active',
};

const MOMENT = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d:\d\d)|$)/;

/** Rows of records as they stand now; those of an unpublished edit version are held back. */
const CURRENT = `_RETIREDBY IS NULL AND _STATUS = 'Active' AND _HELD_BY IS NULL`;

let starting: Promise<Sqlite3Static> | null = null;

function startSqlite(): Promise<Sqlite3Static> {
  starting ??= import('@sqlite.org/sqlite-wasm').then((module) => module.default());
  return starting;
}

function openDatabase({ capi, wasm, oo1 }: Sqlite3Static, content?: Uint8Array | null): SqliteDatabase {
  const db = new oo1.DB(':memory:');
  if (!content) return db;
  const code = capi.sqlite3_deserialize(
    db.pointer!,
    'main',
    wasm.allocFromTypedArray(content),
    content.length,
    content.length,
    capi.SQLITE_DESERIALIZE_FREEONCLOSE | capi.SQLITE_DESERIALIZE_RESIZEABLE,
  );
  db.checkRc(code);
  return db;
}

/**
 * The tables of the data service, in memory. A query can only read: the database itself refuses everything else
 * while one runs.
 */
export class Database {
  private readonly tables = new Map<string, Table>();
  /** Shapes by table and row: rows never change, and reading their texts takes longer than drawing them. */
  private readonly shapes = new Map<string, Map<number, Shape | null>>();
  private isReading = false;
  /** Tables in the order in which they were filled. */
  private readonly filled: Table[] = [];

  private constructor(
    private readonly sqlite: Sqlite3Static,
    private readonly db: SqliteDatabase,
    private readonly county: County,
  ) {
    const { capi } = sqlite;
    const allowed = new Set<number>([capi.SQLITE_SELECT, capi.SQLITE_READ, capi.SQLITE_FUNCTION]);
    capi.sqlite3_set_authorizer(
      db,
      (_context: unknown, action: number) =>
        !this.isReading || allowed.has(action) ? capi.SQLITE_OK : capi.SQLITE_DENY,
      0,
    );
    db.createFunction({
      name: 'plus',
      arity: 2,
      deterministic: true,
      xFunc: (_context: unknown, a: any, b: any) => (a === null || b === null ? null : a + b),
    });
    db.createFunction({
      name: 'small',
      arity: 1,
      deterministic: true,
      xFunc: (_context: unknown, value: any) => (typeof value === 'string' ? value.toLowerCase() : value),
    });
    // Clients write dates in several forms: to the day, with a "T", or with a blank.
    db.createFunction({
      name: 'moment',
      arity: 1,
      deterministic: true,
      xFunc: (_context: unknown, value: any) => {
        const [, day, time = '00:00:00'] = MOMENT.exec(String(value)) ?? [];
        return day ? `${day} ${time}` : value;
      },
    });
  }

  /** @param content of another one, whose tables were all filled */
  static async create(county: County, content?: Uint8Array | null): Promise<Database> {
    const sqlite = await startSqlite();
    const database = new Database(sqlite, openDatabase(sqlite, content), county);
    for (const resource of SEEDED_RESOURCES) database.addTable(resource, Boolean(content));
    return database;
  }

  /** All that it holds, as a file of it would. */
  content(): Uint8Array {
    return this.sqlite.capi.sqlite3_js_db_export(this.db);
  }

  /** A database of its own with the same content. */
  copy(): Database {
    const copy = new Database(this.sqlite, openDatabase(this.sqlite, this.content()), this.county);
    for (const [key, table] of this.tables) copy.tables.set(key, { ...table });
    return copy;
  }

  close(): void {
    this.db.close();
  }

  resources(): Resource[] {
    return [...this.tables.values()].map((table) => table.resource);
  }

  /** Tables that have rows; the others are still as they were on the first day. */
  tablesInUse(): Table[] {
    return [...this.tables.values()].filter((table) => table.isSeeded);
  }

  /** The table of a resource, filled on its first use; undefined when there is no such resource. */
  table(resourceName: string): Table | undefined {
    const table = this.tables.get(normalName(resourceName));
    if (table && !table.isSeeded) {
      this.transaction(() => {
        this.create(table);
        const seeds = SEEDED_RESOURCES.find((resource) => resource.name === table.resource.name);
        if (seeds) this.fill(table, seeds.rows(this.county));
        table.isSeeded = true;
        this.filled.push(table);
      });
    }
    return table;
  }

  needTable(resourceName: string): Table {
    const table = this.table(resourceName);
    if (!table) throw new Failure(`The layer "${resourceName}" does not exist`);
    return table;
  }

  addTable(resource: Resource, isSeeded = false): void {
    const sqlName = normalName(resource.name);
    const columns = new Map([['_SEQ_ID', '_SEQ_ID']]);
    for (const { name, script } of [...resource.fields, ...STANDARD_FIELDS]) {
      if (!script) columns.set(name.toUpperCase(), name);
    }
    this.tables.set(sqlName, { resource, sqlName, columns, isSeeded });
  }

  /** Gives a layer other fields, as its owner may do at any time. Its records have a new one's `value`. */
  alterTable(
    resourceName: string,
    { add = [], remove = [] }: { add?: (Field & { value?: string })[]; remove?: string[] },
  ): void {
    const table = this.needTable(resourceName);
    const kept = table.resource.fields.filter(({ name }) => !remove.includes(name));
    const columns = new Map(table.columns);
    for (const name of remove) {
      columns.delete(name.toUpperCase());
      this.write(`ALTER TABLE ${quoted(table.sqlName)} DROP COLUMN ${quoted(name)}`);
    }
    for (const { name, value = null } of add) {
      columns.set(name.toUpperCase(), name);
      this.write(`ALTER TABLE ${quoted(table.sqlName)} ADD COLUMN ${quoted(name)}`);
      this.write(`UPDATE ${quoted(table.sqlName)} SET ${quoted(name)} = ?`, [value]);
    }
    const fields = [...kept, ...add.map(({ value: _value, ...field }) => field)];
    this.tables.set(table.sqlName, { ...table, columns, resource: { ...table.resource, fields } });
  }

  dropTable(resourceName: string): boolean {
    const table = this.tables.get(normalName(resourceName));
    if (!table) return false;
    if (table.isSeeded) this.db.exec(`DROP TABLE ${quoted(table.sqlName)}`);
    this.shapes.delete(table.sqlName);
    return this.tables.delete(table.sqlName);
  }

  private create(table: Table): void {
    const name = quoted(table.sqlName);
    const types = new Map(
      [...table.resource.fields, ...STANDARD_FIELDS].map((field) => [field.name, field.type]),
    );
    const columns = [...table.columns.values()].slice(1).map((column) => {
      const standard = Object.hasOwn(DEFAULTS, column) ? ` DEFAULT '${DEFAULTS[column]}'` : '';
      return `${quoted(column)} ${SQL_TYPES[types.get(column) ?? 'string'] ?? 'TEXT'}${standard}`;
    });
    this.db.exec(
      `CREATE TABLE ${name} (_SEQ_ID INTEGER PRIMARY KEY AUTOINCREMENT, ${columns.join(', ')}, _HELD_BY TEXT)`,
    );
  }

  private fill(table: Table, rows: Iterable<SeedRow>): void {
    const name = quoted(table.sqlName);
    const shapes = this.shapesOf(table);
    let writer: RowWriter | null = null;
    let sequence = 0;
    for (const { shape, ...fields } of rows) {
      sequence++;
      const values = {
        _QEL_ID: `0_${sequence}`,
        _RECSEQ: String(sequence),
        ...fields,
        ...geometryFields(shape),
      };
      if (!writer) {
        const columns = Object.keys(values);
        const places = columns.map(() => '?').join(', ');
        const insert = `INSERT INTO ${name} (${columns.map(quoted).join(', ')}) VALUES (${places})`;
        writer = new RowWriter(this.sqlite, this.db, this.db.prepare(insert));
      }
      writer.write(Object.values(values));
      if (shape) shapes.set(sequence, shape);
    }
    writer?.end();
    const index = (suffix: string, columns: string) =>
      this.db.exec(`CREATE INDEX ${quoted(`${table.sqlName} ${suffix}`)} ON ${name} ${columns}`);
    index('key', '(_QEL_ID)');
    index('bucket', '(_CFTID)');
    index('box', '(_XMIN, _XMAX, _YMIN, _YMAX)');
    if (table.columns.has('APN')) index('parcel', '(APN)');
    // Devices that fetch the whole table hear with each page how many rows are left.
    const current = readFilter('_RETIREDBY IS NULL', table.columns).sql;
    index('rest', `(_SEQ_ID) WHERE _HELD_BY IS NULL AND ${current}`);
  }

  private shapesOf(table: Table): Map<number, Shape | null> {
    let shapes = this.shapes.get(table.sqlName);
    if (!shapes) {
      shapes = new Map();
      this.shapes.set(table.sqlName, shapes);
    }
    return shapes;
  }

  /** The shape of a row; null when it has none. */
  shapeOf(table: Table, sequence: number): Shape | null {
    const shapes = this.shapesOf(table);
    let shape = shapes.get(sequence);
    if (shape === undefined) {
      const [row] = this.read(`SELECT GEOMETRY FROM ${quoted(table.sqlName)} WHERE _SEQ_ID = ?`, [sequence]);
      shape = readWkt(row?.GEOMETRY as string);
      shapes.set(sequence, shape);
    }
    return shape;
  }

  /** Runs a query that may do nothing but read. */
  read(sql: string, values: Value[] = []): Row[] {
    this.isReading = true;
    try {
      return readRows(this.sqlite, this.db, sql, values);
    } finally {
      this.isReading = false;
    }
  }

  /** Runs the service's own statements. */
  write(sql: string, values: Value[] = []): number {
    this.db.exec({ sql, bind: values.length ? values : undefined });
    return this.db.changes() as number;
  }

  /** All or nothing. Work inside of other work may fail alone; a table that is taken back with it is filled anew. */
  transaction<Result>(work: () => Result): Result {
    const filledBefore = this.filled.length;
    this.db.exec('SAVEPOINT work');
    try {
      const result = work();
      this.db.exec('RELEASE work');
      return result;
    } catch (error) {
      this.db.exec('ROLLBACK TO work; RELEASE work');
      for (const table of this.filled.splice(filledBefore)) {
        table.isSeeded = false;
        this.shapes.delete(table.sqlName);
      }
      throw error;
    }
  }

  insertRow(table: Table, values: Row): void {
    const columns = Object.keys(values);
    this.write(
      `INSERT INTO ${quoted(table.sqlName)} (${columns.map(quoted).join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
      Object.values(values),
    );
  }

  /** Which rows a reader sees: current ones, with the changes of the reader's own edit version laid over them. */
  visibleRows(table: Table, versionId?: string): Condition {
    const name = quoted(table.sqlName);
    const held = versionId
      ? this.read(`SELECT 1 FROM ${name} WHERE _HELD_BY = ? LIMIT 1`, [versionId]).length > 0
      : false;
    if (!held) return { sql: CURRENT, values: [] };
    return {
      sql: `_RETIREDBY IS NULL AND _STATUS = 'Active' AND (_HELD_BY = ? OR _HELD_BY IS NULL
        AND _QEL_ID NOT IN (SELECT _QEL_ID FROM ${name} WHERE _HELD_BY = ?))`,
      values: [versionId!, versionId!],
    };
  }

  /** Rows whose box meets the given one, with their shapes. */
  rowsIn(table: Table, box: Box, columns: string[], condition: Condition): { row: Row; shape: Shape }[] {
    const selected = ['_SEQ_ID', ...columns.filter((column) => column !== '_SEQ_ID')].map(quoted).join(', ');
    const rows = this.read(
      `SELECT ${selected} FROM ${quoted(table.sqlName)}
       WHERE _XMIN <= ? AND _XMAX >= ? AND _YMIN <= ? AND _YMAX >= ? AND ${condition.sql}`,
      [box[2], box[0], box[3], box[1], ...condition.values],
    );
    const found: { row: Row; shape: Shape }[] = [];
    for (const row of rows) {
      const shape = this.shapeOf(table, row._SEQ_ID as number);
      if (shape && boxesMeet(shape.box, box)) found.push({ row, shape });
    }
    return found;
  }
}

/** The fields that follow from a shape. */
export function geometryFields(shape: Shape | null | undefined): Row {
  if (!shape) return {};
  const [x, y] = innerPoint(shape);
  const [west, south, east, north] = shape.box;
  return {
    GEOMETRY: writeWkt(shape),
    _GEO_TYPE: geometryCode(shape),
    _CFTID: quadkeyOfBox(shape.box),
    _X_COORD: x,
    _Y_COORD: y,
    _XMIN: west,
    _YMIN: south,
    _XMAX: east,
    _YMAX: north,
  };
}
