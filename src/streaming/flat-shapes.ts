import type { ComplexPolygon, MultiLineString, MultiPolygon } from '../geometry/multi-part.ts';
import type { Polygon } from '../geometry/polygon.ts';
import type { Geometry, PlanePoint } from '../geometry/types.ts';

/**
 * What a flat shape is: the type codes of WKB. Those of collections don't occur; collections stay texts.
 */
export const ShapeKind = {
  none: 0,
  point: 1,
  line: 2,
  area: 3,
  points: 4,
  lines: 5,
  areas: 6,
} as const;

export type ShapeKind = (typeof ShapeKind)[keyof typeof ShapeKind];

/**
 * Many geometries as flat numbers, for drawing and hits. A shape is a run of paths, a path a run of points: a point, a
 * line, or a closed ring. Of an area the first ring of each part is its shell, and the holes follow it.
 *
 * Points of shape `i`: from `pathStarts[shapeStarts[i]]` to `pathStarts[shapeStarts[i + 1]]`, two numbers each.
 */
export interface FlatShapes {
  kinds: Uint8Array;
  /** The first path of each shape, and behind the last shape the number of all paths. */
  shapeStarts: Uint32Array;
  /** The first point of each path, and behind the last path the number of all points. */
  pathStarts: Uint32Array;
  /** By path: 1 where a part begins, 0 for the holes in it. */
  partStarts: Uint8Array;
  /** Longitude, latitude, longitude, … in degrees. */
  degrees: Float64Array;
  /**
   * The same points on the map of the world, whose sides are 1 long: x from the west, y from the north. A world pixel
   * is this times 256 × 2^zoom, so that drawing needs no trigonometry. Holes run against their shell, whichever way the
   * service has them: a canvas fills those that don't.
   */
  world: Float64Array;
  /** xMin, yMin, xMax, yMax of each shape, in degrees. */
  boxes: Float64Array;
}

/** One shape among many. */
export interface ShapeRef {
  shapes: FlatShapes;
  index: number;
}

/** Coordinates beyond it have no place on the map, whose edges lie at 85.05 degrees. */
const MOST_SINE = 0.9999999;
const RADIANS = Math.PI / 180;

/** Collects geometries point by point: `beginShape`, `beginPath`, `addPoint`. */
export class ShapeBuilder {
  private readonly kinds: ShapeKind[] = [];
  private readonly shapeStarts: number[] = [];
  private readonly pathStarts: number[] = [];
  private readonly partStarts: number[] = [];
  /** Longer than what it holds. */
  private degrees = new Float64Array(64);
  private used = 0;

  /** How many shapes there are. */
  get length(): number {
    return this.kinds.length;
  }

  beginShape(kind: ShapeKind): void {
    this.kinds.push(kind);
    this.shapeStarts.push(this.pathStarts.length);
  }

  /** @param isPart false for a hole in the part before */
  beginPath(isPart = true): void {
    this.pathStarts.push(this.used / 2);
    this.partStarts.push(isPart ? 1 : 0);
  }

  /** Hot: every vertex of every shape. */
  addPoint(x: number, y: number): void {
    if (this.used === this.degrees.length) {
      const longer = new Float64Array(this.used * 2);
      longer.set(this.degrees);
      this.degrees = longer;
    }
    this.degrees[this.used] = x;
    this.degrees[this.used + 1] = y;
    this.used += 2;
  }

  /** Takes the last shapes away until so many are left. */
  cutTo(length: number): void {
    if (length >= this.length) return;
    const path = this.shapeStarts[length];
    if (path < this.pathStarts.length) this.used = this.pathStarts[path] * 2;
    this.pathStarts.length = path;
    this.partStarts.length = path;
    this.shapeStarts.length = length;
    this.kinds.length = length;
  }

  /** All shapes, in memory of their own that can be handed to another thread. */
  finish(): FlatShapes {
    const degrees = this.degrees.slice(0, this.used);
    const shapeStarts = new Uint32Array([...this.shapeStarts, this.pathStarts.length]);
    const pathStarts = new Uint32Array([...this.pathStarts, this.used / 2]);
    const partStarts = new Uint8Array(this.partStarts);
    const world = projected(degrees);
    turnHoles(world, pathStarts, partStarts);
    return {
      kinds: new Uint8Array(this.kinds),
      shapeStarts,
      pathStarts,
      partStarts,
      degrees,
      world,
      boxes: boxesOf(degrees, shapeStarts, pathStarts),
    };
  }
}

/** The memory of shapes, to be handed to another thread instead of being copied. */
export function buffersOf(shapes: FlatShapes): ArrayBuffer[] {
  return Object.values(shapes).map((list) => list.buffer as ArrayBuffer);
}

/** Hot: every vertex of every shape. */
function projected(degrees: Float64Array): Float64Array {
  const world = new Float64Array(degrees.length);
  for (let i = 0; i < degrees.length; i += 2) {
    const sine = Math.max(-MOST_SINE, Math.min(MOST_SINE, Math.sin(degrees[i + 1] * RADIANS)));
    world[i] = (degrees[i] + 180) / 360;
    world[i + 1] = 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI);
  }
  return world;
}

function turnHoles(points: Float64Array, pathStarts: Uint32Array, partStarts: Uint8Array): void {
  let shell = 0;
  for (let path = 0; path < partStarts.length; path++) {
    if (partStarts[path]) shell = path;
    else {
      const isShellClockwise = isClockwise(points, pathStarts, shell);
      if (isClockwise(points, pathStarts, path) === isShellClockwise) turnPath(points, pathStarts, path);
    }
  }
}

