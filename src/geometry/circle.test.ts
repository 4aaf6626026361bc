/*
 * Checks circles drawn on longitude and latitude but measured in metres, together with the globe
 * distances they rest on. Most tests build a circle, ask for its ring of points and compare the
 * two, also after reading a circle back from such a ring. The tolerances are part of what is
 * promised, as a ring only approximates its circle.
 */
import { expect, test } from 'vitest';
import { Bounds } from './bounds.ts';
import { Circle } from './circle.ts';
import { distanceBetweenLatLongs, getPointFromDistance } from './earth/sphere.ts';
import { Point } from './point.ts';

/**
 * The second point only gives the circle a start; `setRadius` then decides its size.
 */
function circleOf(metres: number, x = -117.1, y = 33.2): Circle {
  const circle = new Circle([new Point(x, y), new Point(x + 0.001, y)]);
  circle.setRadius(metres);
  return circle;
}

test.each([
  ['in the north', -117.1, 33.2],
  ['on the equator', 30.1, 0],
  ['just south of it', 30.1, -0.0001],
])('a circle of 100 m %s is measured in metres', (_where, x, y) => {
  const circle = circleOf(100, x, y);
  // Area and length are those of the true circle: π · 100² and 2π · 100.
  expect(circle.getArea()).toBeCloseTo(31415.93, 1);
  expect(circle.getLength()).toBeCloseTo(628.32, 2);
  expect(circle.getRadius()).toBeGreaterThan(99);
  const ring = circle.calculatePolygon()!;
  expect(ring.points).toHaveLength(101);
  // A polygon of 100 equal sides in this circle has the area 50 · 100² · sin(3.6°), about 31395,
  // slightly less than the circle's. The 101st point closes the ring.
  expect(ring.getArea()).toBeCloseTo(31395, -1);
  const { xMin, yMin, xMax, yMax } = new Bounds(ring.points);
  const bounds = circle.getBounds();
  expect([bounds.xMin, bounds.yMin, bounds.xMax, bounds.yMax]).toEqual(
    [xMin, yMin, xMax, yMax].map((limit) => expect.closeTo(limit, 5)),
  );
  expect([circle.contains(circle.points[1]), circle.contains(circle.getCenter())]).toEqual([true, true]);
  // An offset of 0.002 degrees is about 186 m at latitude 33.2 and 222 m at the equator, outside
  // the radius in each case.
  expect(circle.contains(new Point(x + 0.002, y))).toBe(false);
});

test('a circle read from its own ring is the same circle and writes the same ring', () => {
  const drawn = circleOf(250);
  const ring = drawn.calculatePolygon()!;
  const read = new Circle(ring.getClone().points);
  expect(distanceBetweenLatLongs(read.getCenter(), drawn.getCenter())).toBeLessThan(0.01);
  expect(read.points[1].equals(ring.points[0])).toBe(true);
  expect(String(read)).toBe(String(ring));
  // The copy shares the very same ring object instead of building another.
  expect(read.getClone().polygon).toBe(read.polygon);
});

test('a circle keeps its size, however often the data service rounds its ring', () => {
  let circle = circleOf(20);
  const metres = circle.getRadius();
  for (let move = 0; move < 10; move++) {
    // Seven decimals of a degree are steps of about a centimetre, so each round shifts the points
    // a little. Ten rounds together may change the radius by less than 0.3 percent, or 6 cm of 20
    // m.
    const rounded = circle
      .getPoints()
      .map(({ x, y }) => new Point(Number(x.toFixed(7)), Number(y.toFixed(7))));
    circle = new Circle(rounded);
    // Dropping the ring makes the next `getPoints` compute a new one from the circle, so that
    // errors could add up.
    circle.clearBoundPoly();
  }
  expect(Math.abs(circle.getRadius() / metres - 1)).toBeLessThan(0.003);
});

test('the ring is built on demand and dropped when the circle changes', () => {
  const circle = new Circle([new Point(1, 1), new Point(2, 2)]);
  expect(String(circle)).toBe('CIRCLE((1 1,2 2))');
  // Called only for its side effect: once the ring exists, the circle is written as a polygon.
  circle.getPoints();
  expect(String(circle)).toMatch(/^POLYGON/);
  circle.clearBoundPoly();
  expect(String(circle)).toBe('CIRCLE((1 1,2 2))');
});

// A level or upright first pair has a slope of zero or none, which a formula based on slopes has
// to treat apart. Points on one line have no common circle; the expected centre is midway between
// the outer two, (0, 0) and (4, 4).
test.each([
  ['first two at one height', [0, 0, 2, 0, 2, 2], [1, 1]],
  ['first two above each other', [0, 0, 0, 2, 2, 2], [1, 1]],
  ['on one line', [0, 0, 1, 1, 4, 4], [2, 2]],
])('the centre through three points, %s', (_case, [x1, y1, x2, y2, x3, y3], [x, y]) => {
  expect(Circle.circumCenter(x1, y1, x2, y2, x3, y3)).toMatchObject({ x, y });
});

test('a circle without its two points has no bounds and no size', () => {
  const circle = new Circle([]);
  expect(() => circle.getBounds()).toThrow('empty circle');
  expect([circle.getArea(), circle.getLength(), String(circle)]).toEqual([0, 0, '']);
});

test('distances on the globe', () => {
  const metres = (x: number, y: number) => distanceBetweenLatLongs({ x: 0, y: 0 }, { x, y });
  expect(metres(0, 0)).toBe(0);
  expect(metres(0, 1)).toBeCloseTo(111226.3, 0);
  // A millionth of a degree is about 11 cm, and even so short a distance must not be rounded away.
  expect(metres(0, 0.000001)).toBeCloseTo(0.11123, 4);
  const reached = getPointFromDistance(new Point(10, 50), 90, 1000);
  expect(distanceBetweenLatLongs({ x: 10, y: 50 }, reached)).toBeCloseTo(1000, -1);
  expect(reached.x).toBeGreaterThan(10);
  // 5 km would lead to about 180.04 degrees; the result stops at 180 and doesn't wrap round to the
  // negative side.
  expect(getPointFromDistance(new Point(179.999, 0), 90, 5000).x).toBe(180);
});
