/*
 * Checks that a row's geometry survives the way from text or object into flat number arrays and
 * back. Most cases send WKT through `shapeOf`, which adopts and flattens a row on first use, and
 * compare what `wktOf` writes with the text, so the spacing of the samples matters. The rest cover
 * the builder, the lazy `GEOMETRY` member, flattening in one batch and the bounds of areas.
 */
import { expect, test } from 'vitest';
import { clone } from '../foundation/util/copies.ts';
import { Circle } from '../geometry/circle.ts';
import { latLongToPix } from '../geometry/earth/quadkeys.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import { adoptGeometry, type BucketRow, completeBox, flattenRows, putShape, shapeOf } from './bucket-row.ts';
import { ShapeBuilder, wktOf } from './flat-shapes.ts';

/**
 * The row is flattened alone, so its shape has index 0. Text without a readable shape would give
 * null and throw here.
 */
const flatten = (text: string) => shapeOf({ GEOMETRY: readWkt(text) })!.shapes;

test.each([
  'POINT(1 2)',
  'LINESTRING(0 0,1 1)',
  'POLYGON((0 0,4 0,4 4,0 0))',
  'POLYGON((0 0,9 0,9 9,0 0),(5 1,6 1,6 2,5 1))',
  'MULTILINESTRING((0 0,1 1),(2 2,3 3,4 5))',
  'MULTIPOLYGON(((0 0,9 0,9 9,0 0),(5 1,6 1,6 2,5 1)),((20 0,21 0,21 1,20 0)))',
])('%s is the same in flat numbers', (text) => {
  expect(wktOf({ shapes: flatten(text), index: 0 })).toBe(text);
});

test('flat points also stand on the map of the world', () => {
  const { world } = flatten('POINT(-117.4 33.9)');
  const { x, y } = latLongToPix(-117.4, 33.9, 17);
  // `world` holds fractions of the map's side, which is 256 * 2 ** 17 = 33554432 pixels at level
  // 17.
  expect(world[0] * 256 * 2 ** 17 + 0.5).toBeCloseTo(x, 4);
  expect(world[1] * 256 * 2 ** 17 + 0.5).toBeCloseTo(y, 4);
});

test('a shape that turns out unreadable is taken back without a trace', () => {
  const builder = new ShapeBuilder();
  const add = (x: number) => {
    builder.beginShape(1);
    builder.beginPath();
    builder.addPoint(x, 0);
  };
  add(1);
  add(2);
  // Keeps one shape: the point at 2 goes with its numbers, and the point at 3 takes index 1.
  builder.cutTo(1);
  add(3);
  const shapes = builder.finish();
  expect([...shapes.degrees]).toEqual([1, 0, 3, 0]);
  expect(wktOf({ shapes, index: 1 })).toBe('POINT(3 0)');
});

test('a row makes its geometry on demand, and its copies stand on their own', () => {
  const row: BucketRow = { _QEL_ID: '7' };
  putShape(row, flatten('POLYGON((0 0,4 0,4 4,0 0))'), 0);
  expect(String(row.GEOMETRY)).toBe('POLYGON((0 0,4 0,4 4,0 0))');
  expect(row.GEOMETRY).toBe(row.GEOMETRY);
  expect(Object.keys(row)).toEqual(['_QEL_ID', 'GEOMETRY']);

  // The copy has a plain `GEOMETRY` and no slot, so neither assignment below reaches the other
  // row. Assigning to `row` also drops its flat polygon, which `shapeOf` would otherwise still
  // return.
  const copy: BucketRow = clone(row);
  copy.GEOMETRY = readWkt('POINT(1 2)');
  row.GEOMETRY = readWkt('POINT(5 6)');
  expect([copy, row].map((each) => wktOf(shapeOf(each)!))).toEqual(['POINT(1 2)', 'POINT(5 6)']);
});

test.each([
  ['a text', { GEOMETRY: 'POINT(1 2)' }, 'POINT(1 2)'],
  ['nothing', { GEOMETRY: '' }, undefined],
  ['no such field', {}, undefined],
])('a row of the device may hold %s', (_what, row: any, expected) => {
  adoptGeometry(row);
  const shape = shapeOf(row);
  expect(shape ? wktOf(shape) : undefined).toBe(expected);
});

test('rows of all kinds that are made flat together keep their own shapes', () => {
  // The unreadable text must take up an index of its own, or its row would show the line that
  // follows it.
  const texts = ['POINT(1 2)', 'POLYGON((0 0,4 0,4 4,0 0))', 'nonsense', 'LINESTRING(0 0,1 1)'];
  const later: BucketRow = { GEOMETRY: readWkt('POINT(7 7)') };
  const rows: BucketRow[] = [{}, ...texts.map((text) => ({ GEOMETRY: text as any })), later];
  later.GEOMETRY = readWkt('POINT(8 8)');
  flattenRows(rows);
  const shapes = rows.map((row) => shapeOf(row));
  expect(shapes.map((shape) => shape && wktOf(shape))).toEqual([
    null,
    ...texts.map((text) => (text === 'nonsense' ? null : text)),
    'POINT(8 8)',
  ]);
  // Flattening leaves the text in the slot, so the getter can still read it afterwards.
  expect(String(rows[2].GEOMETRY)).toBe(texts[1]);
});

test('areas get the bounds that hits need, where the service sent none', () => {
  // The given -1 stays although the shape starts at 0; the missing sides are filled in.
  const area: BucketRow = { GEOMETRY: readWkt('POLYGON((0 0,4 0,4 5,0 0))'), _XMIN: -1 };
  const circle: BucketRow = { GEOMETRY: new Circle([readWkt('POINT(1 1)'), readWkt('POINT(1 2)')] as any) };
  const line: BucketRow = { GEOMETRY: readWkt('LINESTRING(0 0,1 1)') };
  for (const row of [area, circle, line]) completeBox(row);
  expect(area).toMatchObject({ _XMIN: -1, _YMIN: 0, _XMAX: 4, _YMAX: 5 });
  expect(circle._YMAX).toBeCloseTo(2, 3);
  expect('_XMIN' in line).toBe(false);
});
