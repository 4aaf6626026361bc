/*
 * Checks tile layers by what reaches the map control: the addresses of their tiles, their place in
 * the control's list, and the settings that survive a round trip through XML. The address tests
 * put no layer on the map; they catch the options given to the control's tile source and call its
 * address function directly. The tests of adding and removing compare the map's own list of layers
 * with that of the control, which fills later.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  connect,
  elementOf,
  parametersOf,
  removeMap,
  SampleConnection,
  sampleMap,
} from '../../../testing/sample-map.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { TileId, TileSourceOptions } from '../../platform/map-control/types.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { SldBodyStyle } from '../../styles/style.ts';
import { IMapLayer } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import { zOrder } from '../object/z-order.ts';
import { TileLayer } from './tile-layer.ts';
import { AbstractTileSource, QuadKeyTileSource, XyzTileSource } from './tile-sources.ts';

let map: QelMap;
let connection: SampleConnection;

beforeEach(async () => {
  connection = connect(new SampleConnection());
  map = await sampleMap();
  // The counter is shared by the whole module; without the reset, the z-indexes expected below
  // would depend on the tests that ran before.
  zOrder.MaxZIndex = 0;
});
afterEach(() => {
  removeMap(map);
  vi.restoreAllMocks();
});

/** The options of the tile source that the layer hands to the map control. */
function controlOptions(layer: TileLayer): TileSourceOptions {
  // The spy still calls the real constructor. The last call is the one that createLayer has just
  // made.
  const create = vi.spyOn(mapControl(), 'TileSource');
  layer.createLayer();
  const options = create.mock.calls.at(-1)![0];
  create.mockRestore();
  return options;
}

/**
 * By default the key has one digit for each zoom level, so zoom 4 gives "0000". It need not agree
 * with x and y, which are fixed.
 */
function tile(zoom: number, quadKey = '0'.repeat(zoom)): TileId {
  return { x: 1, y: 2, zoom, quadKey };
}

test('a tile of the data service is asked for with all that the reference says', () => {
  const layer = new TileLayer('Roads', 'MX', { antiAlias: true });
  const reference = new ResourceReference('Acct/Roads', 'MX', { filter: 'A = 1', defaultFilter: 'B = 2' });
  reference.attr('style', new SldBodyStyle('<sld/>', 'LINK'));
  Object.assign(reference, { dataResourceName: 'Acct/Ways', bounds: { xMin: 1, yMin: 2, xMax: 3, yMax: 4 } });
  layer.addChild(reference);
  const { uriConstructor, minZoom, maxZoom, bounds } = controlOptions(layer);
  // North is yMax, 4, and west is xMin, 1.
  expect([minZoom, maxZoom, bounds!.getNorth(), bounds!.getWest()]).toEqual([1, 21, 4, 1]);
  const address = uriConstructor(tile(4, '0231'));
  expect(address.startsWith('https://t1.data.test/GetMap.aspx?')).toBe(true);
  // The data resource's name goes out instead of the reference's own, and the filter displaces the
  // default filter, so "B = 2" is absent. The comparison also fixes the order of the parameters.
  expect(parametersOf(address)).toEqual([
    ['layers', 'Acct/Ways'],
    ['tileId', '0231'],
    ['antiAlias', 'true'],
    ['sld_body', '<sld/>'],
    ['attributeLinks', 'LINK'],
    ['query', 'A = 1'],
    ['MX_CANDY', 'key'],
  ]);
});

test('a bare connection to an address draws tiles too', () => {
  // The address itself serves as the connection id.
  const layer = new TileLayer('Roads', 'https://other.test/maps');
  layer.addChild('Acct/Roads');
  expect(controlOptions(layer).uriConstructor(tile(4))).toMatch(
    /^https:\/\/other.test\/maps\/GetMap.aspx\?layers=/,
  );
});

