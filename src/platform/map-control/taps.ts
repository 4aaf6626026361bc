import type { PixelPoint } from './types.ts';

/** How far (across plus down, in pixels) a press may wander and still be a tap. A finger is less steady than a mouse. */
const SLOP = { mouse: 4, touch: 11 };

/** Pixels between two taps that are meant as one double tap. */
const DOUBLE_TAP_DISTANCE = 30;

/** Milliseconds from a tap to the press of a second one that makes it a double tap. */
export const DOUBLE_TAP_PAUSE = 250;

/** Whether a press that has come from one place to the other is a tap still. */
export function isTap(from: PixelPoint, to: PixelPoint, pointer: keyof typeof SLOP): boolean {
  return Math.abs(to.x - from.x) + Math.abs(to.y - from.y) <= SLOP[pointer];
}

/** Whether a press makes a double tap of the tap before it. */
export function isSecondTap(at: PixelPoint, before: PixelPoint, milliseconds: number): boolean {
  return (
    milliseconds < DOUBLE_TAP_PAUSE && Math.hypot(at.x - before.x, at.y - before.y) < DOUBLE_TAP_DISTANCE
  );
}

/** Taps on the middle of a map, as a finger would: for who works with the keyboard. */
export function tapMiddle(map: Element): void {
  const { x, y, width, height } = map.getBoundingClientRect();
  const place = { clientX: x + width / 2, clientY: y + height / 2 };
  const target = document.elementsFromPoint(place.clientX, place.clientY).find((each) => map.contains(each));
  const pointer = { pointerId: 1, pointerType: 'mouse', isPrimary: true, bubbles: true, cancelable: true };
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'])
    target?.dispatchEvent(
      new PointerEvent(type, { ...place, ...pointer, buttons: type.endsWith('down') ? 1 : 0 }),
    );
}
