/*
 * Runs streamed layers in a real browser page against a test service, and judges them by pixels on
 * the canvas, hits of a search and the endings that a layer announces. Each test gets a fresh map,
 * service world and connection, puts a layer on the map, waits for its first ending, and then
 * pans, edits, filters or breaks something. Small helpers turn a place on the map into an opacity
 * or into records. Since drawing goes on after an ending, pixel checks mostly poll, while hits are
 * often checked at once to prove that an answer needed no waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { copyToDevice } from '../../../testing/device-copy.ts';
import { elementOf, removeMap, sampleMap } from '../../../testing/sample-map.ts';
import { inOperationGroup } from '../../edits/operation-groups.ts';
import { discardEdits, sendEdits } from '../../edits/queue/waiting-edits.ts';
import { Connection } from '../../foundation/connection/remote-connection.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { loadPlanarLibrary } from '../../geometry/planar/planar.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Hit } from '../../map/selection/hits.ts';
import { LocalConnection } from '../../offline/connection/local-connection.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { StringRowAction } from '../../records/row-actions.ts';
import { forgetStyleRules } from '../../styles/style-rules.ts';
import '../../drawing/names.ts';
import '../../edits/names.ts';
import '../../styles/names.ts';
import '../names.ts';
import { BucketCache } from '../bucket-cache.ts';
import { type BucketRow, rowsOf } from '../bucket-row.ts';
import type { SFLResourceReference } from '../reference/sfl-resource-reference.ts';
import { MARGIN } from './canvas-overlay.ts';
import { SFLHiLiteLayer } from './hilite-layer.ts';
import { StreamingFeatureLayer } from './streaming-feature-layer.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';
const STYLES = 'Wrenford.Public.Property/Styles/Parcels';

let map: QelMap;
let world: TestWorld;

// The registries are module-wide, so what an earlier test left in them is emptied before the new
// connection takes its place. The connection is started last, with a key that the service itself
// hands out, and a failed start rejects and fails the test here.
beforeEach(async () => {
  map = await sampleMap();
  world = await openWorld();
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0]);
  for (const key of Object.keys(Resources)) delete Resources[key];
  forgetStyleRules();
  Connections.MX = connection;
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, {}, reject));
});
// Layers go before the map they stand on, and over a copy of the list, so that removing them can't
// disturb the loop. Edits still waiting are thrown away, as the next test's layers would show them
// too.
afterEach(() => {
  for (const layer of [...map.qelLayers]) map.removeEntity(layer);
  removeMap(map);
  discardEdits();
  delete Connections.MX;
  delete Connections.LOCAL;
  vi.restoreAllMocks();
});

/**
 * What "onDisplayComplete" tells. An `error` can come with `success` true: nothing failed, but
 * there is a reason why nothing is shown, such as the zoom.
 */
interface Ending {
  success: boolean;
  error: string | null;
}

/**
 * Builds a layer that isn't on the map yet. The callback is registered before anybody can add the
 * layer, so `endings` holds the endings from the first one on, in their order, and tests count on
 * its indexes.
 */
function parcels(style = 'Chosen'): { layer: StreamingFeatureLayer; endings: Ending[] } {
  const layer = new StreamingFeatureLayer(
    elementOf(`<Layer Class="Qel.Layer.StreamingFeatureLayer" Source="MX"><Tag>Parcels</Tag><LayerResources>
      <Resource Name="${PARCELS}"><Tag>ParcelsReference</Tag><ZoomOutLimit>14228</ZoomOutLimit>
      <Style Class="Qel.Core.Drawing.SldStyle">${STYLES}/${style}.sld.xml</Style></Resource>
      </LayerResources></Layer>`),
    'MX',
  );
  const endings: Ending[] = [];
  layer.addCallback('onDisplayComplete', ({ success, error }) => endings.push({ success, error }));
  return { layer, endings };
}

/** What the page shows of a layer, as a canvas that can be read. */
function pictureOf(layer: StreamingFeatureLayer): CanvasRenderingContext2D {
  const shown = layer.getCanvas()!;
  const copy = document.createElement('canvas');
  // The size has to be set before the drawing, because setting it empties a canvas.
  Object.assign(copy, { width: shown.width, height: shown.height });
  const context = copy.getContext('2d')!;
  context.drawImage(shown, 0, 0);
  return context;
}

/** The opacity on screen at a pixel of the map: 64 within a chosen parcel. */
function opacityAt(layer: StreamingFeatureLayer, x: number, y: number): number {
  const canvas = layer.getCanvas()!;
  const box = canvas.getBoundingClientRect();
  // The canvas may have more or fewer pixels than its box on the page, as with a dense screen or a
  // stretched picture. With 556 pixels in a box 556 wide that starts at -128, x = 150 is read from
  // column 278; with 1112 pixels in the same box it is column 556.
  const scale = canvas.width / box.width;
  return pictureOf(layer).getImageData((x - box.left) * scale, (y - box.top) * scale, 1, 1).data[3];
}

