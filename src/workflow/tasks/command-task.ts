/*
 * Runs the command that the step's parameters name and turns what it tells into an Outcome for the
 * workflow. `work` makes the command, adds its listeners and only then calls `exec`, because a
 * command may tell how it ended while `exec` still runs. What it tells goes through `resultOf`,
 * which asks `recordsIn` whether there are records in it and otherwise looks at what the state
 * holds at `recordsPath`.
 */
import { createCommand } from '../../commands/base/create-command.ts';
import { isPlainObject, noteExpressions } from '../../commands/base/parameters.ts';
import { SilentEvent } from '../../foundation/events/event.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { valueAt } from '../process/expressions.ts';
import { getCurrentState } from '../state/current-state.ts';
import { expressionOf } from './parameters.ts';
import { type Outcome, ServiceTask } from './service-task.ts';

/** The records that a report brings, if any: itself, or as its value. */
export function recordsIn(report: unknown): RecordSet | undefined {
  // Only a plain object is looked into for its `value`. A record or a record set is taken as it
  // is.
  const value = isPlainObject(report) ? report.value : report;
  if (value instanceof RecordSet) return value;
  if (!(value instanceof DataRecord)) return undefined;
  const records = new RecordSet(value.getCompositeKeyField());
  records.setRecord(value, true);
  return records;
}

/** Runs any command, and waits until it tells how it ended. */
export class CommandWrapper extends ServiceTask {
  protected override readonly surfaceName = 'ServiceTask_CommandWrapper';

  private expressions(): [string, string][] {
    // A parameter without an expression gives an empty list, which `flatMap` drops.
    return Object.entries(this.configured).flatMap(([name, configured]) => {
      const expression = expressionOf(configured);
      return expression === undefined ? [] : [[name, expression]];
    });
  }

  /** Only records may take the place of records. Where the process names another place, it gets what was reported as it is. */
  private resultOf(reported: unknown, recordSet: RecordSet | undefined): unknown {
    const { recordsPath } = this;
    if (recordsPath === 'recordSet') return recordsIn(reported) ?? recordSet;
    // If a record set stands there now and the report is, say, the text 'true', the set stays. If
    // anything else stands there, the report replaces it.
    const former = valueAt(getCurrentState(), recordsPath);
    return recordsIn(reported) ?? (former instanceof RecordSet ? former : reported);
  }

  protected override work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void {
    const { commandName } = this._params;
    // The notes are made on the same object that the command is created from, so they come first.
    noteExpressions(this._params, this.expressions());
    const command: any = createCommand(commandName, this._params, this.context, this.label);
    if (!command) {
      report({ failure: 'This step can’t be done on this device.' });
      return;
    }
    const finish = (outcome: any) => {
      // An error counts before a cancellation. For the latter, `executed` has to be exactly false
      // beside a `self`, so undefined or a plain text is a success.
      if (outcome?.error) report({ failure: String(outcome.error) });
      else if (outcome?.self && outcome.executed === false) report({ isCancelled: true });
      else report({ result: this.resultOf(outcome, recordSet) });
    };
    const event = command.commandExecuted ?? command.executed;
    // Such a command is not waited for: its step succeeds as soon as `exec` returns, and with
    // undefined as the outcome the incoming records go on.
    const isSilent = event instanceof SilentEvent || !event;
    if (!isSilent) event.addCallback(finish);
    command.cancelled?.addCallback(() => report({ isCancelled: true }));
    command.exec(recordSet);
    if (isSilent) finish(undefined);
  }
}
