import {
  listOf,
  type ServerJSON,
  type ServerResults,
  type ServerRow,
} from '../foundation/connection/types.ts';
import type { Bounds } from '../geometry/bounds.ts';
import type { Box } from '../geometry/earth/quadkeys.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import type { Geometry } from '../geometry/types.ts';
import { addGeometry, type FlatShapes, isArea, ShapeBuilder, type ShapeRef, wktOf } from './flat-shapes.ts';

/**
 * One record of a bucket. The cache, the renderer and the hit test share this very object: the renderer writes on it
 * what it has drawn, and the hit test reads that.
 */
export interface BucketRow extends ServerRow {
  /** Made from the flat shape when somebody asks. Replace it to change it: its points are not looked at again. */
  GEOMETRY?: Geometry | null;
  _CFTID?: string;
  /** The record has been drawn. */
  _qel_visible?: boolean;
  /** False when a display filter hid the record. */
  _qel_passedDisplayFilter?: boolean;
  /** The ground that a drawn label covers. */
  RENDERING_PROPS?: Bounds;
}

/** The rows of one quadkey, in the envelope of an answer: one row as an object, several as a list. */
export interface Bucket extends ServerJSON {
  Response: { Results: BucketResults; status?: string };
}

export interface BucketResults extends ServerResults {
  Data?: { Row?: BucketRow | BucketRow[] | null } | null;
}

export function rowsOf(bucket: Bucket | null | undefined): BucketRow[] {
  return listOf(bucket?.Response.Results.Data?.Row);
}

/** Where a row keeps its geometry: flat, as an object or its text, or both once both were asked for. */
interface GeometrySlot {
  shapes: FlatShapes | null;
  index: number;
  /** A text until somebody reads it; undefined where only the flat shape came. */
  geometry: unknown;
}

const SLOT = Symbol('geometry');

type RowWithSlot = BucketRow & { [SLOT]: GeometrySlot };

/** Copies of a row have a plain `GEOMETRY`, and no slot that could contradict it. */
const HIDDEN = { enumerable: false, configurable: true, writable: true };
const GEOMETRY_MEMBER: PropertyDescriptor & ThisType<RowWithSlot> = {
  enumerable: true,
  configurable: true,
  get() {
    const slot = this[SLOT];
    const text = slot.geometry === undefined ? wktOf(slot as ShapeRef) : slot.geometry;
    if (typeof text === 'string') slot.geometry = readWkt(text);
    return slot.geometry;
  },
  set(geometry: unknown) {
    this[SLOT] = { shapes: null, index: 0, geometry: geometry ?? null };
  },
};

function putSlot(row: BucketRow, slot: GeometrySlot): void {
  Object.defineProperty(row, SLOT, { ...HIDDEN, value: slot });
  Object.defineProperty(row, 'GEOMETRY', GEOMETRY_MEMBER);
}

/** Gives a row the geometry that came flat beside it. */
export function putShape(row: BucketRow, shapes: FlatShapes, index: number): void {
  putSlot(row, { shapes, index, geometry: undefined });
}

/** Gives a row that holds its geometry as a text, or as an object, the same form as the others. */
export function adoptGeometry(row: BucketRow): void {
  if (!Object.hasOwn(row, 'GEOMETRY') || SLOT in row) return;
  putSlot(row, { shapes: null, index: 0, geometry: row.GEOMETRY ?? null });
}

/**
 * Hot: every row that the device gives. Makes the flat shapes of all rows in one list: a list for each row takes many
 * times as long.
 */
export function flattenRows(rows: readonly BucketRow[]): void {
  const slots = rows.flatMap((row) => {
    adoptGeometry(row);
    const slot = (row as Partial<RowWithSlot>)[SLOT];
    return slot && !slot.shapes ? slot : [];
  });
  if (!slots.length) return;
  const builder = new ShapeBuilder();
  for (const slot of slots) {
    const { geometry } = slot;
    slot.index = builder.length;
    addGeometry(builder, (typeof geometry === 'string' ? readWkt(geometry) : geometry) as Geometry | null);
  }
  const shapes = builder.finish();
  for (const slot of slots) slot.shapes = shapes;
}

/** The row's shape in flat numbers; null when it has no geometry. */
export function shapeOf(row: BucketRow): ShapeRef | null {
  if (!(row as Partial<RowWithSlot>)[SLOT]?.shapes) flattenRows([row]);
  const slot = (row as Partial<RowWithSlot>)[SLOT];
  return slot?.shapes?.kinds[slot.index] ? (slot as ShapeRef) : null;
}

/** The box of the row's shape, in degrees; null when it has no geometry. */
export function boxOf(row: BucketRow): Box | null {
  const shape = shapeOf(row);
  if (!shape) return null;
  const { boxes } = shape.shapes;
  const i = shape.index * 4;
  return { xMin: boxes[i], yMin: boxes[i + 1], xMax: boxes[i + 2], yMax: boxes[i + 3] };
}

const BOX_FIELDS = ['_XMIN', '_YMIN', '_XMAX', '_YMAX'];

/** Areas are only hit within their stored bounds, which requests need not ask for. */
export function completeBox(row: BucketRow): void {
  if (BOX_FIELDS.every((name) => row[name] != null && row[name] !== '')) return;
  const shape = shapeOf(row);
  if (!shape || !isArea(shape.shapes.kinds[shape.index])) return;
  BOX_FIELDS.forEach((name, side) => {
    if (row[name] == null || row[name] === '') row[name] = shape.shapes.boxes[shape.index * 4 + side];
  });
}
