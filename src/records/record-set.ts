import type { ServerJSON, ServerRow } from '../foundation/connection/types.ts';
import { QelEvent } from '../foundation/events/event.ts';
import { EventManager } from '../foundation/events/event-manager.ts';
import { NameValueMemento } from '../foundation/undo/mementos.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { error, warn } from '../foundation/util/log.ts';
import { allowLive } from '../platform/scripts/script-host.ts';
import { readDateText } from './answers/date-texts.ts';
import { copyOnce } from './copying.ts';
import { OrderedHashtable } from './field-table.ts';
import { Record } from './record.ts';
import { RECORD_SET_METHODS } from './script-access.ts';
import {
  intersectedRecords,
  type NearestRecord,
  nearestRecord,
  toPlanarGeometry,
} from './spatial-queries.ts';

const DEFAULT_LIMIT = 2000;

/** The changes of membership. */
type RecordSetEvents = {
  [Name in
    | 'recordAdded'
    | 'recordUpdated'
    | 'recordRemoved'
    | 'recordCollectionAdded'
    | 'recordCollectionRemoved'
    | 'recordsCleared'
    | 'onChange']: (event: any) => void;
};

/**
 * Records by key, in the order in which their keys first arrived, up to a limit. Keys are texts: 5 and "5" are one.
 * Every change of membership is announced to the observers of its type and then through `onChange`.
 */
export class RecordSet extends EventManager<RecordSetEvents> {
  readonly className = 'RecordSet';
  _records = new OrderedHashtable<Record>();
  /** Shared with the records that this set makes. */
  _keyArray: string[];
  _listOfColumnNames: string[];
  _maximumRecords: number;
  _exceedMaxRecordsMessage: unknown = 'Exceed max records in the collection!';
  /** Every change of membership. */
  onChange = new QelEvent();
  /** A member's `valueChanged`, with the event object of the record. */
  onRecordChange = new QelEvent();
  /** Extent of the rows that the set was read from; the reader of answers sets it. */
  bounds?: any;
  /** The layer that was asked, of a set in which no record can tell it. */
  resourceName?: string;

  /** Stands on the `valueChanged` of each member, once for every key under which it is held. */
  private readonly passOnRecordChange = (event: any) => this.onRecordChange._notify(event);

  constructor(
    keyFields?: string[] | null,
    columnNames?: string[] | { [member: string]: string } | null,
    maximumRecords?: number | null,
  ) {
    super();
    this._keyArray = keyFields as string[];
    this._listOfColumnNames = Array.isArray(columnNames) ? columnNames : Object.values(columnNames ?? {});
    this._maximumRecords = maximumRecords ?? DEFAULT_LIMIT;
  }

  setExceedMaxRecordsMessage(subject: unknown): void {
    this._exceedMaxRecordsMessage = `${subject} Exceeded maximum allowable records: ${this._maximumRecords}`;
  }

  getMaxRecords(): number {
    return this._maximumRecords;
  }

  getKeyFields(): string[] {
    return this._keyArray;
  }

  /** Empties the set without any event. */
  clear(): void {
    const members = this.toArray();
    this._records = new OrderedHashtable();
    for (const record of members) record.valueChanged.removeCallback(this.passOnRecordChange);
  }

  /** Records made earlier keep theirs. */
  setCompositeKeyField(keyFields: string[]): void {
    this._keyArray = keyFields;
  }

  getColumnNames(): string[] {
    return this._listOfColumnNames;
  }

  /** A record with every column of this set, empty. It is not a member yet. */
  newRecord(resourceName?: string): Record {
    const record = new Record(this._keyArray, resourceName);
    for (const name of this._listOfColumnNames) record.setByName(name, null);
    return record;
  }

  /** Adds a record or replaces the one with its key. Gives null when the set is full. */
  setRecord(record: Record, dontSend?: boolean, saveState?: boolean): Record | null {
    const key = record.getKey();
    const keyText = String(key);
    const former = this._records.getByName(keyText);
    if (!former && this.getCount() >= this._maximumRecords) {
      error(this._exceedMaxRecordsMessage);
      return null;
    }

    const formerCopy = former && !dontSend ? former.clone() : null;
    if (saveState) this.rememberForUndo(`Add Record (${key})`, keyText, former ?? null);
    this._records._store(keyText, record);
    if (former !== record) {
      former?.valueChanged.removeCallback(this.passOnRecordChange);
      record.valueChanged.addCallback(this.passOnRecordChange);
    }
    if (dontSend) return record;

    const event = { source: this, data: record, index: this._records.getIndexByName(keyText) };
    this.announce(
      former
        ? { eventType: 'recordUpdated', ...event, oldRecord: formerCopy, newRecord: record }
        : { eventType: 'recordAdded', ...event },
    );
    return record;
  }

  getClassName(): string {
    return 'StatefulRS';
  }

  /** A record set itself is nothing that is sent to the data service. */
  persistStateChange(_memento?: unknown): void {}

  setCheckPoint(_callback?: unknown): void {}

  /** Puts back the record that the memento holds, and gives the memento that undoes this. */
  restoreState(memento: NameValueMemento): NameValueMemento {
    const inverse = new NameValueMemento(memento.n, this.getRecord(memento.n));
    if (memento.v == null) this.removeRecord(memento.n);
    else this.setRecord(memento.v);
    return inverse;
  }

