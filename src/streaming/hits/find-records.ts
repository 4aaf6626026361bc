/*
 * Finds the rows of a bucket that a tap hits, judged by how their symbolizers draw them.
 * `findRecords` turns the tap into a `Finger` and tests rows one by one, or, when one symbolizer
 * serves a large bucket, asks a grid for the areas near the place. A grid marked with the rules of
 * a plain style answers later taps without asking for symbolizers again. Areas are tested in
 * degrees, lines and points in pixels of the whole world.
 */
import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import type { ServerRow } from '../../foundation/connection/types.ts';
import { getZoomLevel } from '../../foundation/util/map-element.ts';
import { getUnrotatedPosition } from '../../geometry/plane.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import type { StyleRules } from '../../styles/style-rules.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { type Bucket, type BucketRow, rowsOf, shapeOf } from '../bucket-row.ts';
import { isArea, ShapeKind, type ShapeRef } from '../flat-shapes.ts';
import { type CanvasPlace, placeAtPixel, toDegrees } from '../renderer/canvas-place.ts';
import { RowSymbolizers, type SymbolizerSource } from '../renderer/row-symbolizers.ts';
import { AreaGrid } from './area-grid.ts';

/** Pixels around a point without a size of its own, and at least around a line. */
const POINT_TOLERANCE = 7;
const LINE_TOLERANCE = 5;
const WORLD = { x: 0, y: 0 };

/** The layer whose rows are tested. */
export interface HitOwner extends SymbolizerSource {
  /**
   * The callback has to run before `getLdr` returns if the caller of `findRecords` is to get a
   * full list; a later call still adds to the same array.
   */
  getLdr(callback: (rules?: StyleRules) => void): unknown;
}

/** Degrees. */
export interface HitPosition {
  lat: number;
  lon: number;
  /** Lines beside the place are wanted too. */
  beside?: LinesBeside;
}

/** Lines are thinner than a finger: those that are drawn up to `reach` pixels from it, and how far away each of them is. */
export interface LinesBeside {
  reach: number;
  /**
   * Filled by `isBeside`. A line hit within its own breadth is found without an entry here.
   */
  distances: Map<BucketRow, number>;
}

/** The finger, in degrees and in pixels of the whole world. */
export interface Finger extends PlanePoint {
  pixelX: number;
  pixelY: number;
  place: CanvasPlace;
  beside?: LinesBeside;
}

export function fingerAt(map: unknown, { lat, lon, beside }: HitPosition): Finger {
  const place = placeAtPixel(WORLD, getZoomLevel(map), 1);
  return { x: Number(lon), y: Number(lat), place, beside, ...toPixel(place, Number(lon), Number(lat)) };
}

/** The rows of a bucket that are drawn below a position, as they are drawn now. */
export function findRecords(
  bucket: Bucket | null | undefined,
  position: HitPosition,
  map: unknown,
  owner: HitOwner,
): BucketRow[] {
  const found: BucketRow[] = [];
  const rows = rowsOf(bucket);
  if (rows.length === 0) return found;
  const known = grids.get(rows);
  // The short way holds only for the very rules object that marked the grid and an unchanged
  // number of rows. Other rules may draw the same rows differently.
  if (known?.count === rows.length && owner._ldr && known.plainRules === owner._ldr) {
    const [x, y] = [Number(position.lon), Number(position.lat)];
    known.eachAt(x, y, (row, shape) => {
      if (row._qel_passedDisplayFilter !== false && isInStoredBox(row, x, y) && holdsPoint(shape, x, y)) {
        found.push(row);
      }
    });
    return found;
  }
  const finger = fingerAt(map, position);
  owner.getLdr((rules) => {
    const symbolizers = new RowSymbolizers(owner);
    const testRow = (row: BucketRow, shape: ShapeRef) => {
      // Only an explicit false hides a row; one that no filter has looked at is tested.
      if (row._qel_passedDisplayFilter === false) return;
      symbolizers.get(row, row, (symbolizer) => {
        if (symbolizer && isHit(row, shape, symbolizer, finger)) found.push(row);
      });
    };
    const testAll = (list: readonly BucketRow[]) => {
      for (const row of list) {
        const shape = shapeOf(row);
        if (shape) testRow(row, shape);
      }
    };
    // Missing rules or `Fields` also lead here, since undefined isn't 0: without proof that rows
    // share a symbolizer, each is asked for its own.
    if (rules?.Fields?.length !== 0 || rows.length < LEAST_GRID) {
      testAll(rows);
      return;
    }
    // One symbolizer draws all rows. If it doesn't turn them, areas are only hit where they lie.
    symbolizers.get(rows[0], rows[0], (symbolizer) => {
      // The keys count, not their values: even an empty ANGLE sends the rows to the full test, as
      // the grid knows only the boxes of unturned shapes.
      const properties = symbolizer?.renderingProperty;
      if (!properties || 'ANGLE' in properties || 'ORIGIN' in properties) {
        testAll(rows);
        return;
      }
      const grid = gridOf(rows);
      const isPlain = grid.others.length === 0 && symbolizer instanceof BasicSymbolizer;
      // Set anew at each pass, so a style that isn't plain also takes away the mark of an earlier
      // one.
      grid.plainRules = isPlain ? rules : null;
      // Areas come first and other shapes after them, so the result of a mixed bucket isn't in the
      // order of its rows.
      grid.eachAt(finger.x, finger.y, testRow);
      testAll(grid.others);
    });
  });
  return found;
}

