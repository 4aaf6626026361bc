import type { IConnection } from '../foundation/connection/types.ts';
import { IndexedCallbacks } from '../foundation/events/indexed-callbacks.ts';
import { ObservableCollection } from '../foundation/events/observable-collection.ts';
import type { Named } from '../foundation/names/known-names.ts';
import { getConnectionObject } from '../foundation/registries/connections.ts';
import { Resources, resourceKey } from '../foundation/registries/resources.ts';
import { _populateFromJson, clone } from '../foundation/util/copies.ts';
import type { MapViewBox } from '../foundation/util/map-element.ts';
import { getNodeXml } from '../foundation/util/xml.ts';
import type { HitCallback, HitQuestion } from '../map/selection/hits.ts';
import { Retry } from '../platform/line/retry.ts';
import { ValueMap } from '../records/field-table.ts';
import { DEFAULT_KEYFIELD } from '../records/key-fields.ts';
import type { Record } from '../records/record.ts';
import { layerNameOf, withSessionNames } from '../records/resource-names.ts';
import type { SFLResourceReference } from '../streaming/reference/sfl-resource-reference.ts';
import { type ConditionalStyle, conditionHolds } from '../styles/layers/style-conditions.ts';
import { SldBodyStyle, SldStyle } from '../styles/style.ts';
import type { StyleRules } from '../styles/style-rules.ts';
import * as symbolizers from '../styles/symbolizers/allocation.ts';
import {
  parseStyleOverrides,
  type StyleOverrides,
  serializeStyleOverrides,
} from '../styles/symbology-texts.ts';
import { VisibilityStates } from './layer-states.ts';
import type { LocateParameters, LocatePosition } from './locate-request.ts';
import { keyFieldsOf } from './metadata.ts';
import type { MXDataResourceReference } from './mxdata-resource-reference.ts';
import { type ProcessorClass, type ProcessorDescriptor, writeProcessors } from './processors.ts';
import { Resource } from './resource.ts';
import { readResourceElement, resourceElementStart, writeSettings } from './resource-element.ts';
import { meetsView, visibilityStateOf, type ZoomRange } from './visibility.ts';

/** The name of a setting that some class of references has. */
export type ReferenceSetting<Name extends string> = Name &
  Named<{ [Setting in keyof MXDataResourceReference | keyof SFLResourceReference | 'query']: unknown }, Name>;

type Members = { [name: string]: any };

export type ReferenceStyle = SldStyle | SldBodyStyle;

/** Outside this range the data resource may be drawn in place of the display resources. */
interface OuterZoomRange extends Partial<ZoomRange> {
  renderUnderMin?: boolean;
  renderOverMax?: boolean;
}

/** What "onPropertyChange" tells. `val` and `newValue` are the same. */
export interface PropertyChange {
  sender: any;
  property: string;
  val: any;
  oldValue?: any;
  newValue?: any;
  /** The style document was written on the data service; the style itself is as before. */
  isNotClientUpdate?: boolean;
}

/** What the references of a layer tell of themselves. */
export interface ReferenceEvents {
  onPropertyChange(change: PropertyChange): void;
}

/** A calculated tooltip field: its label, the fields that it reads (joined by ",") and its expression. */
export interface CalculatedTooltipField {
  label?: string | null;
  fields?: string | null;
  value: string;
}

/** Other references that follow changes of this one, and the dotted property names that they don't follow. */
interface SharedProperties {
  targetIds: string[];
  exclude: ValueMap;
}

/**
 * What a map layer makes of the data service's resources: which ones are drawn and which one is queried, on which
 * connections, and all settings of the layer. Callers read and change them through `attr`.
 *
 * The constructor reads its configuration through members that subclasses override, so fields have no initialisers:
 * `_setDefaults` gives them their first values.
 */
export class ResourceReference {
  declare id: string;
  /** The resource that is drawn. */
  declare resourceName: string;
  /** All resources that are drawn, in order. */
  declare resourceNames: string[];
  /** The resource that holds the records, when it is another one. */
  declare dataResourceName: string | null;
  declare styleResourceName: string | undefined;
  declare connectionId: string;
  declare dataConnectionId: string | null;
  declare connectionUrl: string | undefined;
  /** None while the connection isn't registered. */
  declare connectionObj: IConnection | null | undefined;
  declare keyFields: string[] | null;

