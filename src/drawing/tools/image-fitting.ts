/** Where an image lies on the map, in pixels of the screen. Its edges are part of it. */
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { getBounds } from '../../map/facade/view.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import { turned } from '../shapes/canvas-shape.ts';

export interface ImageSize {
  width: number;
  height: number;
}

/** The share of the view that stays free at each side. */
const BORDER = 1 / 20;

/** The box on the ground that an image covers from a pixel on. */
export function boxAt(map: ControlMap, northwest: PlanePoint, { width, height }: ImageSize): Bounds {
  const across = { x: northwest.x + width - 1, y: northwest.y + height - 1 };
  return new Bounds([pixelToLatLng(map, northwest), pixelToLatLng(map, across)]);
}

/** Whether the width of the view is what keeps the image from being larger. */
export const isLimitedByWidth = (map: ControlMap, { width, height }: ImageSize): boolean =>
  map.getWidth() / width < map.getHeight() / height;

/** The largest place in the middle of the view, and how many pixels it has. */
export function fitIntoView(map: ControlMap, image: ImageSize): { box: Bounds; size: ImageSize } {
  const view = getBounds(map);
  const [viewWidth, viewHeight] = [map.getWidth(), map.getHeight()];
  const placeAt = (x: number, y: number) => pixelToLatLng(map, { x, y }, PixelReference.Control);
  const pixelOf = (x: number, y: number) => latLngToPixel(map, new Point(x, y));
  const box = new Bounds();
  if (isLimitedByWidth(map, image)) {
    const border = (view.xMax - view.xMin) * BORDER;
    const [west, east] = [view.xMin + border, view.xMax - border];
    const middle = (view.yMin + view.yMax) / 2;
    const width = Math.round(pixelOf(east, middle).x - pixelOf(west, middle).x + 1);
    const height = Math.round((width * image.height) / image.width);
    const top = (viewHeight - height) / 2;
    box.setBounds(west, placeAt(0, top + height - 1).y, east, placeAt(0, top).y);
    return { box, size: { width, height } };
  }
  const border = (view.yMax - view.yMin) * BORDER;
  const [south, north] = [view.yMin + border, view.yMax - border];
  const height = Math.round(pixelOf(view.xMin, south).y - pixelOf(view.xMin, north).y + 1);
  const width = Math.round((height * image.width) / image.height);
  const left = (viewWidth - width) / 2;
  const east = placeAt(left + width - 1, viewHeight / 2).x;
  box.setBounds(placeAt(left, viewHeight / 2).x, south, east, north);
  return { box, size: { width, height } };
}

/** The pixel of a place in the image, which is told in fractions of it. */
export function pixelInImage(
  northwest: PlanePoint,
  { width, height }: ImageSize,
  { x, y }: PlanePoint,
): PlanePoint {
  return { x: northwest.x + (width - 1) * x, y: northwest.y + (height - 1) * y };
}

/** The same, where the image stands turned on the screen. */
export function pixelInTurnedImage(
  northwest: PlanePoint,
  size: ImageSize,
  place: PlanePoint,
  degrees: number,
  origin: PlanePoint = { x: 0.5, y: 0.5 },
): PlanePoint {
  const pixel = pixelInImage(northwest, size, place);
  return turned(pixel, pixelInImage(northwest, size, origin), (degrees * Math.PI) / 180);
}

/** Degrees clockwise from the right edge of the screen, from -90 to 270. */
export function directionOf(from: PlanePoint, to: PlanePoint): number {
  const degrees = (Math.atan2(to.y - from.y, to.x - from.x) * 180) / Math.PI;
  return degrees < -90 ? degrees + 360 : degrees;
}

export const distanceOf = (from: PlanePoint, to: PlanePoint): number =>
  Math.hypot(to.x - from.x, to.y - from.y);
