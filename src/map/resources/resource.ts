import type { TransactionClient } from '../../edits/transaction-client.ts';
import type { IConnection, RequestParameters, ServerAttribute } from '../../foundation/connection/types.ts';
import { errorMessage, listOf } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { IndexedCallbacks } from '../../foundation/events/indexed-callbacks.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { Connections, getConnectionObject } from '../../foundation/registries/connections.ts';
import { Resources, resourceKey } from '../../foundation/registries/resources.ts';
import { type IStateful, RecordMemento, RecordSetModifiedMemento } from '../../foundation/undo/mementos.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { error } from '../../foundation/util/log.ts';
import { ValueMap } from '../../records/field-table.ts';
import { Record } from '../../records/record.ts';
import { standardResourceName, withSessionNames } from '../../records/resource-names.ts';
import { distanceBetweenPoints } from './ground-distance.ts';
import {
  addLayerClasses,
  attributesOf,
  baseLinkOf,
  DEFAULT_KEYFIELD,
  GeometryType,
  geometryTypeOf,
  keyFieldsOf,
  type LayerMetadata,
  serverTypeOf,
} from './metadata.ts';

/** The fields that tell a new record's key and origin, and those that a deleted row is sent with. */
const TRANSACTION_FIELDS = ['_SESSIONID', '_RECSEQ', '_CREATEDBY'];
const DELETED_ROW_FIELDS = ['_RECSEQ', '_SESSIONID', '_CREATEDBY', '_CREATEDDATE', '_QEL_ID', '_RETIREDDATE'];

/** Calculated fields that begin like this read a linked record, whose fields are not this layer's. */
const READS_LINKED_RECORD = "record.Link[0].Row[0].val('";

export type RecordAction = 'Insert' | 'Update' | 'Delete';

export interface RecordChangedEvent {
  records: Record[];
  action: RecordAction;
}

/** A field as lists of fields show it. */
export interface FieldDescription {
  name: string;
  label?: string;
  dataType?: string;
  length?: string | number;
}

/** A place on the map: pixels from the middle of the map, and degrees. */
export interface LocatePosition {
  pixX: number;
  pixY: number;
  lat: number;
  lon: number;
}

export interface LocateParameters {
  time?: string | null;
  filter?: string | null;
  inclusionGeoSource?: string | null;
  exclusionGeoSource?: string | null;
  transformer?: string | null;
  [name: string]: any;
}

export type MetadataCallback = (metadata: LayerMetadata | null) => void;

/**
 * One layer of the data service on one connection: what the service says about it, what lies at a place of the map, and
 * the records that are being edited on it. The registry `Resources` holds the newest object of each layer.
 */
export class Resource implements IStateful {
  static readonly DEFAULT_KEYFIELD = DEFAULT_KEYFIELD;
  static readonly transactionFields = TRANSACTION_FIELDS;

  /** Tolerance of a tap in pixels. */
  readonly LOCATE_TOLERANCE = 10;
  declare resourceName: string;
  declare connectionId: string;
  connectionObj: IConnection | null | undefined;
  /** None until the metadata is there. */
  keyFields: string[] | null = null;
  /** Requests go to the staging folder of the data service. */
  useStagingFolder = false;
  /** Every edit that was saved, undone or redone. */
  recordChanged = new QelEvent<RecordChangedEvent>();

  private metadata: LayerMetadata | null = null;
  private fields = new Map<string, ServerAttribute>();
  private calculatedFields = new Map<string, ServerAttribute>();
  private isLoading = false;
  private waitingForMetadata: MetadataCallback[] = [];
  private observers = new IndexedCallbacks();
  /** The records edited since the last completed transaction, by key. */
  private editedRecords = new Map<string, Record>();
  private currentEdit: Record | null = null;
  private stopObservingEdits: () => void = () => {};

  /** With a connection address, requests go there. Without a known connection the object is of no use. */
  constructor(
    resourceName?: string,
    connectionId?: string,
    connectionUrl?: string | null,
    params?: { useStagingFolder?: boolean } | null,
  ) {
    if (!resourceName || !connectionId) return;
    this.resourceName = resourceName;
    this.connectionId = connectionId;
    this.connectionObj = getConnectionObject(connectionId, connectionUrl) ?? Connections[connectionId];
    if (!this.connectionObj) return;
    this.resourceName = withSessionNames(resourceName, this.connectionObj);
    this.useStagingFolder = params?.useStagingFolder === true;

    const former = Resources[this.registryKey];
    const known = former?.getMetadata();
    if (known) this.describeBy(known);
    if (former?.keyFields) this.keyFields = former.keyFields.slice();
    Resources[this.registryKey] = this;
    this.observeTransactions();
  }