function paintedPixels(layer: StreamingFeatureLayer): number {
  const { width, height } = layer.getCanvas()!;
  const pixels = pictureOf(layer).getImageData(0, 0, width, height).data;
  // The data holds four bytes for a pixel and the fourth is its opacity, so a pixel counts once,
  // however faint it is.
  return pixels.filter((value, i) => i % 4 === 3 && value > 0).length;
}

/**
 * Asks the first reference as a tap on the map would, with no more of an event than its place. The
 * list is returned right after the question, so callers see just the hits that are answered
 * synchronously, from records already loaded.
 */
const hitsAt = (layer: StreamingFeatureLayer, x: number, y: number): Hit[] => {
  const found: Hit[] = [];
  const question = { map, e: { xy: { x, y } } } as any;
  layer.getResourceReferences()[0].search!(question, (_question, hits) => found.push(...hits));
  return found;
};

/** A pixel of the map that lies well within a parcel. */
function middleOf({ record }: Hit): [number, number] {
  // The middle of the bounding box, which suits parcels of a compact shape; in a strongly bent one
  // it could lie outside. `x` is the longitude and `y` the latitude.
  const { x, y } = (record as BucketRow).GEOMETRY!.getBounds().getCenter();
  const pixel = map.tryLocationToPixel({ latitude: y, longitude: x } as any, 0)!;
  return [Math.round(pixel.x), Math.round(pixel.y)];
}

/**
 * Values are set one by one in the order of the object, with `_QEL_ID` as the key column. A field
 * that isn't given stays unset, which is how the tests make edits that tell only part of a record.
 */
function recordWith(values: object): Record {
  const record = new Record(['_QEL_ID'], PARCELS);
  for (const [name, value] of Object.entries(values)) record.val(name, value);
  return record;
}

/**
 * Tries a grid of 15 places, column by column, and takes the first hit. Without any hit the result
 * is undefined in spite of its type, so the buckets have to be there before it is called.
 */
function anyHit(layer: StreamingFeatureLayer): Hit {
  const places = [30, 90, 150, 210, 270].flatMap((x) => [30, 80, 130].map((y) => [x, y]));
  return places.flatMap(([x, y]) => hitsAt(layer, x, y))[0];
}

test('parcels are drawn, stay on their ground while the map moves, and answer a tap without a request', async () => {
  const { layer, endings } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toEqual([{ success: true, error: null }]));
  const hit = anyHit(layer);
  expect(hit.record).toMatchObject({ _qel_visible: true, _GEO_TYPE: 3 });
  const [x, y] = middleOf(hit);
  await vi.waitFor(() => expect(opacityAt(layer, x, y)).toBe(64));

  // Watched only from here on, so that the requests of the first drawing don't count.
  const requests = vi.spyOn(Connections.MX, 'getJson');
  const width = () => layer.getCanvas()!.getBoundingClientRect().width;
  // One level up from 17 doubles the scale. The picture is 300 pixels of map with 128 of margin on
  // either side, 556 in all, and is 1112 wide while stretched.
  map.setView({ zoom: 18 });
  await Promise.resolve();
  // Half a second later the new zoom is drawn; until then the same picture is stretched.
  expect(width()).toBe(2 * (300 + 256));
  await vi.waitFor(() => expect(endings).toHaveLength(2));
  expect(width()).toBe(300 + 256);
  // The very same object, not just an equal one: the record comes out of the bucket that was
  // loaded before the zoom.
  expect(hitsAt(layer, ...middleOf(hit))[0].record).toBe(hit.record);
  expect(requests.mock.calls.filter(([page]) => !/GetDD|GetQuery/.test(String(page)))).toEqual([]);
});

