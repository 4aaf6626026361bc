/*
 * Drives one StreamingDataManager through getDataDensity and judges it by what its layer callback
 * hears. The first tests run against a sample service with a real connection; most of the later
 * ones use holdService, which collects requests in a list so that a test decides when, in which
 * order and how each is answered. Answering a directory request makes the manager send its bucket
 * requests, which land in the same list, so the order of taking and answering matters. The manager
 * and the registered connection are shared state, and are cleaned up after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { removeMap, sampleMap } from '../../testing/sample-map.ts';
import { Connection } from '../foundation/connection/remote-connection.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { boxOfQuadkey } from '../geometry/earth/quadkeys.ts';
import { loadPlanarLibrary } from '../geometry/planar/planar.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import { type BucketRow, rowsOf, shapeOf } from './bucket-row.ts';
import { BucketSource } from './bucket-source.ts';
import { StreamingDataManager } from './data-manager.ts';
import type { ViewBox, ViewRequest } from './types.ts';

let manager: StreamingDataManager;

afterEach(() => {
  vi.useRealTimers();
  manager.closeWebWorker();
  // The registry belongs to the module, so a connection left here would still be found under MX by
  // the next test.
  delete Connections.MX;
});

/** What the layer hears, in short. */
interface News {
  key: string | null;
  /**
   * Null when the call brought no bucket, which differs from a bucket without rows.
   */
  ids: unknown[] | null;
  override: boolean;
  /**
   * The end signal as it stood at the moment of this call; entries already recorded don't change
   * later.
   */
  end: boolean;
  isNew: boolean;
  error: string | null;
}

/** A layer that looks at a box, and keeps what it hears. */
function lookAt(box: ViewBox, settings: Partial<ViewRequest> = {}, zoom = 17, cells = 1): News[] {
  const news: News[] = [];
  // The gaps skip bounds, centre and zoom; the positions have to match the order in which
  // dataCallback passes its arguments.
  const callback = (...[bucket, key, , override, , , end, isNew, error]: any[]) => {
    const ids = bucket && rowsOf(bucket).map(({ _QEL_ID }) => _QEL_ID);
    news.push({ key, ids, override, end, isNew: Boolean(isNew), error: error ?? null });
  };
  // The id is the same for each look, and callbacks are kept by layer id, so a new look replaces
  // the callback of the one before. The earlier list of news stops growing from then on, which
  // several tests rely on.
  const params = { id: 'layer', resourceName: 'Parcels', output: 'json', ...settings };
  const centre = { x: (box.xMin + box.xMax) / 2, y: (box.yMin + box.yMax) / 2 };
  // Only the number of ids counts here: with no application objects the limit is 450, so 451 cells
  // get a view refused.
  const ids = Array.from({ length: cells }, (_, i) => String(i));
  manager.getDataDensity(ids, box, centre, zoom, 1, 21, callback, params, null, null);
  return news;
}

// Against the sample county.

const TOWN = { xMin: -98.124, yMin: 38.418, xMax: -98.119, yMax: 38.424 };

async function connect(world: TestWorld): Promise<Connection> {
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  const connection = new Connection(world.address('InitSession.aspx').split('?')[0]);
  Connections.MX = connection;
  // Wraps the two callbacks of init, so that a failed start rejects and fails the test at once
  // instead of leaving it to wait.
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, {}, reject));
  return connection;
}

