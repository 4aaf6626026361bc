/*
 * Reads the step's first record, lets TransformRecord write its values into a target, and reports
 * a new record set that holds only that target. The target is a copy of the record at the
 * configured destination, or a copy of the source where none is there. A step without a record
 * reports a failure, and nothing is written.
 */
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { evalScript, firstOf, valueAt } from '../process/expressions.ts';
import { getCurrentState } from '../state/current-state.ts';
import { withUsualNames } from './parameters.ts';
import { type Outcome, ServiceTask } from './service-task.ts';
import { namedFields, TransformRecord } from './transform-record.ts';

/** Copies values of the step's record into another one, which then stands alone at the step's destination. */
export class TransformRecordWrapper extends ServiceTask {
  protected override readonly surfaceName = 'ServiceTask_TransformRecordWrapper';

  protected override work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void {
    const source = recordSet?.getByIndex(0);
    if (!source) {
      report({ failure: 'There is no record to take the values from.' });
      return;
    }
    const params = { ...this._params, storeDestinationRecord: this.findTarget() };
    const { read, written } = namedFields(params);
    this.tellUnread(source, read);
    new TransformRecord(params, this.context).exec(source, (target) => {
      // This runs inside exec, so the target already holds its new values when the listeners and
      // the report get it.
      this.tellNotStored(target, written);
      this.commandExecuted._notify(target);
      const result = new RecordSet(target.getCompositeKeyField());
      result.setRecord(target, true);
      report({ result });
    });
  }

  /** A copy of the record that is already at a configured destination. */
  private findTarget(): DataRecord | undefined {
    const { StoreDestination, StoreDestinationScript } = withUsualNames(this.configured.StoreRecord ?? {});
    const path =
      StoreDestination ||
      (StoreDestinationScript && evalScript(StoreDestinationScript, undefined, this.label));
    // The transfer writes to this clone, so it leaves the record at the destination as it was.
    return firstOf(valueAt(getCurrentState(), path))?.clone();
  }
}
