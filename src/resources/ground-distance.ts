import { distanceBetweenLatLongs } from '../geometry/earth/sphere.ts';
import type { ControlMap } from '../platform/map-control/types.ts';
import { pixelToLatLng } from './pixels.ts';

/** Metres on the ground between two pixel positions of the map's current view. */
export function distanceBetweenPoints(
  map: ControlMap,
  x1: number,
  y1: number,
  x2: number,
  y2: number,
): number {
  return distanceBetweenLatLongs(pixelToLatLng(map, { x: x1, y: y1 }), pixelToLatLng(map, { x: x2, y: y2 }));
}