test.each([
  ['Wrenford.Public.Property/Parcels', 3],
  ['Wrenford.Public.Property/Addresses', 1],
  ['Wrenford.Public.Base/Streets', 2],
  ['Wrenford.Public.Base/Buildings', 3],
])('%s: a view gets every record that lies in it, once', async (resourceName, type) => {
  const world = await openWorld();
  await connect(world);
  manager = new StreamingDataManager('MX');
  const metadata = (await world.ask('BrowseLayers.aspx', { layers: resourceName })).Layers.Layer;
  const fields = '_QEL_ID,_CFTID,GEOMETRY,_GEO_TYPE,_X_COORD,_Y_COORD,LABEL';
  const news = lookAt(TOWN, { resourceName, metadata, output: null, fields });
  // Until the first call there is no last entry, hence the optional access; the checks below need
  // the complete view.
  await vi.waitFor(() => expect(news.at(-1)?.end).toBe(true));
  expect(news.filter(({ error }) => error)).toEqual([]);

  const found = news.flatMap(({ ids }) => ids ?? []);
  // A record that came with two buckets would make the set smaller than the list.
  expect(new Set(found).size).toBe(found.length);
  const { xMin, yMin, xMax, yMax } = TOWN;
  const geo = `POLYGON((${xMin} ${yMin},${xMax} ${yMin},${xMax} ${yMax},${xMin} ${yMax},${xMin} ${yMin}))`;
  const query = { datasource: resourceName, fields: '_QEL_ID,GEOMETRY', maxRecords: -1, geo };
  // A single row comes as a plain object and several as an array; wrapping and flattening gives a
  // list in both cases.
  const expected: BucketRow[] = [
    (await world.ask('GetByGeometry.aspx', query)).Response.Results.Data.Row,
  ].flat();
  // With an empty list the next check would pass whatever was found, and expected[0] below would
  // be missing.
  expect(expected.length).toBeGreaterThan(2);
  // Checked in one direction only, as buckets may reach beyond the view and bring more records
  // than the box holds.
  expect(found).toEqual(expect.arrayContaining(expected.map(({ _QEL_ID }) => _QEL_ID)));

  const rows = Object.values(manager.getHashTable()).flatMap(rowsOf);
  const row = rows.find(({ _QEL_ID }) => _QEL_ID === expected[0]._QEL_ID)!;
  const wholeShape = readWkt(String(expected[0].GEOMETRY))!;
  expect(row.GEOMETRY!.TYPE).toBe(wholeShape.TYPE);
  // Published files have six decimals.
  expect(row.GEOMETRY!.getBounds().xMin).toBeCloseTo(wholeShape.getBounds().xMin, 5);
  // A shape that was cut at the edge of a tile, or simplified, would as a rule differ in its
  // number of points.
  expect(row.GEOMETRY!.getPoints()).toHaveLength(wholeShape.getPoints().length);
  expect(row._GEO_TYPE).toBe(type);
  expect(shapeOf(row)!.shapes.boxes.length).toBeGreaterThan(0);
});

test('an ended session fails the buckets and is announced; with the next one they come', async () => {
  const world = await openWorld();
  const connection = await connect(world);
  manager = new StreamingDataManager('MX');
  const resourceName = 'Wrenford.Public.Base/Buildings';
  const metadata = (await world.ask('BrowseLayers.aspx', { layers: resourceName })).Layers.Layer;
  const look = () => lookAt(TOWN, { resourceName, metadata, output: null, fields: '_QEL_ID,_CFTID' });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The directory has answered by the time the session ends.
  await world.control({ fail: { page: 'pmx/', message: 'Busy', times: 99 } });
  // Takes the failure of the bucket files on its own, while the session is still valid, so that
  // the second look can be told apart from it.
  const first = look();
  await vi.waitFor(() => expect(first.at(-1)).toMatchObject({ end: true, error: 'Retry search.' }));
  // Mending first makes sure that the next failure comes from the ended session and not from the
  // busy page.
  await world.control({ mend: true, expire: true });
  const expired = vi.fn();
  // Has to be registered before the second look, since that look is what brings the expiry to
  // light.
  connection.sessionExpired.addCallback(expired);
  const second = look();
  await vi.waitFor(() => expect(second.at(-1)).toMatchObject({ end: true, error: 'Retry search.' }));
  expect(expired).toHaveBeenCalled();
  // The manager exists already and holds on to its connection, so registering a new one is
  // followed by handing it over.
  await connect(world).then((next) => manager.setConnectionObj(next));
  const third = look();
  await vi.waitFor(() => expect(third.at(-1)).toMatchObject({ end: true, error: null }));
  expect(third.flatMap(({ ids }) => ids ?? []).length).toBeGreaterThan(10);
});

