/*
 * Checks the editing layer of a map as a user would work on it: an edit starts on a record,
 * handles are dragged with pointer events, and the resulting pixels are compared. The helpers read
 * `world` and `set` when called, so they work only once a world is open. Place numbers follow the
 * list of handles: for a line or area 0 is the anchor and 1 turns the shape, then come the points,
 * the stretches between them and last the whole.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DrawingWorld } from '../../../testing/drawing-tools.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { ComplexPolygon, MultiLineString, MultiPolygon } from '../../geometry/multi-part.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import { notify } from '../../map/facade/callbacks.ts';
import { Record } from '../../records/record.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { BasicSymbolizer } from '../symbolizers/basic-symbolizer.ts';
import { ImageSymbolizer } from '../symbolizers/image-symbolizer.ts';
import type { SelectionSet } from './selection-set.ts';

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';

let world: DrawingWorld;
let set: SelectionSet;

beforeEach(async () => {
  world = await DrawingWorld.open();
  set = world.set;
});

afterEach(() => world.close());

const at = (x: number, y: number) => world.at(x, y);

/**
 * addFeature ends the edit before it, so a test may call this twice.
 */
function edit(
  geometry: Geometry,
  drawType: number,
  symbolizer: Symbolizer = new BasicSymbolizer({}),
): Record {
  const record = new Record(['KEY'], 'Drawings');
  record.val('KEY', 7);
  record.val('GEOMETRY', geometry);
  record.val('DRAW_TYPE', drawType);
  set.addFeature(record, [symbolizer]);
  return record;
}

const records = () => Array.from({ length: set.getRecordCount() }, (_, place) => set.getRecord(place)!);
const keys = () => records().map((record) => record.getKey());
/**
 * Takes hold and makes one move. The handle stays held until setDynamicHandle(-1).
 */
const drag = (index: number, from: [number, number], to: [number, number]) => {
  set.setDynamicHandle(index, at(...from));
  notify(world.map, 'mousemove', world.event(...to));
};

test('a line has a handle for each point, each stretch and the whole, and a new point is dragged on at once', () => {
  const record = edit(new LineString([at(20, 100), at(100, 100), at(100, 20)]), DrawType.Line);
  expect(keys()).toEqual([
    7,
    'InsertVertexHandle6',
    'InsertVertexHandle5',
    'VertexHandle4',
    'VertexHandle3',
    'VertexHandle2',
    'RotationHandle1',
    'AnchorHandle0',
  ]);
  expect(records().map((one) => one.val('LOCATEABLE'))).toEqual([
    true,
    true,
    true,
    true,
    true,
    true,
    true,
    false,
  ]);

  // The first move only puts a point in at 60,100 and passes the drag on to its handle,
  // VertexHandle3. One more corner and one more stretch turn 8 records into 10.
  drag(5, [60, 100], [60, 150]);
  expect([set.getRecordCount(), world.pixelsOf(set.getRecord('VertexHandle3'))]).toEqual([10, '60,100']);
  notify(world.map, 'mousemove', world.event(60, 150));
  set.setDynamicHandle(-1);
  expect(world.pixelsOf(record)).toBe('20,100 60,150 100,100 100,20');
  expect(world.pixelsOf(set.getRecord('VertexHandle3'))).toBe('60,150');
});

test('a finger that holds a corner at its edge keeps it there', () => {
  const record = edit(new LineString([at(20, 100), at(100, 100)]), DrawType.Line);
  // The corner stands at 20,100, which is -10,-15 from the finger, so the pointer at 50,60 puts it
  // at 40,45.
  drag(2, [30, 115], [50, 60]);
  expect(world.pixelsOf(record)).toBe('40,45 100,100');

  const box = edit(new Bounds([at(20, 20), at(100, 100)]), DrawType.Bounds);
  drag(3, [110, 90], [130, 120]);
  // A line hands each step to its record at once, but a box reaches it only through this call.
  set.updateRecord();
  expect(world.pixelsOf(box)).toBe('20,20 120,20 120,130 20,130 20,20');
});

