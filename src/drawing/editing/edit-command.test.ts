/*
 * Plays edits of a triangle through the pointer callbacks of EditCommand and checks what reaches
 * its layer, the undo stack and the selection set. The tool is one shared instance, so each test
 * binds it to the selection set of a new world and discards what is left of the edit afterwards. A
 * finished edit lands in `stored` as the old and the new outline, and one that is given up or
 * unchanged comes back through editDiscarded. With a map layer the end waits for a drawing, and
 * without one it is complete at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DrawingWorld, openSteps } from '../../../testing/drawing-tools.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { notify } from '../../map/facade/callbacks.ts';
import { noteAsRead } from '../../records/as-read.ts';
import { Record } from '../../records/record.ts';
import { DrawType } from '../../styles/symbolizers/draw-type.ts';
import { BasicSymbolizer } from '../symbolizers/basic-symbolizer.ts';
import type { ImageSymbolizer } from '../symbolizers/image-symbolizer.ts';
import { EditCommand } from './edit-command.ts';
import { AppCommand, CommandList, hideMenus } from './handle-menus.ts';

let world: DrawingWorld;
let record: Record;
/** What the layer was given to store, and how the record was before. */
let stored: string[];

/** A layer that keeps its records in a list. Its map layer tells of a drawing when the test says so. */
const layer = {
  getResourceName: () => 'Drawings',
  getResource: () => null,
  getLdr: (callback: (rules: object) => void) => callback({ Type: 'CAD' }),
  updateRecord(changed: Record, former: Record) {
    stored.push(`${world.pixelsOf(former)} -> ${world.pixelsOf(changed)}`);
  },
};

class MapLayer {
  private readonly callbacks = new Map<number, (event: object) => void>();

  addCallback(_name: string, callback: (event: object) => void): number {
    const id = this.callbacks.size + 1;
    this.callbacks.set(id, callback);
    return id;
  }

  removeCallback(_name: string, id: number): void {
    this.callbacks.delete(id);
  }

  draw(): void {
    // Goes over a copy, so that callbacks which come or go during the drawing don't alter who
    // hears of it.
    for (const callback of [...this.callbacks.values()]) callback({ success: true });
  }
}

beforeEach(async () => {
  world = await DrawingWorld.open();
  // Must precede the first edit, because execute needs the selection set of the current world.
  EditCommand.init(world.set);
  stored = [];
  record = new Record(['KEY'], 'Drawings');
  record.val('KEY', 7);
  record.val(
    'GEOMETRY',
    new Polygon(
      [
        [50, 50],
        [150, 50],
        [150, 150],
      ].map(([x, y]) => world.at(x, y)),
    ),
  );
  record.val('DRAW_TYPE', DrawType.Polygon);
});

afterEach(() => {
  // Comes before the world closes, since the tool still has callbacks on its map to release.
  EditCommand.discard();
  vi.useRealTimers();
  world.close();
});

/**
 * Without a map layer an unchanged shape is stored too, as deactivate looks for changes only when
 * there is one.
 */
const begin = (mapLayer?: MapLayer) =>
  EditCommand.execute(record, mapLayer, layer, [new BasicSymbolizer({ FILL_COLOR: '#80FFFF00' })]);

/**
 * Only the move is notified on the map itself. Tests that depend on the map's own mousedown or
 * mouseup notify those separately.
 */
function drag(from: [number, number], to: [number, number]): void {
  world.tell('onmousedown', ...from);
  notify(world.map, 'mousemove', world.event(...to));
  world.tell('onmouseup', ...to);
}

const SHAPE = '50,50 150,50 150,150 50,50';

