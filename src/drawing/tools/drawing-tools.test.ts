/*
 * Drives the drawing commands with taps and pointer events on a small map and compares the
 * resulting records as strings of screen pixels. Each test gets a new `world` and an empty
 * `finished`, and tests that care about completion have a tool's `drawComplete` callback fill
 * `finished`. Beside the geometry, the tests look at whether the tool is still active, how many
 * records are left and which undo steps stay open. Some endings arrive in a later task, so these
 * tests pause or poll before they read the outcome.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DrawingWorld, openSteps } from '../../../testing/drawing-tools.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import { notify } from '../../map/facade/callbacks.ts';
import type { Record } from '../../records/record.ts';
import { DrawGeometryCommand, type GeometryKind } from './draw-geometry-command.ts';
import { FreehandDrawCommand } from './freehand-draw-command.ts';
import { PlaceIconCommand, PlaceLabelCommand } from './place-command.ts';

let world: DrawingWorld;
let finished: Record[];

beforeEach(async () => {
  world = await DrawingWorld.open();
  finished = [];
});

afterEach(() => {
  vi.restoreAllMocks();
  // One test registers this connection; for the others the delete does nothing.
  delete Connections.TEST;
  world.close();
});

/** A finger sends no moves between two taps. */
const useFingers = () => vi.spyOn(navigator, 'maxTouchPoints', 'get').mockReturnValue(5);
/**
 * Long enough for timers without a delay to run, such as the one with which the freehand tool ends
 * itself.
 */
const later = (time = 10) => new Promise((resolve) => setTimeout(resolve, time));

/**
 * Starts a drawing without a layer, so a completed record reaches the test through `finished`.
 */
function startDrawing(kind: GeometryKind, properties?: object): DrawGeometryCommand {
  const tool = new DrawGeometryCommand(world.set, properties, true, false, null, true);
  tool.drawComplete.addCallback((record: Record) => finished.push(record));
  tool.execute(null, kind);
  return tool;
}

/**
 * Reads the first record of the set, which is the unfinished drawing while a tool is at work.
 */
const drawn = () => world.pixelsOf(world.set.getRecord(0));

test.each([false, true])(
  'an area grows tap by tap and ends on its first corner (with fingers: %s)',
  async (isTouch) => {
    if (isTouch) useFingers();
    const tool = startDrawing(Polygon);
    world.tap(50, 50);
    // With a mouse the open end follows the pointer. With fingers it stays doubled on the last
    // corner until the next tap, hence the two expectations below.
    if (!isTouch) world.tell('onmousemove', 90, 40);
    expect(drawn()).toBe(isTouch ? '50,50 50,50' : '50,50 90,40');
    world.tap(150, 50);
    world.tap(150, 150);
    // About 2.2 pixels from the first corner: near enough to close the ring, which then ends on
    // exactly 50,50 and gets no corner at 52,51.
    world.tap(52, 51);
    await later();
    expect(finished.map((record) => [world.pixelsOf(record), record.val('DRAW_TYPE')])).toEqual([
      ['50,50 150,50 150,150 50,50', 4],
    ]);
    expect([tool.isActive(), openSteps()]).toEqual([false, ['DrawGeometryCommand', 'DrawGeometryCommand']]);
  },
);

test('each corner is one step back, and what was refused for too few corners is not kept', () => {
  useFingers();
  const tool = startDrawing(Polygon);
  for (const [x, y] of [
    [50, 50],
    [150, 50],
    [150, 150],
  ])
    world.tap(x, y);
  tool.settle();
  OperationManager.undo();
  // The corner at 150,150 is gone, and the open end lies doubled on the one before it.
  expect(drawn()).toBe('50,50 150,50 150,50');
  // Two corners make no area, so the tool stays active and the record gets no DRAW_TYPE.
  tool.finish();
  expect([tool.isActive(), world.set.getRecord(0)!.val('DRAW_TYPE')]).toEqual([true, undefined]);
  tool.settle();
  OperationManager.undo();
  // These two steps take back the remaining corners and the record with them, yet the tool still
  // accepts a tap and begins anew.
  OperationManager.undo();
  expect(world.set.getRecordCount()).toBe(0);
  world.tap(80, 80);
  expect(drawn()).toBe('80,80 80,80');
  const answers: boolean[] = [];
  tool.cancel((wasActive) => answers.push(wasActive));
  // Only the first cancel finds an active tool, so the answers are true and then false; `finished`
  // stays empty, as a cancelled drawing isn't reported.
  tool.cancel((wasActive) => answers.push(wasActive));
  expect([answers, world.set.getRecordCount(), finished, openSteps()]).toEqual([
    [true, false],
    0,
    [],
    [undefined, undefined],
  ]);
});

