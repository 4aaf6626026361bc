/*
 * Checks how symbols and labels find room on a map, how their places follow the view, and how a
 * layer draws and answers taps by them. Every test starts with a sample map and a fresh cache that
 * listens to it, over a connection whose requests get no reply. The first three hand rows to
 * placeBucket through the helpers and compare pixels. The fourth registers the cache with the map
 * and lets the layer do the drawing, and the last draws a layer that is added to no map.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeMap, sampleMap } from '../../../testing/sample-map.ts';
import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import { ImageSymbolizer } from '../../drawing/symbolizers/image-symbolizer.ts';
import { LabelSymbolizer } from '../../drawing/symbolizers/label-symbolizer.ts';
import { ApplicationObjects, registryOf } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getName } from '../../foundation/util/map-element.ts';
import type { Point } from '../../geometry/point.ts';
import type { QelMap } from '../../map/object/types.ts';
import { buildJsonResponse } from '../../records/answers/answer-rows.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { type Bucket, type BucketRow, rowsOf } from '../bucket-row.ts';
import { StreamingFeatureLayer } from '../layer/streaming-feature-layer.ts';
import { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import { DisplayCache } from './display-cache.ts';

let map: QelMap;
let places: DisplayCache;

beforeEach(async () => {
  Connections.MX = { getBaseUrl: () => '', isReady: () => true, getJson: () => {}, _loadArray: [] } as any;
  map = await sampleMap();
  places = new DisplayCache();
  places.setMap(map);
  // Needs the map from setMap: without one it returns at once, and neither a zoom nor a removed
  // layer would reach the cache.
  places.addClearEventHandlers();
});
afterEach(() => {
  places.removeClearEventHandlers();
  removeMap(map);
  delete Connections.MX;
});

function layerWith(symbolizer: Symbolizer): StreamingFeatureLayer {
  const layer = new StreamingFeatureLayer('Icons', 'MX');
  const reference = new SFLResourceReference('P', 'MX', { pointCollision: true });
  reference.getResource = () => null;
  // Answers within the call, so placeBucket has given its result by the time the helper below
  // reads the mock's first call.
  reference.allocateSymbolizer = (_row, _overrides, callback) => callback!(symbolizer);
  layer.addChild(reference);
  return layer;
}

/**
 * The pixel is turned into a place on the ground by the view of this moment, so a row keeps its
 * ground when the map pans later. Rows on the same pixel need ids of their own, because the cache
 * refuses a key that already has a place when something stands near.
 */
const rowAt = (x: number, y: number, fields: object = {}): BucketRow => ({
  _QEL_ID: `${x},${y}`,
  _CFTID: '0231',
  GEOMETRY: pixelToLatLng(map, { x, y }, PixelReference.Control),
  ...fields,
});

/** The pixels at which the records are drawn. */
function place(layer: StreamingFeatureLayer, rows: BucketRow[], key = '0231'): string[] {
  const found = vi.fn();
  places.placeBucket(layer, buildJsonResponse('P', rows as any) as Bucket, key, found);
  return pixelsOf(rowsOf(found.mock.calls[0][0]));
}
const pixelsOf = (rows: BucketRow[]): string[] =>
  rows.map(({ GEOMETRY }) => {
    // Going from pixel to degrees and back leaves fractions, hence the rounding.
    const { x, y } = latLngToPixel(map, GEOMETRY as Point, PixelReference.Control);
    return `${Math.round(x)},${Math.round(y)}`;
  });

// A symbol of 20 pixels moves by its own height: the second of the ten goes from 100,100 to 80,80,
// the third to 120,120, and so on around the first. That makes nine drawn; the tenth finds nothing
// free and is missing from the answer.
test('symbols get out of each other’s way, up to eight of them, and are hit where they stand', () => {
  const layer = layerWith(new ImageSymbolizer({ IMAGE: 'a.svg', SIZE: 20 }));
  const row = (i: number) => rowAt(100, 100, { _QEL_ID: String(i) });
  expect(
    place(
      layer,
      Array.from({ length: 10 }, (_, i) => row(i)),
    ),
  ).toEqual(['100,100', '80,80', '120,120', '120,80', '80,120', '80,100', '120,100', '100,80', '100,120']);
  const idsAt = (x: number, y: number) =>
    places._searchMousePosition({ xy: { x, y } as any }).map(({ record }) => record._QEL_ID);
  // The tap at 121,119 is about 1.4 pixels from the centre of record 2 at 120,120, well within its
  // radius of 10. The one at 150,100 is beyond the nearest symbol, which ends at 130.
  expect([idsAt(100, 100), idsAt(121, 119), idsAt(150, 100)]).toEqual([['0'], ['2'], []]);
  // A bucket is placed once, and a layer that goes leaves its room to others.
  expect(place(layer, [row(11)])).toEqual([]);
  places.removeLayer(layer);
  expect(place(layer, [row(11)])).toEqual(['100,100']);
});

