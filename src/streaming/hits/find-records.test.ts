/*
 * Taps on rows built from WKT and checks which ids `findRecords` gives back. Coordinates are
 * written in pixels at one zoom and turned into degrees, so that the cases can be read against the
 * pixel tolerances. `idsAt` plays a layer with one fixed symbolizer, and its last argument chooses
 * whether rows may share it.
 */
import { expect, test } from 'vitest';
import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import { LabelSymbolizer } from '../../drawing/symbolizers/label-symbolizer.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { buildJsonResponse } from '../../records/answers/answer-rows.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { type Bucket, type BucketRow, completeBox } from '../bucket-row.ts';
import { findRecords } from './find-records.ts';

const ZOOM = 17;
const PIXEL = 360 / (256 * 2 ** ZOOM);

/** WKT whose numbers are pixels, near the equator. */
const at = (wkt: string) => wkt.replace(/-?\d+/g, (pixels) => String(Number(pixels) * PIXEL));

const idsAt = (rows: BucketRow[], symbolizer: Symbolizer, x: number, y: number, isShared = true) => {
  // Empty `Fields` let one symbolizer serve the whole bucket and, from 50 rows on, the grid. With
  // a field named, rows are tested one by one.
  const rules: any = { Type: '', Fields: isShared ? [] : ['A'], allocateSymbolizer: () => ({}) };
  const owner = {
    _ldr: rules,
    // Both callbacks run at once, so the list is full when `findRecords` returns.
    getLdr: (callback: (rules: any) => void) => callback(rules),
    allocateSymbolizer: (_row: unknown, _overrides: unknown, callback: (symbolizer: Symbolizer) => void) =>
      callback(symbolizer),
  };
  const position = { lat: y * PIXEL, lon: x * PIXEL };
  const bucket = buildJsonResponse('P', rows) as Bucket;
  return findRecords(bucket, position, { getZoom: () => ZOOM }, owner).map(({ _QEL_ID }) => _QEL_ID);
};

const line = (SIZE?: number) => new BasicSymbolizer({ STROKE_COLOR: '#000000', SIZE });
const icon = (properties: object) => new ImageSymbolizer({ IMAGE: 'a.svg', ...properties });
const AREA = 'POLYGON((0 0,40 0,40 40,0 40,0 0),(10 10,10 20,20 20,20 10,10 10))';

// Half the drawn size decides, with 5 pixels as the least for lines: SIZE 4 reaches 5 pixels, SIZE
// 20 reaches 10. HEIGHT 30 reaches 15, so a tap 14 pixels away hits where SIZE 20 alone would
// miss.
test.each<[string, string, Symbolizer, [number, number], boolean]>([
  ['a thin line, 5 pixels away', 'LINESTRING(0 0,100 0)', line(4), [50, 5], true],
  ['a thin line, 6 pixels away', 'LINESTRING(0 0,100 0)', line(4), [50, 6], false],
  ['a wide line, 9 pixels away', 'LINESTRING(0 0,100 0)', line(20), [50, 9], true],
  ['between two lines', 'MULTILINESTRING((0 0,10 0),(50 0,60 0))', line(), [30, 0], false],
  ['an area', AREA, line(), [30, 30], true],
  ['the courtyard of an area', AREA, line(), [15, 15], false],
  ['a point without a size', 'POINT(10 10)', icon({}), [16, 10], true],
  ['a point whose height wins', 'POINT(10 10)', icon({ SIZE: 20, HEIGHT: 30 }), [24, 10], true],
  ['beside a small point', 'POINT(10 10)', icon({ SIZE: 10 }), [16, 10], false],
])('a tap on %s', (_what, wkt, symbolizer, [x, y], isHit) => {
  const row: BucketRow = { _QEL_ID: '1', GEOMETRY: at(wkt) as any };
  completeBox(row);
  expect(idsAt([row], symbolizer, x, y)).toEqual(isHit ? ['1'] : []);
});

test('a label is hit where it is drawn, and nothing that a display filter has hidden', () => {
  const drawn = new Bounds();
  drawn.setBounds(-30 * PIXEL, -5 * PIXEL, 30 * PIXEL, 5 * PIXEL);
  const label = new LabelSymbolizer({ LABEL_FIELD: 'NAME' });
  const row: BucketRow = { _QEL_ID: '1', GEOMETRY: at('POINT(0 0)') as any, RENDERING_PROPS: drawn };
  // The 7 pixels around a point would miss a tap 28 pixels away; the drawn box, 30 to each side,
  // catches it.
  expect([idsAt([row], label, 28, 0), idsAt([row], label, 0, 8)]).toEqual([['1'], []]);
  row._qel_passedDisplayFilter = false;
  expect(idsAt([row], label, 28, 0)).toEqual([]);
});

test('many areas are found through their cells as they are one by one', () => {
  let seed = 3;
  const random = (below: number) => {
    seed = (seed * 16807) % 2147483647;
    return seed % below;
  };
  const rows = Array.from({ length: 300 }, (_, i): BucketRow => {
    const [x, y, size] = [random(500), random(500), 5 + random(60)];
    const wkt = `POLYGON((${x} ${y},${x + size} ${y},${x} ${y + size},${x} ${y}))`;
    const row: BucketRow = { _QEL_ID: String(i), GEOMETRY: at(wkt) as any };
    completeBox(row);
    return row;
  });
  for (let tap = 0; tap < 200; tap++) {
    // Corners lie on whole pixels, so these fractions keep taps off the edges, even the slanted
    // ones: there x + y is whole, while a tap's sum ends in .75.
    const [x, y] = [random(560) + 0.5, random(560) + 0.25];
    expect(idsAt(rows, line(), x, y)).toEqual(idsAt(rows, line(), x, y, false));
  }
});
