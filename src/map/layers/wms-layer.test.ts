/*
 * Runs `WmsLayer` on a sample map that is built anew before each test and removed after it. The
 * first two tests draw through a session opened with `startSession` and wait for images and events
 * to arrive. The others register a `SampleConnection`, which answers file searches from a script
 * and records what was asked. `layerOf` turns a layer's events into a list of texts, so that the
 * tests can compare their order as well as their number.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld } from '../../../dev/service/test-world.ts';
import { connect, elementOf, removeMap, SampleConnection, sampleMap } from '../../../testing/sample-map.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { SldBodyStyle } from '../../styles/style.ts';
import { addCallback } from '../facade/callbacks.ts';
import type { QelMap } from '../object/types.ts';
import { WmsLayer } from './wms-layer.ts';

let map: QelMap;

beforeEach(async () => {
  map = await sampleMap();
});
afterEach(() => {
  removeMap(map);
  vi.restoreAllMocks();
});

/** A layer whose events are written down. */
function layerOf(...names: string[]): { layer: WmsLayer; events: string[] } {
  const layer = new WmsLayer('Work', 'MX');
  // The layer has no map yet, so `addChild` attaches each reference at once, without a search for
  // style files.
  for (const name of names) layer.addChild(name, `Wrenford.Public.Property/${name}`);
  const events: string[] = [];
  for (const name of ['onStartValidate', 'onEndValidate', 'onDisplayComplete', 'onDrawStart'] as const) {
    // Events without a `success` flag are listed by name alone, others as in `onDisplayComplete
    // true`.
    layer.addCallback(name, (event?: any) =>
      events.push(event?.success === undefined ? name : `${name} ${event.success}`),
    );
  }
  return { layer, events };
}

/**
 * Queries the page on each call, so a replaced image shows up as a different element.
 */
const shownImage = () => document.querySelector<HTMLImageElement>('#Work_MAPLAYER img');

async function startSession(): Promise<{ connection: Connection; start: () => Promise<void> }> {
  const world = await openWorld();
  const connection = new Connection(`${world.address('').split('?')[0]}InitSession.aspx`, ['t0'], {
    ID: 'MX',
  });
  // `layerOf` gives its layers the connection id `MX`, so the connection is registered under that
  // key.
  Connections.MX = connection;
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  // Starting is left to the caller, so that a test can put a layer on the map before the session
  // exists.
  return { connection, start: () => new Promise((resolve) => connection.init(key, resolve)) };
}

test('the image of a view stays on its ground until that of the next view has come', async () => {
  await (await startSession()).start();
  const { layer, events } = layerOf('Parcels');
  map.addEntity(layer);
  await vi.waitFor(() =>
    expect(events).toEqual(['onStartValidate', 'onEndValidate', 'onDisplayComplete true']),
  );
  const first = shownImage()!;
  const box = () => first.getBoundingClientRect();
  expect(box()).toMatchObject({ x: 0, y: 0, width: 300, height: 200 });

  map.setView({ zoom: 18 });
  // The map tells of the change when the call has returned.
  await Promise.resolve();
  // The old image is stretched to twice its size about the map's centre: its corner moves to (300
  // - 600) / 2 = -150 and (200 - 400) / 2 = -100.
  expect(box()).toMatchObject({ x: -150, y: -100, width: 600, height: 400 });
  expect(first.src).toContain('GetMap.aspx');
  await vi.waitFor(() => expect(shownImage()).not.toBe(first));
  expect(shownImage()!.getBoundingClientRect()).toMatchObject({ x: 0, y: 0, width: 300, height: 200 });

  const second = shownImage()!;
  layer.refresh();
  expect(events.at(-1)).toBe('onDrawStart');
  // A refresh has begun, as the event just listed shows, but the old image must stay until its
  // successor has loaded; otherwise the map would flash empty.
  expect(shownImage()).toBe(second);
  await vi.waitFor(() => expect(shownImage()).not.toBe(second));

  // A style of this length fits into no address.
  const rule = '<DefaultSymbology><CssParameter name="Color">#ff112233</CssParameter></DefaultSymbology>';
  const body = `<StyledLayerDescriptor><FeatureTypeStyle>${rule}</FeatureTypeStyle><!--${'x'.repeat(20000)}--></StyledLayerDescriptor>`;
  layer._resourceReferences[0].attr('style', new SldBodyStyle(body));
  layer.refresh(true);
  // The `blob:` address shows that the image was loaded as data and then handed to the element,
  // not fetched by it from a `GetMap.aspx` address.
  await vi.waitFor(() => expect(shownImage()!.src).toMatch(/^blob:/));
});

