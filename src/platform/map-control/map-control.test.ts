/*
 * Drives a real map in a browser page, through synthetic pointer and wheel events and through its
 * programming interface, and checks views, events, tiles, overlays and shapes. The control is
 * loaded once for all tests. Each test puts a fresh map into the shared `map` through `makeMap`,
 * and the clean-up after it takes that map down again. Dispatched events run their handlers before
 * the next line, so much can be checked at once; what the map does in timers, animations or image
 * downloads is waited for.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { beginDrawing } from '../line/line.ts';
import { loadMapControl, loadSpatialMath } from './map-control.ts';
import { withLabelOverlay } from './provider.ts';
import { tapMiddle } from './taps.ts';
import type { ControlMap, MapControl, MapCreationOptions, TileId } from './types.ts';

/**
 * The middle of the map is at 200, 150 from its corner. Many pointer positions and expected
 * coordinates below rest on that.
 */
const SIZE = { width: 400, height: 300 };
/**
 * Filled by the layers of `tileLayer` and shared by all tests, so a test empties it just before
 * the step that it measures.
 */
const tilesAskedFor: string[] = [];
let control: MapControl;
let map: ControlMap;

beforeAll(async () => {
  // The placeholders stand behind the `#`: every tile has an address of its own, but all show the
  // same inline picture and need no network.
  control = await loadMapControl({
    baseMap: {
      tileAddress: 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>#{type}/{z}/{x}/{y}',
    },
  });
});

// Works on whatever `map` holds, so a test that needs no map still has to make one. Otherwise the
// map of the test before would be disposed of twice.
afterEach(() => {
  map.getRootElement().remove();
  map.dispose();
});

/**
 * The options come last and win over the defaults: `makeMap({ zoom: 3 })` keeps the center at 34,
 * -118 but not level 12.
 */
function makeMap(options: MapCreationOptions = {}): ControlMap {
  const element = document.createElement('div');
  // The offsets 20 and 40 come back in `pointer`, in the page coordinates and in the expected
  // edges. Change them only together.
  element.style.cssText = `position: absolute; left: 20px; top: 40px; width: ${SIZE.width}px; height: ${SIZE.height}px`;
  document.body.append(element);
  const view = { center: new control.Location(34, -118), zoom: 12 };
  map = new control.Map(element, { ...view, showZoomButtons: false, showScalebar: false, ...options });
  return map;
}

/**
 * Takes pixels from the corner of the map and adds its offset in the page. A button counts as held
 * in all but `pointerup`, unless `more` says otherwise.
 */
function pointer(type: string, x: number, y: number, more: PointerEventInit = {}): void {
  const target = map.getRootElement().querySelector('.map-control')!;
  const init: PointerEventInit = {
    bubbles: true,
    cancelable: true,
    pointerId: 1,
    pointerType: 'mouse',
    button: 0,
    buttons: type === 'pointerup' ? 0 : 1,
    clientX: 20 + x,
    clientY: 40 + y,
    ...more,
  };
  target.dispatchEvent(new PointerEvent(type, init));
}

/**
 * All names share one list, so that the order between different events can be checked. Each entry
 * is a shallow copy made when the event came; what a handler sets on the event later doesn't show
 * in it.
 */
function listen(...names: string[]): any[] {
  const heard: any[] = [];
  for (const name of names) control.Events.addHandler(map, name, (event) => heard.push({ name, ...event }));
  return heard;
}

/**
 * The time is in milliseconds, not a number of frames. With 0, timers that are already due get
 * their turn.
 */
const frames = (time: number) => new Promise((resolve) => setTimeout(resolve, time));

test('a place and its pixel agree under the three references', () => {
  makeMap();
  const { control: corner, page, viewport } = control.PixelReference;
  const center = map.tryLocationToPixel(map.getCenter(), viewport)!;
  expect(Math.hypot(center.x, center.y)).toBeLessThan(1);
  // All three name the same point: 100, 50 from the corner is 120, 90 in the page (20 and 40 more)
  // and -100, -100 from the middle (200 and 150 less).
  for (const [reference, x, y] of [
    [corner, 100, 50],
    [page, 120, 90],
    [viewport, -100, -100],
  ]) {
    const place = map.tryPixelToLocation({ x, y }, reference)!;
    const back = map.tryLocationToPixel(place, corner)!;
    expect(back.x).toBeCloseTo(100, 6);
    expect(back.y).toBeCloseTo(50, 6);
  }
});

