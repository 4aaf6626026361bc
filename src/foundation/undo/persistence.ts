import { showAlert } from '../../platform/widgets/alert.ts';
import { Connection } from '../connection/remote-connection.ts';
import { isOffline, OFFLINE_MESSAGE } from '../connection/types.ts';
import { Connections, registeredConnections } from '../registries/connections.ts';
import { error as logError } from '../util/log.ts';
import type { CheckPointEvent, IStateful, Memento } from './mementos.ts';
import type { OfflineQueue, TransactionQueueItem } from './offline-queue.ts';
import type { OperationGroup } from './operations.ts';

/** Hears the service's answer, the number of rows sent and the number of rows written. */
export type PersistSuccess = (answer: any, attempted: number, written: number) => void;
export type PersistError = (error: any) => void;

interface Change {
  memento: Memento;
  owner: IStateful;
}

/**
 * Sends the changes of a closed group: one transaction per connection. What can't be sent now waits in the offline
 * queue, and new transactions always wait behind older ones.
 */
export class Persistence {
  /** Clients whose document could neither be sent nor kept; the next group of theirs takes it along. */
  private readonly unkept = new Set<any>();

  constructor(
    private readonly queue: OfflineQueue,
    private readonly undo: () => void,
  ) {}

  persist(group: OperationGroup, onSuccess?: PersistSuccess, onError?: PersistError): void {
    const clients: any[] = [];
    const changes = this.writeChanges(group, clients, onError);
    for (const { owner } of changes) this.setCheckPoint(owner, onError);
    for (const client of clients) this.commit(client, onSuccess, onError);
  }

  private writeChanges(group: OperationGroup, clients: any[], onError?: PersistError): Change[] {
    const changes: Change[] = [];
    for (const operation of group.stack) {
      for (const entry of operation.stack) {
        if (entry.kind !== 'STATE' || !entry.memento.source) continue;
        const { memento, owner } = entry;
        const client = (Connections as any)[memento.source!]?.getTransactionClient?.();
        if (
          client &&
          (!client.hasActiveTransaction() || this.unkept.has(client)) &&
          !clients.includes(client)
        ) {
          if (!client.hasActiveTransaction()) client.beginTransaction();
          this.unkept.delete(client);
          clients.push(client);
        }
        if (changes.some((earlier) => earlier.owner === owner && earlier.memento.isSameMember(memento)))
          continue;
        changes.push({ memento, owner });
        try {
          owner.persistStateChange?.(memento);
        } catch (failure) {
          logError(failure);
          onError?.(failure);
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

  private commit(client: any, onSuccess?: PersistSuccess, onError?: PersistError): void {
    const connectionId = remoteConnectionId(client);
    const item: TransactionQueueItem = {
      connectionId: connectionId ?? '',
      temporaryResourceName: client.getTemporaryResourceName(),
      xml: client.getTransactionXml(),
    };
    if (connectionId !== null && !this.queue.isEmpty) {
      client.clearTransaction();
      onError?.(this.keep(client, item) ?? new Error(OFFLINE_MESSAGE));
      return;
    }
    client.commitTransaction(
      (answer: unknown, attempted: number, written: number) => onSuccess?.(answer, attempted, written),
      (failure: unknown) => {
        const notKept = isOffline(failure) && connectionId !== null ? this.keep(client, item) : null;
        onError?.(notKept ?? failure);
      },
    );
  }

  /** Puts a transaction into the queue. Where the device can't keep it, it goes back to its client and the user hears. */
  private keep(client: any, item: TransactionQueueItem): Error | null {
    try {
      this.queue.append(item);
      return null;
    } catch (failure) {
      logError(failure);
      client.returnTransaction(item.xml, item.temporaryResourceName);
      this.unkept.add(client);
      const message =
        'The storage of this device is full: your last edits are not kept when you close the app. ' +
        'Free some space, then save again.';
      showAlert(message);
      return new Error(message);
    }
  }
}

/** The id of the remote connection that owns the transaction client; null for the device's own client. */
function remoteConnectionId(client: unknown): string | null {
  for (const [id, connection] of registeredConnections()) {
    if (connection instanceof Connection && connection.getTransactionClient() === client) return id;
  }
  return null;
}
