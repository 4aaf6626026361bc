import { distanceBetweenLatLongs } from '../geometry/earth/sphere.ts';
import { pathsOf } from '../geometry/multi-part.ts';
import { Point } from '../geometry/point.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import type { Area, Geometry, PlanePoint } from '../geometry/types.ts';
import type { RecordSet } from '../records/record-set.ts';

const AREAS = ['POLYGON', 'COMPLEXPOLYGON', 'MULTIPOLYGON', 'CIRCLE', 'BOUNDS'];

interface SnapSettings {
  /** Metres. */
  tolerance: number;
  inputPoint: Point;
  [more: string]: unknown;
}

/** The place of a path that is nearest to the origin. */
function nearestToOrigin(path: readonly PlanePoint[]): PlanePoint {
  let nearest = path[0];
  for (let i = 1; i < path.length; i++) {
    const from = path[i - 1];
    const dx = path[i].x - from.x;
    const dy = path[i].y - from.y;
    const along = -(from.x * dx + from.y * dy) / (dx * dx + dy * dy || 1);
    const part = Math.min(1, Math.max(0, along));
    const place = { x: from.x + part * dx, y: from.y + part * dy };
    if (Math.hypot(place.x, place.y) < Math.hypot(nearest.x, nearest.y)) nearest = place;
  }
  return nearest;
}

/**
 * The place of the nearest feature that is nearest to the input point. Who stands in an area is on it already. Without a
 * feature within the tolerance, the input point itself.
 */
export function snapToFeature({ inputPoint, tolerance }: SnapSettings, records: RecordSet): Point {
  // Degrees of longitude get shorter towards the poles.
  const scale = Math.cos(inputPoint.getLatRadians());
  const fromInput = ({ x, y }: PlanePoint) => ({ x: (x - inputPoint.x) * scale, y: y - inputPoint.y });
  let nearest: PlanePoint | undefined;
  for (const record of records.toRecordArray()) {
    const value = record.val('GEOMETRY');
    const geometry: Geometry | null = typeof value === 'string' ? readWkt(value) : value;
    if (!geometry) continue;
    if (AREAS.includes(geometry.TYPE) && (geometry as Area).contains(inputPoint)) return inputPoint;
    for (const path of pathsOf(geometry)) {
      if (path.length === 0) continue;
      const place = nearestToOrigin(path.map(fromInput));
      if (!nearest || Math.hypot(place.x, place.y) < Math.hypot(nearest.x, nearest.y)) nearest = place;
    }
  }
  if (!nearest) return inputPoint;
  const snapped = new Point(inputPoint.x + nearest.x / scale, inputPoint.y + nearest.y);
  return distanceBetweenLatLongs(inputPoint, snapped) <= tolerance ? snapped : inputPoint;
}
