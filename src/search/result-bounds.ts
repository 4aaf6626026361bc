import { Bounds } from '../geometry/bounds.ts';
import { Point } from '../geometry/point.ts';

/** The box that a row of the locate service carries; null when it has none. A text "0" is an edge, the number 0 isn't. */
export function getBoundsForDisplayResults(row: any): Bounds | null {
  if (!row?.xMin) return null;
  const [xMin, yMin, xMax, yMax] = [row.xMin, row.yMin, row.xMax, row.yMax].map(Number.parseFloat);
  return new Bounds([
    new Point(xMin, yMin),
    new Point(xMin, yMax),
    new Point(xMax, yMax),
    new Point(xMax, yMin),
  ]);
}
