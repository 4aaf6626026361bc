import { EditedRecords, type RecordAction, TRANSACTION_FIELDS } from '../edits/records/edited-records.ts';
import type { IConnection, RequestParameters, ServerAttribute } from '../foundation/connection/types.ts';
import { errorMessage, isUnanswered, listOf } from '../foundation/connection/types.ts';
import { QelEvent } from '../foundation/events/event.ts';
import type { EventValues } from '../foundation/events/event-table.ts';
import { IndexedCallbacks } from '../foundation/events/indexed-callbacks.ts';
import { tellRefusedRecords } from '../foundation/registries/composition-slip.ts';
import { Connections, getConnectionObject } from '../foundation/registries/connections.ts';
import { Resources, resourceKey } from '../foundation/registries/resources.ts';
import type { IStateful, RecordMemento, RecordSetModifiedMemento } from '../foundation/undo/mementos.ts';
import { error } from '../foundation/util/log.ts';
import { Retry } from '../platform/line/retry.ts';
import { ValueMap } from '../records/field-table.ts';
import { DEFAULT_KEYFIELD } from '../records/key-fields.ts';
import type { Record } from '../records/record.ts';
import { standardResourceName, withSessionNames } from '../records/resource-names.ts';
import { type LocateParameters, type LocatePosition, locateRequest } from './locate-request.ts';
import {
  addLayerClasses,
  attributesOf,
  baseLinkOf,
  geometryTypeOf,
  keyFieldsOf,
  type LayerMetadata,
  serverTypeOf,
} from './metadata.ts';

/** Calculated fields that begin like this read a linked record, whose fields are not this layer's. */
const READS_LINKED_RECORD = "record.Link[0].Row[0].val('";

interface RecordChangedEvent {
  records: Record[];
  action: RecordAction;
  /** What the change is about. Without them it may be the whole first record. */
  fields?: readonly string[];
  /** It has come from the data service. */
  isReplicated?: boolean;
}

/** What a resource tells of itself. */
interface ResourceEvents {
  metadataLoaded(metadata: LayerMetadata | null): void;
  /** With the last flag, the change has come from the data service. */
  recordChanged(records: Record[], action: RecordAction, isReplicated?: boolean): void;
}

/** A field as lists of fields show it. */
export interface FieldDescription {
  name: string;
  label?: string;
  dataType?: string;
  length?: string | number;
}

type MetadataCallback = (metadata: LayerMetadata | null) => void;

const isGone = (record: Record | undefined) => record?.val('_STATUS') === 'Deleted';

/** For whoever shows records, one that is marked as deleted is gone, whatever becomes of its row. */
export function seenAs([record, former]: Record[], action: RecordAction): RecordAction {
  if (action !== 'Update' || isGone(record) === isGone(former)) return action;
  return isGone(record) ? 'Delete' : 'Insert';
}

/**
 * One layer of the data service on one connection: what the service says about it, what lies at a place of the map, and
 * the records that are being edited on it. The registry `Resources` holds the newest object of each layer.
 */
export class Resource implements IStateful {
  static readonly DEFAULT_KEYFIELD = DEFAULT_KEYFIELD;
  static readonly transactionFields = TRANSACTION_FIELDS;
  /** Notified whenever a connection has described a resource, with the user's permissions. */
  static readonly described = new QelEvent<Resource>();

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
  /** The data service has no such resource. */
  isUnknown = false;
  private waitingForMetadata: MetadataCallback[] = [];
  private observers = new IndexedCallbacks<ResourceEvents>();
  private readonly edits = new EditedRecords(this, (records, written, fields) => {
    const action = seenAs(records, written);
    for (const resource of [this, ...this.namesakes()]) {
      resource.recordChanged._notify({ records, action, fields });
      resource.observers.notify('recordChanged', records, action);
    }
  });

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
    this.edits.observeTransactions();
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

  /**
   * The other objects of the same records: what the device holds belongs to a layer of the data service, and whoever edits
   * there mustn't know which of the two the map listens to.
   */
  private namesakes(): Resource[] {
    const nameOf = ({ resourceName }: Resource) => standardResourceName(resourceName).toLowerCase();
    const isOfDevice = ({ connectionObj }: Resource) => connectionObj === Connections.LOCAL;
    const others = new Set(Object.values(Resources));
    others.delete(this);
    return [...others].filter(
      (other) => nameOf(other) === nameOf(this) && (isOfDevice(this) || isOfDevice(other)),
    );
  }

