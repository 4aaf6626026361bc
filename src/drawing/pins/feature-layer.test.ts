/*
 * Checks pins on a map in a browser: where they stand, which input they pass on, what options
 * reset and how a failed image is asked for again. Each test opens a drawing layer with one pin of
 * 20 by 10 pixels, whose top-left corner sits at pixel (100, 80). The map starts out 300 by 200
 * pixels. Positions of pins count from its corner, while the events it hands out count from its
 * middle, (150, 100).
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { closeDrawingLayer, openDrawingLayer, placeAt } from '../../../testing/drawing-layer.ts';
import { addCallback } from '../../map/facade/callbacks.ts';
import type { MapPointerEvent } from '../../platform/map-control/types.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import { locationOf } from '../shapes/canvas-shape.ts';
import { Pushpin } from './pushpin.ts';

let layer: DrawingLayer;
let pin: Pushpin;

beforeEach(async () => {
  layer = await openDrawingLayer();
  pin = new Pushpin(locationOf(placeAt(layer.parentMap, 100, 80)));
  pin.setOptions({ WIDTH: 20, HEIGHT: 10 });
  layer.getFeatureLayer().add(pin);
  // The pin joins the layer's container at once, but the container may reach the page later. The
  // retry test needs this too, as an image outside the page is not asked for again.
  await vi.waitFor(() => expect(pin.element.isConnected).toBe(true));
});

afterEach(() => closeDrawingLayer(layer));

/**
 * The layer writes a position as a translate, so it is read back from the matrix, where e and f
 * hold the shift.
 */
const positionOf = ({ element }: Pushpin) => {
  const { e: left, f: top } = new DOMMatrix(element.style.transform);
  return [Math.round(left), Math.round(top)];
};

test('a pin follows the view, its location and its anchor, until it is removed', async () => {
  const map = layer.parentMap;
  expect(positionOf(pin)).toEqual([100, 80]);
  // Pixel (160, 110) becomes the middle (150, 100), so the pin moves by 10 to the left and up,
  // from (100, 80) to (90, 70).
  map.setView({ center: locationOf(placeAt(map, 160, 110)) });
  await expect.poll(() => positionOf(pin)).toEqual([90, 70]);
  pin.setLocation(locationOf(placeAt(map, 30, 40)));
  pin.setOptions({ ANCHOR_POINT: { x: 10, y: 5 } });
  // Both setters notify locationChanged, which places the pin without waiting for the view: (30,
  // 40) less the anchor (10, 5) is (20, 35).
  expect(positionOf(pin)).toEqual([20, 35]);
  // A phone that is turned.
  map.getRootElement().style.width = '200px';
  // The width falls from 300 to 200, so the middle goes from 150 to 100 and the pin from 20 to
  // -30.
  await expect.poll(() => positionOf(pin)).toEqual([-30, 35]);

  // A known id is only placed again. A second listener would outlast nothing here, but would move
  // the pin twice for each change.
  layer.getFeatureLayer().add(pin);
  expect(pin.locationChanged.numListeners).toBe(1);
  layer.getFeatureLayer().remove(pin.id);
  expect([pin.element.isConnected, pin.locationChanged.hasListener()]).toEqual([false, false]);
});

