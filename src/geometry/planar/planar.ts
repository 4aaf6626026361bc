/*
 * Loads the large planar library on demand and converts the client's geometries into its objects.
 * loadPlanarLibrary() fills one module-wide variable, and planar() hands it out synchronously to
 * coordinatesOf, createPlexaGeom and the buffer code. Loading must therefore be awaited once
 * before any of these need the library. The interfaces describe the part of the library that
 * callers may use, without importing it.
 */
import { insistOn } from '../../platform/line/insist.ts';
import type { Bounds } from '../bounds.ts';
import type { ComplexPolygon, MultiLineString, MultiPolygon } from '../multi-part.ts';
import type { Geometry as OwnGeometry, PlanePoint } from '../types.ts';
import type * as Library from './planar-library.ts';

/**
 * The import above is type-only, so naming the module's type here does not pull the library in.
 */
let library: typeof Library | undefined;

/**
 * Loads the planar geometry library: predicates, buffers and distances. It is large, and the geometry classes do without
 * it. Once this is done, everything that needs it is synchronous.
 */
export async function loadPlanarLibrary(): Promise<void> {
  // Once set, the variable is kept and nothing is imported again. If loading fails it stays
  // undefined, so a later call makes a new attempt.
  library ??= await insistOn(() => import('./planar-library.ts'));
}

/**
 * Lets synchronous code ask first instead of running into the error of planar().
 */
export function isPlanarLibraryLoaded(): boolean {
  return library !== undefined;
}

/** The library's classes, and a factory. */
export function planar(): typeof Library {
  if (!library) throw new Error('The planar geometry library is not loaded: wait for loadPlanarLibrary()');
  return library;
}

/** A geometry of the library, as far as the client calls it. */
export interface PlanarGeometry {
  getGeometryType(): string;
  getNumGeometries(): number;
  /**
   * A simple geometry returns itself for index 0; partsOf in buffers.ts relies on that identity to
   * end its recursion.
   */
  getGeometryN(index: number): PlanarGeometry;
  getCoordinates(): PlanePoint[];
  getCentroid(): PlanarGeometry & { getX(): number; getY(): number };
  getEnvelopeInternal(): { getMinX(): number; getMinY(): number; getMaxX(): number; getMaxY(): number };
  isEmpty(): boolean;
  /**
   * The distance is in the units of the coordinates, which is why buffers.ts projects degrees to
   * metres first.
   */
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
  /**
   * The places must form a closed ring, with the last equal to the first; the library throws
   * otherwise.
   */
  createLinearRing(places: PlanePoint[]): PlanarGeometry;
  createPolygon(shell: PlanarGeometry, holes?: PlanarGeometry[]): PlanarPolygon;
  createMultiPolygon(polygons: PlanarGeometry[]): PlanarGeometry;
  createMultiLineString(lines: PlanarGeometry[]): PlanarGeometry;
  createGeometryCollection(geometries: PlanarGeometry[]): PlanarGeometry;
}

/** The places as coordinates of the library. */
export function coordinatesOf(points: readonly PlanePoint[]): PlanePoint[] {
  const { Coordinate } = planar();
  // Makes new objects from x and y alone, so the library never holds the caller's points.
  return points.map(({ x, y }) => new Coordinate(x, y) as unknown as PlanePoint);
}

/** Turns one of our geometries into one of the library; null for a circle, which the library doesn't know. */
export function createPlexaGeom(
  geometry: OwnGeometry | null | undefined,
  factory: PlanarFactory = planar().factory,
): PlanarGeometry | null {
  // The default factory is fetched before this runs, so without a factory argument even a null
  // geometry throws while the library is not loaded.
  const ringOf = (points: readonly PlanePoint[]) => factory.createLinearRing(coordinatesOf(points));
  switch (geometry?.TYPE) {
    case 'POINT':
      return factory.createPoint(coordinatesOf([geometry as PlanePoint & OwnGeometry])[0]);
    case 'LINESTRING':
      return factory.createLineString(coordinatesOf(geometry.getPoints()));
    case 'MULTILINESTRING': {
      const lines = (geometry as MultiLineString).lineStringArray;
      // The same factory is passed down, so the parts share the settings of the whole.
      return factory.createMultiLineString(lines.map((line) => createPlexaGeom(line, factory)!));
    }
    case 'POLYGON':
      return factory.createPolygon(ringOf(geometry.getPoints()));
    case 'BOUNDS':
      return factory.createPolygon(ringOf((geometry as Bounds).getPoints()));
    case 'COMPLEXPOLYGON': {
      // The first entry is skipped because the shell is taken from getPoints(); the rest become
      // holes.
      const [, ...holes] = (geometry as ComplexPolygon).Collection;
      return factory.createPolygon(
        ringOf(geometry.getPoints()),
        holes.map((hole) => ringOf(hole.points)),
      );
    }
    case 'MULTIPOLYGON': {
      const parts = (geometry as MultiPolygon).superCollection;
      // A part may itself have holes; the recursive call picks the case by its TYPE.
      return factory.createMultiPolygon(parts.map((part) => createPlexaGeom(part, factory)!));
    }
    default:
      // A null or undefined geometry ends here too, since its TYPE reads as undefined.
      return null;
  }
}
