import { Point } from '../../geometry/point.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';
import { type Handle, InsertVertexHandle } from './handles.ts';

/** Pixels between two handles that a finger can tell apart. */
const LEAST_DISTANCE = 24;

/**
 * Of very many handles those that lie in view and apart from each other. Corners come before the places for new ones, and
 * the given handle, which the finger may hold, before all others. The last one stands for the whole and is always there.
 */
export function handlesInView(map: ControlMap, handles: readonly Handle[], held = -1): Set<number> {
  const [width, height] = [map.getWidth(), map.getHeight()];
  const taken = new Map<string, Point[]>();
  const chosen = new Set<number>([handles.length - 1]);

  const choose = (handle: Handle) => {
    const place = handle.getGeometry();
    if (!(place instanceof Point)) return;
    // An anchor is only seen, and may stand where the shape is turned.
    if (!handle.canModify()) {
      chosen.add(handle.index);
      return;
    }
    const pixel = latLngToPixel(map, place, PixelReference.Control);
    if (pixel.x < 0 || pixel.y < 0 || pixel.x > width || pixel.y > height) return;
    const [column, row] = [Math.floor(pixel.x / LEAST_DISTANCE), Math.floor(pixel.y / LEAST_DISTANCE)];
    for (let x = column - 1; x <= column + 1; x++) {
      for (let y = row - 1; y <= row + 1; y++) {
        const near = taken.get(`${x} ${y}`) ?? [];
        if (near.some((other) => Math.hypot(other.x - pixel.x, other.y - pixel.y) < LEAST_DISTANCE)) return;
      }
    }
    const cell = `${column} ${row}`;
    taken.set(cell, [...(taken.get(cell) ?? []), pixel]);
    chosen.add(handle.index);
  };

  if (held >= 0 && handles[held]) {
    choose(handles[held]);
    chosen.add(held);
  }
  for (const handle of handles) if (!(handle instanceof InsertVertexHandle)) choose(handle);
  for (const handle of handles) if (handle instanceof InsertVertexHandle) choose(handle);
  return chosen;
}