  private get registryKey(): string {
    return resourceKey(this.resourceName, this.connectionId);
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
    this.edits.observeTransactions();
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
        this.isUnknown = !metadata;
        if (metadata) this.describeBy(metadata);
        this.completeMetadata((known) => {
          callback?.(known);
          if (metadata?.Permissions != null) Resource.described._notify(this);
        });
      },
      // What was handed in meanwhile, such as the copy on the device, stays.
      () => this.completeMetadata(callback),
    );
  }

  /** Takes the layer's description, also in the place of a former one: what is entered in fields that it lacks is left out. */
  describeBy(metadata: LayerMetadata): void {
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

  /** Until they are known, nothing on the layer can be edited. */
  private readonly missingPermissions = new Retry(() => {
    if (this.metadata?.Permissions != null) return;
    this.requestPermissions(() => this.observers.notify('metadataLoaded', this.metadata));
  });

  /** Calls back in any case. What got no answer is asked for again. */
  private requestPermissions(callback: () => void): void {
    const { metadata, connectionObj: connection } = this;
    if (!metadata || !connection) {
      callback();
      return;
    }
    const take = (permissions: unknown) => {
      metadata.Permissions = String(permissions ?? '');
      callback();
    };
    connection.getJson(
      `${connection.getBaseUrl(this.resourceName)}GetDirectories.aspx`,
      { directories: this.resourceName.split('/', 1)[0], showPermissions: true },
      (answer) => take(answer?.Response?.Directories?.Directory?.Permissions?.Yours),
      (failure) => {
        if (!isUnanswered(failure)) {
          take('');
          return;
        }
        callback();
        this.missingPermissions.failed();
      },
    );
  }

  /** Adds the user's permissions when the service left them out, then answers everybody who waits. */
  private completeMetadata(callback?: MetadataCallback): void {
    const announce = () => this.announceMetadata(callback);
    if (!this.metadata || this.metadata.Permissions != null) {
      announce();
      return;
    }
    this.isLoading = true;
    this.requestPermissions(announce);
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

  // Observers.

  /** Gives the id of the observer, its position; null for what is no event name or no function. */
  addCallback<Name extends keyof ResourceEvents>(
    eventName: Name,
    callback: ResourceEvents[Name],
  ): number | null {
    return this.observers.addCallback(eventName, callback);
  }

  /** Without an id, removes all observers of the event. */
  removeCallback(eventName: keyof ResourceEvents, id?: number | string | null): void {
    this.observers.removeCallback(eventName, id);
  }

  notify<Name extends keyof ResourceEvents>(
    eventName: Name,
    ...args: EventValues<ResourceEvents, Name>
  ): void {
    this.observers.notify(eventName, ...args);
  }

  /** Hears what becomes of its records, also by others: their changes come one by one. Gives the way out. */
  watchRecords(hear: (event: RecordChangedEvent) => void): () => void {
    const handle = this.addCallback('recordChanged', (records, action, isReplicated) => {
      if (isReplicated) for (const record of records) hear({ records: [record], action, isReplicated });
    });
    this.recordChanged.addCallback(hear);
    return () => {
      this.removeCallback('recordChanged', handle);
      this.recordChanged.removeCallback(hear);
    };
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
        locateRequest(this, position, map, fields ?? [], params ?? {}),
        (answer) => callback?.(answer),
        (failure) => {
          tellRefusedRecords(this.resourceName, failure);
          callback?.(null);
        },
      );
    });
  }

  private loadBeforeLocate(proceed: (isKnown: boolean) => void): void {
    if (this.metadata) proceed(true);
    else this.loadResourceMetadata((metadata) => proceed(metadata !== null));
  }

  // Editing records: see `EditedRecords`, which can do it all without a map.

  getNewRecord(): Record {
    return this.edits.getNewRecord();
  }

  addRecord(
    record: Record | null | undefined,
    symbologyField?: string | null,
    symbolizers?: any[] | null,
    saveState?: boolean,
  ): void {
    this.edits.addRecord(record, symbologyField, symbolizers, saveState);
  }

  /** Changes a record that the service knows; `former` is the record as it was. */
  updateRecord(
    record: Record | null | undefined,
    former: Record,
    symbologyField?: string | null,
    symbolizers?: any[] | null,
  ): void {
    this.edits.updateRecord(record, former, symbologyField, symbolizers);
  }

  isChanged(record: Record): boolean {
    return this.edits.isChanged(record);
  }

  isInEdit(): boolean {
    return this.edits.isInEdit();
  }

  removeRecord(record: Record | null | undefined, saveState?: boolean): void {
    this.edits.removeRecord(record, saveState);
  }

  clearEdit(): void {
    this.edits.clearEdit();
  }

  getClassName(): string {
    return this.edits.getClassName();
  }

  persistStateChange(memento: RecordMemento | RecordSetModifiedMemento): void {
    this.edits.persistStateChange(memento);
  }

  restoreState(memento: RecordMemento | RecordSetModifiedMemento): RecordMemento | RecordSetModifiedMemento {
    return this.edits.restoreState(memento);
  }
}
