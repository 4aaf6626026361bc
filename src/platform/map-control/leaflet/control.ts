/*
 * Puts together the map control built on Leaflet as one object of classes and helpers, in the
 * shape of the MapControl type. The settings of the base map are bound in here, so callers create
 * a map from an element and options alone.
 */
import type { BaseMapSettings } from '../map-control.ts';
import type { MapControl, MapCreationOptions } from '../types.ts';
import { LabelOverlay, MapTypeId } from './base-map.ts';
import { LeafletMap, PixelReference } from './control-map.ts';
import { CustomOverlay } from './custom-overlay.ts';
import { Events } from './events.ts';
import { regularPolygon } from './mercator.ts';
import { Location, LocationRect, Point } from './places.ts';
import { Pushpin } from './pushpin.ts';
import { Polygon, Polyline } from './shapes.ts';
import { TileLayer, TileSource } from './tiles.ts';

/** The control that needs no provider. */
export function createLeafletControl(baseMap: BaseMapSettings): MapControl {
  class Map extends LeafletMap {
    constructor(element: HTMLElement, options?: MapCreationOptions) {
      super(element, baseMap, options);
    }
  }
  return {
    Map,
    Location,
    LocationRect,
    Point,
    TileSource,
    TileLayer,
    CustomOverlay,
    Pushpin,
    Polyline,
    Polygon,
    Events,
    MapTypeId,
    LabelOverlay,
    PixelReference,
    // There is nothing to load. The callback still runs only after loadModule has returned,
    // whatever the name.
    loadModule: (_name, loaded) => queueMicrotask(loaded),
    SpatialMath: { getRegularPolygon: regularPolygon },
  };
}