test('a map without a size answers nothing, and shows its bounds once it has one', async () => {
  const bounds = control.LocationRect.fromEdges(34.1, -118.2, 34, -118);
  makeMap({ bounds });
  // `makeMap` gives its element a size, which this test can't use. The map made below takes its
  // place in `map`, so that the clean-up finds it.
  map.getRootElement().remove();
  map.dispose();

  const element = document.createElement('div');
  document.body.append(element);
  map = new control.Map(element, { bounds });
  // An empty div without styles has no height, so there is no pixel to tell yet.
  expect(map.tryLocationToPixel(map.getCenter())).toBeNull();
  element.style.cssText = 'width: 400px; height: 300px';
  await vi.waitFor(() => expect(map.getWidth()).toBe(400));
  const shown = map.getBounds();
  expect(shown.getNorth()).toBeGreaterThanOrEqual(34.1);
  expect(shown.getWest()).toBeLessThanOrEqual(-118.2);
  // The bounds are 0.2 degrees wide. With tiles of 256 pixels, 400 pixels span about 0.27 degrees
  // at level 11 and 0.55 at level 10, so the limit of 0.4 fails a view that is one level too far
  // out.
  expect(shown.getEast() - shown.getWest()).toBeLessThan(0.4);
});

test('a view set by program can be read at once and is announced once, without a cause', async () => {
  makeMap();
  const heard = listen('viewchangestart', 'viewchange', 'viewchangeend');
  // Each of the two calls names only a part of the view and must keep the other part. Both come in
  // the same turn, so they make one set of events, not two.
  map.setView({ center: new control.Location(35, -117) });
  map.setView({ zoom: 15 });
  expect([map.getCenter().latitude, map.getCenter().longitude, map.getZoom()]).toEqual([35, -117, 15]);
  await frames(0);
  expect(heard.map(({ name }) => name)).toEqual(['viewchangestart', 'viewchange', 'viewchangeend']);
  expect(heard.every(({ cause, point }) => cause === undefined && point === undefined)).toBe(true);
  // The map is already at level 15. A view that changes nothing must stay silent, so the list
  // still has three entries.
  map.setView({ zoom: 15 });
  await frames(0);
  expect(heard).toHaveLength(3);
});

test('a view that names no place leaves the map where it is, and movable', () => {
  makeMap();
  const center = map.getCenter();
  vi.spyOn(console, 'warn').mockReturnValue(undefined);
  // A single NaN that got into the view would spread to all that is computed from it. Hence the
  // valid call at the end, which must still work from the old center.
  map.setView({ center: { latitude: Number.NaN, longitude: 5 } });
  map.setView({ center: {} as any, zoom: Number.NaN });
  map.setView({ bounds: control.LocationRect.fromEdges(Number.NaN, 0, 1, 1) });
  map.setView({ zoom: 13 });
  expect([map.getCenter(), map.getZoom()]).toEqual([center, 13]);
  vi.restoreAllMocks();
});

test('only another map type is announced, not other labels', async () => {
  makeMap({ mapTypeId: control.MapTypeId.road });
  const heard = listen('maptypechanged');
  // Comes first, so that an event for the labels alone would make the list one too long. The
  // overlay must also survive the next call, which doesn't name it.
  map.setView({ labelOverlay: control.LabelOverlay.hidden });
  map.setView({ mapTypeId: control.MapTypeId.aerial });
  await frames(0);
  expect(heard).toHaveLength(1);
  expect(heard[0]).toMatchObject({
    oldMapTypeId: 'road',
    newMapTypeId: 'aerial',
    labelOverlay: 0,
    target: map,
  });
  expect(map.getLabelOverlay()).toBe(control.LabelOverlay.hidden);
});

