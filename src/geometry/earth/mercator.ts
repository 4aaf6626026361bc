import type { PlanePoint } from '../types.ts';

/** Metres. */
const RADIUS = 6378137;
const RADIANS = 0.017453292519943295;
const DEGREES = 57.295779513082323;
const QUARTER_TURN = 1.5707963267948966;

/** Degrees to spherical Mercator metres, as the map shows them. */
export function latLongToMercator(points: readonly PlanePoint[]): PlanePoint[] {
  return points.map(({ x, y }) => {
    const sine = Math.sin(y * RADIANS);
    return { x: RADIUS * x * RADIANS, y: (RADIUS / 2) * Math.log((1 + sine) / (1 - sine)) };
  });
}

/** Spherical Mercator metres to degrees; longitudes are folded into -180 up to 180. */
export function mercatorToLatLong(points: readonly PlanePoint[]): PlanePoint[] {
  return points.map(({ x, y }) => {
    const longitude = (x / RADIUS) * DEGREES;
    return {
      x: longitude - Math.floor((longitude + 180) / 360) * 360,
      y: (QUARTER_TURN - 2 * Math.atan(Math.exp(-y / RADIUS))) * DEGREES,
    };
  });
}
