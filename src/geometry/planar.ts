import 'jsts/org/locationtech/jts/monkey.js';
import Coordinate from 'jsts/org/locationtech/jts/geom/Coordinate.js';
import Geometry from 'jsts/org/locationtech/jts/geom/Geometry.js';
import GeometryFactory from 'jsts/org/locationtech/jts/geom/GeometryFactory.js';
import LibraryLinearRing from 'jsts/org/locationtech/jts/geom/LinearRing.js';
import LibraryLineString from 'jsts/org/locationtech/jts/geom/LineString.js';
import LibraryPoint from 'jsts/org/locationtech/jts/geom/Point.js';
import Polygon from 'jsts/org/locationtech/jts/geom/Polygon.js';
import GeoJSONWriter from 'jsts/org/locationtech/jts/io/GeoJSONWriter.js';
import WKTReader from 'jsts/org/locationtech/jts/io/WKTReader.js';
import type { Bounds } from './bounds.ts';
import type { ComplexPolygon, MultiLineString, MultiPolygon } from './multi-part.ts';
import type { Geometry as OwnGeometry, PlanePoint } from './types.ts';

/**
 * The planar geometry library: predicates, buffers and distances. It is large, so only import this module where
 * such an operation is needed; the geometry classes do without it.
 */

/** A geometry of the library, as far as the client calls it. */
export interface PlanarGeometry {
  getGeometryType(): string;
  getNumGeometries(): number;
  getGeometryN(index: number): PlanarGeometry;
  getCoordinates(): PlanePoint[];
  getCentroid(): PlanarGeometry & { getX(): number; getY(): number };
  getEnvelopeInternal(): { getMinX(): number; getMinY(): number; getMaxX(): number; getMaxY(): number };
  getFactory(): PlanarFactory;
  isEmpty(): boolean;
  buffer(distance: number, quadrantSegments?: number): PlanarGeometry;
  distance(other: PlanarGeometry): number;
  intersection(other: PlanarGeometry): PlanarGeometry;
  intersects(other: PlanarGeometry): boolean;
  contains(other: PlanarGeometry): boolean;
  within(other: PlanarGeometry): boolean;
  overlaps(other: PlanarGeometry): boolean;
  touches(other: PlanarGeometry): boolean;
  toString(): string;
}

export interface PlanarPolygon extends PlanarGeometry {
  getExteriorRing(): PlanarGeometry;
  getNumInteriorRing(): number;
  getInteriorRingN(index: number): PlanarGeometry;
}

export interface PlanarFactory {
  createPoint(place: PlanePoint): PlanarGeometry;
  createLineString(places: PlanePoint[]): PlanarGeometry;
  createLinearRing(places: PlanePoint[]): PlanarGeometry;
  createPolygon(shell: PlanarGeometry, holes?: PlanarGeometry[]): PlanarPolygon;
  createMultiPolygon(polygons: PlanarGeometry[]): PlanarGeometry;
  createMultiLineString(lines: PlanarGeometry[]): PlanarGeometry;
}

type LibraryClass = new (coordinates: any, factory: any) => PlanarGeometry;

/**
 * The class with a constructor that also takes plain coordinates when it is given a factory. What it makes are
 * instances of the library's own class, and the library keeps its constructor.
 */
function acceptingPlainCoordinates(Class: LibraryClass): LibraryClass {
  function Accepting(coordinates: unknown, factory?: any): PlanarGeometry {
    const plain = coordinates instanceof Coordinate ? [coordinates] : coordinates;
    const sequence =
      factory && Array.isArray(plain) ? factory.getCoordinateSequenceFactory().create(plain) : coordinates;
    return new Class(sequence, factory);
  }
  Accepting.prototype = Class.prototype;
  return Object.setPrototypeOf(Accepting, Class);
}

Object.defineProperty(LibraryPoint.prototype, 'coordinate', {
  configurable: true,
  get(this: { getCoordinate(): PlanePoint }) {
    return this.getCoordinate();
  },
});

const LinearRing = acceptingPlainCoordinates(LibraryLinearRing as unknown as LibraryClass);
const LineString = acceptingPlainCoordinates(LibraryLineString as unknown as LibraryClass);
const Point = acceptingPlainCoordinates(LibraryPoint as unknown as LibraryClass);

export const planar = {
  Coordinate,
  Geometry,
  GeometryFactory,
  GeoJSONWriter,
  LinearRing,
  LineString,
  Point,
  Polygon,
  WKTReader,
};

/** The factory that serves wherever a caller needs no settings of its own. */
export const planarFactory = new GeometryFactory() as unknown as PlanarFactory;

/** The places as coordinates of the library. */
export function coordinatesOf(points: readonly PlanePoint[]): PlanePoint[] {
  return points.map(({ x, y }) => new Coordinate(x, y) as unknown as PlanePoint);
}

/** Turns one of our geometries into one of the library; null for a circle, which the library doesn't know. */
export function createPlexaGeom(
  geometry: OwnGeometry | null | undefined,
  factory: PlanarFactory = planarFactory,
): PlanarGeometry | null {
  const ringOf = (points: readonly PlanePoint[]) => factory.createLinearRing(coordinatesOf(points));
  switch (geometry?.TYPE) {
    case 'POINT':
      return factory.createPoint(coordinatesOf([geometry as PlanePoint & OwnGeometry])[0]);
    case 'LINESTRING':
      return factory.createLineString(coordinatesOf(geometry.getPoints()));
    case 'MULTILINESTRING': {
      const lines = (geometry as MultiLineString).lineStringArray;
      return factory.createMultiLineString(lines.map((line) => createPlexaGeom(line, factory)!));
    }
    case 'POLYGON':
      return factory.createPolygon(ringOf(geometry.getPoints()));
    case 'BOUNDS':
      return factory.createPolygon(ringOf((geometry as Bounds).getPoints()));
    case 'COMPLEXPOLYGON': {
      const [, ...holes] = (geometry as ComplexPolygon).Collection;
      return factory.createPolygon(
        ringOf(geometry.getPoints()),
        holes.map((hole) => ringOf(hole.points)),
      );
    }
    case 'MULTIPOLYGON': {
      const parts = (geometry as MultiPolygon).superCollection;
      return factory.createMultiPolygon(parts.map((part) => createPlexaGeom(part, factory)!));
    }
    default:
      return null;
  }
}
