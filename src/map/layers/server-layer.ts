import type { IConnection } from '../../foundation/connection/types.ts';
import { IndexedCallbacks } from '../../foundation/events/indexed-callbacks.ts';
import { getConnectionObject } from '../../foundation/registries/connections.ts';
import { _populateFromJson } from '../../foundation/util/copies.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { IMapLayer, type LayerSetting } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import { groupIdOf } from './layer-element.ts';

/** Parameters of a layer's constructor. They are copied onto the layer. */
export interface LayerParameters {
  connectionUrl?: string | null;
  [name: string]: any;
}

/** Runs the work at once, or as soon as the connection has its session. */
export function whenReady(connection: IConnection | null | undefined, work: () => void): void {
  if (!connection || connection.isReady()) work();
  else connection._loadArray.push(work);
}

/** Where a connection has images drawn; empty for data on the device, which nobody draws there. */
export function imageAddressOf(
  connection: IConnection | null | undefined,
  resourceName?: string,
  n?: string,
): string {
  // A bare connection to an address has no further hosts for images.
  const address = connection?.getDomainUrl
    ? connection.getDomainUrl(resourceName, n)
    : connection?.getBaseUrl(resourceName);
  return address ?? '';
}

export function isElement(value: unknown): value is Element {
  return (value as Node | null | undefined)?.nodeType === Node.ELEMENT_NODE;
}

/** What map layers tell of themselves. */
export interface LayerEvents {
  onPropertyChange(change: any): void;
  onDrawStart(): void;
  onStartValidate(event: LayerEvent): void;
  onEndValidate(event: LayerEvent): void;
  /** The layer shows all that it has to show, or has failed. */
  onDisplayComplete(event: LayerEvent & { success: boolean; error?: any }): void;
  onResourceReferenceAdded(event: ReferenceEvent): void;
  onResourceReferenceRemoved(event: ReferenceEvent): void;
}

interface LayerEvent {
  eventType: string;
  layer: object;
}

interface ReferenceEvent {
  sender: object;
  eventType: string;
  resourceReference: ResourceReference;
}

interface Addition {
  callback?: (event?: any) => void;
}

/**
 * What the layers have in common that the data service draws: connection, observers, settings, the resource references
 * by id, and being added to a map when everything it takes is there.
 */
export class ServerLayer extends IMapLayer {
  declare _resourceReferences: ResourceReference[];
  declare connectionId: string;
  declare connectionUrl: string | null | undefined;
  /** Lets edits through although the layer isn't saved. */
  declare isClientWritable: boolean | null;
  declare groupID: string | null | undefined;
  declare groupType: string | undefined;
  declare opacity: number | undefined;
  declare _observers: IndexedCallbacks<LayerEvents>;
  /** Whether the layer counts as being on its map. */
  declare _isAdded: boolean;
  /** The addition that still waits for something. */
  declare _addition: Addition | null;

  override _setDefaults(): void {
    super._setDefaults();
    this.connectionId = '';
    this.isSerialized = true;
    this.isClientWritable = null;
    this.isPersistent = false;
    this._observers = new IndexedCallbacks();
    this._isAdded = false;
    this._addition = null;
  }

  /** Takes what a constructor was given. An element is read by `_load`. */
  _construct(
    source: unknown,
    connectionId?: string | null,
    params?: LayerParameters | null,
    map?: QelMap | null,
  ): void {
    if (connectionId != null) this.connectionId = connectionId;
    if (map) this._map = map;
    if (isElement(source)) this._load(source);
    if (params) {
      _populateFromJson(this, params);
      this.connectionUrl = params.connectionUrl;
    }
    this.connectionObj = getConnectionObject(this.connectionId, this.connectionUrl) ?? null;
  }

  /** Reads the layer's element of a map composition. */
  _load(_element: Element): void {}

