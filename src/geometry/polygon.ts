import { projectPath } from './earth/utm.ts';
import { type Handle, HandleMaker } from './handles.ts';
import { doubleRingArea, insidePointNear, insideSpans, meanOf, ringArea } from './plane.ts';
import { clonePoints, Point, pointsText } from './point.ts';
import { Polyline } from './polyline.ts';
import type { Geometry, GeometryType, PlanePoint } from './types.ts';

/** Plane area, in square degrees, below which a ring counts as a line. */
const LEAST_AREA = 1e-20;

/** A ring. It is closed when it is made (on the caller's own list), unless closing is switched off. */
export class Polygon extends Polyline {
  static override readonly TYPE: GeometryType = 'POLYGON';

  constructor(points?: Point[], autoClose = true) {
    if (autoClose !== false && points && points.length > 2 && !points[0].equals(points[points.length - 1])) {
      points.push(points[0].getClone());
    }
    super(points);
  }

  static fromEnvelope(xMin: number, yMin: number, xMax: number, yMax: number): Polygon {
    return new Polygon([
      new Point(xMin, yMin),
      new Point(xMax, yMin),
      new Point(xMax, yMax),
      new Point(xMin, yMax),
      new Point(xMin, yMin),
    ]);
  }

  getServerGeoType(): number {
    return 3;
  }

  override getClone(): Polygon {
    return new Polygon(clonePoints(this.points));
  }

  override toString(): string {
    return `POLYGON((${pointsText(this.points)}))`;
  }

  /** Square metres, measured in the UTM zone of the first point. */
  override getArea(): number {
    return ringArea(projectPath(this.points));
  }

  /** The area on the plane, in the points' own units. */
  getAreaForInput(points?: readonly PlanePoint[] | null): number {
    return points ? ringArea(points) : 0;
  }

  /** The mean of the vertices, without the closing point. */
  getAveragePosition(): Point | null {
    const count = this.points.length - 1;
    if (count < 1) return null;
    const { x, y } = meanOf(this.points, count);
    return new Point(x, y, true);
  }

  getCentroid(): Point | null {
    const { points } = this;
    if (points.length < 2) return null;
    const doubleArea = doubleRingArea(points);
    if (Math.abs(doubleArea / 2) < LEAST_AREA) return this.getAveragePosition();

    const origin = points[0];
    let x = 0;
    let y = 0;
    for (let i = 1; i < points.length - 1; i++) {
      const fromX = points[i].x - origin.x;
      const fromY = points[i].y - origin.y;
      const toX = points[i + 1].x - origin.x;
      const toY = points[i + 1].y - origin.y;
      const weight = fromX * toY - toX * fromY;
      x += (fromX + toX) * weight;
      y += (fromY + toY) * weight;
    }
    const centroid = new Point(x / (3 * doubleArea) + origin.x, y / (3 * doubleArea) + origin.y, true);
    const { xMin, yMin, xMax, yMax } = this.getBounds();
    const isOutside = centroid.x < xMin || centroid.x > xMax || centroid.y < yMin || centroid.y > yMax;
    return isOutside ? this.getAveragePosition() : centroid;
  }

  /** A place for the label: the centroid, or a point inside the ring when the centroid lies outside. */
  override getCenter(): Point | null {
    const centroid = this.getCentroid();
    if (!centroid || this.contains(centroid)) return centroid;
    return this.adjustCenter(this.points, centroid);
  }

  /** Moves a point that lies outside a ring to a place inside it, or gives its copy when there is none near. */
  adjustCenter(points: readonly PlanePoint[], point: PlanePoint): Point {
    const { x, y } = insidePointNear([points], point) ?? point;
    return new Point(x, y, true);
  }

  /**
   * Writes the widths and centres of the stretches of the horizontal line at height y that lie inside the ring, and
   * gives their number; 0 when an edge lies within the tolerance of the line.
   */
  horizontalSegments(
    points: readonly PlanePoint[],
    widths: number[],
    centres: number[],
    y: number,
    tolerance = 0,
  ): number {
    const spans = insideSpans([points], y, tolerance);
    for (const [i, span] of spans.entries()) {
      widths[i] = span.width;
      centres[i] = span.centre;
    }
    return spans.length;
  }

  override intersects(geometry: Geometry): boolean {
    if (!geometry) throw new Error('Qel.Core.Geometry.Polygon.intersects can not take a null parameter');
    if (geometry.TYPE === 'POINT') return this.contains(geometry as Point);
    if (geometry.TYPE === 'BOUNDS') return geometry.getBounds().intersects(this.getBounds());
    throw new Error('Only Point in polygon is supported');
  }

  /** Lower and left edges belong to the polygon, upper and right edges don't, so neighbours share no point. */
  contains(point: Point): boolean {
    if (!point) throw new Error('Qel.Core.Geometry.Polygon.intersects can not take a null parameter');
    if (point.TYPE !== 'POINT') {
      throw new Error('Qel.Core.Geometry.Polygon.intersects expects only point geometry');
    }
    const { points } = this;
    const { x, y } = point;
    let isInside = false;
    for (let i = 0, j = points.length - 1; i < points.length; j = i++) {
      const to = points[i];
      const from = points[j];
      if (to.y <= y === from.y <= y) continue;
      if (x < ((from.x - to.x) * (y - to.y)) / (from.y - to.y) + to.x) isInside = !isInside;
    }
    return isInside;
  }

  isClockWise(): boolean {
    const { points } = this;
    const count = points.length - 1;
    if (count < 3) return false;
    let lowest = 0;
    for (let i = 1; i < count; i++) {
      if (points[i].y < points[lowest].y) lowest = i;
    }
    return points[(lowest + count - 1) % count].x > points[(lowest + 1) % count].x;
  }
}

/** A polygon that keeps its number of vertices while it is edited. */
export class NPointPolygon extends Polygon {
  /** The closing point included. */
  numPoints: number;

  constructor(points?: Point[]) {
    super(points);
    this.numPoints = this.points.length;
  }

  override getClone(): NPointPolygon {
    return new NPointPolygon(clonePoints(this.points.slice(0, this.numPoints)));
  }

  override getVertexCount(): number {
    return this.numPoints;
  }

  override getVertex(index: number): Point {
    return (index < this.numPoints ? this.points[index] : null) as Point;
  }

  override insertVertex(_point: Point, _index: number): boolean {
    return false;
  }

  override setPoints(points: Point[]): void {
    const ring = points.slice(0, this.numPoints - 1);
    if (ring.length) ring.push(ring[0].getClone());
    this.points = ring;
  }

  override getHandles(): Handle[] {
    if (!HandleMaker.isAvailable()) return [];
    const maker = new HandleMaker();
    for (let i = 0; i < this.numPoints - 1; i++) maker.vertex(i, this.points[i].getClone());
    maker.whole(this.getClone());
    return maker.handles;
  }
}
