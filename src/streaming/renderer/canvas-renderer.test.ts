/*
 * Draws small buckets on a canvas of 100 by 100 pixels and checks the painted pixels, the marks
 * left on the rows and the number of callbacks. `referenceOf` supplies a reference whose
 * connection answers from given texts, `square` writes shapes in units of pixels, and `draw` runs
 * the renderer, waits until it calls back and returns functions that read the canvas. The last
 * test needs no canvas and traces outlines on a grid of characters.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import { LabelSymbolizer } from '../../drawing/symbolizers/label-symbolizer.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { latLongToPix } from '../../geometry/earth/quadkeys.ts';
import { Point } from '../../geometry/point.ts';
import { buildJsonResponse } from '../../records/answers/answer-rows.ts';
import { Record } from '../../records/record.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { Bucket, BucketRow } from '../bucket-row.ts';
import { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import { CanvasRenderer, type RecordCanvas } from './canvas-renderer.ts';
import { getContour, getStart } from './image-outline.ts';

/**
 * At this level the world is 256 * 2^17 = 33,554,432 pixels wide, so a pixel is about 0.0000107
 * degrees. So close to the equator the Mercator stretch is negligible, and PIXEL serves for
 * latitudes too.
 */
const ZOOM = 17;
/** Degrees of longitude in one pixel. */
const PIXEL = 360 / (256 * 2 ** ZOOM);

// Connections is shared by all tests here, so the entry that `referenceOf` sets has to go again,
// as does the silenced console.
afterEach(() => {
  delete Connections.MX;
  vi.restoreAllMocks();
});

/** A reference whose rows say themselves how they are drawn, in `symbolizer`. */
function referenceOf(answers: { [page: string]: unknown } = {}): SFLResourceReference {
  Connections.MX = {
    getBaseUrl: () => '/nowhere/',
    finalizeUrl: (url: string) => url,
    isReady: () => true,
    getJson: vi.fn((page: string, _params: unknown, success: any, failure: any) =>
      answers[page] === undefined ? failure(new Error('offline')) : success(answers[page]),
    ),
  } as any;
  const reference = new SFLResourceReference('P', 'MX');
  reference.getResource = () => null;
  // The callback runs before this returns, so a row only ever waits for its picture, not for its
  // style.
  reference.allocateSymbolizer = (row, _overrides, callback) => callback!(row.symbolizer);
  return reference;
}

/** A square of ten pixels on the equator, beginning at a pixel. */
const square = (x: number, type = 'POLYGON', size = 10): string => {
  // The bottom is negative because latitude falls to the south while canvas rows grow downwards:
  // -10 * PIXEL is painted at row 10.
  const [left, right, bottom] = [x * PIXEL, (x + size) * PIXEL, -size * PIXEL];
  const ring = `(${left} 0,${right} 0,${right} ${bottom},${left} ${bottom},${left} 0)`;
  return type === 'LINESTRING' ? `LINESTRING${ring}` : `${type}(${ring})`;
};

