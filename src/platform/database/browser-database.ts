import {
  type DatabaseFile,
  OVERWRITE_DELETED,
  type Row,
  type SqlValue,
  type StatementResult,
  type Transaction,
} from './database.ts';
import {
  POOL,
  type RunReply,
  type RunRequest,
  type StatementReply,
  type StatementRequest,
  type WorkerReply,
  type WorkerRequest,
} from './messages.ts';
import { toStoredValue } from './values.ts';

/** The page's end of the databases' own thread, which starts with the first request. */
class Connection {
  private worker: Worker | null = null;
  /** The thread has the databases. */
  isOpen = false;
  private lastNumber = 0;
  private readonly waiting = new Map<
    number,
    { resolve: (reply: RunReply) => void; reject: (error: Error) => void }
  >();

  run(request: RunRequest): Promise<RunReply> {
    const worker = this.start();
    const number = ++this.lastNumber;
    return new Promise((resolve, reject) => {
      this.waiting.set(number, { resolve, reject });
      worker.postMessage({ number, ...request } satisfies WorkerRequest);
    });
  }

  private start(): Worker {
    if (this.worker) return this.worker;
    // Asks the browser to keep the data when the device runs short of space.
    navigator.storage?.persist?.();
    const worker = new Worker(new URL('./database-worker.ts', import.meta.url), { type: 'module' });
    worker.addEventListener('message', ({ data }: MessageEvent<WorkerReply>) => {
      if ('unavailable' in data) return this.stop(data.unavailable);
      if (!this.isOpen) this.watchLife(worker);
      this.isOpen = true;
      this.waiting.get(data.number)?.resolve(data);
      this.waiting.delete(data.number);
    });
    worker.addEventListener('error', (event) => {
      this.stop(
        `The databases on this device broke off: ${event.message ?? 'their program could not be loaded'}`,
      );
    });
    this.worker = worker;
    return worker;
  }

  /** A browser that runs short of memory may end the thread without a word. Then nobody holds the lock of the files any more. */
  private watchLife(worker: Worker): void {
    navigator.locks
      .request(POOL, () => {
        if (this.worker === worker) this.stop('The databases on this device broke off.');
      })
      .catch(() => {});
  }

  /** Fails whatever waits. The next request starts anew, so that it works once the cause is gone. */
  stop(message: string): void {
    this.worker?.terminate();
    this.worker = null;
    this.isOpen = false;
    const waiting = [...this.waiting.values()];
    this.waiting.clear();
    for (const { reject } of waiting) reject(new Error(message));
  }
}

const connection = new Connection();

/** Whether this window has them, rather than another one. */
export const hasDatabases = (): boolean => connection.isOpen;

/** Lets go of the files, so that another window can use them. The next transaction takes them back. */
export function closeDatabases(): void {
  connection.stop('The databases were closed');
}

/** A statement that waits for its turn, with what its giver wants to hear of it. */
interface WaitingStatement {
  request: StatementRequest;
  done?: (reply: StatementReply) => void;
  failed?: (error: Error) => unknown;
}

/** A look-up that waits for its message, and then for its answer. */
interface Read {
  request: StatementRequest;
  resolve: (rows: Row[]) => void;
  reject: (error: Error) => void;
}

/** A database in the browser's own file system. */
export class BrowserDatabase implements DatabaseFile {
  private last: Promise<void> = Promise.resolve();
  /** The look-ups since the last transaction was given, as long as they are not on their way. */
  private reads: Read[] | null = null;

  constructor(private readonly name: string) {}

  transaction(work: (transaction: Transaction) => void): Promise<void> {
    return this.inTurn(() => this.run(work));
  }

  /** Between two transactions. */
  private inTurn(work: () => Promise<void>): Promise<void> {
    this.reads = null;
    const done = this.last.then(work);
    this.last = done.catch(() => {});
    return done;
  }