  /**
   * The registered resource of that name, also when the name is written in another form (`A/B/Layer` for
   * `A.B/Layer`), or a new one. Null for a connection that isn't there.
   */
  static getResource(
    resourceName: string,
    connectionId: string,
    connectionUrl?: string | null,
  ): Resource | null {
    const connection = getConnectionObject(connectionId, connectionUrl);
    if (!resourceName || !connection) return null;
    const name = withSessionNames(resourceName, connection);
    return (
      Resources[resourceKey(name, connectionId)] ??
      Resources[resourceKey(standardResourceName(name), connectionId)] ??
      new Resource(name, connectionId, connectionUrl)
    );
  }

  private get registryKey(): string {
    return resourceKey(this.resourceName, this.connectionId);
  }

  private get transactionClient(): TransactionClient | null {
    return (this.connectionObj?.getTransactionClient?.() as TransactionClient | null | undefined) ?? null;
  }

  /** Once the data service has the edits of this layer, they are no edits any more. */
  private observeTransactions(): void {
    this.stopObservingEdits();
    const client = this.transactionClient;
    const id = client?.addCallback('transactionComplete', (completed) => {
      const name = this.resourceName.toUpperCase();
      if (completed.some(({ resource }) => resource?.toUpperCase() === name)) this.clearEdit();
    });
    this.stopObservingEdits = () => id !== undefined && client?.removeCallback('transactionComplete', id);
  }

  getResourceName(): string {
    return this.resourceName;
  }

  getDataResourceName(): string {
    return this.resourceName;
  }

  getConnectionId(): string {
    return this.connectionId;
  }

  getDataConnectionId(): string {
    return this.connectionId;
  }

  /** Goes over to another registered connection. Who looks the resource up under the former one still finds it. */
  setConnectionId(connectionId: string): void {
    const connection = getConnectionObject(connectionId);
    if (!connection) {
      error(`Resource.setConnectionId: there is no connection "${connectionId}" for ${this.resourceName}`);
      return;
    }
    this.connectionId = connectionId;
    this.connectionObj = connection;
    Resources[this.registryKey] ??= this;
    this.observeTransactions();
  }

  /** Deletes the layer on the data service. The callback gets true when it is gone, also when it was gone before. */
  delete(callback?: (isDeleted: boolean) => void): void {
    const end = this.resourceName.lastIndexOf('/');
    const params = {
      action: 'DELETE',
      folder: this.resourceName.slice(0, Math.max(end, 0)),
      layer: this.resourceName.slice(end + 1),
    };
    const unregister = () => {
      delete Resources[this.registryKey];
      callback?.(true);
    };
    if (!this.connectionObj) {
      callback?.(false);
      return;
    }
    this.connectionObj.getJson('ManageLayers.aspx', params, unregister, (failure) => {
      if (errorMessage(failure).includes('does not exist')) unregister();
      else callback?.(false);
    });
  }

  // What the metadata says.

  isIdentifiable(): boolean {
    if (!this.metadata?.Schema) return false;
    const wish = this.metadata.CustomProperties?.Identifiable;
    return typeof wish !== 'string' || wish.toLowerCase() !== 'false';
  }

  isWritable(): boolean {
    return this.hasPermission('W');
  }

  isSharable(): boolean {
    return this.hasPermission('S');
  }

  private hasPermission(letter: string): boolean {
    return String(this.metadata?.Permissions ?? '')
      .toUpperCase()
      .includes(letter);
  }

  /** A member of `GeometryType`. */
  getGeometryType(): number {
    return geometryTypeOf(this.metadata);
  }

  /** A member of `ResourceType`. */
  getServerType(): number {
    return serverTypeOf(this.metadata);
  }

  getCustomProperty(name: string): any {
    const properties = this.metadata?.CustomProperties;
    return properties && Object.hasOwn(properties, name) ? properties[name] : null;
  }

  /** The resource on which this one is a view; null when it stands for itself. */
  getBaseResourceName(): string | null {
    return baseLinkOf(this.metadata, this.keyFields)?.toResource ?? null;
  }