test('the view is drawn before its margin, and after pans only what is missing; the picture is as if all were new', async () => {
  const { layer, endings } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  // Parcels are outlines, so the number of calls of `lineTo` measures how much was drawn.
  const vertices = vi.spyOn(CanvasRenderingContext2D.prototype, 'lineTo');
  let drawnAtEnd = 0;
  // Keeps the count at the moment when the view is announced as complete. What is drawn in the
  // margins comes later and shows up only in the final count.
  layer.addCallback('onDisplayComplete', () => {
    drawnAtEnd = vertices.mock.calls.length;
  });
  // Does the work and waits until the margins are done as well. The ending comes when the view is
  // full; then `_drawMargins` empties `margins` and raises `handed`, so the wait for the empty
  // list must precede the one for `finished` to reach `handed`. The last pause leaves time for the
  // finished canvas to be shown.
  const endOf = async (work: () => void) => {
    const count = endings.length;
    vertices.mockClear();
    work();
    await vi.waitFor(() => expect(endings.length).toBeGreaterThan(count));
    await vi.waitFor(() => expect(layer._round).toMatchObject({ margins: [] }));
    await vi.waitFor(() => expect(layer._round!.finished).toBe(layer._round!.handed));
    await new Promise((resolve) => setTimeout(resolve, 50));
    const { width, height } = layer.getCanvas()!;
    const { data } = pictureOf(layer).getImageData(0, 0, width, height);
    return { data, drawn: vertices.mock.calls.length };
  };
  // Pixel 150, 100 is the middle of the map, so `shift(30, 0)` moves the view 30 pixels to the
  // east.
  const shift = (across: number, down: number) => {
    const center = map.tryPixelToLocation({ x: 150 + across, y: 100 + down }, 0)!;
    map.setView({ center });
  };
  const near = await endOf(() => shift(30, 0));
  // A pan of 30 pixels stays within the 128 of margin that were drawn before. The view is
  // therefore complete without a single line, and only the new strip of margin costs anything.
  expect(drawnAtEnd).toBe(0);
  expect(near.drawn).toBeGreaterThan(0);
  // The next pan interrupts the drawing.
  const moved = await endOf(() => {
    // Together the pans go 10 pixels left and 35 down. The second comes from a timer, so it
    // arrives while the work of the first may still be under way.
    shift(-20, 45);
    setTimeout(() => shift(10, -10));
  });
  const fresh = await endOf(() => layer.refresh());
  expect(drawnAtEnd).toBeLessThan(fresh.drawn);
  expect(moved.drawn).toBeLessThan(fresh.drawn / 2);
  // Compares opacity alone and ignores differences up to 16 of 255, as edges may be smoothed a
  // little differently where kept and new parts meet. Fewer than one pixel in 500 may differ by
  // more.
  const differing = fresh.data.filter((value, i) => i % 4 === 3 && Math.abs(value - moved.data[i]) > 16);
  expect(differing.length).toBeLessThan(fresh.data.length / 4 / 500);
  // What has changed is never kept.
  const [reference] = layer._resourceReferences;
  // No parcel has this use, so a picture that was wrongly kept would still be on show after the
  // pan. `_isDrawnValid` compares lists of rows by identity, and a list that the cache has
  // replaced makes the old picture worthless.
  reference.attr('filter', "LAND_USE = 'None'");
  shift(5, 5);
  await vi.waitFor(() => expect(layer.overlay!.element.checkVisibility()).toBe(false));
});

test('once the device holds the parcels, they are drawn from there, with what has changed', async () => {
  const database = openDatabase('streamed');
  await copyToDevice(Connections.MX, PARCELS, database, 'parcels');
  const { layer, endings } = parcels();
  layer.getResourceReferences()[0].attr('filter', "LAND_USE <> 'Park'");
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  // The place is picked while the service still answers, and serves as the fixed point for the
  // checks that follow.
  const [x, y] = middleOf(anyHit(layer));

  const local = new LocalConnection({ name: 'streamed' }, Connections.MX);
  Connections.LOCAL = local;
  await vi.waitFor(() => expect(local.isReady()).toBe(true));
  // From here on the service is out of reach, so whatever appears must have come from the device.
  await world.control({ offline: true });
  const resource = layer._resourceReferences[0].getResource()!;
  resource.setConnectionId('LOCAL');
  // The new label exists only in the database, which tells records from there apart from those
  // loaded before. Writing by SQL goes past the resource, so the change has to be announced by
  // hand afterwards.
  await database.transaction((transaction) => transaction.execute("UPDATE parcels SET LABEL = 'new'"));
  resource.notify('recordChanged', [], 'Insert', true);
  await vi.waitFor(() => expect(endings.at(-1)).toEqual({ success: true, error: null }));
  // There may be no hit at all while the records are read again, hence the optional access.
  await vi.waitFor(() => expect(hitsAt(layer, x, y)[0]?.record).toMatchObject({ LABEL: 'new' }));
  await vi.waitFor(() => expect(opacityAt(layer, x, y)).toBe(64));

  const { record } = hitsAt(layer, x, y)[0];
  inOperationGroup('Edit', () => resource.removeRecord(recordWith({ _QEL_ID: record._QEL_ID })));
  await vi.waitFor(() => expect(hitsAt(layer, x, y)).toEqual([]));
  // Finds the row only as long as it is active. An empty answer therefore fits both a deleted row
  // and one whose status has changed.
  const isActive = "SELECT _QEL_ID FROM parcels WHERE _QEL_ID = ? AND _STATUS = 'Active'";
  await vi.waitFor(async () => expect(await database.read(isActive, [record._QEL_ID as string])).toEqual([]));
});

