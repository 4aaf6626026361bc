import './map-boxes.css';
import { toElements } from '../../cards/templates/markup.ts';
import { getRootElement } from '../../foundation/util/map-element.ts';
import type { QelMap } from '../../map/object/types.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { PixelPoint } from '../../platform/map-control/types.ts';
import { PixelReference } from '../../resources/pixels.ts';

/** What the map would take for a gesture of its own. */
const MAP_EVENTS = [
  'pointerdown',
  'pointermove',
  'pointerup',
  'mousedown',
  'mousemove',
  'mouseup',
  'touchstart',
  'touchmove',
  'touchend',
  'click',
  'dblclick',
  'contextmenu',
  'wheel',
];

/** Holds the boxes of a map above all that it draws. */
function holderOf(map: QelMap): HTMLElement {
  const root = getRootElement(map);
  const parent = root.firstElementChild ?? root;
  let holder = parent.querySelector<HTMLElement>(':scope > .map-boxes');
  if (!holder) {
    holder = document.createElement('div');
    holder.className = 'map-boxes';
    parent.append(holder);
  }
  return holder;
}

/** A box within the map's element. Whatever happens in it stays in it; it is hidden until it has been placed. */
export function makeMapBox(map: QelMap, className: string, zIndex: number): HTMLElement {
  const box = document.createElement('div');
  box.className = className;
  box.style.zIndex = String(zIndex);
  for (const name of MAP_EVENTS) {
    box.addEventListener(name, (event) => event.stopPropagation(), { passive: true });
  }
  hideBox(box);
  holderOf(map).append(box);
  return box;
}

export function fillBox(box: HTMLElement, markup: string): void {
  box.replaceChildren(toElements(markup));
}

export function showBox(box: HTMLElement): void {
  box.style.visibility = 'visible';
}

export function hideBox(box: HTMLElement): void {
  box.style.visibility = 'hidden';
}

/** Places the box above a position of the map, with the tip of its pointer so many pixels away from it. */
export function placeAbove(box: HTMLElement, { x, y }: PixelPoint, distance: number): void {
  const pointer = box.querySelector<HTMLElement>('.infoboxText-pointer, .tooltipText-pointer');
  const { offsetWidth: width, offsetHeight: height } = box;
  box.style.left = `${x - width / 2}px`;
  box.style.top = `${y - (height + (pointer?.offsetHeight ?? 0) + distance)}px`;
  if (!pointer) return;
  pointer.style.left = `${Math.ceil(width / 2 - pointer.offsetWidth / 2)}px`;
  pointer.style.top = `${Math.floor(height - 1)}px`;
}

export interface MapLocation {
  latitude: number;
  longitude: number;
}

export function pixelOf(map: QelMap, { latitude, longitude }: MapLocation): PixelPoint | null {
  return map.tryLocationToPixel(new (mapControl().Location)(latitude, longitude), PixelReference.Control);
}

/** An entry that is touched, or reached with the keyboard. */
export function makeEntry(className: string, text: string, press: () => void): HTMLElement {
  const entry = document.createElement('li');
  entry.className = className;
  entry.textContent = text;
  entry.tabIndex = 0;
  entry.addEventListener('click', press);
  entry.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') press();
  });
  return entry;
}