test.each([
  ['elsewhere', 'https://elsewhere.test/', false],
  ['on the data service', null, true],
])('published buckets that lie %s get the session token: %s', async (_where, address, isToldTheToken) => {
  const { _candy: token } = await connect(await openWorld());
  const source = new BucketSource('MX');
  source.connection = Connections.getConnectionObject('MX', address) ?? null;
  // Replaced on the prototype because the source creates its worker itself; the message is
  // recorded and goes no further.
  const asked = vi.spyOn(Worker.prototype, 'postMessage').mockReturnValue();
  source.fetchBucket({ resourceName: 'A/B', metadata: { Pmx: {} } } as any, { cftid: '0' } as any, () => {});
  expect(asked).toHaveBeenCalledOnce();
  // Searching the message as text finds the token at whatever depth it lies.
  expect(JSON.stringify(asked.mock.calls[0]).includes(token!)).toBe(isToldTheToken);
  // The prototype is shared by the workers of later tests too, so the real method has to be back
  // before they start.
  asked.mockRestore();
  source.close();
});

// Against a service whose answers wait until the test gives them.

interface Held {
  page: string;
  params: any;
  answer(rows: BucketRow[], datasource?: string): void;
  send(answer: unknown): void;
  fail(reason?: unknown): void;
}

/**
 * The list returned is the one that new requests are added to. Tests take requests out with shift
 * or splice, so what remains in it is what has been asked since.
 */
function holdService(id = 'MX'): Held[] {
  const held: Held[] = [];
  const address = () => 'https://data.test/';
  const getJson = (
    url: string,
    params: any,
    success: (answer: any) => void,
    failure: (error: any) => void,
  ) => {
    const answer = (rows: BucketRow[], datasource = params.datasource ?? '') => {
      // Copies the shape of the service's answers: two rows give an array, one row a plain object,
      // and none leaves Data null.
      const Row = rows.length > 1 ? rows : rows[0];
      success({
        Response: { Results: { Data: rows.length ? { Row } : null, datasource, totalRecords: rows.length } },
      });
    };
    // Settings of the transport are taken out, so that tests can compare the whole of the
    // remaining parameters.
    const { timeout: _timeout, signal: _signal, lineRank: _lineRank, ...sent } = params;
    held.push({
      page: url.split('/').at(-1)!,
      params: sent,
      answer,
      send: success,
      fail: (reason = new Error('offline')) => failure(reason),
    });
  };
  Connections.MX = { getJson, getBaseUrl: address, getDomainUrl: address } as any;
  manager = new StreamingDataManager(id);
  return held;
}

/** Within the tile 02310. */
const BOX = { xMin: -111, yMin: 36, xMax: -110.9, yMax: 36.1 };
/**
 * With both levels at 5, a view of BOX makes one directory request and no others, so the first
 * held request is the directory's. Levels may be text, as here, or numbers, as in other tests.
 */
const SETTINGS = { queryLevel: '5', metadata: { DataBoundsMinZoom: '5' } };
const KEY = '02310';
/**
 * An entry as the directory lists it. bucket('023102') carries the query _CFTID like '023102%',
 * which the manager extends with its own conditions when it fetches the records.
 */
const bucket = (CFTID = KEY) => ({ CFTID, QUERY: `_CFTID like '${CFTID}%'` });
/**
 * The shape is text, as the service sends it, although rows in the cache hold a parsed geometry;
 * hence the cast. Its bounds run from 0 to 4, far from BOX: the bucket, not the shape, decides
 * whether a row comes with the view.
 */
const parcel = (_QEL_ID: string, _CFTID = KEY): BucketRow => ({
  _QEL_ID,
  _CFTID,
  GEOMETRY: 'POLYGON((0 0,4 0,4 4,0 0))' as any,
});

/** A view whose one bucket is there. */
function loadBucket(held: Held[], settings = {}): News[] {
  const news = lookAt(BOX, { ...SETTINGS, ...settings });
  // The bucket request is sent within this answer, so it is next in the list on the following
  // line.
  held.shift()!.answer([bucket()]);
  held.shift()!.answer([parcel('1'), parcel('2')]);
  return news;
}

