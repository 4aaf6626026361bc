import sqlite3InitModule, {
  type Database,
  type SAHPoolUtil,
  type Sqlite3Static,
} from '@sqlite.org/sqlite-wasm';
import engineAddress from '@sqlite.org/sqlite-wasm/sqlite3.wasm?url';
import { isDamage } from './damage.ts';
import {
  IN_USE_ELSEWHERE,
  POOL,
  type RunReply,
  type RunRequest,
  type StatementReply,
  type StatementRequest,
  type WorkerReply,
  type WorkerRequest,
} from './messages.ts';
import { Statement } from './statement.ts';

/**
 * The databases' own thread. All databases of the page live in one pool of files, which only one window can use
 * at a time: a lock tells a second window so before it touches them.
 */

/** How long to wait for the files, in milliseconds: the page before a reload may still be letting go of them. */
const FILES_WAIT = 4000;

/** Files that a database needs: itself, its journal, and one to spare. */
const FILES_PER_DATABASE = 3;

/**
 * What takes time is each access to a file, however small: so pages are large, and a transaction writes each changed page once,
 * at the end of a log. Now and then the log's pages go to their places, few at a time.
 */
const SETTINGS = [
  'page_size = 16384',
  // The lock of the pool keeps everybody else out. Otherwise each statement would first read whether a file has changed.
  'locking_mode = EXCLUSIVE',
  'temp_store = MEMORY',
  'wal_autocheckpoint = 250',
  // The first to look into the file.
  'journal_mode = WAL',
];

let sqlite3: Sqlite3Static;
let pool: Promise<SAHPoolUtil> | null = null;
const databases = new Map<string, Database>();

/** A write has found no room since the last request. The database only speaks of an error of the disk then. */
let isFull = false;

/** The browser has closed the files, as an iPhone does behind an app that rests. Only a new thread can open them again. */
let isClosed = false;

/** Takes the lock and keeps it for as long as this thread lives. */
function takeLock(): Promise<void> {
  return new Promise((resolve, reject) => {
    const granted = () => {
      resolve();
      return new Promise<void>(() => {});
    };
    navigator.locks.request(POOL, { signal: AbortSignal.timeout(FILES_WAIT) }, granted).catch(() => {
      reject(new Error(`${IN_USE_ELSEWHERE} Close that window and try again.`));
    });
  });
}

/** How the library names the file that it makes and removes at its start, to see what the browser's files can do. */
const TRIED_FILE = '.opfs-sahpool-sync-check-';

/** A full device has no room for that file, though the databases that lie there can be read. */
function doWithoutTriedFile(): void {
  const folder = FileSystemDirectoryHandle.prototype;
  const { getFileHandle, removeEntry } = folder;
  const triedFile = {
    createSyncAccessHandle: async () => ({ close() {} }),
  } as unknown as FileSystemFileHandle;
  folder.getFileHandle = async function (name, options) {
    return name.startsWith(TRIED_FILE) ? triedFile : getFileHandle.call(this, name, options);
  };
  folder.removeEntry = async function (name, options) {
    if (!name.startsWith(TRIED_FILE)) await removeEntry.call(this, name, options);
  };
}

/**
 * On a full device, a file that the pool adds stays empty. From then on the pool would open none of its files before that one has
 * found room, though the others hold all that the user has.
 */
async function removeEmptyFiles(): Promise<void> {
  let folder = await navigator.storage.getDirectory();
  for (const name of [`.${POOL}`, '.opaque']) folder = await folder.getDirectoryHandle(name);
  for await (const handle of folder.values())
    if (handle.kind === 'file' && (await handle.getFile()).size === 0) await folder.removeEntry(handle.name);
}