  declare title: string | null;
  declare titlePrefix: string | undefined;
  declare abstract: string | null;
  declare attribution: string | null;
  declare system: string | null;
  declare removable: boolean;

  /** Whether the layer is wanted. */
  declare visibilityPreference: boolean;
  /** It shows what is selected, and is wanted only while something is: that is never saved. */
  declare isHighlight: boolean | undefined;
  declare visibilityTrueCondition: string | null;
  declare visibilityFalseCondition: string | null;
  declare zoomRange: ZoomRange;
  declare maxZoomRange: OuterZoomRange | undefined;
  declare bounds: MapViewBox | null;
  /** The geometry of the bounds, as it is saved. */
  declare _bounds: any;

  /** The style as it was last given; `_style` is the default style as an object. */
  declare style: string | ReferenceStyle | null;
  declare _style: ReferenceStyle | null;
  declare styleConditions: string[] | null;
  declare conditionStyles: ConditionalStyle[];
  declare styleOverrides: string | undefined;
  /** By upper-case name of the display resource. */
  declare _styleOverrides: ValueMap<StyleOverrides>;
  declare heatmap: boolean | string | undefined;
  declare legendImage: string | undefined;
  /** Caches of the current style: its rules, and its document. */
  declare _ldr: StyleRules | null;
  declare _sld: XMLDocument | null;
  declare _ldrRetrievedCallbacks: any[] | null | undefined;

  declare defaultFilter: string | undefined;
  declare filter: string | null;
  /** Its records are drawn as tiles, for which only the user's filter counts. */
  declare isTiled: boolean | undefined;
  declare viewInTime: string | undefined;
  declare cacheFilter: string | null;
  declare inclusionGeometrySource: string | undefined;
  declare exclusionGeometrySource: string | undefined;
  declare inclusionGeometries: string | null;
  declare exclusionGeometries: string | null;
  /** Only these records are shown: values of the field. */
  declare showField: string | null;
  declare showRecords: ObservableCollection;
  declare hideField: string | null;
  declare hideRecords: ObservableCollection;

  declare identifiablePreference: boolean;
  declare forceIdentify: boolean | undefined;
  declare hotspotPreference: boolean;
  declare hotspotId: string | null;
  declare tooltip: boolean;
  declare toggleTooltip: boolean | undefined;
  declare tooltipFields: string | undefined | null;
  declare tooltipCalcFields: ValueMap<CalculatedTooltipField> | undefined | null;
  declare defaultTooltipFields: string | undefined | null | false;
  declare defaultTooltipCalcFields: ValueMap<CalculatedTooltipField> | undefined | null;
  declare shareProps: SharedProperties | undefined;

  /** Descriptors as they were read, and the processors in use. */
  declare _recordProcessors: ProcessorDescriptor[] | undefined;
  declare recordProcessors: any[];
  declare displayFilters: any[];
  /** The configured classes, and the path of the script that was added last. */
  declare recordProcessorXML: ProcessorClass[] | undefined;
  declare displayFilterXML: ProcessorClass[] | undefined;
  declare recordProcessor: string | undefined;
  declare displayFilter: string | undefined;

  // What the data service counts or scores while it draws.
  declare displayInfo: boolean;
  declare statisticData: any;
  declare extendedStatsFile: string | null;
  declare statsField: string | null;
  declare statsGroupBy: string | null;
  declare statsClasses: string | null;
  declare criteria: string | null;
  declare scoring: string | null;
  declare criteriaPath: string | null;
  declare inspectorPath: string | null;
  declare mandatoryCriteria: string | null;
  declare mandatoryScoring: string | null;

