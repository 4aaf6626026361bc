import { distanceBetweenLatLongs } from '../../geometry/earth/sphere.ts';
import type { Point } from '../../geometry/point.ts';
import type { Record as DataRecord } from '../../records/record.ts';

interface HeadingOrder {
  /** Where the device is. */
  origin: Point;
  /** Degrees clockwise from north. */
  heading: number;
  /** Degrees off the heading that cost nothing. */
  range: number;
  /** How fast a record falls back with the angle; 0 counts distances alone. */
  penaltyScale: number;
}

/** Degrees clockwise from north in which one point lies from another. */
function bearingBetween(from: Point, to: Point): number {
  const radians = Math.PI / 180;
  const [fromY, toY] = [from.y * radians, to.y * radians];
  const turn = (to.x - from.x) * radians;
  const east = Math.sin(turn) * Math.cos(toY);
  const north = Math.cos(fromY) * Math.sin(toY) - Math.sin(fromY) * Math.cos(toY) * Math.cos(turn);
  return (Math.atan2(east, north) / radians + 360) % 360;
}

/** What lies ahead comes first: metres, made longer for what lies aside. */
function effectiveDistance(point: Point, { origin, heading, range, penaltyScale }: HeadingOrder): number {
  const turn = Math.abs(bearingBetween(origin, point) - heading) % 360;
  const angle = Math.min(turn, 360 - turn);
  const penalty = penaltyScale === 0 ? 1 : Math.max(1, (angle - range) / (180 / penaltyScale));
  return distanceBetweenLatLongs(origin, point) * penalty;
}

export function orderByHeading(records: readonly DataRecord[], order: HeadingOrder): DataRecord[] {
  const placed = records.map((record) => {
    const point: Point | undefined = record.val('GEOMETRY')?.getCenter?.() ?? record.val('GEOMETRY');
    return { record, distance: point ? effectiveDistance(point, order) : Number.POSITIVE_INFINITY };
  });
  return placed.sort((one, other) => one.distance - other.distance || 0).map(({ record }) => record);
}
