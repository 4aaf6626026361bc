import type { IConnection, ServerJSON } from '../foundation/connection/types.ts';
import { listOf } from '../foundation/connection/types.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { callSafely } from '../foundation/util/call-safely.ts';
import { error } from '../foundation/util/log.ts';
import type { Box } from '../geometry/earth/quadkeys.ts';
import { Point } from '../geometry/point.ts';
import type { Geometry, PlanePoint } from '../geometry/types.ts';
import { getBounds } from '../map/facade/view.ts';
import { JSON2RecordSet } from '../records/answers/answer-reader.ts';
import { buildJsonResponse, getJSONRow } from '../records/answers/answer-rows.ts';
import type { Record } from '../records/record.ts';
import type { RecordSet } from '../records/record-set.ts';
import { BucketCache, type Thresholds } from './bucket-cache.ts';
import { cellsCovering, numberOf, queryOfKeys } from './bucket-requests.ts';
import { adoptGeometry, type Bucket, type BucketRow, completeBox, putShape, rowsOf } from './bucket-row.ts';
import { type BucketAnswer, type BucketOutcome, BucketSource } from './bucket-source.ts';
import type { FlatShapes } from './flat-shapes.ts';
import { BoxGrid } from './hits/box-grid.ts';
import { findRecords, type HitOwner, type HitPosition } from './hits/find-records.ts';
import { addSpatialFilters, inspectorList, runProcessors } from './inspectors.ts';
import type { AnyBox, QuadTree } from './quad-tree.ts';
import { RequestLine } from './request-line.ts';
import {
  type BucketCallback,
  type BucketsByStatus,
  CATCH_ALL,
  type ViewBox,
  type ViewRequest,
} from './types.ts';
import type { BucketName } from './worker/messages.ts';

/** The most buckets that one view may draw. */
const MAX_BUCKET_RENDER = 500;
/** Failed buckets down to this level are asked for again by their quadkeys, without the directory. */
const GETQUERY_VAL = 7;
const DEFAULT_QUERY_LEVEL = 11;
const DEFAULT_DATA_BOUNDS_MIN_ZOOM = 8;
const DEFAULT_MIN_BUCKET_SIZE = 100;
const DEFAULT_CFTID_PER_REQUEST = 450;

const ERROR_MESSAGE_ZOOMRANGE = 'Zoom in to view results.';
const ERROR_MESSAGE_CFTID_LENGTH = 'Zoom in or refine search.';
const ERROR_MESSAGE_SERVER = 'Retry search.';
const ERROR_MESSAGE_BUCKET_LIMIT = 'Zoom in or refine search.';

const KEY_FIELD = '_QEL_ID';

/** An answer that says nothing. */
const NO_ROWS: ServerJSON = { Response: { Results: { totalRecords: 0 } } };

/** What a layer asked to see. Replies travel with the view that they were asked for. */
interface View {
  params: ViewRequest;
  bbox: ViewBox;
  center: PlanePoint;
  zoom: number;
  queryLevel: number;
  minBucketSize: number;
}

/** What the device knows of records that the service may still have in an older form. */
export interface KnownEdits {
  /** Writes the edits of a record onto the service's row. */
  update(row: BucketRow): void;
  /** Whether the record is deleted, or on the device in another form. */
  isReplaced(row: BucketRow): boolean;
}

/** What the layers are told, with everything left out that is null or false. */
interface News {
  bucket?: Bucket | null;
  key?: string;
  override?: boolean;
  newBucket?: boolean;
  error?: string;
}

/** Where the drawn buckets lie. */
interface RenderedPlaces {
  buckets: { [cftId: string]: Bucket };
  keys: string[];
  boxes: Box[];
  grid: BoxGrid;
}

/** A request that is out. */
interface Sent {
  view: View;
  /** Requests of an earlier round still bring their rows, but nobody waits for them. */
  round: number;
  /** Rows for an earlier state of the cache are worth nothing. */
  cacheState: number;
}

/** A request for one bucket, or for all records that lie in any of some quadkeys themselves. */
interface BucketRequest extends Sent {
  bucket: BucketName | null;
  keys: string[] | null;
}

