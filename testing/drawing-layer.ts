import { DrawingLayer } from '../src/drawing/layers/drawing-layer.ts';
import { Point } from '../src/geometry/point.ts';
import { getMap } from '../src/map/facade/view.ts';
import type { QelMap } from '../src/map/object/types.ts';
import { loadMapControl } from '../src/platform/map-control/map-control.ts';
import { PixelReference, pixelToLatLng } from '../src/resources/pixels.ts';
import { paintOn } from './pixels.ts';

/** A drawing layer on a map of 300 × 200 pixels, for tests. */
export async function openDrawingLayer(center = { x: -97, y: 33 }, zoomLevel = 17): Promise<DrawingLayer> {
  await loadMapControl();
  const element = document.createElement('div');
  element.id = 'drawing-map';
  element.style.cssText = 'width: 300px; height: 200px';
  document.body.append(element);
  return new DrawingLayer(getMap(element, { hideOverlays: true, hideScalebar: true, center, zoomLevel }));
}

export function closeDrawingLayer({ parentMap }: DrawingLayer): void {
  parentMap.dispose();
  parentMap.getRootElement().remove();
}

/** The place at a pixel from the map's top-left corner. */
export function placeAt(map: QelMap, x: number, y: number): Point {
  return pixelToLatLng(map, new Point(x, y, true), PixelReference.Control);
}

/** Red, green, blue and alpha at a pixel of the layer's surface. */
export function paintAt(layer: DrawingLayer, x: number, y: number): number[] {
  return paintOn(layer.getShapeLayer().context, x, y);
}
