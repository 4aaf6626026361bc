import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { Connections } from '../foundation/registries/connections.ts';
import { loadMapControl } from '../platform/map-control/map-control.ts';
import { getPosition } from '../platform/shell/position.ts';
import { keepRunning, letSleep } from '../platform/shell/power.ts';
import '../map/facade/names.ts';
import { autoPanning, showCurrentIndicator } from '../map/facade/device-position.ts';
import { getCenter, getMap } from '../map/facade/view.ts';
import type { PositionFix } from './fix.ts';
import { GeoLocationManager, LocationManager } from './location-manager.ts';
import { GeoLocationFactory } from './location-observer.ts';
import './names.ts';

/** Metres to degrees of latitude, roughly. */
const METRE = 1 / 111_195;

function fixAt(latitude: number, longitude: number, seconds = 0, accuracy = 5): PositionFix {
  return { coords: { latitude, longitude, accuracy, heading: 90 }, timestamp: seconds * 1000 };
}

let reportFix: (fix: PositionFix) => void;
let reportFailure: (failure: object) => void;
let watchOptions: PositionOptions | undefined;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((onFix, onFailure, options) => {
    reportFix = onFix as any;
    reportFailure = onFailure as any;
    watchOptions = options;
    return 1;
  });
});

afterEach(() => {
  GeoLocationManager.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('the position source', () => {
  test('announces the newest fix at its own rate, and a placeholder until the device has answered', () => {
    const manager = new LocationManager();
    const heard: PositionFix[] = [];
    manager.locationChangedEventHandler.addCallback((fix) => heard.push(fix));
    manager.init({ timeout: '7' });
    vi.advanceTimersByTime(3000);
    expect(watchOptions).toEqual({ enableHighAccuracy: true, timeout: 7000 });
    expect(heard).toMatchObject([
      { coords: { latitude: 0, longitude: 0, accuracy: 100 }, isPlaceholder: true },
    ]);

    reportFix(fixAt(47, 8));
    reportFix(fixAt(47, 9));
    expect(heard).toHaveLength(1);
    vi.advanceTimersByTime(6000);
    expect(heard.slice(1).map(({ coords }) => coords.longitude)).toEqual([9, 9]);
    expect(heard[1]).toBe(heard[2]);
    expect(manager.getCurrentLocation()).toBe(heard[2]);

    manager.init({ interval: 1 });
    vi.advanceTimersByTime(3000);
    expect(heard).toHaveLength(4);
    manager.stop();
    manager.start();
    vi.advanceTimersByTime(3000);
    expect(heard).toHaveLength(7);
    manager.dispose();
    vi.advanceTimersByTime(3000);
    expect(heard).toHaveLength(7);
  });

  test.each([
    ['5', 5, 5],
    [2.9, 2, 2],
    [0, 3, 3],
    ['soon', 3, 3],
    [-2, 3, 3],
    [undefined, 3, 3],
  ])('the settings of %s seconds', (seconds, interval, timeOut) => {
    const manager = new LocationManager();
    manager.setGpsPollingInterval(seconds);
    manager.setGpsTimeOut(seconds);
    expect([manager.getGpsPollingInterval(), manager.getGpsTimeOut()]).toEqual([interval, timeOut]);
  });

  test('a default location stands in for the device, unless it lies on the equator', () => {
    const manager = new LocationManager();
    manager.init({ defaultLocation: { coords: { latitude: 0, longitude: 8 } } });
    expect(manager.getCurrentLocation().coords.longitude).toBe(0);
    manager.init({ defaultLocation: { coords: { latitude: 47, longitude: 8 } } });
    expect(manager.getCurrentLocation()).toMatchObject({
      coords: { latitude: 47, longitude: 8, accuracy: 100 },
      isPlaceholder: true,
    });
    manager.dispose();
  });

  test("logs the device's errors and goes on", () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    GeoLocationManager.start();
    reportFailure({ code: 3, message: 'Timeout expired' });
    expect(logged.mock.calls).toEqual([
      ['Cannot get the current location {"code":3,"message":"Timeout expired"}'],
    ]);
  });

  test('after a refusal the position is followed again once the device gives one', () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    GeoLocationManager.start();
    GeoLocationManager.followAgain();
    expect(navigator.geolocation.watchPosition).toHaveBeenCalledTimes(1);
    reportFailure({ code: 1, message: 'Denied' });
    GeoLocationManager.followAgain();
    expect(navigator.geolocation.watchPosition).toHaveBeenCalledTimes(2);
  });

  test('who asks once for a followed position need not wait until the device moves', () => {
    const asked = vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation(() => {});
    const manager = new LocationManager();
    getPosition(vi.fn(), vi.fn());
    manager.start();
    getPosition(vi.fn(), vi.fn());
    reportFix(fixAt(47, 8));
    getPosition(vi.fn(), vi.fn());
    manager.dispose();
    const ages = asked.mock.calls.map(([, , options]) => options?.maximumAge);
    expect(ages).toEqual([undefined, undefined, Infinity]);
  });

  test('rests while nobody sees the app, unless a trail is recorded, and asks nobody twice who has refused', () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const endWatch = vi.spyOn(navigator.geolocation, 'clearWatch').mockImplementation(() => {});
    const visibility = vi.spyOn(document, 'visibilityState', 'get');
    const turn = (state: DocumentVisibilityState) => {
      visibility.mockReturnValue(state);
      document.dispatchEvent(new Event('visibilitychange'));
    };
    const heard = vi.fn();
    GeoLocationManager.start();
    GeoLocationManager.locationChangedEventHandler.addCallback(heard);
    turn('hidden');
    vi.advanceTimersByTime(60_000);
    expect([endWatch.mock.calls.length, heard.mock.calls.length]).toEqual([1, 0]);
    turn('visible');
    vi.advanceTimersByTime(3000);
    expect(heard).toHaveBeenCalledOnce();

    keepRunning();
    turn('hidden');
    vi.advanceTimersByTime(3000);
    letSleep();
    expect([endWatch.mock.calls.length, heard.mock.calls.length]).toEqual([1, 2]);

    reportFailure({ code: 1, message: 'Denied' });
    turn('hidden');
    turn('visible');
    expect(navigator.geolocation.watchPosition).toHaveBeenCalledTimes(2);
  });

  test('who asks a device that never answers hears of the end, once', () => {
    const asked = vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation(() => {});
    const [found, failed] = [vi.fn(), vi.fn()];
    getPosition(found, failed, { timeout: 15_000 });
    vi.advanceTimersByTime(60_000);
    expect(failed).toHaveBeenCalledOnce();
    asked.mock.calls[0][0](fixAt(47, 8) as any);
    expect(found).not.toHaveBeenCalled();
  });

  test('in simulation mode an injected position reaches also those who ask the device', async () => {
    const asked = vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation(() => {});
    GeoLocationManager.runSimulation(fixAt(47, 7));
    getPosition(vi.fn(), vi.fn());
    expect(asked).toHaveBeenCalledOnce();

    GeoLocationManager.disableGPS = true;
    GeoLocationManager.start();
    expect(navigator.geolocation.watchPosition).not.toHaveBeenCalled();
    GeoLocationManager.runSimulation(null);
    GeoLocationManager.runSimulation(fixAt(47, 8));
    const told = vi.fn();
    getPosition(told, vi.fn());
    vi.advanceTimersByTime(0);
    expect(told.mock.calls).toMatchObject([[{ coords: { latitude: 47, longitude: 8, speed: null } }]]);

    GeoLocationManager.disableGPS = false;
    getPosition(told, vi.fn());
    expect(asked).toHaveBeenCalledTimes(2);
  });
});