test('a bucket that is lost leaves the others on show, and is asked for again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { layer, endings } = parcels();
  // With so many failures in store, the first ending is certain to be one of them, however often
  // the layer asks again.
  await world.control({ fail: { page: 'GetQuery.aspx', message: 'Busy', times: 99 } });
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings[0]).toEqual({ success: false, error: 'Retry search.' }));
  await world.control({ mend: true });
  // Nothing touches the layer after the service is mended; its own retry has to bring the buckets.
  // The last ending is checked, since further failed ones may have come in between.
  await vi.waitFor(() => expect(endings.at(-1)).toEqual({ success: true, error: null }));
});

test('a picture that the device has no memory for is shown as soon as it has', async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
  const making = vi.spyOn(window, 'createImageBitmap').mockRejectedValue(new DOMException('No memory'));
  const { layer } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(complaints).toHaveBeenCalled());
  // No pan or refresh follows, so the picture can only come from a new attempt of the layer
  // itself.
  making.mockRestore();
  await vi.waitFor(() => expect(paintedPixels(layer)).toBeGreaterThan(0));
});

test('canvases that the phone has taken away while another app was in front are drawn anew', async () => {
  // The spy lets the calls through and is used just to get hold of the canvases that pictures were
  // made of, which the layer doesn't hand out.
  const pictures = vi.spyOn(window, 'createImageBitmap');
  const { layer, endings } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  const [x, y] = middleOf(anyHit(layer));
  await vi.waitFor(() => expect(opacityAt(layer, x, y)).toBe(64));
  for (const [canvas] of pictures.mock.calls as unknown as [HTMLCanvasElement][]) {
    // Resetting the context wipes the pixels as a real loss would, and the event that the browser
    // would send is sent by hand.
    canvas.getContext('2d')!.reset();
    canvas.dispatchEvent(new Event('contextrestored'));
  }
  await vi.waitFor(() => expect(endings).toHaveLength(2));
  await new Promise(requestAnimationFrame);
  expect(opacityAt(layer, x, y)).toBe(64);
});

test('the end says why nothing is on show', async () => {
  const { layer, endings } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  // Zoom 12 is too far out for the limit in the layer's XML. That is no failure, so `success`
  // stays true, and the overlay is dropped together with its canvas.
  map.setView({ zoom: 12 });
  await vi.waitFor(() => expect(endings[1]).toEqual({ success: true, error: 'Zoom in to view results.' }));
  expect(layer.getCanvas()).toBeNull();
  map.setView({ zoom: 17 });
  await vi.waitFor(() => expect(endings[2]).toEqual({ success: true, error: null }));
  // The northern edge stands in `yMin`, so this box covers 0 to 1 degree both ways. The view near
  // longitude -98.12 begins west of `xMin` and counts as out of bounds.
  layer.setViewBounds({ xMin: 0, xMax: 1, yMin: 1, yMax: 0 });
  layer.refresh();
  // Checked without waiting: style and description are known by now, so `_prepare` calls back at
  // once and the refresh ends before it returns.
  expect(endings[3]).toEqual({ success: true, error: 'Layer is out of bounds.' });
  layer.getResourceReferences()[0].attr('visibilityPreference', false);
  layer.refresh();
  expect(endings[4]).toEqual({ success: true, error: 'Layer is not visible.' });
  expect(hitsAt(layer, 150, 100)).toEqual([]);
});

