/*
 * Checks what a layer finds, highlights and fetches by means of grids, which say for each cell of
 * a tile which feature lies there. Every test starts with a new map and connection. Some put
 * handmade grids straight into the cache with `layerWith`; others let the connection answer
 * `GetUTFGrid.aspx` and look at what was asked. `lookAt` moves the map, not the pointer: the point
 * asked about stays in the middle of the map, and a chosen pixel of the tile is brought under it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import '../../../drawing/surface/names.ts';
import { paintOn } from '../../../../testing/pixels.ts';
import {
  connect,
  elementOf,
  removeMap,
  SampleConnection,
  sampleMap,
} from '../../../../testing/sample-map.ts';
import { pixToLatLong } from '../../../geometry/earth/quadkeys.ts';
import { loadScriptHost } from '../../../platform/scripts/script-host.ts';
import type { ResourceReference } from '../../../resources/resource-reference.ts';
import type { QelMap } from '../../object/types.ts';
import { TileJsonLayer } from './tile-json-layer.ts';
import { TileJsonSource } from './tile-json-source.ts';
import { CELLS, GridCache, type GridTile, gridIndex, gridKey } from './utf-grid.ts';

let map: QelMap;
let connection: SampleConnection;

beforeEach(async () => {
  connection = connect(new SampleConnection());
  map = await sampleMap();
});
afterEach(() => removeMap(map));

// Keys count from the space, code 32, and leave out the quote and the backslash, which JSON would
// have to escape. So "#" is 35 - 32 - 1 = 2, and "]" is 93 - 32 - 2 = 59.
test.each([
  [' ', 0],
  ['!', 1],
  ['#', 2],
  ['[', 58],
  [']', 59],
])('the character %s stands for key %i', (character, index) => {
  expect(gridIndex(character.charCodeAt(0))).toBe(index);
});

/** A tile whose left half, and right half, belong to a row each. */
function halves(left: object | null, right: object | null): GridTile {
  // "!" is key 1 and "#" is key 2, that is "l" and "r" below. A half given as null keeps its key
  // in the grid but has no row in the data.
  const line = '!'.repeat(CELLS / 2) + '#'.repeat(CELLS / 2);
  return {
    grid: Array(CELLS).fill(line),
    keys: ['', 'l', 'r'],
    data: { ...(left && { l: left }), ...(right && { r: right }) } as GridTile['data'],
  };
}

/** The tile in the middle of the map, at the map's level or a deeper one. */
const COLUMN = 29810;
const ROW = 50363;

/** Puts the middle of the map on a pixel of that tile. */
function lookAt(pixelX: number, pixelY: number): { map: QelMap; e: any } {
  // A tile is 256 pixels wide, so pixels 0 to 127 are its left half. A point at x on the map then
  // shows tile pixel x - 150 + pixelX.
  const { latitude, longitude } = pixToLatLong(COLUMN * 256 + pixelX, ROW * 256 + pixelY, 17);
  map.setView({ center: { latitude, longitude }, zoom: 17 });
  return { map, e: { xy: { x: 150, y: 100 }, mapEvent: { location: map.getCenter() } } };
}

async function layerWith(tiles: { [key: string]: GridTile }): Promise<[TileJsonLayer, ResourceReference]> {
  const layer = new TileJsonLayer('Parcels', 'MX');
  layer.addChild('Ref', 'Acct/Parcels');
  const reference = layer.getResourceReference()!;
  // With two key fields, parcels that share an APN are still different features, which the
  // highlight test depends on.
  reference.getResource()!.keyFields = ['APN', 'PART'];
  map.addEntity(layer);
  const cache = layer.getQelTileJsonSource()!.getCache();
  for (const [key, tile] of Object.entries(tiles)) cache.set(key, tile);
  return [layer, reference];
}