test('the directory is asked for what is unknown, and every bucket for its records', () => {
  const held = holdService();
  const news = lookAt(BOX, {
    metadata: { QueryLevel: '6', DataBoundsMinZoom: '4', MinBucketSize: '70' },
    filter: "USE = 'x'",
    minQueryLevel: '6',
    fields: null,
  });
  // Nothing is cached, so the layer is told to clear what it shows before any answer has come.
  expect(news).toEqual([{ key: null, ids: null, override: true, end: false, isNew: true, error: null }]);
  // Query level 6 gives a tile of six digits. The levels from 4 up to 5, one below the query
  // level, are asked for by the tile 0231, and the three shorter keys are queried directly.
  expect(held.map(({ page, params }) => [page, params.CftId ?? params.query, params.maxCftidLevel])).toEqual([
    ['GetDD.ashx', '023102', undefined],
    ['GetDD.ashx', '0231', 5],
    [
      'GetQuery.aspx',
      "_CFTID IN ('0','02','023') and len(_CFTID) between 9 and 21 and (USE = 'x')",
      undefined,
    ],
  ]);
  const [fine, coarse, single] = held.splice(0);
  expect(fine.params).toEqual({
    layer: 'Parcels',
    CftId: '023102',
    minBucketSize: 70,
    filter: "USE = 'x'",
    method: 'POST',
  });
  // Answered first though asked last. The row in 3 belongs to none of the keys asked for, and
  // doesn't show up in the news.
  single.answer([parcel('9', '02'), parcel('8', '3')]);
  coarse.answer([]);
  fine.answer([bucket('0231020'), bucket('02310201')]);
  expect(held.map(({ params }) => params.cftid)).toEqual(['0231020', '02310201']);
  // The condition of the directory entry is joined with the length range and the layer's filter;
  // as the view names no fields, a default list is sent.
  expect(held[0].params).toEqual({
    datasource: 'Parcels',
    maxRecords: -1,
    query: "_CFTID like '0231020%' and len(_CFTID) between 9 and 21 and (USE = 'x')",
    cftid: '0231020',
    fields: '_QEL_ID,_CFTID,GEOMETRY,_GEO_TYPE,_X_COORD,_Y_COORD,_SYMBOLOGY',
    method: 'POST',
    showSchema: false,
    output: 'json',
  });
  held[0].answer([parcel('1')]);
  held[1].answer([]);
  expect(news.slice(1).map(({ key, ids, end }) => [key, ids, end])).toEqual([
    ['02', ['9'], false],
    [null, null, false],
    ['0231020', ['1'], false],
    [null, null, true],
  ]);
  // LD is a key whose rows are kept, NB one for which the answer brought nothing: 02310201 was
  // answered empty, while 0231020 came with a row.
  expect(
    ['0', '02', '023', '0231020', '02310201'].map((key) => manager.getQuadTree().getStatus(key)),
  ).toEqual(['NB', 'LD', 'NB', 'LD', 'NB']);
});

test('what is cached comes within the call, and is not asked for again', () => {
  const held = holdService();
  loadBucket(held);
  expect(lookAt(BOX, SETTINGS)).toEqual([
    { key: KEY, ids: ['1', '2'], override: false, end: true, isNew: false, error: null },
  ]);
  expect(held).toEqual([]);
  // A key inside the tile gives the bucket that encloses it: 0231012 has none of its own and leads
  // to 02310.
  const [row] = rowsOf(manager.getBucketById('0231012'));
  expect(row).toMatchObject({ _XMIN: 0, _YMAX: 4, GEOMETRY: { TYPE: 'POLYGON' } });
});