  /** The members whose point, line or polygon touches or crosses that of the subject. */
  getIntersectedRecords(subject: any): Record[] {
    return intersectedRecords(this.toArray(), subject);
  }

  createPlexaGeom(geometry: any, factory: any): any {
    return toPlanarGeometry(geometry, factory);
  }

  /** The member closest to the subject within a range in web-mercator metres, 100 when not given. */
  nearest(subject: any, range?: number): NearestRecord | null {
    return nearestRecord(this.toArray(), subject, range);
  }

  getRecord(key: unknown): Record | null {
    return this._records.getByName(String(key)) ?? null;
  }

  removeRecord(key: unknown, dontSend?: boolean, saveState?: boolean): Record | null {
    const keyText = String(key);
    const record = this._records.getByName(keyText);
    if (!record) return null;
    if (saveState) this.rememberForUndo(`Remove record (${key})`, keyText, record);
    const index = this._records.remove(keyText);
    if (!dontSend) {
      this.notify({ eventType: 'recordRemoved', source: this, data: record, index });
      this.announce({
        eventType: 'onChange',
        source: this,
        data: record,
        subType: 'recordDeleted',
        record,
        index,
      });
    }
    record.valueChanged.removeCallback(this.passOnRecordChange);
    return record;
  }

  /** A set with copies of all members; beyond them it takes as many as any set. */
  clone(deep?: boolean): RecordSet {
    const members = this.toArray();
    const limit = Math.max(DEFAULT_LIMIT, members.length);
    return copyOnce<RecordSet>(this, {
      begin: () => new RecordSet(this._keyArray, this._listOfColumnNames, limit),
      fill: (copy) => {
        copy.resourceName = this.resourceName;
        for (const record of members) copy.setRecord(record.clone(deep), true);
      },
    });
  }

  /** Adds records with one event for all new ones. Gives those that replaced members. */
  addRecordCollection(records: Record[]): Record[] {
    const added: Record[] = [];
    const replacements: Record[] = [];
    for (const record of records) {
      const isPresent = this._records.contains(String(record.getKey()));
      if (!isPresent && this.getCount() >= this._maximumRecords) {
        warn(this._exceedMaxRecordsMessage);
        break;
      }
      this.setRecord(record, true);
      (isPresent ? replacements : added).push(record);
    }
    if (added.length) this.announce({ eventType: 'recordCollectionAdded', source: this, data: added });
    return replacements;
  }

  toArray(): Record[] {
    const members = this._records;
    return members._columnNames.map((key) => members._fieldArray[key]);
  }

  /** Removes the members with these keys, with one event. */
  removeRecordCollection(keys: unknown[]): Record[] {
    const present = [...new Set(keys.map(String))].filter((key) => this._records.contains(key));
    const removed = present.map((key) => this._records.getByName(key)!);
    this._records._removePresent(present);
    for (const record of removed) record.valueChanged.removeCallback(this.passOnRecordChange);
    this.announce({ eventType: 'recordCollectionRemoved', source: this, data: removed });
    return removed;
  }

  clearRecords(dontSend?: boolean): true {
    const members = this.toArray();
    this.clear();
    if (!dontSend) this.announce({ eventType: 'recordsCleared', source: this, data: members });
    return true;
  }

  getKeys(): string[] {
    return this._records.getNames();
  }

  toRecordArray(): Record[] {
    return this.toArray();
  }

  /** Nothing, zero, an empty list, or a text of blanks. */
  IsEmpty(value: any): boolean {
    return !value || value.length === 0 || (typeof value === 'string' && value.trim() === '');
  }

  IsDate(value: any): boolean {
    if (this.IsEmpty(value)) return false;
    const date = typeof value === 'string' ? readDateText(value) : new Date(value);
    return date !== null && !Number.isNaN(date.getTime());
  }

  getCount(): number {
    return this._records.getCount();
  }

  getByIndex(index: number): Record | undefined {
    return this._records.getByIndex(index);
  }

  getEmptyRecordSet(): RecordSet {
    return new RecordSet(this._keyArray, this._listOfColumnNames);
  }

  /** The set as an answer of the data service. The rows of several members are their live field maps. */
  toServerJSON(): ServerJSON {
    const members = this.toArray();
    if (members.length === 1) return members[0].toServerJSON();

    const answer = this.newRecord(members[0]?.getResourceName() ?? '').toServerJSON();
    const results = answer.Response.Results!;
    if (members.length) {
      for (const record of members) record._updateCalculatedFields();
      results.Data = { Row: members.map((record) => record._fieldArray as ServerRow) };
      results.totalRecords = members.length;
    } else {
      results.Data = { Row: null };
      results.recordFrom = '-1';
      results.recordTo = '-1';
      results.totalRecords = '0';
    }
    return answer;
  }

  /** To the observers of the event's type first, then to everyone who follows the set. */
  private announce(event: { eventType: keyof RecordSetEvents; [member: string]: unknown }): void {
    this.notify(event);
    this.onChange._notify(event);
  }

  private rememberForUndo(operationName: string, key: string, former: Record | null): void {
    const operation = OperationManager.beginOperation(operationName);
    OperationManager.saveState(new NameValueMemento(key, former), this);
    OperationManager.endOperation(operation);
  }
}

allowLive(RecordSet, RECORD_SET_METHODS);