test('a corner is dragged, taken back and dragged again; a tap beside the shape stores it and goes on to the map, a drag there does nothing', () => {
  begin();
  drag([150, 50], [180, 40]);
  drag([50, 50], [30, 30]);
  expect(world.pixelsOf(world.set.getEditRecord())).toBe('30,30 180,40 150,150 30,30');
  OperationManager.undo();
  expect(world.pixelsOf(world.set.getEditRecord())).toBe('50,50 180,40 150,150 50,50');
  const clicks = vi.fn();
  world.map.EM!.addCallback('onmouseclick', ({ xy }) => clicks(xy.x));
  world.tap(250, 20);
  // Twenty pixels exceed the tap tolerance of 10, so this counts as a missed handle. The five
  // pixels of the next drag are within it and end the edit.
  drag([250, 20], [270, 20]);
  expect([EditCommand.isActive(), stored]).toEqual([true, []]);
  drag([250, 20], [255, 20]);
  expect(stored).toEqual([`${SHAPE} -> 50,50 180,40 150,150 50,50`]);
  // During the edit its own click callback cancels clicks. Only the last release is sent on as a
  // click once the edit is over, hence the single 255.
  expect(clicks.mock.calls).toEqual([[255]]);
  expect([EditCommand.isActive(), openSteps()]).toEqual([false, [undefined, undefined]]);
});

// A touch of a handle may wander 2 pixels each way: 151,51 is 1 off and ends the edit, while 153
// is 3 off and counts as a drag.
test.each([
  ['a short touch of a corner', [151, 51], false],
  ['a drag of three pixels', [153, 50], true],
])('%s: the edit goes on: %s', (_what, to, goesOn) => {
  begin();
  drag([150, 50], to as [number, number]);
  expect(EditCommand.isActive()).toBe(goesOn);
});

test('a finger that trembles while it waits for a menu changes nothing, and a tap beside the menu only closes it', () => {
  const command = new AppCommand('a', 'Delete', '', 'VertexHandle', () => {});
  world.set.commandList = new CommandList('corner', [command]);
  begin();
  world.tell('onmousedown', 150, 50);
  // Four pixels across are beyond the click tolerance of 2, so the release doesn't count as a tap
  // and takeRelease won't put the corner back by itself.
  notify(world.map, 'mousemove', world.event(154, 53));
  const handle = world.set.getSymbolizers('VertexHandle3')![0] as ImageSymbolizer;
  const corner = handle.getElement(world.set.getRecord('VertexHandle3')!) as HTMLElement;
  corner.dispatchEvent(new MouseEvent('contextmenu'));
  world.tell('onmouseup', 154, 53);
  expect(world.pixelsOf(world.set.getEditRecord())).toBe(SHAPE);
  // The tool notes here that a menu is open. It has to come before hideMenus, or the press would
  // count as one beside the shape and its release would end the edit.
  notify(world.map, 'mousedown', world.event(250, 20));
  world.tell('onmousedown', 250, 20);
  hideMenus();
  world.tell('onmouseup', 250, 20);
  expect(EditCommand.isActive()).toBe(true);
  // Notes that no menu is open any more. Otherwise the flag from the last touch would make this
  // tap meaningless as well.
  notify(world.map, 'mousedown', world.event(250, 20));
  drag([250, 20], [250, 20]);
  expect(EditCommand.isActive()).toBe(false);
});

test('a second finger ends the drag and not the edit, and a finger that has rested drags nothing on', async () => {
  begin();
  world.tell('onmousedown', 150, 50);
  notify(world.map, 'mousemove', world.event(160, 60));
  world.tell('onmouseup', 160, 60, { originalEvent: new PointerEvent('pointercancel') });
  world.tell('onmousedown', 250, 20);
  // The place is the same as that of the press, so only the pointercancel keeps this from being a
  // tap that ends the edit.
  world.tell('onmouseup', 250, 20, { originalEvent: new PointerEvent('pointercancel') });
  expect(EditCommand.isActive()).toBe(true);

  world.tell('onmousedown', 150, 150);
  // Outlasts the 500 milliseconds of a click, so that letting go of the corner doesn't end the
  // edit.
  await new Promise((resolve) => setTimeout(resolve, 520));
  notify(world.map, 'mouseup', world.event(150, 150));
  // The tool handles the map's mouseup in a timeout of its own, which was set earlier and so runs
  // before this one.
  await new Promise((resolve) => setTimeout(resolve));
  notify(world.map, 'mousemove', world.event(10, 10));
  expect(world.pixelsOf(world.set.getEditRecord())).toBe('50,50 160,60 150,150 50,50');
  expect(EditCommand.isActive()).toBe(true);
});