test.each([
  ['too far out', 4, 1, 'Zoom in to view results.'],
  ['too close', 22, 1, 'Zoom in to view results.'],
  ['with too many tiles', 17, 451, 'Zoom in or refine search.'],
])(
  'a view %s is refused, and late answers neither draw nor upset the next view',
  (_how, zoom, cells, error) => {
    const held = holdService();
    // Zoom 4 lies just below the range and 22 just above it; 17 is inside, so the third case is
    // refused for its 451 tiles alone.
    const zoomRange = { min: '5', max: '21' };
    const first = lookAt(BOX, { ...SETTINGS, zoomRange });
    held.shift()!.answer([bucket(), bucket('02310111')]);
    const [late, later] = held.splice(0);
    const refused = lookAt(BOX, { ...SETTINGS, zoomRange }, zoom, cells);
    expect(refused).toEqual([{ key: null, ids: null, override: true, end: true, isNew: false, error }]);
    late.answer([parcel('1')]);
    // Both lists keep their single entry: the first look's callback has been replaced, and after a
    // refusal there is no view to tell.
    expect([refused.length, first.length]).toEqual([1, 1]);

    const next = lookAt(BOX, { ...SETTINGS, zoomRange });
    later?.answer([parcel('2')]);
    // The late rows were kept although they weren't drawn, so this view gets them from the cache.
    expect(next[0]).toMatchObject({ key: KEY, ids: ['1'], end: true });
    // Late answers count as returned too; otherwise the two numbers would drift apart.
    expect(manager.getNumOfRequestsReturned()).toBe(manager.getNumOfRequestsSent());
  },
);

test('a refused bucket keeps the rest, tells the author why, and is asked for again at the next view', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const held = holdService();
  const news = lookAt(BOX, SETTINGS);
  held.shift()!.answer([bucket(), bucket('023102')]);
  held.shift()!.fail({ Response: { Error: { message: 'There is no field "ACRE"', code: 'ERROR' } } });
  expect(log).toHaveBeenCalledWith(expect.stringContaining('records of "Parcels": There is no field "ACRE"'));
  held.shift()!.answer([parcel('1')]);
  // The error comes without override, so the layer keeps what it has drawn, and the end waits for
  // the second bucket.
  expect(news.slice(1)).toMatchObject([
    { error: 'Retry search.', override: false, end: false },
    { key: '023102', end: true },
  ]);
  const place = readWkt('POINT(-110.95 36.05)')!;
  // The view has ended, yet the failed bucket still counts as not loaded at this place.
  expect(manager.isLoadedAt(place)).toBe(false);
  lookAt(BOX, SETTINGS);
  // Neither the directory nor the bucket that did arrive is asked for again.
  expect(held.map(({ params }) => params.cftid)).toEqual([KEY]);
  held[0].answer([]);
  // An empty answer is an answer too: it is now known that nothing lies there.
  expect(manager.isLoadedAt(place)).toBe(true);
});

test.each([
  ['half an answer is drawn', '0C000000 08000000 5F51454C5F4944 02  05000040 01000000 37  0500', '7'],
  ['a web page is no answer', '3C21646F63747970653E', null],
])('%s, and the bucket is asked for again', async (_what, hex, id) => {
  const held = holdService();
  const news = lookAt(BOX, { ...SETTINGS, output: null });
  held.shift()!.answer([bucket()]);
  // Reads the text in pairs of digits; the spaces only separate groups and are passed over.
  const bytes = Uint8Array.from(hex.match(/\w\w/g)!, (pair) => Number.parseInt(pair, 16));
  held.shift()!.send(bytes.buffer);
  await vi.waitFor(() => expect(news.at(-1)).toMatchObject({ end: true, error: 'Retry search.' }));
  expect(news.flatMap(({ ids }) => ids ?? [])).toEqual(id ? [id] : []);
  // The row that could be read was shown, but the bucket doesn't count as loaded because its
  // answer broke off.
  lookAt(BOX, SETTINGS);
  expect(held.map(({ params }) => params.cftid)).toEqual([KEY]);
});

