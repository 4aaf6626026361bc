import type { ServerJSON } from '../foundation/connection/types.ts';
import { QelEvent } from '../foundation/events/event.ts';
import { clone } from '../foundation/util/copies.ts';
import { error, warn } from '../foundation/util/log.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import { allowLive } from '../platform/scripts/script-host.ts';
import { FieldType, FieldTypes } from './answers/field-types.ts';
import { baseFieldsIn, calculationOf } from './calculations.ts';
import { copyOnce } from './copying.ts';
import { isReservedName, OrderedHashtable, refuseInvalid, ValueMap } from './field-table.ts';
import { KEY_DELIMITER } from './key-fields.ts';
import {
  linkedTemplateData,
  type ResourceMetadata,
  type TemplateData,
  toRowElement,
  toServerAnswer,
  toTemplateData,
} from './record-output.ts';
import type { RecordSet } from './record-set.ts';
import { RECORD_METHODS } from './script-access.ts';

/** A field whose value a script derives from other fields. */
export interface CalculatedField {
  script: string;
  /** The plain fields that the script reads, also those behind other calculated fields. Names may repeat. */
  baseFields: string[];
  recalculate: (record: Record) => unknown;
  /** Recalculate at every read. */
  autoUpdate: boolean;
  /** A base field was set since the last calculation. */
  isModified: boolean;
  /** Every base field had a value at the last check. */
  hasRequiredFields: boolean;
}

interface CalculationParameters {
  autoUpdate?: boolean;
}

interface FieldChange {
  oldValue: any;
  newValue: any;
  /** False for a calculated field: it is never sent to the data service. */
  isTransactable: boolean;
}

export interface RecordChange {
  sender: Record;
  fields: ValueMap<FieldChange>;
}

/** A value with its type, as `setVals` takes it. */
interface TypedValue {
  value: any;
  type?: FieldType | null;
}

/** A calculation that is running, and whether it turned out to need its own result. */
interface RunningCalculation {
  field: CalculatedField;
  readsItself: boolean;
}

const running: RunningCalculation[] = [];

function copyOf(value: any): any {
  return typeof value === 'object' && value !== null ? clone(value) : value;
}

/** One data row: typed field values with calculated fields, named properties and links to other rows. */
export class Record extends OrderedHashtable {
  static readonly FIELD_DELIMITER = KEY_DELIMITER;

  _keyArray: string[];
  _resourceName: string | undefined;
  _calculatedFields: Map<string, CalculatedField> | undefined;
  _properties: ValueMap | undefined;
  /**
   * The values that the record was read or last stored with; undefined when nobody knows them. They are the live field map itself
   * as long as nobody could have changed that: most records are only read.
   */
  _asRead: ValueMap | undefined;
  /** Whether a set through `val` raises `valueChanged`; a call can choose otherwise for itself. */
  notifyChange = true;
  /** What the latest set through `val` changed; null when it changed nothing. */
  lastRecordChangeObj: RecordChange | null = null;
  /** The callbacks that pass on changes of linked sets, under "onchange_" and "onrecordchange_" with the link's name. */
  eventCallbacks: ValueMap<(event: any) => void> | undefined;
  private _valueChanged: QelEvent | undefined;
  /** What `valueChanged` is being raised with. */
  private _announced: unknown;
  private _propertyChanged: QelEvent | undefined;

  /** A list of key fields is taken as it is, not copied: a record set shares its own with its records. */
  constructor(keyFields?: string[] | string | null, resourceName?: string) {
    super();
    this._keyArray = Array.isArray(keyFields) ? keyFields : [keyFields ?? '_QEL_ID'];
    this._resourceName = resourceName;
  }

  /** Field values changed, a link was added, or a linked record set changed. */
  get valueChanged(): QelEvent {
    this._valueChanged ??= new QelEvent();
    return this._valueChanged;
  }

  get propertyChanged(): QelEvent {
    this._propertyChanged ??= new QelEvent();
    return this._propertyChanged;
  }

  /** The plain fields behind a field; of a plain field, its own name. */
  getBaseFields(name: string): string[] {
    const calculated = this._calculatedFields?.get(name);
    if (!calculated) return [name];
    return calculated.baseFields.flatMap((base) => (base === name ? [base] : this.getBaseFields(base)));
  }

