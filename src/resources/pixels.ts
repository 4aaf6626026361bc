import { Point } from '../geometry/point.ts';
import { mapControl } from '../platform/map-control/map-control.ts';
import type { ControlMap, Location, MapPointerEvent, PixelPoint } from '../platform/map-control/types.ts';

/** What a pixel position is relative to. The values are the loaded control's own, known from the first map on. */
export const PixelReference = { Control: 0, Page: 1, Center: 2 };

export function readPixelReferences(): void {
  const { control, page, viewport } = mapControl().PixelReference;
  Object.assign(PixelReference, { Control: control, Page: page, Center: viewport });
}

interface PixelHolder {
  getX(): number;
  getY(): number;
}

function holdsPixels(value: object): value is PixelHolder {
  return (
    typeof (value as PixelHolder).getX === 'function' && typeof (value as PixelHolder).getY === 'function'
  );
}

function referenceOr(reference: unknown): number {
  return typeof reference === 'number' ? reference : PixelReference.Center;
}

/** The place at a pixel position; the map's centre while the map has no size. */
export function pixelToLatLng(map: ControlMap, pixel: PixelPoint | PixelHolder, reference?: number): Point {
  const point = holdsPixels(pixel) ? new (mapControl().Point)(pixel.getX(), pixel.getY()) : pixel;
  const location = map.tryPixelToLocation(point, referenceOr(reference)) ?? map.getCenter();
  return new Point(location.longitude, location.latitude);
}

/**
 * The pixel position of a place. A pointer event of the control, or anything else that tells pixels, is one already,
 * relative to the centre. While the map has no size, everything is at (0, 0).
 */
export function latLngToPixel(
  map: ControlMap,
  point: Point | Location | PixelHolder,
  reference?: number,
): Point {
  const target = referenceOr(reference);
  if (!(point instanceof Point) && holdsPixels(point)) {
    const pixel = new Point(point.getX(), point.getY(), true);
    if (target === PixelReference.Center) return pixel;
    pixel.x += map.getWidth() / 2;
    pixel.y += map.getHeight() / 2;
    if (target !== PixelReference.Page) return pixel;
    pixel.x += map.getPageX();
    pixel.y += map.getPageY();
    return pixel;
  }
  const location = 'latitude' in point ? point : new (mapControl().Location)(point.y, point.x);
  const pixel = map.tryLocationToPixel(location, target);
  return new Point(pixel?.x ?? 0, pixel?.y ?? 0, true);
}

export function mouseEventToPosition(
  map: ControlMap,
  event: MapPointerEvent,
): { geo: Point; mapXY: Point; isRightMouseButton: boolean } {
  return {
    geo: pixelToLatLng(map, event),
    mapXY: new Point(event.getX(), event.getY(), true),
    isRightMouseButton: event.isSecondary === true,
  };
}
