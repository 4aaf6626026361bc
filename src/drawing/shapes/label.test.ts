/*
 * Checks labels and markers by what they really paint: shapes are put on a map, then their canvas
 * pixels, anchors and hit tests are compared with sizes worked out by hand. A new drawing layer is
 * opened before each test and closed after it, and the helpers read it when called, so they work
 * only inside a test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { closeDrawingLayer, openDrawingLayer, placeAt } from '../../../testing/drawing-layer.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import { Label } from './label.ts';
import { Marker } from './marker.ts';

let layer: DrawingLayer;

beforeEach(async () => {
  layer = await openDrawingLayer();
});

afterEach(() => closeDrawingLayer(layer));

const at = (x: number, y: number) => placeAt(layer.parentMap, x, y);

/**
 * Callers read the canvas as soon as this returns, so adding the shape has to paint it at once.
 */
function show<T extends Label | Marker>(Shape: new (...values: any[]) => T, properties: object): T {
  const shape = new Shape(layer, 'label', at(150, 100), properties);
  layer.parentMap.addEntity(shape);
  return shape;
}

/** The size of the smallest box around everything painted, in pixels of the page. */
function paintedBox({ _canvas: canvas }: Label | Marker) {
  const { width, height } = canvas!;
  const { data } = canvas!.getContext('2d')!.getImageData(0, 0, width, height);
  const xs: number[] = [];
  const ys: number[] = [];
  for (let i = 0; i < width * height; i++) {
    // Each pixel has four bytes, the last its alpha; any alpha above 0 counts as painted.
    if (data[i * 4 + 3] === 0) continue;
    xs.push(i % width);
    ys.push(Math.floor(i / width));
  }
  // Both end pixels count, so columns 3 to 5 are 3 wide; the division turns canvas pixels into
  // page pixels.
  const extent = (values: number[]) => (Math.max(...values) - Math.min(...values) + 1) / devicePixelRatio;
  return { width: extent(xs), height: extent(ys) };
}

test('a label is as high as its lines and as wide as its longest, at four thirds of its points', () => {
  // Without a FILL_COLOR no letters are filled; the background makes the whole box measurable.
  const properties = { FONT_SIZE: '12', BACKGROUND: '#ffffff' };
  const one = show(Label, { ...properties, _LABEL_TEXT: 'Wrenford' });
  const three = show(Label, { ...properties, _LABEL_TEXT: 'Wren\nWrenford\nford' });
  expect(one._canvas!.getContext('2d')!.font).toBe('16px sans-serif');
  const lineHeight = one.getLineHeight();
  expect(three.getLineHeight()).toBe(lineHeight);
  expect(paintedBox(three).width).toBe(paintedBox(one).width);
  // The 4 is the padding of 2 above and below; snapping the edges to whole pixels may cost one
  // more.
  expect(Math.abs(paintedBox(three).height - (3 * lineHeight + 4))).toBeLessThanOrEqual(1);
});

