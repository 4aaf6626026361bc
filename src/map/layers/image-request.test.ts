/*
 * Checks which parameters a layer's image request carries, by adding references to a fresh layer,
 * building the request and reading its address back into names and values. The map is made once
 * and shared by the tests, while the connection and the layer are renewed before each one. What a
 * test puts on the map must therefore be taken off again, but changes to the layer need no
 * undoing.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  connect,
  parametersOf,
  removeMap,
  SampleConnection,
  sampleMap,
} from '../../../testing/sample-map.ts';
import { MXDataResourceReference } from '../../resources/mxdata-resource-reference.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { SldBodyStyle } from '../../styles/style.ts';
import type { QelMap } from '../object/types.ts';
import type { ImageRequest } from './image-request.ts';
import { WmsLayer } from './wms-layer.ts';

let map: QelMap;
let layer: WmsLayer;

beforeAll(async () => {
  map = await sampleMap();
});
afterAll(() => removeMap(map));
beforeEach(() => {
  connect(new SampleConnection());
  layer = new WmsLayer('Work', 'MX', null, map);
});

function add(name: string, settings: object = {}): ResourceReference {
  const reference = new ResourceReference(name, 'MX', settings);
  layer.addChild(reference);
  return reference;
}

/**
 * Relies on the callback running before getImageRequest returns, which it does when the connection
 * is ready. The result is undefined when the callback gets no request, and equally when it has not
 * run yet.
 */
function request(overrides?: object): ImageRequest | undefined {
  let built: ImageRequest | undefined;
  layer.getImageRequest((answer) => {
    built = answer;
  }, overrides);
  return built;
}

/**
 * Setting notUnique keeps out the random rnd value, so that results can be compared exactly. A
 * layer with nothing to draw makes this throw.
 */
function parameters(overrides?: object): { [name: string]: string } {
  return Object.fromEntries(parametersOf(request({ notUnique: true, ...overrides })!.fullUrl));
}

test('one request carries all visible references, with a place for each in every list', () => {
  add('Acct/Parcels', { style: 'Acct/Parcels.sld', styleOverrides: 'BasicSymbolizer=SIZE:2;' });
  add('Acct/Hidden', { visibilityPreference: false, filter: 'Z = 1' });
  add('Acct/Roads', {
    filter: 'KIND = 1 & 2',
    resourceNames: ['Acct/Roads', 'Acct/Paths'],
    dataResourceName: 'Acct/Ways',
  });
  // Two names in one reference take two places: the three visible references give four layer
  // names, and the filter of Roads is the second of four entries in query.
  add('Acct/Signs', { resourceNames: ['Acct/Signs', 'Acct_T12/Posts'] });
  const view = { xMin: 1, yMin: 2, xMax: 3, yMax: 4, width: 30, height: 20 };
  const { fullUrl, serviceUrl, resourceReferences, method } = request({ notUnique: true, ...view })!;
  expect([serviceUrl, method]).toEqual(['https://t.data.test/GetMap.aspx', 'GET']);
  expect(resourceReferences).toHaveLength(3);
  // The order of the pairs counts here too. A list with nothing but empty entries is dropped,
  // which is why attributeLinks is missing.
  expect(parametersOf(fullUrl)).toEqual([
    ['bbox', '1,2,3,4'],
    ['width', '30'],
    ['height', '20'],
    ['layers', 'Acct/Parcels,Acct/Ways,Acct/Signs,Acct_T12/Posts'],
    [
      'sld',
      'Acct/Parcels.sld,Acct.ida/Styles/Roads/Default.sld.xml,' +
        'Acct.ida/Styles/Signs/Default.sld.xml,Acct.ida/Styles/Signs/Default.sld.xml',
    ],
    ['styleOverrides', 'BasicSymbolizer=SIZE:2;,,'],
    ['query', ',KIND = 1 & 2,,'],
  ]);
  // Without notUnique every build gets a new GUID.
  expect(request()!.queryParams.rnd).not.toBe(request()!.queryParams.rnd);
});

test('a style document goes before the paths, and the last one counts', () => {
  add('Acct/A');
  add('Acct/B', { style: new SldBodyStyle('<first/>') });
  add('Acct/C', { style: new SldBodyStyle('<second/>', 'LINK') });
  // Each style document overwrites the one before, and any document keeps sld out, even though the
  // first reference has a style path. Links still keep one place per name: two empty ones, then
  // LINK.
  expect(parameters()).toMatchObject({ sld_body: '<second/>', attributeLinks: ',,LINK' });
  expect(parameters()).not.toHaveProperty('sld');
});

