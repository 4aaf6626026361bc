import type {
  IConnection,
  IRemoteConnection,
  RequestParameters,
  ServerJSON,
} from '../foundation/connection/types.ts';
import { isSessionExpired, listOf } from '../foundation/connection/types.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import type { Geometry, PlanePoint } from '../geometry/types.ts';
import { getBounds } from '../map/facade/view.ts';
import { JSON2RecordSet } from '../records/answer-reader.ts';
import { buildJsonResponse, getJSONRow } from '../records/answer-rows.ts';
import type { Record } from '../records/record.ts';
import { RecordSet } from '../records/record-set.ts';
import {
  bucketParameters,
  cellsCovering,
  directoryParameters,
  numberOf,
  queryOfKeys,
  quotedKey,
} from './bucket-requests.ts';
import { adoptGeometry, type Bucket, type BucketRow, completeBox, putShape, rowsOf } from './bucket-row.ts';
import type { FlatShapes } from './flat-shapes.ts';
import { addSpatialFilters, inspectorList, runProcessors } from './inspectors.ts';
import { type AnyBox, QuadTree } from './quad-tree.ts';
import {
  type BucketCallback,
  type BucketsByStatus,
  CATCH_ALL,
  type DataManager,
  type ViewBox,
  type ViewRequest,
} from './types.ts';
import { BucketReader } from './worker/bucket-reader.ts';
import type { BucketName, BucketReply, PublishedLayer } from './worker/messages.ts';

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
const CATCH_ALL_FIELDS = ['_X_COORD', '_Y_COORD', 'GEOMETRY', '_GEO_TYPE', '_SYMBOLOGY'];

/** How many buckets stay cached at least, and from how many on the oldest are dropped. */
interface Thresholds {
  minthreshold: number;
  maxthreshold: number;
}

/** What a layer asked to see. Replies travel with the view that they were asked for. */
interface View {
  params: ViewRequest;
  bbox: ViewBox;
  center: PlanePoint;
  zoom: number;
  queryLevel: number;
  minBucketSize: number;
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

const isSame = (one: unknown, other: unknown) =>
  one === other || (one != null && other != null && String(one) === String(other));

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
export class StreamingDataManager implements DataManager {
  /** Taken over by every new manager. */
  static defaultParams: Thresholds = { minthreshold: 100, maxthreshold: 500 };

  isDirty = false;
  /** The layers' callbacks by layer id. */
  layersToRender: { [layerId: string]: BucketCallback } = Object.create(null);
  _map: any = null;
  _appObjs: ObjectRegistry | null = null;
  connectionId: string;
  connectionObj: IConnection | null;

  private minthreshold: number | null;
  private maxthreshold: number | null;
  private dataHash: { [cftId: string]: Bucket } = Object.create(null);
  private recordHash: { [key: string]: Record } = Object.create(null);
  private quadTree = new QuadTree();
  /** The buckets of the current view, which eviction spares. */
  private readonly bucketsInView = new Set<string>();
  private readonly queuedCftIds = new Set<string>();
  private renderedBuckets: { [cftId: string]: Bucket } = Object.create(null);
  private recordsFound: BucketRow[] = [];
  private activeRecord: unknown = null;
  private readonly reader = new BucketReader();
  /** Where the buckets of a published layer lie; null for any other layer. */
  private publishedLayer: PublishedLayer | null = null;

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
    this.connectionId = connectionId;
    this.connectionObj = Connections.getConnectionObject(connectionId) ?? null;
    const { minthreshold, maxthreshold } = StreamingDataManager.defaultParams;
    this.minthreshold = minthreshold;
    this.maxthreshold = maxthreshold;
    this.dataHash[CATCH_ALL] = emptyCatchAll();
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
    return this.dataHash;
  }

  getQuadTree(): QuadTree {
    return this.quadTree;
  }

  getRecordTable(): { [key: string]: Record } {
    return this.recordHash;
  }

  getRecordFromRecordTable(key: unknown): Record | null {
    return this.recordHash[String(key)] ?? null;
  }

  getRenderedBuckets(): { [cftId: string]: Bucket } {
    return this.renderedBuckets;
  }

  setConnectionId(id: string): void {
    this.connectionId = id;
  }

  setConnectionObj(connection: IConnection): void {
    this.connectionObj = connection;
  }

  intersect(point: AnyBox | null, bbox: AnyBox | null): boolean {
    return this.quadTree.intersect(point, bbox);
  }

