/*
 * Drives a SmartSelector with simulated pointer events on a stub map, and checks what it tells its
 * observers, in which order, and which hits it keeps. In the tap tests, addLayer puts stub layers
 * on the map, tap sends a click, listen records the announcements as short strings, and fake
 * timers decide when answers arrive. Two further tests cover the highlight layers with the detail
 * panel, and the box around a record set. The map and the selector are new for each test, while
 * the registry is shared by them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { deselectFeature, setupHilite } from '../../cards/tapped-card.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { EventManager } from '../../foundation/events/event-manager.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { distanceBetweenLatLongs } from '../../geometry/earth/sphere.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { buildJsonResponse } from '../../records/answers/answer-rows.ts';
import { RecordSet } from '../../records/record-set.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { setupQelStore } from '../../start/store-tree.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { IMapLayer } from '../object/map-layer.ts';
import { hiliteFeature } from './highlight.ts';
import { SmartSelector } from './smart-selector.ts';
import { getRecordSetBBox } from './zoom.ts';

const registry = publishApplication(buildApplicationContext({} as any), '');
/**
 * The ring closes on its first point and spans 10 to 10.01 in longitude and 50 to 50.01 in
 * latitude, which the box test relies on.
 */
const parcel = { _QEL_ID: '7', GEOMETRY: 'POLYGON((10 50,10.01 50,10.01 50.01,10 50))' };

let map: any;
let selector: SmartSelector;
/**
 * The place is given both in pixels and as a location, whose longitude equals x. With a location
 * at hand, askService has no need of tryPixelToLocation, which this map lacks.
 */
const pointer = (eventType: string, x: number) =>
  map.EM.notify({ eventType, xy: { x, y: 5 }, mapEvent: { location: { latitude: 50, longitude: x } } });
const tap = (x = 10) => pointer('onmouseclick', x);

beforeEach(() => {
  // EM has to be there before init, which subscribes to it. As long as getQelLayerFromResRefOrRes
  // gives null, outline marks nothing and isBeingDrawn is false.
  map = { qelLayers: [], EM: new EventManager(), getQelLayerFromResRefOrRes: () => null };
  selector = new SmartSelector(map, registry);
  selector.init(true);
  registry.addObject('map', map);
  registry.addObject('smartSelector', selector);
  setupQelStore();
});