test.each([
  ['and is not changed any more', []],
  ['and is dragged on', [[150, 150, 170, 170]]],
])('a shape is stored also when somebody has closed its group meanwhile, %s', (_what, drags) => {
  begin();
  drag([150, 50], [180, 40]);
  OperationManager.endOperationGroup();
  for (const [x, y, toX, toY] of drags) {
    drag([x, y], [toX, toY]);
    // Takes back only the second drag, which went into a new group. The first drag lies in the
    // closed group, so the edit stays beyond undo and 180,40 is stored.
    OperationManager.undo();
  }
  expect(EditCommand.isBeyondUndo).toBe(true);
  EditCommand.cancel();
  expect(stored).toEqual([`${SHAPE} -> 50,50 180,40 150,150 50,50`]);
  expect([EditCommand.isActive(), openSteps()]).toEqual([false, [undefined, undefined]]);
});

test('what is given up is not stored, and its layer shows it again', () => {
  begin();
  drag([150, 50], [180, 40]);
  const discarded = vi.fn();
  EditCommand.editDiscarded.addCallback((former) => discarded(world.pixelsOf(former)));
  EditCommand.discard();
  expect([stored, discarded.mock.calls, world.set.getRecordCount(), openSteps()]).toEqual([
    [],
    [[SHAPE]],
    0,
    [undefined, undefined],
  ]);
});

test.each<[string, [number, number], [number, number]]>([
  ['a look at the handles', [250, 20], [250, 20]],
  ['a touch of a corner by a finger that trembles', [150, 50], [151, 51]],
])('%s stores nothing, leaves nothing to undo, and gives the layer its record back', (_what, from, to) => {
  // Gives changedFields a state to compare with, which the tool needs to find that nothing was
  // changed.
  noteAsRead(record);
  const steps = OperationManager._undoStack.getCount();
  const discarded = vi.fn();
  const listener = EditCommand.editDiscarded.addCallback(discarded);
  const mapLayer = new MapLayer();
  begin(mapLayer);
  drag(from, to);
  // The record is given back at once, before the map layer has drawn. Only the clearing of the
  // selection set waits for that.
  expect([EditCommand.isActive(), stored, discarded.mock.calls.length]).toEqual([false, [], 1]);
  mapLayer.draw();
  expect([world.set.getRecordCount(), OperationManager._undoStack.getCount()]).toEqual([0, steps]);

  begin(mapLayer);
  drag([150, 50], [180, 40]);
  drag([250, 20], [250, 20]);
  expect(stored).toEqual([`${SHAPE} -> 50,50 180,40 150,150 50,50`]);
  EditCommand.editDiscarded.removeCallback(listener);
});

test('the shape stays until its layer has drawn it, and a layer that is gone keeps nobody waiting', () => {
  // Has to come before the edit, so that the wait for the layer runs on the fake clock.
  vi.useFakeTimers();
  const mapLayer = new MapLayer();
  const ended = vi.fn();
  begin(mapLayer);
  EditCommand.cancel(ended);
  expect([ended.mock.calls, world.set.getRecordCount()]).toEqual([[], 1]);
  mapLayer.draw();
  // The argument tells that an edit was active when it was cancelled, not that the layer has shown
  // the shape.
  expect([ended.mock.calls, world.set.getRecordCount()]).toEqual([[[true]], 0]);

  begin(new MapLayer());
  EditCommand.cancel(ended);
  // The next edit is none of the former one's business.
  begin(new MapLayer());
  vi.advanceTimersByTime(10_000);
  // One call for each cancelled edit. The second wait ends without a drawing, and leaves the
  // records of the third edit in the set.
  expect(ended).toHaveBeenCalledTimes(2);
  expect([EditCommand.isActive(), world.set.getRecordCount()]).toEqual([true, 10]);
});

test('who listens decides about the end', () => {
  begin();
  const requests: (() => void)[] = [];
  const listener = EditCommand.deactivating.addCallback(({ callback }) => requests.push(callback));
  EditCommand.cancel(() => {});
  // With a listener, cancel only hands over the callback that ends the edit, and nothing happens
  // until it is called.
  expect([requests.length, EditCommand.isActive()]).toEqual([1, true]);
  requests[0]();
  expect(EditCommand.isActive()).toBe(false);
  // A listener left on the shared tool would keep later edits from ending by themselves.
  EditCommand.deactivating.removeCallback(listener);
});