  /** Links to other resources, by the key fields on both sides. */
  declare links: { [member in 'ToResource' | 'Pk' | 'Fk']?: string }[] | undefined;
  /** Draws nothing, and is there to be asked what lies under a finger. */
  declare disableRendering: boolean | undefined;
  /** Between 0 and 1. */
  declare opacity: number | undefined;
  declare sld_body: string | undefined;
  /** One record, and a day, that tiles are drawn for. */
  declare featureId: string | undefined;
  declare date: string | undefined;

  // Settings that are read and saved for others: streamed layers, the phone's tools and the field picker.
  declare sortBy: string | undefined;
  declare output: string | undefined;
  declare dynamicLinkedFields: string | undefined;
  declare dynamicFields: string | undefined;
  declare fields: string | undefined;
  declare utfGrid: string | undefined;
  declare isInteractive: string | undefined;
  declare timeSeries: string | undefined;
  declare minthreshold: string | undefined;
  declare maxthreshold: string | undefined;
  declare minQueryLevel: string | undefined;
  declare maxQueryLevel: string | undefined;
  declare minBucketSize: string | undefined;
  declare dynamicLink: string | undefined;
  declare defaultFields: string | undefined;
  declare fieldPickerFields: string | undefined;
  declare overrideFields: string | undefined;
  declare mobileCapture: boolean | undefined;
  declare mobileIdentify: boolean | undefined;
  declare nested: boolean | undefined;
  declare returnFullWkt: boolean | undefined;
  declare pointCollision: boolean | undefined;
  declare displayPoint: boolean | undefined;
  declare modifyFields: boolean | undefined;
  declare cacheCanvas: boolean | undefined;
  declare queryLevel: number | undefined;
  declare priority: number | undefined;

  declare _isDirty: boolean;
  /** The registry key that was made last. */
  declare _lastKey: { name: string; id: string; key: string } | undefined;
  /** The layer is to be identified as soon as its metadata is there. */
  declare _awaitsIdentify: boolean | undefined;
  declare _observers: IndexedCallbacks<ReferenceEvents>;
  declare _observerHandles: (number | null)[];
  /** The element of a reference whose connection isn't there. It is saved as it was. */
  declare _unreadElement: Element | undefined;

  /**
   * Made of a resource name and a connection id, or of a `Resource` element, which may override the id. Any field can be
   * given in the parameters. Without arguments the object stays empty.
   */
  constructor(
    nameOrXml?: string | Element | null,
    connectionId?: string | null,
    params?: { [name: string]: any } | null,
  ) {
    if (!nameOrXml || (typeof nameOrXml === 'string' && !connectionId)) return;
    this._setDefaults();
    this.connectionId = connectionId as string;
    this.connectionUrl = params?.connectionUrl;
    this.connectionObj = getConnectionObject(connectionId, this.connectionUrl);
    if (typeof nameOrXml === 'string') this.resourceName = withSessionNames(nameOrXml, this.connectionObj);
    if (this._canLoad()) this._load(nameOrXml, this.connectionId, this.connectionUrl, params);
    else if (typeof nameOrXml !== 'string') this._unreadElement = nameOrXml;
    this._applyParameters(params);
    if (!this.resourceNames?.length) this.resourceNames = [this.resourceName];
  }

  /** Subclasses add their own defaults after calling the base's. */
  _setDefaults(): void {
    this.dataResourceName = null;
    this.dataConnectionId = null;
    this.keyFields = null;
    this.title = null;
    this.abstract = null;
    this.attribution = null;
    this.system = null;
    this.removable = true;
    this.visibilityPreference = true;
    this.visibilityTrueCondition = null;
    this.visibilityFalseCondition = null;
    this.zoomRange = { min: 1, max: 21 };
    this.bounds = null;
    this.style = null;
    this._style = null;
    this.styleConditions = null;
    this.conditionStyles = [];
    this._styleOverrides = new ValueMap();
    this._ldr = null;
    this._sld = null;
    this.filter = null;
    this.cacheFilter = null;
    this.inclusionGeometries = null;
    this.exclusionGeometries = null;
    this.showField = null;
    this.showRecords = new ObservableCollection();
    this.hideField = null;
    this.hideRecords = new ObservableCollection();
    this.displayInfo = false;
    this.statisticData = null;
    this.extendedStatsFile = null;
    this.statsField = null;
    this.statsGroupBy = null;
    this.statsClasses = null;
    this.criteria = null;
    this.scoring = null;
    this.criteriaPath = null;
    this.inspectorPath = null;
    this.mandatoryCriteria = null;
    this.mandatoryScoring = null;
    this.identifiablePreference = true;
    this.hotspotPreference = false;
    this.hotspotId = null;
    this.tooltip = true;
    this.recordProcessors = [];
    this.displayFilters = [];
    this._isDirty = false;
    this._observers = new IndexedCallbacks();
    this._observerHandles = [
      this.addCallback('onPropertyChange', (change: PropertyChange) => {
        if (change.property === 'style') this._takeStyle(change);
      }),
    ];
  }

