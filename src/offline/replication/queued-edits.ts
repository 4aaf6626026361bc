import { editQueue } from '../../edits/persistence.ts';
import { requestRoot, rowsOf } from '../../edits/request-rows.ts';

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

/** Whether edits of the user still wait there that concern the resource. */
export function isQueued(resourceName: string, userId: string | null | undefined): boolean {
  const wanted = resourceName.toLowerCase();
  return editQueue.waitingEdits().some(({ xml, user }) => {
    if (user && userId && user !== userId) return false;
    const root = requestRoot(xml);
    return root !== null && rowsOf(root).some(({ resource }) => resource.toLowerCase() === wanted);
  });
}