test('who moves an area can turn it where it is then', () => {
  edit(new Polygon([at(20, 20), at(140, 20), at(140, 140), at(20, 140)]), DrawType.Polygon);
  // A ring stores its first point again at the end, so five corners and four stretches fill places
  // 2 to 10, and 11 is the whole. Its middle goes from 80,80 to 180,100.
  drag(11, [50, 50], [150, 70]);
  set.setDynamicHandle(-1);
  // The second argument counts pixels from the middle of the map, 150,100. The area is hit here
  // too, but handles come first.
  expect(set.locate(at(180, 100), { x: 30, y: 0 })?.getKey()).toBe('RotationHandle1');
});

test('what a finger holds shows around it, also when the finger had begun to move', () => {
  vi.spyOn(navigator, 'maxTouchPoints', 'get').mockReturnValue(1);
  edit(new LineString([at(100, 100), at(200, 100)]), DrawType.Line);
  // Highlights the corner before it is held. Taking hold must drop that highlight and set it
  // again, or the corner would keep its smaller size.
  notify(world.map, 'mousemove', world.event(102, 100));
  drag(2, [100, 100], [104, 100]);
  const [{ renderingProperty }] = set.getSymbolizers('VertexHandle2')!;
  expect(renderingProperty.WIDTH).toBeGreaterThan(100);
  set.setDynamicHandle(-1);
  expect(renderingProperty.WIDTH).toBeLessThan(50);
  vi.restoreAllMocks();
});

test('where two handles lie under a finger, the nearest corner is meant', () => {
  edit(new LineString([at(100, 100), at(120, 100), at(200, 100)]), DrawType.Line);
  // The handle at 110,100 is only 7 pixels from 103 and 117, yet any corner that is hit ranks
  // before it.
  const found = (x: number, y: number) => set.locate(at(x, y), { x: x - 150, y: y - 100 })?.getKey();
  expect([found(103, 100), found(117, 100), found(160, 100)]).toEqual([
    'VertexHandle2',
    'VertexHandle3',
    'InsertVertexHandle6',
  ]);
});

test('an area turns about its middle, back to upright too, and its corners turn with it', () => {
  const record = edit(new Polygon([at(80, 80), at(120, 80), at(120, 120), at(80, 120)]), DrawType.Polygon);
  const upright = world.pixelsOf(record);
  // From the right of the middle to straight below it is a quarter turn clockwise, which takes the
  // corner 80,80 to 120,80.
  drag(1, [150, 100], [100, 150]);
  expect(world.pixelsOf(record)).toBe('120,80 120,120 80,120 80,80 120,80');
  // Each step turns the remembered upright shape afresh, so rounding errors don't add up on the
  // way back.
  notify(world.map, 'mousemove', world.event(150, 100));
  expect(set.getEditSymbolizers()![0].renderingProperty.EDIT_ANGLE).toBeCloseTo(0, 1);
  expect(world.pixelsOf(record)).toBe(upright);
});

test('a symbol can be taken hold of beside the handle that turns it', () => {
  const record = edit(at(100, 100), DrawType.Image, new ImageSymbolizer({ IMAGE: PIXEL, HEIGHT: 32 }));
  expect(keys()).toEqual([7, 'RotationHandle0']);
  const find = (x: number, y: number) => set.locate(at(x, y), { x: x - 150, y: y - 100 });
  expect([find(100, 100)?.getKey(), find(160, 100)?.getKey()]).toEqual([7, 'RotationHandle0']);
  // A point has two handles: 0 turns the symbol and 1 is the symbol itself.
  drag(1, [100, 100], [110, 130]);
  set.updateRecord();
  expect(world.pixelsOf(record)).toBe('110,130');
});