  /** Whether the configuration can be read: its names and scripts need the connection. */
  _canLoad(): boolean {
    return this.connectionObj != null;
  }

  /** Reads the configuration, and opens the resources that nobody has opened yet. Their metadata is loaded later. */
  _load(
    nameOrXml: string | Element,
    connectionId: string,
    connectionUrl?: string,
    params?: { [name: string]: any } | null,
  ): void {
    if (typeof nameOrXml === 'string') {
      this._openResource(this.resourceName, connectionId, connectionUrl, params);
      return;
    }
    readResourceElement(this, nameOrXml);
    if (this.dataResourceName) {
      const url = this.dataConnectionId ? undefined : connectionUrl;
      this._openResource(this.dataResourceName, this.getDataConnectionId(), url, params);
    }
    if (this.resourceName) this._openResource(this.resourceName, this.connectionId, connectionUrl, params);
  }

  /** Fields that were given to the constructor win over what was read. */
  _applyParameters(params?: { [name: string]: any } | null): void {
    if (!params) return;
    _populateFromJson(this, params);
    if (params.style !== undefined) this.attr('style', params.style);
    if (params._styleOverrides) this._styleOverrides = clone(params._styleOverrides);
    if (params.dataResourceName) {
      this.dataResourceName = withSessionNames(params.dataResourceName, this.connectionObj);
    }
    if (params.resourceNames) this.resourceNames = params.resourceNames.slice();
  }

  _openResource(
    resourceName: string,
    connectionId: string,
    connectionUrl?: string | null,
    params?: { [name: string]: any } | null,
  ): void {
    const registered = this.getResource(resourceName, connectionId);
    if (registered) this._takeKeyFields(registered);
    else this._setResource(resourceName, connectionId, connectionUrl, params);
  }

  _setResource(
    resourceName: string,
    connectionId: string,
    connectionUrl?: string | null,
    params?: { [name: string]: any } | null,
  ): void {
    this._takeKeyFields(new Resource(resourceName, connectionId, connectionUrl, params));
  }

  /** Takes over the key fields of the data resource, as soon as its metadata tells them. */
  _takeKeyFields(resource: Resource): void {
    if (resource.getResourceName()?.toUpperCase() !== this.getDataResourceName().toUpperCase()) return;
    if (resource.keyFields) {
      this.keyFields = resource.keyFields.slice();
      return;
    }
    const id = resource.addCallback('metadataLoaded', (metadata) => {
      if (!metadata) return;
      this.keyFields = keyFieldsOf(metadata) ?? [DEFAULT_KEYFIELD];
      resource.removeCallback('metadataLoaded', id);
    });
  }

  // Names and connections.

  /**
   * The names of what the data service draws, joined by ",": the display resources, unless a filter, a point in time, a
   * style condition or the zoom level calls for the data itself.
   */
  getDisplayResourceName(zoomLevel?: number | null): string {
    return this._drawsDataResource(zoomLevel) ? this.getDataResourceName() : this.resourceNames.join(',');
  }

  _drawsDataResource(zoomLevel?: number | null): boolean {
    if (this.filter || this.viewInTime) return true;
    const conditions = this.styleConditions;
    if (conditions?.includes('STYLE_DATA_RESOURCE') && this.getCurrentStyle(conditions, true)) return true;
    const range = this.maxZoomRange;
    if (!range || zoomLevel == null) return false;
    if (range.min !== undefined && zoomLevel < range.min) return range.renderUnderMin === true;
    return range.max !== undefined && zoomLevel > range.max && range.renderOverMax === true;
  }

