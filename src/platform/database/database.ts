import { findPlugin, whenDeviceReady } from '../shell/runtime.ts';
import { BrowserDatabase } from './browser-database.ts';
import { isDamage, mend, rebuild } from './damage.ts';
import { PluginDatabase } from './plugin-database.ts';

/** What a statement takes for its question marks. A boolean is stored as the text "true" or "false". */
export type SqlValue = string | number | boolean | null | undefined;

/** One row of a result: its values by column name. */
export type Row = Record<string, any>;

export interface StatementResult {
  rows: Row[];
  /** How many rows an insert, update or delete wrote. */
  rowsAffected: number;
  /** The row number of the last row that an insert wrote. */
  insertId?: number;
}

/** The statements of a transaction run in the order in which they were given. */
export interface Transaction {
  /**
   * Runs one statement. Further statements may be given in `done`. When the statement fails, the whole
   * transaction is rolled back, unless `failed` answers "continue".
   */
  execute(
    sql: string,
    values?: readonly SqlValue[],
    done?: (result: StatementResult) => void,
    failed?: (error: Error) => unknown,
  ): void;

  /**
   * Runs one statement with each list of values, much faster than one by one. With `rowFailed`, rows that fail
   * are left out and reported there, and the others go on; without it, the first failure rolls all back.
   */
  executeMany(
    sql: string,
    rows: readonly (readonly SqlValue[])[],
    done?: () => void,
    rowFailed?: (error: Error, index: number) => void,
  ): void;
}

export interface Database {
  /**
   * Calls `work` later with a new transaction, which is committed once no statement is left. It is rolled back, and this fails, when a
   * statement failed or a callback threw. The transactions of a database run one after another.
   */
  transaction(work: (transaction: Transaction) => void): Promise<void>;

  /**
   * Gives the rows that one statement finds, as the transactions given before have left them. This is the fast way for
   * single look-ups: those asked for together travel together, and each fails alone.
   */
  read(sql: string, values?: readonly SqlValue[]): Promise<Row[]>;

  /** Makes unreadable what was deleted, which stays in the file's free pages otherwise. All that is left is written anew. */
  overwriteDeleted(): Promise<void>;
}

/** A database with the file that it lies in. */
export interface DatabaseFile extends Database {
  /** Closes the file once all transactions given before have ended, and opens it again. */
  reopen(): Promise<void>;
  /** Deletes the file then, with all that is in it. What follows finds a new one. */
  remove(): Promise<void>;
}

/** What that takes. None of it may run within a transaction: the first leaves no free pages, the second no log. */
export const OVERWRITE_DELETED = ['VACUUM', 'PRAGMA wal_checkpoint(TRUNCATE)'];

interface DatabaseOptions {
  /** What it holds can be fetched again, so a phone needs no backup of it. */
  isCache?: boolean;
}

const databases = new Map<string, DatabaseFile>();

/**
 * Gives the database of that name, which is made at its first use. It stays open for the life of the page and
 * keeps its contents across reloads.
 */
export function openDatabase(name: string, { isCache = false }: DatabaseOptions = {}): DatabaseFile {
  let database = databases.get(name);
  if (!database) {
    database = new DeviceDatabase(name, isCache);
    databases.set(name, database);
  }
  return database;
}

/** Whether this window can use the device's databases: where another one has them, that takes some seconds to turn out. */
export function canUseDatabases(): Promise<boolean> {
  return openDatabase('_RECORD_CACHE_', { isCache: true })
    .read('SELECT 1')
    .then(
      () => true,
      () => false,
    );
}

type DamageWatcher = (databaseName: string) => void;

const damageWatchers = new Set<DamageWatcher>();

/** Calls back each time that a database speaks of damage, unless what it holds can be fetched again. Gives the way to end that. */
export function watchDamage(heard: DamageWatcher): () => void {
  damageWatchers.add(heard);
  return () => damageWatchers.delete(heard);
}

/** Chooses the shell's SQLite plugin or the browser's own storage, once the shell has said what it offers. */
class DeviceDatabase implements DatabaseFile {
  private readonly chosen: Promise<DatabaseFile>;
  private repair: Promise<boolean> | null = null;

  constructor(
    private readonly name: string,
    private readonly isCache: boolean,
  ) {
    this.chosen = whenDeviceReady().then(() => {
      const plugin = findPlugin('sqlitePlugin');
      return plugin ? new PluginDatabase(plugin, name, isCache) : new BrowserDatabase(name);
    });
  }

  transaction(work: (transaction: Transaction) => void): Promise<void> {
    return this.insist((database) => database.transaction(work));
  }

  read(sql: string, values?: readonly SqlValue[]): Promise<Row[]> {
    return this.insist((database) => database.read(sql, values));
  }

  /** Asks once more where the database has mended itself. */
  private async insist<Answer>(ask: (database: Database) => Promise<Answer>): Promise<Answer> {
    const database = await this.chosen;
    try {
      return await ask(database);
    } catch (failure) {
      if (isDamage(failure) && (await this.recovers(database))) return ask(database);
      throw failure;
    }
  }

  /** Whether the same may be asked again. A cache mends itself; whoever keeps more in a database has to save that first. */
  private async recovers(database: DatabaseFile): Promise<boolean> {
    if (!this.isCache) {
      for (const hear of damageWatchers) hear(this.name);
      return false;
    }
    this.repair ??= this.mendCache(database).finally(() => {
      this.repair = null;
    });
    return this.repair;
  }

  private async mendCache(database: DatabaseFile): Promise<boolean> {
    try {
      if (!(await mend(database))) await rebuild(database);
      return true;
    } catch (failure) {
      console.error(`Database "${this.name}": ${(failure as Error).message}`);
      return false;
    }
  }

  async overwriteDeleted(): Promise<void> {
    return (await this.chosen).overwriteDeleted();
  }

  async reopen(): Promise<void> {
    return (await this.chosen).reopen();
  }

  async remove(): Promise<void> {
    return (await this.chosen).remove();
  }
}