test('a layer added before the session starts is drawn once it has', async () => {
  const { start } = await startSession();
  const { layer, events } = layerOf('Parcels');
  map.addEntity(layer);
  map.setView({ zoom: 16 });
  // Leaves time for a premature request to show itself; `srcUrl` keeps its initial empty text
  // until a request has been built.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(layer.srcUrl).toBe('');
  await start();
  await vi.waitFor(() => expect(events).toContain('onDisplayComplete true'));
  expect(layer.srcUrl).toContain('sld=Wrenford.ida%2FStyles%2FParcels%2FDefault.sld.xml');
  // Adding the layer and changing the view before the start lead to one request, not two.
  expect(events.filter((event) => event === 'onEndValidate')).toHaveLength(1);
});

test('a layer whose first reference is off shows nothing, and tells so', () => {
  connect(new SampleConnection());
  const { layer, events } = layerOf('A', 'B');
  // `draw` looks at the first reference only, so B, though still on, doesn't bring up an image.
  layer._resourceReferences[0].visibilityPreference = false;
  map.addEntity(layer);
  expect([layer.overlay, events]).toEqual([null, ['onStartValidate', 'onDisplayComplete true']]);
  expect(map.removeEntity(layer)).toBe(true);
  map.addEntity(layer);
  // Removal gives the layer a new set of observers, so the second adding no longer reaches the
  // callbacks from `layerOf`, and the count stays at two.
  expect(events).toHaveLength(2);
});

test('bare style names are looked for along the templates before the layer is added', async () => {
  const connection = connect(new SampleConnection());
  // Only paths under `Common/` exist, so the first template misses and the second one hits.
  connection.answers['BrowsePath.aspx'] = (_address, { SEARCH_PATTERN }) =>
    SEARCH_PATTERN.startsWith('Common/') ? { Files: { File: {} } } : { Files: {} };
  map.appSettings = elementOf(
    '<AppSettings><Styles><Style>$(LAYER_FOLDER)/$(LAYER_NAME)/$(FILE_NAME)</Style><Style>Common/$(FILE_NAME)</Style></Styles></AppSettings>',
  );
  const layer = new WmsLayer('Work', 'MX');
  layer.addChild('A', 'Acct.Public/A', 'Bold.sld');
  const added = vi.fn();
  map.addEntity(layer, added);
  // `addEntity` has returned, but the layer joins the map only after the style search.
  expect(map.qelLayers).toEqual([]);
  await vi.waitFor(() => expect(added).toHaveBeenCalledOnce());
  expect(connection.asked).toEqual(['Acct.Public/A/Bold.sld', 'Common/Bold.sld']);
  expect(layer._resourceReferences[0].attr('style').getStyleValue()).toBe('Common/Bold.sld');

  // A reference that comes later is attached, and drawn, when its style has been found.
  layer.addChild('B', 'Acct.Public/B', 'Thin.sld');
  const draw = vi.spyOn(layer, 'createLayer');
  layer.draw();
  // While the search runs, `draw` merely notes that it was called. Drawing now would give an image
  // without B.
  expect([layer._resourceReferences.length, draw.mock.calls.length]).toEqual([1, 0]);
  await vi.waitFor(() => expect(draw).toHaveBeenCalledOnce());
  expect(layer._resourceReferences.map(({ id }) => id)).toEqual(['A', 'B']);

  const late = new WmsLayer('Late', 'MX');
  late.addChild('C', 'Acct.Public/C', 'Dotted.sld');
  const neverAdded = vi.fn();
  map.addEntity(late, neverAdded);
  expect(map.removeEntity(late)).toBe(true);
  await new Promise((resolve) => setTimeout(resolve, 30));
  // The callback comes once even for an adding that was cancelled, so its caller isn't left
  // waiting; only the layer stays off the map.
  expect([map.getQelLayerById('Late'), neverAdded.mock.calls.length]).toEqual([null, 1]);
});

