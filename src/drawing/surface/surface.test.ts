/*
 * Draws lines and areas on a real map in the page and checks the outcome by reading single pixels
 * back. Before each test a new map of 300 by 200 pixels and a surface with the id "sketch" are
 * made, and both are shared through module variables. Tests state places as pixels, which `at`
 * turns into locations on that map, so expected pixels can be worked out by hand. Painting goes
 * through `render`, which sets the properties before it paints.
 */
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { paintOn } from '../../../testing/pixels.ts';
import { getMap } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import { loadMapControl, mapControl } from '../../platform/map-control/map-control.ts';
import type { Location } from '../../platform/map-control/types.ts';
import { CanvasLine } from './canvas-line.ts';
import { CanvasPolygon } from './canvas-polygon.ts';
import { type DrawingSurface, getDrawingSurface } from './drawing-surface.ts';

let map: QelMap;
let surface: DrawingSurface;

// Has to come first, since `getMap` and `mapControl` are used by everything below; the result is
// returned so that vitest waits for it if it is a promise.
beforeAll(() => loadMapControl());

beforeEach(() => {
  const element = document.createElement('div');
  element.style.cssText = 'width: 300px; height: 200px';
  document.body.append(element);
  map = getMap(element, { hideOverlays: true, hideScalebar: true });
  surface = getDrawingSurface(map, 10001, 'sketch');
});

afterEach(() => {
  // The id "sketch" is used again by the next test, so the old map has to leave the page before a
  // new one is made.
  map.dispose();
  map.getRootElement().remove();
});

/** The places at pixels of the map, from its top-left corner. */
const at = (...pixels: [x: number, y: number][]): Location[] => {
  // Looked up at each call, not at import, because the control is loaded only in `beforeAll`.
  const { Point, PixelReference } = mapControl();
  return pixels.map(([x, y]) => map.tryPixelToLocation(new Point(x, y), PixelReference.control)!);
};

const SQUARE: [number, number][] = [
  [50, 50],
  [150, 50],
  [150, 150],
  [50, 150],
];

/** Red, green, blue and alpha. */
const pixel = (x: number, y: number) => paintOn(surface.context, x, y);
/**
 * Only alpha counts, so a faint edge pixel is painted too.
 */
const isPainted = (x: number, y: number) => pixel(x, y)[3] > 0;

function render(primitive: CanvasLine | CanvasPolygon, properties: object): void {
  primitive._setRendProps(properties);
  primitive._render();
}

test('a surface covers the map, lets taps through, and goes when it is disposed', async () => {
  // The container is polled for, because it need not be in the page as soon as the surface is
  // returned.
  await expect.poll(() => document.getElementById('sketch')).not.toBeNull();
  const container = document.getElementById('sketch')!;
  expect(map.getRootElement().contains(container)).toBe(true);
  expect(container.style).toMatchObject({ zIndex: '10001', pointerEvents: 'none', position: 'absolute' });
  const { width, height } = surface.context.canvas.getBoundingClientRect();
  expect([width, height]).toEqual([300, 200]);

  surface.context.fillStyle = '#ff0000';
  surface.context.fillRect(0, 0, 9, 9);
  surface.clear();
  // Black is the default of a canvas context: `clear` resets the drawing state along with the
  // pixels.
  expect([surface.context.fillStyle, isPainted(5, 5)]).toEqual(['#000000', false]);
  surface.dispose();
  expect(document.getElementById('sketch')).toBeNull();
});

test('an area is filled and outlined with its colours, alpha first', () => {
  const area = new CanvasPolygon(surface, map, at(...SQUARE, SQUARE[0]));
  // Alpha 80 is 128 of 255, followed by yellow, and the leading "#" may be missing. The outline is
  // 6 wide, so along the top side it covers about y 47 to 53; (100, 50) is pure red, and (40, 40)
  // stays outside.
  render(area, { FILL_COLOR: '80FFFF00', STROKE_COLOR: '#FF0000', SIZE: '6' });
  expect(pixel(100, 100)).toEqual([255, 255, 0, 128]);
  expect(pixel(100, 50)).toEqual([255, 0, 0, 255]);
  expect(isPainted(40, 40)).toBe(false);

  // Without a stroke colour the outline turns white, while the alpha of the fill is left on the
  // context as 128 / 255, about 0.5.
  render(area, { FILL_COLOR: '#80FFFF00', SIZE: '6' });
  expect(surface.context.strokeStyle).toBe('#ffffff');
  expect(surface.context.globalAlpha).toBeCloseTo(128 / 255);
  render(area, {});
  expect([isPainted(100, 100), isPainted(100, 50)]).toEqual([false, false]);
});