describe('a tap', () => {
  beforeEach(() => {
    vi.useFakeTimers();
  });
  afterEach(() => {
    vi.useRealTimers();
  });

  // How a stub layer answers. hidden, isLoaded and distance are read anew at each question, so a
  // test can change them on the same object while a tap waits. The other fields are taken once, in
  // addLayer.
  interface Answer {
    /** Drawn, unless they are hidden. */
    rows?: number;
    hidden?: boolean;
    delay?: number;
    /**
     * Milliseconds until the data service answers, the same as delay unless given.
     */
    serviceDelay?: number;
    /** Only the data service knows what lies there. */
    isPicture?: boolean;
    isLoaded?: boolean;
    isVisible?: boolean;
    /** Pixels between the finger and a line. */
    distance?: number;
  }

  /** A layer with one reference. What the data service knows has "from afar" in its key. */
  function addLayer(name: string, zIndex: number, answer: Answer = {}) {
    const { rows = 1, delay = 0, serviceDelay = delay, isPicture = false, isVisible = true } = answer;
    const isLoaded = () => answer.isLoaded !== false;
    const found = (kind: string) =>
      Array.from({ length: rows }, (_, i) => ({
        _QEL_ID: `${name}${kind} ${i}`,
        _qel_visible: !answer.hidden,
      }));
    // Without a delay the answer comes synchronously, before tap returns, so a test can expect an
    // outline without moving the clock.
    const later = (time: number, tell: () => void) => (time ? setTimeout(tell, time) : tell());
    const reference: any = {
      isVisible: () => isVisible,
      isIdentifiable: () => true,
      // Without a resource, recordSetOf falls back to DEFAULT_KEYFIELD. As the stub has no
      // disableRendering either, askService marks its rows as drawn, even where the layer's own
      // are hidden.
      getResource: () => null,
      getDataResourceName: () => `Acct/${name}`,
      isLoadedAt: isLoaded,
      locateOnService: (_position: unknown, _map: unknown, _fields: unknown, callback: any) =>
        later(serviceDelay, () => callback(buildJsonResponse(name, found(' from afar')))),
    };
    // A reference without search sends ask straight to the data service, and findKnown passes over
    // it.
    if (!isPicture) {
      reference.search = (question: any, callback: any) => {
        const { distance } = answer;
        // What has just been drawn is on the device, whatever else it lacks.
        const isReached = distance === undefined ? isLoaded() : distance <= question.reach;
        // These rows are made when the question is put, and those of locateOnService when its
        // delay ends. A change in between therefore shows in the latter but not in the former.
        const hits = isReached
          ? found('').map((record) => ({ record, resourceReference: reference, distance }))
          : [];
        later(delay, () => callback(question, hits));
      };
    }
    const layer = new IMapLayer();
    Object.assign(layer, { id: name, zIndex, _resourceReferences: [reference] });
    map.qelLayers.push(layer);
  }

  /** What is told from now on, in order. */
  function listen(): string[] {
    const heard: string[] = [];
    const keyOf = (recordSet: RecordSet) => recordSet.getByIndex(0)!.getKey();
    selector.addCallback('rlsSearching', () => heard.push('searching'));
    selector.addCallback('rlsOutlined', (recordSet) => heard.push(`outlined ${keyOf(recordSet)}`));
    selector.addCallback('rlsFound', (recordSet) => heard.push(`found ${keyOf(recordSet)}`));
    selector.addCallback('rlsWithdrawn', () => heard.push('withdrawn'));
    selector.addCallback('rlsAwaited', (position) => heard.push(position ? 'waits' : 'waits no more'));
    return heard;
  }

  // Parcels lies between Notes and Roads by zIndex, whatever the order of adding. 250 ms outlast
  // the pause in which a second tap may follow, so the selection has been made by then.
  test.each<[string, Answer, string]>([
    ['the topmost layer that has something there', { rows: 2 }, 'Notes 0'],
    ['what lies below a layer without anything', { rows: 0 }, 'Parcels 0'],
    ['what lies below a hidden layer', { isVisible: false }, 'Parcels 0'],
    ['what lies below records that are not drawn', { hidden: true }, 'Parcels 0'],
  ])('outlines %s at once, and selects it when no second tap follows', (_what, notes, key) => {
    addLayer('Parcels', 2);
    addLayer('Notes', 3, notes);
    addLayer('Roads', 1);
    const heard = listen();
    tap();
    expect(heard).toEqual([`outlined ${key}`]);
    vi.advanceTimersByTime(250);
    expect(heard.slice(1)).toEqual(['searching', `found ${key}`]);
  });

  // A tolerance of 20 gives a reach of 10: the fence at 9 is found, the ditch at 11 is not. When
  // Parks answers after 1000 ms, the device knows nothing of its record, so touchedHits leaves the
  // touch with the fence. The list then holds the fence and the park.
  test('reaches a line as far beside it as a finger is broad, and late areas below leave it that', () => {
    registry.addObject('PixelTolerance', 20);
    // Once a line lies beside the finger, touchedBy asks for the pixel of the tapped location.
    // Null makes it fall back to the event's own xy.
    map.tryLocationToPixel = () => null;
    addLayer('Parks', 1, { isPicture: true, delay: 1000 });
    addLayer('Ditches', 3, { distance: 11 });
    addLayer('Fences', 2, { distance: 9 });
    const heard = listen();
    tap();
    vi.advanceTimersByTime(2000);
    expect(heard).toEqual(['outlined Fences 0', 'searching', 'found Fences 0']);
    expect(selector.rlsSortedList.flat()).toHaveLength(2);
  });

  test('keeps a line beside it that the data service does not tell of, also among further results', () => {
    registry.addObject('PixelTolerance', 20);
    map.tryLocationToPixel = () => null;
    addLayer('Fences', 2, { distance: 9, isLoaded: false });
    const [fences] = map.qelLayers[0].getResourceReferences() as any[];
    // The fourth argument is the callback. An empty answer would wipe out the fence if ask didn't
    // add the hits beside the finger to what the data service found.
    fences.locateOnService = (...question: any[]) => question[3](buildJsonResponse('Fences', []));
    addLayer('Parcels', 1, { isPicture: true });
    addLayer('Roads', 0, { hidden: true });
    const heard = listen();
    tap();
    vi.advanceTimersByTime(1000);
    expect(heard).toEqual(['outlined Fences 0', 'searching', 'found Fences 0']);
    // The click has been answered already, so this asks for more instead of tapping anew. The list
    // grows from three hits to four, by the road from afar; without growth the old list would stay
    // and a toast would appear.
    selector.answerMarked();
    const keys = selector.rlsSortedList.map((hits) => hits.map(({ record }) => record._QEL_ID));
    expect(keys).toEqual([['Fences 0'], ['Parcels from afar 0'], ['Roads 0', 'Roads from afar 0']]);
  });

  // The layer that hasn't loaded the place needs both delays in turn: its own empty answer comes
  // after 3000 ms, and the data service's after 6000. Parcels has been found long before, so
  // nothing is told of waiting.
  test.each<[string, Answer, string]>([
    ['a mere picture', { isPicture: true, delay: 3000 }, 'Notes from afar 0'],
    ['a layer that has not loaded the place', { isLoaded: false, delay: 3000 }, 'Notes from afar 0'],
    ['a layer that answers later', { delay: 3000 }, 'Notes 0'],
  ])('does not wait for %s, whose answer takes the place of what lies below', (_what, notes, key) => {
    addLayer('Parcels', 2);
    addLayer('Notes', 3, notes);
    const heard = listen();
    tap();
    vi.advanceTimersByTime(10_000);
    expect(heard).toEqual(['outlined Parcels 0', 'searching', 'found Parcels 0', `found ${key}`]);
    expect(selector.rlsSortedList.map(([{ record }]) => record._QEL_ID)).toEqual([key, 'Parcels 0']);
  });

  test('is answered by a layer that loads the place before the data service answers', () => {
    const parcels: Answer = { isLoaded: false, serviceDelay: 9000 };
    addLayer('Parcels', 2, parcels);
    const heard = listen();
    tap();
    vi.advanceTimersByTime(1000);
    // The next look, at most 100 ms later, searches the layer again and closes the question. The
    // answer of the data service after 9000 ms then finds it closed and is dropped.
    parcels.isLoaded = true;
    vi.advanceTimersByTime(100);
    expect(heard).toEqual(['waits', 'searching', 'waits no more', 'found Parcels 0']);
    vi.advanceTimersByTime(20_000);
    expect(heard).toHaveLength(4);
  });

  test('is answered when the line is back, and waits visibly until then', () => {
    addLayer('Parcels', 2, { isLoaded: false });
    const [reference] = map.qelLayers[0].getResourceReferences() as any[];
    const { locateOnService } = reference;
    // Null stands for no answer, and the question is repeated every 2000 ms. The first failure
    // comes before the tap counts as waiting, so the toast appears with the second one, at 2000
    // ms. The service is back at 5000 ms, and the attempt at 6000 ms succeeds.
    reference.locateOnService = (...question: any[]) => question[3](null);
    const heard = listen();
    tap();
    vi.advanceTimersByTime(5000);
    expect(heard).toEqual(['waits', 'searching']);
    expect(document.querySelector('.toasts')?.textContent).toContain('can’t be reached');
    reference.locateOnService = locateOnService;
    vi.advanceTimersByTime(2000);
    expect(heard.slice(2)).toEqual(['waits no more', 'found Parcels from afar 0']);
  });

  test('finds what is on the device and still to be painted as soon as that is done', () => {
    const parcels: Answer = { hidden: true };
    addLayer('Parcels', 2, parcels);
    // Records that are all undrawn on a layer still being painted make ask wait and look again,
    // without asking the data service. Hence the key that is found in the end has no "from afar"
    // in it.
    const drawing = { displayCompleted: false };
    map.getQelLayerFromResRefOrRes = () => drawing;
    const heard = listen();
    tap();
    vi.advanceTimersByTime(1000);
    Object.assign(parcels, { hidden: false });
    drawing.displayCompleted = true;
    vi.advanceTimersByTime(100);
    expect(heard).toEqual(['waits', 'searching', 'waits no more', 'found Parcels 0']);
  });

  // Notes comes first in the list although its record is undrawn and the tap means Parcels. Roads
  // found nothing and gets no list of its own.
  test('keeps the records of every layer, drawn or not', () => {
    addLayer('Parcels', 2, { rows: 2 });
    addLayer('Notes', 3, { hidden: true });
    addLayer('Roads', 1, { rows: 0 });
    tap();
    vi.advanceTimersByTime(250);
    const kept = selector.rlsSortedList.map((hits) => hits.map(({ record }) => record._qel_visible));
    expect(kept).toEqual([[false], [true, true]]);
  });

  test('that a second one follows selects nothing, and late answers to it are void', () => {
    addLayer('Parcels', 2);
    tap();
    vi.advanceTimersByTime(250);
    const selected = selector.rlsSortedList;
    addLayer('Notes', 3, { delay: 1000 });
    const heard = listen();
    tap(11);
    vi.advanceTimersByTime(200);
    // The press starts the pause afresh. Otherwise the 200 ms before it and the 100 ms after it
    // would together exceed the pause, and the first of the two taps would select.
    pointer('onmousedown', 11);
    vi.advanceTimersByTime(100);
    tap(11);
    pointer('onmousedoubleclick', 11);
    vi.advanceTimersByTime(10_000);
    expect(heard).toEqual(['outlined Parcels 0', 'outlined Parcels 0', 'withdrawn']);
    // The position is still that of the earlier tap, at 10, because lastClickedPosition changes
    // with a selection and not with a tap.
    expect([selector.rlsSortedList, selector.lastClickedPosition?.xy.x]).toEqual([selected, 10]);
  });

  // After 100 ms a second tap could still follow, and after 1000 ms the selection has been made.
  // In both cases the answer of Notes, due at 2000 ms, is still to come.
  test.each([100, 1000])('is not answered over a step that has opened after %i ms', (meanwhile) => {
    setupHilite(registry);
    addLayer('Notes', 1, { isPicture: true, delay: 2000 });
    addLayer('Parcels', 0);
    const heard = listen();
    tap();
    vi.advanceTimersByTime(meanwhile);
    const { dispatch } = StoreManager.getStore();
    dispatch({ type: 'CREATE_WORKFLOW_PANEL', workflowPanel: { id: 'step' } });
    // Drops what was told up to here, including anything the opening step itself brought about.
    heard.length = 0;
    vi.advanceTimersByTime(3000);
    expect(heard).toEqual([]);
  });

  test('is not answered any more when the user has chosen something else meanwhile', () => {
    addLayer('Parcels', 2);
    addLayer('Notes', 3, { delay: 3000 });
    setupHilite(registry);
    const heard = listen();
    tap();
    vi.advanceTimersByTime(1000);
    expect(StoreManager.get('QEL.OVV.DetailPanel.recordSet')?.getByIndex(0)?.getKey()).toBe('Parcels 0');
    // Notes lies above Parcels and answers at 3000 ms. Without the deselection its record would be
    // found then and open the panel again.
    deselectFeature();
    vi.advanceTimersByTime(10_000);
    expect(heard.at(-1)).toBe('found Parcels 0');
    expect(StoreManager.get('QEL.OVV.DetailPanel.status')).toBe('DETAILPANEL_CLOSE');
  });
});

