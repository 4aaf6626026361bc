import { faultsOfNames } from '../../edits/layer-fields.ts';
import { clone } from '../../foundation/util/copies.ts';
import { warn } from '../../foundation/util/log.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';
import type { Table } from '../process/process-file.ts';
import { getCurrentState, tellStepSlip } from '../state/current-state.ts';
import { Base } from './task.ts';

/** How the work of a step ended: with a result, with a message for the user, or given up by the user. */
export type Outcome = { result: unknown } | { failure: string } | { isCancelled: true };

/**
 * A step that does its work without asking anything, and goes on once that has reported. Only the first report counts that comes
 * after the workflow wants to go on.
 */
export abstract class ServiceTask extends Base {
  /** Begins the id of the step's element. */
  protected abstract readonly surfaceName: string;
  private outcome: Outcome | null = null;
  private pending: (() => void) | null = null;
  /** The workflow may come to the same step again; what reports late then belongs to the former visit. */
  private visit = 0;

  constructor(params?: Table | null, context?: CommandContext | null, label?: string) {
    super(clone(params ?? {}), context, label);
  }

  /** Begins the work, which reports at once or later. */
  protected abstract work(recordSet: RecordSet | undefined, report: (outcome: Outcome) => void): void;

  override _execute(recordSet?: RecordSet): void {
    this.outcome = null;
    this.pending = null;
    this.visit += 1;
    const { visit } = this;
    this.work(recordSet, (outcome) => {
      if (visit !== this.visit || !this.isCurrent) return;
      this.outcome = outcome;
      const { pending } = this;
      this.pending = null;
      pending?.();
    });
    this.createSurface(this._params, recordSet, undefined, this.context, this.label, () =>
      this.createConsecutiveTaskDiv(this.surfaceName),
    );
  }

  end(ok: () => void): void {
    const finish = () => {
      const { outcome } = this;
      if (!outcome) this.pending = finish;
      else if ('failure' in outcome) this.fail(outcome.failure);
      else if ('isCancelled' in outcome) this.giveUp();
      else if (this.store(outcome.result)) ok();
    };
    finish();
  }

  /** Tells the author of fields that a record is asked for, and that neither it nor its layer has. */
  protected tellUnread(record: DataRecord, names: string[]): void {
    const missing = names.filter((name) => record.val(name) === undefined);
    this.tellForeign(record, missing, 'No value comes from there.');
  }

  /** The same for fields that are written. They may be meant for the steps behind this one alone. */
  protected tellNotStored(record: DataRecord, names: string[]): void {
    this.tellForeign(record, names, 'What is written there is not stored, or not found again.', warn);
  }

  private tellForeign(record: DataRecord, names: string[], result: string, tell?: typeof warn): void {
    const data = getCurrentState();
    const layer = record.getResourceName();
    if (!data || !layer || names.length === 0) return;
    Resource.getResource(layer, data.ConnectionId)?.loadResourceMetadata((metadata) => {
      for (const wrong of faultsOfNames(names, layer, metadata))
        tellStepSlip(data, data.wfsID, wrong, result, tell);
    });
  }

  /** Writes the result into the workflow's data. */
  protected store(result: unknown): boolean {
    return this.handOver(result);
  }

  dispose(callback: () => void): void {
    this.visit += 1;
    callback();
  }
}