/**
 * Both flags are set, which is the case in which the layer's zoom range spans all of its
 * references.
 */
const SHARED = `<Layer Class='Qel.Core.Layers.MapLayers.WmsLayer' Source='MX' GroupName='My &quot;work&quot;' ZIndex='7'>
  <Tag>Work</Tag><Opacity>0.5</Opacity><Visibility>FALSE</Visibility><ShowInLegend>false</ShowInLegend>
  <LayerResources ShowVisibleOnly='true' ShareProperties='true'>
    <Resource Name='Acct/A' Class='Worker'><Tag>A</Tag><LegendImage>a.png</LegendImage></Resource>
    <Resource Name='Acct/B'><Tag>B</Tag><MaxZoomInLimit renderOutsideZoom='true'>3557</MaxZoomInLimit></Resource>
  </LayerResources></Layer>`;

test('a layer reads its element and writes the same settings', () => {
  connect(new SampleConnection());
  const layer = new WmsLayer(elementOf(SHARED));
  expect(layer).toMatchObject({
    id: 'Work',
    connectionId: 'MX',
    groupName: 'My "work"',
    groupID: 'Mywork',
    zIndex: 7,
    opacity: 0.5,
    visibility: false,
    showInLegend: false,
    legendImage: 'a.png',
    showVisibleOnly: true,
  });
  // `Worker` names no class of references, so the layer falls back to its usual one.
  expect(layer._resourceReferences.every((reference) => reference instanceof ResourceReference)).toBe(true);
  expect(WmsLayer._domToDict(elementOf('<Layer><GroupName>G</GroupName></Layer>'))).toEqual({
    groupName: 'G',
    groupID: null,
  });

  layer._staticZIndex = true;
  const again = new WmsLayer(elementOf(layer.toXml()));
  // The z-index is cut from both texts, so the comparison covers the other settings only.
  expect(again.toXml().replace(" ZIndex='7'", '')).toBe(layer.toXml().replace(" ZIndex='7'", ''));
  expect(new WmsLayer('Empty', 'MX').toXml()).toBe('');
});

test('references that share their settings change together, each within its own zoom levels', () => {
  connect(new SampleConnection());
  const layer = new WmsLayer(elementOf(SHARED));
  const [a, b] = layer._resourceReferences;
  // The change reaches B through the `onPropertyChange` callback that loading attached to each
  // reference.
  a.attr('filter', 'X = 1');
  expect(b.filter).toBe('X = 1');
  a.attr('style', 'Acct/New.sld');
  expect(b.attr('style').getStyleValue()).toBe('Acct/New.sld');
  layer.attr('zoomRange', { min: 18, max: 20 });
  // The range is clipped to what each reference allows: A keeps 18 to 20, while B's limits miss it
  // and give 0 to 0, which means nowhere. The layer's own range skips B, so it is again 18 to 20.
  // Zoom ranges aren't copied between such references, or A's would overwrite B's.
  expect([a.zoomRange, b.zoomRange, layer.attr('zoomRange')]).toEqual([
    { min: 18, max: 20 },
    { min: 0, max: 0 },
    { min: 18, max: 20 },
  ]);
});

test('a layer that enters or leaves the legend is announced anew', () => {
  connect(new SampleConnection());
  const { layer } = layerOf('A');
  map.addEntity(layer);
  const told: string[] = [];
  for (const name of ['layerremoved', 'layeradded'] as const) {
    addCallback(map, name, (event) => told.push(`${name} ${event.layer.showInLegend}`));
  }
  const changes = vi.fn();
  layer.addCallback('onPropertyChange', changes);
  layer.attr('showInLegend', false);
  // The removal is told before the value is written and the adding after it, so listeners still
  // see the old value in the first event.
  expect(told).toEqual(['layerremoved true', 'layeradded false']);
  layer.attr('groupName', 'A b');
  // Writing the group name also sets `groupID`, the name without its space, and that change is
  // told first.
  expect(changes.mock.calls.map(([{ property, val }]) => [property, val])).toEqual([
    ['showInLegend', false],
    ['groupID', 'Ab'],
    ['groupName', 'A b'],
  ]);
});