  /** The record as one of the base resource, under whose field names its keys then stand too. */
  getBaseRecord(record: Record): Record {
    const link = baseLinkOf(this.metadata, this.keyFields);
    if (!link || record?.getResourceName()?.toUpperCase() !== this.resourceName.toUpperCase()) return record;
    const original = record.clone();
    original.setResourceName(link.toResource);
    link.fields.forEach((field, index) => {
      const originalField = link.originalFields[index];
      if (originalField && originalField !== field) original.val(originalField, original.val(field));
    });
    return original;
  }

  getMetadata(): LayerMetadata | null {
    return this.metadata;
  }

  isReady(): boolean {
    return this.metadata !== null;
  }

  hasField(name: string): boolean {
    return this.fields.has(name);
  }

  /** The fields that calculated ones among the names are made of, as members with the value true. */
  getSourceFields(names: string[] | null | undefined): ValueMap<true> {
    const found = new ValueMap<true>();
    for (const name of names ?? []) {
      const field = this.calculatedFields.get(name);
      if (!field || field.script!.startsWith(READS_LINKED_RECORD)) continue;
      for (const source of field.sourceFields!.split(',')) {
        const sourceName = source.slice(source.lastIndexOf('.') + 1);
        if (this.fields.has(sourceName)) found[sourceName] = true;
      }
    }
    return found;
  }

  /** The fields in the order of the schema, without those that only the system uses unless they are wanted. */
  getFields(includeSystemFields?: boolean, asRecord?: false): FieldDescription[];
  getFields(includeSystemFields: boolean | undefined, asRecord: true): ValueMap<FieldDescription>;
  getFields(
    includeSystemFields?: boolean,
    asRecord?: boolean,
  ): FieldDescription[] | ValueMap<FieldDescription> {
    const isSystemField = (name: string) =>
      name.startsWith('_') || name === 'GEOMETRY' || name === 'SIDX' || name === 'DRAW_TYPE';
    const described = attributesOf(this.metadata)
      .filter(({ name }) => includeSystemFields || !isSystemField(name))
      .map(({ name, label, Datatype, length }) => ({
        name,
        label,
        dataType: Datatype?.type,
        ...(length !== undefined && { length }),
      }));
    if (!asRecord) return described;
    const byName = new ValueMap<FieldDescription>();
    for (const field of described) byName[field.name] = field;
    return byName;
  }

  // Loading the metadata.

  /**
   * Loads the metadata, unless it is there, and calls back with it; with null when the service gives none. Metadata that
   * the caller has from elsewhere can be handed in.
   */
  loadResourceMetadata(callback?: MetadataCallback): void;
  loadResourceMetadata(metadata?: LayerMetadata | LayerMetadata[] | null, callback?: MetadataCallback): void;
  loadResourceMetadata(
    given?: LayerMetadata | LayerMetadata[] | MetadataCallback | null,
    givenCallback?: MetadataCallback,
  ): void {
    const callback = typeof given === 'function' ? given : givenCallback;
    const metadata = typeof given === 'function' ? null : listOf(given)[0];
    if (this.metadata && !this.isLoading) {
      callback?.(this.metadata);
      return;
    }
    if (metadata) {
      this.describeBy(metadata);
      this.completeMetadata(callback);
      return;
    }
    const connection = this.connectionObj;
    if (!connection) {
      callback?.(null);
      return;
    }
    const request = () => this.requestMetadata(connection, callback);
    if (connection.isReady()) request();
    else connection._loadArray.push(request);
  }

  private requestMetadata(connection: IConnection, callback?: MetadataCallback): void {
    if (this.isLoading) {
      if (callback) this.waitingForMetadata.push(callback);
      return;
    }
    this.isLoading = true;
    const params: RequestParameters = { layers: this.resourceName };
    if (this.useStagingFolder) params.Folder_Location = 'STAGING';
    connection.getJson(
      `${connection.getBaseUrl(this.resourceName)}BrowseLayers.aspx`,
      params,
      (answer) => {
        const metadata = listOf<LayerMetadata>(answer?.Layers?.Layer)[0];
        if (metadata) this.describeBy(metadata);
        this.completeMetadata(callback);
      },
      // What was handed in meanwhile, such as the copy on the device, stays.
      () => this.completeMetadata(callback),
    );
  }

  private describeBy(metadata: LayerMetadata): void {
    addLayerClasses(metadata);
    this.metadata = metadata;
    this.keyFields = keyFieldsOf(metadata) ?? this.keyFields;
    this.fields = new Map();
    this.calculatedFields = new Map();
    for (const field of attributesOf(metadata)) {
      if (!this.fields.has(field.name)) this.fields.set(field.name, field);
      if (field.script && field.sourceFields) this.calculatedFields.set(field.name, field);
    }
  }

