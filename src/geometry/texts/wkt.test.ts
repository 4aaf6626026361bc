/*
 * Tests the reading of WKT mostly by a round trip: `readWkt` makes a geometry of a text, and the
 * geometry, turned into a string, must give the expected text. The later tests go on from such
 * geometries to containment, label places, areas and the sharing of points. `readWkt` turns errors
 * into null, so a refused text shows as null, while `getGeoStructFromWkt` has to throw on a
 * malformed pair.
 */
import { expect, test } from 'vitest';
import { resolveName } from '../../foundation/names/names.ts';
import { ComplexPolygon, MultiLineString, MultiPolygon } from '../multi-part.ts';
import { geoJsonGeomToWKT } from './geojson.ts';
import '../names.ts';
import { Point } from '../point.ts';
import type { Polygon } from '../polygon.ts';
import { readWkt } from './wkt.ts';
import { getGeoStructFromWkt } from './wkt-tools.ts';

const COURTYARD = 'POLYGON((0 0,0 10,10 10,10 0,0 0),(2 2,2 8,8 8,8 2,2 2))';

// Some rows reach special paths of the number reader. In `1.5e2` the letter cuts the digits short,
// and the seventeen digits of `-117.12345678901234` exceed the largest safe integer, so both go to
// `parseFloat`. `0.0000001` takes the fast path, as 1 divided by ten to the seventh. A ring of
// three points comes back closed, one of two does not.
test.each([
  ['POINT(-117.25 33.5)', 'POINT', 'POINT(-117.25 33.5)'],
  ['POINT (1 2)', 'POINT', 'POINT(1 2)'],
  [' POINT(1 2)', 'POINT', 'POINT(1 2)'],
  ['POINT(200 100)', 'POINT', 'POINT(180 90)'],
  ['POINT(1.5e2 -3)', 'POINT', 'POINT(150 -3)'],
  ['POINT(abc .5)', 'POINT', 'POINT(NaN 0.5)'],
  ['POINT(-117.12345678901234 0.0000001)', 'POINT', 'POINT(-117.12345678901234 1e-7)'],
  ['LINESTRING(1 2\t,\n3 4)', 'LINESTRING', 'LINESTRING(1 2,3 4)'],
  ['LINESTRING(1 2 3, 4 5 6)', 'LINESTRING', 'LINESTRING(1 2,4 5)'],
  ['POLYGON((1 1,2 2))', 'POLYGON', 'POLYGON((1 1,2 2))'],
  ['POLYGON((1 1,2 2,3 1))', 'POLYGON', 'POLYGON((1 1,2 2,3 1,1 1))'],
  [COURTYARD, 'COMPLEXPOLYGON', COURTYARD],
  [
    'MULTIPOLYGON (((1 1, 2 2, 3 1, 1 1)), ((4 4, 5 5, 6 4, 4 4), (4.5 4.2, 5 4.5, 5.5 4.2, 4.5 4.2)))',
    'MULTIPOLYGON',
    'MULTIPOLYGON(((1 1,2 2,3 1,1 1)),((4 4,5 5,6 4,4 4),(4.5 4.2,5 4.5,5.5 4.2,4.5 4.2)))',
  ],
  ['MULTILINESTRING((1 1,2 2),(3 3,4 4))', 'MULTILINESTRING', 'MULTILINESTRING((1 1,2 2),(3 3,4 4))'],
  ['CIRCLE((1 1,2 2))', 'CIRCLE', 'CIRCLE((1 1,2 2))'],
  [
    'GEOMETRYCOLLECTION(POINT(9 9),POLYGON((0 0,0 1,1 1,0 0)),POLYGON((5 5,5 8,8 8,5 5)))',
    'POLYGON',
    'POLYGON((5 5,5 8,8 8,5 5))',
  ],
])('%s is read as a %s that writes itself as %s', (text, type, written) => {
  const geometry = readWkt(text)!;
  expect(geometry.TYPE).toBe(type);
  expect(String(geometry)).toBe(written);
  expect(String(geometry.getClone())).toBe(written);
});

