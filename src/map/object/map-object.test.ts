/*
 * Runs real maps in the DOM, with the map control loaded once for all tests. Each test gets its
 * own map on a fresh element, and the layer and resize events it tells are kept as strings in one
 * list. Two small layer classes steer the timing: one joins the map and calls back within the add
 * itself, the other only when the test runs its stored step. Results are read from qelLayers, the
 * z-index counter and that list.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { resolveName } from '../../foundation/names/names.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { ViewMemento } from '../../foundation/undo/mementos.ts';
import { loadMapControl, mapControl } from '../../platform/map-control/map-control.ts';
import { addCallback } from '../facade/callbacks.ts';
import { MapType, setMapType } from '../facade/map-type.ts';
import { getMap } from '../facade/view.ts';
import { IMapLayer } from './map-layer.ts';
import type { QelMap } from './types.ts';
import { zOrder } from './z-order.ts';

let map: QelMap;
let events: string[];

beforeAll(() => loadMapControl());

beforeEach(() => {
  const element = document.createElement('div');
  element.style.cssText = 'width: 300px; height: 200px';
  document.body.append(element);
  map = getMap(element, { hideOverlays: true, hideScalebar: true });
  // The counter belongs to the page, so without this it would carry on from the test before and
  // the z-indexes expected below would not start at 1.
  zOrder.MaxZIndex = 0;
  events = [];
  for (const name of ['layeradded', 'layerremoved', 'resizeend'] as const) {
    addCallback(map, name, ({ layer }: any) => events.push(layer ? `${name} ${layer.id}` : name));
  }
});

afterEach(() => {
  map.dispose();
  map.getRootElement().remove();
});

/** A layer that is on the map as soon as its connection is ready. */
class SampleLayer extends IMapLayer {
  declare finish?: () => void;

  constructor(id: string, zIndex?: number) {
    super();
    this.id = id;
    this.zIndex = zIndex;
  }

  override _addEntity(target: QelMap, callback?: () => void): void {
    target.qelLayers.push(this);
    callback?.();
  }

  override _removeEntity(target: QelMap): boolean {
    const index = target.qelLayers.indexOf(this);
    if (index >= 0) target.qelLayers.splice(index, 1);
    return index >= 0;
  }
}

class WaitingLayer extends SampleLayer {
  override _addEntity(target: QelMap, callback?: () => void): void {
    // Until the test calls finish, the layer is not in qelLayers, though runAdd already lists it
    // as pending.
    this.finish = () => super._addEntity(target, callback);
  }
}

function zIndexes(): string {
  return map.qelLayers.map(({ id, zIndex }) => `${id}${zIndex}`).join(' ');
}

// Three layers take 1 to 3; taking b away moves c from 3 to 2 and the counter back to 2. The layer
// that brings 50 raises the counter to 3 but keeps 50. Inserting at 1 raises the counter to 4 and
// moves a to 2 and c to 3, past the fixed one.
test('layers keep a dense z-order; one that brings its own place is never moved', () => {
  for (const id of ['a', 'b', 'c']) map.addEntity(new SampleLayer(id));
  expect(zIndexes()).toBe('a1 b2 c3');
  expect(map.removeEntity('b')).toBe(true);
  expect([zIndexes(), zOrder.MaxZIndex]).toEqual(['a1 c2', 2]);

  map.addEntity(new SampleLayer('fixed', 50));
  expect(zOrder.MaxZIndex).toBe(3);
  map.insertEntity(new SampleLayer('first'), 1);
  expect(zIndexes()).toBe('a2 c3 fixed50 first1');
  map.removeEntity('fixed');
  expect(zOrder.MaxZIndex).toBe(4);
  expect(map.removeEntity('unknown')).toBe(false);
  expect(events.slice(-3)).toEqual(['layeradded fixed', 'layeradded first', 'layerremoved fixed']);
});

test('a layer removed while it waits is gone, gives its place back and does not appear later', () => {
  map.addEntity(new SampleLayer('a'));
  const late = new WaitingLayer('late');
  const called = vi.fn();
  map.addEntity(late, called);
  map.addEntity(new SampleLayer('b'));
  // The id is found among the pending layers. The waiting layer held 2 and b held 3, so b moves
  // down to 2.
  expect(map.removeEntity('late')).toBe(true);
  expect(zIndexes()).toBe('a1 b2');
  // The late layer still pushes itself into qelLayers here; runAdd sees the cancelled add and
  // takes it off again, without a layeradded event.
  late.finish!();
  expect(zIndexes()).toBe('a1 b2');
  expect(called).toHaveBeenCalledOnce();
  expect(events).toEqual(['layeradded a', 'layeradded b', 'layerremoved late']);
});

