import type { IConnection, ServerAttribute } from '../../foundation/connection/types.ts';
import { listOf } from '../../foundation/connection/types.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { type IStateful, RecordMemento, RecordSetModifiedMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { changedFields, isSameContent } from '../../records/as-read.ts';
import { DEFAULT_KEYFIELD, ORIGIN_FIELDS, originOf } from '../../records/key-fields.ts';
import { Record } from '../../records/record.ts';
import type { ResourceMetadata } from '../../records/record-output.ts';
import { IRowAction } from '../../records/row-actions.ts';
import { passMark, wasStored } from '../drafts/draft-marks.ts';
import { type EditClient, watchCommits } from '../edit-client.ts';
import { findNewRecord, forgetNewRecord, isMadeHere, noteMade, noteNewRecord } from './new-records.ts';
import { copySharingLinks, LINK_PROPERTIES } from './shared-links.ts';
import { fieldsToStore, noteStored, storeFor, takeBack } from './stored-copies.ts';

/** The fields that tell a new record's key and origin, and those that a deleted row is sent with. */
export const TRANSACTION_FIELDS = ['_SESSIONID', '_RECSEQ', '_CREATEDBY'];
const DELETED_ROW_FIELDS = ['_RECSEQ', '_SESSIONID', '_CREATEDBY', '_CREATEDDATE', '_QEL_ID', '_RETIREDDATE'];

const ROW_ACTIONS = IRowAction.QEL_ROW_ACTION_FIELD;

/** Often they are null only because nobody asked the service for them. */
const DRAWING_FIELDS = ['GEOMETRY', 'SIDX', 'DRAW_TYPE'];