// The type word loses just its first blank, so of two blanks one stays, and `POINT ` with a blank
// matches no case. A blank right after a ring's opening counts as a NaN, which makes seven numbers
// of six and thus an odd count. Four numbers make two points, one too many for a POINT.
test.each([
  undefined,
  '',
  'POINT',
  'POINT EMPTY',
  'POINT()',
  'POINT  (1 2)',
  'point(1 2)',
  'POINT(1)',
  'POINT(1 2 3 4)',
  'LINESTRING(1 1)',
  'POLYGON(( 1 1,2 2,3 1))',
  'POLYGON((1 1,2 2,3 1),(4 4,5))',
  'MULTILINESTRING(())',
  'CIRCLE((1 1))',
  'CURVE(1 1,2 2)',
  'GEOMETRYCOLLECTION(POINT(1 1),POINT(2 2))',
])('"%s" holds no geometry', (text) => {
  expect(readWkt(text)).toBeNull();
});

test('an unbounded reading keeps places off the globe', () => {
  expect(readWkt('POINT(200 100)', true)).toMatchObject({ x: 200, y: 100, unbounded: true });
  const metres = readWkt('POLYGON((0 0,0 900,900 900,0 0),(1 5,1 8,4 8,1 5))', true) as ComplexPolygon;
  expect(metres.getClone().points[2].x).toBe(900);
});

test('what the GeoJSON conversion writes can be read back, heights left out', () => {
  const square = [
    [0, 0, 7],
    [0, 1, 7],
    [1, 1, 7],
    [0, 0, 7],
  ];
  const source = {
    type: 'GeometryCollection',
    geometries: [
      { type: 'Point', coordinates: [4, 4, 1] },
      { type: 'MultiPolygon', coordinates: [[square], [square]] },
    ],
  };
  const polygon = '((0 0 7, 0 1 7, 1 1 7, 0 0 7))';
  const text = geoJsonGeomToWKT({ type: 'Feature', geometry: source });
  expect(text).toBe(`GEOMETRYCOLLECTION (POINT (4 4 1), MULTIPOLYGON (${polygon}, ${polygon}))`);
  expect(String(readWkt(text))).toBe('MULTIPOLYGON(((0 0,0 1,1 1,0 0)),((0 0,0 1,1 1,0 0)))');
  expect(() => geoJsonGeomToWKT({ type: 'Sphere' })).toThrow('stringify requires');
});

// Neither text closes a parenthesis. The first is walked through once and ends without a group. In
// the second, no `POLYGON(` is followed by another parenthesis, so the search for members finds
// none.
test('a long broken text is refused at once', () => {
  expect(readWkt(`POLYGON((${'('.repeat(200_000)}`)).toBeNull();
  expect(readWkt(`GEOMETRYCOLLECTION(${'POLYGON('.repeat(50_000)}`)).toBeNull();
});

test('the plain structure is the first ring, and a malformed pair is reported', () => {
  const points = [
    { x: 0, y: 0 },
    { x: 200, y: 1 },
  ];
  expect(getGeoStructFromWkt('POLYGON ((0 0, 200 1),(5 5,6 6))')).toEqual({
    Type: 'POLYGON',
    Points: points,
  });
  expect(getGeoStructFromWkt('POINT EMPTY')).toBeNull();
  // This reader splits a place at blanks alone, so the tab leaves one piece where two are needed.
  // `readWkt` takes a tab as a separator.
  expect(() => getGeoStructFromWkt('POINT(1\t2)')).toThrow('unsupported/malformatted wkt format:1\t2');
});

test('a hole is outside, and an island in it inside again', () => {
  // The last parenthesis is cut off to append a third ring. The point 5 5 lies within two rings of
  // the courtyard and within three with the island: out, then in.
  const island = `${COURTYARD.slice(0, -1)},(4 4,4 6,6 6,6 4,4 4))`;
  const holds = (text: string, x: number, y: number) => (readWkt(text) as Polygon).contains(new Point(x, y));
  expect([holds(COURTYARD, 1, 1), holds(COURTYARD, 5, 5), holds(island, 5, 5)]).toEqual([true, false, true]);
});

