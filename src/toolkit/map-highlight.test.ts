/*
 * Checks on a sample map that a highlight replaces the one before, that resetting takes it off
 * again, and that a streamed record is drawn without the server. Each test starts with a new
 * connection and map, which are taken away afterwards. The highlight layers are made in the tests
 * and handed over as parameters, so the map has none until something is drawn.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connect, removeMap, SampleConnection, sampleMap } from '../../testing/sample-map.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { WmsLayer } from '../map/layers/wms-layer.ts';
import type { QelMap } from '../map/object/types.ts';
import { Record } from '../records/record.ts';
import { ResourceReference } from '../resources/resource-reference.ts';
import '../drawing/names.ts';
import { SFLHiLiteLayer } from '../streaming/layer/hilite-layer.ts';
import { SFLResourceReference } from '../streaming/reference/sfl-resource-reference.ts';
import '../styles/names.ts';
import { DrawShape, getMaxZIndex, ResetShape } from './map-highlight.ts';

let map: QelMap;

beforeEach(async () => {
  connect(new SampleConnection());
  map = await sampleMap();
});
afterEach(() => {
  removeMap(map);
  // The registry outlives a single test, so its entry is deleted by hand.
  delete Connections.MX;
  vi.restoreAllMocks();
});

function recordOf(id: string, geoType: number): Record {
  const record = new Record(['_QEL_ID'], 'A/Parcels');
  record.val('_QEL_ID', id);
  record.val('_GEO_TYPE', geoType);
  return record;
}

const overrides = { styleOverridePoint: 'SIZE:9', styleOverridePolygon: 'SIZE:2' };

// The geometry type decides both the symbolizer and which of the two overrides is used.
test.each([
  ['a point', 1, 'Qel.Core.Drawing.ImageSymbolizer=SIZE:9'],
  ['an area', 3, 'Qel.Core.Drawing.BasicSymbolizer=SIZE:2'],
])('%s is highlighted alone, in place of the one before', (_what, geoType, styleOverrides) => {
  const hiliteLayer = new WmsLayer('marks', 'MX');
  const active = new ResourceReference('A/Parcels', 'MX');
  DrawShape(recordOf('1', geoType), map, active, overrides);
  // Without a highlight layer DrawShape returns before it touches the map.
  expect(map.qelLayers).toEqual([]);
  for (const id of ['1', '2']) {
    DrawShape(recordOf(id, geoType), map, active, { hiliteLayer, type: 'subject', ...overrides });
  }
  const references = hiliteLayer.getResourceReferences();
  expect(references.map(({ id, showField }) => [id, showField])).toEqual([['subject', '_QEL_ID']]);
  // The layer was emptied before the second drawing, so record 1 is gone.
  expect(references[0].showRecords.toArray()).toEqual(['2']);
  expect(references[0].styleOverrides).toBe(styleOverrides);
  expect(map.qelLayers).toEqual([hiliteLayer]);
  // The result never falls below 2, even if the layer lies lower.
  expect(getMaxZIndex(map)).toBe(Math.max(2, hiliteLayer.zIndex!));
  ResetShape(map, { hiliteLayer });
  expect(map.qelLayers).toEqual([]);
});

test('a record of a streamed layer is drawn from the device', () => {
  const hiliteLayer = new WmsLayer('marks', 'MX');
  const hiliteSFLayer = new SFLHiLiteLayer('streamedMarks', 'MX');
  const active = new SFLResourceReference('A/Parcels', 'MX');
  DrawShape(recordOf('1', 3), map, active, { hiliteLayer, hiliteSFLayer, type: 'hilite', ...overrides });
  const [reference] = hiliteSFLayer._resourceReferences;
  expect(reference.getDataManager().isOnDevice('_QEL_ID', '1')).toBe(true);
  expect(reference.disableServerCalls).toBe(true);
  // Measurements aren't shown for the type "hilite", so the plain layer stays off the map.
  expect(map.qelLayers).toEqual([hiliteSFLayer]);
});
