import type { IConnection, ServerJSON } from '../foundation/connection/types.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { steadyTime } from '../foundation/util/steady-time.ts';
import type { Geometry, PlanePoint } from '../geometry/types.ts';
import { getBounds } from '../map/facade/view.ts';
import type { Record } from '../records/record.ts';
import type { RecordSet } from '../records/record-set.ts';
import { BucketCache, type Thresholds } from './bucket-cache.ts';
import { BucketLoader, type News } from './bucket-loader.ts';
import { type KnownEdits, runInspectors } from './bucket-records.ts';
import { numberOf } from './bucket-requests.ts';
import { type Bucket, type BucketRow, rowsOf } from './bucket-row.ts';
import { BucketSource } from './bucket-source.ts';
import { DrawnBuckets } from './hits/drawn-buckets.ts';
import { findRecords, type HitOwner, type HitPosition } from './hits/find-records.ts';
import { addSpatialFilters } from './inspectors.ts';
import type { AnyBox, QuadTree } from './quad-tree.ts';
import { MAX_BUCKET_RENDER, ShownView, type View } from './shown-view.ts';
import {
  type BucketCallback,
  type BucketsByStatus,
  CATCH_ALL,
  type ViewBox,
  type ViewRequest,
} from './types.ts';
import { needsOf } from './view-needs.ts';

const DEFAULT_QUERY_LEVEL = 11;
const DEFAULT_DATA_BOUNDS_MIN_ZOOM = 8;
const DEFAULT_MIN_BUCKET_SIZE = 100;
const DEFAULT_CFTID_PER_REQUEST = 450;

const ERROR_MESSAGE_ZOOMRANGE = 'Zoom in to view results.';
const ERROR_MESSAGE_CFTID_LENGTH = 'Zoom in or refine search.';

/**
 * Fetches the records of one streamed resource bucket by bucket, keeps them, and hands them to the layers that draw
 * them. Buckets that are cached come within the call; the rest comes as the service answers.
 */
export class StreamingDataManager {
  /** Taken over by every new manager. */
  static defaultParams: Thresholds = { minthreshold: 100, maxthreshold: 500 };

  isDirty = false;
  /** The layers' callbacks by layer id. */
  layersToRender: { [layerId: string]: BucketCallback } = Object.create(null);
  _map: any = null;
  _appObjs: ObjectRegistry | null = null;

  private readonly source: BucketSource;
  private readonly loader: BucketLoader;
  private readonly shown = new ShownView();
  private thresholds = { ...StreamingDataManager.defaultParams };
  private cache = new BucketCache();
  private drawn = new DrawnBuckets();
  private recordsFound: BucketRow[] = [];
  private activeRecord: unknown = null;

  constructor(connectionId: string) {
    this.source = new BucketSource(connectionId);
    const tell = (view: View, news: News) => this.tell(view, news);
    this.loader = new BucketLoader(this.source, this.cache, this.shown, tell);
  }

  /** What the device knows of records that the service may still have in an older form. */
  set edits(edits: KnownEdits) {
    this.loader.edits = edits;
  }

  getNumOfRequestsSent(): number {
    return this.shown.requestsSent;
  }

  getNumOfRequestsReturned(): number {
    return this.shown.requestsReturned;
  }

  getTimesToRender(): number {
    return this.shown.timesToRender;
  }

  /** Counts one bucket as drawn. */
  setTimesToRender(): void {
    this.shown.timesToRender--;
  }

  resetTimesToRender(): void {
    this.shown.timesToRender = 0;
  }

  getMaxTimesToRender(): number {
    return MAX_BUCKET_RENDER;
  }

  getEndSignal(): boolean {
    return this.shown.isEndTold;
  }

  getHashTable(): { [cftId: string]: Bucket } {
    return this.cache.buckets;
  }

  getQuadTree(): QuadTree {
    return this.cache.tree;
  }

  getRecordTable(): { [key: string]: Record } {
    return this.cache.records;
  }

  getRecordFromRecordTable(key: unknown): Record | null {
    return this.cache.records[String(key)] ?? null;
  }

  getRenderedBuckets(): { [cftId: string]: Bucket } {
    return this.drawn.byKey;
  }

  get readsDevice(): boolean {
    return this.source.readsDevice;
  }

  setConnectionId(id: string): void {
    this.source.connectionId = id;
  }

  setConnectionObj(connection: IConnection): void {
    this.source.connection = connection;
  }

  intersect(point: AnyBox | null, bbox: AnyBox | null): boolean {
    return this.cache.tree.intersect(point, bbox);
  }

  getNodesByBBox(bbox: ViewBox, timeType?: unknown): BucketsByStatus {
    return this.cache.tree.getNodesByBBox(bbox, timeType);
  }

  setActiveRecord(record: unknown): void {
    this.activeRecord = record;
  }

  getActiveRecord(): unknown {
    return this.activeRecord;
  }

  getRecordsFound(): BucketRow[] {
    return this.recordsFound;
  }

  getCatchAll(): Bucket {
    return this.cache.catchAll;
  }

