/*
 * Checks which records a `SpatialFilter` lets through, drops or cuts, with [0, 0, 2, 1] as the
 * filter box where a test gives no other geometry. The helper `passes` builds a filter for a
 * single record and returns what `process` hands on, so null means dropped, and errors of the
 * constructor reach the test. The planar library has to be loaded first, because even a plain box
 * is turned into one of its geometries.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { Bounds } from '../../geometry/bounds.ts';
import { loadPlanarLibrary } from '../../geometry/planar/planar.ts';
import { Point } from '../../geometry/point.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import { Record } from '../../records/record.ts';
import { SpatialFilter, type SpatialFilterParameters } from './spatial-filter.ts';
import type { Passed } from './types.ts';

beforeAll(() => loadPlanarLibrary());

function passes(params: Partial<SpatialFilterParameters>, given: Passed | string): Passed {
  const record = typeof given === 'string' ? { GEOMETRY: given } : given;
  // `process` calls `next` before it returns, so the value can be read right after it.
  let passed: Passed = null;
  new SpatialFilter({ filterOperation: 'intersects', filterGeometry: [0, 0, 2, 1], ...params }).process(
    record,
    (next) => {
      passed = next;
    },
  );
  return passed;
}

const square = (x: number, y: number, size: number) =>
  `POLYGON((${x} ${y},${x + size} ${y},${x + size} ${y + size},${x} ${y + size},${x} ${y}))`;
/** Its corner lies in the box, its centroid does not. */
const L_SHAPE = 'POLYGON((1 0,9 0,9 9,8 9,8 1,1 1,1 0))';
const boxes = (...corners: number[][]) =>
  corners.map(([x, y, right, top]) => new Bounds([new Point(x, y), new Point(right, top)]));

// The line from (1.5, 2) to (3, 0.5) has an extent that meets the box, but it passes the corner
// (2, 1) at x + y = 3.5, so only the exact test refuses it. The centroid of the L is (6.75, 2.75);
// with a width and height the extents decide instead, and 1..9 by 0..9 meets the box. Ten percent
// moves the upper corner to (2.2, 1.1). In an empty list nothing is met, so the negated operation
// passes.
test.each<[string, Partial<SpatialFilterParameters>, string, boolean]>([
  ['inside', {}, 'POINT(1 0.5)', true],
  ['on the edge', {}, 'POINT(2 1)', true],
  ['outside', {}, 'POINT(3 1)', false],
  ['with an edge across the corner of the box', {}, 'LINESTRING(1.5 2,3 0.5)', false],
  ['around the box', {}, square(-5, -5, 20), true],
  ['outside, as wanted', { filterOperation: 'nintersects' }, 'POINT(3 1)', true],
  ['with one corner inside', {}, L_SHAPE, true],
  ['whose centroid lies outside', { filterType: '1' }, L_SHAPE, false],
  ['whose extent counts', { filterType: '1', width: 100, height: 50 }, L_SHAPE, true],
  ['that is not tested', { filterType: 0 }, 'POINT(3 1)', true],
  ['with a type that is no number', { filterType: 'CENTROID' }, L_SHAPE, true],
  ['in a widened box', { buffer: { distance: 10, unit: 'percent' } }, 'POINT(2.2 1.1)', true],
  ['beyond a widened box', { buffer: { distance: 10, unit: 'PERCENT' } }, 'POINT(2.21 1)', false],
  ['with an unknown operation', { filterOperation: 'Intersects' }, 'POINT(3 1)', true],
  ['within', { filterOperation: 'within' }, square(0.1, 0.1, 0.5), true],
  ['not within', { filterOperation: 'within' }, square(0.1, 0.1, 1.5), false],
  ['containing', { filterOperation: 'contains' }, square(-5, -5, 20), true],
  ['overlapping', { filterOperation: 'overlaps' }, square(1, 0, 5), true],
  ['touching', { filterOperation: 'touches' }, square(2, 0, 5), true],
  [
    'near a text',
    { filterGeometry: 'POINT(0 0)', buffer: { distance: 1, unit: 'MILE' } },
    'POINT(0 0.01)',
    true,
  ],
  [
    'in one of several',
    { filterOperation: 'intersects array', filterGeometry: boxes([5, 5, 6, 6], [0, 0, 1, 1]) },
    'POINT(0.5 0.5)',
    true,
  ],
  ['in none of none', { filterOperation: 'intersects array', filterGeometry: [] }, 'POINT(1 1)', false],
  ['outside of none', { filterOperation: 'nintersects array', filterGeometry: [] }, 'POINT(1 1)', true],
])('a record %s', (_where, params, geometry, isKept) => {
  expect(passes(params, geometry) !== null).toBe(isKept);
  // Records of streamed layers hold the geometry itself.
  const record = new Record('ID', 'Parcels');
  record.val('GEOMETRY', readWkt(geometry));
  // A kept record must be the same object, not a copy.
  expect(passes(params, record)).toBe(isKept ? record : null);
});

test('an intersection leaves the part that lies inside', () => {
  const row = { GEOMETRY: square(1, 0, 5) };
  expect(passes({ filterOperation: 'intersection' }, row)).toBe(row);
  // The square spans 1..6 by 0..5 and the box 0..2 by 0..1, so 1..2 by 0..1 remains. Extents are
  // compared because the text may begin at another corner.
  expect(readWkt(row.GEOMETRY)!.getBounds().toString()).toBe(boxes([1, 0, 2, 1])[0].toString());
  expect(passes({ filterOperation: 'intersection' }, 'POINT(3 3)')).toBeNull();
});

test('what can not be tested passes, and the caller keeps his list', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // A missing geometry and an unreadable text both end in an error that is logged once per row.
  for (const row of [{}, { GEOMETRY: 'POINT(a' }]) expect(passes({}, row)).toBe(row);
  expect(log).toHaveBeenCalledTimes(2);
  expect(passes({}, null)).toBeNull();
  // Writing to a frozen array throws in a module, so widening the box in place would fail here.
  const box = Object.freeze([0, 0, 2, 1]);
  passes({ filterGeometry: box, buffer: { distance: 10, unit: 'PERCENT' } }, 'POINT(1 1)');
});

// An explicit null replaces the default box of `passes`; without it the filter would be built and
// nothing refused.
test.each([
  [{ filterOperation: '' }, 'parameter "filterOperation" is not defined'],
  [{ filterGeometry: 5 }, 'type of FilterGeometry is not correct'],
  [{ filterGeometry: null }, 'parameter "filterGeometry" or "filterGeoSource" is not defined'],
  [{ filterGeometry: null, filterGeoSource: {} }, 'inclusion geo source not yet supported'],
])('%j is refused', (params, reason) => {
  expect(() => passes(params, 'POINT(1 1)')).toThrow(`Error occured in SpatialFilter Constructor: ${reason}`);
});