async function draw(
  rows: { GEOMETRY?: string; symbolizer?: Symbolizer; [name: string]: unknown }[],
  reference = referenceOf(),
  density = 1,
): Promise<{
  alpha: (x: number, y: number) => number;
  /** How many pixels have this very colour. */
  count: (...colour: number[]) => number;
  drawn: unknown[];
  calls: number;
}> {
  const canvas = document.createElement('canvas') as RecordCanvas;
  canvas.width = canvas.height = 100;
  canvas.density = density;
  // The tests read single pixels back very often, which this hint makes cheap.
  canvas.context = canvas.getContext('2d', { willReadFrequently: true })!;
  const pixel = latLongToPix(0, 0, ZOOM);
  // With this corner, longitude and latitude 0 are painted at canvas pixel 0, so `square(20)`
  // begins at column 20 when the density is 1. The exact columns in the outline test depend on it.
  const corner = { x: pixel.x - 0.5, y: pixel.y - 0.5 };
  const finished = vi.fn();
  const bucket = buildJsonResponse('P', rows as any) as Bucket;
  // The last argument draws at once instead of through the timer. As the renderer has no map, the
  // place comes from the zoom level and corner given here.
  new CanvasRenderer().renderCanvas(
    bucket,
    reference,
    '0',
    null,
    canvas,
    ZOOM,
    corner,
    finished,
    undefined,
    true,
  );
  await vi.waitFor(() => expect(finished).toHaveBeenCalled());
  // A record finished twice would bring the job's count below 0 and call back again. One more turn
  // of the event loop lets such a late call show up in `calls`.
  await new Promise((resolve) => setTimeout(resolve));
  return {
    alpha: (x, y) => canvas.context.getImageData(x, y, 1, 1).data[3],
    count: (...colour) => {
      const { data } = canvas.context.getImageData(0, 0, 100, 100);
      // Only the first of a pixel's four bytes can match, so each pixel counts once. Blended edge
      // pixels differ from the colour and aren't counted.
      return data.filter((_value, i) => i % 4 === 0 && colour.every((part, k) => data[i + k] === part))
        .length;
    },
    drawn: (rows as BucketRow[]).map(({ _qel_visible }) => _qel_visible ?? false),
    calls: finished.mock.calls.length,
  };
}

test('areas and lines are drawn where they lie, with what their style says', async () => {
  const filled = new BasicSymbolizer({ FILL_COLOR: '#80ff0000' });
  const outlined = new BasicSymbolizer({ STROKE_COLOR: '#ff0000ff', SIZE: 4 });
  // Cuts the bare ring, with its own brackets, out of a 4 pixel square, so that it can be added to
  // a larger polygon as a hole.
  const ringAt = (x: number) => square(x, 'POLYGON', 4).replace('POLYGON(', '').slice(0, -1);
  const reversed = `(${ringAt(53).slice(1, -1).split(',').reverse().join(',')})`;
  const { alpha, drawn, calls } = await draw([
    { GEOMETRY: square(0), symbolizer: filled, _GEO_TYPE: 3 },
    { GEOMETRY: square(20), symbolizer: outlined, _GEO_TYPE: 3 },
    { GEOMETRY: square(50).replace(/\)$/, `,${reversed})`), symbolizer: filled },
    { GEOMETRY: square(65).replace(/\)$/, `,${ringAt(68)})`), symbolizer: filled },
    { GEOMETRY: `POINT(${80 * PIXEL} 0)`, symbolizer: filled },
    { symbolizer: filled },
    { GEOMETRY: square(80) },
  ]);
  // The last three rows fail for different reasons: a point has no line or area to draw, one row
  // has no geometry, and one has no symbolizer.
  expect(drawn).toEqual([true, true, true, true, false, false, false]);
  // Alpha comes first in the colours, and 0x80 is 128. The outline, 4 wide, covers columns 18 to
  // 21 and leaves column 25 empty.
  expect([alpha(5, 5), alpha(15, 5), alpha(25, 5), alpha(20, 5)]).toEqual([128, 0, 0, 255]);
  // Courtyards stay open, whichever way their ring runs.
  expect([alpha(51, 5), alpha(55, 2), alpha(66, 5), alpha(70, 2), alpha(85, 5)]).toEqual([128, 0, 128, 0, 0]);
  expect(calls).toBe(1);
});

test('a drawing within a larger one that looks alike leaves no hole there, whichever way it runs', async () => {
  const reference = referenceOf();
  reference._ldr = { Type: 'CAD', Fields: ['symbolizer'] } as any;
  const within = square(8, 'POLYGON', 4).slice('POLYGON(('.length, -2).split(',').toReversed();
  const { alpha } = await draw(
    [square(0, 'POLYGON', 20), `POLYGON((${within}))`].map((GEOMETRY) => ({
      GEOMETRY,
      symbolizer: new BasicSymbolizer({ FILL_COLOR: '#80ff0000' }),
      _GEO_TYPE: 3,
    })),
    reference,
  );
  expect(alpha(4, 2)).toBe(128);
  // In a single path, rings that run opposite ways would cancel out and leave 0 here. Painted one
  // after the other, two layers of 128 add up to about 192.
  expect(alpha(10, 2)).toBeGreaterThan(128);
});