test('an open ring is filled whole but outlined open', () => {
  // The ring lacks its last side, from (50, 150) back to (50, 50), and (50, 100) lies on that
  // side.
  render(new CanvasPolygon(surface, map, at(...SQUARE)), { STROKE_COLOR: '#0000FF', SIZE: 4 });
  expect([isPainted(100, 50), isPainted(50, 100)]).toEqual([true, false]);
});

test('a surface shows what was rendered last', () => {
  const line = new CanvasLine(surface, map, at([20, 20], [280, 20]));
  // Dashes may be given as strings. The first runs from x 20 to 40 and the gap from 40 to 60, so
  // 30 is painted and 50 is not.
  render(line, { SIZE: 3, STROKE_DASHARRAY: ['20', '20'] });
  expect([pixel(30, 20), isPainted(50, 20)]).toEqual([[0, 0, 0, 255], false]);

  const heard: unknown[] = [];
  line.locationChanged.addCallback((event) => heard.push(event.self));
  line.setLocation(at([20, 180], [280, 180]));
  // Null raises no event and does not replace the location: one event is heard in all, and the
  // later render still draws at y 180. Until that render the old line stays visible.
  line.setLocation(null);
  expect([heard, isPainted(30, 20)]).toEqual([[line], true]);
  line._render();
  expect([isPainted(30, 20), isPainted(30, 180)]).toEqual([false, true]);

  // Constructing a primitive, even one without corners, is enough to wipe what another has painted
  // on the surface.
  new CanvasPolygon(surface, map, []);
  expect(isPainted(30, 180)).toBe(false);
});

test('a line with countless dashes is painted without any', () => {
  // Every other row is reversed, so that the path runs to and fro without long diagonals. 90 rows
  // of 260 pixels make about 23,600 pixels, or some 5,900 dashes at 4 pixels a period; the first
  // 20 corners are 10 rows and only about 650 dashes.
  const rows = Array.from({ length: 90 }, (_, i): [number, number][] => {
    const line: [number, number][] = [
      [20, 10 + 2 * i],
      [280, 10 + 2 * i],
    ];
    return i % 2 ? line.reverse() : line;
  }).flat();
  const isWhole = (corners: [number, number][]) => {
    render(new CanvasLine(surface, map, at(...corners)), { SIZE: 1, STROKE_DASHARRAY: ['2', '2'] });
    return Array.from({ length: 200 }, (_, x) => isPainted(x + 50, 10)).every(Boolean);
  };
  expect([isWhole(rows), isWhole(rows.slice(0, 20))]).toEqual([true, false]);
});

/** All that is to be seen of a surface on white ground, whichever of its canvases shows it. */
function pictureOf(id: string): Uint8ClampedArray {
  const [width, height] = [300 * devicePixelRatio, 150 * devicePixelRatio];
  // An unset length parses to NaN and counts as 0.
  const pixelsOf = (length: string) => (Number.parseFloat(length) || 0) * devicePixelRatio;
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.fillStyle = '#FFFFFF';
  context.fillRect(0, 0, width, height);
  for (const canvas of document.querySelectorAll<HTMLCanvasElement>(`#${id} canvas`)) {
    const { display, left, top } = canvas.style;
    // Hidden canvases add nothing to the picture, and `drawImage` throws for a canvas without
    // width.
    if (display !== 'none' && canvas.width) context.drawImage(canvas, pixelsOf(left), pixelsOf(top));
  }
  return context.getImageData(0, 0, width, height).data;
}

/** Colours may be rounded in another way. */
function expectAlike(picture: Uint8ClampedArray, expected: Uint8ClampedArray): void {
  // The result is a clamped array again, in which negative differences would become 0 and go
  // unnoticed; hence the absolute value.
  const differences = picture.map((value, index) => Math.abs(value - expected[index]));
  expect(differences.some((difference) => difference > 4)).toBe(false);
}

