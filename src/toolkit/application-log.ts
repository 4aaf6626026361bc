import { errorMessage } from '../foundation/connection/types.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { error } from '../foundation/util/log.ts';
import { pageStorage } from '../foundation/util/page-storage.ts';
import { type Database, openDatabase } from '../platform/database/database.ts';

/** Each level lets its own entries pass and those of the levels before it. */
const LEVELS = ['NONE', 'FATAL', 'ERROR', 'WARN', 'INFO', 'DEBUG', 'ALL'];

/** What an entry begins with. Readers of the uploaded files know these texts, uneven as they are. */
const PREFIXES = { FATAL: 'FATAL', ERROR: 'ERROR: ', WARN: 'WARN:', INFO: 'INFO: ', DEBUG: 'DEBUG: ' };

const STORAGE_KEY = 'Log';
const DAY = 86_400_000;

/** Entries that wait at most while the table takes none; the oldest go first. */
const MOST_WAITING = 2000;

export interface LogEntry {
  log: string;
  /** Milliseconds since 1970. */
  timeStamp: number;
}

interface LogSettings {
  /** Milliseconds between two moves of the waiting entries into the table. */
  localStorageToDiskTimer: number;
  logLevel: string;
}

/** Hears the failure, or nothing. */
type Finish = (failure?: unknown) => void;

/**
 * The application's own log: entries wait in memory and in local storage, are moved into a table on the device, and are
 * uploaded as one file on request. Its own failures are logged like all others, and come back to it as entries.
 */
export class ApplicationLog {
  readonly params: LogSettings;
  /** The entries that are not in the table yet. */
  globalLog: LogEntry[];
  private readonly database: Database;
  private isMoving = false;
  private waitingForMove: (Finish | undefined)[] = [];
  /** Those who hear the end of the upload that is running. */
  private uploadObservers: (Finish | undefined)[] | null = null;
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(
    dbName: string,
    private readonly connectionId: string,
    settings?: Partial<LogSettings> | null,
  ) {
    this.params = { localStorageToDiskTimer: 360_000, logLevel: 'NONE', ...settings };
    this.globalLog = readWaiting();
    this.database = openDatabase(dbName);
    this.checkLogTable();
  }

  Fatal(message: unknown, date?: Date): void {
    this.add('FATAL', message, date);
  }

  Error(message: unknown, date?: Date): void {
    this.add('ERROR', message, date);
  }

  Warn(message: unknown, date?: Date): void {
    this.add('WARN', message, date);
  }

  Info(message: unknown, date?: Date): void {
    this.add('INFO', message, date);
  }

  Debug(message: unknown, date?: Date): void {
    this.add('DEBUG', message, date);
  }

  checkLogLevel(level: string): boolean {
    const wanted = LEVELS.indexOf(level);
    return wanted >= 0 && LEVELS.indexOf(String(this.params.logLevel).toUpperCase()) >= wanted;
  }

  private add(level: keyof typeof PREFIXES, message: unknown, date = new Date()): void {
    if (!this.checkLogLevel(level)) return;
    this.globalLog.push({ log: PREFIXES[level] + message, timeStamp: date.getTime() });
    if (this.globalLog.length > MOST_WAITING) this.globalLog.shift();
    this.keepWaiting();
  }

  private keepWaiting(): void {
    try {
      pageStorage()?.setItem(STORAGE_KEY, this.globalLog.length ? JSON.stringify(this.globalLog) : '');
    } catch {
      // The storage is full. To log that would lead back here; the entries still wait in memory.
    }
  }

  /** Sees to the table, empties what waits into it, and goes on doing so for the life of the page. */
  checkLogTable(): void {
    const made = this.database.transaction((transaction) =>
      transaction.execute('CREATE TABLE IF NOT EXISTS LogTable (log TEXT, timestamp INTEGER)'),
    );
    const moveOn = () => this.checkLocalStorageAndWriteToDisk();
    made.then(
      () => {
        moveOn();
        this.timer ??= setInterval(moveOn, this.params.localStorageToDiskTimer);
      },
      () => error('Database error. Unable to create LogTable'),
    );
  }

