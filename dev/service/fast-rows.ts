import type { Sqlite3Static, Database as SqliteDatabase } from '@sqlite.org/sqlite-wasm';

const SQLITE_ROW = 100;
const SQLITE_DONE = 101;
const FLOAT = 2;
const INTEGER = 1;
const TEXT = 3;
/** A text stays where it is until the statement has run. */
const SQLITE_STATIC = 0;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/**
 * Runs an insert for many rows, straight on the engine's own functions: the library's statement object takes eight times as long,
 * and a big county has a million rows.
 */
export class RowWriter {
  private buffer = 0;
  private size = 0;

  constructor(
    private readonly sqlite: Sqlite3Static,
    private readonly db: SqliteDatabase,
    private readonly statement: ReturnType<SqliteDatabase['prepare']>,
  ) {}

  /** Hot: once for every row of the county. */
  write(values: readonly unknown[]): void {
    const { wasm, oo1 } = this.sqlite;
    const engine = wasm.exports;
    const { pointer } = this.statement;
    let length = 1;
    // A character takes three bytes at most.
    for (const value of values) if (typeof value === 'string') length += value.length * 3;
    if (length > this.size) this.grow(length);
    const memory = wasm.heap8u();
    let start = this.buffer;
    values.forEach((value, i) => {
      if (value == null) engine.sqlite3_bind_null(pointer, i + 1);
      else if (typeof value === 'string') {
        const { written } = encoder.encodeInto(value, memory.subarray(start, this.buffer + this.size));
        engine.sqlite3_bind_text(pointer, i + 1, start, written, SQLITE_STATIC);
        start += written;
      } else if (typeof value !== 'number') throw new Error(`A row can't hold ${value}`);
      else if ((value | 0) === value) engine.sqlite3_bind_int(pointer, i + 1, value);
      else engine.sqlite3_bind_double(pointer, i + 1, value);
    });
    const outcome = engine.sqlite3_step(pointer);
    engine.sqlite3_reset(pointer);
    if (outcome !== SQLITE_DONE) oo1.DB.checkRc(this.db, outcome);
  }

  private grow(size: number): void {
    const { wasm } = this.sqlite;
    if (this.buffer) wasm.dealloc(this.buffer as any);
    this.size = Math.max(size, 65_536);
    this.buffer = Number(wasm.alloc(this.size));
  }

  end(): void {
    this.statement.finalize();
    if (this.buffer) this.sqlite.wasm.dealloc(this.buffer as any);
  }
}

/** Gives all rows that a statement finds, in the same way. A device asks for whole tables. */
export function readRows(
  sqlite: Sqlite3Static,
  db: SqliteDatabase,
  sql: string,
  values: (string | number | null)[],
): Record<string, string | number | null>[] {
  const statement = db.prepare(sql);
  try {
    if (values.length > 0) statement.bind(values);
    const { wasm, oo1 } = sqlite;
    const engine = wasm.exports;
    const { pointer } = statement;
    const columns: string[] = statement.getColumnNames();
    const rows: Record<string, string | number | null>[] = [];
    let outcome = engine.sqlite3_step(pointer);
    for (; outcome === SQLITE_ROW; outcome = engine.sqlite3_step(pointer)) {
      const row: Record<string, string | number | null> = {};
      for (let i = 0; i < columns.length; i++) {
        const type = engine.sqlite3_column_type(pointer, i);
        if (type === INTEGER || type === FLOAT) row[columns[i]] = engine.sqlite3_column_double(pointer, i);
        else if (type === TEXT) {
          const start = engine.sqlite3_column_text(pointer, i);
          const end = start + engine.sqlite3_column_bytes(pointer, i);
          row[columns[i]] = decoder.decode(wasm.heap8u().subarray(start, end));
        } else row[columns[i]] = null;
      }
      rows.push(row);
    }
    if (outcome !== SQLITE_DONE) oo1.DB.checkRc(db, outcome);
    return rows;
  } finally {
    statement.finalize();
  }
}
