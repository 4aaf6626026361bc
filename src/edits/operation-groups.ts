import { QelEvent } from '../foundation/events/event.ts';
import { Connections } from '../foundation/registries/connections.ts';
import {
  OperationManager,
  type PersistError,
  type PersistSuccess,
} from '../foundation/undo/operation-manager.ts';
import type { OperationGroup } from '../foundation/undo/operations.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import type { Record } from '../records/record.ts';
import { EditWaits } from './queue/edit-waits.ts';

/** Hears how the changes of a group have ended: with a failure, on the device alone, where they wait for the network, or well. */
type GroupEnd = (failure?: unknown, isWaiting?: true) => void;

/** Milliseconds until a group that an observer has kept open is closed again. */
const CLOSING_PAUSE = 250;

/**
 * Runs the work in an operation group of its own, and closes the group however the work ends: at once, or as soon as nobody
 * keeps it open. What the work throws goes to the error callback, like whatever keeps its changes from being sent.
 */
export function inOperationGroup(
  name: string,
  work: () => void,
  onSuccess?: PersistSuccess,
  onError?: PersistError,
): void {
  OperationManager.beginOperationGroup(name);
  const group = OperationManager.getCurrentGroup();
  try {
    work();
  } catch (failure) {
    callSafely(onError, failure);
  }
  const close = () => {
    if (OperationManager.getCurrentGroup() !== group) return;
    if (!OperationManager.endOperationGroup(onSuccess, onError)) setTimeout(close, CLOSING_PAUSE);
  };
  close();
}

/** The connections that will report on the changes of the group. */
function countReporters(group: OperationGroup | null): number {
  const clients = new Set<unknown>();
  for (const operation of group?.stack ?? []) {
    for (const { kind, memento } of operation.stack) {
      if (kind !== 'STATE' || !memento.source) continue;
      const client = Connections[memento.source]?.getTransactionClient?.();
      if (client && !client.hasActiveTransaction()) clients.add(client);
    }
  }
  return clients.size;
}

/**
 * Closes the open operation group and calls back exactly once: when every connection has told how its changes ended, at
 * once when there are none, and with the first failure if there was one. Changes that wait on the device for the network
 * are saved: whoever took that for a failure would save them a second time. `isWaiting` tells them apart.
 */
export function closeOperationGroup(callback: GroupEnd): void {
  let open = countReporters(OperationManager.getCurrentGroup());
  let isDone = false;
  let firstFailure: unknown;
  let isWaiting = false;
  const finish = () => {
    if (isDone) return;
    isDone = true;
    if (firstFailure !== undefined) callSafely(callback, firstFailure);
    else if (isWaiting) callSafely(callback, undefined, true);
    else callSafely(callback);
  };
  const report = (failure?: unknown) => {
    firstFailure ??= failure;
    open -= 1;
    if (open <= 0) finish();
  };
  try {
    const isClosed = OperationManager.endOperationGroup(
      (_answer, attempted, written, refusals) => {
        const refused = attempted - written;
        report(
          refused > 0 ? new Error(`${refused} of ${attempted} changes were refused. ${refusals}`) : undefined,
        );
      },
      (failure) => {
        const waits = failure instanceof EditWaits;
        isWaiting ||= waits;
        report(waits ? undefined : (failure ?? new Error('The changes could not be sent.')));
      },
    );
    if (!isClosed) firstFailure = new Error('The operation group was kept open.');
    if (!isClosed || open === 0) finish();
  } catch (failure) {
    firstFailure = failure;
    finish();
  }
}

/** Records are about to be stored. `ended` tells once how that was, with the failure if there was one. */
export const storingBegun = new QelEvent<{ records: readonly Record[]; ended: QelEvent<unknown> }>();

/**
 * Announces records that are about to be stored: whoever marks them does so before their changes are made of them. Gives what closes
 * the operation group with these changes, and calls back as `closeOperationGroup` does. It takes the failure that there has been by
 * then, which comes first: the group may close well without a change that could not be made.
 */
export function beginStoring(records: readonly Record[]): (callback: GroupEnd, failure?: unknown) => void {
  const ended = new QelEvent<unknown>();
  storingBegun._notify({ records, ended });
  return (callback, thrown) => {
    const end: GroupEnd = (notSent, isWaiting) => {
      const failure = thrown ?? notSent;
      ended._notify(failure);
      callback(failure, isWaiting);
    };
    // Whoever has saved something meanwhile has closed it with them.
    if (OperationManager.getCurrentGroup()) closeOperationGroup(end);
    else end();
  };
}

/**
 * Stores records by changes in the open operation group, or in one of its own where none is open, and closes it however they end: a
 * group left open would refuse all later edits. Calls back as `closeOperationGroup` does; what the changes throw comes first.
 */
export function changeAndClose(records: readonly Record[], change: () => void, callback: GroupEnd): void {
  const close = beginStoring(records);
  let thrown: unknown;
  try {
    if (!OperationManager.getCurrentGroup()) OperationManager.beginOperationGroup();
    change();
  } catch (failure) {
    thrown = failure;
  }
  close(callback, thrown);
}