  /** Adds the user's permissions when the service left them out, then answers everybody who waits. */
  private completeMetadata(callback?: MetadataCallback): void {
    const { metadata, connectionObj: connection } = this;
    if (!metadata || metadata.Permissions != null || !connection) {
      this.announceMetadata(callback);
      return;
    }
    this.isLoading = true;
    const takePermissions = (permissions: unknown) => {
      metadata.Permissions = String(permissions ?? '');
      this.announceMetadata(callback);
    };
    connection.getJson(
      `${connection.getBaseUrl(this.resourceName)}GetDirectories.aspx`,
      { directories: this.resourceName.split('/', 1)[0], showPermissions: true },
      (answer) => takePermissions(answer?.Response?.Directories?.Directory?.Permissions?.Yours),
      () => takePermissions(''),
    );
  }

  private announceMetadata(callback?: MetadataCallback): void {
    this.isLoading = false;
    const waiting = this.waitingForMetadata;
    this.waitingForMetadata = [];
    const answer = (receiver?: MetadataCallback) => {
      try {
        receiver?.(this.metadata);
      } catch (failure) {
        error(failure);
      }
    };
    answer(callback);
    this.observers.notify('metadataLoaded', this.metadata);
    for (const receiver of waiting) answer(receiver);
  }

  // Observers: "metadataLoaded" with the metadata, "recordChanged" with the records and the action.

  /** Gives the id of the observer, its position; null for what is no event name or no function. */
  addCallback(eventName: string, callback: (...args: any[]) => void): number | null {
    return this.observers.addCallback(eventName, callback);
  }

  /** Without an id, removes all observers of the event. */
  removeCallback(eventName: string, id?: number | string | null): void {
    this.observers.removeCallback(eventName, id);
  }

  notify(eventName: string, ...args: any[]): void {
    this.observers.notify(eventName, ...args);
  }

  // What lies at a place.

  /** Asks the data service for the records at a place of the map; the callback gets its answer, or null. */
  locate(
    position: LocatePosition,
    map: any,
    fields: string[] | null | undefined,
    callback?: (answer: any) => void,
    params?: LocateParameters | null,
  ): void {
    this.loadBeforeLocate((isKnown) => {
      const connection = this.connectionObj;
      if (!isKnown || !connection) {
        callback?.(null);
        return;
      }
      connection.getJson(
        `${connection.getDomainUrl(this.resourceName)}Identify.aspx`,
        this.locateRequest(position, map, fields ?? [], params ?? {}),
        (answer) => callback?.(answer),
        () => callback?.(null),
      );
    });
  }

  private loadBeforeLocate(proceed: (isKnown: boolean) => void): void {
    if (this.metadata) proceed(true);
    else this.loadResourceMetadata((metadata) => proceed(metadata !== null));
  }

  private locateRequest(
    position: LocatePosition,
    map: any,
    fields: string[],
    params: LocateParameters,
  ): RequestParameters {
    const request: RequestParameters = {
      dataSource: this.resourceName,
      pixX: Math.round(position.pixX),
      pixY: Math.round(position.pixY),
      lat: position.lat,
      long: position.lon,
    };
    if (this.useStagingFolder) request.Folder_Location = 'Staging';
    const keyFields = this.keyFields ?? [];
    request.keyField = keyFields.join(',');
    const wanted = fields.includes('*')
      ? ['*']
      : [...new Set([...fields.filter((name) => this.fields.has(name)), ...keyFields])];
    if (wanted.length > 0) request.fields = wanted.join(',');
    if (params.time) request.viewInTime = params.time;
    if (params.filter) request.query = params.filter;
    for (const name of ['inclusionGeoSource', 'exclusionGeoSource', 'transformer']) {
      if (params[name]) request[name] = params[name];
    }
    const tolerance = this.toleranceInMetres(map);
    if (tolerance) {
      request.bufferDist = Math.round(tolerance);
      request.bufferUnit = '3';
    }
    return request;
  }

  /** Areas are hit from inside; lines and points need some room around the finger. */
  private toleranceInMetres(map: any): number {
    const type = this.getGeometryType();
    if (!map || type === GeometryType.NONE || type === GeometryType.POLYGON) return 0;
    return distanceBetweenPoints(map, 0, 0, this.LOCATE_TOLERANCE, this.LOCATE_TOLERANCE);
  }

  // Editing records.