test('a shape whose countless lines cross holds nobody up, and is outlined to its end', async () => {
  // Steps of 2.4 radians jump across a circle of radius 40 around (50, 50), so that the lines
  // cross each other again and again.
  const corners = Array.from({ length: 40_000 }, (_, i) => {
    const [x, y] = [Math.cos(i * 2.4), Math.sin(i * 2.4)].map((part) => (50 + 40 * part) * PIXEL);
    return `${x} ${-y}`;
  });
  const GEOMETRY = `POLYGON((${corners},${90 * PIXEL} ${-90 * PIXEL},${corners[0]}))`;
  const symbolizer = new BasicSymbolizer({ FILL_COLOR: '#80ff0000', STROKE_COLOR: '#ff0000ff', SIZE: 4 });
  const start = performance.now();
  const { alpha } = await draw([{ GEOMETRY, symbolizer, _GEO_TYPE: 3 }]);
  // The extra corner at (90, 90) comes last, and the closing line runs from there up to (90, 50).
  // Pixel (89, 88) is opaque only if the outline got that far.
  expect([alpha(89, 88), alpha(5, 5)]).toEqual([255, 0]);
  expect(performance.now() - start).toBeLessThan(3000);
});

test('a line with countless dashes is drawn without any; a short one beside it keeps its own', async () => {
  const symbolizer = new BasicSymbolizer({
    STROKE_COLOR: '#ff0000ff',
    SIZE: 2,
    STROKE_DASHARRAY: ['0.1', '0.1'],
  });
  const lineAt = (top: number, rows: number) => {
    // The corners run in a snake: x goes 5, 95, 95, 5 and y moves down 4 after every second
    // corner. Twenty rows make 1876 pixels of line, or 9380 dashes of 0.2 with their gaps, against
    // 450 for one row.
    const corners = Array.from({ length: rows * 2 }, (_, i) => [((i + 1) & 2) * 45 + 5, top + 4 * (i >> 1)]);
    return `LINESTRING(${corners.map(([x, y]) => `${x * PIXEL} ${-y * PIXEL}`)})`;
  };
  const { alpha } = await draw([
    { GEOMETRY: lineAt(5, 1), symbolizer },
    { GEOMETRY: lineAt(10, 20), symbolizer },
    { GEOMETRY: lineAt(95, 1), symbolizer },
  ]);
  // Dashes this fine cover the line only in part, so 255 means solid. All three rows share a
  // symbolizer, and the third shows that leaving out dashes ends with the long line.
  expect([5, 10, 95].map((y) => alpha(50, y) === 255)).toEqual([false, true, false]);
});

test('the thinnest outline is finer around areas that are tiny, and only there', async () => {
  const thin = new BasicSymbolizer({ STROKE_COLOR: '#ff0000ff', SIZE: 1 });
  const wide = new BasicSymbolizer({ STROKE_COLOR: '#ff0000ff', SIZE: 2 });
  const rows = [
    { GEOMETRY: square(2, 'POLYGON', 5), symbolizer: thin, _GEO_TYPE: 3 },
    { GEOMETRY: square(10, 'POLYGON', 15), symbolizer: thin, _GEO_TYPE: 3 },
    { GEOMETRY: square(30, 'POLYGON', 5), symbolizer: wide, _GEO_TYPE: 3 },
  ];
  const { alpha } = await draw(rows, referenceOf(), 2);
  const lineAt = (x: number) => [-2, -1, 0, 1].map((offset) => alpha(x + offset, 5));
  // At density 2 the edges lie at columns 4, 20 and 60. The tiny area gets 1 canvas pixel, the
  // larger one 1 * 2 = 2, and SIZE 2 gives 4 even around a tiny area.
  expect([lineAt(4), lineAt(20), lineAt(60)]).toEqual([
    [0, 0, 255, 0],
    [0, 255, 255, 0],
    [255, 255, 255, 255],
  ]);
});