test('a highlight layer shows the records that it is given at once, and no others', async () => {
  const layer = new SFLHiLiteLayer(
    elementOf(`<Layer Source="MX"><Tag>Hilite</Tag><LayerResources><Resource Name="${PARCELS}">
      <Style Class="Qel.Core.Drawing.SldStyle">${STYLES}/Chosen.sld.xml</Style></Resource></LayerResources></Layer>`),
    'MX',
  );
  map.addEntity(layer);
  const [reference] = layer._resourceReferences;
  // The style rules have to be there first, as later checks expect that no request is made.
  await vi.waitFor(() => expect(reference._ldr).toBeTruthy());
  const requests = vi.spyOn(Connections.MX, 'getJson');
  // Hands over one square, 0.0002 degrees wide, about 19 pixels at zoom 17. From -98.1201 it
  // reaches to -98.1199 and covers the middle of the map at -98.12; from -98.1206 it ends at
  // -98.1204 and misses it.
  const show = (west: number, resourceName: string) => {
    const record = new Record(['_QEL_ID'], resourceName);
    const [left, right] = [west, west + 0.0002];
    record.val('_QEL_ID', `${west}`);
    record.val(
      'GEOMETRY',
      `POLYGON((${left} 38.4199,${right} 38.4199,${right} 38.4201,${left} 38.4201,${left} 38.4199))`,
    );
    const records = new RecordSet(['_QEL_ID']);
    records.setRecord(record);
    layer.handlerlsfound(records);
  };
  // The name of the resource is matched regardless of its case.
  show(-98.1201, PARCELS.toUpperCase());
  await vi.waitFor(() => expect(opacityAt(layer, 150, 100)).toBe(64));
  const isOnShow = () => layer.overlay!.element.checkVisibility();
  expect(isOnShow()).toBe(true);
  show(-98.1206, PARCELS);
  // The new records replace the former ones instead of joining them, so the middle is empty at
  // once.
  expect(hitsAt(layer, 150, 100)).toEqual([]);
  // An edit of another parcel is nothing that is to be marked.
  const other = new Record(['_QEL_ID'], PARCELS);
  other.val('_QEL_ID', 'other');
  other.val('GEOMETRY', readWkt('POINT(-98.12 38.42)'));
  inOperationGroup('Edit', () => reference.getResource()!.addRecord(other));
  expect(reference.getDataManager().getCatchAll().Response.Results.totalRecords).toBe(1);
  requests.mockClear();
  // Records of another resource aren't shown, yet they still take away what was marked before: the
  // total falls to 0.
  show(-98.1201, 'Another/Resource');
  expect(reference.getDataManager().getCatchAll().Response.Results.totalRecords).toBe(0);
  expect(requests).not.toHaveBeenCalled();
  // An empty canvas would be copied for every frame of a pan.
  await vi.waitFor(() => expect(isOnShow()).toBe(false));
  show(-98.1201, PARCELS);
  await vi.waitFor(() => expect(isOnShow()).toBe(true));
  // Where the date line is in view, they stand in their place too.
  show(-98.1201, 'Another/Resource');
  await vi.waitFor(() => expect(isOnShow()).toBe(false));
  // The square from 179.9998 ends exactly at 180 degrees, and the margin of the view reaches
  // beyond it.
  map.setView({ center: new (mapControl().Location)(38.42, 179.9999) });
  show(179.9998, PARCELS);
  await vi.waitFor(() => expect(isOnShow()).toBe(true));
  expect(opacityAt(layer, 150, 100)).toBe(64);
  // The class is written although the XML that the layer was made from named none.
  expect(layer.toXml()).toContain("<Layer Class='Qel.Layer.SFLHiLiteLayer' Source='MX'>");
});

test('an edited record shows its new form before the service has answered', async () => {
  const { layer, endings } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  const hit = anyHit(layer);
  const [x, y] = middleOf(hit);
  const [reference] = layer._resourceReferences;
  const resource = reference.getResource()!;
  await vi.waitFor(() => expect(resource.getMetadata()).toBeTruthy());
  // A copy of the parcel moved east by so many degrees. In the text of a geometry only a longitude
  // is followed by a space, a latitude by a comma or bracket, so the pattern leaves latitudes
  // alone.
  const recordAt = (shift: number) => {
    const record = new Record(['_QEL_ID'], PARCELS);
    for (const [name, value] of Object.entries(hit.record)) record.val(name, value);
    const wkt = String(hit.record.GEOMETRY).replace(/-?\d+\.\d+ /g, (text) => `${Number(text) + shift} `);
    record.val('GEOMETRY', readWkt(wkt));
    return record;
  };
  const edit = (work: () => void) => inOperationGroup('Edit', work);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await world.control({ offline: true });
  const SHIFT = 0.0005;
  // At zoom 17 the world is 256 * 2^17 = 33,554,432 pixels wide, so 0.0005 degrees are about 47
  // pixels.
  const pixels = (SHIFT / 360) * 256 * 2 ** 17;
  // Looks for the key and not just for any hit, because a neighbouring parcel lies at the place as
  // well.
  const isAt = (place: number) =>
    hitsAt(layer, place, y).some(({ record }) => record._QEL_ID === hit.record._QEL_ID);
  expect([isAt(x), isAt(x + pixels)]).toEqual([true, false]);

  // Given as it stands and outside an operation group, so that the edit after it meets a record
  // that the resource already has.
  resource.addRecord(recordAt(0), null, null, false);
  edit(() => resource.addRecord(recordAt(SHIFT)));
  expect([isAt(x), isAt(x + pixels)]).toEqual([false, true]);
  await vi.waitFor(() => expect(opacityAt(layer, x + pixels, y)).toBeGreaterThan(0));
  // Another filter empties the cache, but the service could not bring the edit.
  reference.attr('filter', "LAND_USE = 'Residential'");
  layer.refresh();
  expect(isAt(x + pixels)).toBe(true);
  edit(() => resource.removeRecord(recordAt(SHIFT)));
  expect([isAt(x), isAt(x + pixels)]).toEqual([false, false]);
});

