import { warn } from '../foundation/util/log.ts';
import { latLongToMercator, mercatorToLatLong } from '../geometry/earth/mercator.ts';
import {
  createPlexaGeom,
  isPlanarLibraryLoaded,
  type PlanarFactory,
  type PlanarGeometry,
  type PlanarPolygon,
} from '../geometry/planar/planar.ts';
import { Point } from '../geometry/point.ts';
import { Polygon } from '../geometry/polygon.ts';
import { LineString } from '../geometry/polyline.ts';
import type { Geometry } from '../geometry/types.ts';
import type { Record } from './record.ts';

/** Metres. */
const DEFAULT_RANGE = 100;

const SEARCHABLE_TYPES = new Set(['POINT', 'LINESTRING', 'POLYGON']);

export interface NearestRecord {
  record: Record;
  /** In web-mercator metres, which are longer than those on the ground away from the equator. */
  distance: number;
}

/**
 * Turns a point, line or simple polygon into a geometry of the planar library; null for anything else, and as long
 * as the library isn't there.
 */
export function toPlanarGeometry(
  geometry: Geometry | null | undefined,
  factory?: PlanarFactory,
): PlanarGeometry | null {
  if (!geometry || !SEARCHABLE_TYPES.has(geometry.TYPE) || !isPlanarLibraryLoaded()) return null;
  return createPlexaGeom(geometry, factory);
}

/** The records whose geometry touches or crosses the subject's. Unreadable shapes are passed over. */
export function intersectedRecords(records: Record[], subject: Geometry | null | undefined): Record[] {
  const planarSubject = toPlanarGeometry(subject);
  if (!planarSubject) return [];
  const box = subject!.getBounds();
  return records.filter((record) => {
    const geometry: Geometry | null | undefined = record.val('GEOMETRY');
    if (!geometry || !SEARCHABLE_TYPES.has(geometry.TYPE) || !geometry.getBounds().intersects(box))
      return false;
    try {
      return toPlanarGeometry(geometry)!.intersects(planarSubject);
    } catch (failure) {
      warn(`RecordSet.getIntersectedRecords: record ${record.getKey()} has a malformed geometry: ${failure}`);
      return false;
    }
  });
}

export function nearestRecord(records: Record[], subject: Geometry, range?: number): NearestRecord | null {
  if (!isPlanarLibraryLoaded()) return null;
  const planarSubject = toMercator(subject);
  const area = planarSubject.buffer(range || DEFAULT_RANGE) as PlanarPolygon;
  const outline = mercatorToLatLong(area.getExteriorRing().getCoordinates());
  const searchArea = new Polygon(outline.map(({ x, y }) => new Point(x, y)));

  let nearest: NearestRecord | null = null;
  for (const record of intersectedRecords(records, searchArea)) {
    const distance = toMercator(record.val('GEOMETRY')).distance(planarSubject);
    if (!nearest || distance < nearest.distance) nearest = { record, distance };
    if (distance === 0) break;
  }
  return nearest;
}

/** The geometry on the plane of the map, in metres; areas by their outline. */
function toMercator(geometry: Geometry): PlanarGeometry {
  const points = latLongToMercator(geometry.getPoints()).map(({ x, y }) => new Point(x, y, true));
  if (geometry.TYPE === 'POINT') return createPlexaGeom(points[0])!;
  const shape = geometry.TYPE === 'LINESTRING' ? new LineString(points) : new Polygon(points);
  return createPlexaGeom(shape)!;
}