  /** Reads a property; a value other than null writes it and tells the observers of "onPropertyChange". */
  override attr<Name extends string>(property: LayerSetting<Name>, value?: any): any;
  override attr(property: string, value?: any): any {
    if (value == null) return this._read(property);
    if (property in Object.prototype || typeof value === 'function') return null;
    const oldValue = this._read(property);
    this._write(property, value);
    if (property === 'groupName') this.attr('groupID', groupIdOf(value));
    const change = { sender: this, property, val: value, oldValue, newValue: value };
    this._observers.notify('onPropertyChange', change);
    return null;
  }

  /** Gives the callback's index, by which it is removed; null for what is no event name or no function. */
  addCallback<Name extends keyof LayerEvents>(eventName: Name, callback: LayerEvents[Name]): number | null {
    return this._observers.addCallback(eventName, callback);
  }

  /** Without an index, removes all callbacks of the event. */
  removeCallback(eventName: keyof LayerEvents, id?: number | string | null): void {
    this._observers.removeCallback(eventName, id);
  }

  _notify(eventType: 'onStartValidate' | 'onEndValidate'): void;
  _notify(eventType: 'onDisplayComplete', details: { success: boolean; error?: any }): void;
  _notify(eventType: any, details?: object): void {
    this._observers.notify(eventType, { eventType, layer: this, ...details });
  }

  /** The reference that was added first among those with that id. */
  getChildById(id: string): any {
    return this._resourceReferences.find((reference) => reference.id === id) ?? null;
  }

  /** Takes the first reference with that id out and gives it. */
  removeChildById(id: string): ResourceReference | null {
    const index = this._resourceReferences.findIndex((reference) => reference.id === id);
    return index < 0 ? null : this._resourceReferences.splice(index, 1)[0];
  }

  /** The class of references that the layer makes by itself. */
  _referenceClass(): typeof ResourceReference {
    return ResourceReference;
  }

  /** A reference of a resource name, with settings of its own. */
  _newReference(
    tag: unknown,
    resourceName?: string | null,
    style?: any,
    params?: object | null,
  ): ResourceReference {
    const Reference = this._referenceClass();
    const reference = new Reference(resourceName || String(tag), this.connectionId, {
      connectionUrl: this.connectionUrl,
    });
    // The name was resolved with the connection's account and login.
    const { resourceName: name } = reference;
    if (params) _populateFromJson(reference, params);
    reference.resourceName = name;
    if (style) reference.attr('style', style);
    reference.id ||= String(tag);
    return reference;
  }

  isWritable(): boolean {
    return this.isSerialized !== false || this.isClientWritable === true;
  }

  /** Draws; asked for from inside, only when a setting has changed. */
  override refresh(isInternal?: boolean): void {
    if (isInternal !== true || this._isDirty()) this.draw();
    if (isInternal !== true) this._observers.notify('onDrawStart');
  }

  /**
   * Begins to add the layer. The function that it gives ends that, once everything is there: it runs the last steps
   * and calls back, unless the layer has been removed meanwhile.
   */
  _beginAdding(callback?: (event?: any) => void): (lastSteps: () => void) => void {
    this._cancelAdding();
    const addition: Addition = { callback };
    this._addition = addition;
    return (lastSteps) => {
      if (this._addition !== addition) return;
      this._addition = null;
      lastSteps();
      callback?.();
    };
  }

  /** Answers whether the layer was about to be added. Whoever waits for that is called back. */
  _cancelAdding(): boolean {
    const addition = this._addition;
    this._addition = null;
    addition?.callback?.();
    return addition !== null;
  }

  /** Puts the layer into the map's list; one that is added again stays there once. */
  _joinMap(map: QelMap): void {
    this._isAdded = true;
    if (!map.qelLayers.includes(this)) map.qelLayers.push(this);
  }

  /** Takes the layer out of its map's list; answers whether it was there. */
  _leaveMap(): boolean {
    this._isAdded = false;
    const index = this._map?.qelLayers.indexOf(this) ?? -1;
    if (index >= 0) this._map!.qelLayers.splice(index, 1);
    return index >= 0;
  }
}
