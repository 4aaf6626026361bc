/** Where symbols and labels find room on the screen. All numbers are pixels of the map. */

export interface Rectangle {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** The places that are tried, in steps to the right and down: the own one first, then those around it. */
const TRIES = [
  [0, 0],
  [-1, -1],
  [1, 1],
  [1, -1],
  [-1, 1],
  [-1, 0],
  [1, 0],
  [0, -1],
  [0, 1],
] as const;

/** Whether rectangles share more than an edge. */
export function overlap(a: Rectangle, b: Rectangle): boolean {
  return a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;
}

/** How far the rectangle has to move until it covers none of the others; null when there is no room. */
export function findFreePlace(
  wanted: Rectangle,
  step: { x: number; y: number },
  others: readonly Rectangle[],
): { x: number; y: number } | null {
  for (const [right, down] of TRIES) {
    const shift = { x: right * step.x, y: down * step.y };
    const tried = { ...wanted, x: wanted.x + shift.x, y: wanted.y + shift.y };
    if (!others.some((other) => overlap(tried, other))) return shift;
  }
  return null;
}
