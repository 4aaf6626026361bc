import type { Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import type { StoredValue } from './values.ts';

const SQLITE_DONE = 101;
const SQLITE_ROW = 100;
/** A text stays where it is until the statement has run. */
const SQLITE_STATIC = 0;
const INTEGER = 1;
const FLOAT = 2;
const TEXT = 3;
const BLOB = 4;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** Memory of the engine through which texts are handed to statements. */
let buffer = 0;
let bufferSize = 0;

/**
 * A prepared statement, straight on the engine's own functions: the library's statement object checks and wraps
 * each value, and takes six times as long to write a row.
 */
export class Statement {
  private readonly engine: any;
  private readonly prepared: { pointer?: number; finalize(): unknown };
  private readonly pointer: number;
  readonly columns: string[];
  private readonly parameterCount: number;

  constructor(
    private readonly sqlite3: Sqlite3Static,
    private readonly database: InstanceType<Sqlite3Static['oo1']['DB']>,
    sql: string,
  ) {
    const prepared = database.prepare(sql);
    this.engine = sqlite3.wasm.exports;
    this.prepared = prepared;
    this.pointer = prepared.pointer as unknown as number;
    this.columns = prepared.columnCount ? prepared.getColumnNames() : [];
    this.parameterCount = prepared.parameterCount;
  }

  /** Runs the statement with these values and gives the rows of its result. Fails with the database's error. */
  run(values: readonly StoredValue[]): unknown[][] {
    const { engine, pointer } = this;
    const rows: unknown[][] = [];
    try {
      this.bind(values);
      let outcome = engine.sqlite3_step(pointer);
      for (; outcome === SQLITE_ROW; outcome = engine.sqlite3_step(pointer)) rows.push(this.readRow());
      if (outcome !== SQLITE_DONE) this.sqlite3.oo1.DB.checkRc(this.database, outcome);
      return rows;
    } finally {
      engine.sqlite3_reset(pointer);
    }
  }

  end(): void {
    this.prepared.finalize();
  }

  /** Hot: once for every row that is written. */
  private bind(values: readonly StoredValue[]): void {
    const { engine, pointer } = this;
    if (values.length !== this.parameterCount) {
      throw new Error(`The statement takes ${this.parameterCount} values and got ${values.length}`);
    }
    let texts = '';
    for (const value of values) if (typeof value === 'string') texts += value;
    // A character takes three bytes at most. Even an empty text needs a place: without one it would be null.
    if (texts.length * 3 >= bufferSize) this.growBuffer(texts.length * 3 + 1);
    const memory = this.sqlite3.wasm.heap8u();
    // All texts at once, since a call takes longer than a text. Each is as long as its characters, unless one of those takes
    // several bytes.
    const { written } = encoder.encodeInto(texts, memory.subarray(buffer, buffer + bufferSize));
    const isPlain = written === texts.length;
    let start = buffer;
    for (let i = 0; i < values.length; i++) {
      const value = values[i];
      if (value === null) engine.sqlite3_bind_null(pointer, i + 1);
      else if (typeof value === 'string') {
        const size = isPlain
          ? value.length
          : encoder.encodeInto(value, memory.subarray(start, buffer + bufferSize)).written;
        engine.sqlite3_bind_text(pointer, i + 1, start, size, SQLITE_STATIC);
        start += size;
      } else if ((value | 0) === value) engine.sqlite3_bind_int(pointer, i + 1, value);
      else if (Number.isSafeInteger(value)) engine.sqlite3_bind_int64(pointer, i + 1, BigInt(value));
      else engine.sqlite3_bind_double(pointer, i + 1, value);
    }
  }

  private growBuffer(size: number): void {
    const { wasm } = this.sqlite3;
    if (buffer) wasm.dealloc(buffer as any);
    bufferSize = Math.max(size, 65536);
    buffer = Number(wasm.alloc(bufferSize));
  }

  /** Hot: once for every row that is read. */
  private readRow(): unknown[] {
    const { engine, pointer, columns } = this;
    const row: unknown[] = new Array(columns.length);
    for (let i = 0; i < columns.length; i++) {
      const type = engine.sqlite3_column_type(pointer, i);
      if (type === INTEGER || type === FLOAT) row[i] = engine.sqlite3_column_double(pointer, i);
      else if (type === TEXT || type === BLOB) {
        const start = engine.sqlite3_column_blob(pointer, i);
        const end = start + engine.sqlite3_column_bytes(pointer, i);
        const bytes = this.sqlite3.wasm.heap8u().subarray(start, end);
        row[i] = type === TEXT ? decoder.decode(bytes) : bytes.slice();
      } else row[i] = null;
    }
    return row;
  }
}