  getResourceName(): string {
    return this.resourceName;
  }

  getDataResourceName(): string {
    return this.dataResourceName || this.resourceName;
  }

  getStyleResourceName(): string {
    return this.styleResourceName || this.getDataResourceName();
  }

  getConnectionId(): string {
    return this.connectionId;
  }

  getDataConnectionId(): string {
    return this.dataConnectionId || this.connectionId;
  }

  /** The registered resource of that name; without a name, the one that holds the records. */
  getResource(resourceName?: string | null, connectionId?: string | null): Resource | null {
    const name = resourceName || this.dataResourceName || this.resourceName;
    const id = connectionId || this._connectionIdOf(name);
    return name && id ? (Resources[this._registryKeyOf(name, id)] ?? null) : null;
  }

  /** Hot: every redraw asks for the same resource of every reference. */
  _registryKeyOf(name: string, id: string): string {
    let last = this._lastKey;
    if (last?.name !== name || last.id !== id) {
      last = { name, id, key: resourceKey(name, id) };
      this._lastKey = last;
    }
    return last.key;
  }

  _connectionIdOf(resourceName: string): string {
    const { dataResourceName, dataConnectionId } = this;
    if (!dataConnectionId || !dataResourceName) return this.connectionId;
    const isData =
      resourceName === dataResourceName || resourceName?.toUpperCase() === dataResourceName.toUpperCase();
    return isData ? dataConnectionId : this.connectionId;
  }

  getBaseResourceName(resourceName?: string | null, connectionId?: string | null): string {
    return this.getResource(resourceName, connectionId)?.getBaseResourceName() ?? this.getDataResourceName();
  }

  // Visibility.

  /** Whether the reference is drawn now. */
  isVisible(map?: any): boolean {
    return this.getVisibilityState(map, true) === VisibilityStates.VISIBLE;
  }

  isDisplayed(map?: any): boolean {
    return this.isVisible(map);
  }

  /** Bits of `VisibilityStates`; with the flag no more than the first reason for not being drawn. */
  getVisibilityState(map?: any, isVisible?: boolean): number {
    return visibilityStateOf(this, map, isVisible);
  }

  isInBounds(map?: any): boolean {
    return meetsView(this.bounds, map);
  }

  // Settings and their observers.

  /**
   * Reads a setting, or sets it (null is a value too) and tells the observers of "onPropertyChange" before it returns.
   * "query" is the default filter and the user's filter together, and can only be read.
   */
  attr<Name extends string>(property: ReferenceSetting<Name>, value?: any): any;
  attr(property: string, value?: any): any {
    if (property in Object.prototype) return undefined;
    if (value === undefined) return this._read(property);
    if (property === 'query') throw new Error('"query" is a calculated property and cannot be set directly!');
    if (property !== 'system') this._isDirty = true;
    const oldValue = (this as Members)[property];
    let newValue = value;
    if (property === 'styleOverrides') newValue = this._mergeStyleOverrides(value);
    else if (property === 'bounds') this._bounds = value;
    else if (property === 'identifiablePreference' && this._waitsForMetadata(value)) return undefined;
    (this as Members)[property] = newValue;
    this._observers.notify('onPropertyChange', {
      sender: this,
      property,
      val: newValue,
      oldValue,
      newValue,
    } satisfies PropertyChange);
    return undefined;
  }

  _read(property: string): any {
    switch (property) {
      case 'style':
        return this._style;
      case 'query':
        if (!this.defaultFilter || !this.filter) return this.defaultFilter || this.filter;
        return `(${this.defaultFilter}) AND (${this.filter})`;
      case 'title':
        return `${this.titlePrefix ?? ''}${this.title ?? ''}`;
      default:
        return (this as Members)[property];
    }
  }