test('the map follows the device and its pin moves, but nothing jumps before the first real fix', async () => {
  await loadMapControl();
  const element = document.createElement('div');
  element.style.cssText = 'width: 300px; height: 300px';
  document.body.append(element);
  const map = getMap(element, { center: { x: -118, y: 34 }, zoomLevel: 12, hideOverlays: true });
  autoPanning.init(map);
  showCurrentIndicator(map);
  await Promise.resolve();
  const view = () => [getCenter(map).x, getCenter(map).y, map.getZoom()];
  const pins = () =>
    [...element.querySelectorAll('svg circle')].map((pin) => Math.round(pin.getBoundingClientRect().y));

  GeoLocationManager.init();
  vi.advanceTimersByTime(9000);
  expect([view(), pins()]).toEqual([[-118, 34, 12], []]);

  reportFix(fixAt(34.5, -117.5));
  vi.advanceTimersByTime(3000);
  expect(view()).toEqual([-117.5, 34.5, 18]);
  const first = pins();
  expect(first).toHaveLength(1);
  // Nothing is drawn anew for a device that lies still.
  const pin = element.querySelector('svg circle');
  vi.advanceTimersByTime(3000);
  expect(element.querySelector('svg circle')).toBe(pin);

  autoPanning.deactivate();
  reportFix(fixAt(34.5002, -117.5));
  vi.advanceTimersByTime(3000);
  expect(view()).toEqual([-117.5, 34.5, 18]);
  expect(pins()).toHaveLength(1);
  expect(pins()[0]).toBeLessThan(first[0]);

  autoPanning.activate();
  GeoLocationManager.disableGPS = true;
  GeoLocationManager.runSimulation(fixAt(34.6, -117.4));
  vi.advanceTimersByTime(3000);
  expect(view()).toEqual([-117.4, 34.6, 18]);
  GeoLocationManager.disableGPS = false;
  map.dispose();
  element.remove();
});