test.each([
  ['in a courtyard', COURTYARD],
  [
    'in the second courtyard',
    'POLYGON((0 0,0 10,10 10,10 0,0 0),(1 1,1 2,2 2,2 1,1 1),(3 3,3 7,7 7,7 3,3 3))',
  ],
  ['outside a bent shell', 'POLYGON((0 0,0 9,1 9,1 1,9 1,9 0,0 0),(0.2 0.2,0.2 0.4,0.4 0.4,0.2 0.2))'],
])('the label of a parcel whose centroid lies %s is put inside', (_where, text) => {
  const parcel = readWkt(text) as ComplexPolygon;
  // This check secures the premise: with a centroid inside the parcel, the next line would prove
  // little. In the plain courtyard the centroid 5 5 falls into the hole, which runs from 2 to 8.
  expect(parcel.contains(parcel.getCentroid()!)).toBe(false);
  expect(parcel.contains(parcel.getCenter()!)).toBe(true);
});

test('the label leaves a courtyard by one metre', () => {
  const centre = (readWkt(COURTYARD) as ComplexPolygon).getCenter()!;
  // A difference is positive when the centre lies beyond that side of the hole. The largest is
  // therefore the distance from the side that was crossed.
  const metres = [centre.x - 8, 2 - centre.x, centre.y - 8, 2 - centre.y].map(
    (degrees) => degrees * 111_319.49,
  );
  expect(Math.max(...metres)).toBeCloseTo(1, 1);
});

test('parts are measured one by one and labelled in the largest', () => {
  const small = 'POLYGON((0 0,0 1,1 1,1 0,0 0))';
  const large = 'POLYGON((10 0,10 2,12 2,12 0,10 0))';
  const both = new MultiPolygon([readWkt(small) as Polygon, readWkt(large) as Polygon]);
  const sum = (readWkt(small) as Polygon).getArea() + (readWkt(large) as Polygon).getArea();
  expect(both.getArea()).toBeCloseTo(sum, 0);
  // The larger square runs from 10 to 12 and from 0 to 2, so its middle is 11 1. The middle of the
  // common bounds would be 6 1.
  expect(both.getCenter()).toMatchObject({ x: 11, y: 1 });
  expect(both.getBounds()).toMatchObject({ xMin: 0, yMin: 0, xMax: 12, yMax: 2 });
  expect(both.points).toHaveLength(10);
  expect(new MultiPolygon([]).getClone().superCollection).toEqual([]);
});

test('flat lists hold points of their own after reading, but those of lists handed in', () => {
  const read = readWkt(COURTYARD) as ComplexPolygon;
  // Moving a point of the flat list leaves the rings of a geometry that was read untouched. The
  // ring handed to the constructor below shares its points, so there 0 1 becomes 0 9 in the
  // written text.
  read.points[0].setX(-5);
  expect(String(read)).toBe(COURTYARD);
  const ring = [new Point(0, 0), new Point(0, 1), new Point(1, 1)];
  const made = new ComplexPolygon([ring]);
  made.points[1].setY(9);
  expect(String(made)).toBe('POLYGON((0 0,0 9,1 1,0 0))');
  const lines = readWkt('MULTILINESTRING((1 1,2 2),(3 3,4 4))') as MultiLineString;
  expect(lines.getClone().points[3]).toBe(lines.lineStringArray[1].points[1]);
  expect(() => new MultiLineString('nothing')).toThrow();
});

test('the reader is found under its published names', () => {
  expect(resolveName('WKT' as string)).toBe(readWkt);
  expect(resolveName('Qel.Core.Geometry.parseWKT' as string)).toBe(readWkt);
  expect(resolveName('Qel.Core.Geometry.multiPolygon' as string)).toBe(MultiPolygon);
});
