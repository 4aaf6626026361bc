import type { IConnection, ServerAttribute } from '../foundation/connection/types.ts';
import { listOf } from '../foundation/connection/types.ts';
import { resolveName } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { type IStateful, RecordMemento, RecordSetModifiedMemento } from '../foundation/undo/mementos.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { DEFAULT_KEYFIELD } from '../records/key-delimiter.ts';
import { Record } from '../records/record.ts';
import type { ResourceMetadata } from '../records/record-output.ts';
import { passMark } from './draft-marks.ts';
import type { EditClient } from './edit-client.ts';
import { changesOf, copySharingLinks, LINK_PROPERTIES } from './former-records.ts';
import { findNewRecord, forgetNewRecord, noteNewRecord } from './new-records.ts';

/** The fields that tell a new record's key and origin, and those that a deleted row is sent with. */
export const TRANSACTION_FIELDS = ['_SESSIONID', '_RECSEQ', '_CREATEDBY'];
const DELETED_ROW_FIELDS = ['_RECSEQ', '_SESSIONID', '_CREATEDBY', '_CREATEDDATE', '_QEL_ID', '_RETIREDDATE'];

/** Often they are null only because nobody asked the service for them. */
const DRAWING_FIELDS = ['GEOMETRY', 'SIDX', 'DRAW_TYPE'];

export type RecordAction = 'Insert' | 'Update' | 'Delete';

/** What the edits of a layer need to know of it. */
export interface EditedLayer {
  readonly resourceName: string;
  readonly connectionId: string;
  readonly connectionObj: IConnection | null | undefined;
  readonly keyFields: string[] | null;
  getMetadata(): ResourceMetadata | null;
}

/**
 * The records that are being edited on one layer. Each change can be undone, and goes to the data service when its
 * operation group closes.
 */
export class EditedRecords implements IStateful {
  /** The records edited since the last completed transaction, by key. */
  private editedRecords = new Map<string, Record>();
  private currentEdit: Record | null = null;
  private stopObservingEdits: () => void = () => {};

  constructor(
    private readonly layer: EditedLayer,
    /** Hears of every edit that was saved, undone or redone. */
    private readonly announce: (records: Record[], action: RecordAction) => void = () => {},
  ) {}

  private get transactionClient(): EditClient | null {
    return this.layer.connectionObj?.getTransactionClient?.() ?? null;
  }

  private get attributes(): ServerAttribute[] {
    return listOf(this.layer.getMetadata()?.Schema?.ElementType?.AttributeType);
  }

  /** Once the data service has the edits of this layer, they are no edits any more. */
  observeTransactions(): void {
    this.stopObservingEdits();
    const client = this.transactionClient;
    const id = client?.addCallback('transactionComplete', (completed) => {
      const name = this.layer.resourceName.toUpperCase();
      if (completed.some(({ resource }) => resource?.toUpperCase() === name)) this.clearEdit();
    });
    this.stopObservingEdits = () => id !== undefined && client?.removeCallback('transactionComplete', id);
  }

  /** An empty record of this layer, with the marks by which the data service knows new ones. */
  getNewRecord(): Record {
    const record = new Record(this.layer.keyFields?.slice(), this.layer.resourceName);
    const client = this.transactionClient;
    record.val('_SESSIONID', this.layer.connectionObj?.sessionId);
    record.val('_RECSEQ', client?.getNextSequenceId());
    record.val('_CREATEDBY', client?.getVersionId());
    for (const { name, script } of this.attributes) if (script) record.val(name, null, script);
    const keys = record.getCompositeKeyField();
    if (keys.length === 1 && isDefaultKey(keys[0])) record.val(keys[0], newRecordKey(record));
    return record;
  }

  /**
   * Takes a copy of the record among the edited ones, as an insert or, when one of its key is there or was saved before, as
   * an update. Who changes a record that the service knows calls `updateRecord`.
   * Linked records go over to the copy. Unless `saveState` is false, the change can be undone and is sent to the data
   * service when its operation group closes.
   */
  addRecord(
    record: Record | null | undefined,
    symbologyField?: string | null,
    symbolizers?: any[] | null,
    saveState?: boolean,
  ): void {
    if (!record || !this.transactionClient) return;
    const edited = copySharingLinks(record);
    for (const name of LINK_PROPERTIES) if (record.hasProperty(name)) record.getProperties()[name] = null;
    const previous = this.takeEdit(edited) ?? this.findSaved(edited);
    if (Array.isArray(symbolizers) && symbologyField) {
      edited.val(symbologyField, resolveName('Qel.Core.Drawing.Symbolizer').serialize(symbolizers, edited));
    }
    if (saveState === false) return;

    if (previous) {
      this.saveState(new RecordSetModifiedMemento(edited, previous, this.layer.connectionId));
      this.announce([edited, previous], 'Update');
    } else {
      this.saveState(new RecordMemento(edited, this.layer.connectionId, 'Insert'));
      this.announce([edited], 'Insert');
    }
  }

  /**
   * Changes a record. `former` is the record as it was: undo goes back to it. The change is sent when its operation group
   * closes.
   */
  updateRecord(
    record: Record | null | undefined,
    former: Record,
    symbologyField?: string | null,
    symbolizers?: any[] | null,
  ): void {
    if (!record || !this.transactionClient) return;
    this.takeEdit(copySharingLinks(former));
    this.addRecord(record, symbologyField, symbolizers);
  }

