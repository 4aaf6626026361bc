import type { FeatureGroup, FeatureStyle, SmallMap } from '../../platform/map-control/small-map.ts';

/** Base of the layers that a small map makes by the name of their class. */
export abstract class SmallMapLayer {
  abstract addTo(map: SmallMap): void;
}

/** GeoJSON features that are handed over one by one. */
export class LeafletGeoJSONLayer extends SmallMapLayer {
  private readonly style: FeatureStyle;
  private features: FeatureGroup | undefined;

  constructor(options: { style?: Partial<FeatureStyle> } = {}) {
    super();
    this.style = { stroke: '#0000FF', radius: 2, ...options.style };
  }

  override addTo(map: SmallMap): void {
    this.features = map.addFeatures(this.style);
  }

  /** Adds one feature. */
  setData(feature: object): void {
    this.features?.add(feature);
  }

  clearData(): void {
    this.features?.clear();
  }
}