test('records to show are sent rather than those to hide, and render options in their own spelling', () => {
  const reference = add('Acct/A', { hideField: 'APN' });
  reference.hideRecords.addRange(['1', '2']);
  Object.assign(layer, { antiAlias: false, Output: 'png', width: 7 });
  expect(parameters()).toMatchObject({
    hideField: 'APN',
    hideValues: '1,2',
    antiAlias: 'false',
    Output: 'png',
  });
  // Render options come after the size, and a repeated name would replace the earlier value; 300,
  // the width of the map, shows that the layer's own 7 is not passed on.
  expect(parameters()).toMatchObject({ width: '300' });
  // The hide settings stay on the reference, but a single record to show is enough to leave them
  // out.
  reference.showField = 'ID';
  reference.showRecords.add(3);
  expect(parameters()).toMatchObject({ showField: 'ID', showValues: '3' });
  expect(parameters()).not.toHaveProperty('hideField');
});

test('the conditions of the whole map choose the styles', () => {
  const reference = add('Acct/A');
  reference.conditionStyles.push({ condition: 'DETAIL', style: new SldBodyStyle('<detail/>') });
  const other = new WmsLayer('Other', 'MX');
  const flag = { visibilityTrueCondition: 'DETAIL', visibilityFalseCondition: 'PLAIN' };
  other.addChild(new ResourceReference('Acct/B', 'MX', flag));
  map.qelLayers = [other];
  expect(parameters().sld_body).toBe('<detail/>');
  // DETAIL held only through the visible reference of the other layer. Once that is hidden, the
  // conditional style no longer applies.
  other._resourceReferences[0].visibilityPreference = false;
  expect(parameters()).not.toHaveProperty('sld_body');
  map.qelLayers = [];
});

test('a layer with nothing to draw has no request', () => {
  expect(request()).toBeUndefined();
  // The layer now has a reference, but the zoom of the sample map lies outside 18 to 21, so it is
  // not visible.
  add('Acct/A', { zoomRange: { min: 18, max: 21 } });
  expect(request()).toBeUndefined();
});

test('an image of queried records carries them as JSON', () => {
  const source = 'https://data.test/app/GetQuery.aspx?datasource=Acct/Zones&fields=A=B&query=X';
  const reference = new MXDataResourceReference('Acct/A', 'MX', {
    style: 'Acct/A.sld',
    recordProcessors: [{ type: 'Count' }],
    inclusionGeometrySource: source,
    exclusionGeometries: 'POINT(1 2)',
    displayInfo: true,
    criteria: 'A,B',
    showField: 'APN',
  });
  reference._recordProcessors = [{ type: 'Count' } as any];
  reference.showRecords.add('7');
  layer.addChild(reference);
  // Only the box is overridden, so the size below is still the map's 300 by 200. The method is
  // POST because displayInfo is set on a queried reference.
  const { serviceUrl, method, queryParams } = request({ xMin: 1, yMin: 2, xMax: 3, yMax: 4 })!;
  expect([serviceUrl, method]).toEqual(['https://t.data.test/MXDATA/Acct/A', 'POST']);
  expect(JSON.parse(queryParams.recordProcessors)).toEqual([
    { type: 'Count' },
    { type: 'SLDProcessor', params: { sld: 'Acct/A.sld' } },
  ]);
  const zones = {
    host: 'data.test',
    service: '/app/GetQuery.aspx',
    datasource: 'Acct/Zones',
    query: { query: 'X' },
  };
  // Three conditions are joined by $and; a single one would stand alone.
  expect(JSON.parse(queryParams.query)).toEqual({
    $and: [
      { GEOMETRY: { $intersects: zones } },
      { GEOMETRY: { $nintersects: 'POINT(1 2)' } },
      { APN: { $in: ['7'] } },
    ],
  });
  expect(JSON.parse(queryParams.outputWriter).params).toEqual({
    width: 300,
    height: 200,
    bbox: [1, 2, 3, 4],
    cache: true,
    stats: { type: 'count', criteria: ['A', 'B'] },
  });
  expect(() => layer.addChild(new ResourceReference('Acct/B', 'MX'))).toThrow(
    'Only a single MXDataResourceReference',
  );
  // The refused reference must not have been added before the error was thrown.
  expect(layer._resourceReferences).toEqual([reference]);
});