test('what lies at a place is answered without a request, from the deeper level too', async () => {
  // The calculated field SIZE is a script, so its host has to be there before the search.
  await loadScriptHost();
  const row = { APN: '7', PART: '1' };
  const [layer, reference] = await layerWith({ [gridKey(17, COLUMN, ROW)]: halves(row, null) });
  reference.tooltipCalcFields = { SIZE: { fields: 'APN', value: 'return 3' } } as any;
  const search = vi.fn();
  reference.search!(lookAt(40, 100), search);
  expect(search.mock.calls[0][1]).toEqual([{ record: row, sfi: reference, resourceReference: reference }]);
  // The calculated value and the flag are written into the tile's own row, not into a copy.
  expect(row).toEqual({ APN: '7', PART: '1', SIZE: 3, _qel_visible: true });
  // Pixel 200 is in the right half, which has no row: the callback is still called, with an empty
  // list.
  layer.search(lookAt(200, 100), search);
  expect(search.mock.calls[1][1]).toEqual([]);

  const { latitude: lat, longitude: lon } = lookAt(40, 100).e.mapEvent.location;
  const locate = vi.fn();
  reference.locate({ lat, lon } as any, map, null, locate);
  expect(locate.mock.calls[0][0].Response.Results.Data.Row).toMatchObject({ APN: '7' });
  reference.attr('visibilityPreference', false);
  reference.locate({ lat, lon } as any, map, null, locate);
  // A hidden reference finds nothing at the same place, but still answers with its data source.
  expect(locate.mock.calls[1][0].Response.Results).toMatchObject({ Data: null, datasource: 'Acct/Parcels' });
  reference.attr('visibilityPreference', true);

  const cache = layer.getQelTileJsonSource()!.getCache();
  cache.clear();
  // One level deeper this tile covers the upper left quarter of the former one. Pixel (10, 100)
  // becomes (20, 200) there, still in the left half.
  cache.set(gridKey(18, COLUMN * 2, ROW * 2), halves(row, null));
  layer.search(lookAt(10, 100), search);
  expect(search.mock.calls[2][1]).toHaveLength(1);
});

test.each([
  ['leaves out', "USE <> 'Park'", 0, true],
  ['lets through', "USE = 'Park'", 1, true],
  ['can only be judged by the service for', "OWNER = 'Ella'", 0, false],
])('what the user’s filter %s is found only if it is drawn', async (_what, filter, count, isLoaded) => {
  const [layer, reference] = await layerWith({
    [gridKey(17, COLUMN, ROW)]: halves({ APN: '7', PART: '1', USE: 'Park' }, null),
  });
  // Tiles are drawn without it.
  reference.attr('defaultFilter', "USE = 'None'");
  reference.attr('filter', filter);
  const found = vi.fn();
  layer.search(lookAt(40, 100), found);
  // A parcel that the filter leaves out is a complete answer, with nothing found. The row has no
  // OWNER, so that filter cannot be judged here and the place counts as not loaded.
  expect([found.mock.lastCall![1].length, layer.isLoadedAt(lookAt(40, 100))]).toEqual([count, isLoaded]);
});

/** Whether the highlight covers a pixel of the map. */
function isLit(x: number, y: number): boolean {
  // Picked by its width, that of the whole map.
  const canvas = [...map.getRootElement().querySelectorAll('canvas')].find(
    ({ style }) => style.width === '300px',
  )!;
  return paintOn(canvas.getContext('2d')!, x, y)[3] > 0;
}

test('a highlight follows its feature over tile borders, and the map when it moves', async () => {
  const [part1, part2] = [
    { APN: '7', PART: '1' },
    { APN: '7', PART: '2' },
  ];
  // The halves that meet at the border are both part 1, so it reaches from pixel 128 of the first
  // tile to pixel 127 of the next.
  const [layer] = await layerWith({
    [gridKey(17, COLUMN, ROW)]: halves(part2, part1),
    [gridKey(17, COLUMN + 1, ROW)]: halves(part1, part2),
  });
  expect(layer.highlight({ ...lookAt(200, 128), record: {} })).toBe(part1);
  // From the middle of the one tile to that of the next.
  expect([70, 80, 204, 208, 330 - 100].map((x) => isLit(x, 100))).toEqual([false, true, true, true, true]);
  expect(isLit(150, 100)).toBe(true);
  // The same place again, with the highlight still on, gives no row.
  expect(layer.highlight(lookAt(200, 128))).toBeUndefined();

  lookAt(100, 128);
  // Part 1 now begins at 128 + 50 = 178, between the two points. The highlight is redrawn some
  // time after the move, hence the waiting.
  await vi.waitFor(() => expect([170, 190].map((x) => isLit(x, 100))).toEqual([false, true]));
  layer.clearHighlight();
  expect(isLit(190, 100)).toBe(false);
  // Pixel 5000 is 19 tiles further down, where no grid is cached.
  expect(layer.highlight({ ...lookAt(200, 5000), record: {} })).toBeUndefined();
  expect(layer.highlight(lookAt(100, 128))).toBe(part2);
});

