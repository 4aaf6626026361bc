/*
 * Renders ModalMap into a real element and checks what reaches the page: picture addresses, pins,
 * sketch corners, and the geometries told through onDrawingChangedHandler. Before each test the
 * application context is published, the connection is set and a fresh host of 300 by 200 pixels is
 * put into the body. Then show() builds a set of one record, renders it and resolves once the map
 * is ready. The map is kept in a shared variable, so that tests can listen or undo and the closing
 * hook can dispose of it. Taps are click events sent to the Leaflet pane.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connect, parametersOf, SampleConnection } from '../../../testing/sample-map.ts';
import { Point } from '../../geometry/point.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import './names.ts';
import { ModalMap, type ModalMapBinding, type SmallBaseMap } from './modal-map.ts';

let element: HTMLElement;
let map: ModalMap;

beforeEach(() => {
  publishApplication(buildApplicationContext({} as any), '');
  connect(new SampleConnection());
  element = document.createElement('div');
  // Has to match the SurfaceId in show(), because render() gets no element there and looks the
  // host up by this id.
  element.id = 'smallMap';
  element.style.cssText = 'width: 300px; height: 200px';
  document.body.replaceChildren(element);
});

afterEach(() => {
  map.dispose();
});

/**
 * Both nulls make render() fall back on the record set of the constructor and on the SurfaceId.
 * The callback comes after records and layers are laid on. A map that fails to open is only
 * logged, so the promise would stay pending until the test times out.
 */
function show(geometry: string, binding: ModalMapBinding): Promise<SmallBaseMap> {
  const record = new Record('_QEL_ID', 'Acct/Parcels');
  record.val('GEOMETRY', readWkt(geometry));
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.setRecord(record, true);
  map = new ModalMap({ SurfaceId: 'smallMap', ...binding }, recordSet);
  return new Promise((resolve) => map.render(null, null, resolve));
}

// The class names resolve only because importing names.ts has published them. A parcel some 90
// metres wide is shown far deeper than level 5, so the layer with maxZoom 5 must ask for nothing.
test('shows a record with the layers that the data service draws', async () => {
  const options = { layers: 'Acct/Parcels', sld: 'a.sld', minZoom: 1, maxZoom: 21, zIndex: 3 };
  await show('POLYGON((-98.12 38.42,-98.119 38.42,-98.119 38.421,-98.12 38.42))', {
    Layer: [
      { className: 'Qel.Layer.VerdelWmsLayer', options },
      { className: 'Qel.Layer.VerdelWmsLayer', options: { ...options, layers: 'Acct/Far', maxZoom: 5 } },
      { className: 'Qel.Layer.VerdelQelTileLayer', options: { ...options, layers: 'Acct/Tiles' } },
    ],
  });
  const asked = () =>
    Array.from(element.querySelectorAll('img'), ({ src }) => src)
      .filter((address) => address.includes('GetMap.aspx'))
      .map((address) => Object.fromEntries(parametersOf(address)));
  // Tiles carry a tileId and whole pictures a bbox, which tells the two kinds of layer apart.
  await vi.waitFor(() => expect(asked().some(({ tileId }) => tileId)).toBe(true));
  const [whole, ...others] = asked().filter(({ bbox }) => bbox);
  expect([whole, others]).toMatchObject([
    { layers: 'Acct/Parcels', width: '300', height: '200', sld: 'a.sld', MX_CANDY: 'key' },
    [],
  ]);
  // The bbox runs west, south, east, north. It lies strictly outside the parcel, since 30 metres
  // are added around the records.
  const [west, south, east, north] = whole.bbox.split(',').map(Number);
  expect(west < -98.12 && east > -98.119 && south < 38.42 && north > 38.421).toBe(true);
});

// The text in capitals stands for bindings that give their flags as texts.
test.each([true, 'TRUE', false])(
  'lets the user place the pin only when that is wanted: %s',
  async (isWanted) => {
    await show('POINT(-98.12 38.42)', { PushpinIsDraggable: isWanted });
    const placed = vi.fn();
    map.onDrawingChangedHandler.addCallback((place) => placed(String(place)));
    const { left, top } = element.getBoundingClientRect();
    // The middle of the 300 by 200 host, where the record's point is shown, so the place told must
    // be close to -98.12 38.42.
    const at = { bubbles: true, clientX: left + 150, clientY: top + 100 };
    element.querySelector('.leaflet-pane')!.dispatchEvent(new MouseEvent('click', at));
    const places = placed.mock.calls.map(([text]) => text);
    expect(places).toEqual(isWanted ? [expect.stringMatching(/^POINT ?\(-98\.\d+ 38\.4\d+\)$/)] : []);
    // One pin either way: a fixed one, or a movable one that the tap has moved.
    expect(element.querySelectorAll('.small-map-pin')).toHaveLength(1);
  },
);

