import type { SymbolImage } from './symbol-images.ts';

/** Vertices in pixels of the image. */
export type Outline = [x: number, y: number][];

/** Outlines that were traced, by the image's path and size. */
export const cachedImgPath: Map<string, Outline> = new Map();

/** Whether something is painted at a pixel. Beyond the image nothing is. */
export type PixelTest = (x: number, y: number) => boolean;

/** An alpha from which on a pixel belongs to the symbol. */
const LEAST_ALPHA = 20;

const rectangle = (width: number, height: number): Outline => [
  [0, 0],
  [width, 0],
  [width, height],
  [0, height],
];

/** The first painted pixel, looked for along the diagonals from the upper left corner; null when there is none. */
export function getStart(isInside: PixelTest, width: number, height: number): [number, number] | null {
  for (let diagonal = 0; ; diagonal++) {
    for (let y = 0; y <= diagonal; y++) {
      const x = diagonal - y;
      if (isInside(x, y)) return [x, y];
      if (x >= width - 1 && y >= height - 1) return null;
    }
  }
}

type Step = [x: number, y: number];
const RIGHT: Step = [1, 0];
const LEFT: Step = [-1, 0];
const UP: Step = [0, -1];
const DOWN: Step = [0, 1];

/** The next step by which of the pixels around a vertex are painted: upper left 1, upper right 2, lower left 4, lower right 8. */
const STEPS: { [painted: number]: Step } = {
  1: UP,
  2: RIGHT,
  3: RIGHT,
  4: LEFT,
  5: UP,
  7: RIGHT,
  8: DOWN,
  10: DOWN,
  11: DOWN,
  12: LEFT,
  13: UP,
  14: LEFT,
};

/** Walks around the painted pixels from a start vertex, and notes the corners. */
export function getContour(isInside: PixelTest, [startX, startY]: [number, number]): Outline {
  const outline: Outline = [];
  let [x, y] = [startX, startY];
  let last: Step = [0, 0];
  do {
    const painted =
      (isInside(x - 1, y - 1) ? 1 : 0) +
      (isInside(x, y - 1) ? 2 : 0) +
      (isInside(x - 1, y) ? 4 : 0) +
      (isInside(x, y) ? 8 : 0);
    let step = STEPS[painted];
    if (painted === 6) step = last === UP ? LEFT : RIGHT;
    else if (painted === 9) step = last === RIGHT ? UP : DOWN;
    if (!step) break;
    const isCorner = step[0] !== last[0] && step[1] !== last[1];
    if (isCorner || outline.length === 0) outline.push([x, y]);
    last = step;
    x += step[0];
    y += step[1];
  } while (x !== startX || y !== startY);
  return outline;
}

/** The outline of a symbol at a size; a rectangle for images without transparency, or that can't be looked into. */
export function outlineOf(image: SymbolImage, path: string, width: number, height: number): Outline {
  if (!/\.(svg|png)$/i.test(path)) return rectangle(width, height);
  const key = `${path}_${width}x${height}`;
  let outline = cachedImgPath.get(key);
  if (!outline) {
    outline = trace(image, width, height);
    cachedImgPath.set(key, outline);
  }
  return outline;
}

/** Pixels in each direction up to which a symbol is traced as it is. The outline of a larger one is that of a smaller picture. */
const LARGEST_TRACED = 2000;

function trace(image: SymbolImage, width: number, height: number): Outline {
  const scale = Math.max(width, height) / LARGEST_TRACED;
  if (scale > 1) {
    const outline = trace(image, Math.ceil(width / scale), Math.ceil(height / scale));
    return outline.map(([x, y]) => [x * scale, y * scale]);
  }
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.drawImage(image, 0, 0, width, height);
  let data: Uint8ClampedArray;
  try {
    ({ data } = context.getImageData(0, 0, width, height));
  } catch {
    return rectangle(width, height);
  }
  const isInside: PixelTest = (x, y) =>
    x >= 0 && y >= 0 && x < width && y < height && data[(y * width + x) * 4 + 3] > LEAST_ALPHA;
  const start = getStart(isInside, width, height);
  return start ? getContour(isInside, start) : rectangle(width - 1, height - 1);
}
