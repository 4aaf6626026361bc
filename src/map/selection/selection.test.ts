import { beforeEach, describe, expect, test, vi } from 'vitest';
import { EventManager } from '../../foundation/events/event-manager.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { distanceBetweenLatLongs } from '../../geometry/sphere.ts';
import { JSON2RecordSet } from '../../records/answer-reader.ts';
import { buildJsonResponse } from '../../records/answer-rows.ts';
import { RecordSet } from '../../records/record-set.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { setupQelStore } from '../../state/store-tree.ts';
import { IMapLayer } from '../object/map-layer.ts';
import { ResourceReference } from '../resources/resource-reference.ts';
import { deselectFeature, hiliteFeature, setupHilite } from './highlight.ts';
import { SmartSelector } from './smart-selector.ts';
import { getRecordSetBBox } from './zoom.ts';

const registry = publishApplication(buildApplicationContext({} as any), '');
const parcel = { _QEL_ID: '7', GEOMETRY: 'POLYGON((10 50,10.01 50,10.01 50.01,10 50))' };

let map: any;
let selector: SmartSelector;
const tap = (x = 10) =>
  map.EM.notify({
    eventType: 'onmouseclick',
    xy: { x, y: 5 },
    mapEvent: { location: { latitude: 50, longitude: x } },
  });

beforeEach(() => {
  map = { qelLayers: [], EM: new EventManager(), getQelLayerFromResRefOrRes: () => null };
  selector = new SmartSelector(map, registry);
  selector.init(true);
  registry.addObject('map', map);
  registry.addObject('smartSelector', selector);
  setupQelStore();
});

describe('a tap', () => {
  /** A layer with one reference. It answers with that many rows, after that many milliseconds. */
  function addLayer(
    name: string,
    zIndex: number,
    rows: number,
    { isVisible = true, delay = 0, search = true } = {},
  ) {
    const found = Array.from({ length: rows }, (_, i) => ({ _QEL_ID: `${name} ${i}`, _qel_visible: true }));
    const later = (answer: () => void) => (delay ? setTimeout(answer, delay) : answer());
    const reference: any = {
      isVisible: () => isVisible,
      isIdentifiable: () => true,
      getResource: () => null,
      getDataResourceName: () => `Acct/${name}`,
      locate: (_position: unknown, _map: unknown, _fields: unknown, callback: any) =>
        later(() => callback(buildJsonResponse(name, found))),
    };
    if (search) {
      reference.search = (params: any, callback: any) =>
        later(() =>
          callback(
            params,
            found.map((record) => ({ record, resourceReference: reference })),
          ),
        );
    }
    const layer = new IMapLayer();
    Object.assign(layer, { id: name, zIndex, _resourceReferences: [reference] });
    map.qelLayers.push(layer);
  }

  const answer = () =>
    new Promise<string>((resolve) => {
      selector.addCallback('rlsFound', (recordSet) => resolve(recordSet.getByIndex(0)!.getKey()));
    });

  test.each<[string, () => void, string]>([
    ['the topmost layer that has something there', () => addLayer('Notes', 3, 2), 'Notes 0'],
    ['what lies below a layer without anything', () => addLayer('Notes', 3, 0), 'Parcels 0'],
    ['what lies below a hidden layer', () => addLayer('Notes', 3, 1, { isVisible: false }), 'Parcels 0'],
    [
      'what the data service knows of a mere picture',
      () => addLayer('Notes', 3, 1, { search: false }),
      'Notes 0',
    ],
    ['the topmost layer even if it answers later', () => addLayer('Notes', 3, 1, { delay: 600 }), 'Notes 0'],
  ])('finds %s', async (_what, addOther, key) => {
    addLayer('Parcels', 2, 1);
    addOther();
    addLayer('Roads', 1, 1);
    const searching = vi.fn();
    selector.addCallback('rlsSearching', searching);
    const found = answer();
    tap();
    expect(searching).toHaveBeenCalledOnce();
    expect(await found).toBe(key);
  });

  test('finds what lies below a layer that goes on without an answer', async () => {
    vi.useFakeTimers();
    addLayer('Parcels', 2, 1);
    addLayer('Notes', 3, 1, { delay: 60_000 });
    const found = answer();
    tap();
    await vi.advanceTimersByTimeAsync(5000);
    vi.useRealTimers();
    expect(await found).toBe('Parcels 0');
  });

  test('waits for a slow layer when nothing else is there; a newer tap makes its answer void', async () => {
    addLayer('Notes', 1, 1, { delay: 600 });
    const found = vi.fn();
    selector.addCallback('rlsFound', found);
    tap();
    await new Promise((resolve) => setTimeout(resolve, 300));
    tap(11);
    await vi.waitFor(() => expect(found).toHaveBeenCalled());
    await new Promise((resolve) => setTimeout(resolve, 400));
    expect(found).toHaveBeenCalledOnce();
    expect(selector.lastClickedPosition?.mapEvent?.location?.longitude).toBe(11);
  });
});

