import { noteUnchanged } from '../../edits/drafts/draft-marks.ts';
import { foreignFields } from '../../edits/layer-fields.ts';
import { beginStoring } from '../../edits/operation-groups.ts';
import { needsNewEdit } from '../../edits/queue/waiting-edits.ts';
import { copyWithoutLinks, LINK_PROPERTIES } from '../../edits/records/shared-links.ts';
import { fieldsToStore, storeFor } from '../../edits/records/stored-copies.ts';
import { TransactionClient } from '../../edits/transaction-client.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { clone } from '../../foundation/util/copies.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error } from '../../foundation/util/log.ts';
import { asItWas } from '../../records/as-read.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { CommandContext } from '../../state/application-context.ts';

export interface TransactParameters {
  /** "Insert", "Update" or "Delete". */
  operation?: string;
  /** "true": every record of the set, and not only the first. */
  TransactRecordSet?: string;
  /** "false": the operation group stays open, and whoever called closes it. */
  CommitTransaction?: string;
  ConnectionId?: string;
  /** Without it the field GEOMETRY is left out. */
  includeGeometry?: boolean;
}

/** Gets the caller's record set and, when not everything was stored, why. */
type TransactCallback = (recordSet: unknown, failure?: unknown) => void;

/** What is to happen while records are being stored. */
interface StoreSteps {
  onApplied?(): void;
  /** The changes are on their way, except what has failed by then. */
  onClosed?(failure?: unknown): void;
  onEnd(failure?: unknown): void;
}

const says = (flag: unknown, word: 'true' | 'false') => String(flag).toLowerCase() === word;

/**
 * The records that are stored of a set, each with those that are linked to it, one level deep. An update leaves out linked ones that
 * nobody has touched: somebody else may have changed them meanwhile.
 */
export function recordsToStore(
  recordSet: unknown,
  { TransactRecordSet, operation }: TransactParameters,
): DataRecord[] {
  const all = recordSet instanceof RecordSet ? recordSet.toArray() : [];
  const isTouched = (linked: DataRecord) => operation !== 'Update' || fieldsToStore(linked)?.length !== 0;
  return (says(TransactRecordSet, 'true') ? all : all.slice(0, 1)).flatMap((record) => {
    const links: RecordSet[] = Object.values(record.getProperty('link') ?? {});
    return [record, ...links.flatMap((linked) => linked.toArray()).filter(isTouched)];
  });
}

/** Stores records, with those that are linked to them, as changes of one operation group. */
export class TransactRecord {
  private readonly params: TransactParameters;

  constructor(
    params: TransactParameters,
    private readonly context: CommandContext,
    _label?: string,
  ) {
    this.params = clone(params ?? {});
  }

  isEnabled(): boolean {
    return true;
  }

  /** Calls back exactly once, whatever happens. The records have no linked ones any more. */
  exec(recordSet: unknown, callback?: TransactCallback): void {
    const records = recordsToStore(recordSet, this.params);
    const done = typeof callback === 'function' ? callback : undefined;
    this.store(records, {
      onApplied: () => {
        for (const record of records) for (const name of LINK_PROPERTIES) record.removeProperty(name);
      },
      onEnd: (failure) => {
        if (failure === undefined) callSafely(done, recordSet);
        else callSafely(done, recordSet, failure);
      },
    });
  }

  /**
   * For who shows the records, and may go on showing them. Calls back exactly once, as soon as they are on the device or can't be
   * stored: nobody waits for the data service.
   */
  keep(recordSet: unknown, callback: (failure?: unknown) => void): void {
    let isTold = false;
    const tell = (failure?: unknown) => {
      if (!isTold) callSafely(callback, failure);
      isTold = true;
    };
    const records = recordsToStore(recordSet, this.params);
    // The device's own tables tell at once how it ended.
    const isQueued = (record: DataRecord) => this.clientOf(record) instanceof TransactionClient;
    this.store(records, {
      onClosed: (failure) => {
        if (failure !== undefined || records.every(isQueued)) tell(failure);
      },
      onEnd: tell,
    });
  }

  private store(records: DataRecord[], { onApplied, onClosed, onEnd }: StoreSteps): void {
    const finish = (failure?: unknown) => {
      if (failure !== undefined) error(`Error transacting record. ${errorMessage(failure)}`);
      onEnd(failure);
    };
    const close = beginStoring(records);
    // Other changes that are made while the metadata loads belong to the same group.
    openGroup();
    this.loadResources(records, () => {
      const failure = openGroup() ?? this.applyAll(records);
      onApplied?.();
      // Whoever closes the group knows how it ended.
      if (says(this.params.CommitTransaction, 'false')) {
        finish(failure);
        return;
      }
      close(finish, failure);
      onClosed?.(failure);
    });
  }

  private get connectionId(): string {
    const { ConnectionId } = this.params;
    return (
      ConnectionId || this.context.applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID)
    );
  }

  private resourceOf(record: DataRecord): Resource | null {
    return Resource.getResource(record.getResourceName() ?? '', this.connectionId);
  }

  private clientOf(record: DataRecord) {
    return this.resourceOf(record)?.connectionObj?.getTransactionClient?.();
  }

  private loadResources(records: DataRecord[], callback: () => void): void {
    const resources = new Set(
      records.map((record) => this.resourceOf(record)).filter((found) => found !== null),
    );
    const finishOne = countDown(resources.size, callback);
    for (const resource of resources) resource.loadResourceMetadata(finishOne);
  }

  /** One record that fails keeps none of the others back. Gives the first failure. */
  private applyAll(records: DataRecord[]): unknown {
    let firstFailure: unknown;
    for (const record of records) {
      try {
        this.apply(record);
      } catch (failure) {
        firstFailure ??= failure;
      }
    }
    return firstFailure;
  }

  private apply(record: DataRecord): void {
    const { operation, includeGeometry } = this.params;
    const resource = this.resourceOf(record);
    if (!resource || !this.clientOf(record)) {
      throw new Error(`${record.getResourceName()} on ${this.connectionId} takes no changes.`);
    }
    const copy = storeFor(record, copyWithoutLinks(record));
    // An undo brings a deleted record back whole.
    if (!includeGeometry && operation !== 'Delete') copy.remove('GEOMETRY');
    for (const name of foreignFields([...copy.getNames()], resource.getMetadata())) copy.remove(name);
    switch (operation) {
      case 'Delete':
        resource.removeRecord(copy, true);
        break;
      case 'Update':
        if (resource.isChanged(copy) || needsNewEdit(record)) resource.updateRecord(copy, asItWas(copy));
        else noteUnchanged(copy);
        break;
      case 'Insert':
        resource.addRecord(copy, null, null, true);
        break;
      default:
        throw new Error(`There is no operation "${operation}".`);
    }
  }
}

/** Sees to it that changes have a group to go into. Gives the reason when there can't be one. */
function openGroup(): unknown {
  if (OperationManager.getCurrentGroup()) return undefined;
  try {
    OperationManager.beginOperationGroup();
    return undefined;
  } catch (failure) {
    return failure;
  }
}
