/*
 * Drives the overlay tool with taps on a drawing world and checks the picture's box, its opacity,
 * the dialog's text and the undo steps. Each test begins with a loaded picture and a running tool,
 * since the tool becomes active only after the image's load event. Boxes are read in pixels as
 * they are drawn, and looks from the selection set.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DrawingWorld, openSteps } from '../../../testing/drawing-tools.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import type { Record } from '../../records/record.ts';
import { AddImageOverlay } from './add-image-overlay.ts';

let world: DrawingWorld;
let tool: AddImageOverlay;
let finished: Record[];

/** A picture of 200 by 100 pixels, in place of what the data service sends. */
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100"/>')}`;

beforeEach(async () => {
  world = await DrawingWorld.open();
  finished = [];
  // The opacity of 50 has to come back at the end. While the tool runs, the tests see 80 and 20
  // instead.
  tool = new AddImageOverlay(world.set, { IMAGE: 'Plan.png', OPACITY: 50 }, false);
  vi.spyOn(tool as any, 'imageAddress').mockReturnValue(PICTURE);
  tool.drawComplete.addCallback((record: Record) => finished.push(record));
  tool.execute(null);
  await vi.waitFor(() => expect(tool.isActive()).toBe(true));
});

afterEach(() => {
  tool.cancel(() => {});
  vi.restoreAllMocks();
  world.close();
});

/**
 * Corners 0 and 2 lie opposite each other, so these two tell the whole box.
 */
const box = () =>
  world
    .pixelsOf(tool._record)
    .split(' ')
    .filter((_corner, i) => i === 0 || i === 2)
    .join(' ');
const dialog = () => document.querySelector('.dialog.is-beside-work');
/**
 * When the tool holds no record any more, the first finished one is looked at.
 */
const looks = () =>
  world.set.getSymbolizers(tool._record?.getKey() ?? finished[0].getKey())![0].renderingProperty;

test('a wide picture fills the width of the view but for its borders', () => {
  expect(box()).toBe('15,33 285,167');
  expect([looks().OPACITY, dialog()?.textContent]).toEqual([
    80,
    expect.stringContaining('a point on the image'),
  ]);
});

test('two points of the picture and their places move, scale and turn it', () => {
  // The box begins at 15,33, so this tap misses the picture and chooses nothing.
  world.tap(5, 5);
  expect(tool.controlPoints).toEqual([]);
  world.tap(50, 50);
  expect([looks().OPACITY, dialog()?.textContent]).toEqual([20, expect.stringContaining('on the map')]);
  world.tap(60, 70);
  // From 50,50 to 60,70 is 10 to the right and 20 down, which takes the corner from 15,33 to
  // 25,53.
  expect(box()).toBe('25,53 294,187');
  // A second point in the same place tells no scale.
  world.tap(61, 70);
  expect(tool.controlPoints).toHaveLength(1);
  world.tap(160, 70);
  // A hundred pixels to the right in the picture, two hundred below on the ground.
  world.tap(60, 270);
  const [record] = finished;
  const { ANGLE, OPACITY, ORIGIN } = world.set.getSymbolizers(record.getKey())![0].renderingProperty;
  expect([ANGLE, OPACITY, record.val('DRAW_TYPE'), dialog()]).toEqual([90, 50, 6, null]);
  // The fixed point at 60 lies 35 pixels from the left edge at 25, in a box 269 wide. The picture
  // turns about this point.
  expect(ORIGIN.x).toBeCloseTo(35 / 269, 1);
  const [northwest, , southeast] = world.pixelsOf(record).split(' ');
  const [[left], [right]] = [northwest, southeast].map((corner) => corner.split(',').map(Number));
  // A distance of 100 pixels became 200, so the width doubles.
  expect(right - left).toBeCloseTo(2 * 270, -1);
});

test('each point is one step back, skipping keeps the picture, and cancelling leaves nothing', () => {
  world.tap(50, 50);
  world.tap(60, 70);
  OperationManager.undo();
  // Only the move is taken back. The point on the picture stays chosen, so the picture is still
  // faded and the dialog still asks for the place on the map.
  expect([box(), looks().OPACITY, dialog()?.textContent]).toEqual([
    '15,33 285,167',
    20,
    expect.stringContaining('on the map'),
  ]);
  tool.skip();
  expect([finished.length, looks().OPACITY]).toEqual([1, 50]);
  tool.settle();
  OperationManager.endOperationGroup();
  world.set.clear();
});

test('a cancelled picture leaves no steps behind', () => {
  world.tap(50, 50);
  tool.giveUp();
  expect([finished, world.set.getRecordCount(), openSteps(), dialog()]).toEqual([
    [],
    0,
    [undefined, undefined],
    null,
  ]);
});
