import type { PlanePoint } from '../types.ts';

/**
 * Key of one map tile: a digit from 0 to 3 per zoom level, the coarsest first, as the data service names its buckets.
 * The empty text is the whole world.
 */
export type Quadkey = string & { readonly is: 'quadkey' };

/** Limits in degrees. */
export interface Box {
  xMin: number;
  yMin: number;
  xMax: number;
  yMax: number;
}

/** Pixels along the side of a tile. */
export const TILE_SIZE = 256;
/** A cover of that many tiles or more is refused. */
const MOST_TILES = 10_000;
const RADIANS = Math.PI / 180;

/** How far down the world a latitude lies on the map: 0 at the upper edge, 1 at the lower. */
export function mercatorFraction(latitude: number): number {
  const sine = Math.sin(latitude * RADIANS);
  return 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI);
}

/** Columns count from longitude -180 eastwards, rows from the northern edge southwards. */
export function quadkeyOf(column: number, row: number, level: number): Quadkey {
  let key = '';
  for (let bit = level - 1; bit >= 0; bit--) key += ((column >> bit) & 1) + 2 * ((row >> bit) & 1);
  return key as Quadkey;
}

/** The world pixel of a place in degrees at a zoom level. */
export function latLongToPix(longitude: number, latitude: number, zoom: number): PlanePoint {
  const worldSize = TILE_SIZE * 2 ** zoom;
  return {
    x: ((longitude + 180) / 360) * worldSize + 0.5,
    y: mercatorFraction(latitude) * worldSize + 0.5,
  };
}

/** The place of a world pixel at a zoom level. */
export function pixToLatLong(x: number, y: number, zoom: number): { latitude: number; longitude: number } {
  const worldSize = TILE_SIZE * 2 ** zoom;
  const north = 0.5 - y / worldSize;
  return {
    latitude: 90 - (360 * Math.atan(Math.exp(-2 * Math.PI * north))) / Math.PI,
    longitude: 360 * (x / worldSize - 0.5),
  };
}

/** The tiles that cover a box of world pixels, column by column; none when they are 10,000 or more. */
export function getFit(
  minPixelX: number,
  minPixelY: number,
  maxPixelX: number,
  maxPixelY: number,
  tileSize: number,
  level: number,
): Quadkey[] {
  const [left, top, right, bottom] = [minPixelX, minPixelY, maxPixelX, maxPixelY].map((pixel) =>
    Math.trunc(pixel / tileSize),
  );
  if ((right - left + 1) * (bottom - top + 1) >= MOST_TILES) return [];
  const keys: Quadkey[] = [];
  for (let column = left; column <= right; column++) {
    for (let row = top; row <= bottom; row++) keys.push(quadkeyOf(column, row, level));
  }
  return keys;
}

function latitudeOf(mercatorDegrees: number): number {
  return Math.atan(Math.sinh(mercatorDegrees * RADIANS)) / RADIANS;
}

/** The box of a tile, in degrees. */
export function boxOfQuadkey(quadkey: string): Box {
  let side = 360;
  let x = -180;
  let y = -180;
  for (let i = 0; i < quadkey.length; i++) {
    const digit = quadkey.charCodeAt(i);
    side /= 2;
    if (digit & 1) x += side;
    if (!(digit & 2)) y += side;
  }
  return { xMin: x, yMin: latitudeOf(y), xMax: x + side, yMax: latitudeOf(y + side) };
}

/** The box that the shapes of a bucket may reach into: its tile, grown by half a tile on every side. */
export function grownBoxOfQuadkey(quadkey: string): Box {
  const { xMin, yMin, xMax, yMax } = boxOfQuadkey(quadkey);
  const halfWidth = (xMax - xMin) / 2;
  const halfHeight = (yMax - yMin) / 2;
  return {
    xMin: Math.max(-180, xMin - halfWidth),
    yMin: Math.max(-90, yMin - halfHeight),
    xMax: Math.min(180, xMax + halfWidth),
    yMax: Math.min(90, yMax + halfHeight),
  };
}

/** The grown box of a bucket as a closed ring from the south-west; null for the key "NA". */
export function getSpatialX2(quadkey: string): PlanePoint[] | null {
  if (quadkey === 'NA') return null;
  const { xMin, yMin, xMax, yMax } = grownBoxOfQuadkey(quadkey);
  return [
    { x: xMin, y: yMin },
    { x: xMax, y: yMin },
    { x: xMax, y: yMax },
    { x: xMin, y: yMax },
    { x: xMin, y: yMin },
  ];
}