test('below its zoom levels a resource is not asked for tiles of its first level', () => {
  // The layer is never added, so it gets its map here; the answer for a tile depends on the map's
  // current zoom.
  const layer = new TileLayer('Roads', 'MX', null, map);
  layer.addChild(new ResourceReference('Acct/Roads', 'MX', { zoomRange: { min: 15, max: 21 } }));
  const { uriConstructor } = controlOptions(layer);
  // At 14.5 the map is still below the range that starts at 15. Only the tile of level 15 is
  // replaced by the default image; one of level 16 keeps its address.
  vi.spyOn(map, 'getZoom').mockReturnValue(14.5);
  expect(uriConstructor(tile(15))).toBe(IMapLayer.defaultImage);
  expect(uriConstructor(tile(16))).toContain('GetMap.aspx');
});

// The connection's key is appended only in the second row, whose host belongs to the data service.
// In the last row just the first {x} is filled in, and the second stays as it is.
test.each([
  [new QuadKeyTileSource('https://tiles.test/{subdomain}/{quadkey}?a', ['s']), 'https://tiles.test/s/0011?a'],
  [new QuadKeyTileSource('https://t2.data.test/{quadkey}?a'), 'https://t2.data.test/0011?a&MX_CANDY=key'],
  [new XyzTileSource('https://tiles.test/{z}/{x}/{y}/{x}'), 'https://tiles.test/4/1/2/{x}'],
])('tiles of another service: %#', (source, address) => {
  const layer = new TileLayer('Outside');
  layer.addChild(source);
  expect(controlOptions(layer).uriConstructor(tile(4, '0011'))).toBe(address);
});

test('a tile source tells why it is not drawn', () => {
  const source = new AbstractTileSource();
  source.zoomRange = { min: 5, max: 10 };
  const at = (zoom: number, isVisible?: boolean) => {
    vi.spyOn(map, 'getZoom').mockReturnValue(zoom);
    return source.getVisibilityState(map, isVisible);
  };
  // Above the range of 5 to 10 the state is 8, whereas zoom 1 below it gives the same 0 as zoom 7
  // inside.
  expect([at(1), at(12), at(7)]).toEqual([0, 8, 0]);
  source.visibilityPreference = false;
  // The preference that is off adds 1 to the 8 of zoom 12, making 9; with true passed in, the 8
  // drops out and 1 remains.
  expect([at(12), at(12, true)]).toEqual([9, 1]);
});

/** The tile layers on the map, as the control has them. */
function tilesOnMap(...layers: TileLayer[]): boolean[] {
  // The very object that the layer holds now must be in the control's list, so tiles that were
  // replaced don't count.
  return layers.map(({ _tiles }) => _tiles !== null && map.layers.indexOf(_tiles) >= 0);
}

test('a layer is drawn anew with every refresh, and not after it was removed', async () => {
  const layer = new TileLayer('Roads', 'MX');
  layer.addChild('Acct/Roads');
  map.addEntity(layer);
  // The tiles reach the control some time after addEntity returns.
  await vi.waitFor(() => expect(tilesOnMap(layer)).toEqual([true]));
  map.addEntity(layer);
  expect(map.qelLayers).toEqual([layer]);
  const first = layer._tiles!;
  // The control's z-index is 1000 above the layer's: the first layer has 1, and setting it to 5
  // below moves the same tiles to 1005.
  expect([first.getZIndex(), first.getVisible()]).toEqual([1001, true]);
  layer.attr('zIndex', 5);
  expect(first.getZIndex()).toBe(1005);
  layer._resourceReferences[0].attr('visibilityPreference', false);
  // An internal refresh draws only when a setting has changed, as the preference just did. The old
  // tiles leave the control and new, invisible ones take their place.
  layer.refresh(true);
  expect([map.layers.indexOf(first), layer._tiles!.getVisible()]).toEqual([-1, false]);
  expect(map.removeEntity(layer)).toBe(true);
  // A refresh after the removal must not bring the tiles back.
  layer.refresh();
  expect([layer._tiles, map.qelLayers, map.removeEntity(layer)]).toEqual([null, [], false]);
});

