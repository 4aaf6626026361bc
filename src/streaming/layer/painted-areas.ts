import { joined, type SurfaceBox } from '../../drawing/surface/changed-box.ts';
import { RASTER } from '../../drawing/surface/density.ts';
import type { Area } from '../renderer/canvas-place.ts';

const meets = (one: SurfaceBox, other: SurfaceBox): boolean =>
  one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;

/** Boxes that lie apart, around all of these. */
function apart(boxes: SurfaceBox[]): SurfaceBox[] {
  const parts: SurfaceBox[] = [];
  for (const box of boxes) {
    let part = box;
    const findMet = () => parts.findIndex((other) => meets(other, part));
    for (let met = findMet(); met >= 0; met = findMet()) part = joined(part, parts.splice(met, 1)[0]);
    parts.push(part);
  }
  return parts;
}

/**
 * The parts of a canvas that have something on them, up to the next raster lines. They lie apart: where two pictures overlap, what shines
 * through would be there twice.
 */
export function paintedAreas(painted: readonly SurfaceBox[], whole: Area, density: number): Area[] {
  const raster = RASTER * density;
  const before = (pixel: number, length: number) =>
    Math.floor(Math.min(Math.max(Math.floor(pixel / raster) * raster, 0), length));
  const behind = (pixel: number, length: number) => before(pixel + raster, length);
  const boxes = painted.map(({ left, top, right, bottom }) => ({
    left: before(left, whole.width),
    top: before(top, whole.height),
    right: behind(right, whole.width),
    bottom: behind(bottom, whole.height),
  }));
  return apart(boxes.filter(({ left, top, right, bottom }) => left < right && top < bottom)).map(
    ({ left, top, right, bottom }) => ({ left, top, width: right - left, height: bottom - top }),
  );
}
