/*
 * Checks points, boxes, segments and their helpers through small figures whose results can be
 * worked out by hand. The cases go from making and clamping a point, through hits, overlaps and
 * distances, to map projection and drawing handles. The handle test publishes classes into a
 * namespace that all tests share, so a hook after each test takes them out again.
 */
import { afterEach, expect, test } from 'vitest';
import { namespace, publish } from '../foundation/names/names.ts';
import { Bounds } from './bounds.ts';
import { latLongToMercator, mercatorToLatLong } from './earth/mercator.ts';
import { LineSegment } from './line-segment.ts';
import { getUnrotatedPosition } from './plane.ts';
import { Point } from './point.ts';
import { Polygon } from './polygon.ts';
import { LineString } from './polyline.ts';
import { readWkt } from './texts/wkt.ts';
import type { Geometry } from './types.ts';

/**
 * The corners are bounded points, so limits past 180 or 90 would be clamped before the box sees
 * them.
 */
function box(xMin: number, yMin: number, xMax: number, yMax: number): Bounds {
  return new Bounds([new Point(xMin, yMin), new Point(xMax, yMax)]);
}

test('only the making of a point clamps it to the globe', () => {
  const point = new Point(200, 95);
  expect(point).toMatchObject({ x: 180, y: 90, unbounded: false });
  expect(new Point(200, 95, true)).toMatchObject({ x: 200, y: 95, unbounded: true });
  // A setter stores 500 as it is, but a clone goes through the constructor again and comes back as
  // 180.
  point.setX(500);
  expect([point.x, point.getClone().x]).toEqual([500, 180]);
  // Clamping lets NaN through, and a template string writes -0 as 0.
  expect(String(new Point(Number.NaN, -0))).toBe('POINT(NaN 0)');
});

test.each([
  ['on a line', 'LINESTRING(0 0,10 0)', undefined, true],
  ['beside a line', 'LINESTRING(0 0,10 0)', 0.5, false],
  ['beside a line, with room', 'LINESTRING(0 0,10 0)', 2, true],
  ['in a polygon', 'POLYGON((0 -5,0 5,9 5,9 -5,0 -5))', undefined, true],
])('a point %s', (where, text, tolerance, isHit) => {
  // Beside the line the point is 1 away, so a tolerance of 0.5 misses and 2 hits; on the line, the
  // fallback of Number.EPSILON is enough.
  const point = new Point(5, where.startsWith('beside') ? 1 : 0);
  expect(point.intersects(readWkt(text)!, tolerance)).toBe(isHit);
});

test('a point refuses what it can not be compared with', () => {
  const point = new Point(1, 1);
  expect(() => point.intersects(null as unknown as Geometry)).toThrow('can not take a null parameter');
  expect(() => point.intersects(readWkt('MULTILINESTRING((0 0,1 1))')!)).toThrow('not supported');
});

test('boxes that touch intersect in a box without width; boxes apart in nothing', () => {
  const left = box(0, 0, 10, 10);
  // The larger minimum and the smaller maximum give x from 10 to 10 and y from 5 to 6.
  const overlap = left.intersection(box(10, 5, 20, 6));
  expect(overlap).toMatchObject({ xMin: 10, yMin: 5, xMax: 10, yMax: 6 });
  expect(overlap.isEmpty()).toBe(true);
  expect(left.intersects(box(11, 0, 20, 10))).toBe(false);
  // Boxes apart give zeros, which the limits alone can't tell from a box at the origin.
  expect(left.intersection(box(11, 0, 20, 10))).toMatchObject({ xMin: 0, yMin: 0, xMax: 0, yMax: 0 });
});

test('a box is its own bounds, writes its ring and copies its flag', () => {
  const bounds = box(-118, 33, -117, 34);
  expect(bounds.getBounds()).toBe(bounds);
  expect(String(bounds)).toBe('POLYGON((-118 34,-117 34,-117 33,-118 33,-118 34))');
  expect(box(-180, -90, 180, 90).toSpan()).toMatchObject({ x: 360, y: 180 });
  const pixels = new Bounds([new Point(0, 0, true), new Point(800, 600, true)]);
  expect(pixels.getClone()).toMatchObject({ xMax: 800, unbounded: true });
});