// The ids and resource names differ in case on purpose: the first two layers match the record, the
// third has another resource, and the fourth is no highlight layer.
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
  map.mapCompositionLoaded = new QelEvent();
  setupHilite(registry);
  // Gives the keys shown on each layer, or false where the layer is switched off.
  const shown = () =>
    map.qelLayers.map((layer: IMapLayer) => {
      const [{ visibilityPreference, showRecords }] = layer.getResourceReferences();
      return visibilityPreference && showRecords.toArray().join();
    });
  const drawn = () => layers.map(({ refresh }) => vi.mocked(refresh).mock.calls.length);

  const [recordSet] = JSON2RecordSet([parcel], ['_QEL_ID'], 'acct/parcels');
  // Calls the observers directly, so that no tap is needed to announce the record.
  for (const callback of selector.observers.rlsFound) callback(recordSet);
  expect(StoreManager.get('QEL.OVV.DetailPanel')).toMatchObject({ status: 'DETAILPANEL_SHOW', recordSet });
  expect(shown()).toEqual(['7', '7', false, false]);
  expect(drawn()).toEqual([1, 1, 0, 0]);
  // A map that is saved now opens without a selection, and not with all parcels marked.
  expect(layers[0].getResourceReferences()[0].toXml()).toContain(
    '<VisibilityPreference>false</VisibilityPreference>',
  );

  // An empty record set leaves the marked record as it was.
  hiliteFeature(new RecordSet(['_QEL_ID']));
  expect(shown()).toEqual(['7', '7', false, false]);

  // Another composition brings highlight layers of its own.
  map.qelLayers = [layerOf('HiliteAnew', 'Acct/Parcels')];
  map.mapCompositionLoaded._notify();
  expect(shown()).toEqual(['7']);
  deselectFeature();
  expect(StoreManager.get('QEL.OVV.DetailPanel.status')).toBe('DETAILPANEL_CLOSE');
  expect(shown()).toEqual([false]);

  const [large, small] = ['HiliteLarge', 'HiliteSmall'].map((id) => layerOf(id, 'Acct/Parcels'));
  large.getResourceReferences()[0].attr('filter', 'ACRES > 2');
  small.getResourceReferences()[0].attr('filter', 'ACRES <= 2');
  map.qelLayers = [large, small];
  map.mapCompositionLoaded._notify();
  // 5 acres pass the first filter and fail the second, so the record shows on one of the two
  // layers.
  hiliteFeature(JSON2RecordSet([{ ...parcel, ACRES: '5' }], ['_QEL_ID'], 'Acct/Parcels')[0]);
  expect(shown()).toEqual(['7', false]);
});

