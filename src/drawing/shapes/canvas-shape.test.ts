/*
 * Checks on a map in a browser that shapes are painted and hit in the same places. Geometries are
 * laid out by pixels of the map and turned into locations, then the shape is added to the map.
 * Paint and intersects() are asked separately, because either can be right without the other. Pins
 * are measured by the box of their image instead, and the last test covers shapes that the map
 * control draws itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { closeDrawingLayer, openDrawingLayer, paintAt, placeAt } from '../../../testing/drawing-layer.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { ComplexPolygon, MultiLineString, MultiPolygon } from '../../geometry/multi-part.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import type { Pushpin } from '../pins/pushpin.ts';
import { CanvasShape } from './canvas-shape.ts';
import { ControlShape } from './control-shape.ts';

let layer: DrawingLayer;

beforeEach(async () => {
  layer = await openDrawingLayer();
});

afterEach(() => closeDrawingLayer(layer));

/**
 * Reads the layer at each call, since every test gets another one.
 */
const at = (x: number, y: number) => placeAt(layer.parentMap, x, y);
/**
 * The fourth value is the alpha of the pixel, so half-transparent paint counts as well.
 */
const isPainted = (x: number, y: number) => paintAt(layer, x, y)[3] > 0;
/**
 * The image is held in its address, so loading it takes no network.
 */
const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';

function show(geometry: Geometry, properties: object): CanvasShape {
  const shape = new CanvasShape(layer, 'shape', geometry, properties);
  layer.parentMap.addEntity(shape);
  return shape;
}

test('an area is painted and hit, changes with its next render, and goes with its surface', () => {
  const area = new Polygon([at(50, 50), at(150, 50), at(150, 150), at(50, 150)]);
  const shape = show(area, { FILL_COLOR: '#80FFFF00' });
  expect(layer.parentMap.getQelShapeById('shape')).toBe(shape);
  expect([isPainted(100, 100), shape.intersects(at(100, 100)), shape.intersects(at(20, 20))]).toEqual([
    true,
    true,
    false,
  ]);
  // A hit test follows the new geometry at once, while the old paint at (100, 100) stays until the
  // next render. At height 70 the triangle reaches from x = 210 to 250, so 245 is inside.
  shape.attr('geometry', new Polygon([at(200, 50), at(250, 50), at(250, 150)]));
  expect([isPainted(100, 100), shape.intersects(at(245, 70))]).toEqual([true, true]);
  layer.parentMap.removeEntity(shape);
  expect([isPainted(100, 100), layer.parentMap.getQelShapeById('shape')]).toEqual([false, null]);
});

test('holes stay open, and nothing is drawn or hit between two parts', () => {
  const square = (x: number, y: number, side: number) => [
    at(x, y),
    at(x + side, y),
    at(x + side, y + side),
    at(x, y + side),
    at(x, y),
  ];
  // The outer ring covers 20 to 120 across and 50 to 150 down, the hole 50 to 90 and 80 to 120. So
  // (30, 60) is in the wall and (70, 100) in the hole.
  const courtyard = new ComplexPolygon([square(20, 50, 100), square(50, 80, 40)]);
  const area = show(new MultiPolygon([courtyard, new Polygon(square(200, 50, 50))]), {
    FILL_COLOR: '#FF0000',
  });
  // Both parts begin at height 50, so a path running on from one to the other would leave paint at
  // (160, 50).
  expect([isPainted(30, 60), isPainted(70, 100), isPainted(160, 50), isPainted(220, 70)]).toEqual([
    true,
    false,
    false,
    true,
  ]);
  // The lines get the same id as the area, and its paint must not count in their check.
  layer.parentMap.removeEntity(area);
  const lines = show(
    new MultiLineString([
      [at(20, 100), at(100, 100)],
      [at(200, 100), at(280, 100)],
    ]),
    { SIZE: 4 },
  );
  expect([60, 150, 240].map((x) => [isPainted(x, 100), lines.intersects(at(x, 100))])).toEqual([
    [true, true],
    [false, false],
    [true, true],
  ]);
});

// The type of the width matters as well as its value: the number 2 misses at 5 pixels, while the
// text '2' still hits at 14.
test.each([
  ['as a number', 2, 5, false],
  ['as a number', 2, 1, true],
  ['as a text', '2', 14, true],
])('a line whose width is held %s (%j) is hit from %i pixels: %s', (_how, SIZE, distance, isHit) => {
  const shape = show(new LineString([at(20, 100), at(280, 100)]), { SIZE });
  // The point lies straight below the middle of a level line, so the offset is its true distance.
  expect(shape.intersects(at(150, 100 + distance))).toBe(isHit);
});