test('after a pan the records are where they were on the ground; another zoom begins anew', async () => {
  const layer = layerWith(new ImageSymbolizer({ IMAGE: 'a.svg', SIZE: 20 }));
  // Notes the map's present centre. Without it the first look after the pan would have nothing to
  // measure from and would leave the rectangles unmoved.
  places.clear();
  place(layer, [rowAt(100, 100, { _QEL_ID: '1' }), rowAt(104, 100, { _QEL_ID: '2' })]);
  const centre = pixelToLatLng(map, { x: 170, y: 100 }, PixelReference.Control);
  map.setView({ center: { latitude: centre.y, longitude: centre.x } as any });
  // The second record had been pushed from 104,100 to 84,80, and the pan takes 20 from both.
  // Bucket 0231 counts for 02311 because one key begins with the other.
  expect(pixelsOf(places.getVisibleRecords(layer, ['02311']))).toEqual(['80,100', '64,80']);
  expect(places.searchForCollision({ x: 79, y: 99, w: 2, h: 2 })).toHaveLength(1);
  expect(places.getVisibleRecords(layer, ['3'])).toEqual([]);
  place(layer, [rowAt(100, 100)], '0232');
  map.setView({ zoom: map.getZoom() + 1 });
  // The cache learns of the zoom through the map's viewchangeend event, so the test waits for
  // that.
  await vi.waitFor(() => expect(places.checkCftId(layer, '0232')).toBe(false));
  expect(places.getRTree().all()).toEqual([]);
});

test('a text is written once where several records with it lie close together', () => {
  const layer = layerWith(new LabelSymbolizer({ LABEL_FIELD: 'NAME', FONT_SIZE: 12 }));
  const rows = [rowAt(100, 100, { NAME: 'Mill' }), rowAt(110, 104, { NAME: 'Mill' })];
  // The second text is 10 pixels from the first and is dropped; the third has nothing near it, so
  // the same text is written again.
  expect(place(layer, [...rows, rowAt(250, 30, { NAME: 'Mill' })])).toEqual(['100,100', '250,30']);
});

test('a layer that asks for it draws its symbols apart, and answers taps on them', async () => {
  const id = getName(map);
  if (!registryOf(map)) ApplicationObjects.addMap(id);
  registryOf(map)!.addObject('displayCache', places);
  const layer = layerWith(new ImageSymbolizer({ IMAGE: 'missing.png', SIZE: 20 }));
  const [reference] = layer._resourceReferences;
  reference._ldr = { Type: 'POINT', Fields: ['A'], allocateSymbolizer: () => ({}) } as any;
  reference.disableServerCalls = true;
  for (const key of ['1', '2']) reference.addRecordCA(rowAt(150, 100, { _QEL_ID: key, _CFTID: null }));
  const ended = vi.fn();
  layer.addCallback('onDisplayComplete', ended);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  map.addEntity(layer);
  await vi.waitFor(() => expect(ended).toHaveBeenCalled());
  const idsAt = (x: number, y: number) => {
    const location = pixelToLatLng(map, { x, y }, PixelReference.Control);
    const mapEvent = { location: { latitude: location.y, longitude: location.x } };
    const found: unknown[] = [];
    reference.search({ map, e: { mapEvent } } as any, (_question, hits) =>
      found.push(...hits.map(({ record }) => record._QEL_ID)),
    );
    return found;
  };
  // Both records lie at 150,100. The second was drawn one step of 20 up and to the left, and is
  // found there and not on its own ground.
  expect([idsAt(150, 100), idsAt(130, 80)]).toEqual([['1'], ['2']]);
  map.removeEntity(layer);
  expect(places.getRTree().all()).toEqual([]);
});

test('a print is drawn without a map, and tells when it is done', async () => {
  const layer = layerWith(new ImageSymbolizer({}));
  const [reference] = layer._resourceReferences;
  const symbolizer = new BasicSymbolizer({ FILL_COLOR: '#ffff0000' });
  reference.allocateSymbolizer = (_row, _overrides, callback) => callback!(symbolizer);
  reference._ldr = { Type: 'POLYGON', Fields: ['A'], allocateSymbolizer: () => ({}) } as any;
  reference.disableServerCalls = true;
  reference.addRecordCA({ _QEL_ID: '1', GEOMETRY: 'POLYGON((0 0,0.001 0,0.001 0.002,0 0.002,0 0))' as any });
  const box = { xMin: 0, yMin: 0, xMax: 0.002, yMax: 0.002, width: 200, height: 200 };
  layer.scale({ ...box, latLongToPixel: (point) => point, pixelToLatLong: (pixel) => pixel });
  layer.setZoomLevel(17);
  const printed = new Promise<void>((resolve) => {
    // Set before init, so that the end of the drawing can't come before somebody listens.
    layer.onload = resolve;
  });
  layer.init(0);
  await printed;
  const canvas = layer.getCanvas()!;
  const alphaAt = (x: number) => canvas.getContext('2d')!.getImageData(x, 100, 1, 1).data[3];
  // The box spans 0.002 degrees over 200 pixels, so the polygon's 0.001 covers x from 0 to 100: 50
  // is inside, 150 outside. In the order of CSS the colour would be fully transparent, so the 255
  // also shows that its last pair isn't taken for alpha.
  expect([canvas.width, alphaAt(50), alphaAt(150)]).toEqual([200, 255, 0]);
});