test('display filters hide records, and change how one record is drawn, not its neighbours', async () => {
  const symbolizer = new BasicSymbolizer({ FILL_COLOR: '#ffff0000' });
  const reference = referenceOf();
  const rows = [0, 20, 40].map((x) => ({ _QEL_ID: String(x), GEOMETRY: square(x), symbolizer })) as any[];
  // Only the first two rows get records. Where there is one, the renderer takes the field values
  // from it instead of the row, so it has to carry the symbolizer too.
  for (const { _QEL_ID } of rows.slice(0, 2)) {
    const record = new Record(['_QEL_ID'], 'P');
    record.val('_QEL_ID', _QEL_ID);
    record.val('symbolizer', symbolizer);
    reference.getDataManager().addRecordCA(null, record);
  }
  const filter = (record: Record, properties: any) => {
    if (record.val('_QEL_ID') === '0') return false;
    properties.FILL_COLOR = '#40ff0000';
    return true;
  };
  reference.displayFilters = [{ filter }];
  const { alpha, drawn } = await draw(rows, reference);
  // Without a record there is nothing to decide on.
  expect(drawn).toEqual([false, true, false]);
  expect(rows.map((row) => row._qel_passedDisplayFilter)).toEqual([false, true, false]);
  expect([alpha(5, 5), alpha(25, 5), alpha(45, 5)]).toEqual([0, 64, 0]);
  // The filter's change went into a clone. Were the shared symbolizer changed, rows drawn later
  // would turn pale as well.
  expect(symbolizer.renderingProperty.FILL_COLOR).toBe('#ffff0000');
});

test('labels tell the ground that they cover', async () => {
  const properties = { FILL_COLOR: '#000000', FONT_SIZE: 12, LABEL_FIELD: 'NAME' };
  const row: BucketRow = { GEOMETRY: `POINT(${50 * PIXEL} ${-50 * PIXEL})` as any, NAME: 'HHHH\nHH' };
  // It was on the canvas in a view from farther away.
  const beyond: BucketRow = { ...row, GEOMETRY: `POINT(${900 * PIXEL} 0)` as any };
  beyond.RENDERING_PROPS = new Bounds([new Point(0, 0), new Point(999 * PIXEL, 0)]);
  const { drawn, alpha } = await draw(
    [row, beyond].map((each) => Object.assign(each, { symbolizer: new LabelSymbolizer(properties) }) as any),
  );
  expect(drawn).toEqual([true, true]);
  // The old bounds began at 0, so they must be replaced and not merely extended, even for a label
  // outside the canvas.
  expect(beyond.RENDERING_PROPS.xMin).toBe(900 * PIXEL);
  const painted = Array.from({ length: 100 }, (_, y) => alpha(36, y)).filter(Boolean).length;
  expect(painted).toBeGreaterThan(5);
  const { xMin, xMax, yMin, yMax } = row.RENDERING_PROPS!;
  expect([(xMin + xMax) / 2 / PIXEL, (yMin + yMax) / 2 / PIXEL].map(Math.round)).toEqual([50, -50]);
  expect(Math.round((yMax - yMin) / PIXEL)).toBe(16);
});

test('a label with one colour has letters of that colour, and not only their outline', async () => {
  const symbolizer = new LabelSymbolizer({ STROKE_COLOR: '#ffff0000', FONT_SIZE: 24, LABEL_FIELD: 'NAME' });
  const { count } = await draw([
    { GEOMETRY: `POINT(${50 * PIXEL} ${-50 * PIXEL})`, NAME: 'III', symbolizer },
  ]);
  expect(count(255, 0, 0, 255)).toBeGreaterThan(5);
  expect(count(255, 255, 255, 255)).toBeGreaterThan(5);
});

test('a picture that covers the ground comes below what was drawn before it', async () => {
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><path fill="#0000ff" d="M0 0h8v8H0z"/></svg>';
  const { count } = await draw(
    [
      { GEOMETRY: square(10), symbolizer: new BasicSymbolizer({ FILL_COLOR: '#ffff0000' }) },
      { GEOMETRY: square(0, 'POLYGON', 30), symbolizer: new ImageSymbolizer({ IMAGE: 'Plans/A.svg' }) },
    ],
    referenceOf({ 'getfile.aspx': svg }),
  );
  // The picture has no SIZE and fills its 30 by 30 square, although it is drawn second. Below the
  // red square, 900 - 100 = 800 blue pixels remain; on top it would have hidden all the red.
  expect([count(255, 0, 0, 255), count(0, 0, 255, 255)]).toEqual([100, 800]);
});

