import type { ControlMap } from '../../platform/map-control/types.ts';
import { CanvasLayer } from './canvas-layer.ts';
import { sizeCanvas } from './density.ts';

/**
 * A canvas over a map, in pixels from the map's top-left corner. It follows neither the view nor the size of the map:
 * whoever paints on it repaints and resizes it.
 */
export interface DrawingSurface {
  context: CanvasRenderingContext2D;
  /** Erases everything and resets all styles of the context, like `clear`. */
  resize(width: number, height: number): void;
  clear(): void;
  /** Takes the surface off the map for good. */
  dispose(): void;
}

export function getDrawingSurface(
  map: ControlMap,
  zIndex?: number | null,
  id?: string | null,
): DrawingSurface {
  const layer = CanvasLayer.create(id, zIndex);
  const { canvas } = layer;
  let size = { width: 0, height: 0 };
  const resize = (width: number, height: number) => {
    size = { width, height };
    sizeCanvas(canvas, width, height);
  };
  resize(map.getWidth(), map.getHeight());
  map.layers.insert(layer);
  return {
    context: canvas.getContext('2d')!,
    resize,
    clear: () => resize(size.width, size.height),
    dispose: () => map.layers.remove(layer),
  };
}
