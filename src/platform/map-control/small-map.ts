/** What the client asks of the small maps inside its dialogs and panels. */

/** A rectangle in degrees. */
export interface MapBox {
  xMin: number;
  yMin: number;
  xMax: number;
  yMax: number;
}

export interface FeatureStyle {
  /** CSS colour of points and lines. */
  stroke: string;
  /** Of a point, in pixels. */
  radius: number;
}

/** GeoJSON features in one style. */
export interface FeatureGroup {
  add(feature: object): void;
  clear(): void;
}

export interface SmallMap {
  /** Shows the whole box; before the map has a size, as soon as it has one. */
  showBox(box: MapBox): void;
  addFeatures(style: FeatureStyle): FeatureGroup;
  dispose(): void;
}