test('a symbol is fetched once and takes its colour; one that is lost holds nobody up', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path overrides="fill;fill-opacity" style="" d="M0 0h8v8H0z"/></svg>';
  const reference = referenceOf({ 'getfile.aspx': svg });
  const symbol = (IMAGE: string) => new ImageSymbolizer({ IMAGE, SIZE: 10, FILL_COLOR: '#80ff0000' });
  const at = (x: number) => `POINT(${x * PIXEL} ${-20 * PIXEL})`;
  const { alpha, drawn, calls } = await draw(
    [
      { GEOMETRY: at(20), symbolizer: symbol('Symbols/Box.svg') },
      { GEOMETRY: at(40), symbolizer: symbol('Symbols/Box.svg') },
      { GEOMETRY: at(60), symbolizer: symbol('Symbols/Missing.png') },
    ],
    reference,
  );
  // A lost symbol still finishes its record, only as not visible. Otherwise the count would never
  // reach 0 and the callback would not come.
  expect([drawn, calls]).toEqual([[true, true, false], 1]);
  expect([alpha(20, 20), alpha(40, 20), alpha(60, 20)]).toEqual([128, 128, 0]);
  expect(reference.connectionObj!.getJson).toHaveBeenCalledOnce();
});

test.each([90, 900])(
  'a symbol that takes long holds nobody up at 200 places, %d pixels high',
  async (SIZE) => {
    const corners = Array.from(
      { length: 100 },
      (_, i) => `${4 + 4 * Math.cos(i * 2.4)} ${4 + 4 * Math.sin(i * 2.4)}`,
    );
    // The group holds 15 copies of the star and is itself repeated 15 times, which with the
    // originals makes 1 + 15 * 16 = 241 stars to paint for each symbol.
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path id="a" d="M${corners}z" stroke="#00f"/><g id="b">${'<use href="#a"/>'.repeat(15)}</g>${'<use href="#b"/>'.repeat(15)}</svg>`;
    // Loaded pictures are kept beyond a single test, so each size has a file name of its own.
    const symbolizer = new ImageSymbolizer({ IMAGE: `Symbols/Stars${SIZE}.svg`, SIZE });
    const rows = Array.from({ length: 200 }, () => ({
      GEOMETRY: `POINT(${50 * PIXEL} ${-50 * PIXEL})`,
      symbolizer,
    }));
    const start = performance.now();
    const { alpha } = await draw(rows, referenceOf({ 'getfile.aspx': svg }));
    // At 90 pixels the star spans columns 5 to 95 and leaves column 2 empty; at 900 it covers the
    // whole canvas.
    expect([alpha(50, 50), alpha(2, 50)]).toEqual([255, SIZE > 100 ? 255 : 0]);
    expect(performance.now() - start).toBeLessThan(3000);
  },
);

test.each([
  [['..', '..'], null, []],
  [
    ['##', '##'],
    [0, 0],
    ['0,0', '0,2', '2,2', '2,0'],
  ],
  [
    ['.#', '##'],
    [1, 0],
    ['1,0', '1,1', '0,1', '0,2', '2,2', '2,0'],
  ],
])('the outline of %j', (lines, start, outline) => {
  // Places beyond the grid count as outside, so the tracing may look past its edges.
  const isInside = (x: number, y: number) => lines[y]?.[x] === '#';
  const found = getStart(isInside, 2, 2);
  expect(found).toEqual(start);
  // The points are corners between cells, not cells: a full grid of 2 by 2 reaches from 0 to 2.
  // Only turns are listed, going down from the start first, and the start isn't repeated at the
  // end.
  expect(found ? getContour(isInside, found).map(String) : []).toEqual(outline);
});
