/*
 * Drags handles over geometries on a map that is opened anew for each test, and compares where the
 * points end up. Places go in as pixels through `at`, and `pixels` turns the changed geometry back
 * into rounded pixel strings. Handles change the geometry and the symbolizers in place, so the
 * tests look mainly at the objects they passed in. Later steps of a test may start from what
 * earlier ones left behind.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DrawingWorld } from '../../../testing/drawing-tools.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import type { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';
import { BasicSymbolizer } from '../symbolizers/basic-symbolizer.ts';
import { MeasurementSymbolizer } from '../symbolizers/measurement-symbolizer.ts';
import {
  AnchorHandle,
  GeometryHandle,
  type Handle,
  InsertVertexHandle,
  RotationHandle,
  VertexHandle,
} from './handles.ts';

let world: DrawingWorld;

beforeEach(async () => {
  world = await DrawingWorld.open();
});

afterEach(() => world.close());

/**
 * Reads `world` when called, so it works only once `beforeEach` has run.
 */
const at = (x: number, y: number) => world.at(x, y);

/**
 * Rounded, since the way through coordinates and back can leave fractions of a pixel.
 */
function pixels(geometry: Geometry): string[] {
  return geometry.getPoints().map((point) => {
    const { x, y } = latLngToPixel(world.map, point, PixelReference.Control);
    return `${Math.round(x)},${Math.round(y)}`;
  });
}

/**
 * Without `from` a box would not change, as its corner moves by the difference between the two
 * places.
 */
const move = (handle: Handle, geometry: Geometry, to: Point, from: Point | null = null, symbolizers = []) =>
  handle.modify(geometry, to, from, world.map, symbolizers);

// The table holds plain numbers because it is built before a world is open. Angles run clockwise
// from the right, and those below -90 gain 360: up and left gives -135, hence 225.
test.each([
  ['right', 160, 100, 0],
  ['below', 100, 160, 90],
  ['left', 40, 100, 180],
  ['above', 100, 40, -90],
  ['above and left', 60, 60, 225],
])('the pointer %s of the middle turns a symbol, and a line by another name', (_where, x, y, angle) => {
  const symbolizer = new BasicSymbolizer({});
  const handle = new RotationHandle(0, at(100, 100));
  expect(handle.modify(at(100, 100), at(x, y), null, world.map, [symbolizer])).toBe(true);
  expect(symbolizer.renderingProperty.ANGLE).toBeCloseTo(angle, 1);
  handle.modify(at(100, 100), at(x, y), null, world.map, [symbolizer], true);
  expect(symbolizer.renderingProperty.EDIT_ANGLE).toBeCloseTo(angle, 1);
  // Right in the middle there is no direction, and the last one stays.
  expect(handle.modify(at(100, 100), at(100, 100), null, world.map, [symbolizer])).toBe(false);
});

test('the corner of an area is moved with its closing point, and taken out until a triangle is left', () => {
  const area = new Polygon([at(20, 20), at(80, 20), at(80, 80), at(20, 80)]);
  move(new VertexHandle(0, 0, at(20, 20)), area, at(10, 10));
  expect(pixels(area)).toEqual(['10,10', '80,20', '80,80', '20,80', '10,10']);
  // Point 4 closes the ring, so moving it takes point 0 along.
  move(new VertexHandle(4, 4, at(10, 10)), area, at(15, 15));
  expect(pixels(area)[0]).toBe('15,15');
  const last = new VertexHandle(4, 4, at(15, 15));
  expect(last.canRemove(area)).toBe(true);
  // Four points remain, and the first becomes a copy of the new last one, 20,80, which closes the
  // ring again.
  last.remove(area);
  expect(pixels(area)).toEqual(['20,80', '80,20', '80,80', '20,80']);
  const first = new VertexHandle(0, 0, at(20, 80));
  // Does nothing: a triangle with its closing point has four points, and removal needs more.
  first.remove(area);
  expect([first.canRemove(area), pixels(area).length]).toEqual([false, 4]);
});

test('a line keeps two points, and a new one comes between them at the place of its handle', () => {
  const line = new LineString([at(20, 20), at(100, 20)]);
  expect(new VertexHandle(1, 0, at(100, 20)).canRemove(line)).toBe(false);
  // Behind an anchor, a turning handle and two points.
  const insert = new InsertVertexHandle(0, 4, at(60, 20));
  // The new point lands at 60,20, where the handle stands; the pointer's 60,90 is not used in this
  // step.
  move(insert, line, at(60, 90));
  expect(pixels(line)).toEqual(['20,20', '60,20', '100,20']);
  // One segment is subtracted from index 4, which gives 3, the middle of three corners that now
  // start at 2.
  expect([insert.index, insert.getPointIndex()]).toEqual([3, 1]);
});

test('the edge of a circle tells its radius to what draws it, but not to what measures it', () => {
  const circle = new Circle([at(100, 100), at(120, 100)]);
  const [drawn, measured] = [new BasicSymbolizer({}), new MeasurementSymbolizer({})];
  new VertexHandle(1, 1, at(120, 100)).modify(circle, at(140, 100), null, world.map, [drawn, measured]);
  expect(drawn.renderingProperty.RADIUS).toBeCloseTo(circle.getRadius(), 5);
  expect(measured.renderingProperty).not.toHaveProperty('RADIUS');
});

test('a box is pulled at its corner; with an anchor it grows around it', () => {
  const box = new Bounds([at(50, 50), at(100, 100)]);
  // The northeast corner changes only the right and upper edges, here by 20 and 10 pixels.
  move(new VertexHandle(1, 1, at(100, 50)), box, at(120, 40), at(100, 50));
  expect(pixels(box).slice(0, 3)).toEqual(['50,40', '120,40', '120,100']);

  const anchored = new Bounds([at(50, 50), at(100, 100)]);
  const corner = new VertexHandle(2, 2, at(100, 100));
  corner.anchorHandle = new AnchorHandle(0, at(75, 75), { x: 0.5, y: 0.5 });
  // The box grows to 70 by 70 and is then centred on 75,75, so its corner ends at 110, not under
  // the pointer at 120.
  move(corner, anchored, at(120, 120), at(100, 100));
  expect(pixels(anchored).slice(0, 3)).toEqual(['40,40', '110,40', '110,110']);
});

test('the whole goes where the pointer goes, with the place about which it turns', () => {
  const line = new LineString([at(20, 20), at(100, 20)]);
  const symbolizer = new BasicSymbolizer({ EDIT_ORIGIN: at(60, 20) });
  // The final `true` makes `EDIT_ORIGIN` shift too, by the same 10 and 30 pixels as the line.
  new GeometryHandle(0, line).modify(line, at(70, 50), at(60, 20), world.map, [symbolizer], true);
  expect(pixels(line)).toEqual(['30,50', '110,50']);
  expect(pixels(symbolizer.renderingProperty.EDIT_ORIGIN)).toEqual(['70,50']);
});