test('a path that was begun before goes on from its last corner, and each of its corners is one step back', () => {
  const tool = startDrawing(Polygon);
  world.tap(50, 50);
  world.tap(150, 50);
  world.tap(150, 150);
  // Taken before the cancel removes the record. The last point is the open end and no corner, so
  // it is cut off below; `resume` adds an open end of its own.
  const { points } = world.set.getRecord(0)!.val('GEOMETRY') as LineString;
  tool.cancel(() => {});
  startDrawing(Polygon).resume(points.slice(0, -1));
  expect(drawn()).toBe('50,50 150,50 150,150 150,150');
  // Takes back 150,150, though that corner was tapped with the earlier tool.
  OperationManager.undo();
  expect(drawn()).toBe('50,50 150,50 150,50');
});

test('a quick second tap on the last point ends a line, which has no ground', async () => {
  startDrawing(LineString);
  world.tap(50, 50);
  world.tap(150, 50);
  // One pixel right and down of the last point: the tap ends the line and adds no third point.
  world.tap(151, 51);
  await later();
  expect(finished.map((record) => [world.pixelsOf(record), record.val('DRAW_TYPE')])).toEqual([
    ['50,50 150,50', 3],
  ]);
  const [symbolizer] = world.set.getSymbolizers(finished[0].getKey())!;
  // There is no FILL_COLOR among the keys, as a line has nothing to fill.
  expect(Object.keys(symbolizer.renderingProperty)).toEqual(['STROKE_COLOR', 'SIZE']);
});

test('a box keeps its first corner, wherever the pointer goes', () => {
  startDrawing(Bounds);
  world.tap(150, 100);
  world.tell('onmousemove', 200, 150);
  // The pointer crosses from one side of the first corner to the other. The box must then span 100
  // to 150 and 60 to 100, with nothing left of the stretch out to 200,150.
  world.tell('onmousemove', 100, 60);
  world.tap(100, 60);
  expect([world.pixelsOf(finished[0]), finished[0].val('DRAW_TYPE')]).toEqual([
    '100,60 150,60 150,100 100,100 100,60',
    7,
  ]);
});

test.each([
  ['circle', Circle],
  ['box', Bounds],
])('a double tap leaves no %s without size, and the next tap ends it', (_name, kind) => {
  useFingers();
  const tool = startDrawing(kind);
  world.tap(150, 100);
  // A pixel away from the first tap, which is too little for a size: the tool goes on and reports
  // nothing.
  world.tap(151, 101);
  expect([tool.isActive(), finished]).toEqual([true, []]);
  world.tap(200, 150);
  // Compared with pixel 199, one short of the tap at 200, so that rounding between pixels and
  // degrees can't fail the test.
  expect(finished[0].val('GEOMETRY').getBounds().xMax).toBeGreaterThan(world.at(199, 0).x);
});

test('a drawing is stored also when somebody has closed its group meanwhile', () => {
  const stored: string[] = [];
  // The layer below names this connection by its `connectionId`.
  Connections.TEST = {} as never;
  const layer = {
    connectionId: 'TEST',
    getResource: () => null,
    addRecord: (record: Record) => stored.push(world.pixelsOf(record)),
  };
  const tool = new DrawGeometryCommand(world.set, null, true, true);
  tool.execute(layer, LineString);
  world.tap(50, 50);
  world.tap(150, 50);
  tool.settle();
  // Closes the group from outside, between the second and the third corner; the finished line must
  // still reach `addRecord` with all three.
  OperationManager.endOperationGroup();
  world.tap(150, 150);
  tool.finish();
  // Storing may take a while, so the expectations are tried again until they hold; the returned
  // promise keeps the test open meanwhile.
  return vi.waitFor(() => {
    expect(stored).toEqual(['50,50 150,50 150,150']);
    expect(openSteps()).toEqual([undefined, undefined]);
  });
});

test('a circle has its size in metres where that is given, and else in pixels of the screen', () => {
  // The circle exists as soon as the tool is executed, before any tap. Cancelling it makes index 0
  // free for the next call.
  const radiusOf = (properties?: object) => {
    const tool = new DrawGeometryCommand(world.set, properties);
    tool.execute(null, Circle);
    const radius = world.set.getRecord(0)!.val('GEOMETRY').getRadius();
    tool.cancel();
    return radius;
  };
  expect(radiusOf({ RADIUS: 50 })).toBeCloseTo(50, 0);
  const properties: { DEFAULT_RADIUS?: number } = {};
  // The expected value is read after `radiusOf` has run, so it is what the tool has written into
  // the empty object by then.
  expect(radiusOf(properties)).toBe(properties.DEFAULT_RADIUS);
});

