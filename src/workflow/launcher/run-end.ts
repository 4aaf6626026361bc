import { recordsToStore, TransactRecord } from '../../commands/field/transact-record.ts';
import { beginStoring } from '../../edits/operation-groups.ts';
import { countEdits, countEditsOfPage } from '../../edits/queue/waiting-edits.ts';
import { isDeviceOnline } from '../../foundation/connection/connectivity.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error } from '../../foundation/util/log.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { getCurrentState, getParents } from '../state/current-state.ts';
import type { WorkflowRun } from '../state/run.ts';
import { isTest } from '../state/test-store.ts';
import type { QueuedTransaction } from '../state/types.ts';

/** Milliseconds after which the user hears that all is saved, though the data service has yet to answer. */
const SOON = 1000;

const NOT_SAFE = 'Keep the app open until they are sent: this device has no room for them.';

/** What has become of the answers. They are left out where none were given, or a message of the process's own tells of them. */
function wordsFor(isWaiting: boolean, areToTell: boolean): string {
  if (!isWaiting) return areToTell ? 'Your answers are saved.' : '';
  // With a network, the line may be slow or dead, or another window of the app may send them.
  const when = isDeviceOnline() ? 'as soon as possible' : 'when there is a connection';
  return areToTell ? `Your answers are saved, and sent ${when}.` : `It will be sent ${when}.`;
}

let endNotice = () => {};

/** Another workflow begins: its first fields would be hidden under what was said at the end of the last one. */
export function endRunNotice(): void {
  endNotice();
}

/** Stores what the steps of one run have queued, runs the commands that follow, and tells the user how it ended. */
export class RunEnd {
  private isTold = false;
  private hasAnswers = false;

  constructor(
    private readonly params: Table,
    private readonly context: CommandContext,
    /** Classes; null for those that don't exist. */
    private readonly commands: readonly any[],
    private readonly label?: string,
  ) {}

  finish(run: WorkflowRun): void {
    const state = { ...getCurrentState() };
    const runCommands = () => this.runCommands({ ...this.params, state });
    // Who plays a workflow back stores nothing.
    const queue = isTest() ? [] : (state._QEL_TRANSACTIONS ?? []);
    run.records = queue.flatMap(({ recordSet, params }) => recordsToStore(recordSet, params));
    const close = beginStoring(run.records);
    run.draft?.close();
    // A nested workflow is kept with the first of its parents.
    getParents()[0]?.data?._QEL_RUN.draft?.storingPart(run.records);
    this.hasAnswers = run.answers.hasAny;
    // The commands that follow may start another workflow.
    run.answers.hasAny = false;
    if (queue.length === 0) {
      runCommands();
      this.tell();
      return;
    }
    if (!OperationManager.getCurrentGroup()) OperationManager.beginOperationGroup(this.label);
    let telling: ReturnType<typeof setTimeout> | undefined;
    const complete = (failure?: unknown, isWaiting?: boolean) => {
      clearTimeout(telling);
      if (failure !== undefined) {
        this.tellFailure(failure);
        return;
      }
      runCommands();
      // The device's own tables take everything at once, line or no line, count it right after this, and send it soon.
      queueMicrotask(() => this.tell(isWaiting || (countEdits().waiting > 0 && !isDeviceOnline())));
    };
    // Nothing may keep the records waiting: whoever else has opened the group opens another one when it comes to storing.
    this.store(queue, (failure) => {
      // Before that, none of them is where it would be sent from.
      if (failure === undefined) telling = setTimeout(() => this.tell(true), SOON);
      close(complete, failure);
    });
  }

  /** One after the other, all into the open group. Calls back with the first failure. */
  private store(
    [entry, ...others]: readonly QueuedTransaction[],
    callback: (failure?: unknown) => void,
  ): void {
    if (!entry) {
      callback();
      return;
    }
    const params = { ...entry.params, CommitTransaction: 'false' };
    new TransactRecord(params, this.context).exec(entry.recordSet, (_records, failure) =>
      this.store(others, (next) => callback(failure ?? next)),
    );
  }

  private runCommands(params: Table): void {
    for (const Command of this.commands) {
      if (Command) callSafely(() => new Command(params).exec());
      else error('Workflow Engine: command for onFinish is not a function');
    }
  }

  /** Without records that were stored there is nothing to say of them. */
  private tell(isWaiting?: boolean): void {
    const { showConfirmation, finishMessage } = this.params;
    if (this.isTold || !showConfirmation) return;
    this.isTold = true;
    if (isWaiting && countEditsOfPage() > 0) {
      endNotice = showToast(NOT_SAFE, { header: 'Your answers are not kept yet' });
      return;
    }
    const text = isWaiting === undefined ? '' : wordsFor(isWaiting, this.hasAnswers && !finishMessage);
    endNotice = showToast(text, { header: finishMessage || 'Workflow Completed!', isDone: true });
  }

  private tellFailure(failure: unknown): void {
    if (this.isTold) endNotice();
    error(`Workflow Engine: the records are not all stored: ${errorMessage(failure)}`);
    showToast(errorMessage(failure), { header: 'Not all of your answers are saved' });
  }
}
