import { watchCommits } from '../../edits/edit-client.ts';
import { editQueue } from '../../edits/persistence.ts';
import { requestRoot, rowsOf } from '../../edits/request-rows.ts';
import { type IRemoteConnection, OFFLINE_MESSAGE } from '../../foundation/connection/types.ts';
import { within } from '../../foundation/util/within.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** Milliseconds until somebody looks again whether the edits of a resource have left the queue. */
const LOOK_AGAIN = 500;

/** Sends what waits in the queue of edits, as far as that is possible now. */
export function sendQueue(): Promise<void> {
  if (!editQueue.hasPendingTransactions()) return Promise.resolve();
  return new Promise((resolve) => {
    const { runEnded } = editQueue;
    const end = runEnded.addCallback(() => {
      runEnded.removeCallback(end);
      resolve();
    });
    editQueue.send();
  });
}

/** Tells whether edits of the resource have reached the data service since the last question. Gives the way to end that, too. */
export function watchEdits(
  { resource }: ReplicatedTable,
  connection: IRemoteConnection,
): { haveArrived(): boolean; end(): void } {
  let isNew = false;
  const end = watchCommits(connection.getTransactionClient(), (actions) => {
    if (actions.some((action) => action.resource.toLowerCase() === resource.toLowerCase())) isNew = true;
  });
  return {
    haveArrived() {
      const wasNew = isNew;
      isNew = false;
      return wasNew;
    },
    end,
  };
}

/**
 * Edits in the queue and rows in the outbox have no common order. Those in the queue are older, and go first: fails when they can't.
 * Edits of other resources have nothing to do with it, and may wait long for their answers.
 */
export async function sendQueuedOf(
  { resource }: ReplicatedTable,
  { userId }: Pick<IRemoteConnection, 'userId'>,
): Promise<void> {
  if (!isQueued(resource, userId)) return;
  // While the user works, the queue may never be empty.
  const ended = sendQueue().then(() => true);
  while (isQueued(resource, userId)) if (await within(LOOK_AGAIN, ended)) break;
  if (isQueued(resource, userId)) throw new Error(OFFLINE_MESSAGE);
}

/** Whether edits of the user still wait there that concern the resource. */
function isQueued(resourceName: string, userId: string | null | undefined): boolean {
  const wanted = resourceName.toLowerCase();
  return editQueue.waitingEdits().some(({ xml, user }) => {
    if (user && userId && user !== userId) return false;
    const root = requestRoot(xml);
    return root !== null && rowsOf(root).some(({ resource }) => resource.toLowerCase() === wanted);
  });
}