test('what happens on a pin reaches the map as its own events, from its centre', () => {
  const map = layer.parentMap;
  const heard: [string, number, number][] = [];
  for (const name of ['mousedown', 'mousemove', 'mouseup'] as const) {
    addCallback(map, name, (event: MapPointerEvent) => heard.push([name, event.getX(), event.getY()]));
  }
  const { left, top } = map.getRootElement().getBoundingClientRect();
  const place = { clientX: left + 110, clientY: top + 85 };
  const tell = (event: Event) => pin.element.dispatchEvent(event);
  // The layer reads page positions, and a Touch made by hand has 0 there unless told. Client
  // positions serve as long as the page is not scrolled.
  const page = { pageX: place.clientX, pageY: place.clientY };
  const touch = new Touch({ identifier: 1, target: pin.element, ...place, ...page });
  const options = { bubbles: true, cancelable: true };

  // A right button and a second finger are left to the page and the map.
  tell(new MouseEvent('mousedown', { ...options, ...place, button: 2 }));
  // dispatchEvent gives true while nobody has prevented the default; with two fingers the layer
  // returns before doing so.
  expect(tell(new TouchEvent('touchstart', { ...options, touches: [touch, touch] }))).toBe(true);
  expect(heard).toEqual([]);

  expect(tell(new TouchEvent('touchstart', { ...options, touches: [touch] }))).toBe(false);
  tell(new MouseEvent('mousemove', { ...options, ...place }));
  // A lifted finger stands in changedTouches and no longer in touches, so the position has to come
  // from there. The release is passed on only because the touchstart above was recorded as a
  // press.
  tell(new TouchEvent('touchend', { ...options, changedTouches: [touch] }));
  expect(heard).toEqual([
    ['mousedown', -40, -15],
    ['mousemove', -40, -15],
    ['mouseup', -40, -15],
  ]);
});

test('a drag that leaves its pin goes on, and the map hears of its end', () => {
  const map = layer.parentMap;
  const heard: [string, number, number][] = [];
  // Clicks are listened for as well, so that a drag taken for a click would show up in the list.
  for (const name of ['mousedown', 'mousemove', 'mouseup', 'click'] as const) {
    addCallback(map, name, (event: MapPointerEvent) => heard.push([name, event.getX(), event.getY()]));
  }
  const { left, top } = map.getRootElement().getBoundingClientRect();
  const surface = map.getRootElement().querySelector('.map-control')!;
  const tell = (element: Element, action: string, x: number, y: number) => {
    const place = { clientX: left + x, clientY: top + y, buttons: action === 'up' ? 0 : 1 };
    const options = { bubbles: true, cancelable: true, ...place };
    // Browsers send the pointer event ahead of its mouse event. An action that reached the map
    // through both would stand in the list twice.
    element.dispatchEvent(new PointerEvent(`pointer${action}`, { ...options, pointerType: 'mouse' }));
    element.dispatchEvent(new MouseEvent(`mouse${action}`, options));
  };
  tell(pin.element, 'down', 105, 85);
  tell(pin.element, 'move', 106, 85);
  tell(surface, 'move', 180, 120);
  tell(surface, 'up', 180, 120);
  expect(heard).toEqual([
    ['mousedown', -45, -15],
    ['mousemove', -44, -15],
    ['mousemove', 30, 20],
    ['mouseup', 30, 20],
  ]);
});

test('options that are left out are reset or kept', () => {
  const { element } = pin;
  // An opacity of 0 must be written as '0' and not pass for a missing one. The cursor brings the
  // zIndex of 1, since none was given.
  pin.setOptions({ OPACITY: 0, BORDER: '2 #ff0000', ANGLE: 30, VISIBILITY: false, CURSOR: 'move' });
  const { style } = pin.content!;
  expect([style.outline, style.transform]).toEqual(['rgb(255, 0, 0) solid 2px', 'rotate(30deg)']);
  expect(element.style).toMatchObject({ opacity: '0', visibility: 'hidden', cursor: 'move', zIndex: '1' });
  pin.setOptions({});
  expect([style.outlineWidth, style.transform]).toEqual(['0px', 'rotate(30deg)']);
  expect(element.style).toMatchObject({ opacity: '', visibility: '', cursor: '' });
  expect([pin.getWidth(), pin.getHeight()]).toEqual([20, 10]);
});

test('an image that could not be had is asked for again', async () => {
  // The clock has to be replaced before the error, which starts the timer for the next attempt.
  vi.useFakeTimers();
  const image = pin.content as HTMLImageElement;
  pin.setOptions({ IMAGE: 'data:image/png,broken' });
  image.dispatchEvent(new Event('error'));
  // Watched only from here on, so the first assignment by setOptions does not count; the first
  // pause lasts 1000 milliseconds.
  const asked = vi.spyOn(image, 'src', 'set');
  vi.advanceTimersByTime(1000);
  expect(asked).toHaveBeenCalledWith('data:image/png,broken');
  vi.useRealTimers();
});
