/*
 * Runs the started app against a data service and draws, changes, measures and undoes shapes as a
 * user would, by simulated taps on the map and the buttons of the drawing bar. A shape goes from
 * the drawing session through the store of the device to the service, and the tests look at each
 * end: the bar, what a tap finds, and what the service holds. The service can be told to refuse or
 * to go offline, and is mended again within the same test. One app, one map and one set of
 * drawings serve all tests in turn, so later ones build on the drawing of the first.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { tablesAreWhole } from '../../testing/whole-tables.ts';
import { drawingSessionOf } from '../commands/drawing/drawing-session.ts';
import { withDrawingsLayer } from '../commands/drawing/drawings-layer.ts';
import { EditShapeCommand } from '../commands/drawing/edit-shape.ts';
import { resumeShape } from '../commands/drawing/resume-shape.ts';
import { DefaultCommands } from '../commands/toolbar/default-commands.ts';
import { listUnacceptedEdits, retryUnacceptedEdit, sendEdits } from '../edits/queue/waiting-edits.ts';
import { resolveName } from '../foundation/names/names.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { Point } from '../geometry/point.ts';
import type { Polygon } from '../geometry/polygon.ts';
import { notify } from '../map/facade/callbacks.ts';
import { autoPanning } from '../map/facade/device-position.ts';
import { setView } from '../map/facade/view.ts';
import type { QelMap } from '../map/object/types.ts';
import { simulatePosition } from '../platform/shell/position.ts';
import { GeoLocationManager } from '../position/location-manager.ts';
import { JSON2RecordSet } from '../records/answers/answer-reader.ts';
import type { RecordSet } from '../records/record-set.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../resources/pixels.ts';
import { Draft } from '../state/drafts/drafts.ts';
import { startApp } from './entry.ts';
import './rooms.ts';
import { settings } from './settings.ts';

const DRAWINGS = 'Wrenford.ida.Drawings/Drawings';

let world: TestWorld;
let map: QelMap;

beforeAll(async () => {
  world = await openWorld();
  const [address] = world.address('').split('?');
  Object.assign(settings, { serviceAddress: address, dataCentreAddress: address });
  document.body.innerHTML = '<div id="root"></div>';
  await startApp();
  await tablesAreWhole();
  map = resolveName('map')!;
});

/** Called for the draft of each shape that is stored. */
const draftIsOver = vi.spyOn(Draft.prototype, 'stored');

/** What the data service has of the user's drawings. */
async function drawings(): Promise<RecordSet> {
  // Asks the service itself and not the store of the device, so a drawing appears here once it has
  // arrived. The first test also allows for there being no set at all.
  const answer = await world.ask('GetQuery.aspx', { datasource: DRAWINGS, fields: '*' });
  return JSON2RecordSet(answer, ['_QEL_ID'], DRAWINGS)[0];
}

function tell(eventType: 'onmouseclick' | 'onmousedown' | 'onmouseup', x: number, y: number): void {
  // The map event counts from the middle of the map, while xy counts from its corner: on a map 800
  // wide, x = 100 gives getX() = -300.
  const mapEvent = { getX: () => x - map.getWidth() / 2, getY: () => y - map.getHeight() / 2 };
  map.EM!.notify({ eventType, xy: { x, y }, absXY: { x, y }, mapEvent });
}

const bar = () => document.querySelector('.drawing-bar');

function press(label: string): void {
  const buttons = [...(bar()?.querySelectorAll('button') ?? [])];
  // The label has to match the whole text of the button. If there is none, the test fails here, so
  // wait for the right state of the bar before pressing.
  buttons.find(({ textContent }) => textContent === label)!.click();
}

/**
 * Resolves once the session has started. A measurement gets null in place of a layer, because it
 * is not stored anywhere.
 */
const begin = (drawing: 'area' | 'measureLine') =>
  new Promise<void>((resolve) =>
    withDrawingsLayer(map, (target) => {
      drawingSessionOf(map).start(drawing, drawing === 'area' ? target : null);
      resolve();
    }),
  );

/** The keys of the drawings that a tap would find there, also without the data service. */
function found(x: number, y: number): string[] {
  const keys: string[] = [];
  const { resourceReference } = map.getByKey('resourceName', DRAWINGS)!;
  const location = map.tryPixelToLocation({ x, y }, PixelReference.Control);
  const question = { map, e: { xy: { x, y }, mapEvent: { location } } };
  // The keys are returned without waiting, so they hold what the search reports at once. Callers
  // poll where a drawing may still be on its way.
  (resourceReference as any).search(question, (_question: unknown, hits: any[]) => {
    // A hit may carry its key as a plain property or as a field of a record.
    keys.push(...hits.map(({ record }) => record._QEL_ID ?? record.val('_QEL_ID')));
  });
  return keys;
}