test('a turned box is painted and hit where it lies, around a fraction of its sides', () => {
  const box = new Bounds([at(100, 90), at(200, 110)]);
  // The box turns about the middle of its left side, (100, 100), and then covers 90 to 110 across
  // and 100 to 200 down. Turned about its own middle or the other way, it would miss (100, 180).
  const shape = show(box, { FILL_COLOR: '#FF0000', ANGLE: '90', ORIGIN: new Point(0, 0.5, true) });
  for (const [x, y, isThere] of [
    [100, 180, true],
    [180, 100, false],
  ] as const) {
    expect([isPainted(x, y), shape.intersects(at(x, y))]).toEqual([isThere, isThere]);
  }
});

// Without an anchor the middle of the pin sits on (150, 100): a side of 16 gives 150 - 8 = 142 and
// 100 - 8 = 92. A height alone makes a square, and SIZE wins over WIDTH. An anchor of (0, 1) puts
// the top-left corner on the place, so its y counts upwards.
test.each([
  [{}, { width: 16, height: 16, left: 142, top: 92 }],
  [{ HEIGHT: '20' }, { width: 20, height: 20, left: 140, top: 90 }],
  [
    { SIZE: '10', WIDTH: 40 },
    { width: 10, height: 10, left: 145, top: 95 },
  ],
  [
    { WIDTH: 40, HEIGHT: 20, ANCHOR_POINT: new Point(0, 1, true) },
    { width: 40, height: 20, left: 150, top: 100 },
  ],
  [{ OFFSET_POINT: new Point(3, 4, true) }, { width: 16, height: 16, left: 147, top: 96 }],
])('a pin with %j has its place and its size', async (properties, expected) => {
  const shape = show(at(150, 100), { IMAGE: PIXEL, ...properties });
  const image = (shape._shape as Pushpin).content!;
  // An image outside the page has an empty box, so measuring has to wait.
  await vi.waitFor(() => expect(image.isConnected).toBe(true));
  const { left, top, width, height } = image.getBoundingClientRect();
  const origin = layer.parentMap.getRootElement().getBoundingClientRect();
  // Rounding to half pixels comes before the tolerance of half a pixel: 142.7 becomes 142.5 and
  // passes for 142, while 142.8 becomes 143 and fails.
  const half = (value: number) => Math.round(value * 2) / 2;
  expect({ width, height }).toEqual({ width: expected.width, height: expected.height });
  expect(Math.abs(half(left - origin.left) - expected.left)).toBeLessThanOrEqual(0.5);
  expect(Math.abs(half(top - origin.top) - expected.top)).toBeLessThanOrEqual(0.5);
  const { x, y } = { x: expected.left + width / 2, y: expected.top + height / 2 };
  expect(shape.intersects(at(x, y))).toBe(true);
  // Two pixels beyond the right edge: for the 16-pixel pin that is 150 + 8 + 2 = 160, with the
  // edge at 158.
  expect(shape.intersects(at(x + width / 2 + 2, y))).toBe(false);
});

test('a pin takes new properties without writing them, and keeps its place when it gets a line', () => {
  // Writing to a frozen object throws in a module, so a shape that changed the given properties
  // would fail here.
  const properties = Object.freeze({ IMAGE: PIXEL, SIZE: 12, ANGLE: 45 });
  const shape = show(at(150, 100), {});
  shape.attr('renderingProperties', properties);
  const pin = shape._shape as Pushpin;
  expect([pin.getWidth(), pin.content!.style.transform]).toEqual([12, 'rotate(45deg)']);
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  const before = pin.location;
  shape.attr('geometry', new LineString([at(0, 0), at(9, 9)]));
  // The very same location object has to remain, not merely an equal one.
  expect(pin.location).toBe(before);
});

test('the map control draws shapes among its own entities, hit like the others', () => {
  const map = layer.parentMap;
  const shape = new ControlShape(map.entities, 'own', new Point(0, 0), { SIZE: 20 });
  shape.attr('geometry', at(100, 100));
  map.addEntity(shape);
  // A size of 20 reaches 10 pixels to each side, so 9 pixels away is a hit and 12 is not.
  expect([shape.intersects(at(109, 100)), shape.intersects(at(112, 100))]).toEqual([true, false]);

  shape.attr('geometry', new Polygon([at(50, 50), at(150, 50), at(150, 150)]));
  shape.attr('renderingProperties', { FILL_COLOR: '#80FF0000' });
  // Shapes take colours with the alpha first, whereas the control's path has it last: #80FF0000
  // becomes #FF000080.
  expect(map.getRootElement().querySelector('path[fill="#FF000080"]')).toBeTruthy();
  // The shape has gone from a point to an area while on the map, and what now draws it must be the
  // map's first entity.
  expect([shape.intersects(at(140, 60)), map.entities.indexOf(shape._shape)]).toEqual([true, 0]);
  map.removeEntity(shape);
  expect([map.entities.indexOf(shape._shape), map.getQelShapeById('own')]).toEqual([-1, null]);
});
