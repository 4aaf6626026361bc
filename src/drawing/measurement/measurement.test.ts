import { beforeAll, expect, test } from 'vitest';
import { Circle } from '../../geometry/circle.ts';
import { UtmZone } from '../../geometry/earth/utm.ts';
import { ComplexPolygon } from '../../geometry/multi-part.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import { loadMapControl } from '../../platform/map-control/map-control.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { Measurement, MeasurementStyle } from './measurement.ts';
import { MeasureTexts, withDigits } from './units.ts';

// The shapes outside the test bodies, such as the square and the tables of cases, are built before
// this hook runs.
beforeAll(() => loadMapControl());

/**
 * Easting 500,000 is the middle of a UTM zone, so shapes some hundred metres wide stay inside it.
 */
const zone = new UtmZone(14, false);

/** A place so many metres east and north of a fixed one. */
function at(east: number, north: number): Point {
  const { x, y } = zone.unproject({ x: 500_000 + east, y: 3_650_000 + north });
  return new Point(x, y);
}

/** One pixel is one metre here. */
const map = {
  tryLocationToPixel({ longitude, latitude }: { longitude: number; latitude: number }) {
    const { x, y } = zone.project({ x: longitude, y: latitude });
    // Screen y grows downwards, so north is subtracted.
    return { x: x - 500_000, y: 3_650_000 - y };
  },
} as unknown as ControlMap;

const polygon = (...corners: [number, number][]) => new Polygon(corners.map(([x, y]) => at(x, y)));
const line = (...corners: [number, number][]) => new LineString(corners.map(([x, y]) => at(x, y)));
const SQUARE = polygon([0, 100], [100, 100], [100, 0], [0, 0]);

/**
 * Adding 0 turns a rounded -0 into 0, which toEqual tells apart.
 */
const round = (value: number) => Math.round(value * 100) / 100 + 0;

function measure(geometry: unknown, tolerance = 20, style?: number) {
  const result = Measurement.getMeasurePoints(geometry, map, tolerance, style);
  return {
    labels: result?.labelPoints.map(({ id, length, angle }) => [id, round(length), round(angle)]),
    ticks: result?.tickPoints.map(({ angle }) => round(angle)),
    whole: result?.labelPoints.find(({ id }) => id === 0),
  };
}

test('a square is labelled on its sides, at its corners and as a whole', () => {
  const { labels, ticks, whole } = measure(SQUARE, 20, MeasurementStyle.AREAANDBOUNDARY);
  expect(labels).toEqual([
    [1, 100, 0],
    [2, 100, 90],
    [3, 100, 0],
    [4, 100, 90],
    [0, 400, 0],
  ]);
  // The fourth corner gives -45, and % keeps the sign, so 180 is added first; what counts is that
  // each mark lies on a diagonal.
  expect(ticks!.map((angle) => (angle + 180) % 90)).toEqual([45, 45, 45, 45]);
  expect(round(whole!.area!)).toBe(10_000);
  expect(measure(SQUARE, 20, MeasurementStyle.AREA).labels).toEqual([[0, 400, 0]]);
  expect(measure(SQUARE, 20, MeasurementStyle.BOUNDARY).labels).toHaveLength(4);
  // With 101 every side of 100 is too short, which leaves only the label of the whole.
  expect(measure(SQUARE, 101)).toMatchObject({ labels: [[0, 400, 0]], ticks: [] });
});

// At the default tolerance of 20, the edges 9, 18 and 27 from the start first make a side at 27.
test.each([
  ['a single side has only its length', line([0, 0], [30, 40]), [[0, 50, 0]]],
  [
    'an edge that goes on in the direction of the side before it joins that',
    line([0, 0], [50, 0], [60, 0.1], [61, 60]),
    [1, 2, 0],
  ],
  [
    'an edge that goes on in the direction of the next one joins that',
    line([0, 0], [50, 0], [50, 10], [50.1, 60]),
    [1, 2, 0],
  ],
  [
    'short edges at the beginning make a side together',
    line([0, 0], [9, 0], [18, 0], [27, 0], [27, 60]),
    [1, 2, 0],
  ],
  [
    'the short edge that closes a ring joins the first side',
    polygon([0, 0], [0, 100], [100, 100], [100, -1], [5, -1]),
    [1, 2, 3, 4, 0],
  ],
  [
    'a ring may begin with a short edge',
    polygon([0, 0], [5, 0], [100, 0], [100, 100], [0, 100]),
    [1, 2, 3, 4, 0],
  ],
])('%s', (_rule, geometry, expected) => {
  const { labels } = measure(geometry);
  // A case expects either full rows or, where only the division into sides matters, just the ids.
  if (Array.isArray(expected[0])) expect(labels).toEqual(expected);
  else expect(labels!.map(([id]) => id)).toEqual(expected);
  const sides = labels!.filter(([id]) => id !== 0);
  // The label of the whole is pushed last. In the closing-edge case the first side runs from
  // vertex 4 round to 1, about 5.1 + 100 metres, so the sum still matches.
  const whole = labels![labels!.length - 1][1];
  // No part of the outline is left out or counted twice.
  if (sides.length > 0) expect(sides.reduce((sum, [, length]) => sum + length, 0)).toBeCloseTo(whole, 0);
});

test('holes count for the area, a circle by its radius, and a point not at all', () => {
  // The hole takes 20 × 20 = 400 from 10,000.
  const hole = [at(10, 10), at(30, 10), at(30, 30), at(10, 30), at(10, 10)];
  expect(round(measure(new ComplexPolygon([SQUARE.points, hole])).whole!.area!)).toBe(9600);
  const { whole } = measure(new Circle([at(0, 0), at(50, 0)]));
  expect(Math.round(whole!.radius!)).toBe(50);
  expect(whole!.area! / Math.PI).toBeCloseTo(whole!.radius! ** 2);
  expect(measure(at(0, 0)).labels).toBeUndefined();
});

test.each([
  [1234.5, 3, '1230'],
  [12.345, 3, '12.3'],
  [0.004567, 3, '0.00457'],
  [999.6, 3, '1000'],
  [100, 3, '100'],
  [0, 3, '0'],
  [2.5, 1, '3'],
])('%d to %i digits is %s', (value, digits, text) => {
  expect(withDigits(value, digits)).toBe(text);
});

test('values are told in the units of the style, else in feet, miles and acres', () => {
  const feet = new MeasureTexts({});
  expect([feet.length(100, feet.lengthUnit(100)), feet.area(10_000), feet.area(10)]).toEqual([
    '328 ft',
    '2.47 ac',
    '108 sq ft',
  ]);
  // The unit is chosen for 5000 metres but applied to 100, so a short length can be told in miles.
  expect(feet.length(100, feet.lengthUnit(5000))).toBe('0.0621 mi');
  // Steps multiply: 25,000 / (1000 × 10) = 2.5.
  const steps = {
    lengthUnitSteps: '1,1000,10',
    lengthUnitCutoffs: '1000,10,1',
    lengthUnitLabels: 'm,km,mil',
  };
  const metres = new MeasureTexts({ units: 'Meters', significantDigits: '2', ...steps });
  expect([5, 5000, 25_000].map((value) => metres.length(value, metres.lengthUnit(value)))).toEqual([
    '5 m',
    '5 km',
    '2.5 mil',
  ]);
});
