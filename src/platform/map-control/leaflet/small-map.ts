import * as L from 'leaflet';
import 'leaflet/dist/leaflet.css';
import './small-map.css';
import type { BaseMapSettings } from '../map-control.ts';
import type { FeatureGroup, FeatureStyle, MapBox, SmallMap } from '../small-map.ts';
import { BaseMap, LabelOverlay, MapTypeId } from './base-map.ts';
import { LABEL_PANE } from './panes.ts';

const MAX_ZOOM = 21;

/** A map with the drawing library's own gestures, on the road map. Features are drawn on one canvas: there may be many. */
export class LeafletSmallMap implements SmallMap {
  private readonly map: L.Map;
  private readonly sizes: ResizeObserver;
  /** Waits for the map to get a size. */
  private boxToShow: L.LatLngBounds | undefined;

  constructor(
    private readonly element: HTMLElement,
    settings: BaseMapSettings,
  ) {
    element.classList.add('small-map');
    this.map = L.map(element, {
      attributionControl: settings.attribution !== '',
      maxZoom: MAX_ZOOM,
      preferCanvas: true,
      trackResize: false,
      zoomControl: false,
    });
    this.map.createPane(LABEL_PANE).style.zIndex = '350';
    new BaseMap(this.map, settings).show(MapTypeId.road, LabelOverlay.visible);
    this.sizes = new ResizeObserver(() => this.resized());
    this.sizes.observe(element);
  }

  private resized(): void {
    this.map.invalidateSize({ animate: false });
    if (this.boxToShow) this.fit(this.boxToShow);
  }

  showBox({ xMin, yMin, xMax, yMax }: MapBox): void {
    this.fit(L.latLngBounds([yMin, xMin], [yMax, xMax]));
  }

  private fit(bounds: L.LatLngBounds): void {
    const hasSize = this.element.clientWidth > 0 && this.element.clientHeight > 0;
    this.boxToShow = hasSize ? undefined : bounds;
    if (hasSize) this.map.fitBounds(bounds, { animate: false });
  }

  addFeatures({ stroke, radius }: FeatureStyle): FeatureGroup {
    const group = L.geoJSON(undefined, {
      interactive: false,
      style: { color: stroke, weight: 2 },
      pointToLayer: (_feature, place) => L.circleMarker(place, { interactive: false, radius }),
    }).addTo(this.map);
    return {
      add: (feature) => group.addData(feature as GeoJSON.Feature),
      clear: () => group.clearLayers(),
    };
  }

  dispose(): void {
    this.sizes.disconnect();
    this.map.remove();
    this.element.classList.remove('small-map');
  }
}
