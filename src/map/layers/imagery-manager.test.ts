/*
 * Runs the manager against a sample map that starts one zoom level below the threshold, so that a
 * single step of zoom crosses it. The tests watch two things together: the type that the control
 * shows, and which layers in the map's list are switched on. The zoom handler is called by hand
 * after each change of view.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connect, removeMap, SampleConnection, sampleMap } from '../../../testing/sample-map.ts';
import { getMapType, MapType } from '../facade/map-type.ts';
import type { QelMap } from '../object/types.ts';
import { ImageryManager } from './imagery-manager.ts';
import { TileLayer } from './tile-layer.ts';

let map: QelMap;
let manager: ImageryManager;

beforeEach(async () => {
  connect(new SampleConnection());
  map = await sampleMap({ zoomLevel: 19, mapType: MapType.HYBRID });
  manager = new ImageryManager({ mapObj: map, minMercatorZoom: '20' });
});
afterEach(() => removeMap(map));

const switchedOn = () =>
  map.qelLayers.filter((layer) => layer.getResourceReferences()[0].visibilityPreference).map(({ id }) => id);

test('beyond the control’s imagery that of the data service takes over, and back', () => {
  // No type has been set yet, so all three layers still have their initial preference.
  expect(switchedOn()).toEqual(['RoadsLayer', 'AerialLayer', 'HybridLayer']);
  manager.setMapType(MapType.HYBRID);
  map.setView({ zoom: 20 });
  manager.zoomHandler();
  expect([getMapType(map), manager.getMapType(), switchedOn()]).toEqual([
    MapType.NONE,
    MapType.HYBRID,
    ['HybridLayer'],
  ]);
  const changed = vi.fn();
  manager.mapTypeChanged.addCallback(changed);
  // At zoom 20 the control stays blank, while observers get the chosen type.
  manager.setMapType(MapType.ROAD);
  expect([getMapType(map), switchedOn(), changed.mock.calls[0][0]]).toEqual([
    MapType.NONE,
    ['RoadsLayer'],
    MapType.ROAD,
  ]);
  map.setView({ zoom: 19 });
  manager.zoomHandler();
  expect(getMapType(map)).toBe(MapType.ROAD);
  // With the blank type chosen, the handler has nothing to restore below the threshold.
  manager.setMapType(MapType.NONE);
  manager.zoomHandler();
  expect([getMapType(map), switchedOn()]).toEqual([MapType.NONE, []]);
});

test('a composition’s own imagery layer takes the place of the manager’s', () => {
  const own = new TileLayer('HybridLayer', 'MX');
  own.addChild('Acct/Hybrid');
  map.addEntity(own);
  manager.setupImagery('aerial');
  // The manager's own hybrid layer stays in the list with its preference untouched, hence the id
  // twice.
  expect([own.zIndex, own.showInLegend, switchedOn()]).toEqual([
    map.qelLayers[2].zIndex,
    false,
    ['HybridLayer', 'HybridLayer'],
  ]);
  manager.setMapType(MapType.ROAD);
  expect(own._resourceReferences[0].visibilityPreference).toBe(false);
  // The composition's layer leaves with it; the manager's own one is still there.
  map.removeEntity(own);
  expect(map.qelLayers).toHaveLength(3);
});

// What parses to 0 or to no number falls back to 19.
test.each([
  [0, 19],
  ['abc', 19],
  [undefined, 19],
  ['20', 20],
])('a threshold of %s is zoom level %i', (minMercatorZoom, min) => {
  expect(new ImageryManager({ minMercatorZoom }).getMercatorZoomRange()).toEqual({ min, max: 21 });
});
