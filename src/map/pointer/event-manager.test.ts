/*
 * Feeds made-up mouse, pointer and touch events to a map and checks which pointer events its event
 * manager tells, and in what order. Each test makes its own map for an app version and for mouse
 * or touch, and the listeners set up there collect what they hear in one shared list. Events come
 * in two ways: dispatched on the DOM, as a browser would, or raised on the map as the control's
 * own. A short wait follows before the list is read.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { EventPriority } from '../../foundation/events/event-manager.ts';
import { publish } from '../../foundation/names/names.ts';
import { loadMapControl } from '../../platform/map-control/map-control.ts';
import { notify } from '../facade/callbacks.ts';
import { getMap } from '../facade/view.ts';
import type { QelMap, QelMapEvents } from '../object/types.ts';
import { initEventManager, type PointerEventRecord } from './event-manager.ts';

const TYPES = [
  'onmousedown',
  'onmousemove',
  'onmouseup',
  'onmouseclick',
  'onmousepause',
  'onrightclick',
] as const;

let map: QelMap;
let heard: PointerEventRecord[];

beforeAll(() => loadMapControl());

afterEach(() => {
  publish('Qel.CommandContext', undefined);
  map.dispose();
  map.getRootElement().remove();
});

function makeMap(appVersion = 'desktop', touch = false): void {
  publish('Qel.CommandContext', { appVersion });
  const element = document.createElement('div');
  // The offset tells map from page coordinates: page (100, 100) is (90, 70) on this map.
  element.style.cssText = 'position: absolute; left: 10px; top: 30px; width: 300px; height: 200px';
  // The browser's own mouse rests somewhere too, and would be heard.
  element.style.pointerEvents = 'none';
  document.body.append(element);
  map = getMap(element, {
    hideOverlays: true,
    hideScalebar: true,
    center: { x: -118, y: 34 },
    zoomLevel: 15,
  });
  initEventManager(map, touch);
  heard = [];
  const current = map;
  // An event that comes late from the map of an earlier test is dropped, as map then refers to
  // another one.
  for (const type of TYPES) map.EM!.addCallback(type, (event) => current === map && heard.push(event));
}

const later = (time = 5) => new Promise((resolve) => setTimeout(resolve, time));
const types = () => heard.map(({ eventType }) => eventType);

/** What the browser sends for a mouse: a pointer event, and the mouse event of old. */
async function mouse(type: 'down' | 'move' | 'up', pageX: number, pageY: number, more: MouseEventInit = {}) {
  const surface = map.getRootElement().querySelector('.map-control')!;
  // A move counts as one with the primary button held unless the caller passes buttons: 0.
  const buttons = type === 'up' ? 0 : 1;
  const init = { bubbles: true, cancelable: true, clientX: pageX, clientY: pageY, buttons, ...more };
  surface.dispatchEvent(new PointerEvent(`pointer${type}`, { ...init, pointerId: 1, pointerType: 'mouse' }));
  surface.dispatchEvent(new MouseEvent(`mouse${type}`, init));
  await later();
}

// Three pixels to the side still make a click on a desktop; with two more downwards they don't,
// though they do on a mobile. The click is told before the release.
test.each([
  ['desktop', 103, 100, ['onmousedown', 'onmouseclick', 'onmouseup']],
  ['desktop', 103, 102, ['onmousedown', 'onmouseup']],
  ['mobile', 103, 102, ['onmousedown', 'onmouseclick', 'onmouseup']],
])('on a %s, a press at (100, 100) and a release at (%i, %i) tell %s', async (version, x, y, expected) => {
  makeMap(version);
  await mouse('down', 100, 100);
  await mouse('up', x, y);
  expect(types()).toEqual(expected);
  expect(heard[0]).toMatchObject({ xy: { x: 90, y: 70 }, absXY: { x: 100, y: 100 }, cancel: false });
  // At 90 of 300 pixels the press lies left of the middle, which is at -118.
  expect(heard[0].mapEvent!.location!.longitude).toBeLessThan(-118);
  expect(map.lastMouseDown).toBe(heard[0]);
});

test.each([
  ['taps', 105, ['onmousedown', 'onmouseclick', 'onmouseup']],
  ['drags', 200, ['onmousedown', 'onmouseup']],
])('a finger %s what stands above the map and hands its touches on', async (_what, end, expected) => {
  makeMap('mobile', true);
  const touch = (pageX: number) => new Touch({ identifier: 1, target: document.body, pageX, pageY: 100 });
  const tell = (name: keyof QelMapEvents, touches: TouchEventInit) =>
    notify(map, name, { getX: () => 0, getY: () => 0, originalEvent: new TouchEvent('touch', touches) });
  // A lifted finger is no longer among targetTouches, so the release carries it in changedTouches.
  tell('mousedown', { targetTouches: [touch(100)] });
  await later();
  tell('mouseup', { changedTouches: [touch(end)] });
  await vi.waitFor(() => expect(types()).toEqual(expected));
});

test('the secondary button makes no click', async () => {
  makeMap();
  await mouse('down', 100, 100, { button: 2 });
  await mouse('up', 100, 100, { button: 2 });
  expect(types()).toEqual(['onmousedown', 'onmouseup']);
});

