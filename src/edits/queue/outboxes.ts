import { QelEvent } from '../../foundation/events/event.ts';
import { error as logError } from '../../foundation/util/log.ts';
import type { SendReport } from './offline-queue.ts';

/** An edit that the data service did not accept. It stays on the device until it is sent or thrown away. */
export interface UnacceptedEdit {
  id: string;
  /** Milliseconds since 1970. */
  savedAt: number;
  /** Why, in the words of the service. */
  words: string;
  rows: { action: string; resource: string; values: Record<string, string> }[];
}

/** An edit that is on its way to the data service. */
export type WaitingEdit = Omit<UnacceptedEdit, 'id' | 'words'>;

/**
 * Edits that somebody else than the queue keeps until the data service has them, such as the rows of the device's tables.
 * Wherever the user sees or is asked what isn't saved yet, they count too.
 */
export interface Outbox {
  /** How many edits wait to be sent: those of one user, or of all. */
  countWaiting(user?: string | null): number;
  /** Why the service takes none of them though it can be reached, in its own words. */
  getTrouble?(): string | null;
  /** The newest of them, to be looked at. */
  listWaiting(user?: string | null): Promise<WaitingEdit[]>;
  /** What the service did not accept and nobody sends by itself. */
  listUnaccepted(user?: string | null): UnacceptedEdit[];
  /**
   * Sends what waits, if anything does; false when something still does. The queue is empty when this is called. It may call
   * `editQueue.send`, but not `sendEdits`, which calls it.
   */
  send(): Promise<boolean>;
  /** Puts an unaccepted edit among those that wait. */
  retry(id: string): void | Promise<void>;
  /** Throws an unaccepted edit away, for good. */
  discard(id: string): void | Promise<void>;
  /** Notified when another number of edits waits, or is not accepted. */
  readonly changed: QelEvent<void>;
}

const outboxes = new Set<Outbox>();

export const outboxChanged = new QelEvent<void>();
const tellChange = () => outboxChanged._notify();

/** Gives the way to take it away again. */
export function addOutbox(outbox: Outbox): () => void {
  outboxes.add(outbox);
  outbox.changed.addCallback(tellChange);
  tellChange();
  return () => {
    outboxes.delete(outbox);
    outbox.changed.removeCallback(tellChange);
    tellChange();
  };
}

export const countInOutboxes = (user?: string | null): number =>
  [...outboxes].reduce((sum, outbox) => sum + outbox.countWaiting(user), 0);

export const troubleInOutboxes = (): string | null =>
  [...outboxes].map((outbox) => outbox.getTrouble?.()).find((words) => words) ?? null;

export const unacceptedInOutboxes = (user?: string | null): UnacceptedEdit[] =>
  [...outboxes].flatMap((outbox) => outbox.listUnaccepted(user));

export const waitingInOutboxes = async (user?: string | null): Promise<WaitingEdit[]> =>
  (await Promise.all([...outboxes].map((outbox) => outbox.listWaiting(user)))).flat();

/** The outbox that has an unaccepted edit of that id. */
export const outboxWith = (id: string): Outbox | undefined =>
  [...outboxes].find((outbox) => outbox.listUnaccepted().some((edit) => edit.id === id));

/**
 * Goes on where the queue has ended: what it holds was made before, or hangs on it. Each outbox is asked, whatever its last
 * count was: something may have been saved a moment ago.
 */
export function sendOutboxes(report: SendReport, done: (report: SendReport) => void): void {
  const finish = (isEmpty: boolean) =>
    done({ isEmpty, notAccepted: report.notAccepted + unacceptedInOutboxes().length });
  if (!report.isEmpty || outboxes.size === 0) {
    finish(report.isEmpty);
    return;
  }
  const sent = [...outboxes].map((outbox) =>
    outbox.send().catch((failure) => {
      logError(failure);
      return false;
    }),
  );
  Promise.all(sent).then((areEmpty) => finish(!areEmpty.includes(false)));
}
