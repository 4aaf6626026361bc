/*
 * Checks the conversion of geometries into the planar library and the buffers built on it. Shapes
 * mostly start as WKT, pass through createPlexaGeom, addBuffer or buffer, and are judged by type,
 * part count, area or width in metres. Coordinates are in degrees, so expected sizes are
 * approximate and compared with a tolerance.
 */
import { beforeAll, expect, test } from 'vitest';
import { distanceBetweenLatLongs } from '../earth/sphere.ts';
import { ComplexPolygon, MultiPolygon } from '../multi-part.ts';
import { Point } from '../point.ts';
import { Polygon } from '../polygon.ts';
import { LineString } from '../polyline.ts';
import { readWkt } from '../texts/wkt.ts';
import { addBuffer, buffer, DistanceUnit } from './buffers.ts';
import { createPlexaGeom, loadPlanarLibrary, type PlanarGeometry, planar } from './planar.ts';

// Has to finish before the tests run, because planar() throws until the library is there.
beforeAll(loadPlanarLibrary);

const LINE = 'LINESTRING(-117.1 33.2,-117.09 33.2)';
const COURTYARD =
  'POLYGON((0 0,0 0.1,0.1 0.1,0.1 0,0 0),(0.02 0.02,0.02 0.08,0.08 0.08,0.08 0.02,0.02 0.02))';

test.each([
  'POINT(1 2)',
  'LINESTRING(0 0,1 1)',
  'POLYGON((0 0,0 1,1 1,0 0))',
  COURTYARD,
  `MULTIPOLYGON(((5 5,5 6,6 6,5 5)),${COURTYARD.slice(7)})`,
  'MULTILINESTRING((0 0,1 1),(2 2,3 3))',
])('the planar library gets %s unchanged', (text) => {
  // The library writes a space before brackets and after commas; both are stripped so the text can
  // be compared with the input.
  const converted = String(createPlexaGeom(readWkt(text)!));
  expect(converted.replace(/ \(/g, '(').replace(/, /g, ',')).toBe(text);
});

test('a box becomes its corner ring, a circle nothing', () => {
  const box = readWkt('LINESTRING(0 0,2 1)')!.getBounds();
  // Four corners plus the first one repeated, since a linear ring must be closed.
  expect(createPlexaGeom(box)!.getCoordinates()).toHaveLength(5);
  expect(createPlexaGeom(readWkt('CIRCLE((0 0,1 1))')!)).toBeNull();
});

test('the library takes plain coordinates, and what it makes is its own', () => {
  // These LineString and Point are the library's wrapped classes and hide the imported ones of the
  // same name within this test.
  const { Coordinate, GeometryFactory, LineString, Point } = planar();
  const factory = new GeometryFactory();
  const place = new Coordinate(1, 2) as unknown as { x: number; y: number };
  const point = new Point(place, factory);
  expect(point).toBeInstanceOf(Point);
  // The factory does not go through the wrapper, yet instanceof holds because both share one
  // prototype.
  expect(factory.createPoint(place)).toBeInstanceOf(Point);
  expect(point).toMatchObject({ coordinate: { x: 1, y: 2 } });
  const end = new Coordinate(3, 4);
  expect(String(new LineString([place, end], factory))).toBe('LINESTRING (1 2, 3 4)');
});

test.each([
  ['100', 'feet', 30.48],
  [100, 'Foot', 30.48],
  [1, 'MILE', 1609.344],
  [50, 'yd', 50],
])('a point gets a circle of %s %s', (value, unit, metres) => {
  const centre = new Point(-117.1, 33.2);
  const circle = addBuffer(centre, value, unit) as Polygon;
  expect(circle.points).toHaveLength(101);
  // A regular polygon of 100 sides covers sin(2π/100) / (2π/100) ≈ 0.99934 of its circle. The
  // unknown unit yd counts as metres, so 50 stays 50.
  expect(circle.getArea()).toBeCloseTo(Math.PI * metres ** 2 * 0.99934, -metres / 100);
  expect(distanceBetweenLatLongs(centre, circle.points[0]) / metres).toBeCloseTo(1, 2);
});

test.each([
  [0, 'METER'],
  ['', 'METER'],
  [null, 'METER'],
  [5, ''],
])('the buffer %j %j is none', (value, unit) => {
  // Number(null) is 0, so this returns before the geometry is looked at.
  expect(addBuffer(new Point(1, 1), value, unit)).toBe(0);
});

test.each([
  ['in the north', LINE],
  ['across the equator', 'LINESTRING(30 -0.005,30 0.005)'],
])('a line %s is widened on both sides', (_where, text) => {
  const line = readWkt(text)! as Polygon;
  const area = addBuffer(line, 10, 'METER') as Polygon;
  expect(area).toBeInstanceOf(Polygon);
  // Two strips of 10 m along the length, plus two half circles of radius 10 m at the ends.
  expect(area.getArea()).toBeCloseTo(line.getLength() * 20 + Math.PI * 100, -1);
});

test('a courtyard stays a courtyard, lines that cross stay apart, a strait opens', () => {
  const widened = addBuffer(readWkt(COURTYARD)!, 10, 'METER') as ComplexPolygon;
  expect(widened).toBeInstanceOf(ComplexPolygon);
  expect(widened.Collection).toHaveLength(2);
  const cross = readWkt('MULTILINESTRING((0 0,0.01 0.01),(0 0.01,0.01 0))')!;
  // Each line is buffered by itself and the results are not merged, so the crossing still leaves
  // two polygons.
  expect((addBuffer(cross, 10, 'METER') as MultiPolygon).superCollection).toHaveLength(2);
  // The waist is 0.0002 degrees high, about 22 m. Taking 50 m off each side closes it and leaves
  // two pieces; 5000 m leaves nothing.
  const hourglass = readWkt('POLYGON((0 0,0 0.01,0.005 0.0051,0.01 0.01,0.01 0,0.005 0.0049,0 0))')!;
  expect(addBuffer(hourglass, -50, 'METER')).toBeInstanceOf(MultiPolygon);
  expect(addBuffer(hourglass, -5000, 'METER')).toBeUndefined();
  expect(addBuffer(readWkt('CIRCLE((0 0,1 1))')!, 10, 'METER')).toBeUndefined();
  expect(addBuffer(new LineString([new Point(0, 0)]), 10, 'METER')).toBeUndefined();
});

test('a library geometry is buffered by value or name of the unit, and only by a number', () => {
  const line = createPlexaGeom(readWkt(LINE)!)!;
  const width = (geometry: PlanarGeometry) => {
    const box = geometry.getEnvelopeInternal();
    // The line runs due east, so the height of its envelope is twice the buffer distance; a degree
    // of latitude here is about 110,900 m.
    return (box.getMaxY() - box.getMinY()) * 110_900;
  };
  expect(width(buffer(line, 1, DistanceUnit.KILOMETER))).toBeCloseTo(2000, -1);
  expect(width(buffer(line, 1, 'kilometer'))).toBeCloseTo(2000, -1);
  expect(width(buffer(line, 100))).toBeCloseTo(200, 0);
  // Unlike addBuffer, buffer does not convert strings: the very same object comes back.
  expect(buffer(line, '100' as unknown as number)).toBe(line);
});
