/*
 * Exercises the map functions on maps made by the loaded map control, and reads results back
 * through the getters, the pixel conversions and the drawn SVG. The control is loaded once, before
 * the first test. After that `makeMap` puts a new map into the shared variable `map`, which the
 * tests use and the hook after each test disposes. Where the control or its maths module answers
 * asynchronously, a test waits for `later`; events sent by `notify` and simulated positions are
 * expected to take effect at once.
 */
import { afterEach, beforeAll, expect, test } from 'vitest';
import { Point } from '../../geometry/point.ts';
import { loadMapControl, mapControl } from '../../platform/map-control/map-control.ts';
import type { PositionFix } from '../../position/fix.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import { scaleToZoomLevel, zoomLevelToScale } from '../../resources/scale.ts';
import type { QelMap } from '../object/types.ts';
import { addCallback, notify } from './callbacks.ts';
import { autoPanning, showCurrentIndicator } from './device-position.ts';
import { getMapType, MapType, setMapType } from './map-type.ts';
import { getBounds, getCenter, getMap, type MapParameters, panBy, setBounds, setView } from './view.ts';
import { toShape } from './wkt-shape.ts';

let map: QelMap;

beforeAll(() => loadMapControl());

// Tests without a map of their own leave the previous one in `map`, so it is disposed and removed
// once more and has to bear that.
afterEach(() => {
  map?.dispose();
  map?.getRootElement().remove();
});

function makeMap(parameters: MapParameters = {}): QelMap {
  const element = document.createElement('div');
  // The pixel test depends on these numbers: the middle of the element is at 150.5, 100.5, and its
  // corner is at 10, 30 in the page.
  element.style.cssText = 'position: absolute; left: 10px; top: 30px; width: 301px; height: 201px';
  document.body.append(element);
  map = getMap(element, { hideOverlays: true, hideScalebar: true, ...parameters });
  return map;
}

/**
 * Resolves in a later task, after timers without a delay that were set before it.
 */
const later = () => new Promise((resolve) => setTimeout(resolve));

test('a map opens on its bounds, else on its centre, else at the standard place', () => {
  expect(getCenter(makeMap())).toMatchObject({ x: -130, y: 31 });
  const bounds = { xMin: -118.2, yMin: 34, xMax: -118, yMax: 34.1 };
  const shown = getBounds(makeMap({ bounds, center: { x: 1, y: 1 }, zoomLevel: 3 }));
  // The view has to keep the shape of the element, so it may show more than the box but not less.
  expect(shown.xMin <= -118.2 && shown.xMax >= -118 && shown.yMin <= 34 && shown.yMax >= 34.1).toBe(true);
  // NONE is 0, which `getMap` takes for no type at all; the map then stays on the mercator type it
  // was created with, and that reads as NONE.
  expect(makeMap({ center: { x: 1, y: 2 }, zoomLevel: 9, mapType: MapType.NONE }).getZoom()).toBe(9);
  expect(getMapType(map)).toBe(MapType.NONE);
});

test('the map type is switched, and other labels on aerial images are announced too', async () => {
  makeMap({ mapType: MapType.HYBRID });
  const told: any[] = [];
  // Lets the control's own report of the first type pass, so that `told` starts empty.
  await later();
  addCallback(map, 'maptypechanged', (event) => told.push(event));
  // The control stays on aerial and only the labels change, so `setMapType` sends the event
  // itself, within the call.
  setMapType(map, MapType.AERIAL);
  expect(told).toMatchObject([{ oldMapTypeId: 'aerial', newMapTypeId: 'aerial', targetType: 'map' }]);
  expect(getMapType(map)).toBe(MapType.AERIAL);
  setMapType(map, MapType.AERIAL);
  expect(told).toHaveLength(1);

  setMapType(map, MapType.ROAD);
  expect(map._mapTypeChanging).toBe(true);
  await later();
  expect([map._mapTypeChanging, getMapType(map), told.length]).toEqual([false, MapType.ROAD, 2]);
  // The switch to roads made the labels visible again, so aerial now counts as HYBRID although the
  // map shows roads.
  expect(getMapType(map, mapControl().MapTypeId.aerial)).toBe(MapType.HYBRID);
  // Any number other than NONE, ROAD and AERIAL ends up as aerial with labels.
  setMapType(map, 7);
  expect(getMapType(map)).toBe(MapType.HYBRID);
});

// Text without a number becomes NaN, which fails every range comparison and is refused by that. A
// zoom of 0 counts as not given, so that view asks for nothing.
test.each([
  ['a longitude of 181', { center: { x: 181, y: 0 } }],
  ['a latitude that is no number', { center: { x: 0, y: 'north' } }],
  ['zoom 24', { center: { x: 0, y: 0 }, zoom: 24 }],
  ['a zoom without a number', { zoom: 'far' }],
  ['neither centre nor zoom', { zoom: 0 }],
  ['nothing', null],
])('a view with %s is refused', (_what, view) => {
  makeMap();
  expect(setView(map, view as any)).toBe(false);
  expect(getCenter(map)).toMatchObject({ x: -130, y: 31 });
});