test('the user pans: the place stays under the pointer, and the end tells a pixel point but no cause', async () => {
  makeMap();
  const heard = listen('viewchangestart', 'viewchangeend', 'mousedown', 'mouseup', 'click');
  const grabbed = map.tryPixelToLocation({ x: 200, y: 100 }, 0)!;
  const picture = map.getRootElement().querySelector('.leaflet-map-pane')!;
  pointer('pointerdown', 200, 100);
  pointer('pointermove', 203, 100);
  // After 3 pixels the picture already follows, from 20 to 23, but only `mousedown` has been
  // heard: this is not a pan yet.
  expect([picture.getBoundingClientRect().left, heard.length]).toEqual([23, 1]);
  pointer('pointermove', 210, 100);
  // After 10 pixels it is a pan. The pane is back at the left edge of the map, and from here on it
  // is the view that moves, as the place under the pointer shows.
  expect(picture.getBoundingClientRect().left).toBe(20);
  pointer('pointermove', 260, 140);
  const pixel = map.tryLocationToPixel(grabbed, 0)!;
  expect(Math.hypot(pixel.x - 260, pixel.y - 140)).toBeLessThan(1);
  pointer('pointerup', 260, 140);
  // The view ends before the button is reported up, and a press that became a pan makes no
  // `click`.
  expect(heard.map(({ name }) => name)).toEqual(['mousedown', 'viewchangestart', 'viewchangeend', 'mouseup']);
  expect(heard[2].cause).toBeUndefined();
  expect(heard[2].point).toMatchObject({ x: 260, y: 140 });
});

// The handler may mark the event while it runs or only in a timer that it starts, so the map has
// to look at the mark again when the pointer moves.
test.each([
  ['at once', (take: () => void) => take()],
  ['in a timer of its own', (take: () => void) => setTimeout(take)],
])('a press that a handler takes %s does not pan the map', async (_when, run) => {
  makeMap();
  control.Events.addHandler(map, 'mousedown', (event) =>
    run(() => {
      event.handled = true;
    }),
  );
  const center = map.getCenter();
  pointer('pointerdown', 200, 100);
  // Lets the handler's own timer run before the first move. Without this wait the second case
  // would test a mark that comes too late.
  await frames(5);
  pointer('pointermove', 260, 140);
  pointer('pointermove', 280, 140);
  pointer('pointerup', 280, 140);
  expect(map.getCenter()).toEqual(center);
});

test('a finger lifted above an element that keeps the event for itself is not taken for one more', () => {
  makeMap();
  const panel = document.body.appendChild(document.createElement('div'));
  panel.addEventListener('pointerup', (event) => event.stopPropagation());
  pointer('pointerdown', 100, 100, { pointerId: 1, pointerType: 'touch' });
  // The finger is lifted outside the map, and the panel stops the event there, so a listener that
  // waits for it to bubble up to the document hears nothing.
  panel.dispatchEvent(new PointerEvent('pointerup', { bubbles: true, pointerId: 1, pointerType: 'touch' }));
  panel.remove();
  pointer('pointerdown', 200, 100, { pointerId: 2, pointerType: 'touch' });
  for (const x of [220, 260]) pointer('pointermove', x, 100, { pointerId: 2, pointerType: 'touch' });
  pointer('pointerup', 260, 100, { pointerId: 2, pointerType: 'touch' });
  // If the first finger still counted, the second would make a pinch with it: from 100 to 160
  // pixels apart, which is log2(1.6) or about 0.68 levels deeper.
  expect(map.getZoom()).toBe(12);
});

test('a mouse that comes back without its button no longer moves the map', () => {
  makeMap();
  const heard = listen('viewchangeend', 'mouseup', 'click');
  pointer('pointerdown', 200, 100);
  for (const x of [210, 260]) pointer('pointermove', x, 100);
  const center = map.getCenter();
  // Moves without a button mean that the release was missed. The first of them has to end the pan
  // where it was, at 260, and not carry the map on to 300.
  for (const x of [300, 350]) pointer('pointermove', x, 100, { buttons: 0 });
  expect(map.getCenter()).toEqual(center);
  // Here `mouseup` comes before `viewchangeend`, the other way round than after a release on the
  // map.
  expect(heard.map(({ name }) => name)).toEqual(['mouseup', 'viewchangeend']);
});