test('an area that is drawn reaches the data service, is found by a tap, and one undo takes it back', async () => {
  await begin('area');
  await expect.poll(() => bar()?.textContent).toContain('Tap the first corner');
  for (const [x, y] of [
    [100, 200],
    [200, 200],
    [200, 300],
    [100, 300],
  ])
    tell('onmouseclick', x, y);
  await expect.poll(() => bar()?.textContent).toMatch(/Tap the next corner[\d.]+ ac/);
  press('Finish');
  await expect.poll(async () => (await drawings())?.getCount()).toBe(1);
  expect(draftIsOver).toHaveBeenCalledOnce();
  const record = (await drawings()).getByIndex(0)!;
  expect(record.val('_SYMBOLOGY')).toBe('BasicSymbolizer=FILL_COLOR:#47FFB000;STROKE_COLOR:#FF12211D;SIZE:4');
  expect(bar()).toBeNull();
  // The corners make a square from (100, 200) to (200, 300), and the tap goes to its middle.
  await expect.poll(() => found(150, 250)).toEqual([record.getKey()]);

  OperationManager.undo();
  await expect.poll(async () => (await drawings())?.getCount() ?? 0).toBe(0);
  await expect.poll(() => found(150, 250)).toEqual([]);
  // Also leaves the drawing in place for the tests that follow, which change it.
  OperationManager.redo();
  await expect.poll(async () => (await drawings())?.getCount()).toBe(1);
});

const beginEdit = async () => {
  const change = new EditShapeCommand({}, resolveName('Qel.CommandContext'));
  const drawn = await drawings();
  // A double tap.
  for (const _tap of [1, 2]) change.exec(drawn);
  await expect.poll(() => bar()?.textContent).toContain('Drag a point');
};

/** Where a corner lies by now: a shape comes into sight before it is changed. */
function cornerAt(index: number): [number, number] {
  // The corner is read from the selected record, so this works while a shape is being changed.
  const set = resolveName('applicationObjects')!.getObjectByName('selectionSet')!;
  const { x, y } = latLngToPixel(
    map,
    set.getRecord(0)!.val('GEOMETRY').points[index],
    PixelReference.Control,
  );
  return [Math.round(x), Math.round(y)];
}

/** Moves a corner to the side. */
function dragCorner(pixels: number, index = 0): void {
  // The position is taken once, before the finger goes down, and the three events have to come in
  // this order. The move goes through the published Map.notify, whose event counts from the middle
  // of the map as in tell.
  const [x, y] = cornerAt(index);
  tell('onmousedown', x, y);
  (window as any).Qel.Map.notify(map, 'mousemove', {
    getX: () => x + pixels - map.getWidth() / 2,
    getY: () => y - map.getHeight() / 2,
  });
  tell('onmouseup', x + pixels, y);
}

/** The device has what was stored, and sends it again twice within seconds before it takes a refusal for the last word. */
const expectRefusal = () =>
  expect.poll(() => bar()?.textContent).toContain('The shape is not saved. It is still here.');

test('a changed shape that is given up is found as before; one that the service refuses stays in sight', async () => {
  const zoom = map.getZoom();
  // The new middle lies 200 pixels to the right of the old one, so the corner drawn at x = 100 is
  // now at -100, out of sight. Beginning the change has to bring it back to 64 without touching
  // the zoom.
  setView(map, {
    center: pixelToLatLng(map, { x: map.getWidth() / 2 + 200, y: 300 }, PixelReference.Control),
  });
  await beginEdit();
  const [x, y] = cornerAt(0);
  // The map has come as far as it had to.
  expect([x, map.getZoom()]).toEqual([64, zoom]);
  // While a shape is being changed, a tap inside it no longer finds it in the layer. Cancel has to
  // bring it back there.
  expect(found(x + 50, y + 50)).toEqual([]);
  press('Cancel');
  await expect.poll(() => found(x + 50, y + 50)).toHaveLength(1);
  expect([bar(), OperationManager.isGroupOpen()]).toEqual([null, false]);

  // Nine refusals outlast the first sending and the two repeats, so the refusal does become final.
  await world.control({
    refuse: { resource: DRAWINGS, action: 'Replicate', message: 'No such parcel', times: 9 },
  });
  await beginEdit();
  // As it was: there is nothing that could be refused.
  press('Finish');
  // No waiting here: an unchanged shape ends the session at once and leaves no undo group open.
  expect([bar(), OperationManager.isGroupOpen()]).toEqual([null, false]);
  await beginEdit();
  dragCorner(-30);
  press('Finish');
  await expectRefusal();
  expect(draftIsOver).toHaveBeenCalledTimes(2);
  await world.control({ mend: true });
  press('Save again');
  await expect.poll(() => bar()).toBeNull();
  // The corner was dragged 30 pixels to the left and has to lie beyond the mark at 20, which
  // leaves 10 pixels for rounding. From x = 64 it goes to 34, and the mark is at 44.
  await expect
    .poll(async () => (await drawings()).getByIndex(0)!.val('GEOMETRY').getBounds().xMin)
    .toBeLessThan(map.tryPixelToLocation({ x: x - 20, y }, PixelReference.Control)!.longitude);
});

