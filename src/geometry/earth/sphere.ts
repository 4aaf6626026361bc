import { Point } from '../point.ts';
import type { PlanePoint } from '../types.ts';

/** Places and distances on a round earth, for where a UTM plane is too small. */

const RADIANS = Math.PI / 180;
/** Metres. */
const DISTANCE_RADIUS = 6372795.477598;
/** Metres. */
const TRAVEL_RADIUS = 6371000;
const DEGREES = 57.2957795;

export class Point3D {
  x: number;
  y: number;
  z: number;

  constructor(x: number, y: number, z?: number) {
    this.x = x;
    this.y = y;
    this.z = z as number;
  }

  dot(point: Point3D): number {
    return this.x * point.x + this.y * point.y + this.z * point.z;
  }
}

function onUnitSphere(place: PlanePoint): Point3D {
  const latitude = place.y * RADIANS;
  const longitude = place.x * RADIANS;
  return new Point3D(
    Math.cos(latitude) * Math.cos(longitude),
    Math.cos(latitude) * Math.sin(longitude),
    Math.sin(latitude),
  );
}

/**
 * The great-circle distance in metres between two places in degrees. It goes by the straight line between them and
 * not by the cosine of the angle, which has no digits left for places a few metres apart.
 */
export function distanceBetweenLatLongs(from: PlanePoint, to: PlanePoint): number {
  const a = onUnitSphere(from);
  const b = onUnitSphere(to);
  const chord = Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z);
  return DISTANCE_RADIUS * 2 * Math.asin(Math.min(1, chord / 2));
}

/** The place reached from a point at a bearing (degrees clockwise from north) after a distance in metres. */
export function getPointFromDistance(point: PlanePoint, bearing: number, distance: number): Point {
  const latitude = point.y * RADIANS;
  const direction = bearing * RADIANS;
  const angle = distance / TRAVEL_RADIUS;
  const reachedLatitude = Math.asin(
    Math.sin(latitude) * Math.cos(angle) + Math.cos(latitude) * Math.sin(angle) * Math.cos(direction),
  );
  const reachedLongitude =
    point.x * RADIANS +
    Math.atan2(
      Math.sin(direction) * Math.sin(angle) * Math.cos(latitude),
      Math.cos(angle) - Math.sin(latitude) * Math.sin(reachedLatitude),
    );
  return new Point(reachedLongitude * DEGREES, reachedLatitude * DEGREES);
}
