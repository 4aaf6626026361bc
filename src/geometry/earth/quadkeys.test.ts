/*
 * Checks tile keys against the pixel, degree and box functions built on them. Literal keys and
 * limits pin the bit order and edges, while round trips and comparisons between keys cover the
 * rest.
 */
import { expect, test } from 'vitest';
import { cftidIndex } from './cftid-index.ts';
import { boxOfQuadkey, getFit, getSpatialX2, latLongToPix, pixToLatLong, quadkeyOf } from './quadkeys.ts';

// Column 3 is 011 and row 5 is 101, so the digits are 0+2, 1+0 and 1+2. Column -1 has every bit
// set, which wraps it to the last column.
test.each([
  [3, 5, 3, '213'],
  [-1, 0, 3, '111'],
  [0, 0, 0, ''],
])('the tile in column %d, row %d of level %d has the key "%s"', (column, row, level, key) => {
  expect(quadkeyOf(column, row, level)).toBe(key);
});

test.each([
  ['', -180, -90, 180, 90],
  ['0', -180, -42.5256, 90, 90],
  ['0231', -123.75, 12.4246, -78.75, 50.4983],
])('the shapes of bucket "%s" lie in its tile and half a tile around', (key, xMin, yMin, xMax, yMax) => {
  const ring = getSpatialX2(key)!;
  expect(ring).toHaveLength(5);
  expect([ring[0].x, ring[0].y, ring[2].x, ring[2].y]).toEqual(
    [xMin, yMin, xMax, yMax].map((limit) => expect.closeTo(limit, 4)),
  );
  expect(getSpatialX2('NA')).toBeNull();
});

test('world pixels start half a pixel in', () => {
  expect(latLongToPix(0, 0, 1)).toEqual({ x: 256.5, y: 256.5 });
  expect(pixToLatLong(256, 256, 1)).toEqual({ latitude: 0, longitude: 0 });
  const { x, y } = latLongToPix(-117.4, 33.9, 17);
  // The half pixel comes off first because pixToLatLong does not subtract it.
  const place = pixToLatLong(x - 0.5, y - 0.5, 17);
  expect(place).toEqual({ latitude: expect.closeTo(33.9, 9), longitude: expect.closeTo(-117.4, 9) });
});

test('a cover runs column by column and is refused from 10,000 tiles on', () => {
  expect(getFit(0, 0, 300, 300, 256, 1)).toEqual(['0', '2', '1', '3']);
  // 100 by 100 tiles reach the limit; 99 by 101 stay one below it.
  expect(getFit(0, 0, 99, 99, 1, 8)).toEqual([]);
  expect(getFit(0, 0, 98, 100, 1, 8)).toHaveLength(9999);
  expect(getFit(10, 0, 0, 0, 1, 8)).toEqual([]);
});

test('a box is named by the tile at its middle that is as wide as the box', () => {
  const [x, y] = [-117.4, 33.9];
  // About 1781 m wide: level 14 tiles measure 2446 m, level 15 only 1223 m.
  const key = cftidIndex.getCFTID(x - 0.008, y - 0.001, x + 0.008, y + 0.001);
  expect(key).toHaveLength(14);
  const tile = boxOfQuadkey(key);
  expect(tile.xMin <= x && x < tile.xMax && tile.yMin <= y && y < tile.yMax).toBe(true);
  expect(cftidIndex.getCFTID(x, y, x, y)).toHaveLength(21);
  // Swapped corners give negative sizes, which the deepest level already satisfies.
  expect(cftidIndex.getCFTID(x + 9, y, x, y - 9)).toHaveLength(21);
  expect(cftidIndex.getCFTID(x, y, x, y).startsWith(key)).toBe(true);
});

// NaN fails every width comparison, leaving level 0. Longitude 180 gives column 2^21, whose lower
// 21 bits are zero like column 0.
test.each([
  ['the world', [-180, -90, 180, 90], ''],
  ['no number', [Number.NaN, 0, 1, 1], ''],
  ['a point on the date line', [180, 10, 180, 10], cftidIndex.getCFTID(-180, 10, -180, 10)],
])('the key of %s', (_what, [lon1, lat1, lon2, lat2], key) => {
  expect(cftidIndex.getCFTID(lon1, lat1, lon2, lat2)).toBe(key);
});