test('a turned picture shows its outline, and turns about its own origin', () => {
  const symbolizer = new ImageSymbolizer({ IMAGE: PIXEL, ANGLE: 90, ORIGIN: at(0, 0) });
  Object.assign(symbolizer.renderingProperty.ORIGIN, { x: 0, y: 0 });
  edit(new Bounds([at(100, 60), at(160, 100)]), DrawType.ImageOverlay, symbolizer);
  expect(keys()).toEqual([
    7,
    'DisplayHandle6',
    'VertexHandle5',
    'VertexHandle4',
    'VertexHandle3',
    'VertexHandle2',
    'RotationHandle1',
    'AnchorHandle0',
  ]);
  expect(world.pixelsOf(set.getRecord('VertexHandle2'))).toBe('100,60');
  // The origin is the upper left corner, 100,60. The upper right one, 60 pixels to its right,
  // lands 60 pixels below it.
  expect(world.pixelsOf(set.getRecord('VertexHandle3'))).toBe('100,120');
});

test('a corner is deleted with its handle, and put in again where the ring stays closed', () => {
  const record = edit(new Polygon([at(20, 20), at(80, 20), at(80, 80), at(20, 80)]), DrawType.Polygon);
  // Gives the place of the point, which is 1 because two handles come before the points.
  expect(set.deleteHandle(3)).toBe(1);
  expect(world.pixelsOf(record)).toBe('20,20 80,80 20,80 20,20');
  // Three corners are left, and the area gives up no more.
  expect(set.deleteHandle(3)).toBe(-1);
  // Place 0 of a ring becomes the place before its closing point, here 3 of 4 stored points, so
  // first and last stay the same.
  set.insertHandle(0, at(5, 50));
  expect(world.pixelsOf(record)).toBe('20,20 80,80 20,80 5,50 20,20');
  // Place 9 lies beyond the five stored points, so nothing is put in.
  set.insertHandle(9, at(5, 50));
  expect(set.getRecordCount()).toBe(12);
});

const square = (x: number, y: number, size: number) => [
  at(x, y),
  at(x + size, y),
  at(x + size, y + size),
  at(x, y + size),
];

/** The pixels of the lines and rings as the text tells them, which is what is stored. */
const stored = (geometry: Geometry) =>
  String(geometry)
    .match(/[^()]*\d[^()]*/g)!
    .map((path) =>
      path
        .split(',')
        .map((pair) => pair.trim().split(/\s+/).map(Number))
        .map(([x, y]) => latLngToPixel(world.map, new Point(x, y), PixelReference.Control))
        .map(({ x, y }) => `${Math.round(x)},${Math.round(y)}`)
        .join(' '),
    );

const INNER = '60,60 160,60 160,160 60,160';

// Each geometry comes from a function, because the table is built before a world is open. `first`
// is the path that must not change.
test.each([
  [
    'the hole of an area',
    () => new ComplexPolygon(String(new ComplexPolygon([square(20, 20, 170), square(60, 60, 100)]))),
    '20,20 190,20 190,190 20,190 20,20',
    ' 60,60',
  ],
  [
    'the second part of an area',
    () => new MultiPolygon([new Polygon(square(10, 10, 10)), new Polygon(square(60, 60, 100))]),
    '10,10 20,10 20,20 10,20 10,10',
    ' 60,60',
  ],
  [
    'the second of two lines',
    () => new MultiLineString([square(10, 10, 10), square(60, 60, 100)]),
    '10,10 20,10 20,20 10,20',
    '',
  ],
])('%s is changed point by point, and the rest stays as it was', (_what, make, first, end) => {
  const given = make();
  const record = edit(given, end ? DrawType.Polygon : DrawType.Line);
  const find = (x: number, y: number) => set.locate(at(x, y), { x: x - 150, y: y - 100 })?.val('INDEX');
  drag(find(160, 60), [160, 60], [180, 50]);
  set.setDynamicHandle(-1);
  // Between two points is the place for a new one.
  drag(find(110, 160), [110, 160], [110, 150]);
  // The move before this one only put the point in; this one takes it along.
  notify(world.map, 'mousemove', world.event(110, 120));
  set.setDynamicHandle(-1);
  set.updateRecord();
  expect(stored(record.val('GEOMETRY'))).toEqual([first, `60,60 180,50 160,160 110,120 60,160${end}`]);
  // The handles change a clone, so the geometry that was given stays as it was.
  expect(stored(given)).toEqual([first, INNER + end]);
  set.deleteHandle(find(110, 120));
  expect(stored(record.val('GEOMETRY'))[1]).toBe(`60,60 180,50 160,160 60,160${end}`);
});

