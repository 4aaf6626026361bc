import { Connections } from '../../foundation/registries/connections.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { getCurrentState, tellStepSlip } from '../state/current-state.ts';
import { type Outcome, ServiceTask } from './service-task.ts';

/** Queues the step's records, which are stored at the end of the workflow. */
export class TransactRecord extends ServiceTask {
  protected override readonly surfaceName = 'ServiceTask_TransactRecordWrapper';
  readonly mayBeLast = true;

  protected override work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void {
    const params = this._params;
    params.operation ||= 'Insert';
    params.ConnectionId ||= Connections.LOCAL ? 'LOCAL' : 'MX';
    params.includeGeometry = isTrue(params.IncludeGeometry);
    const data = getCurrentState();
    const all = recordSet?.toArray() ?? [];
    const records = isTrue(params.TransactRecordSet) ? all : all.slice(0, 1);
    if (data && recordSet && records.length > 0) {
      const resources = records.map((record) =>
        Resource.getResource(record.getResourceName() ?? '', params.ConnectionId),
      );
      const refused = resources.findIndex((resource) => !resource?.connectionObj?.getTransactionClient?.());
      if (refused >= 0) {
        // At the end of the workflow it would be too late to go back.
        const layer = records[refused].getResourceName() || 'A record without a layer';
        tellStepSlip(data, data.wfsID, `${layer} can't be stored on "${params.ConnectionId}".`);
        report({ failure: 'This can’t be saved on this device.' });
        return;
      }
      data._QEL_TRANSACTIONS = [...(data._QEL_TRANSACTIONS ?? []), { recordSet, params }];
      // What is not known by then keeps the end of the workflow waiting.
      for (const resource of new Set(resources)) resource?.loadResourceMetadata();
    }
    // The step's frame is there before it ends.
    setTimeout(() => report({ result: undefined }));
  }

  /** The queue is all that changes. */
  protected override store(): boolean {
    return this.isCurrent;
  }
}
