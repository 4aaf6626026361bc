import { Bounds } from '../../geometry/bounds.ts';
import type { Point } from '../../geometry/point.ts';
import { setView } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';

/** Pixels that stay free around a shape, so that all of it can be reached. */
const MARGIN = 64;

/** Pixels that the bar takes: below a map as narrow as a phone, and on one as low as a phone on its side. */
function heightOfBar(map: QelMap): number {
  if (map.getWidth() < 600) return 128;
  return map.getHeight() <= 500 ? 72 : 0;
}

/**
 * While a shape is changed, one finger doesn't move the map: so the shape must be seen whole from the beginning. The map moves no
 * further than it has to, but has what was far away in its middle.
 */
export function bringIntoSight(map: QelMap, points: Point[]): void {
  const box = new Bounds(points);
  const [from, to] = [box.getNorthWest(), box.getSouthEast()].map((corner) =>
    latLngToPixel(map, corner, PixelReference.Control),
  );
  const [width, height] = [map.getWidth(), map.getHeight()];
  const right = width - MARGIN;
  const bottom = height - MARGIN - heightOfBar(map);
  const excess = Math.max((to.x - from.x) / (right - MARGIN), (to.y - from.y) / (bottom - MARGIN));
  // A shape without points is nowhere.
  if (!(excess >= 0)) return;
  const levels = Math.max(0, Math.ceil(Math.log2(excess)));
  const middle = { x: width / 2, y: height / 2 };
  const x = Math.min(0, from.x - MARGIN) + Math.max(0, to.x - right);
  const y = Math.min(0, from.y - MARGIN) + Math.max(0, to.y - bottom);
  if (levels === 0 && Math.hypot(x, y) < width) {
    if (x === 0 && y === 0) return;
    setView(map, {
      center: pixelToLatLng(map, { x: middle.x + x, y: middle.y + y }, PixelReference.Control),
    });
    return;
  }
  const down = ((MARGIN + bottom) / 2 - middle.y) * 2 ** levels;
  const center = { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 - down };
  setView(map, {
    center: pixelToLatLng(map, center, PixelReference.Control),
    zoom: map.getZoom() - levels,
  });
}

/** The same after the device was turned, for what was in sight before: the map has kept its middle, and its sides have changed places. */
export function keepInSightAfterTurn(map: QelMap, points: Point[]): void {
  const [width, height] = [map.getWidth(), map.getHeight()];
  const wasSeen = (point: Point) => {
    const { x, y } = latLngToPixel(map, point, PixelReference.Control);
    return Math.abs(x - width / 2) <= height / 2 && Math.abs(y - height / 2) <= width / 2;
  };
  if (points.every(wasSeen)) bringIntoSight(map, points);
}