test('a new shape that is refused before its layer has drawn stays in sight', async () => {
  await world.control({
    refuse: { resource: DRAWINGS, action: 'Replicate', message: 'No such parcel', times: 9 },
  });
  let tellDrawn = (_event: object) => {};
  // Stands in for the layer on the map and keeps the callback, so that the test decides when the
  // layer has drawn.
  const mapLayer: any = {
    addCallback: (_name: string, callback: typeof tellDrawn) => {
      tellDrawn = callback;
    },
    removeCallback: () => {},
  };
  withDrawingsLayer(map, (target) => drawingSessionOf(map).start('area', { ...target, mapLayer }));
  await expect.poll(() => bar()?.textContent).toContain('Tap the first corner');
  for (const [x, y] of [
    [100, 400],
    [200, 400],
    [200, 480],
  ])
    tell('onmouseclick', x, y);
  await expect.poll(() => bar()?.textContent).toContain('Tap the next corner');
  press('Finish');
  await expectRefusal();
  // The layer reports success after the refusal. That would normally be the moment to let go of
  // the shape, but the selection has to keep it.
  tellDrawn({ success: true });
  expect(resolveName('applicationObjects')!.getObjectByName('selectionSet')!.getRecordCount()).toBe(1);
  await world.control({ mend: true });
  // Whatever else is drawn or read meanwhile, the map keeps it.
  const isMarked = () => map.qelShapes.some(({ id }) => id?.includes('Refused'));
  expect(isMarked()).toBe(true);
  // The mark of the refused shape leaves the map with the shape itself.
  press('Discard');
  await expect.poll(isMarked).toBe(false);
});

test('a shape that no store has taken is stored when it is saved again, and what was sent from the list needs no bar', async () => {
  const known = (await drawings()).getCount();
  const client = Connections.LOCAL.getTransactionClient!()!;
  // Fails one commit in the store of the device: the transaction is emptied and "No room" is
  // reported. The next commit is the real one again.
  vi.spyOn(client, 'commit').mockImplementationOnce((done) => {
    client.clearTransaction();
    done({ answer: '', outcomes: ['No room'] });
  });
  await begin('area');
  await expect.poll(() => bar()?.textContent).toContain('Tap the first corner');
  for (const [x, y] of [
    [250, 400],
    [320, 400],
    [320, 480],
  ])
    tell('onmouseclick', x, y);
  await expect.poll(() => bar()?.textContent).toContain('Tap the next corner');
  press('Finish');
  await expect.poll(() => bar()?.textContent).toContain('still here');
  // Nothing holds the shape except the bar, so putting it off is not offered.
  expect(bar()!.textContent).not.toContain('Later');
  await world.control({
    refuse: { resource: DRAWINGS, action: 'Replicate', message: 'No such parcel', times: 9 },
  });
  press('Save again');
  // Once the device has stored the shape, the bar closes without waiting for the service. It comes
  // back when the service has refused.
  expect(bar()).toBeNull();
  await expectRefusal();
  await world.control({ mend: true });
  const [{ id }] = listUnacceptedEdits();
  // Sent from the list and not by the bar, which has to notice the success and close by itself.
  await retryUnacceptedEdit(id);
  await expect.poll(bar).toBeNull();
  await expect.poll(async () => (await drawings()).getCount()).toBe(known + 1);
  OperationManager.undo();
  await expect.poll(async () => (await drawings()).getCount()).toBe(known);
});