  getNodesByBBox(bbox: ViewBox, timeType?: unknown): BucketsByStatus {
    return this.quadTree.getNodesByBBox(bbox, timeType);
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
    return this.dataHash[CATCH_ALL];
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
    if (least !== null && most !== null) {
      this.minthreshold = least;
      this.maxthreshold = most;
    }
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
    const isUnknown = (cell: string) => !this.quadTree.contains(cell);
    const fineCells = new Set<string>(cellsCovering(bbox, queryLevel).filter(isUnknown));
    const coarseCells = new Set<string>();
    const singleKeys = new Set<string>();
    if (dataBoundsMinZoom < queryLevel) {
      for (const cell of cellsCovering(bbox, dataBoundsMinZoom)) if (isUnknown(cell)) coarseCells.add(cell);
      for (let level = 1; level < dataBoundsMinZoom; level++) {
        for (const cell of cellsCovering(bbox, level)) if (isUnknown(cell)) singleKeys.add(cell);
      }
    }

    const { arrayNL, arrayLG, arrayLD, arraySP } = this.quadTree.getNodesByBBox(bbox);
    const now = Date.now();
    this.bucketsInView.clear();
    for (const key of [...arrayNL.map(({ cftid }) => cftid), ...arrayLG, ...arrayLD]) {
      this.bucketsInView.add(key);
      this.quadTree.updateTime(key, now);
    }
    for (const { cftid } of arraySP) {
      if (cftid.length >= queryLevel) fineCells.add(cftid.slice(0, queryLevel));
      else if (cftid.length > GETQUERY_VAL) coarseCells.add(cftid);
      else singleKeys.add(cftid);
    }

    const hasCatchAll = rowsOf(this.getCatchAll()).length > 0;
    const cached = arrayLD.filter((key) => this.dataHash[key]);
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
      this.tell(view, { bucket: this.dataHash[key], key });
    }
  }

  /** How many buckets the view would draw, without asking for any. */
  countTimesToRender(bbox: ViewBox, params: { disableServerCalls?: boolean | null }): number {
    const { arrayNL, arrayLG, arrayLD } = this.quadTree.getNodesByBBox(bbox);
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
    if (this.endSignalFlag) this.evict();
    for (const layerCallback of Object.values(this.layersToRender)) {
      if (cftId && recordSet) this.renderedBuckets[cftId] = recordSet;
      layerCallback(recordSet, cftId, bounds, override, center, zoom, this.endSignalFlag, newBucket, error);
    }
  }

  private tell(
    { bbox, center, zoom }: View,
    news: {
      bucket?: Bucket | null;
      key?: string | null;
      override?: boolean;
      newBucket?: boolean;
      error?: string;
    },
  ): void {
    const { bucket = null, key = null, override = false, newBucket = null, error = null } = news;
    this.dataCallback(bucket, key, bbox, override, center, zoom, newBucket, error);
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
    const { params, minBucketSize } = view;
    addSpatialFilters(params);
    for (const cell of cells) {
      this.quadTree.add(cell, null);
      this.quadTree.updateTree(cell, 'NB');
    }
    const request = this.sent(view);
    this.numOfRequestsSent++;
    this.ask(
      `${this.connectionObj?.getBaseUrl(params.resourceName) ?? ''}GetDD.ashx`,
      directoryParameters(params, cells, minBucketSize, maxLevel),
      (answer: ServerJSON) => this.takeDirectory(request, answer),
      () => this.failDirectory(request, cells),
    );
  }

  private ask(
    address: string,
    parameters: RequestParameters,
    success: (answer: any) => void,
    failure: () => void,
  ): void {
    this.connectionObj ??= Connections.getConnectionObject(this.connectionId) ?? null;
    if (this.connectionObj) this.connectionObj.getJson(address, parameters, success, failure);
    else failure();
  }

  private takeDirectory(request: Sent, answer: ServerJSON): void {
    if (request.cacheState !== this.cacheState) return;
    this.countReturned(request);
    if (!hasRows(answer)) {
      if (this.view) this.tell(request.view, {});
      return;
    }
    // The map may have moved on since: what counts is what it shows now.
    const { view } = this;
    const wanted: BucketName[] = [];
    const now = Date.now();
    for (const { CFTID, QUERY } of listOf(answer.Response.Results?.Data?.Row)) {
      const cftid = String(CFTID);
      this.quadTree.add(cftid, QUERY || null);
      this.quadTree.updateTime(cftid, now);
      const isInView = view && this.quadTree.getNode(cftid).meets(view.bbox);
      if (!isInView) continue;
      this.bucketsInView.add(cftid);
      if (!this.queuedCftIds.has(cftid)) wanted.push({ cftid, query: QUERY || null });
    }
    if (!view) return;
    this.timesToRender += wanted.length;
    this.requestBuckets(wanted, view);
    this.tellIfComplete();
  }

  private failDirectory(request: Sent, cells: string[]): void {
    if (request.cacheState !== this.cacheState) return;
    this.countReturned(request);
    for (const cell of cells) this.quadTree.updateTree(cell, 'SP');
    if (this.view) this.tell(request.view, { error: ERROR_MESSAGE_SERVER });
  }

  private requestBuckets(buckets: BucketName[], view: View): void {
    const open = buckets.filter(({ cftid }) => !this.queuedCftIds.has(cftid));
    if (!open.length) return;
    if (this.timesToRender > MAX_BUCKET_RENDER) {
      this.startRound();
      this.tell(view, { override: true, error: ERROR_MESSAGE_BUCKET_LIMIT });
      return;
    }
    this.settlePublishedLayer(view.params);
    this.numOfRequestsSent += open.length;
    for (const bucket of open) {
      const request: BucketRequest = { ...this.sent(view), bucket, keys: null };
      if (bucket.query) {
        this.queuedCftIds.add(bucket.cftid);
        this.quadTree.updateTree(bucket.cftid, 'LG');
        if (this.publishedLayer) this.fetchPublished(request, bucket, this.publishedLayer);
        else this.query(request, bucket.query);
      } else {
        this.quadTree.updateTree(bucket.cftid, 'NB');
        this.timesToRender--;
        this.countReturned(request);
      }
    }
  }

  /** Asks in one request for the records that lie in these quadkeys themselves, and not below them. */
  private requestKeys(keys: string[], view: View): void {
    for (const key of keys) {
      this.quadTree.add(key, queryOfKeys([key]));
      this.quadTree.updateTree(key, 'LG');
    }
    this.numOfRequestsSent++;
    this.query({ ...this.sent(view), bucket: null, keys }, queryOfKeys(keys));
  }

  private isLocal(): boolean {
    return String(this.connectionId).toUpperCase() === 'LOCAL';
  }

  private query(request: BucketRequest, query: string): void {
    const { params } = request.view;
    const { bucket } = request;
    this.ask(
      `${this.connectionObj?.getDomainUrl(params.resourceName) ?? ''}GetQuery.aspx`,
      bucketParameters(params, query, bucket?.cftid ?? null, this.isLocal()),
      (answer) => {
        if (request.cacheState !== this.cacheState) return;
        if (answer instanceof ArrayBuffer) this.decode(request, answer);
        else this.takeAnswer(request, answer);
      },
      () => this.failBuckets(request),
    );
  }

  private decode(request: BucketRequest, bytes: ArrayBuffer): void {
    const { resourceName } = request.view.params;
    const shell = { Response: { Results: { Data: {}, totalRecords: 0, datasource: resourceName } } };
    const override = request.keys?.map(quotedKey) ?? null;
    this.reader.ask([shell, bytes, request.bucket, override], (reply) => this.takeReply(request, reply));
  }

  private settlePublishedLayer(params: ViewRequest): void {
    if (this.publishedLayer || !params.metadata?.Pmx) return;
    const address = this.connectionObj?.getBaseUrl(params.resourceName) ?? '';
    const { resourceName, dataResourceName } = params;
    this.publishedLayer = {
      MX_CANDY: '',
      pmx_jsonUrl: address,
      attr_jsonUrl: address,
      layer: resourceName,
      // Only plain data crosses to the thread, and descriptions may carry more than that.
      layerAttr: JSON.parse(JSON.stringify({ Schema: params.metadata.Schema })),
      fields: params.fields ?? '',
      sdmParams: { resourceName, dataResourceName },
    };
  }

  private fetchPublished(request: BucketRequest, bucket: BucketName, layer: PublishedLayer): void {
    const connection = this.connectionObj as IRemoteConnection;
    const token = connection._candy ?? '';
    const { fields } = request.view.params;
    this.reader.ask([bucket, fields ?? '', { ...layer, MX_CANDY: token }, null], (reply) => {
      // The thread asks by itself, so the connection doesn't learn that its session has ended.
      const error = reply && reply !== 'broken' && reply.error;
      if (isSessionExpired(error) && token === connection._candy) {
        connection.sessionExpired?._notify(error as ServerJSON);
      }
      this.takeReply(request, reply);
    });
  }

  // Replies.

  private takeReply(request: BucketRequest, reply: BucketReply | 'broken' | null): void {
    if (request.cacheState !== this.cacheState) return;
    if (reply === 'broken') this.failBuckets(request);
    else if (reply) this.takeAnswer(request, reply.json, reply.shapes, Boolean(reply.error));
    else {
      // Nobody wants it at the moment: the next view asks again.
      this.countReturned(request);
      this.giveBack(request);
    }
  }

  /** @param isPart the service broke off: the rows are drawn, and the bucket is asked for again */
  private takeAnswer(
    request: BucketRequest,
    given: ServerJSON | string | null,
    shapes: FlatShapes | null = null,
    isPart = false,
  ): void {
    const { bucket, view } = request;
    let answer: ServerJSON | null;
    try {
      answer = typeof given === 'string' ? JSON.parse(given) : given;
    } catch {
      this.failBuckets(request);
      return;
    }
    if (isPart && !hasRows(answer)) {
      this.failBuckets(request);
      return;
    }
    const isDuplicate = bucket !== null && this.quadTree.getStatus(bucket.cftid) === 'LD';
    if (!isPart || isDuplicate) this.countReturned(request);
    if (isDuplicate) {
      this.tellIfComplete();
      return;
    }
    if (bucket) this.queuedCftIds.delete(bucket.cftid);
    for (const key of namesOf(request)) this.quadTree.updateTree(key, 'LD');
    if (answer && hasRows(answer)) this.store(request, this.process(answer, shapes, view.params));
    else {
      this.leaveOut(request);
      for (const key of namesOf(request)) this.quadTree.updateTree(key, 'NB');
      if (this.view) this.tell(view, { newBucket: true });
    }
    if (!isPart) return;
    this.giveBack(request);
    this.countReturned(request);
    if (this.view) this.tell(view, { newBucket: true, error: ERROR_MESSAGE_SERVER });
  }

  /** Gives the rows their geometries, and runs them through the layer's processors. */
  private process(answer: ServerJSON, shapes: FlatShapes | null, params: ViewRequest): ServerJSON {
    for (const rows of Object.values(getJSONRow(answer))) {
      rows.forEach((row: BucketRow, i) => {
        if (shapes && typeof row.GEOMETRY !== 'string') putShape(row, shapes, i);
        else adoptGeometry(row);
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
    if (bucket) {
      if (rows.length) this.dataHash[bucket.cftid] = answer as Bucket;
      const stored = rows.length ? (answer as Bucket) : null;
      if (this.view) this.tell(view, { bucket: stored, key: bucket.cftid, newBucket: true });
      return;
    }
    const rowsByKey = new Map<unknown, BucketRow[]>(keys!.map((key) => [key, []]));
    for (const row of rows) rowsByKey.get(row._CFTID)?.push(row);
    const found = keys!.filter((key) => {
      const own = rowsByKey.get(key)!;
      if (own.length) this.dataHash[key] = buildJsonResponse(dataResourceName || resourceName, own) as Bucket;
      else this.quadTree.updateTree(key, 'NB');
      return own.length > 0;
    });
    if (!this.view) return;
    for (const key of found) this.tell(view, { bucket: this.dataHash[key], key, newBucket: true });
    if (!found.length) this.tell(view, { newBucket: true });
  }

  private failBuckets(request: BucketRequest): void {
    if (request.cacheState !== this.cacheState) return;
    this.leaveOut(request);
    this.countReturned(request);
    this.giveBack(request);
    if (this.view) this.tell(request.view, { newBucket: true, error: ERROR_MESSAGE_SERVER });
  }

  /** The next view asks again for what the request should have brought. */
  private giveBack({ bucket, keys }: BucketRequest): void {
    if (bucket) {
      this.queuedCftIds.delete(bucket.cftid);
      this.quadTree.updateTree(bucket.cftid, 'NL');
    }
    for (const key of keys ?? []) this.quadTree.updateTree(key, 'SP');
  }

  /** The current view has less to draw than it counted on. */
  private leaveOut(request: BucketRequest): void {
    if (request.view === this.view) this.timesToRender--;
    else this.timesToRender -= namesOf(request).filter((key) => this.bucketsInView.has(key)).length;
  }

  // The cache.

  /** Drops the buckets that were in no view for longest. */
  private evict(): void {
    const { defaultParams } = StreamingDataManager;
    this.minthreshold ??= defaultParams.minthreshold;
    this.maxthreshold ??= defaultParams.maxthreshold;
    if (Object.keys(this.dataHash).length <= this.maxthreshold) return;
    const loaded = this.quadTree.getCftIdArray().sort((a, b) => a.value - b.value);
    const kept = Math.max(this.bucketsInView.size, this.minthreshold);
    for (const { key } of loaded.slice(0, Math.max(0, loaded.length - kept))) {
      delete this.dataHash[key];
      this.quadTree.updateTree(key, 'NL');
    }
    // Buckets of which only a part came.
    for (const key in this.dataHash) {
      const isLoaded = key === CATCH_ALL || this.quadTree.getStatus(key) === 'LD';
      if (!isLoaded && !this.bucketsInView.has(key)) delete this.dataHash[key];
    }
  }

  clearCache(): void {
    this.cacheState++;
    this.startRound();
    this.numOfCallbacksToSend = 0;
    this.numOfCallbacksSent = 0;
    this.queuedCftIds.clear();
    this.quadTree = new QuadTree();
    this.dataHash = Object.create(null);
    this.recordHash = Object.create(null);
    this.dataHash[CATCH_ALL] = emptyCatchAll();
    this.bucketsInView.clear();
    this.closeWebWorker();
  }

  closeWebWorker(): void {
    this.reader.close();
  }

  /** Forgets what is out. What the map shows and what hasn't come yet is asked for again at the next view. */
  resetRequests(): void {
    this.startRound();
    this.view = null;
    if (!this._map) return;
    for (const key of this.quadTree.getNodesByBBox(getBounds(this._map)).arrayLG) {
      this.quadTree.updateTree(key, 'NL');
      this.queuedCftIds.delete(key);
    }
  }

  // Records of the device, and looking records up.

  /** Adds a row to the catch-all bucket, and its record to the table of records. */
  addRecordCA(row: BucketRow | null | undefined, record?: Record | null): void {
    if (row) {
      adoptGeometry(row);
      const { Results } = this.getCatchAll().Response;
      const rows = rowsOf(this.getCatchAll());
      rows.push(row);
      Results.Data = { Row: rows.length === 1 ? row : rows };
      Results.totalRecords = rows.length;
    }
    if (record) this.recordHash[String(record.getKey())] = record;
  }

  removeRecord(keyName: string, keyValue: unknown, cftid?: string | null): boolean {
    delete this.recordHash[String(keyValue)];
    const remove = (bucket: Bucket | null) => {
      const rows = rowsOf(bucket);
      const index = rows.findIndex((row) => isSame(row[keyName], keyValue));
      if (!bucket || index < 0) return false;
      const rest = rows.filter((_row, i) => i !== index);
      const { Results } = bucket.Response;
      Results.Data = { ...Results.Data, Row: rest.length > 1 ? rest : (rest[0] ?? null) };
      Results.totalRecords = Number(Results.totalRecords) - 1;
      return true;
    };
    return remove(this.getCatchAll()) || (cftid ? remove(this.getBucketById(cftid)) : false);
  }

  getBucketById(id: string | null | undefined): Bucket | null {
    const key = id && this.quadTree.getCftId(id);
    return (key && this.dataHash[key]) || null;
  }

  getBucketsById(id: string): Bucket[] | null {
    const keys = this.quadTree.getCftIds(id);
    return keys.length ? keys.flatMap((key) => this.dataHash[key] ?? []) : null;
  }

  /** The buckets that may hold what is drawn at a place, the catch-all last. */
  getBucketsByPosition(position: Geometry): Bucket[] {
    const bounds = position.getBounds();
    const found = Object.keys(this.renderedBuckets).filter(
      (key) => key !== CATCH_ALL && this.dataHash[key] && this.quadTree.getNode(key).meets(bounds),
    );
    return [...found, CATCH_ALL].map((key) => this.dataHash[key]);
  }

  /** The first row with that value, else the first one that links to it, as a list; null without one. */
  getRecordByField(cftid: string, value: unknown, fieldName: string): BucketRow[] | null {
    const rows = (this.getBucketsById(cftid) ?? []).flatMap(rowsOf);
    for (const name of [fieldName, `${fieldName}_FK`]) {
      const row = rows.find((candidate) => isSame(candidate[name], value));
      if (row) return [row];
    }
    return null;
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
    for (const record of records?.toArray() ?? []) this.recordHash[String(record.getKey())] = record;
  }
}

/** The quadkeys that a request asked for. */
function namesOf({ bucket, keys }: BucketRequest): string[] {
  return bucket ? [bucket.cftid] : (keys ?? []);
}

function emptyCatchAll(): Bucket {
  const answer = new RecordSet([KEY_FIELD], CATCH_ALL_FIELDS).toServerJSON() as Bucket;
  Object.assign(answer.Response.Results, { datasource: CATCH_ALL, Data: { Row: null }, totalRecords: 0 });
  return answer;
}