  /** Makes a record the current edit, and gives the edited one whose place it takes. */
  private takeEdit(record: Record): Record | undefined {
    const key = keyOf(record);
    const previous = this.editedRecords.get(key);
    this.currentEdit = record;
    this.editedRecords.delete(key);
    this.editedRecords.set(key, record);
    return previous;
  }

  /** A new record that stays open may be saved more than once. */
  private findSaved(record: Record): Record | undefined {
    return findNewRecord(this.layer.resourceName, keyOf(record), record);
  }

  /** The change is written, or kept on the device until it is. */
  keepStateChange({ action, record }: RecordMemento | RecordSetModifiedMemento): void {
    const key = keyOf(record);
    if (action === 'Delete') forgetNewRecord(this.layer.resourceName, key);
    else if (action === 'Insert' || this.findSaved(record)) {
      noteNewRecord(this.layer.resourceName, key, record);
    }
  }

  isInEdit(): boolean {
    return this.currentEdit !== null;
  }

  /** Deletes a record. It has to carry the fields by which the data service knows the row. */
  removeRecord(record: Record | null | undefined, saveState?: boolean): void {
    if (!record || saveState === false || !this.transactionClient) return;
    this.saveState(new RecordMemento(record, this.layer.connectionId, 'Delete'));
    this.announce([record], 'Delete');
  }

  clearEdit(): void {
    this.editedRecords.clear();
    this.currentEdit = null;
  }

  private saveState(memento: RecordMemento | RecordSetModifiedMemento): void {
    OperationManager._saveStateInOp(`${memento.action} ${this.layer.resourceName}`, memento, this);
  }

  getClassName(): string {
    return 'record';
  }

  /**
   * Adds the change to the open transaction of the connection on which it was made: since then, the layer may have gone over
   * to another one.
   */
  persistStateChange(memento: RecordMemento | RecordSetModifiedMemento): void {
    const { source } = memento;
    const client = source ? Connections[source]?.getTransactionClient?.() : this.transactionClient;
    if (!memento.record || !client) return;
    const edited = this.editedRecords.get(keyOf(memento.record));
    const record: Record = edited ? copySharingLinks(edited) : memento.record;
    if ('oldRecord' in memento) memento.oldRecord?.val('_CREATEDBY', client.getVersionId());
    client.addTransaction(memento.action, this.rowOf(record, memento), this.layer.resourceName);
  }

  private rowOf(record: Record, memento: RecordMemento | RecordSetModifiedMemento): Record {
    if (memento.action === 'Delete') return this.deletedRow(record);
    if (!('oldRecord' in memento)) return record;
    const { oldRecord } = memento;
    return this.withNullsEmptied(changesOf(record, oldRecord), oldRecord);
  }

  /** A field without a value isn't sent, and the data service would keep the former one: an empty text takes it away. */
  private withNullsEmptied(record: Record, former: Record | null): Record {
    const fields = new Set(this.attributes.map(({ name }) => name));
    const emptied = record.getNames().filter((name) => {
      if (record.getByName(name) !== null || name.startsWith('_') || record._calculatedFields?.has(name))
        return false;
      if (fields.size > 0 && !fields.has(name)) return false;
      return !DRAWING_FIELDS.includes(name) || former?.getByName(name) != null;
    });
    if (emptied.length === 0) return record;
    const row = copySharingLinks(record);
    for (const name of emptied) row.val(name, '');
    return row;
  }

  private deletedRow(record: Record): Record {
    const row = new Record(this.layer.keyFields?.[0], this.layer.resourceName);
    for (const name of DELETED_ROW_FIELDS) row.val(name, record.val(name));
    passMark(record, row);
    return row;
  }

  restoreState(memento: RecordMemento | RecordSetModifiedMemento): RecordMemento | RecordSetModifiedMemento {
    const { record } = memento;
    if ('oldRecord' in memento) {
      const { oldRecord } = memento;
      this.takeEdit(copySharingLinks(record));
      this.takeEdit(withFieldsEmptied(copySharingLinks(oldRecord), record));
      this.announce([oldRecord, record], 'Update');
      return new RecordSetModifiedMemento(oldRecord, record, memento.source!);
    }
    const inverse = memento.action === 'Insert' ? 'Delete' : 'Insert';
    if (inverse === 'Delete') this.clearEdit();
    else this.takeEdit(copySharingLinks(record));
    this.announce([record], inverse);
    return new RecordMemento(record, memento.source!, inverse);
  }
}

function isDefaultKey(name: string | undefined): boolean {
  return name?.toUpperCase() === DEFAULT_KEYFIELD;
}

/** The key that a row made on this device gets. */
function newRecordKey(record: Record): string {
  return `${record.val('_SESSIONID')}_${record.val('_RECSEQ')}`;
}

/** The key of a record among the edited ones. A new one whose key the user has yet to enter is told by its origin. */
function keyOf(record: Record): string {
  const values = Object.values(record.getCompositeKey());
  const hasKey = values.length > 0 && values.every((value) => value != null && value !== '');
  return hasKey ? String(record.getKey()) : newRecordKey(record);
}

/**
 * Empties the fields that only the replaced record had. A field without a value isn't sent, and the data service would
 * keep what the user has taken back.
 */
function withFieldsEmptied(restored: Record, replaced: Record): Record {
  for (const name of replaced.getNames()) {
    if (restored.getByName(name) != null || replaced.getByName(name) == null) continue;
    if (!replaced._calculatedFields?.has(name)) restored.val(name, '');
  }
  return restored;
}