test.each([
  ['without a network', { offline: true }],
  ['before the first change has been sent', {}],
])(
  'a shape that is changed twice %s keeps both changes, nobody is alarmed, and they arrive',
  async (_when, line) => {
    // Read once and handed to both changes below. The second change therefore gets the shape as it
    // was before the first, and must not undo it.
    const known = await drawings();
    const corners = () =>
      drawings().then((all) => (all.getByIndex(0)!.val('GEOMETRY') as Polygon).points.map(({ x }) => x));
    const before = await corners();
    // An empty object asks nothing of the service, so in that case only the short time between the
    // two changes matters.
    await world.control(line);
    const set = resolveName('applicationObjects')!.getObjectByName('selectionSet')!;
    for (const index of [0, 2]) {
      new EditShapeCommand({}, resolveName('Qel.CommandContext')).exec(known);
      await expect.poll(() => bar()?.textContent).toContain('Drag a point');
      dragCorner(-20, index);
      press('Finish');
      // An empty selection tells that the first change is over; the second must not begin earlier.
      await expect.poll(() => set.getRecordCount()).toBe(0);
    }
    expect(document.querySelector('[role="alertdialog"]')).toBeNull();
    await world.control({ mend: true });
    await expect
      .poll(async () => {
        // Pushes the waiting edits in each round of the poll, so that the test does not depend on
        // when the app would send them itself.
        await sendEdits();
        const after = await corners();
        // Corners 0 and 2 were dragged to the left and have a smaller x than before. Corner 1 was
        // left alone and guards against the whole shape having moved.
        return [0, 1, 2].map((index) => after[index] < before[index]);
      })
      .toEqual([true, false, true]);
  },
);

test('a drawing of some corners is given up only after a question', async () => {
  await begin('area');
  await expect.poll(() => bar()?.textContent).toContain('Tap the first corner');
  for (const x of [100, 200, 300]) tell('onmouseclick', x, x);
  await expect.poll(() => bar()?.textContent).toMatch(/Tap the next corner[\d.]+/);
  const answer = (label: string) =>
    [...document.querySelectorAll<HTMLElement>('dialog button')]
      .find((button) => button.textContent === label)!
      .click();
  press('Cancel');
  // Keep returns to the drawing with its corners, so the second Cancel has to ask again.
  answer('Keep');
  expect(bar()?.textContent).toContain('Tap the next corner');
  press('Cancel');
  answer('Discard');
  await expect.poll(bar).toBeNull();
});

test('who draws on a layer that is switched off sees it again', async () => {
  const { layer, resourceReference } = map.getByKey('resourceName', DRAWINGS)!;
  resourceReference.attr('visibilityPreference', false);
  layer.refresh();
  // The callback comes when the layer is ready to be drawn on, and the preference has to be back
  // by then.
  await new Promise<void>((resolve) => withDrawingsLayer(map, () => resolve()));
  expect(resourceReference.visibilityPreference).toBe(true);
});

test('the first drawing on a map without a layer for it stays there, also without the data service', async () => {
  const isOfDrawings = ({ resourceName }: { resourceName: string }) => resourceName === DRAWINGS;
  // Takes away the layers that show drawings, so that the session has to begin on a layer made for
  // it.
  const layers = map.qelLayers.filter((layer) => layer.getResourceReferences().some(isOfDrawings));
  for (const layer of layers) map.removeEntity(layer);
  await begin('area');
  await expect.poll(() => bar()?.textContent).toContain('Tap the first corner');
  await world.control({ offline: true });
  for (const [x, y] of [
    [220, 400],
    [300, 400],
    [300, 480],
  ])
    tell('onmouseclick', x, y);
  await expect.poll(() => bar()?.textContent).toContain('Tap the next corner');
  press('Finish');
  // Still offline, so the new layer has to show what the device itself holds. The point lies
  // inside the triangle: at x = 290 it reaches from y = 400 down to 470.
  await expect.poll(() => found(290, 420)).toHaveLength(1);
  await world.control({ mend: true });
  await expect.poll(async () => (await drawings()).getCount()).toBe(2);
  OperationManager.undo();
  await expect.poll(async () => (await drawings()).getCount()).toBe(1);
});

test('who goes on with a drawing that the app has ended in has it in sight', async () => {
  const corners = [[-98.2, 38.5]];
  const content = { drawing: 'area', corners };
  // Stands in for a kept draft: open gives the content, with a single corner and no texts.
  await resumeShape({ open: async () => ({ content, textOf: () => '' }) } as any);
  const { x, y } = latLngToPixel(map, new Point(corners[0][0], corners[0][1]), PixelReference.Control);
  // The corner has to be in the middle from left to right. For its height it is enough to keep 64
  // pixels from either edge, which the next lines check.
  expect([x, y].map(Math.round)).toEqual([map.getWidth() / 2, expect.any(Number)]);
  expect(y).toBeGreaterThan(64);
  expect(y).toBeLessThan(map.getHeight() - 64);
  press('Cancel');
});