test('panning and zooming can be switched off', async () => {
  makeMap();
  map.setOptions({ disablePanning: true, disableZooming: true });
  const center = map.getCenter();
  pointer('pointerdown', 200, 100);
  pointer('pointermove', 210, 100);
  pointer('pointermove', 280, 140);
  pointer('pointerup', 280, 140);
  map
    .getRootElement()
    .querySelector('.map-control')!
    .dispatchEvent(new WheelEvent('wheel', { deltaY: -100 }));
  // A zoom by the wheel may start later than its event. Checked at once, the level could still be
  // 12 even if the wheel worked.
  await frames(50);
  expect([map.getCenter(), map.getZoom()]).toEqual([center, 12]);
});

test('two fingers zoom through fractions and come to rest at a whole level, and make no tap', async () => {
  makeMap();
  const heard = listen('viewchangestart', 'viewchangeend', 'click', 'mouseup');
  const finger = (id: number) => ({ pointerId: id, pointerType: 'touch' });
  const held = map.tryPixelToLocation({ x: 200, y: 150 }, 0)!;
  pointer('pointerdown', 150, 150, finger(1));
  pointer('pointerdown', 250, 150, finger(2));
  pointer('pointermove', 120, 150, finger(1));
  pointer('pointermove', 280, 150, finger(2));
  // The fingers go from 100 to 160 pixels apart. The scale grows by 1.6, which is log2(1.6) or
  // about 0.678 levels, so the zoom is 12.678 and later settles at 13.
  expect(map.getZoom()).toBeCloseTo(12 + Math.log2(1.6), 3);
  const pixel = map.tryLocationToPixel(held, 0)!;
  expect(Math.hypot(pixel.x - 200, pixel.y - 150)).toBeLessThan(1.5);
  pointer('pointerup', 120, 150, finger(1));
  pointer('pointerup', 280, 150, finger(2));
  await vi.waitFor(() => expect(heard.at(-1).name).toBe('viewchangeend'));
  expect(map.getZoom()).toBe(13);
  // The second finger ends the press of the first, so `mouseup` comes before the view changes and
  // no `click` follows when the fingers are lifted.
  expect(heard.map(({ name }) => name)).toEqual(['mouseup', 'viewchangestart', 'viewchangeend']);
  // The press ends where the first finger stood when the second came down, at 150 and not at 120,
  // to which it moved later.
  expect(heard[0].originalEvent).toMatchObject({ type: 'pointercancel', clientX: 20 + 150, pointerId: 1 });
  expect(heard[2].cause).toBe(1);
});

test('one notch of the wheel zooms one level around the pointer', async () => {
  makeMap();
  const heard = listen('viewchangestart', 'viewchangeend');
  const place = map.tryPixelToLocation({ x: 300, y: 200 }, 0)!;
  const surface = map.getRootElement().querySelector('.map-control')!;
  // Sent without `pointer`, so the offset of the map is added here: 300, 200 on the map is 320,
  // 240 in the window.
  surface.dispatchEvent(new WheelEvent('wheel', { deltaY: -53, clientX: 320, clientY: 240 }));
  await vi.waitFor(() => expect(heard).toHaveLength(2));
  expect(map.getZoom()).toBe(13);
  const pixel = map.tryLocationToPixel(place, 0)!;
  expect(Math.hypot(pixel.x - 300, pixel.y - 200)).toBeLessThan(1.5);
});

test('a second tap zooms in, unless a listener has taken it by then', async () => {
  makeMap();
  const tap = () => {
    pointer('pointerdown', 200, 150);
    pointer('pointerup', 200, 150);
  };
  tap();
  tap();
  await vi.waitFor(() => expect(map.getZoom()).toBe(13));
  // Added only after the first pair of taps has zoomed. It marks the event in a timer, so the map
  // must not zoom before such timers have run.
  control.Events.addHandler(map, 'dblclick', (event) =>
    setTimeout(() => {
      event.handled = true;
    }),
  );
  tap();
  tap();
  // Time for a zoom that must not happen. The level stays at the 13 of the first pair.
  await frames(100);
  expect(map.getZoom()).toBe(13);
});

