/*
 * Times readWkt against JSON.parse followed by building a Polygon of Point objects, for the same
 * rings in both notations. The texts are made while each group is set up, so neither bench pays
 * for writing them.
 */
import { bench, describe } from 'vitest';
import { Point } from '../src/geometry/point.ts';
import { Polygon } from '../src/geometry/polygon.ts';
import { readWkt } from '../src/geometry/texts/wkt.ts';

const PARCELS = 2000;
const VERTICES = 30;

/** Closed rings about 40 m across, near Riverside; coordinates with that many decimals. */
function parcels(decimals: number): number[][][] {
  // The centres form a grid of 50 columns and 40 rows, 0.0005 degrees apart: parcel 51 gets column
  // 1, row 1.
  return Array.from({ length: PARCELS }, (_, parcel) => {
    const ring = Array.from({ length: VERTICES - 1 }, (_, vertex) => {
      const angle = (vertex / (VERTICES - 1)) * 2 * Math.PI;
      const x = -117.4 + (parcel % 50) * 0.0005 + Math.cos(angle) * 0.0002;
      const y = 33.9 + Math.floor(parcel / 50) * 0.0005 + Math.sin(angle) * 0.0002;
      return [Number(x.toFixed(decimals)), Number(y.toFixed(decimals))];
    });
    // Repeating the first point after rounding closes the ring exactly and brings the 29 points to
    // 30.
    return [...ring, ring[0]];
  });
}

/** Reading WKT should take at most twice as long as the plain way. */
describe.each([
  ['8 decimals, as the data service writes them', 8],
  ['all decimals, as the client writes them', 16],
])(`${PARCELS} parcels with %s`, (_name, decimals) => {
  const rings = parcels(decimals);
  const wkt = rings.map((ring) => `POLYGON((${ring.map(([x, y]) => `${x} ${y}`).join(',')}))`);
  const json = rings.map((ring) => JSON.stringify(ring));

  bench('readWkt', () => {
    for (const text of wkt) readWkt(text);
  });

  bench('JSON.parse and the same objects', () => {
    for (const text of json) new Polygon((JSON.parse(text) as number[][]).map(([x, y]) => new Point(x, y)));
  });
});
