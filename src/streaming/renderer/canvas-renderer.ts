import type { SurfaceBox } from '../../drawing/surface/changed-box.ts';
import {
  hasCountlessDashes,
  isEndless,
  isScribble,
  outlineInPieces,
} from '../../drawing/surface/endless-outline.ts';
import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import { LabelSymbolizer } from '../../drawing/symbolizers/label-symbolizer.ts';
import type { ServerRow } from '../../foundation/connection/types.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { debug } from '../../foundation/util/log.ts';
import type { Box } from '../../geometry/earth/quadkeys.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { HandlerId } from '../../platform/map-control/types.ts';
import { hexToRgba } from '../../styles/colours.ts';
import { type RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { type Bucket, type BucketRow, rowsOf, shapeOf } from '../bucket-row.ts';
import { isArea, ShapeKind, type ShapeRef } from '../flat-shapes.ts';
import type { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import {
  type Area,
  boxOfArea,
  type CanvasPlace,
  placeAtPixel,
  placeOfBox,
  toCanvas,
} from './canvas-place.ts';
import { drawImage, type ImageSize, imageSize } from './draw-image.ts';
import { drawLabel } from './draw-label.ts';
import { cachedImgPath, getContour, getStart } from './image-outline.ts';
import { RowSymbolizers } from './row-symbolizers.ts';
import { cachedImgUrl, type SymbolImage, symbolKey, WaitingSymbols } from './symbol-images.ts';
import { cornerCountOf, meetsBox, pathStartsOf, tracePath, traceShape } from './trace-shapes.ts';

/** What records are drawn on. */
export interface RecordCanvas extends HTMLCanvasElement {
  context: CanvasRenderingContext2D;
  /** Pixels of the canvas in one pixel of the page, 1 when missing. */
  density?: number;
  /** The properties of the records whose path is being made. */
  cachedRenderingProperty?: RenderingProperties | null;
  run?: Run;
  /** What is drawn on it lies in these boxes, in its pixels. */
  painted?: readonly SurfaceBox[];
  /** The page shows all that is drawn on it. */
  isShown?: boolean;
  /** Symbols or labels are drawn on it, which reach beyond the ground of their records. */
  hasSymbols?: boolean;
}

/** Records that become one path. */
interface Run {
  /** Its lines are as thin as the screen can show them. */
  isFine: boolean;
  /** Its lines have no dashes, even where the style says so. */
  isSolid: boolean;
  /** Its lines are wide enough to show how they are joined. */
  isJoined: boolean;
  /** Nothing shines through, so that it looks the same in several pieces. */
  isOpaque: boolean;
  length: number;
  /** Nothing is painted beyond it. */
  clip: Path2D | null;
}

/** A view without a map. */
export interface FixedView extends Box {
  width: number;
  height: number;
}

type WhenDrawn = (canvas: RecordCanvas, cftid: string | null, center?: PlanePoint) => void;

/** The drawing of one bucket. */
interface Job {
  rows: BucketRow[];
  resourceReference: SFLResourceReference;
  cftid: string | null;
  canvas: RecordCanvas;
  place: CanvasPlace;
  /** What of the ground is painted; records beyond it are skipped. */
  shown: Box;
  clip: Path2D | null;
  symbolizers: RowSymbolizers;
  /** Rows are only looked up where processors, filters or edits have made records of them. */
  hasRecords?: boolean;
  /** Records that aren't finished yet. */
  count: number;
  /** Since then everything may have been cancelled. */
  round: number;
  center?: PlanePoint;
  callback?: WhenDrawn | null;
}

/** A canvas paints many short paths faster than a long one. */
const LONGEST_PATH = 50;
/** Records that are drawn at a time, where others wait for the page. */
const ROWS_OF_PART = 25;
/** Pixels of the page from which on the joints of a line are seen. */
const WIDE_LINE = 2;
/**
 * Pixels of the page below which an area is tiny. Where there are thousands of them, usual outlines would leave nothing of the
 * ground, and take a canvas five times as long as fine ones.
 */
const TINY_AREA = 7;
/** Pixels around the canvas in which a record may lie whose outline still reaches into it. */
const MARGIN = 32;

/** Pictures that cover the ground. They lie below all else of their layer, whenever they have been loaded. */
export const groundPictures = new WeakSet<BucketRow>();

const wholeNumber = (value: unknown) => Number.parseInt(String(value), 10) || 0;

/** A colour with its alpha byte first, as a canvas takes it; nothing for one that can't be seen. */
function visibleColour(colour: unknown): string | null {
  if (typeof colour !== 'string' || !colour) return null;
  return /^#00[\da-f]{6}$/i.test(colour) ? null : hexToRgba(colour);
}

/** What the last text of overrides was read as. */
let lastOverrides: { text: string; value: unknown } | undefined;

function overridesOf(reference: SFLResourceReference): unknown {
  const text = reference.attr('styleOverrides');
  if (typeof text !== 'string' || !text) return null;
  if (lastOverrides?.text !== text) {
    const symbolizers = Symbolizer.getSymbolizers(text) ?? [];
    const groups = symbolizers.length === 1 ? (symbolizers[0] as ImageSymbolizer).overrides : undefined;
    const hasGroups = groups && Object.keys(groups).length > 0;
    lastOverrides = { text, value: hasGroups ? groups : symbolizers.length ? symbolizers : null };
  }
  return lastOverrides.value;
}

/** The middle of a shape's box, in degrees. */
function centreOf({ shapes: { boxes }, index }: ShapeRef): PlanePoint {
  const i = index * 4;
  return { x: (boxes[i] + boxes[i + 2]) / 2, y: (boxes[i + 1] + boxes[i + 3]) / 2 };
}

/** Where labels and symbols stand: at the place that the service names, else in the middle. */
function anchorOf(row: BucketRow, shape: ShapeRef): PlanePoint {
  const y = Number(row._Y_COORD);
  return y ? { x: Number(row._X_COORD), y } : centreOf(shape);
}

/**
 * Draws buckets of records on a canvas. Records that are drawn alike, one after the other, become one path, which is
 * filled and outlined once.
 */
export class CanvasRenderer {
  /** The field that tells whether a record passed the display filters. */
  static readonly DISPLAY_FILTER_FIELD = '_qel_passedDisplayFilter';
  static readonly cachedImgUrl = cachedImgUrl;
  static readonly cachedImgPath = cachedImgPath;
  static readonly contourMapper = { getStart, getContour };

  /** A symbol couldn't be loaded. It is asked for again at the next drawing. */
  whenSymbolIsLost?: () => void;
  /** Records are drawn that had to wait for their symbol. */
  whenSymbolHasCome?: () => void;
  private map: QelMap | null = null;
  private mapHandler?: HandlerId;
  private applicationObjects: ObjectRegistry | null = null;
  private view: FixedView | null = null;
  private readonly jobs: Job[] = [];
  private timer?: ReturnType<typeof setInterval>;
  private round = 0;
  private readonly waiting = new WaitingSymbols(
    () => this.whenSymbolHasCome?.(),
    () => this.whenSymbolIsLost?.(),
  );

  /** Follows the map, or with null none any more. */
  setMapObj(map: QelMap | null): void {
    if (this.map === map) return;
    if (this.mapHandler !== undefined) removeCallback(this.mapHandler);
    this.map = map;
    this.mapHandler = map ? addCallback(map, 'viewchangestart', () => this.cancel()) : undefined;
  }

  setAppObj(applicationObjects: ObjectRegistry | null): void {
    this.applicationObjects = applicationObjects;
  }

  /** For drawing without a map. */
  setMapView(view: FixedView): void {
    this.view = view;
  }

  /**
   * Draws the records of a bucket, and calls back once when all are done.
   *
   * @param corner the world pixel, at the zoom level, of the canvas's upper left corner
   * @param print draws at once; otherwise one bucket is drawn at a time, the last one first
   */
  renderCanvas(
    json: Bucket | null,
    resourceReference: SFLResourceReference,
    cftid: string | null,
    _clearDrawing: boolean | null,
    canvas: RecordCanvas,
    zoom?: number | null,
    corner?: PlanePoint | null,
    callback?: WhenDrawn | null,
    center?: PlanePoint,
    print?: boolean,
  ): void {
    const rows = rowsOf(json);
    if (rows.length === 0) {
      this.flush(canvas);
      callback?.(canvas, cftid, center);
      return;
    }
    const job = this.jobOf(rows, resourceReference, cftid, canvas, zoom, corner, callback, center);
    if (print) {
      this.submit(job);
      return;
    }
    this.jobs.push(job);
    this.timer ??= setInterval(() => {
      const next = this.jobs.pop();
      if (next) this.submit(next);
      else this.stopTimer();
    });
  }

  /**
   * Draws the records of a bucket a few at a time. In between, the canvas may hold a path that isn't painted yet.
   *
   * @param areas the parts of the canvas where the bucket is missing; without them it's drawn everywhere
   * @returns draws the next few, and answers whether there are more
   */
  inParts(
    json: Bucket,
    resourceReference: SFLResourceReference,
    cftid: string,
    canvas: RecordCanvas,
    zoom: number,
    corner: PlanePoint,
    callback: WhenDrawn,
    center: PlanePoint,
    areas?: Area[] | null,
  ): () => boolean {
    let rows = rowsOf(json);
    if (areas) {
      const place = placeAtPixel(corner, zoom, canvas.density ?? 1);
      const boxes = areas.map((area) => boxOfArea(place, area, MARGIN * place.density));
      rows = rows.filter((row) => {
        const shape = shapeOf(row);
        return shape && boxes.some((box) => meetsBox(shape, box));
      });
    }
    if (rows.length === 0) {
      return () => {
        this.flush(canvas);
        callback(canvas, cftid, center);
        return false;
      };
    }
    const job = this.jobOf(rows, resourceReference, cftid, canvas, zoom, corner, callback, center);
    if (areas) {
      job.clip = new Path2D();
      for (const { left, top, width, height } of areas) job.clip.rect(left, top, width, height);
    }
    let from = 0;
    return () => {
      // A view that begins to move cancels what waits, but not what its canvas still lacks.
      job.round = this.round;
      const to = from + ROWS_OF_PART;
      this.submit(job, from, to);
      from = to;
      return from < rows.length;
    };
  }

  private jobOf(
    rows: BucketRow[],
    resourceReference: SFLResourceReference,
    cftid: string | null,
    canvas: RecordCanvas,
    zoom?: number | null,
    corner?: PlanePoint | null,
    callback?: WhenDrawn | null,
    center?: PlanePoint,
  ): Job {
    const place =
      this.map || !this.view
        ? placeAtPixel(corner!, zoom ?? this.map!.getZoom(), canvas.density ?? 1)
        : placeOfBox(this.view, this.view.width, this.view.height, canvas.density);
    return {
      rows,
      resourceReference,
      cftid,
      canvas,
      place,
      shown: boxOfArea(
        place,
        { left: 0, top: 0, width: canvas.width, height: canvas.height },
        MARGIN * place.density,
      ),
      clip: null,
      symbolizers: new RowSymbolizers(resourceReference, overridesOf(resourceReference)),
      count: rows.length,
      round: this.round,
      center,
      callback,
    };
  }

  private stopTimer(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** Forgets the buckets that aren't drawn yet, and the records that wait for their symbols. Nobody is called back. */
  cancel(): void {
    this.round++;
    this.stopTimer();
    this.jobs.length = 0;
    this.waiting.cancel();
  }

  private submit(job: Job, from = 0, to = job.rows.length): void {
    const { resourceReference: reference, rows } = job;
    job.hasRecords ??= Object.keys(reference.getRecordTable()).length > 0;
    const keyField = reference.getKeyField();
    for (const row of rows.slice(from, to)) {
      const record = job.hasRecords ? reference.getRecordFromRecordTable(row[keyField]) : null;
      const fields: ServerRow = record?._currentValues() ?? row;
      job.symbolizers.get(row, fields, (symbolizer) => {
        if (job.round !== this.round) return;
        if (row._qel_passedDisplayFilter !== true) row._qel_passedDisplayFilter = true;
        const filtered = symbolizer && this.applyFilters(job, row, record, symbolizer);
        if (filtered) this.drawRow(job, row, filtered);
        else this.finish(job, row, false);
      });
    }
  }

  /** The symbolizer as the display filters leave it; null when one of them drops the record. */
  private applyFilters(
    { resourceReference }: Job,
    row: BucketRow,
    record: unknown,
    symbolizer: Symbolizer,
  ): Symbolizer | null {
    const filters = resourceReference.displayFilters;
    if (!filters?.length) return symbolizer;
    const own = symbolizer.getClone();
    const passes = (filter: any) => {
      if (filter.params && 'resource' in filter.params) filter.params.resource = resourceReference;
      return record && filter.filter(record, own.renderingProperty) !== false;
    };
    if (filters.filter(Boolean).every(passes)) return own;
    row._qel_passedDisplayFilter = false;
    return null;
  }

  private drawRow(job: Job, row: BucketRow, symbolizer: Symbolizer): void {
    const shape = shapeOf(row);
    if (!shape) {
      debug('Failed to render records because no geometry field was included.');
      this.finish(job, row, false);
      return;
    }
    const properties = symbolizer.renderingProperty;
    if (symbolizer instanceof LabelSymbolizer) {
      this.drawLabel(job, row, shape, properties);
      return;
    }
    if (symbolizer instanceof ImageSymbolizer) {
      if (properties.STROKE_COLOR) properties.FILL_COLOR = properties.STROKE_COLOR;
      this.drawSymbol(job, row, shape, symbolizer);
      return;
    }
    const { shapes, index } = shape;
    const kind = shapes.kinds[index];
    const geoType = Number(row._GEO_TYPE);
    const hasHoles = kind === ShapeKind.area && shapes.shapeStarts[index + 1] - shapes.shapeStarts[index] > 1;
    if (kind === ShapeKind.lines || kind === ShapeKind.areas || hasHoles) {
      this.drawShape(job, row, shape, properties, true);
    } else if (geoType === 2 || geoType === 3 || kind === ShapeKind.line || kind === ShapeKind.area) {
      if (properties.IMAGE) this.drawSymbol(job, row, shape, symbolizer);
      else this.drawShape(job, row, shape, properties, false);
    } else {
      this.finish(job, row, false);
    }
  }

  /** Every record finishes exactly once. */
  private finish(job: Job, row: BucketRow, isVisible: boolean): void {
    if (isVisible && row._qel_visible !== true) row._qel_visible = true;
    job.count--;
    if (job.count > 0) return;
    this.flush(job.canvas);
    job.callback?.(job.canvas, job.cftid, job.center);
  }

  // Lines and areas.

  private drawShape(
    job: Job,
    row: BucketRow,
    shape: ShapeRef,
    properties: RenderingProperties,
    hasParts: boolean,
  ): void {
    if (meetsBox(shape, job.shown) && isEndless(cornerCountOf(shape))) {
      this.drawEndless(job, shape, properties, hasParts);
    } else if (meetsBox(shape, job.shown)) {
      const { canvas, place } = job;
      const isFine = wholeNumber(properties.SIZE) === 1 && isTiny(shape, place);
      const isSolid = isDrawnSolid(shape, place, canvas, properties);
      const { run: last } = canvas;
      if (
        canvas.cachedRenderingProperty !== properties ||
        last?.isFine !== isFine ||
        last.isSolid !== isSolid
      ) {
        this.flush(canvas);
        canvas.cachedRenderingProperty = properties;
        canvas.run = beginRun(
          canvas.context,
          properties,
          place.density,
          { hasParts, isFine, isSolid },
          job.clip,
        );
      }
      const run = canvas.run!;
      if (properties.ANGLE && !hasParts) traceTurned(canvas.context, shape, place, properties);
      else traceShape(canvas.context, shape, place, run.isJoined);
      run.length++;
      notePaint(canvas);
      if (run.isOpaque && run.length >= LONGEST_PATH) {
        paintPath(canvas.context, properties, run.clip);
        run.length = 0;
      }
    }
    this.finish(job, row, true);
  }

  /** A shape with very many corners is filled as a whole, and outlined in pieces. */
  private drawEndless(
    { canvas, place, clip }: Job,
    shape: ShapeRef,
    properties: RenderingProperties,
    hasParts: boolean,
  ): void {
    const { context } = canvas;
    this.flush(canvas);
    canvas.cachedRenderingProperty = properties;
    const isSolid = isDrawnSolid(shape, place, canvas, properties);
    canvas.run = beginRun(context, properties, place.density, { hasParts, isFine: false, isSolid }, clip);
    const pathStarts = pathStartsOf(shape);
    const { world } = shape.shapes;
    const rowOf = (point: number) => world[point * 2 + 1] * place.scaleY - place.top;
    if (!isScribble(pathStarts, rowOf, canvas.height)) {
      traceShape(context, shape, place, false);
      paintPath(context, { ...properties, STROKE_COLOR: null }, clip);
    }
    const outline = { ...properties, FILL_COLOR: null };
    outlineInPieces(
      pathStarts,
      (from, end) => tracePath(context, world, from, end, false, place),
      () => paintPath(context, outline, clip),
    );
    notePaint(canvas);
    this.flush(canvas);
  }

  /** Fills and outlines the path of the records before. */
  flush(canvas: RecordCanvas): void {
    const { context, cachedRenderingProperty: properties } = canvas;
    if (!properties) return;
    paintPath(context, properties, canvas.run?.clip);
    context.setLineDash([]);
    context.resetTransform();
    context.globalAlpha = 1;
    canvas.cachedRenderingProperty = null;
  }

  // Labels and symbols.

  private drawLabel(job: Job, row: BucketRow, shape: ShapeRef, properties: RenderingProperties): void {
    this.flush(job.canvas);
    const text = {
      value: row[properties.LABEL_FIELD],
      anchor: anchorOf(row, shape),
      centre: centreOf(shape),
    };
    notePaint(job.canvas, true);
    row.RENDERING_PROPS = drawLabel(job.canvas.context, job.place, properties, text);
    this.finish(job, row, true);
  }

  private drawSymbol(job: Job, row: BucketRow, shape: ShapeRef, symbolizer: Symbolizer): void {
    if (!symbolizer.renderingProperty.IMAGE) {
      this.finish(job, row, false);
      return;
    }
    const draw = (image: SymbolImage) => {
      this.flush(job.canvas);
      this.paintSymbol(job, row, shape, symbolizer, image);
      this.finish(job, row, true);
    };
    const image = cachedImgUrl[symbolKey(symbolizer)];
    if (image) {
      draw(image);
      return;
    }
    const source = {
      connection: job.resourceReference.connectionObj,
      applicationObjects: this.applicationObjects,
      styleFile: job.resourceReference.attr('style')?.getStyleValue?.(),
    };
    this.waiting.wait(symbolizer, source, { draw, leave: () => this.finish(job, row, false) });
  }

  private paintSymbol(
    { canvas, place }: Job,
    row: BucketRow,
    shape: ShapeRef,
    symbolizer: Symbolizer,
    image: SymbolImage,
  ): void {
    const { shapes, index } = shape;
    const isPoint = shapes.kinds[index] === ShapeKind.point;
    const { ANGLE } = symbolizer.renderingProperty;
    const isTurned = ANGLE != null && ANGLE !== '';
    const first = shapes.pathStarts[shapes.shapeStarts[index]] * 2;
    const anchor =
      isTurned && !isPoint
        ? { x: shapes.degrees[first], y: shapes.degrees[first + 1] }
        : anchorOf(row, shape);
    const pixel = toCanvas(place, anchor.x, anchor.y);
    const ground = groundSize(shape, place);
    const size = imageSize(symbolizer.renderingProperty, image, ground);
    const hasGlow = Boolean((symbolizer as ImageSymbolizer).overrides?.HILITE);
    const half = (Math.max(size.width, size.height) / 2) * place.density + 1;
    const { x, y } = pixel;
    const box = { left: x - half, top: y - half, right: x + half, bottom: y + half };
    notePaint(canvas, true, isTurned || hasGlow ? undefined : box);
    const { context } = canvas;
    if (size === ground) {
      groundPictures.add(row);
      context.globalCompositeOperation = 'destination-over';
    }
    drawImage(context, place.density, symbolizer, image, size, pixel, isPoint);
    context.globalCompositeOperation = 'source-over';
  }
}

/** Hot: every drawn record. Degrees of latitude are taller on the map than those of longitude are wide, which may be ignored. */
function isTiny({ shapes: { boxes, kinds }, index }: ShapeRef, { scaleX, density }: CanvasPlace): boolean {
  const i = index * 4;
  const degrees = (TINY_AREA * density * 360) / scaleX;
  return isArea(kinds[index]) && boxes[i + 2] - boxes[i] < degrees && boxes[i + 3] - boxes[i + 1] < degrees;
}

/** Hot: every drawn record. Whether the dashes of its style are left out, since there would be too many. */
function isDrawnSolid(
  shape: ShapeRef,
  place: CanvasPlace,
  canvas: RecordCanvas,
  { STROKE_DASHARRAY }: RenderingProperties,
): boolean {
  if (!Array.isArray(STROKE_DASHARRAY)) return false;
  let dash = 0;
  for (const length of STROKE_DASHARRAY) dash += Number(length) * place.density;
  const { shapeStarts, pathStarts, world } = shape.shapes;
  const from = pathStarts[shapeStarts[shape.index]];
  return hasCountlessDashes(world, from, from + cornerCountOf(shape), place, canvas, dash);
}

/** The pixels of the page that an area covers. */
function groundSize({ shapes, index }: ShapeRef, place: CanvasPlace): ImageSize | null {
  if (!isArea(shapes.kinds[index])) return null;
  const i = index * 4;
  const northwest = toCanvas(place, shapes.boxes[i], shapes.boxes[i + 3]);
  const southeast = toCanvas(place, shapes.boxes[i + 2], shapes.boxes[i + 1]);
  return {
    width: (southeast.x - northwest.x) / place.density,
    height: (southeast.y - northwest.y) / place.density,
  };
}

/** Fills and outlines the path, and begins the next one. */
function paintPath(
  context: CanvasRenderingContext2D,
  { FILL_COLOR, STROKE_COLOR, IMAGE, SIZE }: RenderingProperties,
  clip?: Path2D | null,
): void {
  if (clip) {
    context.save();
    context.resetTransform();
    context.clip(clip);
  }
  if (visibleColour(FILL_COLOR) && !IMAGE) context.fill();
  if (visibleColour(STROKE_COLOR) && wholeNumber(SIZE)) context.stroke();
  if (clip) context.restore();
  context.beginPath();
}

/** Where lines, areas and texts lie isn't measured, nor where many symbols do. */
export const EVERYWHERE: readonly SurfaceBox[] = [
  { left: -Infinity, top: -Infinity, right: Infinity, bottom: Infinity },
];
const MOST_BOXES = 16;

/** Whoever draws on a layer's canvas says so: only then the page gets a new picture of it. */
export function notePaint(canvas: RecordCanvas, isSymbol = false, box?: SurfaceBox): void {
  const { painted = [] } = canvas;
  const isFew = painted !== EVERYWHERE && painted.length < MOST_BOXES;
  canvas.painted = box && isFew ? [...painted, box] : EVERYWHERE;
  canvas.isShown = false;
  canvas.hasSymbols ||= isSymbol;
}

const isOpaque = (colour: unknown) => !visibleColour(colour) || /^#(ff)?[\da-f]{6}$/i.test(String(colour));

/** Sets the style of the records to come. The outline of shapes with parts is opaque and has no dashes. */
function beginRun(
  context: CanvasRenderingContext2D,
  properties: RenderingProperties,
  density: number,
  { hasParts, isFine, isSolid }: { hasParts: boolean; isFine: boolean; isSolid: boolean },
  clip: Path2D | null,
): Run {
  const { FILL_COLOR, STROKE_COLOR, SIZE, STROKE_DASHARRAY } = properties;
  const stroke = typeof STROKE_COLOR === 'string' && hasParts ? `#${STROKE_COLOR.slice(-6)}` : STROKE_COLOR;
  context.strokeStyle = visibleColour(stroke) ?? 'transparent';
  context.fillStyle = visibleColour(FILL_COLOR) ?? 'transparent';
  // Whole pixels of the screen: a line of 1.2 is as sharp on a dense one as it can be.
  const width = isFine ? 1 : wholeNumber(SIZE) && Math.trunc(Number.parseFloat(SIZE) * density);
  if (width) context.lineWidth = width;
  // The middle of a line whose width is odd runs through the middle of pixels, or it would be blurred.
  const shift = width % 2 ? 0.5 : 0;
  context.setTransform(1, 0, 0, 1, shift, shift);
  const dashes = !hasParts && !isSolid && Array.isArray(STROKE_DASHARRAY) ? STROKE_DASHARRAY : [];
  context.setLineDash(dashes.map((length) => Number(length) * density));
  return {
    isFine,
    isSolid,
    isJoined: width >= WIDE_LINE * density,
    isOpaque: isOpaque(FILL_COLOR) && isOpaque(stroke),
    length: 0,
    clip,
  };
}

/** A shape that is turned around a point of its box, whose corners are the shape's first and third points. */
function traceTurned(
  pen: CanvasPath,
  { shapes, index }: ShapeRef,
  place: CanvasPlace,
  { ANGLE, ORIGIN }: RenderingProperties,
): void {
  const path = shapes.shapeStarts[index];
  const vertices: PlanePoint[] = [];
  for (let point = shapes.pathStarts[path]; point < shapes.pathStarts[path + 1]; point++) {
    vertices.push(toCanvas(place, shapes.degrees[point * 2], shapes.degrees[point * 2 + 1]));
  }
  const [corner, , opposite = corner] = vertices;
  const originX = corner.x + (ORIGIN?.x ?? 0.5) * (Math.abs(opposite.x - corner.x) - place.density);
  const originY = corner.y + (ORIGIN?.y ?? 0.5) * (Math.abs(opposite.y - corner.y) - place.density);
  const angle = (wholeNumber(ANGLE) * Math.PI) / 180;
  const [cosine, sine] = [Math.cos(angle), Math.sin(angle)];
  vertices.forEach(({ x, y }, i) => {
    const dx = x - originX;
    const dy = y - originY;
    const [turnedX, turnedY] = [originX + dx * cosine - dy * sine, originY + dy * cosine + dx * sine];
    if (i === 0) pen.moveTo(turnedX, turnedY);
    else pen.lineTo(turnedX, turnedY);
  });
}
