/*
 * Gives the symbols and labels of a layer rectangles in pixels, apart from others of the same
 * reference, and keeps them in an R-tree for drawing and for taps. Rows come in through
 * placeBucket, which waits for their symbolizers, looks for room and answers with moved copies;
 * the rows in the tree keep their own geometry. The tree, the offsets and the placed buckets
 * depend on each other, so forgetting a layer or a zoom clears all three. After a pan,
 * getVisibleRecords shifts the rectangles and tells what is still drawn.
 */
import RBush from 'rbush';
import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import { LabelSymbolizer } from '../../drawing/symbolizers/label-symbolizer.ts';
import type { ServerRow } from '../../foundation/connection/types.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error } from '../../foundation/util/log.ts';
import { Point } from '../../geometry/point.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { getBounds, getCenter } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Hit, HitCallback, HitQuestion } from '../../map/selection/hits.ts';
import type { HandlerId } from '../../platform/map-control/types.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { buildJsonResponse } from '../../records/answers/answer-rows.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import type { PropertyChange } from '../../resources/resource-reference.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { type Bucket, type BucketRow, boxOf, rowsOf, shapeOf } from '../bucket-row.ts';
import { isArea, ShapeKind } from '../flat-shapes.ts';
import { distanceToLine, fingerAt, holdsPoint } from '../hits/find-records.ts';
import { BucketNode } from '../quad-tree.ts';
import type { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import { CATCH_ALL } from '../types.ts';
import { findFreePlace, overlap, type Rectangle } from './free-place.ts';

/** Pixels of a symbol whose size nobody tells, of the mark of one without room, and around a finger. */
const UNKNOWN_SIZE = 16;
const MARK_SIZE = 8;
const FINGER_SIZE = 5;

/** Places of interest share one symbol where they stand in line. */
const STACKED_REFERENCE = 'MX_ADMIN_TT_POI_POI_DEFAULT';

/** What stands at a rectangle of the map. */
export interface PlacedRecord {
  /**
   * The row as it came, not the moved copy: its geometry is the true ground, while the entry's
   * rectangle tells where it is drawn.
   */
  record: BucketRow;
  resRef: SFLResourceReference;
  /** False where there was no room. */
  visible: boolean;
}

/**
 * The rectangle is in pixels of the view, with x and y at its upper left corner. It holds only for
 * the centre that the cache has noted.
 */
interface Entry extends Rectangle {
  leaf: PlacedRecord;
  /** The names under which its place is known. */
  names: string[];
}

/** A view without a map, for printing. */
export interface PixelView {
  /**
   * The two methods must undo each other, since a place is shifted in pixels and then turned back
   * into degrees.
   */
  latLongToPixel(point: PlanePoint): PlanePoint;
  pixelToLatLong(pixel: PlanePoint): PlanePoint;
}

/** What of a layer the cache has to know. */
interface CollidingLayer {
  /**
   * Only the first of the layer's references counts here; its id is the key of all that is
   * remembered.
   */
  id: string;
  getResourceReferences(): unknown[];
}

/**
 * RBush expects minX to maxY on its items, but entries carry x, y, w and h. The box and both
 * comparisons are overridden together, as sorting and searching must go by the same edges.
 */
class RectangleTree extends RBush<Entry> {
  constructor() {
    super(5);
  }

  override toBBox({ x, y, w, h }: Entry) {
    return { minX: x, minY: y, maxX: x + w, maxY: y + h };
  }

  override compareMinX(a: Entry, b: Entry): number {
    return a.x - b.x;
  }

  override compareMinY(a: Entry, b: Entry): number {
    return a.y - b.y;
  }

  /**
   * RBush also finds entries that merely share an edge with the rectangle, so overlap has the last
   * word.
   */
  at({ x, y, w, h }: Rectangle): Entry[] {
    const touching = this.search({ minX: x, minY: y, maxX: x + w, maxY: y + h });
    return touching.filter((entry) => overlap(entry, { x, y, w, h }));
  }
}

/**
 * One context serves all measuring, so the font has to be set anew before each text.
 */
const scratch = document.createElement('canvas').getContext('2d')!;

function textWidth(text: unknown, font: string): number {
  scratch.font = font;
  return scratch.measureText(String(text)).width;
}

function sizeOf(symbolizer: Symbolizer, row: BucketRow): { w: number; h: number } {
  const { FONT_SIZE, SIZE, HEIGHT, FONT_FAMILY, LABEL_FIELD } = symbolizer.renderingProperty;
  // Reads "20px" as 20, and turns whatever has no leading number into 0, so that the fallbacks
  // after || take over.
  const whole = (value: unknown) => Number.parseInt(String(value), 10) || 0;
  const text = LABEL_FIELD ? row[LABEL_FIELD] : null;
  if (symbolizer instanceof LabelSymbolizer) {
    // Takes the size as points and makes pixels of it: 12 becomes 16. A missing size gives 0 and
    // so falls back to 16 as well.
    const h = Math.trunc((whole(FONT_SIZE ?? SIZE) * 4) / 3) || UNKNOWN_SIZE;
    return { w: textWidth(text ?? '', `${h}px ${FONT_FAMILY ?? 'sans-serif'}`), h };
  }
  // Stays 0 for anything but an image. Width then comes from the text, if the row has one, and
  // height from the default.
  const side = symbolizer instanceof ImageSymbolizer ? whole(SIZE) || whole(HEIGHT) || UNKNOWN_SIZE : 0;
  return {
    w: side || (text == null ? UNKNOWN_SIZE : textWidth(text, '10px sans-serif')),
    h: side || UNKNOWN_SIZE,
  };
}

/**
 * Finds room for the symbols and labels of all layers that ask for it, and remembers where each of them stands. Whoever
 * wants that registers one as "displayCache" with the objects of the map.
 */
export class DisplayCache {
  id: string | null = null;
  _appObj: ObjectRegistry | null = null;
  _map: QelMap | null = null;
  /**
   * Gets replaced and not emptied when the cache is cleared or the view is followed, so a tree
   * fetched earlier with getRTree may be out of date.
   */
  private tree = new RectangleTree();
  /** Degrees by which symbols stand beside their records, by reference and then by key or text. */
  private readonly offsets = new Map<string, Map<string, PlanePoint>>();
  /** Quadkeys of the buckets whose records have been placed, by reference. */
  private readonly placedBuckets = new Map<string, Set<string>>();
  /** The map's centre for which the rectangles hold. */
  private centre: PlanePoint | null = null;
  /**
   * Zoom for which the offsets and rectangles were worked out; null until the cache listens to the
   * map.
   */
  private zoom: number | null = null;
  private handlers: HandlerId[] = [];
  private readonly watched = new WeakSet<SFLResourceReference>();

  setMap(map: QelMap | null): void {
    this._map = map;
  }

  getRTree(): RBush<Entry> {
    return this.tree;
  }

  /**
   * The cast checks nothing: the tree must have the "at" method, as one from getRTree has.
   */
  setRTree(tree: RBush<Entry>): void {
    this.tree = tree as RectangleTree;
  }

  insert({ x, y, w, h }: Rectangle, leaf: PlacedRecord, names: string[] = []): boolean {
    // Zero and negative pixels are valid, since symbols may stand partly outside the view; just
    // null and undefined are refused.
    if ([x, y, w, h].some((value) => value == null) || !leaf?.record || !leaf.resRef) {
      error('cannot insert into displaycache - missing proper params');
      return false;
    }
    this.tree.insert({ x, y, w, h, leaf, names });
    return true;
  }

  /**
   * Includes the marks of records that found no room; "visible" tells them apart.
   */
  searchForCollision(rectangle: Rectangle): PlacedRecord[] {
    return this.tree.at(rectangle).map(({ leaf }) => leaf);
  }

  /** Takes a record out, at a pixel or wherever it stands; with a layer, all that is the layer's. */
  remove(
    record?: ServerRow | null,
    pixel?: PlanePoint | null,
    layer?: CollidingLayer | null,
  ): PlacedRecord[] {
    // A layer takes precedence: record and pixel are then ignored.
    if (layer) return this.removeLayer(layer);
    if (!record) return [];
    const near = pixel ? this.tree.at({ ...pixel, w: FINGER_SIZE, h: FINGER_SIZE }) : this.tree.all();
    // Compares by identity, so a moved copy, as placeBucket hands out, finds nothing.
    const gone = near.filter(({ leaf }) => leaf.record === record);
    for (const entry of gone) this.tree.remove(entry);
    return gone.map(({ leaf }) => leaf);
  }

  clear(): void {
    this.tree = new RectangleTree();
    // The empty tree is right for the view of now, and the next pan is measured from here. Offsets
    // and placed buckets are left alone; followZoom clears those itself.
    this.centre = this._map && getCenter(this._map);
    this.clearHighlight();
  }

  /** Forgets what a layer, or the reference with that id, has drawn. */
  removeLayer(layer: CollidingLayer | string): PlacedRecord[] {
    // A string is the id of a reference, whereas a layer object stands for its first reference.
    const id = typeof layer === 'string' ? layer : referenceOf(layer)?.id;
    if (!id) return [];
    // Unless both go with the rectangles, the layer's buckets would count as placed and get empty
    // answers, and its old names would be refused near other symbols.
    this.placedBuckets.delete(id);
    this.offsets.delete(id);
    const gone = this.tree.all().filter(({ leaf }) => leaf.resRef.id === id);
    for (const entry of gone) this.tree.remove(entry);
    return gone.map(({ leaf }) => leaf);
  }

  addCftId(layer: CollidingLayer, cftId: string): void {
    const id = referenceOf(layer)!.id;
    if (!this.placedBuckets.has(id)) this.placedBuckets.set(id, new Set());
    this.placedBuckets.get(id)!.add(cftId);
  }

  checkCftId(layer: CollidingLayer, cftId: string): boolean {
    return this.placedBuckets.get(referenceOf(layer)?.id ?? '')?.has(cftId) ?? false;
  }

  // Placing.

  /** Gives copies of the bucket's records that stand where there is room, each bucket's once. */
  placeBucket(
    layer: CollidingLayer,
    bucket: Bucket,
    cftId: string,
    callback: (placed: Bucket) => void,
    view?: PixelView | null,
  ): void {
    const reference = referenceOf(layer)!;
    const answer = (rows: BucketRow[]) => callback(buildJsonResponse(reference.resourceName, rows) as Bucket);
    const rows = rowsOf(bucket);
    // An empty answer is still an answer: the caller hears back even if there is nothing to draw
    // or the bucket was placed before.
    if (rows.length === 0 || this.checkCftId(layer, cftId)) {
      answer([]);
      return;
    }
    // Noted before the symbolizers arrive, so a second request for the bucket in the meantime
    // doesn't place its records twice.
    this.addCftId(layer, cftId);
    this.watch(reference);
    // One slot for each row, because symbolizers may come in any order. The answer keeps the order
    // of the bucket, without the rows that found no room.
    const placed: (BucketRow | null)[] = rows.map(() => null);
    const finishOne = countDown(rows.length, () => answer(placed.filter((row) => row !== null)));
    rows.forEach((row, i) => {
      reference.allocateSymbolizer(row, null, (symbolizer?: Symbolizer) => {
        if (symbolizer?.renderingProperty) placed[i] = this.place(reference, row, symbolizer, view ?? null);
        // Counts rows without a symbolizer too; otherwise the countdown would never end and the
        // caller would wait forever.
        finishOne();
      });
    });
  }

  private place(
    reference: SFLResourceReference,
    row: BucketRow,
    symbolizer: Symbolizer,
    view: PixelView | null,
  ): BucketRow | null {
    const anchor = anchorOf(row);
    if (!anchor) return null;
    const { x, y } = this.toPixel(anchor, view);
    const { w, h } = sizeOf(symbolizer, row);
    // Centres the rectangle on the anchor: a symbol of 20 by 20 at 100,100 begins at 90,90.
    const wanted = { x: x - w / 2, y: y - h / 2, w, h };
    const shift = this.findRoom(reference, row, symbolizer.renderingProperty, wanted);
    if (!shift) {
      // The mark keeps the record in the tree, but has no names and blocks nobody, since findRoom
      // shifts symbols only away from visible entries.
      this.insert({ x, y, w: MARK_SIZE, h: MARK_SIZE }, { record: row, resRef: reference, visible: false });
      return null;
    }
    const names = namesOf(reference, row, symbolizer);
    this.insert(
      { ...wanted, x: wanted.x + shift.x, y: wanted.y + shift.y },
      { record: row, resRef: reference, visible: true },
      names,
    );
    // The shift was found in pixels, so the way back to degrees goes through the same view as the
    // way there.
    const drawn = this.toPlace({ x: x + shift.x, y: y + shift.y }, view);
    // Counted from the drawn place to the anchor, which is why movedBy subtracts it. It is kept in
    // degrees and so survives a pan, but not a zoom.
    const offset = { x: anchor.x - drawn.x, y: anchor.y - drawn.y };
    for (const name of names) this.offsetsOf(reference).set(name, offset);
    return movedBy(row, offset);
  }

  private findRoom(
    reference: SFLResourceReference,
    row: BucketRow,
    { LABEL_FIELD }: RenderingProperties,
    wanted: Rectangle,
  ): PlanePoint | null {
    // Both directions use the height, even for a wide label: one of 80 by 16 moves by 16 and looks
    // for neighbours in an area of 112 by 48.
    const step = wanted.h || wanted.w;
    const { x, y, w, h } = wanted;
    const near = this.tree.at({ x: x - step, y: y - step, w: w + 2 * step, h: h + 2 * step });
    // Comes before the check of names on purpose: with nothing near, a text may be written again
    // though it already stands elsewhere.
    if (near.length === 0) return { x: 0, y: 0 };
    const name = LABEL_FIELD ? labelName(row[LABEL_FIELD]) : keyName(reference, row);
    // Something is near and this text or key has its place already, so it isn't drawn a second
    // time.
    if (this.offsetsOf(reference).has(name)) return null;
    // Other references and hidden marks make a place count as occupied for the check above, but
    // don't push a symbol aside.
    const others = near.filter(({ leaf }) => leaf.visible && leaf.resRef === reference);
    if (reference.id === STACKED_REFERENCE) {
      const isInLine = (other: Entry) =>
        other.leaf.record.SERVICEGROUP === row.SERVICEGROUP && (other.x === x || other.y === y);
      // Such a symbol is left out instead of moved when it would cover one of the same
      // SERVICEGROUP at exactly the same x or y.
      if (others.some((other) => overlap(wanted, other) && isInLine(other))) return null;
    }
    return findFreePlace(wanted, { x: step, y: step }, others);
  }

  private offsetsOf({ id }: SFLResourceReference): Map<string, PlanePoint> {
    if (!this.offsets.has(id)) this.offsets.set(id, new Map());
    return this.offsets.get(id)!;
  }

  private toPixel({ x, y }: PlanePoint, view: PixelView | null): PlanePoint {
    // A print's view goes first; without one the map must be set.
    return (
      view?.latLongToPixel({ x, y }) ?? latLngToPixel(this._map!, new Point(x, y), PixelReference.Control)
    );
  }

  private toPlace(pixel: PlanePoint, view: PixelView | null): PlanePoint {
    return view?.pixelToLatLong(pixel) ?? pixelToLatLng(this._map!, pixel, PixelReference.Control);
  }

  // A new view.

  /** What the layer shows in the new view without any bucket; buckets that are out of it will be placed again. */
  getVisibleRecords(layer: CollidingLayer, cftIds: string[]): BucketRow[] {
    const map = this._map;
    const keys = this.placedBuckets.get(referenceOf(layer)?.id ?? '');
    const view = map && getBounds(map);
    // Deleting from a set while walking through it is allowed. Without a map or any wanted keys,
    // all buckets of the layer are forgotten, and CATCH_ALL is forgotten each time.
    for (const key of keys ?? []) {
      const isNear = view && cftIds.length > 0 && key !== CATCH_ALL && new BucketNode(key).meets(view);
      if (!isNear) keys!.delete(key);
    }
    return this.removeByField(layer, '_CFTID', cftIds, true);
  }

  /**
   * Keeps the layer's records whose field has one of the values, and gives copies of them where they are drawn. With a
   * prefix, quadkeys are meant: those within and around them count too.
   */
  removeByField(layer: CollidingLayer, field: string, values: string[], prefix?: boolean): BucketRow[] {
    const reference = referenceOf(layer);
    // Measured once and applied to the entries of all layers, since the noted centre moves for all
    // of them. When the next layer asks in the same view, the pan is 0.
    const pan = this.followMap();
    const entries = this.tree.all();
    // Built anew because RBush keeps boxes around its entries, and these would be wrong if the
    // rectangles were changed in place.
    this.tree = new RectangleTree();
    const shown: BucketRow[] = [];
    const isKept = (value: string) =>
      values.some((wanted) =>
        prefix ? value !== '' && (value.startsWith(wanted) || wanted.startsWith(value)) : value === wanted,
      );
    for (const entry of entries) {
      const { record, resRef, visible } = entry.leaf;
      const isOwn = resRef === reference;
      if (isOwn && !isKept(String(record[field] ?? ''))) {
        // It will find its place anew, when its bucket comes again.
        for (const name of entry.names) this.offsets.get(resRef.id)?.delete(name);
        continue;
      }
      this.tree.insert({ ...entry, x: entry.x - pan.x, y: entry.y - pan.y });
      // Marks stay in the tree but aren't returned, as they have no place to be drawn at.
      if (isOwn && visible) shown.push(movedBy(record, this.offsetOf(resRef, record)));
    }
    return shown;
  }

  /** Pixels by which the map has moved since the rectangles were right. */
  private followMap(): PlanePoint {
    const map = this._map;
    if (!map) return { x: 0, y: 0 };
    const before = this.centre;
    this.centre = getCenter(map);
    if (!before) return { x: 0, y: 0 };
    // Both centres are turned into pixels of the present view. If the map has moved 20 pixels to
    // the east, the old centre now lies 20 to the left, so x is 20 and the rectangles go back by
    // that much.
    const [now, then] = [this.centre, before].map((centre) => this.toPixel(centre, null));
    return { x: now.x - then.x, y: now.y - then.y };
  }

  private offsetOf(reference: SFLResourceReference, record: BucketRow): PlanePoint {
    const offsets = this.offsetsOf(reference);
    const key = keyName(reference, record);
    // A symbol's own place comes first, then that of its label. A record never placed has no
    // offset and stays at its anchor.
    return offsets.get(key) ?? offsets.get(`${key}_LABEL`) ?? { x: 0, y: 0 };
  }

  // Taps.

  search<Question extends HitQuestion>(question: Question, callback: HitCallback<Question>): void {
    const hits = this._searchMousePosition(question.e);
    for (const { record, resourceReference } of hits) {
      // Changes the stored rows themselves, before the callback gets to see them.
      record._qel_visible = true;
      (resourceReference as SFLResourceReference)._withCalculatedFields(record);
    }
    callback(question, hits);
  }

  _searchMousePosition({ xy }: Pick<HitQuestion['e'], 'xy'>): Hit[] {
    const map = this._map;
    if (!map) return [];
    const place = pixelToLatLng(map, xy, PixelReference.Control);
    const finger = fingerAt(map, { lat: place.y, lon: place.x });
    const isHit = ({ leaf: { record, resRef }, x, y, w, h }: Entry) => {
      const shape = shapeOf(record);
      const kind = shape?.shapes.kinds[shape.index];
      if (!shape || !resRef.identifiablePreference) return false;
      // Areas and lines are tested by their true shape, though only after the finger has met the
      // rectangle of their symbol.
      if (isArea(kind!)) return holdsPoint(shape, place.x, place.y);
      if (kind === ShapeKind.line) return distanceToLine(shape, finger, FINGER_SIZE) <= FINGER_SIZE;
      if (kind !== ShapeKind.point) return false;
      // For a reference whose id ends in "_label" the whole rectangle counts, since a circle would
      // fit a long text badly.
      if (/_label$/.test(resRef.id)) return true;
      // Otherwise the tap must lie in a circle around the middle, with half the longer side as
      // radius: 10 pixels for a symbol of 20.
      return Math.hypot(x + w / 2 - xy.x, y + h / 2 - xy.y) <= Math.max(w, h) / 2;
    };
    const near = this.tree.at({ x: xy.x, y: xy.y, w: FINGER_SIZE, h: FINGER_SIZE });
    return near
      .filter((entry) => entry.leaf.visible && isHit(entry))
      .map(({ leaf: { record, resRef } }) => ({ record, resourceReference: resRef, sfi: this }));
  }

  // The map and its layers.

  addClearEventHandlers(): void {
    const map = this._map;
    // Handlers that are there already stay the only ones, so calling twice does no harm.
    if (!map || this.handlers.length) return;
    // Noted now, so that the first viewchangeend after a mere pan isn't taken for a zoom.
    this.zoom = map.getZoom();
    const forgetLayer = ({ layer }: { layer?: CollidingLayer }) => {
      if (layer && referenceOf(layer)?.layerType === 'SFL') this.removeLayer(layer);
    };
    this.handlers = [
      addCallback(map, 'viewchangeend', () => this.followZoom(map.getZoom())),
      addCallback(map, 'layerremoved', forgetLayer as () => void),
    ];
  }

  removeClearEventHandlers(): void {
    // splice empties the list as it hands it out, so the handlers can be added again later.
    for (const handler of this.handlers.splice(0)) removeCallback(handler);
  }

  /** At another zoom everything has another distance. */
  private followZoom(zoom: number): void {
    const isNew = this.zoom !== null && this.zoom !== zoom;
    this.zoom = zoom;
    // A pan ends here; its rectangles are shifted when a layer next asks for its visible records.
    if (!isNew) return;
    this.placedBuckets.clear();
    this.offsets.clear();
    this.clear();
  }

  /** Records that are gone, hidden or drawn in another way leave their places. */
  private watch(reference: SFLResourceReference): void {
    // Every bucket of a reference comes through here, but its events need one listener each.
    if (this.watched.has(reference)) return;
    this.watched.add(reference);
    // Passes the id, which removeLayer takes as it is, so no layer is needed.
    reference.clearCacheEvent.addCallback(() => this.removeLayer(reference.id));
    reference.addCallback('onPropertyChange', ({ property, val }: PropertyChange) => {
      if (property === 'style' || (property === 'visibilityPreference' && val === false)) {
        this.removeLayer(reference.id);
      }
    });
  }

  // Marks, for pages that watch them.

  private get observer(): { onHilite(record: unknown, _: null, reference?: unknown): void } | undefined {
    return (this._appObj as any)?.getObjectByName('mapObservers')?.highlightObserver;
  }

  highlight({ record, resourceReference }: Hit): void {
    const reference = resourceReference as SFLResourceReference;
    reference.attr('showField', reference.tooltipFields);
    // Records outside any bucket are filed under CATCH_ALL.
    reference.attr('cftidField', record._CFTID || CATCH_ALL);
    const { observer } = this;
    if (!observer) return;
    // The mark has to appear where the symbol is drawn, not at the record's own ground.
    const moved = movedBy(record, this.offsetOf(reference, record));
    const row = { ...moved, GEOMETRY: String(moved.GEOMETRY) };
    const answer = buildJsonResponse(reference.resourceName, [row] as any);
    observer.onHilite(JSON2RecordSet(answer, reference.getKeyFields())[0], null, reference);
  }

  clearHighlight(): void {
    this.observer?.onHilite(null, null);
  }
}

function referenceOf(layer: CollidingLayer): SFLResourceReference | undefined {
  return layer.getResourceReferences()[0] as SFLResourceReference | undefined;
}

function anchorOf(row: BucketRow): PlanePoint | null {
  const box = boxOf(row);
  const isPoint = box && box.xMin === box.xMax && box.yMin === box.yMax;
  // For a point the box itself is the place. For other shapes the row's own coordinates win,
  // unless _Y_COORD is missing, 0 or no number; then the middle of the box serves.
  if (!isPoint && Number(row._Y_COORD)) return { x: Number(row._X_COORD), y: Number(row._Y_COORD) };
  return box && { x: (box.xMin + box.xMax) / 2, y: (box.yMin + box.yMax) / 2 };
}

/**
 * The words "key" and "text" keep the two kinds of names apart in one map: a record with key 7
 * doesn't take the place of a label that reads 7.
 */
const keyName = (reference: SFLResourceReference, row: ServerRow) =>
  `key ${row[reference.getKeyField()] ?? row._QEL_ID}`;
const labelName = (text: unknown) => `text ${text}`;

/** The names under which the place of a record is found again: its key, and the text that it shows. */
function namesOf(reference: SFLResourceReference, row: BucketRow, symbolizer: Symbolizer): string[] {
  const { LABEL_FIELD } = symbolizer.renderingProperty;
  const isLabel = symbolizer instanceof LabelSymbolizer;
  // The suffix lets symbol and label of one record have different offsets.
  const key = `${keyName(reference, row)}${isLabel ? '_LABEL' : ''}`;
  return LABEL_FIELD ? [key, labelName(row[LABEL_FIELD])] : [key];
}

/** A copy of the record as a point where it is drawn. */
function movedBy(row: BucketRow, offset: PlanePoint): BucketRow {
  // Expects the row as it came: a copy that was moved before would be shifted twice. With an
  // anchor at 10 drawn at 12 the offset is -2, and 10 - (-2) gives 12 again.
  const { x, y } = anchorOf(row) ?? { x: 0, y: 0 };
  const place = new Point(x - offset.x, y - offset.y);
  return { ...row, GEOMETRY: place, _X_COORD: place.x, _Y_COORD: place.y };
}