test('who works with the keyboard taps on the middle', () => {
  makeMap();
  const heard = listen('click');
  tapMiddle(map.getRootElement());
  // The event counts its pixels from the middle of the map, hence 0, 0.
  expect(heard.map((event) => [event.getX(), event.getY()])).toEqual([[0, 0]]);
});

test('a long press of a finger is a secondary click and no tap', async () => {
  makeMap();
  const heard = listen('rightclick', 'click');
  pointer('pointerdown', 200, 150, { pointerType: 'touch' });
  // The finger is still down here: the secondary click comes from the length of the press, not
  // from lifting it.
  await vi.waitFor(() => expect(heard).toHaveLength(1));
  pointer('pointerup', 200, 150, { pointerType: 'touch' });
  // An array matches only at the same length, so this also proves that lifting the finger added no
  // `click`.
  expect(heard).toMatchObject([{ name: 'rightclick', isSecondary: true }]);
  expect(heard[0].getX()).toBe(0);
});

/**
 * Makes a layer that only notes which tiles it is asked for. The grid calls `uriConstructor` while
 * it creates a tile, so the list can be read right after a change of view. With an empty address
 * it sends no request and finishes the tile in a timer.
 */
function tileLayer(options: { minZoom?: number; maxZoom?: number; zIndex?: number } = {}) {
  const { zIndex, ...levels } = options;
  return new control.TileLayer({
    mercator: new control.TileSource({
      ...levels,
      uriConstructor: ({ x, y, zoom, quadKey }: TileId) => {
        tilesAskedFor.push(`${zoom}/${x}/${y} ${quadKey}`);
        return '';
      },
    }),
    zIndex,
  });
}

test('a tile layer asks for the tiles of the view by column, row and quadkey, and for none while invisible', () => {
  makeMap({ zoom: 3, center: new control.Location(0, 0) });
  // On screens with more than one device pixel per pixel, a layer takes its tiles from one level
  // deeper than the view.
  const deeper = window.devicePixelRatio > 1 ? 1 : 0;
  const layer = tileLayer();
  tilesAskedFor.length = 0;
  map.layers.insert(layer);
  // Tile 4/3 touches the middle of the world at level 3. In binary its column is 100 and its row
  // 011; each digit of the quadkey is the column's bit plus twice the row's, which gives 1, 2, 2.
  if (!deeper) expect(tilesAskedFor).toContain('3/4/3 122');
  expect(tilesAskedFor.every((tile) => tile.startsWith(`${3 + deeper}/`))).toBe(true);
  expect(map.layers.indexOf(layer)).toBe(0);

  tilesAskedFor.length = 0;
  layer.setVisible(false);
  // Hiding the layer removed its grid, so nothing is left that could ask. Showing it again builds
  // a new grid on the map that the layer remembers.
  map.setView({ zoom: 5 });
  expect(tilesAskedFor).toEqual([]);
  layer.setVisible(true);
  expect(tilesAskedFor.length).toBeGreaterThan(0);

  map.layers.remove(layer);
  tilesAskedFor.length = 0;
  map.setView({ zoom: 6 });
  expect(tilesAskedFor).toEqual([]);
  expect(map.layers.indexOf(layer)).toBe(-1);
});

test.each([
  [14, false],
  [15, true],
  [17, true],
  [18, false],
])('a tile layer of the levels 15 to 17 has tiles at zoom %i: %s', (zoom, hasTiles) => {
  makeMap({ zoom });
  tilesAskedFor.length = 0;
  map.layers.insert(tileLayer({ minZoom: 15, maxZoom: 17 }));
  // A dense screen fills zoom 14 with tiles of level 15, one deeper than the view, so the expected
  // `false` doesn't hold there.
  if (window.devicePixelRatio > 1 && zoom === 14) return;
  expect(tilesAskedFor.length > 0).toBe(hasTiles);
});