test('edits that the service does not have are shown by a new layer too, unless its filter leaves them out', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Sending fails throughout the test, so the edits stay in the queue and the service never learns
  // of them.
  await world.control({ fail: { page: 'Transaction.aspx', cut: 'before', times: 999 } });
  const former = parcels();
  map.addEntity(former.layer);
  await vi.waitFor(() => expect(former.endings).toHaveLength(1));
  const places = [30, 90, 150, 210, 270].flatMap((x) => [30, 80, 130].map((y) => [x, y]));
  const hits = places.flatMap(([x, y]) => hitsAt(former.layer, x, y));
  // Neighbouring places of the grid often hit the same parcel; the map leaves one hit for each
  // key. The test needs at least three different parcels.
  const byKey = new Map(hits.map((hit) => [hit.record._QEL_ID, hit]));
  const [renamed, deleted, moved] = [...byKey.values()].map((hit) => ({
    key: hit.record._QEL_ID,
    place: middleOf(hit),
    geometry: hit.record.GEOMETRY,
    type: hit.record._GEO_TYPE,
  }));
  const keysAt = (layer: StreamingFeatureLayer, [x, y]: [number, number]) =>
    hitsAt(layer, x, y).map(({ record }) => record._QEL_ID);

  const resource = former.layer._resourceReferences[0].getResource()!;
  const recordOf = (key: unknown, values: object) => recordWith({ _QEL_ID: key, ...values });
  const update = (record: Record) => {
    resource.addRecord(record.clone(), null, null, false);
    resource.addRecord(record);
  };
  inOperationGroup('Edits', () => {
    // Forms save no geometry.
    update(recordOf(renamed.key, { LABEL: 'New name' }));
    // The places are passed on: the moved record takes the ground of the deleted one, and the new
    // record the ground that the moved one left. Each place thus shows whether the old record is
    // gone and the right one has come.
    update(recordOf(moved.key, { LABEL: 'Moved', GEOMETRY: deleted.geometry }));
    resource.removeRecord(recordOf(deleted.key, {}));
    resource.addRecord(recordOf('new', { LABEL: 'Drawn', GEOMETRY: moved.geometry }));
  });
  const expectEdits = (layer: StreamingFeatureLayer) => {
    expect(hitsAt(layer, ...renamed.place)[0].record).toMatchObject({ LABEL: 'New name' });
    expect(keysAt(layer, deleted.place)).toEqual([moved.key]);
    // The service knows what the edit doesn't tell.
    expect(hitsAt(layer, ...deleted.place)[0].record._GEO_TYPE).toBe(moved.type);
    expect(keysAt(layer, moved.place)).toEqual(['new']);
  };
  expectEdits(former.layer);

  // Leaving the map clears the layer's cache, so the second layer starts from what the service
  // knows and has to add the waiting edits by itself.
  map.removeEntity(former.layer);
  const { layer, endings } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  expectEdits(layer);

  layer._resourceReferences[0].attr('filter', "LABEL <> 'Moved' AND LABEL <> 'New name'");
  layer.refresh();
  await vi.waitFor(() => expect(endings).toHaveLength(2));
  // The filter judges the edited values: "New name" and "Moved" drop out, and the deleted parcel
  // doesn't return to its ground. Only "Drawn" passes.
  expect([renamed, deleted, moved].map(({ place }) => keysAt(layer, place))).toEqual([[], [], ['new']]);

  // The filter goes first. Discarding the edits must then bring the former parcels back without a
  // refresh.
  layer._resourceReferences[0].attr('filter', '');
  discardEdits();
  await vi.waitFor(() => expect(keysAt(layer, deleted.place)).toEqual([deleted.key]));
  expect(keysAt(layer, moved.place)).toEqual([moved.key]);
});

test('once the service has an edit, it tells the record, and what it filled in is fetched', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await world.control({ fail: { page: 'Transaction.aspx', cut: 'before', times: 999 } });
  const { layer, endings } = parcels();
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  const [reference] = layer._resourceReferences;
  const resource = reference.getResource()!;
  const hit = anyHit(layer);
  const place = middleOf(hit);
  const labels = () => hitsAt(layer, ...place).map(({ record }) => record.LABEL);
  const edit = (values: object) => inOperationGroup('Edit', () => resource.addRecord(recordWith(values)));
  const edited = { _QEL_ID: hit.record._QEL_ID, LABEL: 'Mine' };
  resource.addRecord(recordWith(edited), null, null, false);
  edit(edited);
  const geometry = `${hit.record.GEOMETRY}`;
  // Two new records on the ground of the edited parcel, each with a row action whose value is
  // still to be filled in. Their keys are made of session and sequence, `here_1` and `here_2`.
  for (const sequence of ['1', '2']) {
    const action = new StringRowAction({ value: 'By the service' });
    const origin = { _SESSIONID: 'here', _RECSEQ: sequence, _QEL_ID: `here_${sequence}` };
    edit({ ...origin, LABEL: `New ${sequence}`, GEOMETRY: geometry, _QEL_ROW_ACTION: [action] });
  }
  // The new records aren't on show yet, while the plain edit is.
  expect(labels()).toEqual(['Mine']);

  await world.control({ mend: true });
  await sendEdits();
  // Sorted, because the order of hits at one place is no part of what is tested.
  await vi.waitFor(() => expect(labels().sort()).toEqual(['Mine', 'New 1', 'New 2']));

  // Somebody else goes on with it.
  const { versionId } = Connections.MX.getTransactionClient() as any;
  // Sent straight to the service and past the resource, so the layer hears nothing of it. That is
  // why the cache is cleared by hand, and "Theirs" must then win over the label edited here.
  const xml = `<Request versionId="${versionId}"><Update resource="${PARCELS}"><Row _QEL_ID="${edited._QEL_ID}" LABEL="Theirs"/></Update></Request>`;
  await world.ask('Transaction.aspx', { xml });
  layer.clearCache();
  layer.refresh();
  await vi.waitFor(() => expect(labels().sort()).toEqual(['New 1', 'New 2', 'Theirs']));
});