test('rows outside of the layer’s own area are left out, also after the area has changed', async () => {
  await loadPlanarLibrary();
  const held = holdService();
  // One array for both looks: the filter for the area is put into it, and the last check shows
  // that a second area doesn't add another.
  const inspectors: any[] = [];
  const at = (x: number) => ({ _QEL_ID: String(x), _CFTID: KEY, GEOMETRY: `POINT(${x} 0)` as any });
  const look = (from: number) => {
    // A box one degree wide whose edges count as inside: from 2 it keeps the points at 2 and 3,
    // and drops 1 and 4.
    const area = readWkt(`POLYGON((${from} -1,${from + 1} -1,${from + 1} 1,${from} 1,${from} -1))`)!;
    const news = lookAt(BOX, { ...SETTINGS, inspectors, inclusionGeometries: [area] });
    held.shift()!.answer([bucket()]);
    held.shift()!.answer([at(1), at(2), at(3), at(4)]);
    return news.at(-1);
  };
  expect(look(2)).toMatchObject({ key: KEY, ids: ['2', '3'], end: true });
  expect(manager.getRecordFromRecordTable('3')?.val('_QEL_ID')).toBe('3');
  // Without this the second look would be served from the cache, and there would be no requests to
  // answer.
  manager.clearCache();
  expect(look(3)).toMatchObject({ key: KEY, ids: ['3', '4'], end: true });
  expect(inspectors).toHaveLength(1);
});

test('rows whose processors fail are not shown unchecked, and come when they work again', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const held = holdService();
  let isBroken = true;
  const process = (record: unknown, next: (record: unknown) => void) => {
    if (isBroken) throw new Error('no such field');
    next(record);
  };
  const inspectors = [{ process, signal: (_total: number, done: () => void) => done() }];
  const news = loadBucket(held, { inspectors });
  expect(news.at(-1)).toMatchObject({ ids: null, end: true, error: 'Retry search.' });
  isBroken = false;
  const next = lookAt(BOX, { ...SETTINGS, inspectors });
  // Only the bucket is asked for again; the directory's answer was still known.
  held.shift()!.answer([parcel('1')]);
  expect(next.at(-1)).toMatchObject({ ids: ['1'], end: true, error: null });
});

test('a failed directory is asked again, each tile by its level', () => {
  const held = holdService();
  const settings = { queryLevel: 11, metadata: { DataBoundsMinZoom: 9 } };
  const news = lookAt(BOX, settings);
  // Takes the requests out before failing them, so that the list holds only the new ones after the
  // next look.
  for (const request of held.splice(0)) request.fail();
  expect(news.filter(({ error }) => error === 'Retry search.')).toHaveLength(3);
  lookAt(BOX, settings);
  const [fine, coarse, single] = held.map(({ params }) => params);
  expect(fine.CftId.split(',')[0]).toHaveLength(11);
  // The coarse request stops at level 10, one below the query level of 11, so the two don't
  // overlap.
  expect([coarse.CftId.split(',')[0].length, coarse.maxCftidLevel]).toEqual([8, 10]);
  expect(single.query).toContain("'0','02'");
});

test('rows for an earlier filter are dropped, and the right ones come', () => {
  const held = holdService();
  lookAt(BOX, SETTINGS);
  held.shift()!.answer([bucket()]);
  const [old] = held.splice(0);
  manager.clearCache();
  const news = lookAt(BOX, { ...SETTINGS, filter: 'A = 1' });
  held.shift()!.answer([bucket()]);
  // Both requests are for the key 02310, so the key can't tell them apart; the old one belongs to
  // the cache that clearCache replaced.
  old.answer([parcel('old')]);
  held.shift()!.answer([parcel('new')]);
  expect(news.at(-1)).toMatchObject({ ids: ['new'], end: true });
  expect(news.flatMap(({ ids }) => ids ?? [])).toEqual(['new']);
});

test('the map has moved on when the directory answers: what it shows now is asked for', () => {
  const held = holdService();
  // At level 3 both views lie in the same tile, so the second look sends no directory request and
  // waits for the first one's answer.
  const settings = { queryLevel: 3, metadata: { DataBoundsMinZoom: 3 } };
  lookAt(BOX, settings);
  const news = lookAt({ xMin: -93, yMin: 23, xMax: -92, yMax: 24 }, settings);
  held.shift()!.answer([bucket('02310002'), bucket('02313332')]);
  expect(held.map(({ params }) => params.cftid)).toEqual(['02313332']);
  held.shift()!.answer([parcel('1')]);
  expect(news.at(-1)).toMatchObject({ ids: ['1'], end: true });
});