async function openPool(): Promise<SAHPoolUtil> {
  if (!navigator.storage?.getDirectory || !navigator.locks) {
    throw new Error('This browser offers no storage for databases.');
  }
  await takeLock();
  // Only the pool is used; the library's other storages would try to start threads of their own.
  const disable = { vfs: { kvvfs: true, opfs: true, 'opfs-vfs': true, 'opfs-wl': true } };
  // Failures go to whoever gave the statement, not to the console as well.
  const warn = () => {};
  const error = (...parts: unknown[]) => {
    const names = parts.map((part) => (part as Error | undefined)?.name);
    isFull ||= names.includes('QuotaExceededError');
    isClosed ||= names.includes('InvalidStateError');
    console.error(...parts);
  };
  (globalThis as any).sqlite3ApiConfig = { disable, warn, error };
  const init = sqlite3InitModule as (options: object) => ReturnType<typeof sqlite3InitModule>;
  sqlite3 = await init({ locateFile: () => engineAddress });
  const end = performance.now() + FILES_WAIT;
  let hasRoom = true;
  while (true) {
    try {
      const options = { name: POOL, preserveOnInitFailure: true, forceReinitIfPreviouslyFailed: true };
      const files = await sqlite3.installOpfsSAHPoolVfs(options);
      // Those of the page before a reload were told of in the same way.
      isClosed = false;
      return files;
    } catch (error) {
      if (performance.now() > end) throw error;
      if (hasRoom && (error as Error).name === 'QuotaExceededError') {
        hasRoom = false;
        doWithoutTriedFile();
        await removeEmptyFiles().catch(console.error);
      }
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
}

/** How the pool names the file of a database. */
const pathOf = (name: string) => `/${encodeURIComponent(name)}`;

async function openDatabase(name: string): Promise<Database> {
  const open = databases.get(name);
  if (open) return open;
  pool ??= openPool();
  const files = await pool;
  // Those of other users lie there too. A full device has no room for more, but what it holds can be read all the same.
  const wanted = files.getFileCount() + (databases.size + 1) * FILES_PER_DATABASE;
  const noRoom = await files.reserveMinimumCapacity(wanted).then(
    () => null,
    (failure: unknown) => failure,
  );
  let database: Database;
  try {
    database = new files.OpfsSAHPoolDb(pathOf(name));
  } catch (failure) {
    throw noRoom ?? failure;
  }
  try {
    for (const setting of SETTINGS) database.exec(`PRAGMA ${setting}`);
  } catch (failure) {
    // Each statement that needs the damaged part says so by itself. The other databases have nothing to do with it.
    if (!isDamage(failure)) {
      database.close();
      throw failure;
    }
  }
  databases.set(name, database);
  return database;
}

async function changeFile(name: string, change: 'close' | 'delete'): Promise<void> {
  databases.get(name)?.close();
  databases.delete(name);
  // Whoever gets an answer takes the files for held here.
  pool ??= openPool();
  const files = await pool;
  if (change === 'close') return;
  for (const ending of ['', '-wal', '-journal']) files.unlink(pathOf(name) + ending);
}

function runStatement(database: Database, { sql, rows, skipsFailures }: StatementRequest): StatementReply {
  const statement = new Statement(sqlite3, database, sql);
  try {
    const { columns } = statement;
    const before = Number(database.changes(true));
    const failures: StatementReply['failures'] = [];
    let result: unknown[][] = [];
    for (let index = 0; index < rows.length; index++) {
      try {
        result = statement.run(rows[index]);
      } catch (error) {
        if (!skipsFailures || isEnded(database)) throw error;
        failures.push({ index, message: messageOf(error) });
      }
    }
    const rowsAffected = Number(database.changes(true)) - before;
    const insertId = rowsAffected ? Number(sqlite3.capi.sqlite3_last_insert_rowid(database)) : undefined;
    return { columns, rows: result, rowsAffected, insertId, failures };
  } finally {
    statement.end();
  }
}

/** Some failures, such as a full disk, end the transaction by themselves. */
function isEnded(database: Database): boolean {
  return sqlite3.capi.sqlite3_get_autocommit(database.pointer!) !== 0;
}

/** The database's own words, without the number that the library puts before them. */
function messageOf(error: unknown): string {
  if (isFull) return 'The storage of this device is full.';
  const message = error instanceof Error ? error.message : String(error);
  return message.replace(/^SQLITE_\w+: sqlite3 result code \d+: /, '');
}

function runSingle(database: Database, statement: StatementRequest): StatementReply {
  try {
    return runStatement(database, statement);
  } catch (error) {
    return { columns: [], rows: [], rowsAffected: 0, failures: [{ index: 0, message: messageOf(error) }] };
  }
}

async function run({
  database: name,
  begins,
  areSingle,
  statements,
  end,
  file,
}: RunRequest): Promise<RunReply> {
  if (file) {
    await changeFile(name, file);
    return { replies: [] };
  }
  const database = await openDatabase(name);
  if (areSingle) return { replies: statements.map((statement) => runSingle(database, statement)) };
  const replies: StatementReply[] = [];
  try {
    if (begins) database.exec('BEGIN');
    // The thread may be another one than at its beginning.
    else if (isEnded(database)) throw new Error('The transaction was broken off');
    for (const statement of statements) replies.push(runStatement(database, statement));
    if (end) database.exec(end);
    return { replies };
  } catch (error) {
    // A commit that fails leaves the transaction open, and nobody could end it later.
    if (replies.length === statements.length && !isEnded(database)) database.exec('ROLLBACK');
    return { replies, failure: { message: messageOf(error), isEnded: isEnded(database) } };
  }
}

let last: Promise<void> = Promise.resolve();

/** Requests run one after another, since opening a database takes several steps. */
addEventListener('message', ({ data }: MessageEvent<WorkerRequest>) => {
  last = last.then(async () => {
    isFull = false;
    try {
      const reply = await run(data);
      if (isClosed) throw new Error('The files of the databases were closed. They are opened again.');
      postMessage({ number: data.number, ...reply } satisfies WorkerReply);
    } catch (error) {
      postMessage({ number: data.number, unavailable: messageOf(error) } satisfies WorkerReply);
    }
  });
});