  // The view request.

  getDataDensity(
    cftIds: string[],
    bbox: ViewBox,
    center: PlanePoint,
    zoomLevel: number,
    _zMin: number,
    _zMax: number,
    callback: BucketCallback,
    params: ViewRequest,
    map: any,
    applicationObjects: ObjectRegistry | null,
  ): void {
    this._map ??= map;
    this._appObjs ??= applicationObjects;
    this.layersToRender[params.id] = callback;
    const least = numberOf(params.minthreshold);
    const most = numberOf(params.maxthreshold);
    if (least !== null && most !== null) this.thresholds = { minthreshold: least, maxthreshold: most };
    this.shown.isEndTold = false;
    this.shown.timesToRender = 0;
    this.drawn = new DrawnBuckets();

    const refusal = this.whyRefused(cftIds, zoomLevel, params);
    if (refusal) {
      this.shown.startRound();
      this.shown.view = null;
      this.shown.cachedBuckets = this.shown.cachedBucketsTold = 0;
      this.dataCallback(null, null, bbox, true, center, zoomLevel, null, refusal);
      return;
    }
    const { metadata } = params;
    const view: View = {
      params,
      bbox,
      center,
      zoom: zoomLevel,
      queryLevel: numberOf(params.queryLevel) ?? numberOf(metadata?.QueryLevel) ?? DEFAULT_QUERY_LEVEL,
      minBucketSize:
        numberOf(params.minBucketSize) ?? numberOf(metadata?.MinBucketSize) ?? DEFAULT_MIN_BUCKET_SIZE,
    };
    this.shown.view = view;
    this.showView(view, numberOf(metadata?.DataBoundsMinZoom) ?? DEFAULT_DATA_BOUNDS_MIN_ZOOM);
  }

  private whyRefused(cftIds: string[], zoom: number, { zoomRange }: ViewRequest): string | null {
    const limit = numberOf(this._appObjs?.getObjectByName('SFLConfig')?.maxCftidNumPerRequest);
    if (cftIds.length > (limit ?? DEFAULT_CFTID_PER_REQUEST)) return ERROR_MESSAGE_CFTID_LENGTH;
    const isTooFar = zoom < (numberOf(zoomRange?.min) ?? Number.NEGATIVE_INFINITY);
    const isTooNear = zoom > (numberOf(zoomRange?.max) ?? Number.POSITIVE_INFINITY);
    return isTooFar || isTooNear ? ERROR_MESSAGE_ZOOMRANGE : null;
  }

  private showView(view: View, dataBoundsMinZoom: number): void {
    const { params, bbox, queryLevel } = view;
    addSpatialFilters(params);
    const needs = needsOf(this.cache.tree, bbox, queryLevel, dataBoundsMinZoom);
    const { arrayNL, arrayLG, arrayLD } = needs.known;
    const now = steadyTime();
    this.shown.buckets.clear();
    for (const key of [...arrayNL.map(({ cftid }) => cftid), ...arrayLG, ...arrayLD]) {
      this.shown.buckets.add(key);
      this.cache.tree.updateTime(key, now);
    }
    this.loader.dropPassedBuckets();
    const hasCatchAll = rowsOf(this.getCatchAll()).length > 0;
    const cached = arrayLD.filter((key) => this.cache.buckets[key]);
    this.shown.timesToRender = arrayLD.length + arrayLG.length + (hasCatchAll ? 1 : 0);
    if (!params.disableServerCalls)
      this.shown.timesToRender += arrayNL.length + (needs.singleKeys.length ? 1 : 0);
    this.shown.cachedBuckets = cached.length + (hasCatchAll ? 1 : 0);
    this.shown.cachedBucketsTold = 0;

    if (!params.disableServerCalls) this.loader.request(needs, view);
    if (this.shown.hasTooMany() || this.shown.cachedBuckets === 0) {
      this.tell(view, { override: true, newBucket: true });
      return;
    }
    for (const key of hasCatchAll ? [...cached, CATCH_ALL] : cached) {
      this.shown.cachedBucketsTold++;
      this.tell(view, { bucket: this.cache.buckets[key], key });
    }
  }

  /** How many buckets the view would draw, without asking for any. */
  countTimesToRender(bbox: ViewBox, params: { disableServerCalls?: boolean | null }): number {
    const { arrayNL, arrayLG, arrayLD } = this.cache.tree.getNodesByBBox(bbox);
    this.shown.timesToRender = arrayLD.length + arrayLG.length;
    if (!params.disableServerCalls) this.shown.timesToRender += arrayNL.length;
    if (rowsOf(this.getCatchAll()).length) this.shown.timesToRender++;
    return this.shown.timesToRender;
  }

  // What the layers hear.