test('a change that the app has ended in goes on with the looks of the shape, by which texts are turned', async () => {
  const set = resolveName('applicationObjects')!.getObjectByName('selectionSet')!;
  const looks = () => set.getEditSymbolizers()![0].renderingProperty;
  await beginEdit();
  dragCorner(-20);
  looks().ANGLE = 30;
  const { content } = (drawingSessionOf(map) as any).readShape({ idOf: () => undefined });
  press('Cancel');
  await expect.poll(bar).toBeNull();
  // Through JSON and back, so that what could not be stored as text is lost here too.
  const kept = { content: JSON.parse(JSON.stringify(content)), textOf: () => undefined };
  expect(await resumeShape({ title: '', open: async () => kept } as any)).toBe(true);
  // The angle may come back as text, so it is compared as a number.
  expect(Number(looks().ANGLE)).toBe(30);
  press('Cancel');
  await expect.poll(bar).toBeNull();
});

test('a shape or a position that comes late neither ends nor moves away what was begun since', async () => {
  const change = new EditShapeCommand({}, resolveName('Qel.CommandContext'));
  // Listens before the change is started, or its end could be missed.
  const isOver = new Promise((resolve) => change.commandExecuted.addCallback(resolve));
  const { longitude } = map.getCenter();
  // Not waited for: the change and the position are both still on their way when the measurement
  // begins below. The position lies one degree to the east, so a map that followed it would show.
  change.exec(await drawings());
  simulatePosition({ coords: { latitude: 38.5, longitude: longitude + 1, accuracy: 5 }, timestamp: 1 });
  new (DefaultCommands as any).GeoLocate().exec();
  drawingSessionOf(map).start('measureLine', null);
  tell('onmouseclick', 100, 400);
  await isOver;
  simulatePosition(null);
  expect(map.getCenter().longitude).toBe(longitude);
  await expect.poll(() => bar()?.textContent).toContain('Tap the next point');
  press('Cancel');
});

test('the map stays where it is while somebody draws, wherever the device goes', async () => {
  const fix = { coords: { latitude: 38.5, longitude: -97, accuracy: 5 }, timestamp: 2 };
  const followAgain = vi.spyOn(GeoLocationManager, 'followAgain');
  autoPanning.activate();
  const { longitude } = map.getCenter();
  await begin('measureLine');
  await expect.poll(() => bar()?.textContent).toContain('Tap where it starts');
  // A position that arrives while drawing, with automatic panning on: the map must not follow it.
  GeoLocationManager.runSimulation(fix as any);
  expect(map.getCenter().longitude).toBe(longitude);
  // Asked for in the middle of it, and found when the finger is down again.
  simulatePosition(fix);
  new (DefaultCommands as any).GeoLocate().exec();
  notify(map, 'mousedown', {} as any);
  // The call shows that the position asked for has been dealt with. Comparing the longitude
  // earlier would prove nothing.
  await expect.poll(() => followAgain.mock.calls.length).toBe(1);
  simulatePosition(null);
  expect(map.getCenter().longitude).toBe(longitude);
  press('Cancel');
});

test('a measurement is told until it has been read, and never kept', async () => {
  // Makes the browser pass for a device with a touch screen.
  vi.spyOn(navigator, 'maxTouchPoints', 'get').mockReturnValue(5);
  await begin('measureLine');
  tell('onmouseclick', 100, 400);
  tell('onmouseclick', 200, 400);
  await expect.poll(() => bar()?.textContent).toMatch(/Tap the next point[\d,]+ ft/);
  press('Finish');
  await expect.poll(() => bar()?.textContent).toMatch(/^Measured[\d,]+ ftDone$/);
  const set = resolveName('applicationObjects')!.getObjectByName('selectionSet')!;
  // The measured line stays selected, and so in sight, until Done is pressed.
  expect(set.getRecord(0)).toBeTruthy();
  press('Done');
  expect([bar(), set.getRecord(0) ?? null]).toEqual([null, null]);
  // The one drawing on the service is that of the earlier tests: the measurement has added none,
  // and has left no undo group open.
  expect([OperationManager.isGroupOpen(), (await drawings()).getCount()]).toEqual([false, 1]);
});