test('a few buckets are fetched at once, and those that the map has left behind are not fetched at all', () => {
  const held = holdService();
  const settings = { queryLevel: 3, metadata: { DataBoundsMinZoom: 3 } };
  lookAt(BOX, settings);
  const keys = ['', '2', '20', '21', '200', '201', '202', '203'].map((end) => KEY + end);
  held.shift()!.answer(keys.map((key) => bucket(key)));
  const underWay = held.splice(0);
  // Four of the eight go out; the others wait for a free place.
  expect(underWay.map(({ params }) => params.cftid)).toEqual(keys.slice(0, 4));
  const news = lookAt({ xMin: -93, yMin: 23, xMax: -92, yMax: 24 }, settings);
  for (const request of underWay) request.answer([parcel('1')]);
  expect(held).toEqual([]);
  expect(news.at(-1)?.end).toBe(true);
  // Back where it was.
  lookAt(BOX, settings);
  // The first four were kept when they arrived out of view, so only the four that were held back
  // are fetched now.
  expect(held.map(({ params }) => params.cftid)).toEqual(keys.slice(4));
});

test('a view of more than 500 buckets is refused, and loads none of them', () => {
  const held = holdService();
  const news = lookAt({ xMin: -113, yMin: 31, xMax: -102, yMax: 40 }, SETTINGS);
  // Numbers in base 4 with five digits give distinct keys, as 4 to the power of 5 is 1024. The
  // last one, 500, becomes 13310. With 501 keys the view is one over the limit.
  const keys = Array.from({ length: 501 }, (_, i) => `${KEY}2${i.toString(4).padStart(5, '0')}`);
  held.shift()!.answer(keys.map((key) => bucket(key)));
  expect(held).toEqual([]);
  expect(news.at(-1)).toMatchObject({ override: true, end: true, error: 'Zoom in or refine search.' });
});

test('the oldest buckets go when a view is complete, but none that it shows, and few that it may show again soon', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const held = holdService();
  const keys = ['02310200', '02310201', '02310202', '02310203'];
  const settings = { ...SETTINGS, minthreshold: 1, maxthreshold: 2 };
  lookAt(BOX, settings);
  held.shift()!.answer(keys.map((key) => bucket(key)));
  for (const request of held.splice(0)) request.answer([parcel(request.params.cftid)]);
  const statuses = () => keys.map((key) => manager.getQuadTree().getStatus(key));
  // Four are more than the maximum of 2, but a view's own buckets aren't removed while it shows
  // them.
  expect(statuses()).toEqual(['LD', 'LD', 'LD', 'LD']);
  // Looks where nothing is cached and asks for nothing, so the view is complete at once, and
  // completion is what triggers the clearing.
  const lookAway = () =>
    lookAt({ xMin: 10, yMin: 10, xMax: 11, yMax: 11 }, { ...settings, disableServerCalls: true });
  lookAway();
  // Freshly used buckets are cut down to the maximum of 2 only; after an hour, below, they go down
  // to the minimum of 1.
  expect(statuses()).toEqual(['NL', 'NL', 'LD', 'LD']);
  vi.advanceTimersByTime(3_600_000);
  lookAway();
  expect(statuses()).toEqual(['NL', 'NL', 'NL', 'LD']);
  expect(Object.keys(manager.getHashTable())).toEqual(['catchAll', '02310203']);
});