test('the box of a record set is tight, or grown by metres on every side', () => {
  // The second record has no geometry and must not affect the box.
  const [recordSet] = JSON2RecordSet([parcel, { _QEL_ID: '8' }], ['_QEL_ID'], 'Acct/Parcels');
  const box = (buffer?: string | number) => getRecordSetBBox(recordSet, buffer);
  // A buffer that is no number leaves the box tight.
  expect(box('wide')).toMatchObject({ xMin: 10, yMin: 50, xMax: 10.01, yMax: 50.01 });
  const grown = box('25');
  // Closeness to 0 digits allows half a metre. At latitude 50 a degree of longitude is shorter
  // than one of latitude, so 25 m take about 0.00022° to the south but 0.00035° to the east.
  expect(distanceBetweenLatLongs({ x: 10, y: grown.yMin }, { x: 10, y: 50 })).toBeCloseTo(25, 0);
  expect(distanceBetweenLatLongs({ x: grown.xMax, y: 50 }, { x: 10.01, y: 50 })).toBeCloseTo(25, 0);
  // Without records the box is the whole world, which the buffer doesn't push beyond its edges.
  expect(getRecordSetBBox(new RecordSet(['_QEL_ID']), 25)).toMatchObject({ xMin: -180, yMax: 90 });
});
