import {
  type DatabaseFile,
  OVERWRITE_DELETED,
  type Row,
  type SqlValue,
  type Transaction,
} from './database.ts';
import { toStoredValue } from './values.ts';

/** A database of the phone shell's SQLite plugin, which has transactions and statements of the same kind. */
export class PluginDatabase implements DatabaseFile {
  private readonly options: { name: string; iosDatabaseLocation: string };
  private opened: Promise<any>;

  constructor(
    private readonly plugin: any,
    name: string,
    isCache: boolean,
  ) {
    this.options = { name, iosDatabaseLocation: isCache ? 'default' : 'Documents' };
    this.opened = this.open();
  }

  private open(): Promise<any> {
    return new Promise((resolve, reject) => {
      this.plugin.openDatabase(this.options, resolve, reject);
    });
  }

  reopen(): Promise<void> {
    return this.openAfter(async (database) => {
      if (database) await new Promise((resolve, reject) => database.close(resolve, reject));
    });
  }

  /** The plugin closes it before. */
  remove(): Promise<void> {
    return this.openAfter(
      () => new Promise((resolve, reject) => this.plugin.deleteDatabase(this.options, resolve, reject)),
    );
  }

  /** What is given meanwhile waits for the file that is opened then. Where the change fails, the former one stays in use. */
  private async openAfter(change: (database: any) => Promise<unknown>): Promise<void> {
    const former = this.opened;
    const changed = former.catch(() => null).then(change);
    this.opened = changed.then(
      () => this.open(),
      () => former,
    );
    await this.opened;
    await changed;
  }

  async transaction(work: (transaction: Transaction) => void): Promise<void> {
    const database = await this.opened;
    await new Promise<void>((resolve, reject) =>
      database.transaction((transaction: any) => work(wrap(transaction)), reject, resolve),
    );
  }

  async read(sql: string, values?: readonly SqlValue[]): Promise<Row[]> {
    let rows: Row[] = [];
    await this.transaction((transaction) =>
      transaction.execute(sql, values, (result) => {
        rows = result.rows;
      }),
    );
    return rows;
  }

  async overwriteDeleted(): Promise<void> {
    const database = await this.opened;
    for (const sql of OVERWRITE_DELETED)
      await new Promise((resolve, reject) => database.executeSql(sql, [], resolve, reject));
  }
}

function wrap(transaction: any): Transaction {
  return {
    execute(sql, values = [], done, failed) {
      transaction.executeSql(
        sql,
        values.map(toStoredValue),
        done &&
          ((_transaction: any, { rows, rowsAffected, insertId }: any) => {
            const list = Array.from({ length: rows.length }, (_, index) => rows.item(index));
            done({ rows: list, rowsAffected, insertId: rowsAffected ? insertId : undefined });
          }),
        // The plugin goes on when the answer is false, and rolls back otherwise.
        failed && ((_transaction: any, error: Error) => failed(error) !== 'continue'),
      );
    },
    executeMany(sql, rows, done, rowFailed) {
      rows.forEach((values, index) => {
        const failed =
          rowFailed &&
          ((_transaction: any, error: Error) => {
            rowFailed(error, index);
            return false;
          });
        transaction.executeSql(sql, values.map(toStoredValue), undefined, failed);
      });
      // The statements run in order, so this one says that all of them have.
      if (done) transaction.executeSql('SELECT 1', [], () => done());
    },
  };
}
