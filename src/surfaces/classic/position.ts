import type { Dialog } from '../../platform/widgets/dialog.ts';
import { findBySelector } from './chrome.ts';

/** Puts one point of a window on a point of an element; points are written as "left top" or "center bottom". */
export interface Position {
  my?: string;
  at?: string;
  /** Selector of the element. */
  of?: string;
}

const SHARES: Record<string, number> = { left: 0, top: 0, right: 1, bottom: 1 };

/** How far along the width and the height a point lies. */
function sharesOf(point = ''): [x: number, y: number] {
  const words = point.toLowerCase().split(/\s+/);
  const x = words.find((word) => /^(left|right)/.test(word));
  const y = words.find((word) => /^(top|bottom)/.test(word));
  return [x, y].map((word) => SHARES[word?.match(/^[a-z]+/)?.[0] ?? ''] ?? 0.5) as [number, number];
}

/** Without such an element the window keeps its usual place, and also where the other one is outside of the page. */
export function placeAt(dialog: Dialog, { my, at, of }: Position): void {
  const target = findBySelector(of)?.getBoundingClientRect();
  if (!target) return;
  const { offsetWidth: width, offsetHeight: height } = dialog.element;
  const [ownX, ownY] = sharesOf(my);
  const [x, y] = sharesOf(at);
  dialog.moveTo({
    left: target.left + x * target.width - ownX * width,
    top: target.top + y * target.height - ownY * height,
  });
}
