/** What the client asks of the small maps inside its dialogs and panels. */
import type { TileId } from './types.ts';

/** A rectangle in degrees. */
export interface MapBox {
  xMin: number;
  yMin: number;
  xMax: number;
  yMax: number;
}

/** Degrees. */
export interface MapPlace {
  x: number;
  y: number;
}

export interface FeatureStyle {
  /** CSS colour of points and lines. */
  stroke: string;
  /** Of a point, in pixels. */
  radius: number;
  /** Of lines, in pixels. */
  width?: number;
  /** Fills a point; without it the ground shows through. */
  fill?: string;
}

/** GeoJSON features in one style. */
export interface FeatureGroup {
  add(feature: object): void;
  clear(): void;
}

export interface SmallMapOptions {
  minZoom?: number;
  maxZoom?: number;
  /** Whether the wheel of a mouse zooms the map, or scrolls what is around it; it zooms unless told otherwise. */
  zoomsByWheel?: boolean;
}

/** Where a picture layer is drawn. */
interface PictureRange {
  minZoom: number;
  maxZoom: number;
  /** Higher is drawn above. */
  zIndex: number;
}

export interface TilePictures extends PictureRange {
  /** The deepest level that has tiles; deeper views stretch them. */
  maxNativeZoom: number;
  addressOf(tile: TileId): string;
}

/** One picture for each view. */
export interface ViewPictures extends PictureRange {
  /** Fails where there is no picture yet; it is asked for again. */
  addressOf(box: MapBox, width: number, height: number, zoom: number): string | Promise<string>;
}

/** A line or area that the user draws point by point. */
export interface Sketch {
  /** Takes the last point away. */
  undo(): void;
}

export interface SketchOptions {
  isArea: boolean;
  /** What is there already. The first point of an area is not repeated at its end. */
  places: MapPlace[];
  /** Hears of all points after each change. */
  changed(places: MapPlace[]): void;
}

export interface SmallMap {
  /** Shows the whole box; before the map has a size, as soon as it has one. */
  showBox(box: MapBox): void;
  /** Aerial photographs in place of the road map. */
  showImagery(): void;
  addFeatures(style: FeatureStyle): FeatureGroup;
  addTiles(tiles: TilePictures): void;
  addPictures(pictures: ViewPictures): void;
  addPin(place: MapPlace): void;
  /** The user drags the pin, or taps where it is to go. Without a place there is none before the first tap. */
  addMovablePin(place: MapPlace | undefined, moved: (place: MapPlace) => void): void;
  /** Each tap sets a point, and each point can be dragged. */
  addSketch(options: SketchOptions): Sketch;
  dispose(): void;
}