test('of layers that wait for the session, the removed one does not appear', async () => {
  // This connection has no session yet and replaces the one from the setup, so it must be in place
  // before the layers are made.
  connection = connect(new SampleConnection(false));
  const [kept, removed] = ['Kept', 'Removed'].map((id) => {
    const layer = new TileLayer(id, 'MX');
    layer.addChild('Acct/Roads');
    map.addEntity(layer);
    return layer;
  });
  // A waiting layer isn't in the map's list yet, but removing it still answers true.
  expect([map.qelLayers.length, map.removeEntity(removed)]).toEqual([0, true]);
  connection.start();
  expect(map.qelLayers).toEqual([kept]);
  await vi.waitFor(() => expect(tilesOnMap(kept, removed)).toEqual([true, false]));
  // The removed layer took no z-index, so the counter stands at 1.
  expect(zOrder.MaxZIndex).toBe(1);
});

/**
 * The first source names a class that is no tile source and is passed over; the second is found
 * although its class name is in lower case. Its zoom limits, 3557 and 222, become levels 17 and
 * 21.
 */
const OUTSIDE = `<Layer Class='Qel.Core.Layers.MapLayers.TileLayer' Source='MX'><Tag>Flood</Tag><TileSources>
  <TileSource Class='Worker'><UriFormat>x</UriFormat></TileSource>
  <TileSource Class='Qel.Layer.quadkeytilesource'>
    <Tag>T</Tag><Title>A &amp; B</Title><ZoomOutLimit>3557</ZoomOutLimit><ZoomInLimit>222</ZoomInLimit>
    <UriFormat>https://{subdomain}.test/{quadkey}</UriFormat><Bounds>POLYGON((1 2,3 2,3 4,1 4,1 2))</Bounds>
    <VisibilityPreference>false</VisibilityPreference>
    <Subdomains><Subdomain>a</Subdomain><Subdomain>b</Subdomain></Subdomains>
  </TileSource></TileSources></Layer>`;

test('a layer of outside tiles reads its element and writes the same settings', () => {
  const layer = new TileLayer(elementOf(OUTSIDE));
  const source = layer.getTileSource()!;
  expect(source).toMatchObject({
    id: 'T',
    title: 'A & B',
    zoomRange: { min: 17, max: 21 },
    visibilityPreference: false,
    _subdomains: ['a', 'b'],
  });
  // The two boxes share only the corner (3, 4), and that is enough.
  expect(source.isInBounds({ xMin: 3, yMin: 4, xMax: 5, yMax: 6 })).toBe(true);
  expect([layer.connectionId, layer.getLayerState()]).toEqual(['MX', 'Cold']);
  // The second writing is compared with the first, not with the element above, whose layout may
  // differ.
  const written = layer.toXml();
  expect(new TileLayer(elementOf(written)).toXml()).toBe(written);

  const withResource = OUTSIDE.replace(
    '<TileSources>',
    '<LayerResources><Resource/></LayerResources><TileSources>',
  );
  // A single Resource element, even an empty one, keeps the tile sources from being used.
  expect(new TileLayer(elementOf(withResource)).getTileSource()).toBeNull();
});

test('layers whose elements have no tag can be told apart', () => {
  const untagged = () => new TileLayer(elementOf("<Layer Source='MX'/>"));
  expect(untagged().id).toMatch(/^TileLayer_\d+$/);
  expect(untagged().id).not.toBe(untagged().id);
});

test('the reference added last gives the tiles', () => {
  const layer = new TileLayer('Two', 'MX');
  layer.addChild('A', 'Acct/A');
  layer.addChild('B', 'Acct/B');
  // The slash in the resource name arrives encoded as %2F.
  expect(controlOptions(layer).uriConstructor(tile(3))).toContain('layers=Acct%2FB');
  // The entries are evaluated from left to right, so B is already out when the current reference
  // is asked for.
  expect([layer.removeChildById('B')!.id, layer.getResourceReference()!.id, layer.getLayerState()]).toEqual([
    'B',
    'A',
    'Hot',
  ]);
  expect(elementOf(layer.toXml()).querySelectorAll('Resource')).toHaveLength(1);
});