test('while the user zooms, tiles are those of the rounded-up zoom or one deeper', () => {
  makeMap({ zoom: 12 });
  map.layers.insert(tileLayer());
  const finger = (id: number) => ({ pointerId: id, pointerType: 'touch' });
  pointer('pointerdown', 150, 150, finger(1));
  pointer('pointerdown', 250, 150, finger(2));
  // The second finger stays at 250, so `spread` is the distance between the two, which began at
  // 100. The zoom goes from about 12.14 at 110 up to 13.38 at 260 and down to 10.68 at 40.
  for (const spread of [110, 150, 260, 240, 120, 60, 40]) {
    tilesAskedFor.length = 0;
    pointer('pointermove', 250 - spread, 150, finger(1));
    const whole = Math.ceil(map.getZoom());
    // At a fractional zoom the layer asks for nothing, and the list may be empty. What it does ask
    // for has to be near the view's level.
    for (const tile of tilesAskedFor) expect([whole, whole + 1]).toContain(Number(tile.split('/')[0]));
  }
  pointer('pointerup', 0, 150, finger(1));
  pointer('pointerup', 0, 150, finger(2));
});

test('tiles on show stay where those of a new level can not be had, which are asked for again at rest', async () => {
  makeMap({ zoom: 12 });
  const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')}`;
  const known = window.devicePixelRatio > 1 ? 13 : 12;
  let isOnline = false;
  // `data:,none` is text and can't be decoded as an image, so such a tile fails without a network.
  // The ending `#own` tells the tiles of this layer from those of the base map.
  const uriConstructor = ({ zoom }: TileId) => `${isOnline || zoom === known ? picture : 'data:,none'}#own`;
  map.layers.insert(new control.TileLayer({ mercator: new control.TileSource({ uriConstructor }) }));
  // The library gives this class only to tiles that came without a failure, so failed ones don't
  // count although their address has the same ending.
  const shown = () => map.getRootElement().querySelectorAll('.leaflet-tile-loaded[src$="#own"]').length;
  await vi.waitFor(() => expect(shown()).toBeGreaterThan(0));
  map.setView({ zoom: 13 });
  const failed = () => map.getRootElement().querySelectorAll('img[src^="data:,none"]').length;
  await vi.waitFor(() => expect(failed()).toBeGreaterThan(0));
  await frames(20);
  expect(shown()).toBeGreaterThan(0);
  isOnline = true;
  // A move by one pixel is enough for the view to come to rest again, and then the grid asks once
  // more for tiles that failed fewer than five times. It builds their addresses anew, which now
  // give the picture.
  map.setView({ center: map.tryPixelToLocation({ x: 1, y: 0 })! });
  await vi.waitFor(() => expect(failed()).toBe(0));
});

test('where some tiles of a new level are missing, the others do not show over the older one', async () => {
  makeMap({ zoom: 12 });
  const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')}`;
  const known = window.devicePixelRatio > 1 ? 13 : 12;
  let isOnline = false;
  const uriConstructor = ({ zoom, x, y }: TileId) => {
    if (zoom === known) return `${picture}#old`;
    // A chessboard: each older tile covers two by two new ones, of which two come and two fail. So
    // every older tile that is fully in use has to stay, and the two that came have to wait behind
    // it.
    return isOnline || (x + y) % 2 === 0 ? `${picture}#new` : 'data:,none';
  };
  map.layers.insert(new control.TileLayer({ mercator: new control.TileSource({ uriConstructor }) }));
  // The grid hides waiting tiles by their `visibility` and leaves them in the page, so counting
  // elements alone would not do.
  const shown = (level: string) =>
    [...map.getRootElement().querySelectorAll(`.leaflet-tile-loaded[src$="#${level}"]`)].filter((tile) =>
      tile.checkVisibility({ visibilityProperty: true }),
    );
  await vi.waitFor(() => expect(shown('old').length).toBeGreaterThan(0));
  map.setView({ zoom: 13 });
  await vi.waitFor(() => {
    expect(map.getRootElement().querySelectorAll('.leaflet-tile-loaded[src$="#new"]').length).toBeGreaterThan(
      0,
    );
  });
  await frames(100);
  // At the edge of the view an older tile may have no missing one to stand in for, and goes.
  const older = shown('old').map((tile) => tile.getBoundingClientRect());
  // Compares the upper left corner only. Right and bottom edges don't count as inside, or a new
  // tile that merely adjoins an older one would seem to lie on it.
  const isOverOlder = (tile: Element) => {
    const { x, y } = tile.getBoundingClientRect();
    return older.some(({ left, right, top, bottom }) => x >= left && x < right && y >= top && y < bottom);
  };
  // Without an older tile on show the second list would be empty for no good reason, so their
  // number is checked along with it.
  expect([older.length > 0, shown('new').filter(isOverOlder)]).toEqual([true, []]);
  isOnline = true;
  map.setView({ center: map.tryPixelToLocation({ x: 1, y: 0 })! });
  await vi.waitFor(() => expect([shown('old').length, shown('new').length > 0]).toEqual([0, true]));
});