test('a found record opens the detail panel and shows on every highlight layer of its resource, until it is deselected', () => {
  const layerOf = (id: string, resourceName: string) => {
    const layer = new IMapLayer();
    const reference = new ResourceReference(resourceName, 'MX', { visibilityPreference: false });
    Object.assign(layer, { id, _resourceReferences: [reference], refresh: vi.fn() });
    return layer;
  };
  const layers = [
    layerOf('HiliteParcels', 'Acct/Parcels'),
    layerOf('otherHILITE', 'ACCT/PARCELS'),
    layerOf('HiliteNotes', 'Acct/Notes'),
    layerOf('Parcels', 'Acct/Parcels'),
  ];
  map.qelLayers = layers;
  setupHilite(registry);
  const shown = () =>
    layers.map((layer) => {
      const [{ visibilityPreference, showRecords }] = layer.getResourceReferences();
      return visibilityPreference && showRecords.toArray().join();
    });
  const drawn = () => layers.map(({ refresh }) => refresh.mock.calls.length);

  const [recordSet] = JSON2RecordSet([parcel], ['_QEL_ID'], 'acct/parcels');
  for (const callback of selector.observers.rlsFound) callback(recordSet);
  expect(StoreManager.get('QEL.OVV.DetailPanel')).toMatchObject({ status: 'DETAILPANEL_SHOW', recordSet });
  expect(shown()).toEqual(['7', '7', false, false]);
  expect(drawn()).toEqual([1, 1, 0, 0]);

  hiliteFeature(new RecordSet(['_QEL_ID']));
  expect(shown()).toEqual(['7', '7', false, false]);

  deselectFeature();
  expect(StoreManager.get('QEL.OVV.DetailPanel.status')).toBe('DETAILPANEL_CLOSE');
  expect(shown()).toEqual([false, false, false, false]);
  expect(drawn()).toEqual([2, 2, 0, 0]);
});

test('the box of a record set is tight, or grown by metres on every side', () => {
  const [recordSet] = JSON2RecordSet([parcel, { _QEL_ID: '8' }], ['_QEL_ID'], 'Acct/Parcels');
  const box = (buffer?: string | number) => getRecordSetBBox(recordSet, buffer);
  expect(box('wide')).toMatchObject({ xMin: 10, yMin: 50, xMax: 10.01, yMax: 50.01 });
  const grown = box('25');
  expect(distanceBetweenLatLongs({ x: 10, y: grown.yMin }, { x: 10, y: 50 })).toBeCloseTo(25, 0);
  expect(distanceBetweenLatLongs({ x: grown.xMax, y: 50 }, { x: 10.01, y: 50 })).toBeCloseTo(25, 0);
  expect(getRecordSetBBox(new RecordSet(['_QEL_ID']), 25)).toMatchObject({ xMin: -180, yMax: 90 });
});
