import type { PersistSuccess } from '../foundation/undo/operation-manager.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import type { Record } from '../records/record.ts';
import type { DraftMark } from './drafts/draft-marks.ts';
import type { ActionEntry, TransactionEvent } from './edit-versions.ts';

/** Why a row was not taken, in the words of whoever refused it; null for a written one. */
export type RowOutcome = string | null;

/** How a commit ended: with an outcome for each of its rows, in their order, or without any. */
export type CommitReport = { answer: unknown; outcomes: RowOutcome[] } | { failure: unknown };

/** Whether the commit has written anything that it was to write. */
export function isWritten(report: CommitReport): boolean {
  return 'outcomes' in report && (report.outcomes.length === 0 || report.outcomes.includes(null));
}

/** The words of the refusals, each once. */
function refusalsIn(outcomes: RowOutcome[]): string {
  return [...new Set(outcomes.filter((words) => words !== null))].join(' ');
}

/** Tells a pair of callbacks how a commit ended. One of which every row was refused has failed, in the words of the refusals. */
export function tellCallbacks(
  report: CommitReport,
  onSuccess?: PersistSuccess,
  onError?: (failure: any) => void,
): void {
  if ('failure' in report) {
    callSafely(onError, report.failure);
    return;
  }
  const { answer, outcomes } = report;
  const refusals = refusalsIn(outcomes);
  if (isWritten(report)) {
    const written = outcomes.filter((words) => words === null).length;
    callSafely(onSuccess, answer, outcomes.length, written, refusals);
  } else callSafely(onError, { Response: { Error: { message: refusals } } });
}

/**
 * What each connection offers to whoever changes records: the client of the data service, which sends edits, and that of the
 * device, which writes them into its own tables. Both number new records, and gather changes in an open transaction.
 */
export interface EditClient {
  readonly params: { resolveLocalFileURIs?: boolean; name?: string };

  // The version that edits go into.
  getVersionId(): string | null;
  setVersionId(id: string | null): void;
  hasActiveVersion(): boolean;
  createVersion(
    name?: string,
    description?: string,
    onSuccess?: () => void,
    onError?: (failure?: any) => void,
    sequence?: number,
  ): void;

  /** The number that the next new record of this connection takes. */
  getSequenceId(): number | undefined;
  getNextSequenceId(): number | undefined;
  setSequenceId(sequence: number): void;

  // The open transaction.
  beginTransaction(): void;
  hasActiveTransaction(): boolean;
  clearTransaction(): void;
  addTransaction(action: string, record: Record, resourceName: string): void;
  insert(record: Record, resourceName: string): void;
  update(record: Record, resourceName: string): void;
  remove(record: Record, resourceName: string): void;
  transactionInProgress(): boolean;
  /** Writes what the open transaction holds, and calls back once, also when it holds nothing. */
  commit(done: (report: CommitReport) => void): void;
  /** Resolves when all commits so far have ended, of a client that writes on the device. */
  whenWritten?(): Promise<unknown>;
  /** Does work for which no commit may be under way, of a client that writes on the device. */
  betweenCommits?(work: () => Promise<void>): Promise<void>;

  /** The marks of the edits that it has written since they were last forgotten. */
  readDraftMarks?(): Promise<DraftMark[]>;
  forgetDraftMarks?(isOpen: (draft: string) => boolean): Promise<void>;

  /** Hears of commits that have ended. The id that this gives ends it. */
  addCallback(
    event: TransactionEvent,
    callback: (actions: ActionEntry[]) => void,
  ): string | number | undefined;
  removeCallback(event: TransactionEvent, id?: string | number): void;
}

/** Calls back with what each commit of the client has written. Gives the way to end that. */
export function watchCommits(
  client: EditClient | null | undefined,
  hear: (actions: ActionEntry[]) => void,
): () => void {
  const id = client?.addCallback('transactionComplete', hear);
  return () => {
    // Without an id, the callbacks of all others would go.
    if (id !== undefined) client!.removeCallback('transactionComplete', id);
  };
}