/** A changed shape goes with these: a ring may be a circle or a box, whose turn stands among its looks. */
const DRAWN_WITH = ['DRAW_TYPE', '_SYMBOLOGY'];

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
  /** New records that are being written. Until that is done, only the edited ones tell that they are there. */
  private readonly beingInserted = new Set<string>();
  private currentEdit: Record | null = null;
  private stopObservingEdits: () => void = () => {};

  constructor(
    private readonly layer: EditedLayer,
    /** Hears of every edit that was saved, undone or redone. With `fields`, the first record says nothing new of others. */
    private readonly announce: (
      records: Record[],
      action: RecordAction,
      fields?: readonly string[],
    ) => void = () => {},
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
    this.stopObservingEdits = watchCommits(this.transactionClient, (completed) => {
      const name = this.layer.resourceName.toUpperCase();
      if (completed.some(({ resource }) => resource?.toUpperCase() === name)) this.clearEdit();
    });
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
    const id = originOf(record);
    if (keys.length === 1 && isDefaultKey(keys[0])) record.val(keys[0], id);
    noteMade(record, id);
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
    const edited = storeFor(record, copySharingLinks(record), symbolizers && symbologyField);
    for (const name of LINK_PROPERTIES) if (record.hasProperty(name)) record.getProperties()[name] = null;
    const previous = this.takeEdit(edited) ?? this.findSaved(edited);
    if (Array.isArray(symbolizers) && symbologyField) {
      edited.val(symbologyField, resolveName('Qel.Core.Drawing.Symbolizer').serialize(symbolizers, edited));
    }
    if (saveState === false) return;

    if (previous) {
      const fields = fieldsToStore(edited) ?? edited.getNames();
      this.saveState(new RecordSetModifiedMemento(edited, previous, this.layer.connectionId, fields));
      this.announce([edited, previous], 'Update');
    } else {
      this.saveState(new RecordMemento(edited, this.layer.connectionId, 'Insert'));
      this.announce([edited], 'Insert');
    }
  }

  /**
   * Changes a record. `former` is the record as it was: undo goes back to it. The change is sent when its operation group
   * closes. A new record that no store has yet is added.
   */
  updateRecord(
    record: Record | null | undefined,
    former: Record,
    symbologyField?: string | null,
    symbolizers?: any[] | null,
  ): void {
    if (!record || !this.transactionClient) return;
    if (!this.isNew(record)) this.takeEdit(storeFor(record, copySharingLinks(former)));
    this.addRecord(record, symbologyField, symbolizers);
  }

  /** Whether no store has the record yet. */
  private isNew(record: Record): boolean {
    const isStored = wasStored(record) || this.findSaved(record) !== undefined;
    return !isStored && isMadeHere(record, originOf(record));
  }

  /** Whether there is anything to store of a record: of others, an update would leave an empty step to undo. */
  isChanged(record: Record): boolean {
    return this.isNew(record) || fieldsToStore(record)?.length !== 0;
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
  keepStateChange(memento: RecordMemento | RecordSetModifiedMemento): void {
    const { action, record } = memento;
    const key = keyOf(record);
    // From now on the new records tell that it is there, until the user throws it away.
    if (action === 'Insert') this.endInsert(key);
    if (action !== 'Delete') noteStored(record, fieldsOf(memento));
    if (action === 'Delete') forgetNewRecord(this.layer.resourceName, key);
    else if (action === 'Insert' || this.findSaved(record)) {
      noteNewRecord(this.layer.resourceName, key, record);
    }
  }

  /** Nobody has taken the change: a new record is still new when it is saved once more. */
  dropStateChange({ action, record }: RecordMemento | RecordSetModifiedMemento): void {
    if (action === 'Insert') this.endInsert(keyOf(record));
  }

  private endInsert(key: string): void {
    this.editedRecords.delete(key);
    this.beingInserted.delete(key);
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
    for (const key of this.editedRecords.keys()) {
      if (!this.beingInserted.has(key)) this.editedRecords.delete(key);
    }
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
    if (memento.action === 'Insert') this.beingInserted.add(keyOf(memento.record));
    const record = this.editedRecords.get(keyOf(memento.record)) ?? memento.record;
    if ('oldRecord' in memento) memento.oldRecord?.val('_CREATEDBY', client.getVersionId());
    client.addTransaction(memento.action, this.rowOf(record, memento), this.layer.resourceName);
  }

  private rowOf(record: Record, memento: RecordMemento | RecordSetModifiedMemento): Record {
    if (memento.action === 'Delete') return this.deletedRow(record);
    if (!('oldRecord' in memento)) return copySharingLinks(record);
    return this.changedRow(record, memento);
  }

  /**
   * What a change is about, and what names the record: somebody else may have changed the rest meanwhile. A field without a value
   * isn't sent, and the data service would keep the former one: an empty text takes it away.
   */
  private changedRow(latest: Record, memento: RecordSetModifiedMemento): Record {
    const { record, oldRecord } = memento;
    const own = fieldsOf(memento);
    // A later change of the record may have been taken in without being saved by itself.
    const later = latest === record ? [] : (changedFields(latest) ?? latest.getNames());
    const row = copySharingLinks(latest);
    for (const name of own) if (!later.includes(name)) row._store(name, record.getByName(name));
    const changed = new Set([...own, ...later]);
    const always = new Set([...ORIGIN_FIELDS, ROW_ACTIONS, ...row.getCompositeKeyField()]);
    const isCalculated = (name: string) => row._calculatedFields?.has(name);
    // Row actions fill in the fields that mention them.
    const hasActions = row.getByName(ROW_ACTIONS)?.length > 0;
    const isFilledIn = (name: string) => hasActions && /\{\w/.test(String(row.getByName(name)));
    const isOfShape = (name: string) =>
      DRAWN_WITH.includes(name) && changed.has('GEOMETRY') && Boolean(row.getByName(name));
    const isSent = (name: string) =>
      isCalculated(name)
        ? row.getBaseFields(name).some((base) => changed.has(base))
        : changed.has(name) || always.has(name) || isFilledIn(name) || isOfShape(name);
    row.removeAll(row.getNames().filter((name) => !isSent(name)));

    const known = new Set(this.attributes.map(({ name }) => name));
    for (const name of row.getNames()) {
      const value = row.getByName(name);
      if (value != null || name.startsWith('_') || isCalculated(name)) continue;
      if (known.size > 0 && !known.has(name)) continue;
      const isOpen = value === undefined || DRAWING_FIELDS.includes(name);
      if (!isOpen || oldRecord?.getByName(name) != null) row.val(name, '');
    }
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
      const { oldRecord, source } = memento;
      const restored = storeFor(oldRecord, copySharingLinks(oldRecord));
      const fields = fieldsToRestore(memento);
      for (const name of fields) {
        // A field without a value isn't sent, and the data service would keep what the user has taken back.
        if (restored.getByName(name) == null && record.getByName(name) != null) restored._store(name, '');
      }
      this.takeEdit(restored);
      takeBack(record, fields, oldRecord._fieldArray);
      this.announce([oldRecord, record], 'Update', fields);
      return new RecordSetModifiedMemento(restored, record, source!, fields);
    }
    const inverse = memento.action === 'Insert' ? 'Delete' : 'Insert';
    if (inverse === 'Delete') {
      this.endInsert(keyOf(record));
      this.clearEdit();
    } else this.takeEdit(copySharingLinks(record));
    this.announce([record], inverse);
    return new RecordMemento(record, memento.source!, inverse);
  }
}

function isDefaultKey(name: string | undefined): boolean {
  return name?.toUpperCase() === DEFAULT_KEYFIELD;
}

/** The key of a record among the edited ones. A new one whose key the user has yet to enter is told by its origin. */
function keyOf(record: Record): string {
  const values = Object.values(record.getCompositeKey());
  const hasKey = values.length > 0 && values.every((value) => value != null && value !== '');
  return hasKey ? String(record.getKey()) : originOf(record);
}

const isDeleted = (record: Record) => record.getByName('_STATUS') === 'Deleted';

function fieldsOf(memento: RecordMemento | RecordSetModifiedMemento): readonly string[] {
  return ('fields' in memento && memento.fields) || memento.record.getNames();
}

/** The fields that a change has really changed. What comes back from a deletion does so whole. */
function fieldsToRestore(memento: RecordSetModifiedMemento): readonly string[] {
  const { record, oldRecord } = memento as { record: Record; oldRecord: Record };
  if (isDeleted(record) && !isDeleted(oldRecord)) return oldRecord.getNames();
  const fields = fieldsOf(memento).filter((name) => !record._calculatedFields?.has(name));
  const changed = fields.filter(
    (name) =>
      !isSameContent(record.getByName(name), oldRecord.getByName(name), record.getDataTypeByName(name)),
  );
  return changed.length > 0 ? changed : fields;
}
