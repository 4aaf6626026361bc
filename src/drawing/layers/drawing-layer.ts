import type { QelMap } from '../../map/object/types.ts';
import { FeatureLayer } from '../pins/feature-layer.ts';
import { type DrawingSurface, getDrawingSurface } from '../surface/drawing-surface.ts';

/** Above all layers of the map. */
const Z_INDEX = 10_001;

/**
 * What symbolizers draw records into: a surface for lines and areas, and pins for images and texts. Pins follow the
 * view by themselves; the surface shows only what was drawn last, and must be drawn anew when the view has changed.
 */
export class DrawingLayer {
  readonly parentMap: QelMap;
  private readonly featureLayer: FeatureLayer;
  private shapeLayer: DrawingSurface;

  constructor(map: QelMap, id?: string) {
    this.parentMap = map;
    this.featureLayer = FeatureLayer.create('FeatureLayer');
    this.shapeLayer = getDrawingSurface(map, Z_INDEX, id);
    // Above the surface and those that take its place, so that no area lies over its own label.
    this.featureLayer.container.style.zIndex = String(Z_INDEX + 1);
    map.layers.insert(this.featureLayer);
  }

  getShapeLayer(): DrawingSurface {
    return this.shapeLayer;
  }

  /** Lines and areas are painted there from now on. */
  setShapeLayer(surface: DrawingSurface): void {
    this.shapeLayer = surface;
  }

  getFeatureLayer(): FeatureLayer {
    return this.featureLayer;
  }
}
