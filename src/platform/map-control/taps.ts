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