test('a corner that moves is painted on a canvas of its own, and all looks as if painted anew', async () => {
  const isLargeShown = () =>
    surface.context.canvas.parentElement?.querySelector('canvas')?.style.display !== 'none';
  // The moving corner stands first and last, so the ring remains closed wherever it goes.
  const outline = (x: number, y: number) =>
    at([x, y], [40, 10], [280, 10], [280, 140], [10, 140], [10, 40], [x, y]);
  const looks = { FILL_COLOR: '#80FFFF00', STROKE_COLOR: '#FF0000', SIZE: 3 };
  const area = new CanvasPolygon(surface, map, outline(10, 10));
  render(area, looks);
  const whole = surface.context;
  // The flag tells whether the render after this move is expected to use another canvas than the
  // first one.
  const moves: [x: number, y: number, isPart: boolean][] = [
    [14, 18, true],
    [35, 30, true],
    [90, 60, true],
    [250, 120, false],
    [240, 110, false],
  ];
  for (const [x, y, isPart] of moves) {
    area.setLocation(outline(x, y));
    render(area, looks);
    expect(surface.context !== whole).toBe(isPart);
    // The reference is drawn in one go on a new surface, and is disposed of before the next move
    // so that the id can be used again.
    const fresh = getDrawingSurface(map, 1, 'fresh');
    render(new CanvasPolygon(fresh, map, outline(x, y)), looks);
    const expected = pictureOf('fresh');
    fresh.dispose();
    expectAlike(pictureOf('sketch'), expected);
    // A picture takes the place of the large canvas.
    await expect.poll(isLargeShown).toBe(!isPart);
    expectAlike(pictureOf('sketch'), expected);
  }
  area.setLocation(outline(14, 18));
  render(area, looks);
  // The last render was for a moved corner, so clearing has to empty every canvas involved, not
  // just the current one.
  surface.clear();
  expect(pictureOf('sketch').every((value) => value === 255)).toBe(true);
});

test.each([['0.8'], [0], ['thin'], [undefined]])('a line of the width %j is one pixel wide', (SIZE) => {
  // A width left over from elsewhere: unless `setOptions` sets 1 itself, 9 would remain, and such
  // a line would also cover y 23.
  surface.context.lineWidth = 9;
  const line = new CanvasLine(surface, map, at([20, 20], [280, 20]));
  line.setOptions({ SIZE });
  expect(surface.context.lineWidth).toBe(1);
  render(line, { SIZE });
  expect([isPainted(30, 20), isPainted(30, 23)]).toEqual([true, false]);
});

test('a drawing turns clockwise around its origin, else its centre, for this render only', () => {
  const line = new CanvasLine(surface, map, at([100, 100], [180, 100]));
  // Around its centre (140, 100) the line becomes upright but still passes through that pixel.
  render(line, { SIZE: 3, ANGLE: 90 });
  expect(isPainted(140, 100)).toBe(true);
  const [{ latitude: y, longitude: x }] = at([100, 100]);
  // Turned clockwise around (100, 100) the line points down through (100, 140). If the turn added
  // up over renders, the second would point left and miss that pixel.
  for (const _ of [1, 2]) {
    render(line, { SIZE: 3, ANGLE: 90, ORIGIN: { x, y } });
    expect([isPainted(140, 100), isPainted(100, 140)]).toEqual([false, true]);
  }
});

test.each([
  ['an area', CanvasPolygon],
  ['a line', CanvasLine],
])(
  '%s whose countless lines cross takes little longer than a small one, and is drawn to its end',
  (_what, Primitive) => {
    // Steps of 2.4 radians jump across the circle, so that nearly all chords cross each other. The
    // extra corner (290, 190) lies outside the circle and shows that the end was reached. The
    // counts compared differ by a factor of 10, so a ratio below 25 leaves room for noise around
    // linear growth.
    const timeFor = (count: number) => {
      const corners = Array.from({ length: count }, (_, i): [number, number] => [
        150 + 80 * Math.cos(i * 2.4),
        100 + 80 * Math.sin(i * 2.4),
      ]);
      const scribble = new Primitive(surface, map, at(...corners, [290, 190]));
      const start = performance.now();
      render(scribble, { FILL_COLOR: '#80FFFF00', STROKE_COLOR: '#FF0000', SIZE: 4 });
      // Read before the clock is stopped, so that painting which the canvas has put off is counted
      // in the time.
      expect([isPainted(289, 189), isPainted(5, 5)]).toEqual([true, false]);
      return performance.now() - start;
    };
    // Drawn in one piece, it would take a hundred times as long.
    expect(timeFor(40_000) / timeFor(4000)).toBeLessThan(25);
  },
);