  /** Whether a layer can be identified is known with its metadata; until then, the wish for it has to wait. */
  _waitsForMetadata(wish: unknown): boolean {
    const resource = this.getResource();
    this._awaitsIdentify = Boolean(wish) && resource !== null && !resource.isReady();
    if (!this._awaitsIdentify) return false;
    const ask = () =>
      resource!.loadResourceMetadata((metadata) => {
        if (!this._awaitsIdentify) return;
        if (!metadata && !resource!.isUnknown) retry.failed();
        else if (resource!.isIdentifiable()) this.attr('identifiablePreference', wish);
      });
    const retry = new Retry(ask);
    ask();
    return true;
  }

  /** One entry per display resource, in which the resource's own overrides win over the given ones. */
  _mergeStyleOverrides(given: any): any {
    const own = this.resourceNames.map((name) => this._styleOverrides[name.toUpperCase()]);
    if (!given && !own.some(Boolean)) return given;
    return own
      .map((overrides) => {
        if (!overrides) return given ?? '';
        const [first] = given ? Object.entries(parseStyleOverrides(String(given))) : [];
        if (!first) return serializeStyleOverrides(overrides);
        const [id, properties] = first;
        return serializeStyleOverrides({ [id]: Object.assign({}, properties, ...Object.values(overrides)) });
      })
      .join(',');
  }

  /** Gives the callback's index, by which it is removed; null for what is no event name or no function. */
  addCallback<Name extends keyof ReferenceEvents>(
    eventName: Name,
    callback: ReferenceEvents[Name],
  ): number | null {
    return this._observers.addCallback(eventName, callback);
  }

  /** Without an index, removes all callbacks of the event. */
  removeCallback(eventName: keyof ReferenceEvents, id?: number | string | null): void {
    this._observers.removeCallback(eventName, id);
  }

  /** Ends the reference's own watch over its settings. */
  disposeSelfObservers(): void {
    for (const handle of this._observerHandles) {
      if (handle !== null) this._observers.removeCallback('onPropertyChange', handle);
    }
    this._observerHandles = [];
  }

  // Styles.

  /** Keeps a new style as the one for the conditions in force, or without conditions as the default style. */
  _takeStyle({ val, isNotClientUpdate }: PropertyChange): void {
    this._ldr = null;
    this.heatmap = false;
    if (isNotClientUpdate) return;
    this._sld = null;
    const style = toStyle(val);
    const conditions = this.styleConditions;
    if (!conditions?.length) {
      this._style = style;
      return;
    }
    const inForce = this.getConditionalStyle(conditions);
    if (style && inForce) inForce.style = style;
    else if (style) this.conditionStyles.push({ condition: conditions.join(' '), style });
    else if (inForce) this.conditionStyles.splice(this.conditionStyles.indexOf(inForce), 1);
  }

  /** The first conditional style whose condition holds. */
  getConditionalStyle(trueConditions?: string[] | null): ConditionalStyle | null {
    if (!trueConditions?.length || this.conditionStyles.length === 0) return null;
    return (
      this.conditionStyles.find(({ condition }) => condition && conditionHolds(condition, trueConditions)) ??
      null
    );
  }

  /** The style for the conditions, else the default style or, with `allowNull`, none. */
  getCurrentStyle(trueConditions?: string[] | null, allowNull?: boolean): ReferenceStyle | null {
    if (!trueConditions?.length) return this._defaultStyle();
    const conditional = this.getConditionalStyle(trueConditions);
    if (conditional) return conditional.style;
    return allowNull ? null : this._defaultStyle();
  }

  _defaultStyle(): ReferenceStyle | null {
    const style = this.attr('style');
    if (style || !this.connectionObj) return style ?? null;
    const { account, login } = this.connectionObj;
    return new SldStyle(`${account}.${login}/Styles/${layerNameOf(this.resourceName)}/Default.sld.xml`);
  }

  getLdr(callback?: (rules?: StyleRules) => void): StyleRules | null {
    return symbolizers.getLdr(this, callback);
  }