test('of a thousand points only those get handles that a finger can tell apart', () => {
  const points = Array.from({ length: 1200 }, (_, i) => {
    const angle = (i / 1200) * 2 * Math.PI;
    return at(150 + 90 * Math.cos(angle), 100 + 70 * Math.sin(angle));
  });
  // With the closing point this makes 1201 + 1200 + 3 = 2404 handles, more than the set has room
  // for, so handles that aren't shown get no record.
  const record = edit(new Polygon(points), DrawType.Polygon);
  const shown = records().filter((one) => one.val('TYPE') === 'VertexHandle');
  expect(shown.length).toBeGreaterThan(10);
  expect(shown.length).toBeLessThan(30);
  const corner = shown[3];
  const [x, y] = world.pixelsOf(corner).split(',').map(Number);
  drag(corner.val('INDEX'), [x, y], [x + 20, y + 20]);
  // INDEX also counts points without a record, so taking off the two handles in front gives the
  // place in the geometry.
  const moved = record.val('GEOMETRY').getPoints()[corner.val('INDEX') - 2];
  expect(moved.y).toBeCloseTo(corner.val('GEOMETRY').y, 9);
  expect(record.val('GEOMETRY').getPoints()).toHaveLength(1201);
});

test('of a few hundred points all have handles, and those are drawn that a finger can tell apart', () => {
  const points = Array.from({ length: 150 }, (_, i) => at(20 + 1.7 * i, 100));
  edit(new LineString(points), DrawType.Line);
  // These 302 all fit as records, but are more than the 200 up to which every handle is drawn.
  expect(set.getRecordCount()).toBe(150 + 149 + 3);
  const drawn = () =>
    records().filter((one) => world.map.qelShapes.some(({ id }) => id?.endsWith(`_${one.getKey()}`)));
  expect(drawn().length).toBeLessThan(20);
  const { x, y } = latLngToPixel(world.map, points[30]);
  const corner = set.locate(points[30], { x, y })!;
  expect(drawn()).toContain(corner);

  const place = corner.val('INDEX');
  // The stretch behind a corner comes 150 places after it: corner 32 goes with
  // InsertVertexHandle182.
  const hidden = set.getRecord(`InsertVertexHandle${place + 150}`)!;
  expect(drawn()).not.toContain(hidden);
  const [from] = world.pixelsOf(corner).split(',').map(Number);
  drag(place, [from, 100], [from, 140]);
  set.setDynamicHandle(-1);
  // The hidden handle catches up only when the drag ends, halfway between the corner at 140 and
  // its neighbour at 100.
  expect([world.pixelsOf(corner), world.pixelsOf(hidden).split(',')[1]]).toEqual([`${from},140`, '120']);
});

test('what was added can be undone, with its drawing and its symbolizers', () => {
  const record = set.getNewRecord();
  record.val('ID', 'a');
  record.val('GEOMETRY', new LineString([at(20, 20), at(90, 20)]));
  const changes = vi.fn();
  set.collectionChanged.addCallback(({ action }) => changes(action));
  set.addRecord(record, [new BasicSymbolizer({ SIZE: 2 })], true);
  expect([set.getRecordCount(), world.map.qelShapes.length]).toEqual([1, 1]);
  OperationManager.undo();
  expect([set.getRecordCount(), world.map.qelShapes.length, set.getSymbolizers('a')]).toEqual([
    0,
    0,
    undefined,
  ]);
  OperationManager.redo();
  expect([set.getRecordCount(), world.map.qelShapes.length]).toEqual([1, 1]);
  // Adding, undoing and redoing report one change each.
  expect(changes.mock.calls.flat()).toEqual([0, 1, 0]);
});