  /** An empty record of this layer, with the marks by which the data service knows new ones. */
  getNewRecord(): Record {
    const record = new Record(this.keyFields?.slice(), this.resourceName);
    const client = this.transactionClient;
    record.val('_SESSIONID', this.connectionObj?.sessionId);
    record.val('_RECSEQ', client?.getNextSequenceId());
    record.val('_CREATEDBY', client?.getVersionId());
    for (const { name, script } of attributesOf(this.metadata)) if (script) record.val(name, null, script);
    const keys = record.getCompositeKeyField();
    if (keys.length === 1 && isDefaultKey(keys[0])) record.val(keys[0], newRecordKey(record));
    return record;
  }

  /**
   * Takes a copy of the record among the edited ones, as an insert or, when one of its key is there, as an update.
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
    const previous = this.takeEdit(edited);
    if (Array.isArray(symbolizers) && symbologyField) {
      edited.val(symbologyField, resolveName('Qel.Core.Drawing.Symbolizer').serialize(symbolizers, edited));
    }
    if (saveState === false) return;

    if (previous) {
      this.saveState(new RecordSetModifiedMemento(edited, previous, this.connectionId));
      this.announceChange([edited, previous], 'Update');
    } else {
      this.saveState(new RecordMemento(edited, this.connectionId, 'Insert'));
      this.announceChange([edited], 'Insert');
    }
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

  isInEdit(): boolean {
    return this.currentEdit !== null;
  }

  /** Deletes a record. It has to carry the fields by which the data service knows the row. */
  removeRecord(record: Record | null | undefined, saveState?: boolean): void {
    if (!record || saveState === false || !this.transactionClient) return;
    this.saveState(new RecordMemento(record, this.connectionId, 'Delete'));
    this.announceChange([record], 'Delete');
  }

  clearEdit(): void {
    this.editedRecords.clear();
    this.currentEdit = null;
  }

  private saveState(memento: RecordMemento | RecordSetModifiedMemento): void {
    OperationManager._saveStateInOp(`${memento.action} ${this.resourceName}`, memento, this);
  }

  private announceChange(records: Record[], action: RecordAction): void {
    this.recordChanged._notify({ records, action });
    this.observers.notify('recordChanged', records, action);
  }

  getClassName(): string {
    return 'record';
  }

  /** Adds the change to the open transaction of the connection. */
  persistStateChange(memento: RecordMemento | RecordSetModifiedMemento): void {
    const client = this.transactionClient;
    if (!memento.record || !client) return;
    const edited = this.editedRecords.get(keyOf(memento.record));
    const record: Record = edited ? copySharingLinks(edited) : memento.record;
    if ('oldRecord' in memento) memento.oldRecord?.val('_CREATEDBY', client.getVersionId());
    const row = memento.action === 'Delete' ? this.deletedRow(record) : record;
    client.addTransaction(memento.action, row, this.resourceName);
  }

  private deletedRow(record: Record): Record {
    const row = new Record(this.keyFields?.[0], this.resourceName);
    for (const name of DELETED_ROW_FIELDS) row.val(name, record.val(name));
    return row;
  }

  restoreState(memento: RecordMemento | RecordSetModifiedMemento): RecordMemento | RecordSetModifiedMemento {
    const { record } = memento;
    if ('oldRecord' in memento) {
      const { oldRecord } = memento;
      this.takeEdit(copySharingLinks(record));
      this.takeEdit(withFieldsEmptied(copySharingLinks(oldRecord), record));
      this.announceChange([oldRecord, record], 'Update');
      return new RecordSetModifiedMemento(oldRecord, record, this.connectionId);
    }
    const inverse = memento.action === 'Insert' ? 'Delete' : 'Insert';
    if (inverse === 'Delete') this.clearEdit();
    else this.takeEdit(copySharingLinks(record));
    this.announceChange([record], inverse);
    return new RecordMemento(record, this.connectionId, inverse);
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

/** The properties that hold linked records. */
const LINK_PROPERTIES = ['link', 'chainedRecordSets'];

/** A copy with the same linked record sets: they may be large, and are no part of the edit. */
function copySharingLinks(record: Record): Record {
  const names = LINK_PROPERTIES.filter((name) => record.hasProperty(name));
  if (names.length === 0) return record.clone();
  const properties = record.getProperties();
  const links = names.map((name) => properties[name]);
  for (const name of names) properties[name] = null;
  const copy = record.clone();
  names.forEach((name, index) => {
    properties[name] = copy.getProperties()[name] = links[index];
  });
  return copy;
}