describe('a filtered stream over the position source', () => {
  const start = fixAt(0.001, 8, 100);
  const observe = (params: object) => {
    GeoLocationManager.runSimulation(start);
    const observer = GeoLocationFactory.createGeoLocationObserver(
      { timeInterval: 3, distThreshold: 5, ...params },
      GeoLocationManager,
    );
    const heard: PositionFix[] = [];
    observer.onChangedEventHandler.addCallback((fix) => heard.push(fix));
    observer.start();
    return { observer, heard };
  };

  test('lets a fix through after a least time and distance; the time counts from the last that was late enough', () => {
    const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { observer, heard } = observe({});
    const move = (seconds: number, metres: number, accuracy?: number) =>
      GeoLocationManager.runSimulation(fixAt(0.001 + metres * METRE, 8, 100 + seconds, accuracy));
    move(2, 50);
    move(4, 2, 30);
    move(6, 50);
    expect([heard.length, warned.mock.calls.length, observer.getCurrentLocation()]).toEqual([
      0,
      1,
      undefined,
    ]);
    move(7, 50);
    expect(heard.map(({ timestamp }) => timestamp)).toEqual([107_000]);
    expect(observer.getCurrentLocation()).toBe(heard[0]);
    observer.stop();
    move(20, 90);
    expect(heard).toHaveLength(1);
  });

  test('snaps to the nearest feature that any resource has, and waits for all of them', async () => {
    const road = `LINESTRING(7.9 ${0.002 + 4 * METRE},8.1 ${0.002 + 4 * METRE})`;
    const answers: Record<string, unknown> = {
      Trees: { Response: { Results: { Data: { Row: [{ GEOMETRY: `POINT(8 ${0.002 - 8 * METRE})` }] } } } },
      Roads: { Response: { Results: { Data: { Row: { GEOMETRY: road } } } } },
    };
    const asked: any[] = [];
    Connections.LOCAL = {
      getJson(page: string, params: any, success: (answer: any) => void, failure: (error: any) => void) {
        asked.push([page, params.datasource, params.inclusionGeometries.slice(0, 7)]);
        const answer = answers[params.datasource];
        setTimeout(() => (answer ? success(answer) : failure('offline')));
      },
    } as any;
    const { heard } = observe({ snapParams: { resources: ['Roads', 'Missing', 'Trees'] } });
    const fix = fixAt(0.002, 8, 200);
    GeoLocationManager.runSimulation(fix);
    await vi.runAllTimersAsync();
    expect(asked).toEqual(['Roads', 'Missing', 'Trees'].map((name) => ['getquery.aspx', name, 'POLYGON']));
    expect(heard).toHaveLength(1);
    expect(heard[0].coords.latitude).toBeCloseTo(0.002 + 4 * METRE, 8);
    expect(heard[0]).toMatchObject({ coords: { accuracy: 5 }, timestamp: 200_000 });
    expect(fix.coords.latitude).toBe(0.002);
    delete Connections.LOCAL;
  });
});