test('grids are fetched once for the tiles on show, and the oldest ones are let go', async () => {
  connection.answers['GetUTFGrid.aspx'] = () => halves({ APN: '1' }, null);
  const layer = new TileJsonLayer('Parcels', 'MX');
  layer.addChild('Ref', 'Acct/Parcels');
  map.addEntity(layer);
  const cache = layer.getQelTileJsonSource()!.getCache();
  // An entry can be there without a grid, so the test waits for a value and not just for a key.
  await vi.waitFor(() => expect([...cache.values()].some(Boolean)).toBe(true));
  const asked = connection.asked.length;
  expect(connection.asked[0]).toMatch(/^GetUTFGrid\.aspx\?datasource=Acct%2FParcels&z=17&x=\d+&y=\d+$/);
  layer.refresh();
  // Leaves time for a request that the refresh might cause; without it the count could be compared
  // too early.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(connection.asked).toHaveLength(asked);

  const full = new GridCache();
  for (let i = 0; i < 1000; i++) full.set(`17_${i}_0`, null);
  // Adding 1000 entries drops the first and keeps the last.
  expect([full.size < 1000, full.has('17_0_0'), full.has('17_999_0')]).toEqual([true, false, true]);
});

test('a grid that failed is asked for again when the view rests, and for a dense screen at the map’s own level', async () => {
  let isOnline = false;
  connection.answers['GetUTFGrid.aspx'] = () => isOnline && halves({ APN: '1' }, { APN: '2' });
  const layer = new TileJsonLayer('Parcels', 'MX');
  layer.addChild('Ref', 'Acct/Parcels');
  map.addEntity(layer);
  const place = () => ({ map, e: { xy: { x: 150, y: 100 } } });
  await vi.waitFor(() => expect(connection.asked.length).toBeGreaterThan(0));
  // A failed grid leaves no entry behind, so the cache is empty again and the tile can be asked
  // for anew.
  await vi.waitFor(() => expect(layer.getQelTileJsonSource()!.getCache().size).toBe(0));
  expect(layer.isLoadedAt(place())).toBe(false);
  isOnline = true;
  const { latitude, longitude } = map.getCenter();
  // About one pixel at level 17: enough to change the view while it stays at nearly the same
  // place.
  map.setView({ center: { latitude, longitude: longitude + 1e-5 } });
  await vi.waitFor(() => expect(layer.isLoadedAt(place())).toBe(true));

  connection.asked = [];
  const { uriConstructor } = (layer.getQelTileJsonSource()!.draw() as any).options;
  // These four tiles of level 18 together make up tile 0, 0 of level 17, so a single request has
  // to serve them all.
  for (const [x, y] of [
    [0, 0],
    [1, 0],
    [0, 1],
    [1, 1],
  ])
    uriConstructor({ x, y, zoom: 18, quadKey: '' });
  expect(connection.asked).toEqual(['GetUTFGrid.aspx?datasource=Acct%2FParcels&z=17&x=0&y=0']);
});

test('the layer is hot while its reference shows tooltips', () => {
  const layer = new TileJsonLayer('Parcels', 'MX');
  layer.addChild('Ref', 'Acct/Parcels');
  const told = vi.fn();
  layer.addCallback('onPropertyChange', told);
  layer.getResourceReference()!.attr('tooltip', false);
  // The reference starts out with tooltips on, which is why turning them off is reported as a
  // change from hot to cold.
  expect([layer.getLayerState(), told.mock.calls[0][0]]).toMatchObject([
    'Cold',
    { oldVal: 'Hot', val: 'Cold' },
  ]);
  layer.addChild(layer.getResourceReference()!);
  const written = layer.toXml();
  expect(written).toContain("Class='Qel.Layer.TileJsonLayer'");
  // Reading the element and writing it again must give the same text.
  expect(new TileJsonLayer(elementOf(written)).toXml()).toBe(written);
});

test('a grid source of its own tells what is under the pointer, and outlines the parcel', () => {
  const source = new TileJsonSource('https://grids.test/{z}/{x}/{y}', null, map);
  source.getCache().set(gridKey(17, COLUMN, ROW), halves({ APN: '7' }, null));
  const hovered = vi.fn();
  source.onHover.addCallback(({ record }) => hovered(record?.APN));
  source.init('parcel');
  const move = (pixelX: number) => {
    lookAt(pixelX, 128);
    map.EM!.notify({ eventType: 'onmousemove', xy: { x: 150, y: 100 } } as any);
  };
  // The middle of the map, where `move` holds the pointer.
  const isPainted = () => source.getCanvas()!.getContext('2d')!.getImageData(150, 100, 1, 1).data[3] > 0;
  move(40);
  move(44);
  // The second move stays on the same parcel, so it is not told again.
  expect([hovered.mock.calls, isPainted()]).toEqual([[['7']], true]);
  move(200);
  // Over the half without a row the listener gets no record, and the outline is gone.
  expect([hovered.mock.calls.at(-1), isPainted()]).toEqual([[undefined], false]);
  source.removeEvents();
  move(40);
  // Once the events are removed, a move onto the parcel is no longer told: the count stays at the
  // two calls from before.
  expect(hovered).toHaveBeenCalledTimes(2);
});