test.each([
  ['known here', "YEAR_BUILT >= 3000 AND LAND_USE <> ''"],
  ['that only the service can judge', 'ABS(YEAR_BUILT) >= 3000'],
])('an edit brings a record under a filter %s, and numbers stay numbers', async (_kind, filter) => {
  // A layer without a filter finds the parcel, as the filtered one starts out empty: no building
  // is from the year 3000 or later.
  const whole = parcels();
  map.addEntity(whole.layer);
  await vi.waitFor(() => expect(whole.endings).toHaveLength(1));
  const hit = anyHit(whole.layer);
  const place = middleOf(hit);
  map.removeEntity(whole.layer);

  const { layer, endings } = parcels();
  layer._resourceReferences[0].attr('filter', filter);
  layer._resourceReferences[0].attr('fields', '_QEL_ID,_CFTID,GEOMETRY,_GEO_TYPE,YEAR_BUILT,LAND_USE');
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  const years = () => hitsAt(layer, ...place).map(({ record }) => record.YEAR_BUILT);
  expect(years()).toEqual([]);
  const resource = layer._resourceReferences[0].getResource()!;
  // The year is given as text, as a form would, and must come out as the number 3001. The former
  // record goes along as the second argument, with a year that the filter rejects.
  const change = (year: string) => {
    const known = { ...hit.record, LAND_USE: 'Residential', YEAR_BUILT: 1900 };
    const edited = recordWith({ _QEL_ID: hit.record._QEL_ID, YEAR_BUILT: year });
    inOperationGroup('Edit', () => resource.updateRecord(edited, recordWith(known)));
  };
  // Compared by identity at the end: had the edits emptied the whole cache, another object would
  // stand there.
  const kept = layer._resourceReferences[0].getDataManager().getCatchAll();
  change('3001');
  await vi.waitFor(() => expect(years()).toEqual([3001]));
  change('1950');
  await vi.waitFor(() => expect(years()).toEqual([]));
  // What had been loaded is there still.
  expect(layer._resourceReferences[0].getDataManager().getCatchAll()).toBe(kept);
});

test('a shape that goes back to its former place leaves none behind, whatever bucket it has come to', () => {
  const cache = new BucketCache();
  const bucket = (row: object) =>
    ({ Response: { Results: { Data: { Row: row }, totalRecords: 1 } } }) as never;
  // Row 7 lies in bucket 02 while the call names 01, and the tree knows only 01. The row must
  // still be found, taken out and returned.
  Object.assign(cache.buckets, { '01': bucket({ _QEL_ID: '1' }), '02': bucket({ _QEL_ID: '7' }) });
  cache.tree.updateTree('01', 'LD');
  expect(cache.removeRow('_QEL_ID', '7', '01')).toEqual({ _QEL_ID: '7' });
});

test('ground that is left out hides what lies there, and nothing else', async () => {
  await loadPlanarLibrary();
  const whole = parcels();
  map.addEntity(whole.layer);
  await vi.waitFor(() => expect(whole.endings).toHaveLength(1));
  const hits = [30, 90, 150, 210, 270].flatMap((x) =>
    [30, 80, 130].flatMap((y) => hitsAt(whole.layer, x, y)),
  );
  // The set works by identity of the records, which leaves one entry for a parcel hit at several
  // places.
  const [excluded, other] = [...new Set(hits.map(({ record }) => record as BucketRow))];
  map.removeEntity(whole.layer);
  const { layer, endings } = parcels();
  // A single point in the middle is enough to leave out the whole parcel, and its neighbour must
  // stay.
  layer._resourceReferences[0].exclusionGeometries = String(excluded.GEOMETRY!.getBounds().getCenter());
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toEqual([{ success: true, error: null }]));
  const found = [excluded, other].map((record) => hitsAt(layer, ...middleOf({ record } as never)).length);
  expect(found).toEqual([0, 1]);
});