test('a tool leaves no surface behind, and its drawing survives another size of the map', async () => {
  const surfaces = () =>
    document.querySelectorAll('#SelectionSet, #DRAWCOMMAND, #FreehandDrawCommand').length;
  await vi.waitFor(() => expect(surfaces()).toBe(1));
  // Three tools begun and cancelled must not add to the count of surfaces.
  for (let i = 0; i < 3; i++) startDrawing(LineString).cancel(() => {});
  expect(surfaces()).toBe(1);
  startDrawing(LineString);
  world.tap(50, 50);
  world.tap(150, 50);
  world.map.getRootElement().style.width = '280px';
  const isPainted = () => {
    const density = devicePixelRatio;
    // One row of device pixels at the height of the line, from the left edge to 200.
    // `getImageData` ignores the transform of the context, hence the factor for the density.
    const { data } = world.set.getShapeLayer().context.getImageData(0, 50 * density, 200 * density, 1);
    // A canvas loses its content when its size is set, so any value above zero shows that the line
    // was painted again.
    return data.some((value) => value > 0);
  };
  await vi.waitFor(() => expect(world.map.getWidth()).toBe(280));
  expect(isPainted()).toBe(true);
});

// Numbers in strings are converted and 0 is kept as an angle, while an empty string or a word
// gives no angle at all.
test.each([
  [45, 45],
  ['45', 45],
  [0, 0],
  ['', undefined],
  ['abc', undefined],
])('a text is placed with one tap, at the angle %o', (angle, expected) => {
  const tool = new PlaceLabelCommand(world.set, null, false);
  tool.drawComplete.addCallback((record: Record) => finished.push(record));
  tool.execute(null, null, 'Gate', angle);
  world.tap(80, 60);
  expect(finished.map((record) => [record.getKey(), record.val('LABEL'), world.pixelsOf(record)])).toEqual([
    ['1_1', 'Gate', '80,60'],
  ]);
  expect(world.set.getSymbolizers('1_1')![0].renderingProperty.ANGLE).toBe(expected);
  // A second tap of a cold finger leaves the map as it is.
  expect((world.map as any).canZoom()).toBe(false);
});

test('a symbol that is not placed leaves nothing', () => {
  const tool = new PlaceIconCommand(world.set, null, false);
  tool.drawComplete.addCallback((record: Record) => finished.push(record));
  tool.execute(null, null);
  // The symbol is in the set before it has been placed, so cancelling has something to remove.
  expect(world.set.getRecordCount()).toBe(1);
  const answer = vi.fn();
  tool.cancel(answer);
  expect(answer.mock.calls).toEqual([[true]]);
  expect([world.set.getRecordCount(), finished, openSteps()]).toEqual([0, [], [undefined, undefined]]);
});

test('one stroke draws a line; a tap and a second finger draw nothing, and the tool waits on', async () => {
  const tool = new FreehandDrawCommand(world.set);
  tool.drawComplete.addCallback((record: Record) => finished.push(record));
  tool.execute(null, LineString);
  // Presses at the first place, moves through all of them and releases at the last; `end` is
  // merged into the release event alone.
  const stroke = (end: object, ...path: [number, number][]) => {
    notify(world.map, 'mousedown', world.event(...path[0]));
    for (const place of path) notify(world.map, 'mousemove', world.event(...place));
    notify(world.map, 'mouseup', world.event(...path[path.length - 1], end));
  };
  // Some 3.6 pixels long, which is below the 12 of a stroke, so it counts as a tap.
  stroke({}, [50, 50], [53, 52]);
  const cutOff = { originalEvent: new PointerEvent('pointercancel') };
  // Gets 30 pixels away from its start. That would do for a normal release, but one that is cut
  // off needs 64.
  stroke(cutOff, [50, 50], [70, 70], [80, 50]);
  await later();
  expect([tool.isActive(), world.set.getRecordCount(), OperationManager.getCurrentOperation()]).toEqual([
    true,
    0,
    null,
  ]);
  // 400 lies off the map and is dropped. 100,51 is one pixel beside the straight line, within the
  // tolerance of 3, and is simplified away.
  stroke({}, [50, 50], [100, 51], [150, 50], [400, 50]);
  await later();
  expect(finished.map(world.pixelsOf.bind(world))).toEqual(['50,50 150,50']);
  expect(tool.isActive()).toBe(false);
  // A drop of rain or a phone call ends a stroke, but doesn't take it.
  tool.execute(null, LineString);
  // Cut off as well, but 100 pixels from its start and therefore kept. The middle point stands 30
  // pixels off the line and survives the simplifying.
  stroke(cutOff, [50, 50], [100, 80], [150, 50]);
  await later();
  expect(finished.map(world.pixelsOf.bind(world))).toEqual(['50,50 150,50', '50,50 100,80 150,50']);
});