  /** Calls back with the symbolizer that draws the record; at once when the style rules are there. */
  allocateSymbolizer(record: any, override?: any, callback?: (symbolizer?: any) => void): void {
    symbolizers.allocateSymbolizer(this, record, override, callback);
  }

  addRecord(record: Record, drawnWith?: any[] | null, saveState?: boolean): void {
    symbolizers.addRecord(this, record, drawnWith, saveState);
  }

  /** Changes a record that the service knows; `former` is the record as it was. */
  updateRecord(record: Record, former: Record, drawnWith?: any[] | null): void {
    symbolizers.updateRecord(this, record, former, drawnWith);
  }

  setSld(xml: string, onSuccess?: (answer: any) => void, onError?: (failure: any) => void): void {
    symbolizers.setSld(this, xml, onSuccess, onError);
  }

  getSld(
    onSuccess?: (document: XMLDocument) => void,
    onError?: (failure: any) => void,
    conditions?: string[] | null,
  ): void {
    symbolizers.getSld(this, onSuccess, onError, conditions);
  }

  getLegendModel(): any {
    return symbolizers.getLegendModel(this);
  }

  // What lies at a place.

  isIdentifiable(): boolean {
    if (!this.identifiablePreference && !this.forceIdentify) return false;
    return this.getResource(this.getDataResourceName(), this.connectionId)?.isIdentifiable() ?? false;
  }

  /** The filter under which the records are drawn. What isn't drawn isn't found either. */
  _drawnFilter(): string | null | undefined {
    return this.attr(this.isTiled ? 'filter' : 'query');
  }

  // References that know their records answer `search`, as `HitSource` describes it.

  search?<Question extends HitQuestion>(question: Question, callback: HitCallback<Question>): void;
  isLoadedAt?(question: HitQuestion): boolean;

  /** Asks for the records at a place, under the reference's time and filters. */
  locate(
    position: LocatePosition,
    map: any,
    fields: string[] | null | undefined,
    callback?: (answer: any) => void,
    params?: LocateParameters | null,
  ): void {
    this.locateOnService(position, map, fields, callback, params);
  }

  /** The same from the data service, also where `locate` is answered on the device. */
  locateOnService(
    position: LocatePosition,
    map: any,
    fields: string[] | null | undefined,
    callback?: (answer: any) => void,
    params?: LocateParameters | null,
  ): void {
    this.getResource()?.locate(position, map, fields, callback, {
      time: this.viewInTime,
      filter: this._drawnFilter(),
      cacheFilter: this.cacheFilter,
      inclusionGeoSource: this.inclusionGeometrySource,
      exclusionGeoSource: this.exclusionGeometrySource,
      ...params,
    });
  }

  /** Whether the user may switch the layer's tooltips. */
  isStateEditable(systemRegex?: string | RegExp | null): boolean {
    if (typeof this.toggleTooltip === 'boolean') return this.toggleTooltip;
    if (!this.system || !this.getResource()?.getCustomProperty('Hot')) return false;
    return !systemRegex || this.system.search(systemRegex) >= 0;
  }

  // The `Resource` element of the map composition.

  _getRootNode(): string {
    return resourceElementStart(this);
  }

  /** The reference's element. With a map, it names only those sharing references that the map holds. */
  toXml(map?: any): string {
    if (this._unreadElement) return getNodeXml(this._unreadElement);
    return `${this._getRootNode()}${writeSettings(this, map)}${this._getStateXml()}</Resource>`;
  }

  /** What a subclass writes after the settings. */
  _getStateXml(): string {
    return '';
  }

  /** The descriptors of the processors in use; those that were read, while none has been put to use. */
  _getProcessorsXml(): string {
    const inUse = (this.recordProcessors ?? []).filter((processor) => processor?.params);
    return writeProcessors(inUse.length > 0 ? inUse : (this._recordProcessors ?? []));
  }
}

/** A style given as text is the path of a document, or the document itself. */
function toStyle(value: string | ReferenceStyle | null | undefined): ReferenceStyle | null {
  if (typeof value !== 'string') return value ?? null;
  if (!value) return null;
  return /^\s*</.test(value) ? new SldBodyStyle(value) : new SldStyle(value);
}