test('records of a heat style become a coloured density', async () => {
  const { layer, endings } = parcels('Density');
  map.addEntity(layer);
  await vi.waitFor(() => expect(endings).toEqual([{ success: true, error: null }]));
  expect(paintedPixels(layer)).toBeGreaterThan(1000);
  // In a density no single record can be pointed at, so a search finds nothing.
  expect(hitsAt(layer, 150, 100)).toEqual([]);
});

test('every streamed layer of the sample map of land use shows all its records', async () => {
  const file = 'Wrenford.noor.Vantu/MapCompositions/Home.mc.v2.xml';
  const text = await (await fetch(world.address('GetFile.aspx', { file, outputFormat: 'xml' }))).text();
  const ofCounty = '[Class="Qel.Layer.StreamingFeatureLayer"]:not([GroupName="My work"])';
  const elements = [...elementOf(text).querySelectorAll(ofCounty)];
  // Without this, a selector that matches nothing would let the loop pass without a check.
  expect(elements.length).toBeGreaterThan(3);
  for (const element of elements) {
    const layer = new StreamingFeatureLayer(element, 'MX');
    const endings: Ending[] = [];
    layer.addCallback('onDisplayComplete', ({ success, error }) => endings.push({ success, error }));
    const [reference] = layer.getResourceReferences();
    // The farthest zoom at which the layer still draws, set before the layer is added so that its
    // first ending belongs to this view.
    map.setView({ zoom: reference.zoomRange.min });
    map.addEntity(layer);
    await vi.waitFor(() => expect(endings, layer.id).toEqual([{ success: true, error: null }]));
    expect(paintedPixels(layer), layer.id).toBeGreaterThan(500);
    const buckets = (reference as SFLResourceReference).getDataManager().getRenderedBuckets();
    // `idCache` holds the buckets of the present view only, so rows loaded for another view don't
    // count. Layers drawn as a density are exempt below.
    const hidden = Object.keys(layer.idCache)
      .flatMap((id) => rowsOf(buckets[id]))
      .filter((row) => !row._qel_visible);
    expect(reference.heatmap ? [] : hidden, layer.id).toEqual([]);
    map.removeEntity(layer);
  }
});

test('a resting map with the layers of the sample takes little more canvas memory than one picture of it', async () => {
  // Bound before the spy takes its place; otherwise the replacement would end up calling itself.
  const make = document.createElement.bind(document);
  const canvases: HTMLCanvasElement[] = [];
  vi.spyOn(document, 'createElement').mockImplementation((name: string) => {
    const element = make(name);
    if (element instanceof HTMLCanvasElement) canvases.push(element);
    return element;
  });
  const file = 'Wrenford.Public.Vantu/MapCompositions/Home.mc.v2.xml';
  const text = await (await fetch(world.address('GetFile.aspx', { file, outputFormat: 'xml' }))).text();
  const composition = text.replaceAll('$(ACCOUNT_NAME)', 'Wrenford').replaceAll('$(LOGIN_NAME)', 'ida');
  const layers = [
    ...elementOf(composition).querySelectorAll('[Class="Qel.Layer.StreamingFeatureLayer"]'),
  ].map((element) => new StreamingFeatureLayer(element, 'MX'));
  // Adds up the pixels of the canvases made so far, in units of one full picture: the map with its
  // margin on both sides, at the density of the screen. At density 2 such a unit has four times
  // the pixels. A canvas shrunk to nothing adds nothing.
  const picturesHeld = () => {
    const [width, height] = [map.getWidth() + 2 * MARGIN, map.getHeight() + 2 * MARGIN];
    const pixels = canvases.reduce((sum, canvas) => sum + canvas.width * canvas.height, 0);
    return pixels / (width * height * devicePixelRatio ** 2);
  };
  const complete = new Set<StreamingFeatureLayer>();
  for (const layer of layers) {
    layer.addCallback('onDisplayComplete', () => complete.add(layer));
    map.addEntity(layer);
  }
  // Two small moves make the layers draw again after their first view. The set is emptied before
  // each move, so endings from the view before don't count for it.
  for (const longitude of [-98.1202, -98.1204]) {
    complete.clear();
    map.setView({ center: { latitude: 38.42, longitude } as any });
    await vi.waitFor(() => expect(complete.size).toBe(layers.length));
  }
  // Polled, as canvases may be given back only some time after the last ending. The lower limit
  // makes sure that there is a picture at all.
  await expect.poll(picturesHeld).toBeLessThan(1.5);
  expect(picturesHeld()).toBeGreaterThan(1);
});
