import { foreignFields } from '../../edits/layer-fields.ts';
import { warn } from '../../foundation/util/log.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { evalScript, firstOf, valueAt } from '../process/expressions.ts';
import { getCurrentState, tellStepSlip } from '../state/current-state.ts';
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
    const missing = read.filter((name) => source.val(name) === undefined);
    this.tellForeign(source, missing, 'No value comes from there.');
    new TransformRecord(params, this.context).exec(source, (target) => {
      this.tellForeign(target, written, 'What is written there is not stored.', warn);
      this.commandExecuted._notify(target);
      const result = new RecordSet(target.getCompositeKeyField());
      result.setRecord(target, true);
      report({ result });
    });
  }

  /** Tells the author of those fields that the record's layer doesn't have, once that is described. */
  private tellForeign(record: DataRecord, names: string[], result: string, tell?: typeof warn): void {
    const data = getCurrentState()!;
    const layer = record.getResourceName();
    if (!layer || names.length === 0) return;
    Resource.getResource(layer, this._params.ConnectionId)?.loadResourceMetadata((metadata) => {
      for (const name of foreignFields(names, metadata))
        tellStepSlip(data, data.wfsID, `The layer "${layer}" has no field "${name}".`, result, tell);
    });
  }

  /** A copy of the record that is already at a configured destination. */
  private findTarget(): DataRecord | undefined {
    const { StoreDestination, StoreDestinationScript } = withUsualNames(this.configured.StoreRecord ?? {});
    const path =
      StoreDestination ||
      (StoreDestinationScript && evalScript(StoreDestinationScript, undefined, this.label));
    return firstOf(valueAt(getCurrentState(), path))?.clone();
  }
}