test('moves are told while no button is down, or when a tool has taken the press', async () => {
  makeMap();
  await mouse('down', 100, 100);
  await mouse('move', 120, 100);
  await mouse('up', 120, 100);
  expect(types()).toEqual(['onmousedown', 'onmouseup']);

  map.EM!.addCallback(
    'onmousedown',
    (event) => {
      event.cancel = true;
    },
    EventPriority.HIGH,
  );
  heard = [];
  await mouse('down', 100, 100);
  await mouse('move', 120, 100);
  // The listener of high priority cancels the press, which keeps it out of this list as well; the
  // move after it is told.
  expect(types()).toEqual(['onmousemove']);
  await mouse('up', 120, 100);
});

test('a press that was released outside the map does not hold back the moves', async () => {
  makeMap();
  notify(map, 'mousedown', { getX: () => 0, getY: () => 0, originalEvent: new MouseEvent('mousedown') });
  await later();
  heard = [];
  // No button is down in this move, which is the only sign here that the press ended elsewhere.
  await mouse('move', 120, 100, { buttons: 0 });
  expect(types()).toEqual(['onmousemove']);
});

test('a pointer that rests is told once for each place', async () => {
  makeMap();
  map.EM!.setMousePauseTime('100');
  map.EM!.setMousePauseTime(50);
  await mouse('move', 120, 100, { buttons: 0 });
  expect(types()).toEqual(['onmousemove']);
  await vi.waitFor(() => expect(types()).toEqual(['onmousemove', 'onmousepause']));
  expect(heard[1].xy).toEqual({ x: 110, y: 70 });
  await mouse('move', 120, 100, { buttons: 0 });
  // Longer than either pause time set above, so a second onmousepause for the same place would
  // show.
  await later(130);
  expect(types()).toEqual(['onmousemove', 'onmousepause', 'onmousemove']);
});

// When a finger moves 2 pixels after the long press, neither a click nor a release is told; after
// 40 pixels the release is. With no listener for onrightclick the press remains an ordinary one
// and ends in a click.
test.each([
  ['trembles', 102, true, ['onmousedown', 'onrightclick', 'onmousemove']],
  ['goes on', 140, true, ['onmousedown', 'onrightclick', 'onmousemove', 'onmouseup']],
  ['trembles', 102, false, ['onmousedown', 'onmousemove', 'onmouseclick', 'onmouseup']],
])('a long press with a finger that %s to %i, wanted: %s, tells %s', async (_how, x, isWanted, expected) => {
  // Has to be in place before the map is made, so that a touch device is there from the start.
  vi.spyOn(navigator, 'maxTouchPoints', 'get').mockReturnValue(1);
  makeMap('mobile', true);
  if (!isWanted) map.EM!.removeAll('onrightclick');
  const raise = async (name: keyof QelMapEvents, type: string, clientX: number) => {
    const originalEvent = new PointerEvent(type, { clientX, clientY: 100, buttons: 1, pointerType: 'touch' });
    notify(map, name, { getX: () => 0, getY: () => 0, originalEvent });
    await later();
  };
  await raise('mousedown', 'pointerdown', 100);
  await raise('rightclick', 'pointerdown', 100);
  await raise('mousemove', 'pointermove', x);
  await raise('mouseup', 'pointerup', x);
  expect(types()).toEqual(expected);
  vi.restoreAllMocks();
});

test('a press on something that stands above the map is no press on the map', async () => {
  makeMap();
  const button = document.createElement('button');
  // Events from this button bubble to the map's root element with coordinates inside the map; what
  // sets them apart is where they started.
  map.getRootElement().append(button);
  for (const type of ['mousedown', 'mouseup', 'dblclick']) {
    button.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: 100, clientY: 100 }));
  }
  await later();
  expect(types()).toEqual([]);
});

test('a listener of high priority keeps a click from the others and marks it for the map', async () => {
  makeMap();
  let cancelled: PointerEventRecord | undefined;
  map.EM!.addCallback(
    'onmouseclick',
    (event) => {
      event.cancel = true;
      cancelled = event;
    },
    EventPriority.HIGH,
  );
  await mouse('down', 100, 100);
  await mouse('up', 100, 100);
  expect(types()).toEqual(['onmousedown', 'onmouseup']);
  // Cancelling also marks the control's own event as handled, while the release is told all the
  // same.
  expect(cancelled!.mapEvent!.handled).toBe(true);
});

test('a control that keeps the page event to itself is heard through the page, with its own event', async () => {
  makeMap();
  const mapEvent = { getX: () => 0, getY: () => 0, location: { latitude: 34, longitude: -118 } };
  for (const type of ['mousedown', 'mouseup'] as const) {
    // There is no originalEvent here, so the page coordinates can come only from the DOM event
    // sent next. The copy gives each round an object of its own.
    notify(map, type, { ...mapEvent });
    map.getRootElement().dispatchEvent(new MouseEvent(type, { clientX: 100, clientY: 100 }));
    await later();
  }
  expect(types()).toEqual(['onmousedown', 'onmouseclick', 'onmouseup']);
  expect(heard[1].mapEvent!.location).toEqual(mapEvent.location);
});
