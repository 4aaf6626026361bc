/*
 * Sends the configured query and holds the step until there is an answer to judge. `work` fills in
 * the parameters and hands the sending to a `Retry`; `take` receives what comes back. A failed
 * line or an ended login only tells the user what the step waits for, while other answers are
 * measured against the wanted number of records and reported. `ServiceTask` keeps that report
 * until the workflow ends the step.
 */
import { QueryCommand } from '../../commands/query/query-command.ts';
import { isSessionExpired, isUnanswered } from '../../foundation/connection/types.ts';
import { ResolveAliases } from '../../foundation/util/aliases.ts';
import { Retry, SHORT_PAUSE } from '../../platform/line/retry.ts';
import { NoPosition } from '../../platform/shell/position.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { getCurrentState } from '../state/current-state.ts';
import { type Outcome, ServiceTask } from './service-task.ts';

/** Why the step is still waiting, for the user. */
function reasonOf(failure: unknown): string {
  if (failure instanceof NoPosition) return failure.message;
  return isSessionExpired(failure)
    ? 'You are no longer logged in. This goes on by itself once you are.'
    : 'There is no connection. This goes on by itself as soon as there is one.';
}

/** Puts the answer to a query in the place of a record set of the workflow. */
export class QueryWrapper extends ServiceTask {
  protected override readonly surfaceName = 'ServiceTask_QueryWrapper';
  /** The line may be slow, or gone. */
  protected override readonly canBeLeft = true;
  private retry: Retry | null = null;

  protected override work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void {
    const params = this._params;
    params.ConnectionId ||= 'LOCAL';
    params.Service ||= 'getbykey';
    if (params.ResourceName?.includes('$(')) {
      params.ResourceName = ResolveAliases(params.ResourceName, this.context?.applicationObjects);
    }
    const least = Number.parseInt(this.asConfigured('minRecords'), 10);
    // Where nothing is found, a form behind this step makes a new record.
    Resource.getResource(params.ResourceName, getCurrentState()!.ConnectionId)?.loadResourceMetadata();
    this.retry?.stop();
    // `take` is declared further down. That works because the callback reads it only when it runs,
    // and `retry.now()` comes after the declaration.
    const retry = new Retry(() => {
      if (this.isCurrent) new QueryCommand({ ...params }, this.context).exec(recordSet, take);
    }, SHORT_PAUSE);
    this.retry = retry;
    const take = (answer: RecordSet, failure?: unknown) => {
      // The same object serves a later visit with a new `Retry`, so an answer to a former one must
      // not count here.
      if (this.retry !== retry || !this.isCurrent) return;
      // Nothing was found only where there was an answer.
      if (failure !== undefined && (isUnanswered(failure) || isSessionExpired(failure))) {
        this.tellWaiting(reasonOf(failure));
        retry.failed();
        return;
      }
      this.commandExecuted._notify(answer);
      // Without a number in `minRecords`, one record is needed. With "0" an empty answer passes,
      // as 0 < 0 is false.
      if (answer.getCount() < (Number.isNaN(least) ? 1 : least)) {
        report({ failure: this.asConfigured('ErrorMessage') || 'Error querying for record' });
        return;
      }
      const result = new RecordSet(answer.getKeyFields(), answer.getColumnNames(), answer.getMaxRecords());
      // The name that was asked for, after its aliases were resolved.
      result.resourceName = params.ResourceName;
      result.addRecordCollection(answer.toArray());
      report({ result });
    };
    retry.now();
  }

  override dispose(callback: () => void): void {
    this.retry?.stop();
    super.dispose(callback);
  }
}