test('the view is set, fitted and moved', () => {
  makeMap();
  expect(setView(map, { center: { x: '-118', y: '34' }, zoom: '17' })).toBe(true);
  expect([getCenter(map).x, getCenter(map).y, map.getZoom()]).toEqual([-118, 34, 17]);
  // Has to be read before the pan, because pixel positions count from the current centre.
  const place = pixelToLatLng(map, { x: 40, y: -30 });
  panBy(map, 40, -30);
  expect(getCenter(map).x).toBeCloseTo(place.x, 9);
  // One edge that is NaN makes `setBounds` return before it touches the view, so zoom 17 stays.
  setBounds(map, { xMin: 0, yMin: 0, xMax: Number.NaN, yMax: 1 });
  expect(map.getZoom()).toBe(17);
  const box = { xMin: -118.2, yMin: 34, xMax: -118, yMax: 34.1 };
  setBounds(map, box);
  const fitted = map.getZoom();
  setBounds(map, box, -2);
  expect(map.getZoom()).toBe(fitted - 2);
});

test('a pointer event is a pixel position already; a place is converted', () => {
  makeMap({ center: { x: -118, y: 34 }, zoomLevel: 15 });
  const event = { getX: () => 10, getY: () => 20 };
  expect(latLngToPixel(map, event)).toMatchObject({ x: 10, y: 20 });
  // Pixels count from the centre by default: 10 + 150.5 = 160.5 and 20 + 100.5 = 120.5 from the
  // element's corner. The page position adds the element's own 10 and 30.
  expect(latLngToPixel(map, event, PixelReference.Control)).toMatchObject({ x: 160.5, y: 120.5 });
  expect(latLngToPixel(map, event, PixelReference.Page)).toMatchObject({ x: 170.5, y: 150.5 });
  const place = pixelToLatLng(map, event);
  expect(latLngToPixel(map, place).x).toBeCloseTo(10, 6);
  expect(latLngToPixel(map, { latitude: place.y, longitude: place.x }).y).toBeCloseTo(20, 6);
});

test('handlers skip events that are marked handled, but for those that run once', () => {
  makeMap();
  const heard: string[] = [];
  addCallback(map, 'mousemove', () => heard.push('plain'), false);
  addCallback(map, 'mousemove', () => heard.push('throttled'), 250);
  notify(map, 'mousemove', {});
  notify(map, 'mousemove', {});
  addCallback(map, 'mousemove', () => heard.push('once'), true);
  notify(map, 'mousemove', { handled: true });
  notify(map, 'mousemove', { handled: true });
  // The second event falls within the 250 milliseconds and reaches only the plain handler. Of the
  // two handled events, the first reaches the handler that runs once, and the second nobody.
  expect(heard).toEqual(['plain', 'throttled', 'plain', 'once']);
});

// Scales are whole numbers, so the way back has to absorb rounding: twice 1779 is 3558, not 3557,
// yet both must give whole levels.
test.each([
  [17, 3557],
  ['18', 1779],
  [21, 222],
])('zoom level %s is the scale %i', (level, scale) => {
  expect(zoomLevelToScale(level)).toBe(scale);
  expect(scaleToZoomLevel(String(scale))).toBe(Number(level));
});

test('what is no number has neither scale nor level', () => {
  expect([zoomLevelToScale('x'), scaleToZoomLevel(0), scaleToZoomLevel('x')]).toEqual([null, null, null]);
});

test('WKT becomes a tagged shape', () => {
  const types = ['POINT(1 2)', 'LINESTRING(1 2,3 4)', 'MULTIPOLYGON(((0 0,1 0,1 1,0 0)))', 'CIRCLE(1 2,3 4)'];
  expect(types.map((wkt) => toShape(wkt)?.Type)).toEqual(['Point', 'Linestring', 'Polygon', 'Circle']);
  // An unsupported kind gives null, whereas a supported kind with unusable coordinates throws.
  expect(toShape('MULTIPOINT(1 2)')).toBeNull();
  expect(() => toShape('POLYGON((0 0,1 1))')).toThrow();
});

function fixAt(latitude: number, longitude: number, more: Partial<PositionFix> = {}): PositionFix {
  return { coords: { latitude, longitude, accuracy: 50 }, timestamp: 0, ...more };
}

test('the map follows real fixes until the user pans, and goes to the newest one when it follows again', async () => {
  const announce = (fix: PositionFix) => GeoLocationManager.runSimulation(fix);
  makeMap({ center: { x: -118, y: 34 } });
  autoPanning.init(map);
  showCurrentIndicator(map);
  // The indicator subscribes only once the maths module has called back; a position announced
  // earlier would not be drawn.
  await later();
  const shapes = () => map.getRootElement().querySelectorAll('svg path').length;

  announce(fixAt(0, 0, { isPlaceholder: true }));
  expect([getCenter(map).x, shapes()]).toEqual([-118, 0]);
  announce(fixAt(35, -117));
  const drawn = shapes();
  expect([getCenter(map).x, map.getZoom()]).toEqual([-117, 18]);
  expect(drawn).toBeGreaterThan(1);

  // With neither a cause nor a point this is no act of the user, so following goes on.
  notify(map, 'viewchangeend', { target: map });
  announce(fixAt(35, -116));
  // The same number of paths shows that the old circle and pin were removed before the new ones
  // were added.
  expect([getCenter(map).x, shapes()]).toEqual([-116, drawn]);
  // A point without a cause means panning, which ends the following.
  notify(map, 'viewchangestart', { target: map, point: { x: 1, y: 1 } });
  announce(fixAt(35, -115));
  expect(getCenter(map).x).toBe(-116);
  // The position at -115 was remembered though not followed, so the map goes there without a new
  // announcement.
  autoPanning.activate();
  expect(getCenter(map).x).toBe(-115);
  expect(getCenter(map)).toBeInstanceOf(Point);
});
