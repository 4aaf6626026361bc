import type { Location } from '../types.ts';

/** Web mercator with the whole world in a square from (0, 0), its north-west corner, to (1, 1). */

const RADIANS = Math.PI / 180;
const NORTHERNMOST = 85.0511287798;

export function worldX(longitude: number): number {
  return longitude / 360 + 0.5;
}

export function worldY(latitude: number): number {
  const sine = Math.sin(Math.min(NORTHERNMOST, Math.max(-NORTHERNMOST, latitude)) * RADIANS);
  return 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI);
}

export function longitudeOf(x: number): number {
  return (x - 0.5) * 360;
}

export function latitudeOf(y: number): number {
  return Math.atan(Math.sinh((0.5 - y) * 2 * Math.PI)) / RADIANS;
}

/** Pixels across the whole world. */
export function worldSize(zoom: number): number {
  return 256 * 2 ** zoom;
}

export function quadKeyOf(x: number, y: number, zoom: number): string {
  let key = '';
  for (let level = zoom - 1; level >= 0; level--) key += ((x >> level) & 1) + 2 * ((y >> level) & 1);
  return key;
}

const EARTH_RADIUS = 6378137;

/** Vertices of a regular polygon on the globe, the first one north of the centre; the radius in metres. */
export function regularPolygon(center: Location, radius: number, vertices: number): Location[] {
  const angle = radius / EARTH_RADIUS;
  const latitude = center.latitude * RADIANS;
  return Array.from({ length: vertices }, (_, index) => {
    const bearing = (index * 2 * Math.PI) / vertices;
    const sine =
      Math.sin(latitude) * Math.cos(angle) + Math.cos(latitude) * Math.sin(angle) * Math.cos(bearing);
    const turn = Math.atan2(
      Math.sin(bearing) * Math.sin(angle) * Math.cos(latitude),
      Math.cos(angle) - Math.sin(latitude) * sine,
    );
    return { latitude: Math.asin(sine) / RADIANS, longitude: center.longitude + turn / RADIANS };
  });
}