  /** Hands one result to every layer, with the end signal when nothing more comes for this view. */
  dataCallback(
    recordSet: Bucket | null,
    cftId: string | null,
    bounds: ViewBox,
    override: boolean,
    center: PlanePoint,
    zoom: number,
    newBucket?: boolean | null,
    error?: string | null,
  ): void {
    if (this.shown.isComplete()) this.shown.isEndTold = true;
    if (this.shown.isEndTold) this.cache.evict(this.thresholds, this.shown.buckets);
    for (const layerCallback of Object.values(this.layersToRender)) {
      if (cftId && recordSet) this.drawn.add(cftId, recordSet);
      callSafely(
        layerCallback,
        ...([
          recordSet,
          cftId,
          bounds,
          override,
          center,
          zoom,
          this.shown.isEndTold,
          newBucket,
          error,
        ] as const),
      );
    }
  }

  private tell({ bbox, center, zoom }: View, news: News): void {
    const { bucket = null, key = null, override = false, newBucket = null, error = null } = news;
    this.dataCallback(bucket, key, bbox, override, center, zoom, newBucket, error);
  }

  /** One directory request, as its owner makes it. */
  requestGetDD(
    params: ViewRequest,
    minBucketSize: number,
    cftIds: string[],
    bbox: ViewBox,
    center: PlanePoint,
    zoomLevel: number,
    queryLevel?: number,
  ): void {
    const view: View = {
      params,
      bbox,
      center,
      zoom: zoomLevel,
      minBucketSize,
      queryLevel: queryLevel ?? DEFAULT_QUERY_LEVEL,
    };
    this.shown.view ??= view;
    this.loader.requestDirectory(cftIds, view, queryLevel === undefined ? undefined : queryLevel - 1);
  }

  // The cache.

  clearCache(): void {
    this.cache = new BucketCache();
    this.shown.startCache();
    this.loader.startOver(this.cache);
  }

  closeWebWorker(): void {
    this.source.close();
  }

  /** Forgets what is out. What the map shows and what hasn't come yet is asked for again at the next view. */
  resetRequests(): void {
    this.shown.startRound();
    this.shown.view = null;
    this.loader.forget(this._map && getBounds(this._map));
  }

  // Records of the device, and looking records up.

  /** Adds a row to the catch-all bucket, and its record to the table of records. */
  addRecordCA(row: BucketRow | null | undefined, record?: Record | null): void {
    if (row) this.cache.addRow(row);
    if (record) this.cache.remember(record);
  }

  /** Whether a record with that value lies among those of the device. */
  isOnDevice(fieldName: string, value: unknown): boolean {
    return this.cache.isOnDevice(fieldName, value);
  }

  removeRecord(keyName: string, keyValue: unknown, cftid?: string | null): boolean {
    return this.takeOut(keyName, keyValue, cftid) !== null;
  }

  /** Removes a record, and gives the row that was drawn of it. */
  takeOut(keyName: string, keyValue: unknown, cftid?: string | null): BucketRow | null {
    delete this.cache.records[String(keyValue)];
    return this.cache.removeRow(keyName, keyValue, cftid);
  }

  getBucketById(id: string | null | undefined): Bucket | null {
    return this.cache.bucketOf(id);
  }

  getBucketsById(id: string): Bucket[] | null {
    return this.cache.bucketsOf(id);
  }

  /** The buckets that may hold what is drawn at a place, the catch-all last. */
  getBucketsByPosition(position: Geometry): Bucket[] {
    return this.drawn.at(position, this.cache);
  }

  /** Hot: every tap. Calls for the drawn buckets at a place in degrees; the catch-all is none of them. */
  eachBucketAt(x: number, y: number, visit: (bucket: Bucket) => void): void {
    this.drawn.eachAt(x, y, this.cache, visit);
  }

  /** The rows of a bucket that are drawn below a position, as the layer draws them. */
  findRecords(
    bucket: Bucket | null | undefined,
    position: HitPosition,
    _zoomLevel: number,
    map: unknown,
    owner: HitOwner,
  ): BucketRow[] {
    if (this.shown.hasTooMany()) return [];
    this.recordsFound = findRecords(bucket, position, map, owner);
    return this.recordsFound;
  }

  /** Whether everything that may lie at a place is on the device. */
  isLoadedAt(position: Geometry): boolean {
    if (!this.shown.view || !this.shown.isEndTold || this.shown.hasTooMany()) return false;
    const { arrayNL, arrayLG, arraySP } = this.cache.tree.getNodesByBBox(position.getBounds());
    return arrayNL.length + arrayLG.length + arraySP.length === 0;
  }

  getRecordByField(cftid: string, value: unknown, fieldName: string): BucketRow[] | null {
    const row = this.cache.findRow(cftid, fieldName, value);
    return row && [row];
  }

  getRecordSetsByCftids(cftids: string[]): Bucket[] {
    return [...new Set(cftids.flatMap((cftid) => this.getBucketById(cftid) ?? []))];
  }

  /** Runs records through processors. @param tempCache the outcome isn't kept in the table of records */
  runInspectors(
    inspectors: any[] | null | undefined,
    outputWriters: any[] | null | undefined,
    recordSet: RecordSet,
    resourceName: string,
    tempCache?: boolean,
  ): ServerJSON {
    return runInspectors(tempCache ? null : this.cache, inspectors, outputWriters, recordSet, resourceName);
  }
}