function isClockwise(points: Float64Array, pathStarts: Uint32Array, path: number): boolean {
  const from = pathStarts[path] * 2;
  const end = pathStarts[path + 1] * 2;
  // Counted from the first point on, since the numbers are large beside a ring.
  const [left, top] = [points[from], points[from + 1]];
  let area = 0;
  for (let i = from + 2; i < end; i += 2) {
    area += (points[i - 2] - left) * (points[i + 1] - top) - (points[i] - left) * (points[i - 1] - top);
  }
  return area > 0;
}

function turnPath(points: Float64Array, pathStarts: Uint32Array, path: number): void {
  // Turned as numbers, each pair stands as y, x.
  const turned = points.subarray(pathStarts[path] * 2, pathStarts[path + 1] * 2).reverse();
  for (let i = 0; i < turned.length; i += 2) [turned[i], turned[i + 1]] = [turned[i + 1], turned[i]];
}

/** Hot: every vertex of every shape. */
function boxesOf(degrees: Float64Array, shapeStarts: Uint32Array, pathStarts: Uint32Array): Float64Array {
  const count = shapeStarts.length - 1;
  const boxes = new Float64Array(count * 4);
  for (let shape = 0; shape < count; shape++) {
    let xMin = Number.POSITIVE_INFINITY;
    let yMin = Number.POSITIVE_INFINITY;
    let xMax = Number.NEGATIVE_INFINITY;
    let yMax = Number.NEGATIVE_INFINITY;
    const end = pathStarts[shapeStarts[shape + 1]] * 2;
    for (let i = pathStarts[shapeStarts[shape]] * 2; i < end; i += 2) {
      const x = degrees[i];
      const y = degrees[i + 1];
      if (x < xMin) xMin = x;
      if (x > xMax) xMax = x;
      if (y < yMin) yMin = y;
      if (y > yMax) yMax = y;
    }
    boxes[shape * 4] = xMin;
    boxes[shape * 4 + 1] = yMin;
    boxes[shape * 4 + 2] = xMax;
    boxes[shape * 4 + 3] = yMax;
  }
  return boxes;
}

const TYPE_WORDS: { [Kind in ShapeKind]: string } = {
  0: '',
  1: 'POINT',
  2: 'LINESTRING',
  3: 'POLYGON',
  4: 'MULTIPOINT',
  5: 'MULTILINESTRING',
  6: 'MULTIPOLYGON',
};

/** A shape as WKT; the empty text for none. */
export function wktOf({ shapes, index }: ShapeRef): string {
  const kind = shapes.kinds[index] as ShapeKind;
  const { shapeStarts, pathStarts, partStarts, degrees } = shapes;
  const [first, end] = [shapeStarts[index], shapeStarts[index + 1]];
  const paths: string[] = [];
  for (let path = first; path < end; path++) {
    let text = '';
    for (let i = pathStarts[path] * 2; i < pathStarts[path + 1] * 2; i += 2) {
      text += `${text && ','}${degrees[i]} ${degrees[i + 1]}`;
    }
    paths.push(`(${text})`);
  }
  switch (kind) {
    case ShapeKind.none:
      return '';
    case ShapeKind.point:
    case ShapeKind.line:
      return `${TYPE_WORDS[kind]}${paths[0]}`;
    case ShapeKind.area:
    case ShapeKind.points:
    case ShapeKind.lines:
      return `${TYPE_WORDS[kind]}(${paths.join(',')})`;
    case ShapeKind.areas: {
      let text = '';
      for (let path = 0; path < paths.length; path++) {
        if (partStarts[first + path]) text += `${path ? '),' : ''}(`;
        else text += ',';
        text += paths[path];
      }
      return `MULTIPOLYGON(${text}${text && ')'})`;
    }
  }
}

export function isArea(kind: number): boolean {
  return kind === ShapeKind.area || kind === ShapeKind.areas;
}

/** Adds one shape: the geometry, or none. */
export function addGeometry(builder: ShapeBuilder, geometry: Geometry | null): void {
  const addPath = (points: readonly PlanePoint[], isPart = true) => {
    builder.beginPath(isPart);
    for (const { x, y } of points) builder.addPoint(x, y);
  };
  const addRings = (area: Polygon | ComplexPolygon) => {
    const rings = 'Collection' in area ? area.Collection : [area];
    for (const [i, ring] of rings.entries()) addPath(ring.points, i === 0);
  };
  switch (geometry?.TYPE) {
    case 'POINT':
      builder.beginShape(ShapeKind.point);
      addPath(geometry.getPoints());
      break;
    case 'LINESTRING':
      builder.beginShape(ShapeKind.line);
      addPath(geometry.getPoints());
      break;
    case 'MULTILINESTRING':
      builder.beginShape(ShapeKind.lines);
      for (const line of (geometry as MultiLineString).lineStringArray) addPath(line.points);
      break;
    case 'POLYGON':
    case 'COMPLEXPOLYGON':
      builder.beginShape(ShapeKind.area);
      addRings(geometry as Polygon);
      break;
    case 'MULTIPOLYGON':
      builder.beginShape(ShapeKind.areas);
      for (const part of (geometry as MultiPolygon).superCollection) addRings(part);
      break;
    case 'BOUNDS':
    case 'CIRCLE':
      builder.beginShape(ShapeKind.area);
      addPath(geometry.getPoints());
      break;
    default:
      builder.beginShape(ShapeKind.none);
  }
}