  read(sql: string, values: readonly SqlValue[] = []): Promise<Row[]> {
    return new Promise((resolve, reject) => {
      const request = { sql, rows: [values.map(toStoredValue)], skipsFailures: false };
      if (!this.reads) {
        const reads: Read[] = [];
        this.reads = reads;
        // A transaction that is given later on sends its first message after this one.
        this.last.then(() => this.sendReads(reads));
      }
      this.reads.push({ request, resolve, reject });
    });
  }

  async overwriteDeleted(): Promise<void> {
    for (const sql of OVERWRITE_DELETED) await this.read(sql);
  }

  reopen(): Promise<void> {
    return this.changeFile('close');
  }

  remove(): Promise<void> {
    return this.changeFile('delete');
  }

  private changeFile(file: 'close' | 'delete'): Promise<void> {
    return this.inTurn(async () => {
      await connection.run({ database: this.name, begins: false, statements: [], end: null, file });
    });
  }

  private async sendReads(reads: Read[]): Promise<void> {
    if (this.reads === reads) this.reads = null;
    const statements = reads.map(({ request }) => request);
    try {
      const { replies } = await connection.run({
        database: this.name,
        begins: false,
        areSingle: true,
        statements,
        end: null,
      });
      for (const [index, reply] of replies.entries()) {
        const [failure] = reply.failures;
        if (failure) reads[index].reject(new Error(failure.message));
        else reads[index].resolve(readReply(reply).rows);
      }
    } catch (error) {
      for (const { reject } of reads) reject(error as Error);
    }
  }

  /** Sends the statements in batches: all that are known at that moment. */
  private async run(work: (transaction: Transaction) => void): Promise<void> {
    let waiting: WaitingStatement[] = [];
    let begins = true;
    let isOpen = true;
    const send = async (statements: StatementRequest[], end: RunRequest['end']): Promise<RunReply> => {
      const request = { database: this.name, begins, statements, end };
      begins = false;
      // Without a reply the thread is gone, and the transaction with it.
      isOpen = false;
      const reply = await connection.run(request);
      isOpen = reply.failure ? !reply.failure.isEnded : !end;
      return reply;
    };
    const add = (statement: WaitingStatement) => {
      if (!isOpen) throw new Error('A statement was given outside of the callbacks of its transaction');
      waiting.push(statement);
    };
    try {
      work(collectStatements(add));
      while (waiting.length) {
        const batch = waiting;
        waiting = [];
        const isLast = batch.every(({ done, failed }) => !done && !failed);
        const { replies, failure } = await send(
          batch.map(({ request }) => request),
          isLast ? 'commit' : null,
        );
        for (const [index, reply] of replies.entries()) batch[index].done?.(reply);
        if (!failure) continue;
        const error = new Error(failure.message);
        const goesOn = batch[replies.length]?.failed?.(error) === 'continue';
        if (!goesOn || failure.isEnded) throw error;
        waiting = [...batch.slice(replies.length + 1), ...waiting];
      }
      if (!isOpen) return;
      const { failure } = await send([], 'commit');
      if (failure) throw new Error(failure.message);
    } catch (error) {
      if (isOpen && !begins) await send([], 'rollback');
      throw error;
    } finally {
      isOpen = false;
    }
  }
}

function collectStatements(add: (statement: WaitingStatement) => void): Transaction {
  return {
    execute(sql, values = [], done, failed) {
      add({
        request: { sql, rows: [values.map(toStoredValue)], skipsFailures: false },
        done: done && ((reply) => done(readReply(reply))),
        failed,
      });
    },
    executeMany(sql, rows: readonly (readonly SqlValue[])[], done, rowFailed) {
      add({
        request: { sql, rows: rows.map((values) => values.map(toStoredValue)), skipsFailures: !!rowFailed },
        done:
          (done || rowFailed) &&
          (({ failures }) => {
            for (const { index, message } of failures) rowFailed?.(new Error(message), index);
            done?.();
          }),
      });
    },
  };
}

function readReply({ columns, rows, rowsAffected, insertId }: StatementReply): StatementResult {
  const read = (values: unknown[]): Row => {
    const row: Row = {};
    for (let i = 0; i < columns.length; i++) row[columns[i]] = values[i];
    return row;
  };
  return { rows: rows.map(read), rowsAffected, insertId };
}