/** From so many rows on, sorting them pays. */
const LEAST_GRID = 50;

/** The grids of buckets, by their lists of rows, which are replaced when a row goes. */
const grids = new WeakMap<readonly BucketRow[], AreaGrid>();

/**
 * Rows appended to the same list change the count and cause a new grid. An exchange that keeps the
 * length goes unnoticed, so it needs a new list.
 */
function gridOf(rows: readonly BucketRow[]): AreaGrid {
  let grid = grids.get(rows);
  if (!grid || grid.count !== rows.length) {
    grid = new AreaGrid(rows);
    grids.set(rows, grid);
  }
  return grid;
}

/**
 * Web Mercator, with y counted from the north: longitude 0 and latitude 0 give half of each scale.
 * It must agree with `world` in the flat shapes, which `distanceToLine` multiplies by the same
 * scales.
 */
function toPixel(
  place: CanvasPlace,
  longitude: number,
  latitude: number,
): { pixelX: number; pixelY: number } {
  const sine = Math.sin((latitude * Math.PI) / 180);
  return {
    pixelX: ((longitude + 180) / 360) * place.scaleX,
    pixelY: (0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI)) * place.scaleY,
  };
}

function isHit(row: BucketRow, shape: ShapeRef, symbolizer: Symbolizer, finger: Finger): boolean {
  const properties = symbolizer.renderingProperty;
  const kind = shape.shapes.kinds[shape.index];
  // Comes before the check of the symbolizer's class, because points and turned symbols can be hit
  // whatever draws them.
  if (kind === ShapeKind.point || 'ANGLE' in properties || 'ORIGIN' in properties) {
    return isSymbolHit(row, shape, properties, finger);
  }
  if (!(symbolizer instanceof BasicSymbolizer)) return false;
  const type = Number(row._GEO_TYPE);
  if (type === 2 || kind === ShapeKind.line || kind === ShapeKind.lines) {
    const breadth = Math.max(LINE_TOLERANCE, (Number.parseFloat(properties.SIZE) || 0) / 2);
    // The search may stop early only within `breadth`, so a distance handed to `isBeside` is the
    // true least one.
    const distance = distanceToLine(shape, finger, breadth);
    return distance <= breadth || isBeside(row, distance, finger.beside);
  }
  if (type !== 3 && type !== 6 && !isArea(kind)) return false;
  return isInStoredBox(row, finger.x, finger.y) && holdsPoint(shape, finger.x, finger.y);
}

function isBeside(row: BucketRow, distance: number, beside: LinesBeside | undefined): boolean {
  if (!beside || distance > beside.reach || !row._qel_visible) return false;
  beside.distances.set(row, distance);
  return true;
}

