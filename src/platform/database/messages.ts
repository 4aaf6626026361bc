import type { StoredValue } from './values.ts';

/** The files of all databases, and the lock that the window holds which has them. */
export const POOL = 'databases';

/** Only one window at a time may write what the app keeps on the device. */
export const IN_USE_ELSEWHERE = 'The data on this device is in use by another window.';

export interface StatementRequest {
  sql: string;
  /** The statement runs once with each list. */
  rows: StoredValue[][];
  /** Leaves rows out that fail, and reports them. */
  skipsFailures: boolean;
}

export interface StatementReply {
  columns: string[];
  rows: unknown[][];
  rowsAffected: number;
  insertId?: number;
  failures: { index: number; message: string }[];
}

/** Statements of one transaction that are known so far. */
export interface RunRequest {
  database: string;
  /** The transaction starts with this request. */
  begins: boolean;
  /** Each statement stands for itself, outside of any transaction: it fails alone, which its reply says. */
  areSingle?: boolean;
  statements: StatementRequest[];
  end: 'commit' | 'rollback' | null;
  /** In the place of statements: closes the file, or deletes it. The next request opens it anew. */
  file?: 'close' | 'delete';
}

/** The replies up to the first statement that failed; `isEnded` when nothing of the transaction is left. */
export interface RunReply {
  replies: StatementReply[];
  failure?: { message: string; isEnded: boolean };
}

/** Every message to the worker is a numbered request, and is answered by a reply of that number. */
export type WorkerRequest = RunRequest & { number: number };

/** `unavailable` says why the databases can't be used at all. */
export type WorkerReply = { number: number } & (RunReply | { unavailable: string });
