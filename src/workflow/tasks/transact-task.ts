import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { getCurrentState } from '../state/current-state.ts';
import { type Outcome, ServiceTask } from './service-task.ts';

/** Queues the step's records, which are stored at the end of the workflow. */
export class TransactRecord extends ServiceTask {
  protected override readonly surfaceName = 'ServiceTask_TransactRecordWrapper';

  protected override work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void {
    const params = this._params;
    params.operation ||= 'Insert';
    params.ConnectionId ||= Connections.LOCAL ? 'LOCAL' : 'MX';
    params.includeGeometry = String(params.IncludeGeometry).toLowerCase() === 'true';
    const data = getCurrentState();
    const name = recordSet?.getByIndex(0)?.getResourceName();
    if (data && recordSet && name) {
      const resource = Resource.getResource(name, params.ConnectionId);
      if (!resource?.connectionObj?.getTransactionClient?.()) {
        // At the end of the workflow it would be too late to go back.
        error(`Workflow Engine: ${name} on ${params.ConnectionId} takes no changes.`);
        report({ failure: 'This can’t be saved on this device.' });
        return;
      }
      data._QEL_TRANSACTIONS = [...(data._QEL_TRANSACTIONS ?? []), { recordSet, params }];
      // What is not known by then keeps the end of the workflow waiting.
      resource.loadResourceMetadata();
    }
    // The step's frame is there before it ends.
    setTimeout(() => report({ result: undefined }));
  }

  /** The queue is all that changes. */
  protected override store(): boolean {
    return this.isCurrent;
  }
}
