import type { IConnection, ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { type ObjectRegistry, registryOf } from '../../foundation/registries/application-objects.ts';
import { tellCompositionSlip } from '../../foundation/registries/composition-slip.ts';
import { getConnectionObject } from '../../foundation/registries/connections.ts';
import { error, warn } from '../../foundation/util/log.ts';
import { getZoomLevel } from '../../foundation/util/map-element.ts';
import { latLongToPix, quadkeyOf, TILE_SIZE } from '../../geometry/earth/quadkeys.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import type { QelMap } from '../../map/object/types.ts';
import { type HitCallback, type HitQuestion, locationOf } from '../../map/selection/hits.ts';
import { loadDisplayScripts, loadUserScripts2 } from '../../offline/pipeline/record-scripts.ts';
import type { RecordProcessor } from '../../offline/pipeline/types.ts';
import { buildJsonResponse, evaluateCalculatedFields } from '../../records/answers/answer-rows.ts';
import { DEFAULT_KEYFIELD } from '../../records/key-fields.ts';
import type { Record } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import type { LocatePosition } from '../../resources/locate-request.ts';
import { type OwnGround, readGround } from '../../resources/own-ground.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import { addProcessorClass, type ProcessorDescriptor } from '../../resources/processors.ts';
import type { Resource } from '../../resources/resource.ts';
import type { ReferenceSetting, ResourceReference } from '../../resources/resource-reference.ts';
import type { Bucket, BucketRow } from '../bucket-row.ts';
import { StreamingDataManager } from '../data-manager.ts';
import type { HitPosition } from '../hits/find-records.ts';
import { groundPictures } from '../renderer/canvas-renderer.ts';
import { type BucketCallback, CATCH_ALL, type ViewBox } from '../types.ts';
import { ManagedReference } from './managed-reference.ts';
import { copyOf, recordsInView, recordsTouching } from './records-in-view.ts';
import { viewRequestOf } from './view-request.ts';

/** A style path may end in the name of the field that its labels show, and then these letters. */
const LABEL_FILE_SUFFIX = 14;

/** The kinds of steps that a layer may be configured with. Some of them only mean something to the data service. */
const PROCESSOR_TYPES = [
  ...['UserScript', 'DisplayFilter', 'AttributeLinker', 'CalculatedFieldProcessor', 'SpatialFilter'],
  'SLDProcessor',
];

/** Settings that change which records there are, and the member that holds them. */
const GEOMETRY_SOURCES: { [property: string]: 'inclusionGeoSource' | 'exclusionGeoSource' } = {
  inclusionGeometrySource: 'inclusionGeoSource',
  inclusionGeoSource: 'inclusionGeoSource',
  exclusionGeometrySource: 'exclusionGeoSource',
  exclusionGeoSource: 'exclusionGeoSource',
};

function hasMembers(table: object): boolean {
  for (const _name in table) return true;
  return false;
}

/** How a streamed layer uses its resource: the records come to the device, and are drawn and searched there. */
export class SFLResourceReference extends ManagedReference {
  declare layerType: string;
  declare layerName: string | null;
  /** The field that label records show. */
  declare labelField: string | null;
  /** Only records that the app adds are shown, and nothing is asked of the service. */
  declare disableServerCalls: boolean | string;
  /** The layer draws without knowing anything of the resource. */
  declare clientOnly: boolean;
  /** A refused view is announced before all requests have returned. */
  declare disturbQueries: boolean;
  declare disableResourceListener: boolean | undefined;
  declare recordsInView: (number | string)[];
  declare FOLDER_LOCATION: string | null;
  declare inclusionGeoSource: string;
  declare exclusionGeoSource: string;
  declare grandularity: unknown;
  declare sliderPosition: unknown;
  declare ordinalStart: unknown;
  declare ordinalEnd: unknown;
  declare sliderRange: unknown;
  /** A record cache of the device, while the resource is read from there. */
  declare localCache: any;
  /** Told with the reference when its buckets were dropped. */
  declare clearCacheEvent: QelEvent<SFLResourceReference>;
  /** The bucket of the record that `locate` found. */
  declare cftidField: string | undefined;
  declare minScore: number | undefined;
  declare _inclusion: OwnGround | undefined;
  declare _exclusion: OwnGround | undefined;

  override _setDefaults(): void {
    super._setDefaults();
    this.layerType = 'SFL';
    this.layerName = null;
    this.sDataManager = new StreamingDataManager('');
    this.filter = '';
    this.statisticData = { count: 0 };
    this.pointCollision = false;
    this._recordProcessors = [];
    this.links = [];
    this.FOLDER_LOCATION = null;
    this.labelField = null;
    this.displayPoint = false;
    this.disableRendering = false;
    this.nested = false;
    this.returnFullWkt = false;
    this.modifyFields = false;
    this.inclusionGeoSource = '';
    this.exclusionGeoSource = '';
    this.cacheCanvas = true;
    this.disturbQueries = false;
    this.disableServerCalls = false;
    this.clientOnly = false;
    this.recordsInView = [];
    this.localCache = null;
    this.clearCacheEvent = new QelEvent();
  }

  /** Its element says all it needs, also while the connection isn't there yet. */
  override _canLoad(): boolean {
    return true;
  }

  override _load(...args: Parameters<ResourceReference['_load']>): void {
    super._load(...args);
    this.sDataManager.setConnectionId(this.connectionId);
    if (this.connectionObj) this.sDataManager.setConnectionObj(this.connectionObj);
  }

  override _applyParameters(params?: { [name: string]: any } | null): void {
    super._applyParameters(params);
    // Data on the device comes as it is, and not in the binary form.
    if (/^local$/i.test(this.connectionId ?? '')) this.output = 'json';
  }

  // Settings.

  override attr<Name extends string>(property: ReferenceSetting<Name>, value?: any): any;
  override attr(property: string, value?: any): any {
    if (value === undefined) return super.attr(property as never);
    // What the app has added stays: there is nobody who would bring it again.
    if (property === 'fields' && this._lacksField(value) && !this.disableServerCalls) this.clearCache();
    super.attr(property as never, value);
    const source = GEOMETRY_SOURCES[property];
    if (source) this[source] = value;
    if (source || property === 'filter' || property === 'zoomRange') this.sDataManager.isDirty = true;
    if (property === 'style' && typeof value === 'string') {
      this.labelField = value.split('/').at(-1)!.slice(0, -LABEL_FILE_SUFFIX);
    }
    if (property === 'visibilityPreference' && value === false) {
      this.sDataManager.resetRequests();
      this.sDataManager.closeWebWorker();
    }
    return undefined;
  }

  _lacksField(wanted: unknown): boolean {
    if (typeof this.fields !== 'string') return false;
    const known = new Set(this.fields.split(','));
    return String(wanted)
      .split(',')
      .some((name) => !known.has(name));
  }

  setLayerName(name: string): void {
    this.layerName = name;
  }

  setLabelField(field: string | null): void {
    this.labelField = field;
  }

  getLabelField(): string | null {
    return this.labelField;
  }

  // The resource.

  override getResource(resourceName?: string | null, connectionId?: string | null): Resource | null {
    return (
      super.getResource(resourceName, connectionId) ?? super.getResource(resourceName, this.connectionId)
    );
  }

  override getDisplayResourceName(): string {
    return this.resourceName;
  }

  getKeyFields(): string[] {
    return this.getResource()?.keyFields ?? [DEFAULT_KEYFIELD];
  }

  getKeyField(): string {
    return this.getKeyFields()[0];
  }

  override isDisplayed(map?: any): boolean {
    return this.isVisible(map) && !this.disableRendering;
  }

  /** Reads the resource's records through another connection: "LOCAL" for those on the device. */
  setConnectionId(connectionId: string, callback?: () => void): void {
    if (!connectionId) {
      error('Must provide a connectionId.');
      return;
    }
    const name = this.getDataResourceName();
    if (!super.getResource(name, connectionId)) this._setResource(name, connectionId);
    const resource = this.getResource();
    const switchOver = () => {
      if (connectionId !== this.connectionId) {
        if (connectionId === 'LOCAL') this._takeLocalConnection(connectionId);
        else this.localCache = null;
      }
      callback?.();
    };
    if (resource) resource.loadResourceMetadata(switchOver);
    else switchOver();
  }

  _takeLocalConnection(connectionId: string): void {
    this.connectionId = connectionId;
    this.connectionObj = getConnectionObject(connectionId) as IConnection | null;
    this._readDevice();
  }

  /** The records come from the device. Styles and pictures are still asked for where the layer is at home. */
  _readDevice(): void {
    const connection = getConnectionObject('LOCAL');
    this.output = 'json';
    this.sDataManager.setConnectionId('LOCAL');
    if (connection) this.sDataManager.setConnectionObj(connection);
  }

  /**
   * Reads the records from the device as soon as it holds them. Other hosts have records of their own, and only the data
   * service looks up geometries elsewhere.
   */
  followResource(): void {
    const isOnDevice = this.getResource(this.resourceName)?.getConnectionId() === 'LOCAL';
    const isBound = this.connectionUrl || this.inclusionGeoSource || this.exclusionGeoSource;
    if (!isOnDevice || isBound || this.sDataManager.readsDevice) return;
    this._readDevice();
    this.sDataManager.isDirty = true;
  }

  startSync(_callback?: () => void): void {
    warn('startSync method deprecated. Use Local SFL through sync engine.');
  }

  // What the data manager knows.

  clearCache(onlyIfDirty?: boolean): void {
    const manager = this.sDataManager;
    if (onlyIfDirty && !manager.isDirty) return;
    manager.clearCache();
    manager.isDirty = false;
    this.clearCacheEvent._notify(this);
  }

  /** Adds a record that the app brings along; false when the layer shows only others. */
  addRecordCA(row: BucketRow, record?: Record | null): boolean {
    const shown = this.showRecords.toArray();
    const key = row[this.getKeyField()];
    if (this.disableServerCalls && shown.length > 0 && !shown.some((value) => value === key)) return false;
    this.sDataManager.addRecordCA(row, record);
    return true;
  }

  // The buckets of a view.

  getDataDensity(
    cftIds: string[],
    bbox: ViewBox,
    center: PlanePoint,
    zoomLevel: number,
    renderRecords: BucketCallback,
    map: QelMap | null,
    applicationObjects: ObjectRegistry | null,
  ): void {
    const { min, max } = { min: 1, max: this.zoomRange.max };
    const params = viewRequestOf(this);
    this.sDataManager.getDataDensity(
      cftIds,
      bbox,
      center,
      zoomLevel,
      min,
      max,
      renderRecords,
      params,
      map,
      applicationObjects,
    );
  }

  /** The geometries of which a record must meet one to be shown; null when there are none. */
  _inclusionGeometries(): Geometry[] | null {
    this._inclusion = readGround(this.inclusionGeometries, this._inclusion);
    return this._inclusion.geometries;
  }

  /** The geometries of which a record must meet none. */
  _exclusionGeometries(): Geometry[] | null {
    this._exclusion = readGround(this.exclusionGeometries, this._exclusion);
    return this._exclusion.geometries;
  }

  // Processors and filters.

  /**
   * Loads the scripts that the records of a view are run through. Calls back in any case: with the failure where one may come
   * later.
   */
  gatherUserScripts(callback: (failure?: unknown) => void): void {
    const [first] = this.recordProcessors;
    let list: ProcessorDescriptor[] = Array.isArray(first) ? first : this.recordProcessors;
    if (list.length === 0 && this._recordProcessors?.length) {
      list = this._recordProcessors;
      this.recordProcessors = list;
    }
    // A step that is made already has no parameters any more.
    for (const { type, params } of list) {
      if (!type || !params || PROCESSOR_TYPES.includes(type)) continue;
      const result = `The layer "${this.resourceName}" is drawn without it.`;
      tellCompositionSlip(`There is no record processor "${type}".`, result);
    }
    const userScripts = list.flatMap(({ type, uniqueID, params }) =>
      type === 'UserScript'
        ? [{ uniqueID: String(uniqueID), src: String(params.src), userParams: params }]
        : [],
    );
    const loadUserScripts = (failure?: unknown) => {
      if (userScripts.length) loadUserScripts2(userScripts, (_scripts, last) => callback(failure ?? last));
      else callback(failure);
    };
    const filters = list.filter(({ type }) => type === 'DisplayFilter');
    if (!filters.length) {
      loadUserScripts();
      return;
    }
    for (const { params } of filters) this.minScore = params.params?.minScore ?? this.minScore;
    loadDisplayScripts(
      filters.map(({ params }) => String(params.src)),
      filters.map(({ uniqueID, params }) => ({ uniqueID: String(uniqueID), params })),
      filters.map(({ params }) => String(params.Class)),
      loadUserScripts,
      this,
    );
  }

  addRecordProcessor(className: string, filePath: string): void {
    addProcessorClass(this, 'recordProcessors', className, filePath);
  }

  addDisplayFilter(className: string, filePath: string): void {
    addProcessorClass(this, 'displayFilters', className, filePath);
  }

  // What lies at a place.

  findRecords(
    bucket: Bucket | null | undefined,
    position: HitPosition,
    zoomLevel: number,
    map: unknown,
  ): BucketRow[] {
    return this.sDataManager.findRecords(bucket, position, zoomLevel, map, this);
  }

  /** The rows at a position in degrees, in the order in which they are drawn. */
  _rowsAt({ lat, lon, beside }: HitPosition, map: unknown): BucketRow[] {
    const places = this.pointCollision ? registryOf(map as QelMap)?.getObjectByName('displayCache') : null;
    if (places) {
      // Symbols stand where there was room for them.
      const xy = latLngToPixel(map as QelMap, new Point(Number(lon), Number(lat)), PixelReference.Control);
      const hits = places._searchMousePosition({ xy });
      return hits.flatMap(({ record, resourceReference }) => (resourceReference === this ? [record] : []));
    }
    const zoom = getZoomLevel(map);
    const place = { lat: Number(lat), lon: Number(lon), beside };
    const found: BucketRow[] = [];
    const look = (bucket: Bucket) => {
      for (const row of this.findRecords(bucket, place, zoom, map)) found.push(row);
    };
    this.sDataManager.eachBucketAt(place.lon, place.lat, look);
    const ownRecords = this.sDataManager.getCatchAll();
    if (ownRecords.Response.Results.Data) look(ownRecords);
    const isBelow = (row: BucketRow) => groundPictures.has(row);
    return found.some(isBelow) ? [...found.filter(isBelow), ...found.filter((row) => !isBelow(row))] : found;
  }

  /** The row, and the fields that tooltips and cards calculate of it. */
  _withCalculatedFields<Row extends ServerRow>(row: Row): Row {
    const calculated = this.tooltipCalcFields ?? this.defaultTooltipCalcFields;
    return (calculated ? evaluateCalculatedFields(row, calculated as any, this.getKeyFields()) : row) as Row;
  }

  /** What the records at a place say, the uppermost first. */
  override search<Question extends HitQuestion>(question: Question, callback: HitCallback<Question>): void {
    const { map, reach } = question;
    const location = this.heatmap || !this.isVisible(map) ? null : locationOf(question);
    if (!location) {
      callback(question, []);
      return;
    }
    const beside = reach ? { reach, distances: new Map<BucketRow, number>() } : undefined;
    const found = this._rowsAt({ lat: location.latitude, lon: location.longitude, beside }, map);
    if (found.length === 0) {
      callback(question, []);
      return;
    }
    // Where no processor or edit has made records of rows, none is looked up.
    const keyField = hasMembers(this.getRecordTable()) ? this.getKeyField() : null;
    const hits = found.reverse().map((row) => {
      const processed = keyField && this.getRecordFromRecordTable(row[keyField]);
      const record: ServerRow = processed
        ? { ...processed.toJSON().record, _qel_visible: row._qel_visible }
        : row;
      const distance = beside?.distances.get(row);
      return { record: this._withCalculatedFields(record), resourceReference: this, sfi: this, distance };
    });
    callback(question, hits);
  }

  override isLoadedAt(question: HitQuestion): boolean {
    const location = locationOf(question);
    return (
      location !== null && this.sDataManager.isLoadedAt(new Point(location.longitude, location.latitude))
    );
  }

  /** Rows at a pixel of the map: those of the device, or else those of the smallest bucket there. */
  getRecordsByPosition(position: PlanePoint, map: QelMap): BucketRow[] {
    const { x, y } = pixelToLatLng(map, position);
    const level = this.zoomRange.max;
    const pixel = latLongToPix(x, y, level);
    const id = quadkeyOf(Math.trunc(pixel.x / TILE_SIZE), Math.trunc(pixel.y / TILE_SIZE), level);
    const place = { lat: y, lon: x };
    const own = this.findRecords(this.getBucketById(CATCH_ALL), place, map.getZoom(), map);
    return own.length ? own : this.findRecords(this.getBucketById(id), place, map.getZoom(), map);
  }

  getRecordByPosition(position: PlanePoint, map: QelMap): BucketRow | undefined {
    return this.getRecordsByPosition(position, map)[0];
  }

  /** Answers like the service, with the records that are drawn at a place. */
  override locate(
    position: LocatePosition,
    map: any,
    _fields: string[] | null | undefined,
    callback?: (answer: any, reference?: SFLResourceReference) => void,
  ): void {
    const found = this.heatmap ? [] : this._rowsAt(position, map);
    if (found.length) this.attr('cftidField', found[0]._CFTID || CATCH_ALL);
    const rows = found.map((row) => copyOf(this._withCalculatedFields(row)));
    const answer = buildJsonResponse(this.getDataResourceName(), rows.length ? (rows as any) : null);
    callback?.(answer, this);
  }

  // Counting and collecting.

  resetStatisticData(): void {
    this.statisticData.count = 0;
  }

  /** How many records lie in the map's view. */
  getStatisticData(map: QelMap): number {
    this.resetStatisticData();
    for (const answer of recordsInView(this, map, [])) {
      this.statisticData.count += Number.parseInt(String(answer.Response.Results?.totalRecords), 10) || 0;
    }
    return this.statisticData.count;
  }

  /** The records in the map's view that no display filter hides. */
  getRenderedRecords(map: QelMap): ServerJSON[] {
    const passed: RecordProcessor = {
      process: (record, next) =>
        next(record && (record as Record).val?.('_qel_passedDisplayFilter') ? record : null),
      signal: (_total, done) => done(),
      getRequiredFields: (callback) => callback([]),
    };
    return recordsInView(this, map, [passed], true).filter(
      (answer) => Number(answer.Response.Results?.totalRecords) > 0,
    );
  }

  getRecordSetByBoundingBox({ xMin, yMin, xMax, yMax }: ViewBox): RecordSet {
    const corners = [
      [xMin, yMax],
      [xMax, yMax],
      [xMax, yMin],
      [xMin, yMin],
      [xMin, yMax],
    ];
    return this.getRecordSetByGeometry(new Polygon(corners.map(([x, y]) => new Point(x, y))));
  }

  /** Copies of the records on the device that touch a geometry. */
  getRecordSetByGeometry(geometry: Geometry): RecordSet {
    return recordsTouching(this, geometry);
  }
}