  /** Recalculates a calculated field when it is due, or in any case with `force`. */
  updateCalculatedField(name: string, force?: boolean): void {
    const field = this._calculatedFields?.get(name);
    if (!field) return;
    const reentered = running.findIndex((calculation) => calculation.field === field);
    if (reentered >= 0) {
      for (const calculation of running.slice(reentered)) calculation.readsItself = true;
      return;
    }
    if (!force && !field.isModified && !field.autoUpdate) return;
    if (this._hasBaseFields(name)) this._recalculate(name, field);
    field.isModified = false;
  }

  setResourceName(name: string): void {
    this._resourceName = name;
  }

  getKeyField(): string | undefined {
    return this._keyArray[0];
  }

  getResourceName(): string | undefined {
    return this._resourceName;
  }

  getRowNumber(): any {
    return this.getProperty('RowNumber');
  }

  setKeyField(name: string): void {
    this._keyArray = [name];
  }

  setCompositeKeyField(names: string[]): void {
    this._keyArray = names;
  }

  getCompositeKeyField(): string[] {
    return this._keyArray;
  }

  /** The value of the one key field as it is, or the texts of several joined; nothing without key fields. */
  getKey(): any {
    const names = this._keyArray;
    if (names.length === 1) return this._fieldArray[names[0]];
    if (names.length === 0) return undefined;
    return names.map((name) => String(this._fieldArray[name])).join(KEY_DELIMITER);
  }

  getCompositeKey(): ValueMap {
    const key = new ValueMap();
    for (const name of this._keyArray) key[name] = this._fieldArray[name];
    return key;
  }

  /** Reads a field, with a type in that type. */
  val(name: string): any;
  val(name: string, type: FieldType): any;
  /**
   * Sets a field. What follows the value is told apart by its kind: a field type, a script that makes the field a
   * calculated one, whether to raise `valueChanged`, and the parameters of the calculation.
   */
  val(
    name: string,
    value: any,
    ...choices: (FieldType | string | boolean | CalculationParameters | null | undefined)[]
  ): boolean;
  val(name: string, ...rest: any[]): any {
    if (rest.length === 0) {
      if (name === undefined) {
        error('Unknown error found.');
        return undefined;
      }
      if (this._calculatedFields) this.updateCalculatedField(name);
      return this._fieldArray[name];
    }
    if (rest[0] instanceof FieldType) return this._readAs(name, rest[0]);
    return this._set(name, rest[0], rest.slice(1));
  }

  /** Sets several fields and raises one `valueChanged` for all that changed. */
  setVals(values: { [name: string]: TypedValue | any }): void {
    const fields = new ValueMap<FieldChange>();
    let hasChanges = false;
    for (const [name, entry] of Object.entries(values)) {
      const isTyped = typeof entry === 'object' && entry !== null && Object.hasOwn(entry, 'value');
      const type = isTyped && entry.type instanceof FieldType ? entry.type : null;
      const wasSet = this.val(name, isTyped ? entry.value : entry, type, false);
      if (!wasSet || !this.lastRecordChangeObj) continue;
      Object.assign(fields, this.lastRecordChangeObj.fields);
      hasChanges = true;
    }
    if (hasChanges) this._announce({ sender: this, fields });
  }

  /** Recalculates every calculated field. */
  refresh(): void {
    if (!this._calculatedFields) return;
    for (const name of this._calculatedFields.keys()) this.updateCalculatedField(name, true);
  }

  /**
   * A copy with its own values, links and calculated fields, and without listeners. The chained record sets of the
   * answer are shared with the source unless `deep`.
   */
  clone(deep?: boolean): Record {
    return copyOnce<Record>(this, {
      begin: () => new Record(this._keyArray.slice(), this._resourceName),
      fill: (copy) => this._copyFields(copy),
      link: this._properties || deep ? (copy) => this._copyProperties(copy, deep) : undefined,
    });
  }