test('tiles of a new zoom wait until the records are drawn, and those of a zoom that is left by then never come', async () => {
  makeMap({ zoom: 12 });
  const picture = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
  const uriConstructor = ({ zoom }: TileId) => `${picture}#own${zoom}`;
  map.layers.insert(new control.TileLayer({ mercator: new control.TileSource({ uriConstructor }) }));
  const deeper = window.devicePixelRatio > 1 ? 1 : 0;
  // The spy notes each address and still passes it on, so the images load as usual. It catches the
  // moment of sending, not that of creating the tile.
  const sources = vi.spyOn(HTMLImageElement.prototype, 'src', 'set');
  const askedFor = (zoom: number) =>
    sources.mock.calls.filter(([address]) => address.endsWith(`#own${zoom + deeper}`)).length;
  await vi.waitFor(() => expect(askedFor(12)).toBeGreaterThan(0));
  // Until `end` is called, the line lets no tiles of this layer go. Those of level 13 stay in the
  // queue when the view moves on to 14.
  const end = beginDrawing();
  map.setView({ zoom: 13 });
  await frames(100);
  map.setView({ zoom: 14 });
  await frames(100);
  expect(askedFor(14)).toBe(0);
  end();
  await vi.waitFor(() => expect(askedFor(14)).toBeGreaterThan(0));
  // Tiles of one rank are sent in the order in which they were queued, so those of 13 would have
  // gone before the first of 14. They are passed over because the grid gave them the empty image
  // when it left their level.
  expect(askedFor(13)).toBe(0);
  sources.mockRestore();
});

test('a custom overlay stands in the page when it loads, and input on it is its own', () => {
  makeMap();
  const steps: string[] = [];
  const element = document.createElement('div');
  element.style.cssText = 'position: absolute; width: 10px; height: 10px';
  class Overlay extends control.CustomOverlay {
    override onAdd(): void {
      steps.push('add');
      this.setHtmlElement(element);
    }
    override onLoad(): void {
      // An overlay may measure its element in `onLoad`, so the element has to be in the page by
      // then and not just handed over.
      steps.push(element.isConnected ? 'load' : 'load too early');
    }
    override onRemove(): void {
      steps.push('remove');
    }
  }
  const overlay = new Overlay({ beneathLabels: false });
  map.layers.insert(overlay);
  expect(overlay.getMap()).toBe(map);
  const heard = listen('mousedown');
  // Sent to the overlay's element itself, since `pointer` would aim at the map's surface. It
  // bubbles, so the map could hear it if nothing kept it apart.
  const press = new PointerEvent('pointerdown', { bubbles: true, pointerId: 7, pointerType: 'mouse' });
  element.dispatchEvent(press);
  element.dispatchEvent(new PointerEvent('pointerup', { bubbles: true, pointerId: 7, pointerType: 'mouse' }));
  expect(heard).toEqual([]);
  map.layers.remove(overlay);
  expect(steps).toEqual(['add', 'load', 'remove']);
  expect(element.isConnected).toBe(false);
});

