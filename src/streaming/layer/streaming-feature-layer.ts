import { sizeCanvas } from '../../drawing/surface/density.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { registryOf } from '../../foundation/registries/application-objects.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { getFit, latLongToPix, pixToLatLong, TILE_SIZE } from '../../geometry/earth/quadkeys.ts';
import { Point } from '../../geometry/point.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { getBounds, getCenter } from '../../map/facade/view.ts';
import type { LayerParameters } from '../../map/layers/server-layer.ts';
import { WmsLayer } from '../../map/layers/wms-layer.ts';
import type { QelMap } from '../../map/object/types.ts';
import { beginDrawing } from '../../platform/line/line.ts';
import { Retry } from '../../platform/line/retry.ts';
import type { HandlerId } from '../../platform/map-control/types.ts';
import { buildJsonResponse } from '../../records/answers/answer-rows.ts';
import type { Record } from '../../records/record.ts';
import { type LayerState, LayerStates, VisibilityStates } from '../../resources/layer-states.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';
import { checkStyleFields } from '../../styles/layers/style-fields.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { type Bucket, type BucketRow, boxOf, rowsOf } from '../bucket-row.ts';
import type { DisplayCache, PixelView } from '../collisions/display-cache.ts';
import { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import { type Area, without } from '../renderer/canvas-place.ts';
import { CanvasRenderer, type FixedView, type RecordCanvas } from '../renderer/canvas-renderer.ts';
import type { BucketMetadata, ViewBox } from '../types.ts';
import { CanvasOverlay, type DrawingOrder, type Frame, frameOfMap, MARGIN } from './canvas-overlay.ts';
import { DEFAULT_FIELDS, fieldListOf } from './field-list.ts';
import { type HeatSettings, HeatSurface, heatSettingsOf } from './heatmap.ts';
import { RecordEdits } from './record-edits.ts';
import { type Piece, WorkQueue } from './work-queue.ts';

/** Level of the tiles by which a view is asked for, when nobody names another. */
const MIN_ALLOWED_CFTID_LEVEL = 11;
/** Milliseconds after a change of zoom until the view is drawn anew: another one may follow. */
const ZOOM_SETTLED = 100;
/** Milliseconds until a print is drawn. */
const PRINT_DELAY = 500;

const NOT_VISIBLE = 'Layer is not visible.';
const RENDERING_DISABLED = 'Layer rendering is disabled.';
const TOO_MANY_BUCKETS = 'Zoom in or refine search.';
const OUT_OF_ZOOM_RANGE = 'Zoom in to view results.';
const OUT_OF_BOUNDS = 'Layer is out of bounds.';
const RETRY = 'Retry search.';

/** What is drawn without a map. */
export interface PrintView extends FixedView, PixelView {
  /** Pixels of the canvas for each of the view; one unless told otherwise. */
  density?: number;
}

/** What the finished parts of a layer's canvas were made of. */
interface Drawn {
  /** The rows by quadkey; the cache replaces a list that changes. */
  rows: Map<string, unknown>;
  rules: unknown;
  overrides: unknown;
}

/** What one drawing of the view has come to. Late news of an earlier one change nothing any more. */
interface Round {
  order: DrawingOrder;
  center: PlanePoint;
  /** Buckets that were given to the renderer, and those that it has finished. */
  handed: number;
  finished: number;
  /** The buckets have been asked for. What was on the device is there by then. */
  isAsked: boolean;
  /** The canvas is on show. */
  isPresented: boolean;
  /** Records that are on show are only read anew, and stay until all have come. */
  isRenewal: boolean;
  /** Where records are drawn as a density. */
  heat: HeatSurface | null;
  /** Where symbols get out of each other's way. */
  places: DisplayCache | null;
  /** A part of the view couldn't be had. */
  error: string | null;
  drawn: Drawn;
  /** The map is filled first, and what lies beyond its edges comes after that. */
  isViewFirst: boolean;
  /** The work that is left when the map is full. */
  margins: Piece[];
}

/**
 * Shows one streamed resource: asks for the buckets of each new view, and draws their records on a canvas over the map.
 * Only its first reference is drawn.
 */
export class StreamingFeatureLayer extends WmsLayer {
  static readonly DEFAULT_FIELDS = DEFAULT_FIELDS;
  static readonly CanvasOverlay = CanvasOverlay;

  declare _resourceReferences: SFLResourceReference[];
  declare overlay: CanvasOverlay | null;
  /** Quadkeys of the buckets that the present view shows. */
  declare idCache: { [cftid: string]: true };
  /** The view has been announced as complete, or as refused. */
  declare displayCompleted: boolean | undefined;
  /** No more buckets come for the view. */
  declare endSignalReturned: boolean;
  declare imgSuccess: boolean | undefined;
  /** The corners of the drawn view. */
  declare latlongMin: { latitude: number; longitude: number } | null;
  declare latlongMax: { latitude: number; longitude: number } | null;
  /** Beyond it nothing is drawn; the northern edge stands in `yMin`. */
  declare boundary: ViewBox | null;
  declare onload: (() => void) | null;
  /** The view of a print, which takes the place of the map. */
  declare mapView: PrintView | null;
  declare _printCanvas: RecordCanvas | null;
  declare clearTime: ReturnType<typeof setTimeout> | undefined;
  /** For who asks. What outlines a chosen record is the style file of the layer that shows it (`map/selection/`). */
  declare HILITE_COLOR: string;
  declare SELECT_COLOR: string;
  declare renderGroup: number | undefined;
  /** Taking a record off the layer draws it anew. */
  declare deleteOnEditRefresh: boolean;

  /** Pixels and darkness of a record's disc in a density surface; each bucket takes them anew from its style. */
  declare radius: number | undefined;
  declare intensity: number | undefined;

  declare _renderer: CanvasRenderer;
  declare _work: WorkQueue;
  declare _retry: Retry;
  declare _round: Round | null;
  declare _drawn: Drawn | null;
  /** Symbols and labels reach beyond the ground of their records, and can't be drawn in parts. */
  declare _hasSymbols: boolean;
  /** The next drawing shows the same place with records that were read anew. */
  declare _isRenewal: boolean;
  /** The zoom level of what is drawn. */
  declare _drawnZoom: number;
  declare _mapHandlers: HandlerId[];
  /** What waits for the style and the description of the resource; a new wish takes the place of an old one. */
  declare _preparation: object | null;
  declare _appObject: ObjectRegistry | null;
  declare _edits: RecordEdits;
  /** Lets the images of other layers come, which wait while this one is drawn at a new zoom. */
  declare _endDrawing: (() => void) | undefined;

  constructor(
    tagOrXml?: string | Element | null,
    connectionId?: string | null,
    params?: LayerParameters | null,
    map?: QelMap | null,
  ) {
    super(tagOrXml, connectionId, params, map);
    if (!tagOrXml && !params?.id) this.id = `StreamingFeatureLayer${getGuid()}`;
  }

  override _setDefaults(): void {
    super._setDefaults();
    this.idCache = {};
    this.displayCompleted = false;
    this.endSignalReturned = false;
    this.latlongMin = null;
    this.latlongMax = null;
    this.boundary = null;
    this.onload = null;
    this.mapView = null;
    this._printCanvas = null;
    this.HILITE_COLOR = '#FFFF00';
    this.SELECT_COLOR = '#00FF00';
    this._renderer = new CanvasRenderer();
    this._work = new WorkQueue(() => this._showDrawn());
    this._retry = new Retry(() => this._drawView());
    this._renderer.whenSymbolIsLost = () => this._retry.failed();
    this._renderer.whenSymbolHasCome = () => {
      if (this._round?.isPresented) this.overlay?.show();
    };
    this._round = null;
    this._isRenewal = false;
    this._drawn = null;
    this._hasSymbols = true;
    this._drawnZoom = 0;
    this._mapHandlers = [];
    this._preparation = null;
    this._appObject = null;
    this.deleteOnEditRefresh = true;
    this._edits = new RecordEdits(this);
  }

  override getClassName(): string {
    return 'StreamingFeatureLayer';
  }

  override _className(): string {
    return `Qel.Layer.${this.getClassName()}`;
  }

  override _referenceClass(): typeof SFLResourceReference {
    return SFLResourceReference;
  }

  override hasCache(): boolean {
    return true;
  }

  override getLayerState(): LayerState {
    return this._resourceReferences.some(({ tooltip }) => tooltip) ? LayerStates.HOT : LayerStates.COLD;
  }

  setViewBounds(bounds: ViewBox | null): void {
    this.boundary = bounds;
  }

  getCanvas(): HTMLCanvasElement | null {
    return this._printCanvas ?? this.overlay?.canvas ?? null;
  }

  setAppObj(applicationObjects: ObjectRegistry | null): void {
    this._appObject = applicationObjects;
    this._renderer.setAppObj(applicationObjects);
  }

  getAppObj(): ObjectRegistry | null {
    return this._appObject;
  }

  clearCanvases(): void {
    this._clear();
  }

  clearCache(onlyIfDirty?: boolean): void {
    this._resourceReferences[0]?.clearCache(onlyIfDirty);
  }

  getRecordByPosition(position: PlanePoint): BucketRow | null {
    const [first] = this._resourceReferences;
    return first?.isVisible(this._map) ? (first.getRecordByPosition(position, this._map!) ?? null) : null;
  }

  // Printing: one fixed view, drawn on a canvas of its own.

  scale(mapView: PrintView): void {
    this.mapView = mapView;
    this._renderer.setMapView(mapView);
  }

  setZoomLevel(zoom: number): void {
    this._drawnZoom = zoom;
  }

  /** Draws the print after so many milliseconds. Its end is told by `onload` and "onDisplayComplete". */
  init(timeoutTime: number = PRINT_DELAY): void {
    clearTimeout(this.clearTime);
    this.clearTime = setTimeout(() => this._drawView(), timeoutTime);
  }

  _beginPrint({ xMin, yMax, width, height, density = 1 }: PrintView): DrawingOrder {
    const canvas = document.createElement('canvas');
    const context = canvas.getContext('2d')!;
    sizeCanvas(canvas, width, height, density);
    context.resetTransform();
    this._printCanvas = Object.assign(canvas, { context, density });
    const pixel = latLongToPix(xMin, yMax, this._drawnZoom);
    const corner = { x: pixel.x - 0.5, y: pixel.y - 0.5 };
    const whole = { left: 0, top: 0, width: canvas.width, height: canvas.height };
    const order = { canvas: this._printCanvas, whole, open: () => {} };
    return { ...order, corner, zoom: this._drawnZoom, kept: null, view: null };
  }

  // Edited records.

  /** Shows a record that isn't on the data service yet. */
  addRecordToCache(record: Record): void {
    try {
      this._edits.take(record, 'Insert');
    } catch (failure) {
      error(`Adding to cache failed. ${failure}`);
    }
  }

  deleteRecordFromCache(record: Record): void {
    try {
      this._edits.remove(record);
    } catch (failure) {
      error(`Removing from catch failed. ${failure}`);
    }
  }

  /** Draws the present view anew, if the layer is on show. */
  redraw(): void {
    this._round?.places?.removeLayer(this);
    if (this.overlay) this._drawView();
  }

  /** Reads the records of the present view anew. What is on show stays until all of them have come. */
  renew(): void {
    this._resourceReferences[0]?.clearCache();
    this._isRenewal = true;
    this.redraw();
  }

  // On the map.

  override addChild(...args: Parameters<WmsLayer['addChild']>): void {
    super.addChild(...args);
    if (this._resourceReferences.at(-1)?.heatmap) this.renderGroup = 3;
  }

  override _joinMap(map: QelMap): void {
    super._joinMap(map);
    this.setAppObj(registryOf(map) ?? null);
    this._renderer.setMapObj(map);
    this.createEvents();
  }

  override _removeEntity(map?: QelMap): boolean {
    const wasThere = super._removeEntity(map);
    this.clearEvents();
    this._renderer.setMapObj(null);
    this._edits.stop();
    if (wasThere && !isMarkLayer(this)) {
      this._resourceReferences[0]?.getDataManager().closeWebWorker();
      this.clearCache();
    }
    return wasThere;
  }

  /** Follows the map. */
  createEvents(): void {
    const map = this._map;
    if (!map || this._mapHandlers.length) return;
    this._mapHandlers = [
      // Its end will draw what the end before it would have drawn.
      addCallback(map, 'viewchangestart', () => clearTimeout(this.clearTime)),
      // Painting on a large canvas costs more than one frame, so it waits until the finger stands still.
      addCallback(map, 'viewchange', () => this._work.rest()),
      addCallback(map, 'viewchangeend', () => this._followView()),
      addCallback(map, 'resizeend', () => this._followView()),
    ];
  }

  clearEvents(): void {
    for (const handler of this._mapHandlers.splice(0)) removeCallback(handler);
  }

  /** The finger that has just left the map, or taps it again, comes first. */
  _followView(): void {
    clearTimeout(this.clearTime);
    const pause = this._map?.getZoom() === this._drawnZoom ? 0 : ZOOM_SETTLED;
    this._endDrawing?.();
    const [first] = this._resourceReferences;
    // Before the first records have come, the images have the line for themselves.
    const isRedrawn = pause > 0 && this._drawnZoom > 0;
    const isDrawn = isRedrawn && !first?.disableServerCalls && first?.isVisible(this._map);
    this._endDrawing = isDrawn ? beginDrawing() : undefined;
    this.clearTime = setTimeout(() => this._drawView(false, true), pause);
  }

  override draw(): void {
    if (this._isAdded) this.refresh();
  }

  override askAgain(): void {
    if (this._isAdded) this._drawView();
  }

  /** Draws the layer anew, or takes it off the map; asked for from inside, only when a setting has changed. */
  override refresh(isInternal?: boolean, disableCacheClear?: boolean): void {
    const [first] = this._resourceReferences;
    if (!first || !this._isAdded) return;
    if (isInternal && !first._isDirty && this.overlay) return;
    this._drawView(disableCacheClear);
    if (!isInternal) this._observers.notify('onDrawStart');
  }

  /** @param isMoved nothing has changed but the view, so what is drawn already may be kept */
  _drawView(disableCacheClear?: boolean, isMoved = false): void {
    clearTimeout(this.clearTime);
    this._retry.stop();
    this.displayCompleted = false;
    const map = this._map;
    const [first] = this._resourceReferences;
    if (!first || (!map && !this.mapView)) return;
    if (map ? first.isVisible(map) : first.visibilityPreference) {
      this._prepare(first, () => this._drawBuckets(map, first, isMoved));
      return;
    }
    this._dropOverlay();
    this._edits.stopEditing();
    if (first.visibilityPreference === false && !disableCacheClear) first.clearCache();
    first.statisticData = { count: 0 };
    this._complete(true, null);
  }

  override _dropOverlay(): void {
    clearTimeout(this.clearTime);
    this._endDrawing?.();
    this._retry.stop();
    this._preparation = null;
    this._round = null;
    this._work.clear();
    this._renderer.cancel();
    this.idCache = {};
    super._dropOverlay();
  }

  /** Whether the overlay may be seen at all. Being switched off takes it away by itself. */
  _isDrawable(): boolean {
    const state = this._resourceReferences[0]?.getVisibilityState(this._map);
    return state !== undefined && state <= VisibilityStates.PREFERRED_INVISIBLE;
  }

  /** Calls back when it is known how to draw: at once, once that is so. */
  _prepare(reference: SFLResourceReference, draw: () => void): void {
    const preparation = {};
    this._preparation = preparation;
    let left = 3;
    const take = (answer: unknown) => {
      if (this._preparation !== preparation) return;
      if (!answer) {
        this._preparation = null;
        this._complete(false, RETRY);
        this._retry.failed();
      } else if (--left === 0) {
        checkStyleFields(reference);
        draw();
      }
    };
    reference.getLdr(take);
    reference.gatherUserScripts((failure) => take(!failure));
    const resource = reference.getResource(reference.resourceName);
    const isDescribed = !resource || reference.clientOnly || reference.disableServerCalls;
    if (isDescribed || resource.getMetadata()) take(true);
    else resource.loadResourceMetadata(take);
  }

  // Drawing a view.

  _overlayOn(map: QelMap): CanvasOverlay {
    if (!this.overlay) {
      this.overlay = new CanvasOverlay(
        map,
        this.id,
        this.zIndex,
        () => this._isDrawable(),
        this.isAboveLabels(),
      );
      this._imgTag = this.overlay.element;
      this.onSetHtmlElement(map, this.overlay);
    }
    return this.overlay;
  }

  /** What of the map is drawn on. Records that the app brings are few: a small canvas is there much faster. */
  _frameOn(map: QelMap, reference: SFLResourceReference): Frame {
    const whole = frameOfMap(map);
    if (!reference.disableServerCalls) return whole;
    const boxes = rowsOf(reference.getDataManager().getCatchAll()).flatMap((row) => boxOf(row) ?? []);
    const corners = boxes.flatMap(({ xMin, yMin, xMax, yMax }) => [
      latLngToPixel(map, new Point(xMin, yMax), PixelReference.Control),
      latLngToPixel(map, new Point(xMax, yMin), PixelReference.Control),
    ]);
    const within = (value: number, start: number, length: number) =>
      Math.min(Math.max(value, start), start + length);
    const xs = corners.map(({ x }) => x);
    const ys = corners.map(({ y }) => y);
    const left = within(Math.floor(Math.min(...xs)) - MARGIN, whole.left, whole.width - 1);
    const top = within(Math.floor(Math.min(...ys)) - MARGIN, whole.top, whole.height - 1);
    const right = within(Math.ceil(Math.max(...xs)) + MARGIN, left + 1, whole.left + whole.width - left - 1);
    const bottom = within(Math.ceil(Math.max(...ys)) + MARGIN, top + 1, whole.top + whole.height - top - 1);
    return { left, top, width: right - left, height: bottom - top };
  }

  /** What finds room for the symbols of this layer, where that is wanted. */
  _placesFor(reference: SFLResourceReference): DisplayCache | null {
    if (!reference.pointCollision || isMarkLayer(this)) return null;
    return this._appObject?.getObjectByName(this._map ? 'displayCache' : 'printDisplayCache') ?? null;
  }

  /** Whether what is drawn would be drawn alike again. */
  _isDrawnValid(reference: SFLResourceReference): boolean {
    const { _drawn: drawn } = this;
    if (!drawn || reference.disableServerCalls || reference.displayFilters?.length) return false;
    if (drawn.rules !== reference._ldr || drawn.overrides !== reference.attr('styleOverrides')) return false;
    const buckets = reference.getDataManager().getHashTable();
    return [...drawn.rows].every(([key, rows]) => buckets[key]?.Response.Results.Data === rows);
  }

  _drawBuckets(map: QelMap | null, reference: SFLResourceReference, isMoved = false): void {
    this._renderer.cancel();
    this._work.clear();
    reference.attr('fields', fieldListOf(reference));
    const isHeatmap = reference._ldr?.Type === 'HEATPOINT';
    if (reference._ldr?.Type && Boolean(reference.heatmap) !== isHeatmap)
      reference.attr('heatmap', isHeatmap);
    if (!reference.disableServerCalls) reference.followResource();
    reference.clearCache(true);
    this._clean();
    reference.recordsInView = [];
    reference.statisticData = { count: 0 };
    this.idCache = {};
    this.endSignalReturned = false;

    if (map) this._edits.start();

    const view: ViewBox = map ? getBounds(map) : this.mapView!;
    const center = map ? getCenter(map) : new Point((view.xMin + view.xMax) / 2, (view.yMin + view.yMax) / 2);
    const order = map
      ? this._overlayOn(map).begin(this._frameOn(map, reference), isMoved && this._isDrawnValid(reference))
      : this._beginPrint(this.mapView!);
    this._drawnZoom = order.zoom;
    const heat = reference.heatmap ? new HeatSurface(order) : null;
    const places = this._placesFor(reference);
    const isWhole = heat || places || this._hasSymbols || reference.displayFilters?.length;
    const round: Round = {
      order,
      center,
      handed: 0,
      finished: 0,
      isAsked: false,
      isPresented: false,
      isRenewal: this._isRenewal,
      heat,
      places,
      error: null,
      drawn: { rows: new Map(), rules: reference._ldr, overrides: reference.attr('styleOverrides') },
      isViewFirst: order.view !== null && !isWhole,
      margins: [],
    };
    this._round = round;
    this._isRenewal = false;

    const { keys, bounds } = this._tilesInView(view, order.zoom, reference);
    if (keys.length === 0 || this._isBeyondBoundary(view)) {
      this._clear();
      this._complete(true, OUT_OF_BOUNDS);
      return;
    }
    const placed = round.places?.getVisibleRecords(this, keys) ?? [];
    if (placed.length) {
      round.handed++;
      const bucket = buildJsonResponse(reference.resourceName, placed as any) as Bucket;
      this._work.add(this._drawingOf(round, reference, bucket, ''));
    }
    reference.getDataDensity(
      keys,
      bounds,
      center,
      order.zoom,
      (bucket, cftid, _bounds, override, _center, _zoom, endSignal, _newBucket, failure) => {
        if (this._round !== round) return;
        if (endSignal) this.endSignalReturned = true;
        this._takeBucket(round, reference, bucket, cftid, override, failure ?? null);
      },
      map,
      this._appObject,
    );
    round.isAsked = true;
    if (this._round === round) this._work.run();
  }

  /** The tiles that the drawn view touches, and its box in degrees. */
  _tilesInView(
    view: ViewBox,
    zoom: number,
    reference: SFLResourceReference,
  ): { keys: string[]; bounds: ViewBox } {
    const metadata: BucketMetadata | null = reference
      .getResource(reference.resourceName)
      ?.getMetadata() as BucketMetadata | null;
    const level = Number(reference.queryLevel) || Number(metadata?.QueryLevel) || MIN_ALLOWED_CFTID_LEVEL;
    const given = this._map ? reference._inclusionGeometries() : null;
    const boxes: ViewBox[] = given ? given.map((geometry) => geometry.getBounds()) : [view];
    const margin = given || !this._map ? 0 : MARGIN;
    const keys = new Set<string>();
    let bounds: ViewBox = view;
    for (const { xMin, yMin, xMax, yMax } of boxes) {
      const cornersAt = (atLevel: number) => {
        const northwest = latLongToPix(xMin, yMax, atLevel);
        const southeast = latLongToPix(xMax, yMin, atLevel);
        return [
          northwest.x - margin,
          northwest.y - margin,
          southeast.x + margin,
          southeast.y + margin,
        ] as const;
      };
      for (const key of getFit(...cornersAt(level), TILE_SIZE, level)) keys.add(key);
      const [west, north, east, south] = cornersAt(zoom);
      this.latlongMin = pixToLatLong(west, north, zoom);
      this.latlongMax = pixToLatLong(east, south, zoom);
      if (given) continue;
      bounds = {
        xMin: this.latlongMin.longitude,
        yMin: this.latlongMax.latitude,
        xMax: this.latlongMax.longitude,
        yMax: this.latlongMin.latitude,
      };
    }
    return { keys: [...keys], bounds };
  }

  _isBeyondBoundary({ xMin, yMin, xMax, yMax }: ViewBox): boolean {
    const { boundary } = this;
    if (!boundary) return false;
    return xMin < boundary.xMin || xMax > boundary.xMax || yMax > boundary.yMin || yMin < boundary.yMax;
  }

  _takeBucket(
    round: Round,
    reference: SFLResourceReference,
    bucket: Bucket | null,
    cftid: string | null,
    isStopped: boolean,
    failure: string | null,
  ): void {
    const isTooMuch = reference.getTimesToRender() > reference.getMaxTimesToRender();
    if (failure === RETRY) {
      // What is drawn stays, and the rest is asked for again.
      round.error = failure;
      this._retry.failed();
    } else if (isStopped || reference.disableRendering || isTooMuch || failure) {
      if (reference.disableRendering || isTooMuch || failure) this._clear();
      if (reference.disturbQueries || this.endSignalReturned) this._complete(false, failure);
      return;
    }
    if (bucket && cftid && !this.idCache[cftid]) {
      this.idCache[cftid] = true;
      round.handed++;
      const draw = (drawn: Bucket) => {
        this._work.add(this._drawingOf(round, reference, drawn, cftid));
        if (round.isAsked) this._work.run();
      };
      if (round.places) round.places.placeBucket(this, bucket, cftid, draw, this._map ? null : this.mapView);
      else draw(bucket);
      return;
    }
    // Buckets that come within the view's request are drawn together.
    if (round.isAsked) this._work.run();
  }

  /** The work of drawing one bucket. */
  _drawingOf(round: Round, reference: SFLResourceReference, bucket: Bucket, cftid: string): Piece {
    const { canvas, whole, open, corner, zoom, kept } = round.order;
    const rows = bucket.Response.Results.Data;
    const isKept = kept !== null && this._drawn?.rows.get(cftid) === rows;
    round.drawn.rows.set(cftid, rows);
    const finish = () => {
      round.finished++;
      this._checkCompletion(round);
    };
    const { heat } = round;
    if (heat) {
      return () => {
        const [first] = rowsOf(bucket);
        if (!first) finish();
        else {
          reference.allocateSymbolizer(first, null, (symbolizer) => {
            if (symbolizer)
              heat.addBucket(bucket, this.calculateRadiusAndIntensity(symbolizer.renderingProperty));
            finish();
          });
        }
        return false;
      };
    }
    const drawIn = (areas: Area[] | null, begin?: () => void): Piece => {
      let draw: Piece | undefined;
      return () => {
        if (!draw) {
          begin?.();
          if (rowsOf(bucket).length) open();
          draw = this._renderer.inParts(
            bucket,
            reference,
            cftid,
            canvas,
            zoom,
            corner,
            finish,
            round.center,
            areas,
          );
        }
        return draw();
      };
    };
    const reopen = isKept ? undefined : () => this.overlay?.reopen();
    const missing = isKept ? without(whole, kept) : null;
    if (!round.isViewFirst) return drawIn(missing, reopen);
    const view = round.order.view!;
    round.margins.push(drawIn((missing ?? [whole]).flatMap((area) => without(area, view))));
    return drawIn(isKept ? without(view, kept) : [view], reopen);
  }

  /** Whatever there was to draw is drawn. A density shows only when all records are in it, and so does what is on show already. */
  _showDrawn(): void {
    const round = this._round;
    if (!round) return;
    const isWhole = this.endSignalReturned && round.handed === round.finished;
    if (!round.isPresented && (isWhole || !(round.heat || round.isRenewal))) {
      round.isPresented = true;
      round.heat?.finish();
    }
    if (round.isPresented) this.overlay?.show();
    // Records that come over the line may take long.
    if (!this._resourceReferences[0]?.getDataManager().readsDevice) this._endDrawing?.();
    this._checkCompletion(round);
  }

  _clear(): void {
    this.idCache = {};
    this._work.clear();
    if (this._round) {
      this._round.margins = [];
      // A bucket may be drawn in part, and its path would come with the next one.
      this._renderer.flush(this._round.order.canvas);
    }
    this.overlay?.clear();
    this._printCanvas?.context.clearRect(0, 0, this._printCanvas.width, this._printCanvas.height);
  }

  // How it ended.

  _checkCompletion(round: Round): void {
    if (round !== this._round || !round.isPresented || !this.endSignalReturned) return;
    if (round.handed !== round.finished) return;
    const { order, margins } = round;
    const hadSymbols = this._hasSymbols;
    this._hasSymbols = order.canvas.hasSymbols === true;
    if (margins.length && this._hasSymbols && !hadSymbols) {
      this._drawView();
      return;
    }
    const shown = this.overlay?.show();
    this.overlay?.finish(order, margins.length ? order.view! : order.whole);
    this._drawn = round.drawn;
    if (!round.error) this._retry.succeeded();
    this._complete(!round.error, round.error);
    if (margins.length) shown?.then(() => this._drawMargins(round));
  }

  /** The map is full and on show. */
  _drawMargins(round: Round): void {
    if (round !== this._round) return;
    const pieces = round.margins.splice(0);
    round.handed += pieces.length;
    for (const piece of pieces) this._work.add(piece);
    this._work.run();
  }

  /** Tells once how the drawing of a view ended. */
  _complete(success: boolean, failure: string | null): void {
    if (this.displayCompleted) return;
    this.displayCompleted = true;
    this._endDrawing?.();
    this._notify('onStartValidate');
    const [first] = this._resourceReferences;
    let message: string | null = null;
    if (first) {
      first.statisticData = { ...first.statisticData, name: first.resourceName };
      const zoom = this._map?.getZoom() ?? this._drawnZoom;
      const { min, max } = first.zoomRange;
      if (!first.visibilityPreference) message = NOT_VISIBLE;
      if (first.disableRendering) message = RENDERING_DISABLED;
      if (first.getTimesToRender() > first.getMaxTimesToRender()) message = TOO_MANY_BUCKETS;
      if (zoom < min || zoom > max) message = OUT_OF_ZOOM_RANGE;
    }
    this.imgSuccess = success;
    this._notify('onDisplayComplete', { success, error: failure ?? message });
    this.onload?.();
  }

  // Density surfaces.

  calculateRadiusAndIntensity(properties: RenderingProperties): HeatSettings {
    const settings = heatSettingsOf(properties);
    this.radius = settings.radius;
    this.intensity = settings.intensity;
    return settings;
  }

  setHeatmapRadius(value: number): void {
    this.radius = value;
  }

  getHeatmapRadius(): number | undefined {
    return this.radius;
  }

  setHeatmapIntensity(value: number): void {
    this.intensity = value;
  }

  getHeatmapIntesity(): number | undefined {
    return this.intensity;
  }
}

/** Layers that only mark what others show, and keep their records when they leave the map. */
function isMarkLayer({ id }: StreamingFeatureLayer): boolean {
  return id === 'hiliteSFLayer' || id === 'selectSFLayer';
}