test('a layer that still waits keeps its place among those that come and go, and one on the map is added once', () => {
  const [a, late] = [new SampleLayer('a'), new WaitingLayer('late')];
  for (const layer of [a, late]) map.addEntity(layer);
  // The waiting layer moves from 2 to 1 with this removal; b then takes 2, and inserting at 1
  // pushes b to 3 and the waiting layer back to 2.
  map.removeEntity(a);
  map.addEntity(new SampleLayer('b'));
  map.insertEntity(new SampleLayer('first'), 1);
  late.finish!();
  expect(zIndexes()).toBe('b3 first1 late2');
  // A second add must stop before the counter, or the z-index that the layer already has would be
  // taken for one it brought along and fix it in place.
  map.addEntity(late);
  expect([zIndexes(), zOrder.MaxZIndex, late._staticZIndex]).toEqual(['b3 first1 late2', 3, undefined]);
});

test('the setting ToggleTooltip switches tooltips off for added layers, not for inserted ones', () => {
  map.getAppSetting = (path) => (path === 'ToggleTooltip/text()' ? 'FALSE' : null);
  const [added, inserted] = [new SampleLayer('added'), new SampleLayer('inserted')];
  for (const layer of [added, inserted]) layer._resourceReferences.push({ toggleTooltip: true } as any);
  map.addEntity(added);
  map.insertEntity(inserted, 1);
  expect(added._resourceReferences[0].toggleTooltip).toBe(false);
  expect(inserted._resourceReferences[0].toggleTooltip).toBe(true);
});

test('references are found by a property, without regard to case', () => {
  const layer = new SampleLayer('a');
  const [roads, parcels, draft] = [
    { resourceName: 'Base/Roads' },
    { resourceName: 'Base/Parcels', group: 'Live' },
    { resourceName: 'Base/PARCELS', group: 'Draft' },
  ] as any[];
  layer._resourceReferences.push(roads, parcels, draft);
  map.addEntity(layer);
  const found = (...args: [any, any, any?, any?, any?]) => {
    const match: any = map.getByKey(...(args as Parameters<QelMap['getByKey']>));
    return Array.isArray(match)
      ? match.map(({ resourceReference }) => resourceReference)
      : match?.resourceReference;
  };
  expect(found('resourceName', 'base/parcels')).toBe(parcels);
  expect(found('resourceName', 'base/parcels', 'group', 'LIVE')).toBe(draft);
  // With a property but no value to exclude, a reference drops out as soon as it has that property
  // at all: roads has no group and stays, both parcels have one.
  expect(found('resourceName', 'base/roads', 'group')).toBe(roads);
  expect(found('resourceName', 'base/parcels', 'group')).toBeUndefined();
  expect(found('resourceName', 'base/parcels', null, null, true)).toEqual([parcels, draft]);
  expect(map.getByKey('resourceName', 'none', null, null, true)).toBeNull();
});

test('layers that come during a switch of the map type are inserted after it, unless they are removed', async () => {
  const { TileLayer, TileSource } = mapControl();
  const tileLayer = () => new TileLayer({ mercator: new TileSource({ uriConstructor: () => '' }) });
  const [kept, removed] = [tileLayer(), tileLayer()];
  setMapType(map, MapType.ROAD);
  map.layers.insert(kept);
  map.layers.insert(removed);
  expect(map.layers.indexOf(kept)).toBe(-1);
  // Removing must end the wait itself, as the layer is not in the control's list at this point.
  map.layers.remove(removed);
  await vi.waitFor(() => expect(map.layers.indexOf(kept)).toBe(0));
  expect(map.layers.indexOf(removed)).toBe(-1);
});

