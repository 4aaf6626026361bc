/*
 * Turns the state changes of a closed operation group into one transaction per connection. The
 * owners first write their changes into the open transactions, then check points are set, and only
 * then is each client committed: remote ones through the shared queue, the others directly. Owners
 * are told to keep or drop what they wrote. Loading the module creates the queue, listens to its
 * discarded edits and registers the outlet with `OperationManager`, so the import alone has
 * effects.
 */
import { Connection } from '../foundation/connection/remote-connection.ts';
import { Connections, registeredConnections } from '../foundation/registries/connections.ts';
import type { CheckPointEvent, IStateful, Memento } from '../foundation/undo/mementos.ts';
import {
  type EditOutlet,
  OperationManager,
  type PersistError,
  type PersistSuccess,
} from '../foundation/undo/operation-manager.ts';
import type { OperationGroup } from '../foundation/undo/operations.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { error as logError } from '../foundation/util/log.ts';
import { showAlert } from '../platform/widgets/alert.ts';
import { type EditClient, tellCallbacks } from './edit-client.ts';
import { OfflineQueue } from './queue/offline-queue.ts';
import { countInOutboxes, sendOutboxes } from './queue/outboxes.ts';
import { forgetNewRecord } from './records/new-records.ts';
import { noteDiscard } from './records/stored-copies.ts';
import { recordIdOf, requestRoot, rowsOf } from './request-rows.ts';
import { TransactionClient } from './transaction-client.ts';

interface Change {
  memento: Memento;
  owner: IStateful;
}

/** How the changes of a group were written into the transaction of one client. */
interface Written {
  /**
   * In the order of writing; `commit` matches outcomes to these by index.
   */
  changes: Change[];
  failure?: unknown;
}

/** Hands the changes of a closed group on to the data service: one transaction per connection. */
export class Persistence implements EditOutlet {
  constructor(
    private readonly queue: OfflineQueue,
    private readonly undo: () => void,
  ) {}

  /**
   * The outboxes get their turn only when the queue has reported, and the callback hears their
   * result.
   */
  send(callback?: (isEmpty: boolean, notAccepted: number) => void): void {
    this.queue.send((report) =>
      sendOutboxes(report, ({ isEmpty, notAccepted }) => callback?.(isEmpty, notAccepted)),
    );
  }

  hasPendingTransactions(): boolean {
    return this.queue.hasPendingTransactions() || countInOutboxes() > 0;
  }

  /**
   * The callbacks are called per client, not per group: changes for two connections can report
   * twice.
   */
  persist(group: OperationGroup, onSuccess?: PersistSuccess, onError?: PersistError): void {
    const clients = new Map<EditClient, Written>();
    const changes = this.writeChanges(group, clients);
    for (const { owner } of changes) callSafely(() => this.setCheckPoint(owner, onError));
    for (const [client, { changes, failure }] of clients) {
      if (failure === undefined) this.commit(client, changes, onSuccess, onError);
      else if (changes.length > 0) this.commit(client, changes, () => onError?.(failure), onError);
      else {
        // An open transaction left behind would make the next group take this client for one that
        // somebody else commits.
        client.clearTransaction();
        callSafely(onError, failure);
      }
    }
  }

  /** A change that can't be written must not keep the others from the data service. */
  private writeChanges(group: OperationGroup, clients: Map<EditClient, Written>): Change[] {
    const changes: Change[] = [];
    for (const operation of group.stack) {
      for (const entry of operation.stack) {
        if (entry.kind !== 'STATE' || !entry.memento.source) continue;
        const { memento, owner } = entry;
        const client = Connections[memento.source!]?.getTransactionClient?.();
        // A client whose transaction was open before the group gets its changes written but isn't
        // entered in `clients`, so it isn't committed here. `countReporters` leaves it out by the
        // same test.
        if (client && !client.hasActiveTransaction()) {
          client.beginTransaction();
          clients.set(client, { changes: [] });
        }
        // Only the first memento of a member counts. If one field was changed three times, the
        // owner is asked to write once.
        if (changes.some((earlier) => earlier.owner === owner && earlier.memento.isSameMember(memento)))
          continue;
        changes.push({ memento, owner });
        const written = client && clients.get(client);
        try {
          owner.persistStateChange?.(memento);
          written?.changes.push({ memento, owner });
        } catch (failure) {
          logError(failure);
          // Stays undefined as long as all writes succeed, which is how `persist` tells the cases
          // apart; a later failure replaces an earlier one.
          if (written) written.failure = failure;
          drop({ memento, owner });
        }
      }
    }
    return changes;
  }

  private setCheckPoint(owner: IStateful, onError?: PersistError): void {
    owner.setCheckPoint?.((event: CheckPointEvent) => {
      const status = event.getStatus();
      if (status === 'SUCCESS') return;
      showAlert(`${status} Transaction Failed. Invalid input `);
      this.undo();
      onError?.(event);
    });
  }

  /** The device's own client writes at once; what goes to the data service takes its turn in the queue. */
  private commit(
    client: EditClient,
    changes: Change[],
    onSuccess?: PersistSuccess,
    onError?: PersistError,
  ): void {
    const connectionId = remoteConnectionId(client);
    if (connectionId !== null && client instanceof TransactionClient) {
      const request = client.takeRequest();
      // Kept before the service has answered: from here on the queue is responsible for the
      // request.
      for (const change of changes) keep(change);
      if (request) this.queue.add({ connectionId, ...request }, onSuccess, onError);
      return;
    }
    client.commit((report) => {
      const outcomes = 'outcomes' in report ? report.outcomes : [];
      // Only an explicit null keeps a change. With three changes and outcomes of null and an
      // error, the first is kept and the other two are dropped; a report without outcomes drops
      // them all.
      for (const [index, change] of changes.entries()) (outcomes[index] === null ? keep : drop)(change);
      tellCallbacks(report, onSuccess, onError);
    });
  }
}

const keep = ({ owner, memento }: Change): void => callSafely(() => owner.keepStateChange?.(memento));
const drop = ({ owner, memento }: Change): void => callSafely(() => owner.dropStateChange?.(memento));

/** The id of the remote connection that owns the transaction client; null for the device's own client. */
function remoteConnectionId(client: unknown): string | null {
  for (const [id, connection] of registeredConnections()) {
    if (connection instanceof Connection && connection.getTransactionClient() === client) return id;
  }
  return null;
}

export const editQueue = new OfflineQueue();

/** The user has thrown changes away. What the data service never had is new when it is saved again. */
export function noteThrownAway(changes: { action: string; resource: string; id: string | null }[]): void {
  noteDiscard();
  for (const { action, resource, id } of changes) {
    if (action === 'Insert') forgetNewRecord(resource, id ?? '');
  }
}

// A discarded request without a readable root adds no rows, and the others are still noted.
editQueue.discarded.addCallback((edits) => {
  const rows = edits.flatMap(({ xml }) => {
    const root = requestRoot(xml);
    return root ? rowsOf(root) : [];
  });
  noteThrownAway(rows.map(({ row, ...change }) => ({ ...change, id: recordIdOf(row) })));
});

OperationManager.sendThrough(new Persistence(editQueue, () => OperationManager.undo()));
