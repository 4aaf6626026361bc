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

export const cornerCountOf = ({ shapes: { shapeStarts, pathStarts }, index }: ShapeRef): number =>
  pathStarts[shapeStarts[index + 1]] - pathStarts[shapeStarts[index]];

/** The first point of each path of a shape, and behind them the end of the last one. */
export const pathStartsOf = ({ shapes: { shapeStarts, pathStarts }, index }: ShapeRef): Uint32Array =>
  pathStarts.subarray(shapeStarts[index], shapeStarts[index + 1] + 1);

/** Hot: every vertex of every drawn record. Vertices that fall on the pixel of the one before are left out. */
export function tracePath(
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
