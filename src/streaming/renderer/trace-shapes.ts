import type { Box } from '../../geometry/earth/quadkeys.ts';
import type { FlatShapes, ShapeRef } from '../flat-shapes.ts';
import { isArea } from '../flat-shapes.ts';
import type { CanvasPlace } from './canvas-place.ts';

/** Whether a shape may reach into a box in degrees. */
export function meetsBox({ shapes, index }: ShapeRef, { xMin, yMin, xMax, yMax }: Box): boolean {
  const { boxes } = shapes;
  const i = index * 4;
  return boxes[i] <= xMax && boxes[i + 1] <= yMax && boxes[i + 2] >= xMin && boxes[i + 3] >= yMin;
}

/**
 * Adds a shape to the path of a canvas.
 *
 * @param isJoined the last line of a ring is joined to the first one. It takes a canvas much longer, and shows only where
 *   lines are wide.
 */
export function traceShape(
  pen: CanvasPath,
  { shapes, index }: ShapeRef,
  place: CanvasPlace,
  isJoined: boolean,
): void {
  const isClosed = isArea(shapes.kinds[index]);
  const end = shapes.shapeStarts[index + 1];
  for (let path = shapes.shapeStarts[index]; path < end; path++) {
    const { pathStarts, world } = shapes;
    tracePath(pen, world, pathStarts[path], pathStarts[path + 1], isClosed && isJoined, place);
  }
}

/** Corners that are outlined at a time. Where lines cross, the time that a canvas takes grows with the square of their number. */
const LONGEST_OUTLINE = 1000;

/** Whether a shape has so many corners that its outline could hold up the page. */
export function isEndless({ shapes: { shapeStarts, pathStarts }, index }: ShapeRef): boolean {
  return pathStarts[shapeStarts[index + 1]] - pathStarts[shapeStarts[index]] > 5 * LONGEST_OUTLINE;
}

/** Lines in each row of a canvas from which on it can't be told what they enclose, and a canvas would need minutes to. */
const MOST_LINES = 1000;

/** Whether the lines of a shape cover a canvas of that height many times over. */
export function isScribble(
  { shapes: { shapeStarts, pathStarts, world }, index }: ShapeRef,
  { scaleY, top }: CanvasPlace,
  height: number,
): boolean {
  const rowOf = (point: number) => Math.max(0, Math.min(height, world[point * 2 + 1] * scaleY - top));
  let crossed = 0;
  for (let path = shapeStarts[index]; path < shapeStarts[index + 1]; path++) {
    for (let point = pathStarts[path] + 1; point < pathStarts[path + 1]; point++) {
      crossed += Math.abs(rowOf(point) - rowOf(point - 1));
    }
  }
  return crossed > MOST_LINES * height;
}

/** Traces the lines of a shape in pieces, each of which is to be painted before the next one. */
export function traceInPieces(
  pen: CanvasPath,
  { shapes, index }: ShapeRef,
  place: CanvasPlace,
  paint: () => void,
): void {
  const { shapeStarts, pathStarts, world } = shapes;
  let length = 0;
  for (let path = shapeStarts[index]; path < shapeStarts[index + 1]; path++) {
    const end = pathStarts[path + 1];
    for (let from = pathStarts[path]; from < end; from += LONGEST_OUTLINE) {
      const to = Math.min(from + LONGEST_OUTLINE + 1, end);
      tracePath(pen, world, from, to, false, place);
      length += to - from;
      if (length < LONGEST_OUTLINE) continue;
      paint();
      length = 0;
    }
  }
  paint();
}

/** Hot: every vertex of every drawn record. Vertices that fall on the pixel of the one before are left out. */
function tracePath(
  pen: CanvasPath,
  world: FlatShapes['world'],
  first: number,
  behind: number,
  isJoined: boolean,
  { scaleX, scaleY, left, top }: CanvasPlace,
): void {
  const from = first * 2;
  let end = behind * 2;
  if (end <= from) return;
  // The last point of a ring is its first, to which the path is joined.
  const isRing = isJoined && world[end - 2] === world[from] && world[end - 1] === world[from + 1];
  if (isRing) end -= 2;
  let x = Math.round(world[from] * scaleX - left);
  let y = Math.round(world[from + 1] * scaleY - top);
  pen.moveTo(x, y);
  for (let i = from + 2; i < end; i += 2) {
    const nextX = Math.round(world[i] * scaleX - left);
    const nextY = Math.round(world[i + 1] * scaleY - top);
    if (nextX === x && nextY === y) continue;
    x = nextX;
    y = nextY;
    pen.lineTo(x, y);
  }
  if (isRing) pen.closePath();
}