const hasRows = (answer: ServerJSON | null) => Number(answer?.Response?.Results?.totalRecords) > 0;

/** The rows under the first of the names that the answer has, which differ in letter case at most. */
function rowsUnder(answer: ServerJSON, names: (string | null | undefined)[]): BucketRow[] {
  const sources = Object.entries(getJSONRow(answer));
  for (const name of names) {
    const found = name && sources.find(([source]) => source.toLowerCase() === name.toLowerCase());
    if (found) return found[1];
  }
  return [];
}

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
  edits?: KnownEdits;
  _map: any = null;
  _appObjs: ObjectRegistry | null = null;

  private readonly source: BucketSource;
  private thresholds = { ...StreamingDataManager.defaultParams };
  private cache = new BucketCache();
  /** The buckets of the current view, which eviction spares. */
  private readonly bucketsInView = new Set<string>();
  /** The requests that are out for a bucket, so that none is asked for twice. */
  private readonly queued = new Map<string, BucketRequest>();
  private line = new RequestLine<BucketRequest>();
  private renderedBuckets: { [cftId: string]: Bucket } = Object.create(null);
  /** The places of the buckets that are drawn, made when somebody asks for a position. */
  private renderedNodes: RenderedPlaces | null = null;
  private recordsFound: BucketRow[] = [];
  private activeRecord: unknown = null;

  /** The view that is shown; null while nothing may be drawn. */
  private view: View | null = null;
  private round = 0;
  private cacheState = 0;
  private numOfRequestsSent = 0;
  private numOfRequestsReturned = 0;
  private numOfCallbacksToSend = 0;
  private numOfCallbacksSent = 0;
  private timesToRender = 0;
  private endSignalFlag = false;

  constructor(connectionId: string) {
    this.source = new BucketSource(connectionId);
  }

  getNumOfRequestsSent(): number {
    return this.numOfRequestsSent;
  }

  getNumOfRequestsReturned(): number {
    return this.numOfRequestsReturned;
  }

  getTimesToRender(): number {
    return this.timesToRender;
  }

  /** Counts one bucket as drawn. */
  setTimesToRender(): void {
    this.timesToRender--;
  }

  resetTimesToRender(): void {
    this.timesToRender = 0;
  }

  getMaxTimesToRender(): number {
    return MAX_BUCKET_RENDER;
  }

  getEndSignal(): boolean {
    return this.endSignalFlag;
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
    return this.renderedBuckets;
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
    this.endSignalFlag = false;
    this.timesToRender = 0;
    this.renderedBuckets = Object.create(null);

    const refusal = this.whyRefused(cftIds, zoomLevel, params);
    if (refusal) {
      this.startRound();
      this.view = null;
      this.numOfCallbacksToSend = this.numOfCallbacksSent = 0;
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
    this.view = view;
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
    const isUnknown = (cell: string) => !this.cache.tree.contains(cell);
    const fineCells = new Set<string>(cellsCovering(bbox, queryLevel).filter(isUnknown));
    const coarseCells = new Set<string>();
    const singleKeys = new Set<string>();
    if (dataBoundsMinZoom < queryLevel) {
      for (const cell of cellsCovering(bbox, dataBoundsMinZoom)) if (isUnknown(cell)) coarseCells.add(cell);
      for (let level = 1; level < dataBoundsMinZoom; level++) {
        for (const cell of cellsCovering(bbox, level)) if (isUnknown(cell)) singleKeys.add(cell);
      }
    }

    const { arrayNL, arrayLG, arrayLD, arraySP } = this.cache.tree.getNodesByBBox(bbox);
    const now = Date.now();
    this.bucketsInView.clear();
    for (const key of [...arrayNL.map(({ cftid }) => cftid), ...arrayLG, ...arrayLD]) {
      this.bucketsInView.add(key);
      this.cache.tree.updateTime(key, now);
    }
    // Who pans far and fast doesn't wait for all that lies on the way.
    for (const request of this.line.takeBack((request) => !this.isInView(request))) {
      this.countReturned(request);
      this.giveBack(request);
    }
    for (const { cftid } of arraySP) {
      if (cftid.length >= queryLevel) fineCells.add(cftid.slice(0, queryLevel));
      else if (cftid.length > GETQUERY_VAL) coarseCells.add(cftid);
      else singleKeys.add(cftid);
    }

    const hasCatchAll = rowsOf(this.getCatchAll()).length > 0;
    const cached = arrayLD.filter((key) => this.cache.buckets[key]);
    this.timesToRender = arrayLD.length + arrayLG.length + (hasCatchAll ? 1 : 0);
    if (!params.disableServerCalls) this.timesToRender += arrayNL.length + (singleKeys.size ? 1 : 0);
    this.numOfCallbacksToSend = cached.length + (hasCatchAll ? 1 : 0);
    this.numOfCallbacksSent = 0;

    if (!params.disableServerCalls) {
      this.requestBuckets(arrayNL, view);
      if (fineCells.size) this.requestDirectory([...fineCells], view);
      if (coarseCells.size) this.requestDirectory([...coarseCells], view, queryLevel - 1);
      if (singleKeys.size) this.requestKeys([...singleKeys], view);
    }

    if (this.timesToRender > MAX_BUCKET_RENDER || this.numOfCallbacksToSend === 0) {
      this.tell(view, { override: true, newBucket: true });
      return;
    }
    for (const key of hasCatchAll ? [...cached, CATCH_ALL] : cached) {
      this.numOfCallbacksSent++;
      this.tell(view, { bucket: this.cache.buckets[key], key });
    }
  }

  /** How many buckets the view would draw, without asking for any. */
  countTimesToRender(bbox: ViewBox, params: { disableServerCalls?: boolean | null }): number {
    const { arrayNL, arrayLG, arrayLD } = this.cache.tree.getNodesByBBox(bbox);
    this.timesToRender = arrayLD.length + arrayLG.length;
    if (!params.disableServerCalls) this.timesToRender += arrayNL.length;
    if (rowsOf(this.getCatchAll()).length) this.timesToRender++;
    return this.timesToRender;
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
    if (this.isViewComplete()) this.endSignalFlag = true;
    if (this.endSignalFlag) this.cache.evict(this.thresholds, this.bucketsInView);
    for (const layerCallback of Object.values(this.layersToRender)) {
      if (cftId && recordSet) {
        this.renderedBuckets[cftId] = recordSet;
        this.renderedNodes = null;
      }
      callSafely(
        layerCallback,
        ...([
          recordSet,
          cftId,
          bounds,
          override,
          center,
          zoom,
          this.endSignalFlag,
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

  /** Tells what a request brought, unless the map shows nothing of the layer by now. */
  private tellLate(view: View, news: News): void {
    if (this.view) this.tell(view, news);
  }

  private isViewComplete(): boolean {
    if (this.timesToRender > MAX_BUCKET_RENDER) return true;
    return (
      this.numOfRequestsSent === this.numOfRequestsReturned &&
      this.numOfCallbacksToSend === this.numOfCallbacksSent
    );
  }

  /** After a reply that brought the layers nothing: it may have been the last one that they wait for. */
  private tellIfComplete(): void {
    if (this.view && !this.endSignalFlag && this.isViewComplete()) this.tell(this.view, {});
  }

  // Requests.

  /** Whatever is out from now on belongs to the past. */
  private startRound(): void {
    this.round++;
    this.numOfRequestsSent = 0;
    this.numOfRequestsReturned = 0;
  }

  private sent(view: View): Sent {
    return { view, round: this.round, cacheState: this.cacheState };
  }

  private countReturned({ round }: Sent): void {
    if (round === this.round) this.numOfRequestsReturned++;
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
    this.view ??= view;
    this.requestDirectory(cftIds, view, queryLevel === undefined ? undefined : queryLevel - 1);
  }

  private requestDirectory(cells: string[], view: View, maxLevel?: number): void {
    for (const cell of cells) {
      this.cache.tree.add(cell, null);
      this.cache.tree.updateTree(cell, 'NB');
    }
    const request = this.sent(view);
    this.numOfRequestsSent++;
    this.source.askDirectory(view.params, cells, view.minBucketSize, maxLevel, (answer) => {
      if (request.cacheState !== this.cacheState) return;
      this.countReturned(request);
      if (answer) this.takeDirectory(request, answer);
      else {
        for (const cell of cells) this.cache.tree.updateTree(cell, 'SP');
        this.tellLate(view, { error: ERROR_MESSAGE_SERVER });
      }
    });
  }

  private takeDirectory(request: Sent, answer: ServerJSON): void {
    if (!hasRows(answer)) {
      this.tellLate(request.view, {});
      return;
    }
    // The map may have moved on since: what counts is what it shows now.
    const { view } = this;
    const wanted: BucketName[] = [];
    const now = Date.now();
    for (const { CFTID, QUERY } of listOf(answer.Response.Results?.Data?.Row)) {
      const cftid = String(CFTID);
      this.cache.tree.add(cftid, QUERY || null);
      this.cache.tree.updateTime(cftid, now);
      const isInView = view && this.cache.tree.getNode(cftid).meets(view.bbox);
      if (!isInView) continue;
      this.bucketsInView.add(cftid);
      if (!this.queued.has(cftid)) wanted.push({ cftid, query: QUERY || null });
    }
    if (!view) return;
    this.timesToRender += wanted.length;
    this.requestBuckets(wanted, view);
    this.tellIfComplete();
  }

  private requestBuckets(buckets: BucketName[], view: View): void {
    const open = buckets.filter(({ cftid }) => !this.queued.has(cftid));
    if (!open.length) return;
    if (this.timesToRender > MAX_BUCKET_RENDER) {
      this.startRound();
      this.tell(view, { override: true, error: ERROR_MESSAGE_BUCKET_LIMIT });
      return;
    }
    this.numOfRequestsSent += open.length;
    for (const bucket of open) {
      const request: BucketRequest = { ...this.sent(view), bucket, keys: null };
      if (bucket.query) {
        this.queued.set(bucket.cftid, request);
        this.cache.tree.updateTree(bucket.cftid, 'LG');
        this.line.add(request, (whenBack) =>
          this.source.fetchBucket(view.params, bucket, (outcome) => {
            whenBack();
            this.take(request, outcome);
          }),
        );
      } else {
        this.cache.tree.updateTree(bucket.cftid, 'NB');
        this.timesToRender--;
        this.countReturned(request);
      }
    }
  }

  /** Asks in one request for the records that lie in these quadkeys themselves, and not below them. */
  private requestKeys(keys: string[], view: View): void {
    for (const key of keys) {
      this.cache.tree.add(key, queryOfKeys([key]));
      this.cache.tree.updateTree(key, 'LG');
    }
    this.numOfRequestsSent++;
    const request: BucketRequest = { ...this.sent(view), bucket: null, keys };
    this.source.fetchKeys(view.params, keys, (outcome) => this.take(request, outcome));
  }

  // Replies.

  private take(request: BucketRequest, outcome: BucketOutcome): void {
    if (request.cacheState !== this.cacheState) return;
    const { bucket, view } = request;
    if (bucket && this.cache.tree.getStatus(bucket.cftid) === 'LD') {
      // Asked for twice, and the other answer was faster.
      this.countReturned(request);
      this.tellIfComplete();
    } else if (outcome === 'dropped') {
      this.countReturned(request);
      this.giveBack(request);
    } else {
      const answer = outcome === 'failed' ? null : this.tryToProcess(outcome, view.params);
      const isPart = outcome === 'failed' || outcome.isPart;
      const isEmpty = outcome === 'failed' || !hasRows(outcome.answer);
      if (!answer || (isPart && isEmpty)) {
        this.countReturned(request);
        this.leaveOut(request);
        this.giveBack(request);
        this.tellLate(view, { newBucket: true, error: ERROR_MESSAGE_SERVER });
      } else if (isPart) {
        // What came is drawn, and the bucket is asked for again.
        this.takeAnswer(request, answer, isEmpty);
        this.countReturned(request);
        this.giveBack(request);
        this.tellLate(view, { newBucket: true, error: ERROR_MESSAGE_SERVER });
      } else {
        this.countReturned(request);
        this.takeAnswer(request, answer, isEmpty);
      }
    }
  }

  private takeAnswer(request: BucketRequest, answer: ServerJSON, isEmpty: boolean): void {
    const { bucket, view } = request;
    const status = isEmpty ? 'NB' : 'LD';
    if (bucket) this.queued.delete(bucket.cftid);
    for (const key of namesOf(request)) this.cache.tree.updateTree(key, status);
    if (!isEmpty) {
      this.store(request, answer);
      return;
    }
    this.leaveOut(request);
    this.tellLate(view, { newBucket: true });
  }

  /** The records that the layer shows; null when its processors have failed, since others must not be seen. */
  private tryToProcess({ answer, shapes }: BucketAnswer, params: ViewRequest): ServerJSON | null {
    if (!answer || !hasRows(answer)) return answer ?? NO_ROWS;
    try {
      return this.process(answer, shapes, params);
    } catch (failure) {
      error(failure);
      return null;
    }
  }

  /** Gives the rows their geometries, and runs them through the layer's processors. */
  private process(answer: ServerJSON, shapes: FlatShapes | null, params: ViewRequest): ServerJSON {
    for (const rows of Object.values(getJSONRow(answer))) {
      rows.forEach((row: BucketRow, i) => {
        if (shapes && typeof row.GEOMETRY !== 'string') putShape(row, shapes, i);
        else adoptGeometry(row);
        this.edits?.update(row);
      });
    }
    const inspectors = inspectorList(params.inspectors);
    if (!inspectors.length && !params.displayFilters?.length) return answer;
    const keyFields = String(params.metadata?.Schema?.ElementType?.KeyFields || KEY_FIELD).split(',');
    const [records] = JSON2RecordSet(answer, keyFields, params.resourceName);
    if (!records) return answer;
    if (inspectors.length) return this.runInspectors(inspectors, null, records, params.resourceName);
    this.remember(records);
    return answer;
  }

  private store(request: BucketRequest, answer: ServerJSON): void {
    const { bucket, keys, view } = request;
    const { dataResourceName, resourceName } = view.params;
    const rows = rowsUnder(answer, [dataResourceName, resourceName]);
    for (const row of rows) {
      adoptGeometry(row);
      completeBox(row);
    }
    const current = this.edits ? rows.filter((row) => !this.edits!.isReplaced(row)) : rows;
    if (current.length < rows.length) {
      this.store(request, buildJsonResponse(dataResourceName || resourceName, current));
      return;
    }
    if (bucket) {
      if (rows.length) this.cache.buckets[bucket.cftid] = answer as Bucket;
      const stored = rows.length ? (answer as Bucket) : null;
      this.tellLate(view, { bucket: stored, key: bucket.cftid, newBucket: true });
      return;
    }
    const rowsByKey = new Map<unknown, BucketRow[]>(keys!.map((key) => [key, []]));
    for (const row of rows) rowsByKey.get(row._CFTID)?.push(row);
    const found = keys!.filter((key) => {
      const own = rowsByKey.get(key)!;
      if (own.length)
        this.cache.buckets[key] = buildJsonResponse(dataResourceName || resourceName, own) as Bucket;
      else this.cache.tree.updateTree(key, 'NB');
      return own.length > 0;
    });
    for (const key of found) this.tellLate(view, { bucket: this.cache.buckets[key], key, newBucket: true });
    if (!found.length) this.tellLate(view, { newBucket: true });
  }

  /** The next view asks again for what the request should have brought. */
  private giveBack(request: BucketRequest): void {
    const { bucket, keys } = request;
    const current = bucket && this.queued.get(bucket.cftid);
    if (bucket && (!current || current === request)) {
      this.queued.delete(bucket.cftid);
      this.cache.tree.updateTree(bucket.cftid, 'NL');
    }
    for (const key of keys ?? []) this.cache.tree.updateTree(key, 'SP');
  }

  /** The current view has less to draw than it counted on. */
  private leaveOut(request: BucketRequest): void {
    if (request.view === this.view) this.timesToRender--;
    else this.timesToRender -= namesOf(request).filter((key) => this.bucketsInView.has(key)).length;
  }

  private isInView(request: BucketRequest): boolean {
    return namesOf(request).some((key) => this.bucketsInView.has(key));
  }

  // The cache.

  clearCache(): void {
    this.cacheState++;
    this.startRound();
    this.numOfCallbacksToSend = 0;
    this.numOfCallbacksSent = 0;
    this.queued.clear();
    this.cache = new BucketCache();
    this.bucketsInView.clear();
    this.line.takeBack();
    this.line = new RequestLine();
    this.source.cancel();
  }

  closeWebWorker(): void {
    this.source.close();
  }

  /** Forgets what is out. What the map shows and what hasn't come yet is asked for again at the next view. */
  resetRequests(): void {
    this.startRound();
    this.view = null;
    for (const request of this.line.takeBack()) this.giveBack(request);
    if (!this._map) return;
    for (const key of this.cache.tree.getNodesByBBox(getBounds(this._map)).arrayLG) {
      this.cache.tree.updateTree(key, 'NL');
      this.queued.delete(key);
    }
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
    const found: Bucket[] = [];
    if (position instanceof Point) {
      this.eachBucketAt(position.x, position.y, (bucket) => found.push(bucket));
      found.push(this.getCatchAll());
      return found;
    }
    const { keys, boxes } = this.getRenderedPlaces();
    const bounds = position.getBounds();
    boxes.forEach((box, i) => {
      const bucket = this.cache.buckets[keys[i]];
      if (bucket && this.cache.tree.intersect(bounds, box)) found.push(bucket);
    });
    found.push(this.getCatchAll());
    return found;
  }

  /** Hot: every tap. Calls for the drawn buckets at a place in degrees; the catch-all is none of them. */
  eachBucketAt(x: number, y: number, visit: (bucket: Bucket) => void): void {
    const { keys, grid } = this.getRenderedPlaces();
    grid.eachAt(x, y, (i) => {
      const bucket = this.cache.buckets[keys[i]];
      if (bucket) visit(bucket);
    });
  }

  private getRenderedPlaces(): RenderedPlaces {
    if (this.renderedNodes?.buckets !== this.renderedBuckets) this.renderedNodes = this.placeRendered();
    return this.renderedNodes;
  }

  private placeRendered(): RenderedPlaces {
    const places = Object.keys(this.renderedBuckets).flatMap((key) => {
      const box = key === CATCH_ALL ? null : this.cache.tree.getNode(key).getBox();
      return box ? [{ key, box }] : [];
    });
    const numbers = places.flatMap(({ box: { xMin, yMin, xMax, yMax } }) => [xMin, yMin, xMax, yMax]);
    return {
      buckets: this.renderedBuckets,
      keys: places.map(({ key }) => key),
      boxes: places.map(({ box }) => box),
      grid: new BoxGrid(Float64Array.from(numbers)),
    };
  }

  /** The rows of a bucket that are drawn below a position, as the layer draws them. */
  findRecords(
    bucket: Bucket | null | undefined,
    position: HitPosition,
    _zoomLevel: number,
    map: unknown,
    owner: HitOwner,
  ): BucketRow[] {
    if (this.timesToRender > MAX_BUCKET_RENDER) return [];
    this.recordsFound = findRecords(bucket, position, map, owner);
    return this.recordsFound;
  }

  /** Whether everything that may lie at a place is on the device. */
  isLoadedAt(position: Geometry): boolean {
    if (!this.view || !this.endSignalFlag || this.timesToRender > MAX_BUCKET_RENDER) return false;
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
    const list = inspectorList(inspectors);
    const answer = list.length
      ? runProcessors(list, outputWriters, recordSet, resourceName)
      : recordSet.toServerJSON();
    if (!tempCache)
      this.remember(list.length ? JSON2RecordSet(answer, recordSet.getKeyFields())[0] : recordSet);
    return answer;
  }

  private remember(records: RecordSet | undefined): void {
    for (const record of records?.toArray() ?? []) this.cache.remember(record);
  }
}

/** The quadkeys that a request asked for. */
function namesOf({ bucket, keys }: BucketRequest): string[] {
  return bucket ? [bucket.cftid] : (keys ?? []);
}
