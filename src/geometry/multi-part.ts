import { Bounds } from './bounds.ts';
import { latLongToMercator, mercatorToLatLong } from './earth/mercator.ts';
import { LineSegment } from './line-segment.ts';
import { insidePointNear } from './plane.ts';
import { clonePoints, Point, pointsText } from './point.ts';
import { Polygon } from './polygon.ts';
import { LineString, Polyline } from './polyline.ts';
import { PointGroups, readPointGroups } from './texts/wkt-tools.ts';
import type { Geometry, GeometryType } from './types.ts';

/** Metres by which the label point of a polygon is moved out of a hole. */
const STEP_OUT_OF_HOLE = 1;

function groupsOf<T>(
  input: string | PointGroups | T[] | null | undefined,
  unbounded: boolean,
): PointGroups | T[] {
  return input == null || typeof input === 'string' ? readPointGroups(input ?? '', unbounded) : input;
}

/** The rings of a polygon as WKT writes them: `(1 2,3 4),(5 6,7 8)`. */
function ringsText(polygon: Polygon): string {
  const rings = polygon instanceof ComplexPolygon ? polygon.Collection : [polygon];
  return rings.map((ring) => `(${pointsText(ring.points)})`).join(',');
}

/**
 * A polygon with holes. Beside its rings it keeps the flat list `points` of the shell, on which the inherited
 * operations work. Read from text the two hold separate points; made from ring lists they share the shell's.
 */
export class ComplexPolygon extends Polygon {
  static override readonly TYPE: GeometryType = 'COMPLEXPOLYGON';

  /** The shell, then the holes. */
  Collection: Polygon[];
  unbounded: boolean;

  constructor(wktOrRings?: string | PointGroups | Point[][] | null, unbounded = false) {
    const input = groupsOf(wktOrRings, unbounded);
    const isRead = input instanceof PointGroups;
    const rings = isRead ? input.groups : input;
    const shell = rings[0] ?? [];
    super(isRead ? clonePoints(shell) : shell);
    this.Collection = rings.map((ring) => new Polygon(ring));
    this.unbounded = unbounded;
  }

  get pointsCollection(): Point[] {
    return this.points;
  }

  /** A hole within a hole is an island. */
  override contains(point: Point): boolean {
    const [shell, ...holes] = this.Collection;
    if (!shell?.contains(point)) return false;
    return holes.filter((hole) => hole.contains(point)).length % 2 === 0;
  }

  override getArea(): number {
    const [shell, ...holes] = this.Collection;
    if (!shell) return 0;
    return holes.reduce((area, hole) => area - hole.getArea(), shell.getArea());
  }

  /**
   * A place for the label: the centroid; when that falls into a hole, a point just beyond the nearest edge of the
   * hole; when that is no good either, the nearest place inside on a horizontal line.
   */
  override getCenter(): Point | null {
    const centroid = this.getCentroid();
    if (!centroid || this.contains(centroid)) return centroid;
    const hole = this.Collection.slice(1).find((ring) => ring.contains(centroid));
    const beside = hole && besideHole(hole, centroid);
    if (beside && this.contains(beside)) return beside;
    const inside = insidePointNear(
      this.Collection.map((ring) => ring.points),
      centroid,
    );
    return inside ? new Point(inside.x, inside.y, true) : centroid;
  }

  override getClone(): ComplexPolygon {
    return new ComplexPolygon(this.Collection.length ? this.toString() : '', this.unbounded);
  }

  override toString(): string {
    return `POLYGON(${ringsText(this)})`;
  }
}

/** The point one metre beyond the hole's edge nearest to a point in the hole, seen from the hole's centroid. */
function besideHole(hole: Polygon, point: Point): Point | null {
  const ring = latLongToMercator(hole.points);
  const [place, middle] = latLongToMercator([point, hole.getCentroid()!]);
  let nearest = new LineSegment(ring[0], ring[1]);
  for (let i = 1; i < ring.length - 1; i++) {
    const edge = new LineSegment(ring[i], ring[i + 1]);
    if (edge.distanceToPoint(place) < nearest.distanceToPoint(place)) nearest = edge;
  }
  const { P0, P1 } = nearest;
  const dx = P1.x - P0.x;
  const dy = P1.y - P0.y;
  const along = (dx * (place.x - P0.x) + dy * (place.y - P0.y)) / (dx * dx + dy * dy);
  const foot = { x: P0.x + along * dx, y: P0.y + along * dy };
  const distance = Math.hypot(foot.x - middle.x, foot.y - middle.y);
  if (!(distance > 0)) return null;
  const stretch = (distance + STEP_OUT_OF_HOLE) / distance;
  const [beside] = mercatorToLatLong([
    { x: middle.x + (foot.x - middle.x) * stretch, y: middle.y + (foot.y - middle.y) * stretch },
  ]);
  return new Point(beside.x, beside.y);
}

/**
 * Several polygons, each with or without holes. `points` is the flat list of all shell points, on which the inherited
 * operations work; read from text it holds points of its own, made from parts it holds theirs.
 */
export class MultiPolygon extends Polygon {
  static override readonly TYPE: GeometryType = 'MULTIPOLYGON';

  superCollection: (Polygon | ComplexPolygon)[];
  unbounded: boolean;

  constructor(wktOrPolygons?: string | PointGroups | Polygon[] | null, unbounded = false) {
    const input = groupsOf(wktOrPolygons, unbounded);
    if (input instanceof PointGroups) {
      const parts = ringsByPart(input);
      super(
        parts.flatMap(([shell]) => clonePoints(shell)),
        false,
      );
      this.superCollection = parts.map((rings) =>
        rings.length > 1 ? new ComplexPolygon(new PointGroups(rings), unbounded) : new Polygon(rings[0]),
      );
    } else {
      super(
        input.flatMap((part) => part.points),
        false,
      );
      this.superCollection = input;
    }
    this.unbounded = unbounded;
  }

