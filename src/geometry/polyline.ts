import { error } from '../foundation/util/log.ts';
import { Bounds } from './bounds.ts';
import { projectPath } from './earth/utm.ts';
import { type Handle, HandleMaker } from './handles.ts';
import { LineSegment } from './line-segment.ts';
import { meanOf, pathLength } from './plane.ts';
import { clonePoints, Point, pointsText } from './point.ts';
import type { Geometry, GeometryType, PlanePoint } from './types.ts';

/** Distance within which a drawn path is straightened, in pixels. */
const DEFAULT_SIMPLIFY_TOLERANCE = 2;

/** The common base of lines and rings: an ordered list of points, which is shared with whoever passed it in. */
export class Polyline {
  static readonly TYPE: GeometryType | undefined;

  TYPE: GeometryType;
  points: Point[];

  constructor(points?: Point[]) {
    this.TYPE = (this.constructor as typeof Polyline).TYPE as GeometryType;
    this.points = points ?? [];
  }

  getVertexCount(): number {
    return this.points.length;
  }

  getVertex(index: number): Point {
    return this.points[index];
  }

  getPoints(): Point[] {
    return this.points;
  }

  setPoints(points: Point[]): void {
    this.points = points;
  }

  getBounds(): Bounds {
    return new Bounds(this.points);
  }

  /** Where a label or the rotation handle goes. */
  getCenter(): Point | null {
    error('Qel.Core.Geometry.Polyline.getCenter: a bare polyline has no centre');
    return null;
  }

  getClone(): Polyline {
    throw new Error('Qel.Core.Geometry.Polyline.getClone: a bare polyline can not be copied');
  }

  /** Square metres. */
  getArea(): number {
    return 0;
  }

  /** Metres on the ground, measured in the UTM zone of the first point. */
  getLength(): number {
    return pathLength(projectPath(this.points));
  }

  intersects(_geometry: Geometry): boolean {
    throw new Error('Intersects implemenation is not supported to Qel.Core.Geometry.LineString');
  }

  getHandles(origin?: Point): Handle[] {
    if (!HandleMaker.isAvailable()) return [];
    const maker = new HandleMaker();
    const { points } = this;
    // The origin moves with the geometry, and the handle follows when it is told.
    maker.rotation(origin?.getClone() ?? this.getCenter());
    for (const [i, { x, y }] of points.entries()) maker.vertex(i, new Point(x, y));
    for (let i = 0; i < points.length - 1; i++) {
      const middle = new Point(
        (points[i].x + points[i + 1].x) / 2,
        (points[i].y + points[i + 1].y) / 2,
        true,
      );
      maker.insertVertex(i, middle);
    }
    maker.whole(this.getClone() as Geometry);
    return maker.handles;
  }

  /** Puts a point at that place of the list; a place outside the list changes nothing and gives false. */
  insertVertex(point: Point, index: number): boolean {
    if (!(index >= 0 && index <= this.points.length)) return false;
    this.points.splice(index, 0, point);
    return true;
  }

  /**
   * Leaves out the points that lie within the tolerance of the path without them. A polygon also keeps its last
   * vertex before the closing point.
   */
  simplify(tolerance?: number): void {
    const { points } = this;
    if (points.length < 3) return;
    const lastOfPath = this.TYPE === 'POLYGON' ? points.length - 2 : points.length - 1;
    const limit = tolerance && tolerance > 0 ? tolerance : DEFAULT_SIMPLIFY_TOLERANCE;
    const kept = bends(points, lastOfPath, limit).map((index) => points[index]);
    this.points = kept.concat(points.slice(lastOfPath));
  }
}

/** The places of the first point and of every bend before the last one, in order. */
function bends(points: readonly PlanePoint[], last: number, tolerance: number): number[] {
  const found: number[] = [];
  const waiting: [from: number, to: number][] = [[0, last]];
  while (waiting.length) {
    const [from, to] = waiting.pop()!;
    const chord = new LineSegment(points[from], points[to]);
    let farthest = from;
    let distance = 0;
    for (let i = from + 1; i < to; i++) {
      const here = chord.distanceToPoint(points[i]);
      if (here <= distance) continue;
      distance = here;
      farthest = i;
    }
    if (distance >= tolerance) waiting.push([farthest, to], [from, farthest]);
    else found.push(from);
  }
  return found;
}

/** An open line. */
export class LineString extends Polyline {
  static override readonly TYPE: GeometryType = 'LINESTRING';

  getServerGeoType(): number {
    return 2;
  }

  override toString(): string {
    return `LINESTRING(${pointsText(this.points)})`;
  }

  /** The mean of the vertices, which counts the common end of a closed line once. */
  override getCenter(): Point | null {
    const { points } = this;
    const last = points.length - 1;
    if (last < 0) return null;
    const count = last > 0 && points[0].equals(points[last]) ? last : points.length;
    const { x, y } = meanOf(points, count);
    const unbounded = points.some((point) => point.unbounded);
    return new Point(x, y, unbounded);
  }

  override getClone(): LineString {
    return new LineString(clonePoints(this.points));
  }
}