test('only what is painted can be hit, at any angle', () => {
  // At 90 degrees the text runs up and down, so 35 pixels above the middle still hits and 35
  // pixels to the side misses.
  const label = show(Label, { _LABEL_TEXT: 'Wrenford Road', FONT_SIZE: 12, BACKGROUND: '#fff', ANGLE: 90 });
  const isHit = (x: number, y: number) => label.intersects(at(x, y));
  expect([isHit(150, 100), isHit(150, 65), isHit(185, 100), isHit(20, 20)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // A pixel that is passed in wins over the place, which missed just above. A box is compared with
  // the label's point, not with its paint.
  expect(label.intersects(at(20, 20), new Point(0, 0, true))).toBe(true);
  expect(label.intersects(new Bounds([at(140, 90), at(160, 110)]))).toBe(true);
});

test('a label with a height on the ground has that height on the map, and keeps the font size', () => {
  // A pixel at this level and latitude is one metre on the ground.
  const properties: { [name: string]: any } = { _LABEL_TEXT: 'mi', LABEL_HEIGHT: '30', FILL_COLOR: '#000' };
  const label = show(Label, properties);
  // 30 metres make 31 pixels because both ends count; the rest of the tolerance is for whole font
  // sizes.
  expect(Math.abs(label.getLineHeight() - 31)).toBeLessThan(1.5);
  // Painting writes the size it found into the caller's own object.
  expect(properties.FONT_SIZE).toBeGreaterThan(15);
  const element = () => label._canvas!.parentElement!;
  expect(element().style.visibility).toBe('');
  // Each round needs new properties, since a kept FONT_SIZE would be used before LABEL_HEIGHT.
  // None of these heights is above 0, so the size is 0 and the label hides.
  for (const LABEL_HEIGHT of [0, 'high', -3]) {
    label.attr('renderingProperties', { _LABEL_TEXT: 'mi', LABEL_HEIGHT });
    expect(element().style.visibility).toBe('hidden');
  }
});

test('edges and letters of an upright label lie on whole pixels of the screen', () => {
  vi.stubGlobal('devicePixelRatio', 3);
  // The border is 3 canvas pixels wide, an odd number, so its middle must lie on a half pixel:
  // around 10.5 it fills 9 to 12 exactly. A full turn of 360 counts as upright.
  const label = show(Label, { _LABEL_TEXT: '328 ft', FONT_SIZE: 9, BORDER: '1 #000000', ANGLE: 360 });
  const canvas = label._canvas!;
  vi.unstubAllGlobals();
  expect(canvas.width).toBe(Number.parseFloat(canvas.style.width) * 3);
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
  // A blurred edge would add an alpha between 0 and 255.
  const alphas = new Set(data.filter((_, i) => i % 4 === 3));
  expect([...alphas].sort()).toEqual([0, 255]);
});

// Expected values are parts of the canvas's side. With an anchor the offset counts half: 0.5 less
// half of 1 gives 0. An offset given as text is passed over, so the last row moves by its vertical
// one.
test.each([
  [{}, [0.5, 0.5]],
  [{ ANCHOR_POINT: new Point(0, 1, true) }, [0, 0]],
  [{ HORIZONTAL_OFFSET: 1 }, [-1, 0]],
  [{ ANCHOR_POINT: new Point(0.5, 0.5, true), HORIZONTAL_OFFSET: 1 }, [0, 0.5]],
  [{ ANCHOR_POINT: new Point(0.5, 0.5, true), PERPENDICULAR_OFFSET: 1, ANGLE: 90 }, [0, 0.5]],
  [{ HORIZONTAL_OFFSET: '1', VERTICAL_OFFSET: 1 }, [0, 1]],
])('a label with %j sits on its place by that part of its canvas', (properties, expected) => {
  const label = show(Label, { _LABEL_TEXT: 'Wrenford', FONT_SIZE: 12, ...properties });
  const { x, y } = label._shape!.anchor;
  const side = label._shape!.getWidth();
  // Rounding to twentieths hides the one pixel in `side - 1`; adding 0 turns -0 into 0, which
  // `toEqual` tells apart.
  expect([x / side, y / side].map((part) => Math.round(part * 20) / 20 + 0)).toEqual(expected);
});

test('a marker lies along its angle, and is never hit', () => {
  const marker = show(Marker, { WIDTH: '15', HEIGHT: 5, FILL_COLOR: '#F5DEB3' });
  expect(paintedBox(marker)).toEqual({ width: 15, height: 5 });
  marker.attr('renderingProperties', { WIDTH: 15, HEIGHT: 5, ANGLE: 90 });
  expect(paintedBox(marker)).toEqual({ width: 5, height: 15 });
  expect(marker.intersects(at(150, 100))).toBe(false);
  // A label on a line can't be drawn, and `_addEntity` lists only what was drawn.
  const line = new LineString([at(0, 0), at(9, 9)]);
  layer.parentMap.addEntity(new Label(layer, 'line', line, { _LABEL_TEXT: 'a' }));
  expect(layer.parentMap.getQelShapeById('line')).toBeNull();
});
