/*
 * Measures a box of map coordinates in whole screen pixels, by turning points on its edges into
 * pixels and taking the distances between them.
 */
import type { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { latLngToPixel } from '../../resources/pixels.ts';

export interface PixelSize {
  width: number;
  height: number;
}

/** The pixels that a box covers on the map, its edges included. */
export function sizeOnMap(map: ControlMap, box: Bounds): PixelSize {
  // The width is taken at half height, the height along the western edge.
  const middle = (box.yMin + box.yMax) / 2;
  const [west, east, top, bottom] = [
    new Point(box.xMin, middle),
    new Point(box.xMax, middle),
    box.getNorthWest(),
    box.getSouthWest(),
  ].map((place) => latLngToPixel(map, place));
  // Rounded once, after the subtraction: from 10.4 to 20.6 is 11.2, so 11, where rounding the ends
  // first would give 12. A box without extent still gets 1 by 1.
  return { width: Math.round(east.x - west.x + 1), height: Math.round(bottom.y - top.y + 1) };
}
