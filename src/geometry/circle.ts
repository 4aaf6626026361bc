import { Bounds } from './bounds.ts';
import { distanceBetweenLatLongs } from './earth/sphere.ts';
import { UtmZone } from './earth/utm.ts';
import { type Handle, HandleMaker } from './handles.ts';
import { Point, pointsText } from './point.ts';
import { Polygon } from './polygon.ts';
import type { Geometry, GeometryType, PlanePoint } from './types.ts';

const RING_SEGMENTS = 100;

/** The centre and boundary point in metres, and the way back to degrees. */
interface Measured {
  zone: UtmZone;
  centre: PlanePoint;
  boundary: PlanePoint;
  radius: number;
}

function unboundedPoint({ x, y }: PlanePoint): Point {
  return new Point(x, y, true);
}

/**
 * A drawn circle: its centre and one point on the boundary. The data service stores circles as rings; a circle made
 * from a ring keeps it and writes the same ring back.
 */
export class Circle {
  static readonly TYPE: GeometryType = 'CIRCLE';

  TYPE: GeometryType = 'CIRCLE';
  /** Centre and boundary point. */
  points: Point[];
  /** The ring that stands for the circle, once there is one. */
  polygon: Polygon | null = null;

  /** Takes a centre and a boundary point, or a ring of three or more points. */
  constructor(points: Point[]) {
    if (points.length > 2) {
      this.polygon = new Polygon(points);
      this.points = [centreOfRing(points), points[0].getClone()];
    } else {
      this.points = points.map(unboundedPoint);
    }
  }

  /**
   * The centre of the circle through three points. Three points on one line have no such circle: they give the middle
   * between the outer two.
   */
  static circumCenter(x1: number, y1: number, x2: number, y2: number, x3: number, y3: number): Point {
    const a = x2 - x1;
    const b = y2 - y1;
    const c = x3 - x1;
    const d = y3 - y1;
    const divisor = 2 * (a * d - b * c);
    if (divisor === 0) {
      const middleX = (Math.min(x1, x2, x3) + Math.max(x1, x2, x3)) / 2;
      const middleY = (Math.min(y1, y2, y3) + Math.max(y1, y2, y3)) / 2;
      return new Point(middleX, middleY, true);
    }
    const s2 = a * a + b * b;
    const s3 = c * c + d * d;
    return new Point(x1 + (d * s2 - b * s3) / divisor, y1 + (a * s3 - c * s2) / divisor, true);
  }

  getServerGeoType(): number {
    return 3;
  }

  getVertexCount(): number {
    return this.points.length;
  }

  getVertex(index: number): Point {
    return this.points[index];
  }

  getCenter(): Point {
    return unboundedPoint(this.points[0]);
  }

  getCentroid(): Point {
    return this.getCenter();
  }

  private measure(): Measured {
    const zone = UtmZone.at(this.points[0]);
    const centre = zone.project(this.points[0]);
    const boundary = zone.project(this.points[1]);
    const radius = Math.hypot(boundary.x - centre.x, boundary.y - centre.y);
    return { zone, centre, boundary, radius };
  }

  /** The great-circle distance in metres from the centre to the boundary point. */
  getRadius(): number {
    return distanceBetweenLatLongs(this.points[0], this.points[1]);
  }

  /** Moves the boundary point to that distance in metres, in the direction it has; east when it has none. */
  setRadius(metres: number): void {
    const { zone, centre, boundary, radius } = this.measure();
    const cosine = radius === 0 ? 1 : (boundary.x - centre.x) / radius;
    const sine = radius === 0 ? 0 : (boundary.y - centre.y) / radius;
    const { x, y } = zone.unproject({ x: centre.x + metres * cosine, y: centre.y + metres * sine });
    this.points[1] = new Point(x, y);
    this.clearBoundPoly();
  }