/** Points, and what is drawn in a box of its own: labels and turned symbols. */
function isSymbolHit(
  row: BucketRow,
  shape: ShapeRef,
  properties: RenderingProperties,
  finger: Finger,
): boolean {
  const { shapes, index } = shape;
  const i = index * 4;
  const drawn = row.RENDERING_PROPS ?? null;
  const hasArea = drawn !== null || isArea(shapes.kinds[index]);
  // The box in which the row was last drawn goes before the box of its geometry.
  const [west, south, east, north] = drawn
    ? [drawn.xMin, drawn.yMin, drawn.xMax, drawn.yMax]
    : shapes.boxes.subarray(i, i + 4);
  if (hasArea && (properties.ANGLE || properties.ORIGIN || drawn)) {
    const place = { x: finger.x, y: finger.y };
    const angle = Number.parseInt(properties.ANGLE, 10) || 0;
    // Instead of turning the box, the finger is turned back around it, in pixels, where angles
    // keep their shape. A missing or unreadable angle counts as 0.
    if (angle) {
      const topLeft = toPixel(finger.place, west, north);
      const bottomRight = toPixel(finger.place, east, south);
      const turned = { x: finger.pixelX, y: finger.pixelY };
      const corner = { x: topLeft.pixelX, y: topLeft.pixelY };
      const width = bottomRight.pixelX - topLeft.pixelX;
      const height = bottomRight.pixelY - topLeft.pixelY;
      getUnrotatedPosition(turned, corner, width, height, angle, properties.ORIGIN ?? undefined);
      Object.assign(place, toDegrees(finger.place, turned.x, turned.y));
    }
    if (!drawn) return holdsPoint(shape, place.x, place.y);
    return place.x >= west && place.x <= east && place.y >= south && place.y <= north;
  }
  const { SIZE, HEIGHT } = properties;
  // NaN and 0 both fall through: HEIGHT 30 gives 15, SIZE 10 alone gives 5, neither gives 7.
  const tolerance = (Number.parseFloat(HEIGHT) || Number.parseFloat(SIZE)) / 2 || POINT_TOLERANCE;
  const isAnchored = Number(row._Y_COORD) !== 0 && row._Y_COORD != null && row._Y_COORD !== '';
  const x = isAnchored ? Number(row._X_COORD) : (west + east) / 2;
  const y = isAnchored ? Number(row._Y_COORD) : (south + north) / 2;
  const { pixelX, pixelY } = toPixel(finger.place, x, y);
  return Math.hypot(pixelX - finger.pixelX, pixelY - finger.pixelY) <= tolerance;
}

function isInStoredBox({ _XMIN, _YMIN, _XMAX, _YMAX }: ServerRow, x: number, y: number): boolean {
  // Number() makes 0 of null and of empty text, which would pass for a real edge.
  const isNoBox = _XMIN == null || _XMIN === '' || _YMIN == null || _YMIN === '';
  return !isNoBox && x >= Number(_XMIN) && x <= Number(_XMAX) && y >= Number(_YMIN) && y <= Number(_YMAX);
}

/** Whether an area holds a place, its holes left out. */
export function holdsPoint({ shapes, index }: ShapeRef, x: number, y: number): boolean {
  const { shapeStarts, pathStarts, partStarts, degrees } = shapes;
  let isInside = false;
  for (let path = shapeStarts[index]; path < shapeStarts[index + 1]; path++) {
    if (partStarts[path]) {
      // Leaving before the next part keeps overlapping parts from cancelling each other out.
      if (isInside) return true;
      isInside = false;
    }
    const end = pathStarts[path + 1] * 2;
    // Starting with the edge from the last point to the first closes the ring even if its ends
    // differ.
    let last = end - 2;
    for (let i = pathStarts[path] * 2; i < end; last = i, i += 2) {
      const y1 = degrees[i + 1];
      const y2 = degrees[last + 1];
      // An end at exactly y counts as below, so a corner shared by two edges isn't counted twice.
      // Level edges drop out too, which keeps the division below from dividing by 0.
      if (y1 > y === y2 > y) continue;
      // Counts edges east of the place. In a square from 0 to 40 with a hole from 10 to 20, the
      // place 15, 15 flips once for the shell and once for the hole, and ends outside.
      if (x < ((degrees[last] - degrees[i]) * (y - y1)) / (y2 - y1) + degrees[i]) isInside = !isInside;
    }
  }
  return isInside;
}

/** Pixels between the finger and a line. Looks no further once they are few enough. */
export function distanceToLine({ shapes, index }: ShapeRef, finger: Finger, enough: number): number {
  const { shapeStarts, pathStarts, world } = shapes;
  const { scaleX, scaleY } = finger.place;
  let least = Number.POSITIVE_INFINITY;
  for (let path = shapeStarts[index]; path < shapeStarts[index + 1]; path++) {
    // Begins at the second point of each path, so that separate lines aren't joined. A path of one
    // point adds nothing, and without any segment the result is Infinity.
    for (let i = pathStarts[path] * 2 + 2; i < pathStarts[path + 1] * 2; i += 2) {
      const x = world[i - 2] * scaleX - finger.pixelX;
      const y = world[i - 1] * scaleY - finger.pixelY;
      const dx = world[i] * scaleX - finger.pixelX - x;
      const dy = world[i + 1] * scaleY - finger.pixelY - y;
      const squaredLength = dx * dx + dy * dy;
      // The nearest spot on the segment, from 0 to 1; a segment without length gives 0 instead of
      // NaN. From 0 to 100 with the finger at 50 and 5 pixels off, it is 0.5 and the distance 5.
      const along = squaredLength && Math.min(1, Math.max(0, -(x * dx + y * dy) / squaredLength));
      least = Math.min(least, Math.hypot(x + along * dx, y + along * dy));
      if (least <= enough) return least;
    }
  }
  return least;
}
