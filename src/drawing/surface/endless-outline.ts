/** Corners that are outlined at a time. Where lines cross, the time that a canvas takes grows with the square of their number. */
const LONGEST_OUTLINE = 1000;

/** Whether a shape has so many corners that its outline could hold up the page. */
export const isEndless = (corners: number): boolean => corners > 5 * LONGEST_OUTLINE;

/**
 * Traces the lines of a shape in pieces, each of which is painted before the next one. `pathStarts` names the first point of each
 * path, and then the end of the last one.
 */
export function outlineInPieces(
  pathStarts: ArrayLike<number>,
  trace: (from: number, end: number) => void,
  paint: () => void,
): void {
  let length = 0;
  for (let path = 1; path < pathStarts.length; path++) {
    const end = pathStarts[path];
    for (let from = pathStarts[path - 1]; from < end; from += LONGEST_OUTLINE) {
      const to = Math.min(from + LONGEST_OUTLINE + 1, end);
      trace(from, to);
      length += to - from;
      if (length < LONGEST_OUTLINE) continue;
      paint();
      length = 0;
    }
  }
  paint();
}

/** Lines in each row of a canvas from which on it can't be told what they enclose, and a canvas would need minutes to. */
const MOST_LINES = 1000;

/** Whether the lines of a shape cover a canvas of that height many times over. `rowOf` tells in which row a point lies. */
export function isScribble(
  pathStarts: ArrayLike<number>,
  rowOf: (point: number) => number,
  height: number,
): boolean {
  const shownRowOf = (point: number) => Math.max(0, Math.min(height, rowOf(point)));
  let crossed = 0;
  for (let path = 1; path < pathStarts.length; path++) {
    for (let point = pathStarts[path - 1] + 1; point < pathStarts[path]; point++) {
      crossed += Math.abs(shownRowOf(point) - shownRowOf(point - 1));
    }
  }
  return crossed > MOST_LINES * height;
}