  /** Links a set of other rows under a name, and passes its changes on through `valueChanged`. */
  addLink(linkName: string, recordSet: RecordSet, silent?: boolean): void {
    if (isReservedName(linkName)) throw new Error(`Invalid Link Name: "${linkName}"`);
    if (!recordSet?.onChange || !recordSet.onRecordChange)
      throw new Error('Link RecordSet must be an object!');

    const properties = this.getProperties();
    properties.link ??= new ValueMap<RecordSet>();
    this.eventCallbacks ??= new ValueMap();
    const changeName = `onchange_${linkName}`;
    const recordChangeName = `onrecordchange_${linkName}`;
    const former = properties.link[linkName] as RecordSet | undefined;
    if (former) {
      former.onChange.removeCallback(this.eventCallbacks[changeName]);
      former.onRecordChange.removeCallback(this.eventCallbacks[recordChangeName]);
    }
    properties.link[linkName] = recordSet;
    const passOn = (event: unknown) => this._announce(event);
    this.eventCallbacks[changeName] = recordSet.onChange.addCallback(passOn);
    this.eventCallbacks[recordChangeName] = recordSet.onRecordChange.addCallback(passOn);
    if (silent) return;
    this._announce({ eventType: 'linkAdded', source: this, data: recordSet, linkName, sender: this });
  }

  getProperty(name: string): any {
    return this._properties?.[name];
  }

  /** Whether both have the same key fields in the same order with identical values. */
  isSameRecord(other: Record): boolean {
    const names = this._keyArray;
    const otherNames = other.getCompositeKeyField();
    return (
      names.length === otherNames.length &&
      names.every((name, i) => name === otherNames[i] && this.getByName(name) === other.getByName(name))
    );
  }

  removeProperty(name: string): void {
    if (this._properties) delete this._properties[name];
  }

  hasProperty(name: string): boolean {
    return this._properties?.[name] != null;
  }

  /** Sets a property and raises `propertyChanged`, also when the value is the same. */
  setProperty(name: string, value: any): void {
    if (typeof name !== 'string' || !name) return;
    refuseInvalid(name, value);
    const properties = this.getProperties();
    const oldValue = properties[name];
    properties[name] = value;
    this._propertyChanged?._notify({ sender: this, propertyName: name, oldValue, newValue: value });
  }

  /** The properties themselves, not a copy. */
  getProperties(): ValueMap {
    this._properties ??= new ValueMap();
    return this._properties;
  }

  /** The linked records as template data, by link name. */
  getLinks(record: Record = this): ValueMap<TemplateData[]> {
    return linkedTemplateData(record);
  }

  /**
   * The `Row` element of a transaction. Calculated fields are written only with `includeAllFields`; the metadata of
   * the resource decides how dates are written.
   */
  toXml(
    xmlDocument: Document,
    includeAllFields?: boolean,
    connection?: any,
    metadata?: ResourceMetadata | null,
  ): Element {
    return toRowElement(this, xmlDocument, includeAllFields, connection, metadata);
  }

  /**
   * The form that templates read: the field values under `record`, and the linked records by link name. Without
   * metadata `record` is the live field map: a change made to it changes the record.
   */
  toJSON(metadata?: ResourceMetadata | null): TemplateData {
    return toTemplateData(this, metadata);
  }

  /** The record as an answer of the data service with one row. */
  toServerJSON(): ServerJSON {
    return toServerAnswer(this);
  }

  /** All values as they are now, for somebody who only reads them. */
  _currentValues(): Readonly<ValueMap> {
    this._updateCalculatedFields();
    return this._fieldArray;
  }

  /** The live field map, for somebody who may change it. */
  _liveValues(): ValueMap {
    this._beforeChange();
    return this._fieldArray;
  }

  override _beforeChange(): void {
    if (this._asRead === this._fieldArray) this._asRead = Object.assign(new ValueMap(), this._fieldArray);
  }

  /** Recalculates every calculated field that is due. */
  _updateCalculatedFields(): void {
    if (!this._calculatedFields) return;
    for (const name of this._calculatedFields.keys()) this.updateCalculatedField(name);
  }

  /** Whether every base field of a calculated field has a value; once they all had, they are not looked at again. */
  _hasBaseFields(name: string): boolean {
    const field = this._calculatedFields?.get(name);
    if (!field) return false;
    field.hasRequiredFields ||= field.baseFields.every((base) => this._fieldArray[base] !== undefined);
    return field.hasRequiredFields;
  }

  /** Takes the value that a calculation over many records gave this one. */
  _takeCalculated(name: string, value: unknown): void {
    this._fieldArray[name] = value;
    this._calculatedFields!.get(name)!.isModified = false;
  }

  private _recalculate(name: string, field: CalculatedField): void {
    const calculation: RunningCalculation = { field, readsItself: false };
    running.push(calculation);
    try {
      const value = field.recalculate(this);
      this._fieldArray[name] = calculation.readsItself ? null : value;
    } catch {
      if (field.isModified) this._fieldArray[name] = null;
    } finally {
      running.pop();
    }
  }

