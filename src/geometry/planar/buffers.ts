import { Circle } from '../circle.ts';
import { UtmZone } from '../earth/utm.ts';
import { ComplexPolygon, MultiPolygon } from '../multi-part.ts';
import { Point } from '../point.ts';
import { Polygon } from '../polygon.ts';
import { Polyline } from '../polyline.ts';
import type { Geometry, PlanePoint } from '../types.ts';
import { coordinatesOf, createPlexaGeom, type PlanarGeometry, type PlanarPolygon, planar } from './planar.ts';

export const DistanceUnit = { MILE: 1, KILOMETER: 2, METER: 3, FOOT: 4 } as const;

/** By the name of the unit and by its value. */
const METRES_PER_UNIT = new Map<string, number>([
  ['MILE', 1609.34],
  ['1', 1609.34],
  ['KILOMETER', 1000],
  ['2', 1000],
  ['METER', 1],
  ['3', 1],
  ['FOOT', 0.3048],
  ['4', 0.3048],
]);

/** Around a point other factors are in use: the survey foot and the exact mile. */
const METRES_PER_UNIT_AROUND_POINT = new Map<string, number>([
  ['FOOT', 0.3048006096012],
  ['KILOMETER', 1000],
  ['MILE', 1609.344],
]);

/** Segments per quarter circle of a rounded corner. */
const QUADRANT_SEGMENTS = 25;

function partsOf(geometry: PlanarGeometry): PlanarGeometry[] {
  const parts = Array.from({ length: geometry.getNumGeometries() }, (_, i) => geometry.getGeometryN(i));
  return parts.flatMap((part) => (part === geometry ? part : partsOf(part)));
}

function ringsOf(polygon: PlanarPolygon): PlanePoint[][] {
  const holes = Array.from({ length: polygon.getNumInteriorRing() }, (_, i) => polygon.getInteriorRingN(i));
  return [polygon.getExteriorRing(), ...holes].map((ring) => ring.getCoordinates());
}

/** The same polygon, line or point with every coordinate moved to another plane. */
function moved(geometry: PlanarGeometry, move: (place: PlanePoint) => PlanePoint): PlanarGeometry {
  const { factory } = planar();
  const type = geometry.getGeometryType();
  if (type === 'Polygon') {
    const [shell, ...holes] = ringsOf(geometry as PlanarPolygon).map((ring) =>
      factory.createLinearRing(coordinatesOf(ring.map(move))),
    );
    return factory.createPolygon(shell, holes);
  }
  const places = coordinatesOf(geometry.getCoordinates().map(move));
  return type === 'Point' ? factory.createPoint(places[0]) : factory.createLineString(places);
}

/** The buffer of one part, measured in the UTM zone of its centroid; several polygons when it falls apart. */
function bufferPart(part: PlanarGeometry, metres: number): PlanarGeometry[] {
  const centroid = part.getCentroid();
  const zone = UtmZone.at({ x: centroid.getX(), y: centroid.getY() });
  const buffer = moved(part, (place) => zone.project(place)).buffer(metres, QUADRANT_SEGMENTS);
  if (buffer.isEmpty()) return [];
  return partsOf(buffer).map((polygon) => moved(polygon, (place) => zone.unproject(place)));
}

/**
 * Buffers every part of a library geometry by a distance. The parts' buffers stay apart even where they overlap.
 * Without a geometry or a numeric distance the input comes back as it is.
 */
export function buffer(
  geometry: PlanarGeometry,
  distance: number,
  unit?: number | string | null,
): PlanarGeometry {
  if (!geometry || !Number.isFinite(distance) || geometry.isEmpty()) return geometry;
  const metres = distance * (METRES_PER_UNIT.get(String(unit ?? DistanceUnit.METER).toUpperCase()) ?? 1);
  const polygons = partsOf(geometry).flatMap((part) => bufferPart(part, metres));
  return polygons.length === 1 ? polygons[0] : planar().factory.createMultiPolygon(polygons);
}

function ownPolygon(polygon: PlanarGeometry): Polygon {
  const rings = ringsOf(polygon as PlanarPolygon).map((ring) => ring.map(({ x, y }) => new Point(x, y)));
  return rings.length > 1 ? new ComplexPolygon(rings) : new Polygon(rings[0]);
}

function bufferPoint(point: Point, metres: number): Polygon {
  const zone = UtmZone.at(point);
  const centre = zone.project(point);
  const { x, y } = zone.unproject({ x: centre.x + metres, y: centre.y });
  return new Circle([point, new Point(x, y, true)]).calculatePolygon()!;
}

/**
 * Buffers a point, a line or a polygon. Gives 0 without a distance or unit, and nothing for other geometries, for a
 * line that has just been begun, or when a negative distance leaves nothing over.
 */
export function addBuffer(
  geometry: Geometry,
  value: number | string | null | undefined,
  unit: string | null | undefined,
): Polygon | 0 | undefined {
  const distance = Number(value);
  if (!distance || !unit) return 0;
  const upperCase = unit.toUpperCase();
  const unitName = upperCase === 'FEET' ? 'FOOT' : upperCase;
  if (geometry instanceof Point) {
    return bufferPoint(geometry, distance * (METRES_PER_UNIT_AROUND_POINT.get(unitName) ?? 1));
  }
  if (!(geometry instanceof Polyline) || geometry.points.length < 2) return undefined;
  const polygons = partsOf(buffer(createPlexaGeom(geometry)!, distance, unitName)).map(ownPolygon);
  return polygons.length > 1 ? new MultiPolygon(polygons) : polygons[0];
}
