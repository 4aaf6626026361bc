import type { RowOutcome } from '../../edits/edit-client.ts';
import { editQueue } from '../../edits/persistence.ts';
import { EditWaits } from '../../edits/queue/edit-waits.ts';
import { unsentRecords } from '../../edits/queue/waiting-edits.ts';
import { type RecordChange, requestOf } from '../../edits/request-draft.ts';
import { errorMessage, type IConnection } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import type { Record } from '../../records/record.ts';

export interface Change {
  action: string;
  record: Record;
  resource: string;
}

/** The id by which both sides know the record. */
export function idOf(record: Record): string {
  const [session, sequence] = [record.val('_SESSIONID'), record.val('_RECSEQ')];
  return String(session != null && sequence != null ? `${session}_${sequence}` : record.val('_QEL_ID'));
}

/** The change as the data service gets it from its own connection. */
export function ownRequestOf({ action, record, resource }: Change, connection: IConnection) {
  // Only tables on the device know it. They may have failed after the record had got it.
  record.val('SIDX', null, false);
  return requestOf(
    [{ action: action as RecordChange['action'], record, resourceName: resource }],
    connection,
  );
}

/**
 * Changes of the device's tables that only the data service can write: because it fills in values that it looks up, because the
 * device has no room for them or no edit version yet, or because it has yet to bring the record. They go out with the edits of its
 * own connection, and come to the device as soon as the data service has them. Until then, all further changes of these records take
 * the same way.
 */
export class LeftToService {
  constructor(private readonly connectionId: () => string) {}

  /** Whether an earlier change of the record still waits to be sent. */
  waits({ record, resource }: Change): boolean {
    if (editQueue.unsent().length === 0) return false;
    const id = idOf(record);
    return unsentRecords(this.connectionId(), resource).some(({ values }) => values._QEL_ID === id);
  }

  /** Gives why the service didn't take the change. One that waits for the network is kept, and counts as written. */
  send(change: Change): Promise<RowOutcome> {
    const connectionId = this.connectionId();
    return new Promise((heard) => {
      editQueue.add(
        { connectionId, ...ownRequestOf(change, Connections[connectionId]) },
        (_answer, attempted, written, refusals) => heard(written < attempted ? String(refusals) : null),
        (failure) => heard(failure instanceof EditWaits ? null : errorMessage(failure)),
      );
    });
  }
}
