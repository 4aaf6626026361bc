/*
 * Checks how rings and lines are measured, centred, hit, simplified and edited. Plane figures come
 * from unbounded points in plain units, while the ground measurements use squares laid out in
 * metres and turned back into degrees. Several cases depend on the constructor closing a ring on
 * the very list it is given.
 */
import { expect, test } from 'vitest';
import { Bounds } from './bounds.ts';
import { UtmZone } from './earth/utm.ts';
import { Point } from './point.ts';
import { NPointPolygon, Polygon } from './polygon.ts';
import { LineString } from './polyline.ts';

/**
 * The points are unbounded and the ring is left open; closing it is up to the polygon.
 */
function points(...pairs: [number, number][]): Point[] {
  return pairs.map(([x, y]) => new Point(x, y, true));
}

/** A square of 100 m with its south-west corner at that place. */
function square(x: number, y: number): Polygon {
  const zone = UtmZone.at({ x, y });
  const corner = zone.project({ x, y });
  // The corner comes first because a polygon measures in the UTM zone of its first point, which
  // has to be the zone used here.
  const ring = [
    [0, 0],
    [0, 100],
    [100, 100],
    [100, 0],
  ].map(([east, north]) => {
    const place = zone.unproject({ x: corner.x + east, y: corner.y + north });
    return new Point(place.x, place.y);
  });
  return new Polygon(ring);
}

test('a tower stands at its surveyed easting and northing, and these lead back to it', () => {
  const tower = { x: -79.3871389, y: 43.6425667 };
  const zone = UtmZone.at(tower);
  const metres = zone.project(tower);
  expect([zone.zone, Math.round(metres.x), Math.round(metres.y)]).toEqual([17, 630084, 4833439]);
  expect(zone.unproject(metres)).toEqual({ x: expect.closeTo(tower.x, 9), y: expect.closeTo(tower.y, 9) });
  // South of the equator UTM counts northings down from 10,000,000, so 10 degrees south is still
  // nearly 8.9 million.
  expect(UtmZone.at({ x: 0, y: -10 }).project({ x: 0, y: -10 }).y).toBeGreaterThan(8_000_000);
  expect(UtmZone.at({ x: 180, y: 10 }).zone).toBe(61);
});

// The last two squares start 0.0005 degrees before the equator or the zero meridian, and 100 m is
// enough to carry them across.
test.each([
  ['in the north', -117.25, 34],
  ['in the south', 151.2, -33.8],
  ['across the equator', 30.1, -0.0005],
  ['across the border of two zones', -0.0005, 51],
])('a square of 100 m %s has its area and perimeter', (_where, x, y) => {
  const area = square(x, y);
  expect(area.getArea()).toBeCloseTo(10_000, 1);
  // All four sides count only because the ring was closed; open, it would measure 300.
  expect(area.getLength()).toBeCloseTo(400, 3);
});

test('a ring is closed on the list of the caller, unless closing is off', () => {
  const ring = points([0, 0], [0, 1], [1, 1]);
  // This has to come before the closing call, which adds a fourth point to the same list.
  new Polygon(ring, false);
  expect(ring).toHaveLength(3);
  expect(new Polygon(ring).points).toBe(ring);
  expect(ring).toHaveLength(4);
  // The closing point is a copy, so moving the first point doesn't move it.
  expect(ring[3]).not.toBe(ring[0]);
  expect(new Polygon(points([0, 0], [0, 1])).points).toHaveLength(2);
});

// Split at x = 1, the shape is a rectangle of area 2 centred at x 0.5 and a triangle of area 3
// centred at x 2, so x is (1 + 6) / 5 = 1.4. Reversing the ring flips the sign of both the area
// and the weights, which cancels out.
test('the centroid does not depend on the direction of the ring', () => {
  const clockwise = new Polygon(points([0, 0], [0, 2], [1, 2], [4, 0]));
  const counterClockwise = new Polygon([...clockwise.points].reverse());
  for (const ring of [clockwise, counterClockwise]) {
    expect(ring.getCentroid()).toMatchObject({ x: expect.closeTo(1.4, 12), y: expect.closeTo(0.8, 12) });
  }
  expect([clockwise.isClockWise(), counterClockwise.isClockWise()]).toEqual([true, false]);
  expect(clockwise.getAveragePosition()).toMatchObject({ x: 1.25, y: 1 });
  // A ring without area can't be divided by it, so the mean of the vertices is used.
  expect(new Polygon(points([0, 0], [1, 1], [2, 2])).getCentroid()).toMatchObject({ x: 1, y: 1 });
});