  get pointsCollection(): Point[] {
    return this.points;
  }

  override getServerGeoType(): number {
    return 6;
  }

  override contains(point: Point): boolean {
    return this.superCollection.some((part) => part.contains(point));
  }

  override getArea(): number {
    return this.superCollection.reduce((area, part) => area + part.getArea(), 0);
  }

  /** The label point of the largest part. */
  override getCenter(): Point | null {
    let largest: Polygon | null = null;
    let largestArea = Number.NEGATIVE_INFINITY;
    for (const part of this.superCollection) {
      const area = part.getArea();
      if (area <= largestArea) continue;
      largest = part;
      largestArea = area;
    }
    return largest?.getCenter() ?? null;
  }

  override getClone(): MultiPolygon {
    return new MultiPolygon(this.superCollection.length ? this.toString() : '', this.unbounded);
  }

  override toString(): string {
    return `MULTIPOLYGON(${this.superCollection.map((part) => `(${ringsText(part)})`).join(',')})`;
  }
}

function ringsByPart({ groups, parts }: PointGroups): Point[][][] {
  const found: Point[][][] = [];
  for (const [i, ring] of groups.entries()) {
    if (i > 0 && parts[i] === parts[i - 1]) found[found.length - 1].push(ring);
    else found.push([ring]);
  }
  return found;
}

/** Several lines. `points` is the flat list of the lines' own points. */
export class MultiLineString extends LineString {
  static override readonly TYPE: GeometryType = 'MULTILINESTRING';

  lineStringArray: LineString[];

  constructor(input: string | PointGroups | (LineString | Point[])[], unbounded = false) {
    const read = groupsOf(input, unbounded);
    const isRead = read instanceof PointGroups;
    if (isRead && !read.groups.length) {
      throw new Error(`Qel.Core.Geometry.MultiLineString: "${input}" holds no line`);
    }
    const lines = (isRead ? read.groups : read).map((line) =>
      line instanceof LineString ? line : new LineString(line),
    );
    super(lines.flatMap((line) => line.points));
    this.lineStringArray = lines;
  }

  override getServerGeoType(): number {
    return 5;
  }

  /** The copy has lists of its own and shares the points. */
  override getClone(): MultiLineString {
    return new MultiLineString(this.lineStringArray.map((line) => [...line.points]));
  }

  override getLength(): number {
    return this.lineStringArray.reduce((length, line) => length + line.getLength(), 0);
  }

  /** The centre of the line nearest to the middle of them all, which is taken in whole degrees. */
  override getCenter(): Point | null {
    const box = new Bounds(this.points).getCenter();
    const middle = { x: Math.trunc(box.x), y: Math.trunc(box.y) };
    let nearest: Point | null = null;
    let distance = Number.POSITIVE_INFINITY;
    for (const line of this.lineStringArray) {
      const centre = line.getCenter();
      if (!centre) continue;
      const here = Math.hypot(centre.x - middle.x, centre.y - middle.y);
      if (nearest && !(here < distance)) continue;
      nearest = centre;
      distance = here;
    }
    return nearest;
  }

  override toString(): string {
    return `MULTILINESTRING(${this.lineStringArray.map((line) => `(${pointsText(line.points)})`).join(',')})`;
  }
}

/**
 * The paths of each part: a line, or the outline of an area and the holes in it. They are cut from the flat list of points,
 * which is the one that edits change; when it no longer fits the parts, it is one path.
 */
export function partsOf(geometry: Polyline): Point[][][] {
  const { points } = geometry;
  let parts: Polyline[] = [geometry];
  if (geometry instanceof MultiLineString) parts = geometry.lineStringArray;
  else if (geometry instanceof MultiPolygon) parts = geometry.superCollection;
  if (parts.reduce((count, part) => count + part.points.length, 0) !== points.length) return [[points]];
  let end = 0;
  return parts.map((part) => {
    const start = end;
    end += part.points.length;
    const holes = part instanceof ComplexPolygon ? part.Collection.slice(1) : [];
    return [points.slice(start, end), ...holes.map((hole) => hole.points)];
  });
}

/** The lines and rings that a geometry consists of, themselves. Who changes one of them calls `joinPaths` then. */
export function editablePaths(geometry: Polyline): Polyline[] {
  if (geometry instanceof MultiLineString) return geometry.lineStringArray;
  if (geometry instanceof MultiPolygon) return geometry.superCollection.flatMap(editablePaths);
  return geometry instanceof ComplexPolygon && geometry.Collection.length > 0
    ? geometry.Collection
    : [geometry];
}

/** Brings the flat list of points in line with the changed parts. */
export function joinPaths(geometry: Polyline): void {
  if (geometry instanceof MultiLineString) {
    geometry.points = geometry.lineStringArray.flatMap(({ points }) => points);
  } else if (geometry instanceof MultiPolygon) {
    for (const part of geometry.superCollection) joinPaths(part);
    geometry.points = geometry.superCollection.flatMap(({ points }) => points);
  } else if (geometry instanceof ComplexPolygon && geometry.Collection.length > 0) {
    geometry.points = geometry.Collection[0].points;
  }
}

/** All lines of a geometry: paths, outlines and the edges of holes. */
export function pathsOf(geometry: Geometry): Point[][] {
  return geometry instanceof Polyline ? partsOf(geometry).flat() : [geometry.getPoints()];
}