  private _readAs(name: string, type: FieldType): any {
    this.updateCalculatedField(name);
    const value = this._fieldArray[name];
    const recordedType = this._dataTypes[name];
    if (recordedType !== type.name) {
      if (type === FieldTypes.String) return value == null ? null : String(value);
      const message = `Conversion from "${recordedType}" to "${type.name}" is not supported`;
      error(message);
      throw new Error(message);
    }
    if (type.name !== 'geometry' || typeof value === 'object' || value === undefined) return value;
    const geometry = readWkt(value);
    this._fieldArray[name] = geometry;
    return geometry;
  }

  private _set(name: string, value: any, choices: any[]): boolean {
    if (this._calculatedFields?.has(name)) {
      warn(`Calculated field values cannot be set/reset directly: ${name}`);
      return false;
    }
    refuseInvalid(name, value);

    let type: FieldType | undefined;
    let script = '';
    let notify = this.notifyChange;
    let parameters: CalculationParameters | undefined;
    for (const choice of choices) {
      if (choice == null) continue;
      if (choice instanceof FieldType) type = choice;
      else if (typeof choice === 'string') script = choice;
      else if (typeof choice === 'boolean') notify = choice;
      else if (typeof choice === 'object') parameters = choice;
    }

    if (script) this._defineCalculatedField(name, value, script, parameters);
    else this._markDependentFields(name);

    const oldValue = this._fieldArray[name];
    this._store(name, value, type?.name);
    if (oldValue === value) {
      this.lastRecordChangeObj = null;
      return true;
    }
    const fields = new ValueMap<FieldChange>();
    fields[name] = { oldValue, newValue: value, isTransactable: !script };
    const change = { sender: this, fields };
    this.lastRecordChangeObj = change;
    if (notify && this._valueChanged) {
      // The call's own choice holds until it ends.
      const setting = this.notifyChange;
      this.notifyChange = notify;
      this._announce(change);
      this.notifyChange = setting;
    }
    return true;
  }

  /** Raises `valueChanged`. Records that link to each other hand an event round: it ends where it has been. */
  private _announce(event: unknown): void {
    if (event === this._announced) return;
    const outer = this._announced;
    this._announced = event;
    this._valueChanged?._notify(event);
    this._announced = outer;
  }

  private _markDependentFields(name: string): void {
    if (!this._calculatedFields) return;
    for (const field of this._calculatedFields.values()) {
      if (field.baseFields.includes(name)) field.isModified = true;
    }
  }

  private _defineCalculatedField(
    name: string,
    initialValue: any,
    script: string,
    parameters?: CalculationParameters,
  ): void {
    this._calculatedFields ??= new Map();
    const baseFields = baseFieldsIn(script).flatMap((base) => this.getBaseFields(base));
    for (const field of this._calculatedFields.values()) {
      const position = field.baseFields.indexOf(name);
      if (position < 0) continue;
      field.baseFields.splice(position, 1);
      field.baseFields.push(...baseFields);
    }
    this._calculatedFields.set(name, {
      script,
      baseFields,
      recalculate: calculationOf(script),
      autoUpdate: parameters?.autoUpdate === true,
      isModified: initialValue == null,
      hasRequiredFields: false,
    });
  }

  private _copyFields(copy: Record): void {
    const values = new ValueMap();
    for (const name in this._fieldArray) values[name] = copyOf(this._fieldArray[name]);
    copy._adopt(this._shareForm(), values);
    this._beforeChange();
    copy._asRead = this._asRead;
    if (!this._calculatedFields) return;
    copy._calculatedFields = new Map();
    for (const [name, field] of this._calculatedFields) {
      copy._calculatedFields.set(name, { ...field, baseFields: field.baseFields.slice() });
    }
  }

  private _copyProperties(copy: Record, deep?: boolean): void {
    const { chainedRecordSets, ...others } = this._properties ?? {};
    const properties = copy.getProperties();
    for (const name of Object.keys(others)) properties[name] = copyOf(others[name]);
    if (deep) properties.chainedRecordSets = copyOf(chainedRecordSets ?? {});
    else if (chainedRecordSets) properties.chainedRecordSets = chainedRecordSets;
  }
}

allowLive(Record, RECORD_METHODS);