  /** The ring of the circle: it starts and ends at the boundary point. */
  calculatePolygon(): Polygon | null {
    if (this.points.length < 2) return null;
    const { zone, centre, boundary } = this.measure();
    const east = boundary.x - centre.x;
    const north = boundary.y - centre.y;
    const ring: Point[] = [];
    for (let i = 0; i < RING_SEGMENTS; i++) {
      const angle = (i * 2 * Math.PI) / RING_SEGMENTS;
      const cosine = Math.cos(angle);
      const sine = Math.sin(angle);
      const place = {
        x: centre.x + east * cosine - north * sine,
        y: centre.y + north * cosine + east * sine,
      };
      ring.push(unboundedPoint(zone.unproject(place)));
    }
    ring.push(ring[0].getClone());
    return new Polygon(ring);
  }

  /** The points of the ring, which is built on the first call. */
  getPoints(): Point[] {
    this.polygon ??= this.calculatePolygon();
    return this.polygon?.getPoints() ?? [];
  }

  /** Drops the ring after the centre or the boundary point has moved. */
  clearBoundPoly(): void {
    this.polygon = null;
  }

  getBounds(): Bounds {
    if (this.points.length !== 2) {
      throw new Error('Qel.Core.Geometry.Circle: do not get bounds of an empty circle!');
    }
    const { zone, centre, radius } = this.measure();
    const sides = [
      { x: centre.x + radius, y: centre.y },
      { x: centre.x, y: centre.y + radius },
      { x: centre.x - radius, y: centre.y },
      { x: centre.x, y: centre.y - radius },
    ];
    return new Bounds(sides.map((side) => unboundedPoint(zone.unproject(side))));
  }

  /** Square metres. */
  getArea(): number {
    return this.points.length === 2 ? Math.PI * this.measure().radius ** 2 : 0;
  }

  /** The circumference in metres. */
  getLength(): number {
    return this.points.length === 2 ? 2 * Math.PI * this.measure().radius : 0;
  }

  intersects(geometry: Geometry): boolean {
    if (!geometry) throw new Error('Qel.Core.Geometry.Circle.intersects can not take a null parameter');
    if (geometry.TYPE === 'POINT') return this.contains(geometry as Point);
    if (geometry.TYPE === 'BOUNDS') return geometry.getBounds().intersects(this.getBounds());
    throw new Error('Only Point in circle is supported');
  }

  /** The boundary belongs to the circle. */
  contains(point: Point): boolean {
    if (!point) throw new Error('Qel.Core.Geometry.Circle.intersects can not take a null parameter');
    if (point.TYPE !== 'POINT') {
      throw new Error('Qel.Core.Geometry.Circle.intersects expects only point geometry');
    }
    if (this.points.length < 2) return false;
    const { zone, centre, radius } = this.measure();
    const place = zone.project(point);
    return Math.hypot(place.x - centre.x, place.y - centre.y) <= radius;
  }

  getHandles(): Handle[] {
    if (!HandleMaker.isAvailable()) return [];
    const maker = new HandleMaker();
    for (const [i, point] of this.points.entries()) maker.vertex(i, point.getClone());
    maker.whole(this.getClone());
    return maker.handles;
  }

  /** The copy has points of its own and shares the ring. */
  getClone(): Circle {
    const copy = new Circle(this.points.map(unboundedPoint));
    copy.polygon = this.polygon;
    return copy;
  }

  toString(): string {
    if (this.points.length < 2) return '';
    return this.polygon ? this.polygon.toString() : `CIRCLE((${pointsText(this.points)}))`;
  }
}

/**
 * The centre of the circle through three points of a closed ring, a third of it apart: the data service rounds points, and between
 * neighbours a centimetre becomes metres at the centre.
 */
function centreOfRing(ring: readonly Point[]): Point {
  const zone = UtmZone.at(ring[0]);
  const count = ring.length - 1;
  const first = zone.project(ring[0]);
  const second = zone.project(ring[Math.round(count / 3)]);
  const last = zone.project(ring[Math.round((2 * count) / 3)]);
  const centre = Circle.circumCenter(first.x, first.y, second.x, second.y, last.x, last.y);
  const { x, y } = zone.unproject(centre);
  return new Point(x, y);
}
