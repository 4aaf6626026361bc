import { Bounds } from './bounds.ts';
import { type Handle, HandleMaker } from './handles.ts';
import { LineSegment } from './line-segment.ts';
import type { LineString } from './polyline.ts';
import type { Area, Geometry, GeometryType, PlanePoint } from './types.ts';

const RADIANS = Math.PI / 180;

/** A longitude (x) and latitude (y) in degrees; made unbounded, any place on a plane. */
export class Point {
  static readonly TYPE: GeometryType = 'POINT';

  TYPE: GeometryType;
  x: number;
  y: number;
  unbounded: boolean;

  /** Coordinates are clamped to the globe here and nowhere else, and not at all for an unbounded point. */
  constructor(x: number, y: number, unbounded = false) {
    this.TYPE = 'POINT';
    if (unbounded === true) {
      this.x = x;
      this.y = y;
      this.unbounded = true;
    } else {
      this.x = Math.min(180, Math.max(-180, x));
      this.y = Math.min(90, Math.max(-90, y));
      this.unbounded = false;
    }
  }

  /** The code by which the data service knows this kind of geometry. */
  getServerGeoType(): number {
    return 1;
  }

  toString(): string {
    return `POINT(${this.x} ${this.y})`;
  }

  getX(): number {
    return this.x;
  }

  getY(): number {
    return this.y;
  }

  setX(x: number): void {
    this.x = x;
  }

  setY(y: number): void {
    this.y = y;
  }

  getLat(): number {
    return this.y;
  }

  getLng(): number {
    return this.x;
  }

  getLatRadians(): number {
    return this.y * RADIANS;
  }

  getLngRadians(): number {
    return this.x * RADIANS;
  }

  getPoints(): Point[] {
    return [this];
  }

  /** Takes over the coordinates of a point, or of the first point of a list. */
  setPoints(points: PlanePoint | readonly PlanePoint[] | null | undefined): void {
    const source = Array.isArray(points) ? points[0] : points;
    if (!source) return;
    this.x = source.x;
    this.y = source.y;
  }

  equals(point: PlanePoint): boolean {
    return this.x === point.x && this.y === point.y;
  }

  /** The tolerance counts for lines only and is in the units of their coordinates. */
  intersects(geometry: Geometry, tolerance?: number): boolean {
    if (!geometry) throw new Error('Qel.Core.Geometry.Point.intersects can not take a null parameter');
    switch (geometry.TYPE) {
      case 'POINT':
        return this.equals(geometry as Point);
      case 'POLYGON':
      case 'COMPLEXPOLYGON':
      case 'MULTIPOLYGON':
      case 'CIRCLE':
      case 'BOUNDS':
        return (geometry as Area).contains(this);
      case 'LINESTRING':
        return this.isOnLine(geometry as LineString, tolerance || Number.EPSILON);
      default:
        throw new Error('Other geometry types not supported.');
    }
  }

  private isOnLine(line: LineString, tolerance: number): boolean {
    for (let i = 0; i < line.getVertexCount() - 1; i++) {
      if (new LineSegment(line.getVertex(i), line.getVertex(i + 1)).isCloseTo(this, tolerance)) return true;
    }
    return false;
  }

  getClone(): Point {
    return new Point(this.x, this.y, this.unbounded);
  }

  getCenter(): Point {
    return this.getClone();
  }

  getCentroid(): Point {
    return this.getClone();
  }

  getBounds(): Bounds {
    return new Bounds([this]);
  }

  getHandles(): Handle[] {
    if (!HandleMaker.isAvailable()) return [];
    const maker = new HandleMaker();
    maker.rotation(this.getClone());
    maker.whole(this.getClone());
    return maker.handles;
  }
}

/** Copies of all points, each with its own coordinates and flag. */
export function clonePoints(points: readonly Point[]): Point[] {
  return points.map((point) => point.getClone());
}

/** Points as WKT writes them: `1 2,3 4`. */
export function pointsText(points: readonly PlanePoint[]): string {
  let text = '';
  for (const point of points) text += `${text && ','}${point.x} ${point.y}`;
  return text;
}