test('a pin for a place that nobody has chosen yet comes with the first tap', async () => {
  const shown = await show('POINT EMPTY', { PushpinIsDraggable: true });
  // An empty point gives no box to fit and there is no large map to copy, so the test sets the
  // view itself.
  shown.setView(new Point(-98.13, 38.42), new Point(-98.12, 38.43));
  const pins = () => element.querySelectorAll('.small-map-pin').length;
  expect(pins()).toBe(0);
  // The first tap makes the pin; the second must move it, not add another.
  for (const clientX of [50, 90]) {
    const at = { bubbles: true, clientX, clientY: 60 };
    element.querySelector('.leaflet-pane')!.dispatchEvent(new MouseEvent('click', at));
    expect(pins()).toBe(1);
  }
});

// The tap is 90 pixels from the top of a host 740 high, thus 280 above its middle. Were only the
// centre kept when the height drops to 300, the pin would land at 150 - 280 = -130, out of sight.
test('a pin that the user has placed stays in sight when the phone is turned', async () => {
  element.style.cssText = 'width: 390px; height: 740px';
  const shown = await show('POINT EMPTY', { PushpinIsDraggable: true });
  shown.setView(new Point(-98.13, 38.42), new Point(-98.12, 38.43));
  const at = { bubbles: true, clientX: 200, clientY: element.getBoundingClientRect().top + 90 };
  element.querySelector('.leaflet-pane')!.dispatchEvent(new MouseEvent('click', at));
  element.style.cssText = 'width: 740px; height: 300px';
  const above = () =>
    element.querySelector('.small-map-pin')!.getBoundingClientRect().top -
    element.getBoundingClientRect().top;
  await vi.waitFor(() => expect(above()).toBeGreaterThan(70));
  expect(above()).toBeLessThan(250);
});

// The triangle has four points, the last repeating the first, which startSketch drops: three
// corners. The area with a hole starts an empty sketch instead.
test.each([
  ['POLYGON((-98.121 38.42,-98.119 38.42,-98.119 38.422,-98.121 38.42))', 3],
  [
    'POLYGON((-98.121 38.42,-98.119 38.42,-98.119 38.422,-98.121 38.42),(-98.1197 38.4205,-98.1195 38.4205,-98.1195 38.4208,-98.1197 38.4205))',
    0,
  ],
])('only an area without holes is drawn on, since nothing of it may be lost', async (wkt, corners) => {
  await show(wkt, { enableDrawPolygon: true });
  expect(element.querySelectorAll('.small-map-corner')).toHaveLength(corners);
});

test.each([
  ['enableDrawLineString', 'LINESTRING', 2],
  ['enableDrawPolygon', 'POLYGON', 3],
])('with %s each tap sets a point of a %s, which is told once it is complete', async (flag, type, least) => {
  // A point is neither line nor area, so the sketch starts without places.
  await show('POINT(-98.12 38.42)', { [flag]: 'true' });
  const told: (string | undefined)[] = [];
  map.onDrawingChangedHandler.addCallback((geometry) => told.push(geometry?.TYPE));
  const { left, top } = element.getBoundingClientRect();
  const pane = element.querySelector('.leaflet-pane')!;
  for (const [x, y] of [
    [100, 60],
    [200, 60],
    [200, 140],
  ])
    pane.dispatchEvent(new MouseEvent('click', { bubbles: true, clientX: left + x, clientY: top + y }));
  for (let i = 0; i < 3; i++) map.undo();
  const isComplete = (points: number) => (points >= least ? type : undefined);
  // Three taps and three undos give the counts 1, 2, 3, 2, 1, 0. A line is told for 2, 3 and 2, an
  // area just for 3; otherwise null comes, which the listener above notes as undefined.
  expect(told).toEqual([1, 2, 3, 2, 1, 0].map(isComplete));
  expect(element.querySelectorAll('.small-map-corner')).toHaveLength(0);
});