test('a bucket that was just in view stays, also when the clock has been put back', async () => {
  const held = holdService();
  const keys = ['02310200', '02310201', '02310202'];
  const settings = { ...SETTINGS, minthreshold: 1, maxthreshold: 3 };
  lookAt(BOX, settings);
  held.shift()!.answer(keys.map((key) => bucket(key)));
  for (const request of held.splice(0)) request.answer([parcel(request.params.cftid)]);
  // Lets the clock move on, so that the next look gives the first bucket a later time than the
  // other two.
  await new Promise((resolve) => setTimeout(resolve, 5));
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 });
  // Its outer corner, which the others don't reach.
  const { xMin: x, yMax: y } = boxOfQuadkey(keys[0]);
  // A box without extent, touching only the first bucket. The maximum of 3 keeps this look from
  // removing anything.
  lookAt({ xMin: x, xMax: x, yMin: y, yMax: y }, { ...settings, disableServerCalls: true });
  lookAt(
    { xMin: 10, yMin: 10, xMax: 11, yMax: 11 },
    { ...settings, maxthreshold: 2, disableServerCalls: true },
  );
  vi.useRealTimers();
  // One of three has to go, and by order of loading it would be this one; its recent use saves it
  // although the date was put back in between.
  expect(manager.getQuadTree().getStatus(keys[0])).toBe('LD');
});

test('the bucket of the device holds rows without any request', () => {
  holdService();
  manager.addRecordCA(parcel('a'));
  manager.addRecordCA(parcel('b'));
  const settings = { disableServerCalls: true };
  expect(lookAt(BOX, settings)).toMatchObject([{ key: 'catchAll', ids: ['a', 'b'], end: true }]);
  expect(manager.getBucketsByPosition(readWkt('POINT(1 1)')!)).toEqual([manager.getCatchAll()]);
  expect(manager.removeRecord('_QEL_ID', 'a')).toBe(true);
  // With one row left the list becomes a plain object again, as in an answer of the service.
  expect(manager.getCatchAll().Response.Results).toMatchObject({
    totalRecords: 1,
    Data: { Row: { _QEL_ID: 'b' } },
  });
  expect([manager.removeRecord('_QEL_ID', 'b'), manager.removeRecord('_QEL_ID', 'b')]).toEqual([true, false]);
  // An empty catch-all isn't handed out as a bucket; the layer is told to clear instead.
  expect(lookAt(BOX, settings)).toMatchObject([{ key: null, override: true, end: true }]);
});

test('records are found by a field, or by the field that links to it', () => {
  const held = holdService();
  loadBucket(held);
  Object.assign(rowsOf(manager.getBucketById(KEY))[1], { OWNER_FK: 7 });
  expect(manager.getRecordByField(KEY, '1', '_QEL_ID')).toMatchObject([{ _QEL_ID: '1' }]);
  // The row has no field OWNER, so the value is found in OWNER_FK, and the text 7 matches the
  // number.
  expect(manager.getRecordByField(KEY, '7', 'OWNER')).toMatchObject([{ _QEL_ID: '2' }]);
  expect(manager.getRecordByField(KEY, '8', 'OWNER')).toBeNull();
  // 02310 and 0231011 lead to the same bucket, which is listed once; 3 leads to none.
  expect(manager.getRecordSetsByCftids([KEY, '0231011', '3'])).toEqual([manager.getBucketById(KEY)]);
  // Beside the tile, where its records may still reach.
  expect(manager.getBucketsByPosition(readWkt('POINT(-113 36)')!)).toHaveLength(2);
  // Too far from the tile, so only the catch-all is left.
  expect(manager.getBucketsByPosition(readWkt('POINT(-120 36)')!)).toHaveLength(1);
});

test('requests that are forgotten are sent again, and a late answer fills the gap only once', async () => {
  const held = holdService();
  lookAt(BOX, SETTINGS);
  held.shift()!.answer([bucket()]);
  const [lost] = held.splice(0);
  // resetRequests reads the bounds of the map, so there has to be one, and it has to show the
  // tile.
  manager._map = await sampleMap({ center: { x: BOX.xMin, y: BOX.yMin } });
  manager.resetRequests();
  const news = lookAt(BOX, SETTINGS);
  expect(held.map(({ params }) => params.cftid)).toEqual([KEY]);
  lost.answer([parcel('1')]);
  held[0].answer([parcel('1')]);
  // The late answer is drawn as it fills the gap, but the end waits for the repeated request,
  // whose rows are not drawn a second time.
  expect(news.slice(1).map(({ ids, end }) => [ids, end])).toEqual([
    [['1'], false],
    [null, true],
  ]);
  removeMap(manager._map);
});