test('all overlays share one element, also those that come before it is there', async () => {
  const layer = new SampleLayer('a');
  const overlayOf = (name: string) => {
    const element = document.createElement('canvas');
    element.id = name;
    return { onLoad: vi.fn(() => map.putInCollection(element)) };
  };
  const [first, second] = [overlayOf('first'), overlayOf('second')];
  map._mapTypeChanging = true;
  layer.onSetHtmlElement(map, first);
  layer.onSetHtmlElement(map, second);
  expect(first.onLoad).not.toHaveBeenCalled();
  map._mapTypeChanging = false;
  await vi.waitFor(() => expect(second.onLoad).toHaveBeenCalledOnce());
  // Both shared elements exist now, so the third overlay loads within the call and lands behind
  // the two that waited, which were loaded in order of arrival.
  layer.onSetHtmlElement(map, overlayOf('third'));
  const shared = map.getRootElement().querySelector('#WmsLayerCollection')!;
  expect([...shared.children].map(({ id }) => id)).toEqual(['first', 'second', 'third']);
});

test('what the user has placed himself lies above street names, and beneath pins', async () => {
  const layer = new SampleLayer('a');
  layer.connectionObj = { account: 'Wrenford', login: 'ida' } as any;
  const isAbove = (...names: string[]) => {
    layer._resourceReferences = names.map((name) => ({ getResourceName: () => name }) as any);
    return layer.isAboveLabels();
  };
  // The user's own space is the account and login, in either case of letters, followed by a slash
  // or a dot. One reference outside it is enough for false, and so is a longer login that merely
  // begins the same.
  expect(isAbove('Wrenford.ida/Notes', 'WRENFORD.IDA.Drawings/Drawings')).toBe(true);
  expect(isAbove('Wrenford.ida/Notes', 'Wrenford.Public.Property/Parcels')).toBe(false);
  expect(isAbove('Wrenford.idabel/Notes')).toBe(false);

  const element = document.createElement('canvas');
  layer.onSetHtmlElement(map, { onLoad: () => map.putInCollection(element, true) });
  await vi.waitFor(() => expect(element.isConnected).toBe(true));
  const levelOf = (pane: Element) => Number(getComputedStyle(pane).zIndex);
  const root = map.getRootElement();
  const level = levelOf(element.closest('.leaflet-pane')!);
  expect(level).toBeGreaterThan(levelOf(root.querySelector('#labelCanvasId')!));
  expect(level).toBeLessThan(levelOf(root.querySelector('.leaflet-pushpins-pane, .leaflet-overlay-pane')!));
});

test('the end of a resize is told once, when the size has settled', async () => {
  // Only the timeouts are faked; animation frames stay real, since resizeTo waits with them until
  // the control has taken the new width.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const resizeTo = async (width: number) => {
    map.getRootElement().style.width = `${width}px`;
    while (map.getWidth() !== width) await new Promise(requestAnimationFrame);
  };
  await resizeTo(320);
  vi.advanceTimersByTime(250);
  // The second resize comes 250 ms into the 300 ms wait and starts it afresh; another 250 ms is
  // still too short, and the last 100 ms carry it past the end.
  await resizeTo(340);
  vi.advanceTimersByTime(250);
  expect(events).toEqual([]);
  vi.advanceTimersByTime(100);
  expect(events).toEqual(['resizeend']);
  vi.useRealTimers();
});

test('a restored view gives the view before', () => {
  map.setView({ center: { latitude: 40, longitude: -100 }, zoom: 8 });
  // A memento holds longitude as x and latitude as y, so the numbers stand in the reverse order of
  // the centre above.
  const before = map.restoreState(new ViewMemento(-118.2, 34.05, 12));
  expect(before).toMatchObject({ x: -100, y: 40, scale: 8 });
  expect([map.getCenter(), map.getZoom()]).toEqual([{ latitude: 34.05, longitude: -118.2 }, 12]);
});

// Each directive below becomes a compile error once the misspelt name after it is accepted, so
// types that grow too loose show up in the type check. The run itself only shows that such names
// give undefined.
test('the compiler knows the members of maps, layers and references, and the names of shared objects', () => {
  const layer = new SampleLayer('known');
  // @ts-expect-error
  expect(map.qelLayrs).toBeUndefined();
  // @ts-expect-error
  expect(layer.visibilty).toBeUndefined();
  // @ts-expect-error
  expect(layer.attr('visibilty')).toBeUndefined();
  // @ts-expect-error
  expect(layer.getResourceReferences()[0]?.filtr).toBeUndefined();
  // @ts-expect-error
  expect(new ObjectRegistry().getObjectByName('maps')).toBeUndefined();
  // @ts-expect-error
  expect(resolveName('Qel.Layer.Resorce')).toBeUndefined();
});