  /** Adds the entries to the table, and drops what has stood there for a day. */
  writeToDisk(entries: LogEntry[], callback?: Finish): void {
    const written = this.database.transaction((transaction) => {
      const old = 'DELETE FROM LogTable WHERE timestamp <= ?';
      transaction.execute(old, [Date.now() - DAY], undefined, (failure) => {
        error(failure);
        return 'continue';
      });
      const insert = 'INSERT INTO LogTable (log, timestamp) VALUES (?, ?)';
      for (const { log, timeStamp } of entries)
        transaction.execute(insert, [log, timeStamp], undefined, (failure) =>
          error(`Error inserting log into LogTable ${failure.message}`),
        );
    });
    written.then(
      () => callSafely(callback),
      (failure) => {
        error(`SQL Transaction error. ${failure.message}`);
        callSafely(callback, failure);
      },
    );
  }

  /** Moves what waits into the table. What could not be written goes on waiting. */
  checkLocalStorageAndWriteToDisk(callback?: Finish): void {
    if (this.isMoving) {
      this.waitingForMove.push(callback);
      return;
    }
    if (this.globalLog.length === 0) {
      callSafely(callback);
      return;
    }
    this.isMoving = true;
    const entries = [...this.globalLog];
    this.writeToDisk(entries, (failure) => {
      this.isMoving = false;
      if (failure === undefined) {
        const written = new Set(entries);
        this.globalLog = this.globalLog.filter((entry) => !written.has(entry));
        this.keepWaiting();
      }
      callSafely(callback, failure);
      for (const waiting of this.waitingForMove.splice(0)) this.checkLocalStorageAndWriteToDisk(waiting);
    });
  }

  /** Uploads all entries as one file and deletes them on the device. Who asks meanwhile hears of the same upload. */
  pushToServer(callback?: Finish): void {
    if (this.uploadObservers) {
      this.uploadObservers.push(callback);
      return;
    }
    this.uploadObservers = [callback];
    const finish = (failure?: unknown) => {
      const observers = this.uploadObservers ?? [];
      this.uploadObservers = null;
      for (const observer of observers) callSafely(observer, failure);
    };
    this.checkLocalStorageAndWriteToDisk(() => this.upload().then(() => finish(), finish));
  }

  private async upload(): Promise<void> {
    const rows = await this.database
      .read('SELECT rowid AS id, log, timestamp FROM LogTable ORDER BY rowid')
      .catch((failure) => {
        error('database error. unable to select * from session table');
        throw failure;
      });
    if (rows.length === 0) return;
    const content = rows.map(({ log, timestamp }) => `${new Date(Number(timestamp))}\t${log}\n`).join('');
    await this.putFile(content).catch((failure) => {
      error(`putfile error ${errorMessage(failure)}`);
      throw failure;
    });
    // A number may have been given to another row meanwhile.
    const uploaded = rows.map(({ id, timestamp, log }) => [id, timestamp, log]);
    const remove = 'DELETE FROM LogTable WHERE rowid = ? AND timestamp = ? AND log = ?';
    await this.database
      .transaction((transaction) => transaction.executeMany(remove, uploaded))
      .catch((failure) => {
        error('Error trying to clear logs');
        throw failure;
      });
  }

  private putFile(content: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const connection = Connections[this.connectionId];
      if (!connection) throw new Error(`there is no connection "${this.connectionId}"`);
      const { account, login, sessionId } = connection;
      const FILE = `ErrorLog/${account}_${login}_${sessionId}_${dateText(new Date())}.txt`;
      connection.getJson('putfile.aspx', { FILE, DATA: content, method: 'POST' }, resolve, reject);
    });
  }
}

function dateText(date: Date): string {
  const day = [date.getMonth() + 1, date.getDate(), date.getFullYear()].join('-');
  return `${day}_${date.getHours()}:${date.getMinutes()}`;
}

/** What an earlier page has left. */
function readWaiting(): LogEntry[] {
  try {
    const entries = JSON.parse(pageStorage()?.getItem(STORAGE_KEY) || '[]');
    return Array.isArray(entries) ? entries : [];
  } catch {
    return [];
  }
}