// In these shapes the centroid falls outside the ring. For the U it is near (4.5, 3.74), in the
// gap between the arms; for the arrow it is near (5.67, 4), while the inside at that height runs
// only from 8 to 9.
test.each<[string, [number, number][]]>([
  [
    'an L',
    [
      [0, 0],
      [0, 9],
      [1, 9],
      [1, 1],
      [9, 1],
      [9, 0],
    ],
  ],
  [
    'a U with an edge at the height of the centroid',
    [
      [0, 0],
      [0, 9],
      [2, 9],
      [2, 2],
      [7, 2],
      [7, 9],
      [9, 9],
      [9, 0],
    ],
  ],
  [
    'a V whose tips lie at one height',
    [
      [0, 8],
      [4, 0],
      [8, 8],
      [7, 8],
      [4, 2],
      [1, 8],
    ],
  ],
  [
    'an arrow with a vertex at the height of the centroid',
    [
      [0, 0],
      [9, 4],
      [0, 8],
      [8, 4],
    ],
  ],
])('the label of %s lies inside', (_shape, ring) => {
  const shape = new Polygon(points(...ring));
  expect(shape.contains(shape.getCenter()!)).toBe(true);
});

test('the label of an L stands in the middle of the nearest stretch beside the centroid', () => {
  const shape = new Polygon(points([0, 0], [0, 9], [1, 9], [1, 1], [9, 1], [9, 0]));
  // The centroid is near (2.62, 2.62), where the L covers only x from 0 to 1, so the label moves
  // to 0.5 and keeps its height.
  expect(shape.getCenter()).toMatchObject({ x: 0.5, y: shape.getCentroid()!.y });
  const widths: number[] = [];
  const centres: number[] = [];
  expect(shape.horizontalSegments(shape.points, widths, centres, 0.5)).toBe(1);
  expect([widths, centres]).toEqual([[9], [4.5]]);
  // An edge lies at height 1, so nothing is written and both lists keep their old entries; only
  // the returned number tells how many are valid.
  expect(shape.horizontalSegments(shape.points, widths, centres, 1)).toBe(0);
});

test('neighbouring squares share no point', () => {
  const parcel = Polygon.fromEnvelope(0, 0, 1, 1);
  const isIn = (x: number, y: number) => parcel.contains(new Point(x, y));
  expect([isIn(0.5, 0), isIn(0.5, 1), isIn(0, 0.5), isIn(1, 0.5)]).toEqual([true, false, true, false]);
  // Against a box only the bounds are compared, so a shared corner counts here although contains
  // would refuse it.
  expect(parcel.intersects(new Bounds(points([1, 1], [2, 2])))).toBe(true);
  expect(() => parcel.intersects(parcel)).toThrow('Only Point in polygon is supported');
});

test('a drawn path keeps its bends only', () => {
  // The path turns at index 24, at (96, 0), and runs on to x = 196, which a bounded point would
  // clamp.
  const drawn = Array.from({ length: 50 }, (_, i) => new Point(i * 4, i < 25 ? 0 : (i - 24) * 4, true));
  const line = new LineString([...drawn]);
  line.simplify();
  expect(line.points).toEqual([drawn[0], drawn[24], drawn[49]]);
  const flat = new Polygon(points([0, 0], [50, 1], [100, 0], [50, 0]));
  flat.simplify();
  // (50, 1) is 1 off the straight and under the default tolerance of 2, so it goes; (50, 0) stays
  // as the last vertex before the closing point.
  expect(String(flat)).toBe('POLYGON((0 0,100 0,50 0,0 0))');
});

test('vertices are inserted up to the end of the list', () => {
  const line = new LineString(points([0, 0], [2, 2]));
  // The order matters: index 3 is refused while the list holds two points, and index 2 then
  // appends.
  expect([line.insertVertex(new Point(3, 3), 3), line.insertVertex(new Point(3, 3), 2)]).toEqual([
    false,
    true,
  ]);
  expect(String(line)).toBe('LINESTRING(0 0,2 2,3 3)');
});

// The closed path gives (0 + 2 + 2) / 3; counting its end twice would give 1. A single point is
// not taken for a closed line, which would leave nothing to divide by.
test.each([
  [
    [
      [0, 0],
      [2, 0],
      [2, 2],
      [0, 0],
    ],
    4 / 3,
  ],
  [
    [
      [0, 0],
      [2, 2],
    ],
    1,
  ],
  [[[5, 5]], 5],
] as [[number, number][], number][])('the centre of the line %j counts a common end once', (path, x) => {
  expect(new LineString(points(...path)).getCenter()!.x).toBeCloseTo(x, 12);
});

test('a polygon of fixed size stays closed and as large', () => {
  const sign = new NPointPolygon(points([0, 0], [0, 1], [1, 1], [1, 0]));
  // Four corners and the closing point make five, so only the first four of the new points are
  // taken and (9, 9) is dropped.
  sign.setPoints(points([5, 5], [5, 6], [6, 6], [6, 5], [9, 9]));
  expect(String(sign.getClone())).toBe('POLYGON((5 5,5 6,6 6,6 5,5 5))');
  expect([sign.getVertexCount(), sign.insertVertex(new Point(0, 0), 0), sign.getVertex(5)]).toEqual([
    5,
    false,
    null,
  ]);
});