test('a box made from no points touches nothing until it gets limits', () => {
  const empty = new Bounds([]);
  expect([empty.intersects(box(0, 0, 1, 1)), empty.isEmpty(), empty.getPoints()]).toEqual([false, true, []]);
  // The first point sets all four limits; growing from zeros would have left xMin and yMin at 0.
  empty.extend(new Point(3, 4));
  expect(empty).toMatchObject({ xMin: 3, yMin: 4, xMax: 3, yMax: 4 });
});

// Beyond an end the nearest place is that end: (13, 4) is 3 across and 4 up from (10, 0), which
// makes 5.
test.each([
  [0, 5, 5],
  [-3, 4, 5],
  [13, 4, 5],
])('(%d, %d) is %d away from the segment', (x, y, distance) => {
  expect(new LineSegment({ x: 0, y: 0 }, { x: 10, y: 0 }).distanceToPoint({ x, y })).toBe(distance);
  // A segment with equal ends has no direction, so the distance must be that to its single point
  // and not NaN.
  expect(new LineSegment({ x, y }, { x, y }).distanceToPoint({ x: 0, y: 0 })).toBe(Math.hypot(x, y));
});

test('closeness reaches past the ends, but not quite across', () => {
  const segment = new LineSegment({ x: 0, y: 0 }, { x: 10, y: 0 });
  const isClose = (x: number, y: number) => segment.isCloseTo({ x, y }, 1);
  // Exactly 1 past the end still counts, exactly 1 across the line doesn't.
  expect([isClose(10.5, 0.5), isClose(-1, 0), isClose(5, 1)]).toEqual([true, true, false]);
});

test('map metres lead back to degrees', () => {
  const [metres] = latLongToMercator([{ x: -117.4, y: 33.9 }]);
  expect(metres.x).toBeCloseTo(-13068908.22, 1);
  const [place] = mercatorToLatLong([metres]);
  expect(place.x).toBeCloseTo(-117.4, 10);
  expect(place.y).toBeCloseTo(33.9, 10);
});

test('a position right of a box turned by 90 degrees was above it', () => {
  const position = { x: 6, y: 5 };
  // The position is changed in place. A width of 11 covers 0 to 10, so the centre is (5, 5); the
  // offset (1, 0) turns back to (0, -1), which is above because y grows downwards.
  getUnrotatedPosition(position, { x: 0, y: 0 }, 11, 11, 90);
  expect(position.x).toBeCloseTo(5);
  expect(position.y).toBeCloseTo(4);
});

const handleClasses = ['Handle', 'RotationHandle', 'VertexHandle', 'InsertVertexHandle', 'GeometryHandle'];

// Classes left behind would make getHandles return handles in a later test that expects none.
afterEach(() => {
  for (const name of handleClasses) delete namespace('Qel.Core.Geometry')[name];
});

test('handles come from the drawing tools, in a fixed order, and not at all without them', () => {
  const line = new LineString([new Point(0, 0), new Point(2, 2)]);
  expect(line.getHandles()).toEqual([]);

  for (const name of handleClasses) {
    const Class = class {
      settings: unknown[];
      constructor(...settings: unknown[]) {
        this.settings = [name, ...settings.map(String)];
      }
    };
    publish(`Qel.Core.Geometry.${name}`, Class);
  }
  const made = (geometry: { getHandles(): any[] }) =>
    geometry.getHandles().map((handle) => handle.settings.join(' '));
  // The number before the geometry is the running place in the list; vertex and insert handles
  // have their own index in front of it.
  expect(made(line)).toEqual([
    'RotationHandle 0 POINT(1 1)',
    'VertexHandle 0 1 POINT(0 0)',
    'VertexHandle 1 2 POINT(2 2)',
    'InsertVertexHandle 0 3 POINT(1 1)',
    'GeometryHandle 4 LINESTRING(0 0,2 2)',
  ]);
  expect(made(box(0, 0, 1, 1)).slice(0, 2)).toEqual([
    'VertexHandle 0 0 POINT(0 1)',
    'VertexHandle 1 1 POINT(1 1)',
  ]);
  // Two points are too few to be closed, so the count is 1 rotation, 2 vertices, 1 insertion and 1
  // whole.
  expect(made(new Polygon(line.points))).toHaveLength(5);
});