test('shapes are drawn and removed, and a pushpin keeps to its location and keeps what was put into it', () => {
  makeMap();
  const root = map.getRootElement();
  const corner = { x: 0, y: 0 };
  const pin = new control.Pushpin(map.getCenter(), {
    icon: '',
    typeName: 'cover',
    anchor: corner,
    zIndex: 500,
  });
  map.entities.add(pin);
  const element = root.querySelector<HTMLElement>('.cover')!;
  // Stands for content that the page puts into the pin. Changing the size must alter the element
  // in place; building a new one would lose the canvas.
  element.append(document.createElement('canvas'));
  pin.setOptions({ width: 30, height: 20 });
  expect(element.querySelector('canvas')).not.toBeNull();
  map.setView({ center: map.tryPixelToLocation({ x: 50, y: 0 })! });
  const { left, width } = element.getBoundingClientRect();
  expect(width).toBe(30);
  // The pin began in the middle, at 200. The center moved 50 pixels to the right, so the pin is 50
  // further left, and the map's offset of 20 makes 170. Its anchor is its own corner, so the width
  // plays no part.
  expect(left).toBeCloseTo(20 + 200 - 50, 0);

  const circle = new control.Polygon([
    map.getCenter(),
    { latitude: 34.1, longitude: -118 },
    { latitude: 34, longitude: -118.1 },
  ]);
  map.entities.add(circle);
  expect(root.querySelectorAll('path.leaflet-interactive, svg path').length).toBeGreaterThan(0);
  map.entities.remove(circle);
  map.entities.remove(pin);
  expect(root.querySelector('svg path')).toBeNull();
  expect(root.querySelector('.cover')).toBeNull();
});

test('handlers run once or once per interval, and end by their id', async () => {
  makeMap();
  const calls: string[] = [];
  const { Events } = control;
  const target = {};
  Events.addOne(target, 'news', () => calls.push('once'));
  Events.addThrottledHandler(target, 'news', (event) => calls.push(`throttled ${event}`), 30);
  const plain = Events.addHandler(target, 'news', () => calls.push('plain'));
  // Removes a handler that is registered after it, while the event is being handed round. That
  // handler must not run even in this first round.
  Events.addHandler(target, 'news', () => Events.removeHandler(removedOnTheWay));
  const removedOnTheWay = Events.addHandler(target, 'news', () => calls.push('removed'));
  Events.invoke(target, 'news', 1);
  Events.invoke(target, 'news', 2);
  Events.removeHandler(plain);
  Events.invoke(target, 'news', 3);
  // The first event reaches all but the removed handler, in the order of adding. The second
  // reaches only `plain`, as `once` is used up and the throttled one is waiting; the third reaches
  // nobody at once.
  expect(calls).toEqual(['once', 'throttled 1', 'plain', 'plain']);
  await frames(60);
  // The throttled handler gets the latest event of its interval, 3, and not the 2 that came first.
  expect(calls.at(-1)).toBe('throttled 3');
});

test('a regular polygon keeps its radius in metres', async () => {
  makeMap();
  const center = new control.Location(60, 20);
  const vertices = await new Promise<{ latitude: number; longitude: number }[]>((resolve) =>
    loadSpatialMath((math) => resolve(math.getRegularPolygon(center, 1000, 4))),
  );
  // One degree along a great circle on a sphere with the earth's equatorial radius, about 111,319
  // metres.
  const metresPerDegree = (Math.PI * 6378137) / 180;
  expect((vertices[0].latitude - 60) * metresPerDegree).toBeCloseTo(1000, 0);
  // The second corner lies to the east. At latitude 60 a degree of longitude is only cos(60°), or
  // half, as long, so the same 1000 metres take twice as many degrees as to the north.
  expect((vertices[1].longitude - 20) * metresPerDegree * Math.cos(Math.PI / 3)).toBeCloseTo(1000, 0);
});

test("a map of the provider's control also tells its label overlay", () => {
  makeMap();
  const views: unknown[] = [];
  // Has no `getLabelOverlay` of its own, so the answers below can only come from what
  // `withLabelOverlay` adds.
  class ProviderMap {
    setView(options: unknown): void {
      views.push(options);
    }
  }
  const provider = withLabelOverlay({ Map: ProviderMap, LabelOverlay: { hidden: 0, visible: 1 } } as any);
  const other = new provider.Map(document.createElement('div'));
  expect(other.getLabelOverlay()).toBe(1);
  other.setView({ labelOverlay: 0 });
  // The wrapper remembers the overlay and still hands the options on to the map's own `setView`,
  // once and unchanged.
  expect([other.getLabelOverlay(), views]).toEqual([0, [{ labelOverlay: 0 }]]);
});
