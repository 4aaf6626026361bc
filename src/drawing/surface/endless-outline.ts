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

/** Dashes from which on a shape is drawn without any: a canvas would need seconds for them. */
const MOST_DASHES = 5000;
/** What a dash beyond the canvas takes of the time of one that is painted. */
const BEYOND = 0.01;

/** Where a point lies on a canvas: at its place times the scale, less the origin. */
interface Projection {
  scaleX: number;
  scaleY: number;
  left: number;
  top: number;
}

/**
 * Hot: every vertex of every dashed shape. Whether a canvas would take too long for its dashes.
 *
 * @param points across and down by turns; those of the shape are from `from` to before `end`
 * @param dash pixels of the canvas from one dash to the next
 */
export function hasCountlessDashes(
  points: Float64Array,
  from: number,
  end: number,
  { scaleX, scaleY, left, top }: Projection,
  { width, height }: { width: number; height: number },
  dash: number,
): boolean {
  let length = 0;
  let x = points[from * 2] * scaleX - left;
  let y = points[from * 2 + 1] * scaleY - top;
  for (let point = from + 1; point < end; point++) {
    const nextX = points[point * 2] * scaleX - left;
    const nextY = points[point * 2 + 1] * scaleY - top;
    const across = Math.abs(nextX - x);
    const down = Math.abs(nextY - y);
    length += (across + down) * BEYOND;
    const isAcross = Math.max(x, nextX) >= 0 && Math.min(x, nextX) <= width;
    const isDown = Math.max(y, nextY) >= 0 && Math.min(y, nextY) <= height;
    if (isAcross && isDown) length += Math.min(across, width) + Math.min(down, height);
    x = nextX;
    y = nextY;
  }
  return length > MOST_DASHES * dash;
}
