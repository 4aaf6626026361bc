import type { Box } from '../../geometry/earth/quadkeys.ts';
import { mercatorFraction, TILE_SIZE } from '../../geometry/earth/quadkeys.ts';
import type { PlanePoint } from '../../geometry/types.ts';

/**
 * Where a canvas lies on the map of the world, whose sides are 1 long. A place is painted at
 * `world * scale - origin`, in pixels of the canvas.
 */
export interface CanvasPlace {
  scaleX: number;
  scaleY: number;
  left: number;
  top: number;
  /** Pixels of the canvas in one pixel of the page. */
  density: number;
}

/** A part of a canvas, in its pixels. */
export interface Area {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** A canvas whose corner lies at a world pixel of a zoom level. */
export function placeAtPixel(corner: PlanePoint, zoom: number, density: number): CanvasPlace {
  const scale = TILE_SIZE * 2 ** zoom * density;
  return { scaleX: scale, scaleY: scale, left: corner.x * density, top: corner.y * density, density };
}

/** A canvas over which a box in degrees is stretched. Its size is in pixels of the page. */
export function placeOfBox(box: Box, width: number, height: number, density = 1): CanvasPlace {
  const west = (box.xMin + 180) / 360;
  const north = mercatorFraction(box.yMax);
  const scaleX = (width * density) / ((box.xMax + 180) / 360 - west);
  const scaleY = (height * density) / (mercatorFraction(box.yMin) - north);
  return { scaleX, scaleY, left: west * scaleX, top: north * scaleY, density };
}

/** The whole pixel of the canvas at which a place in degrees is painted. */
export function toCanvas(place: CanvasPlace, longitude: number, latitude: number): PlanePoint {
  return {
    x: Math.round(((longitude + 180) / 360) * place.scaleX - place.left),
    y: Math.round(mercatorFraction(latitude) * place.scaleY - place.top),
  };
}

/** The place in degrees below a pixel of the canvas. */
export function toDegrees(place: CanvasPlace, x: number, y: number): PlanePoint {
  const worldX = (x + place.left) / place.scaleX;
  const worldY = (y + place.top) / place.scaleY;
  const mercator = Math.PI * (1 - 2 * worldY);
  return { x: worldX * 360 - 180, y: (Math.atan(Math.sinh(mercator)) * 180) / Math.PI };
}

/** What a part of a canvas shows, grown by so many pixels on each side, in degrees. */
export function boxOfArea(place: CanvasPlace, { left, top, width, height }: Area, margin = 0): Box {
  const northwest = toDegrees(place, left - margin, top - margin);
  const southeast = toDegrees(place, left + width + margin, top + height + margin);
  return { xMin: northwest.x, yMin: southeast.y, xMax: southeast.x, yMax: northwest.y };
}

/** What is left of an area without another one, in parts that don't overlap. */
export function without(area: Area, { left: holeLeft, top: holeTop, width, height }: Area): Area[] {
  const right = area.left + area.width;
  const bottom = area.top + area.height;
  const holeRight = Math.min(holeLeft + width, right);
  const holeBottom = Math.min(holeTop + height, bottom);
  const left = Math.max(holeLeft, area.left);
  const top = Math.max(holeTop, area.top);
  if (left >= holeRight || top >= holeBottom) return [area];
  return [
    { left: area.left, top: area.top, width: area.width, height: top - area.top },
    { left: area.left, top: holeBottom, width: area.width, height: bottom - holeBottom },
    { left: area.left, top, width: left - area.left, height: holeBottom - top },
    { left: holeRight, top, width: right - holeRight, height: holeBottom - top },
  ].filter((part) => part.width > 0 && part.height > 0);
}
