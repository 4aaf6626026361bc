import { QelEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import type { ZoomRange } from '../../resources/visibility.ts';
import { getMapType, MapType, setMapType } from '../facade/map-type.ts';
import type { QelMap } from '../object/types.ts';
import { TileLayer } from './tile-layer.ts';

interface ImageryParameters {
  mapObj?: QelMap | null;
  /** The first zoom level with imagery of the data service, and the last. */
  minMercatorZoom?: number | string;
  maxMercatorZoom?: number | string;
}

/** The layer and the resource that draw a base map type beyond the control's own imagery. */
const IMAGERY = [
  { mapType: MapType.ROAD, id: ApplicationObjectNames.ROADS_LAYER, resourceName: 'MX.BASE.BING/ROADS' },
  { mapType: MapType.AERIAL, id: ApplicationObjectNames.AERIAL_LAYER, resourceName: 'MX.BASE.BING/AERIAL' },
  { mapType: MapType.HYBRID, id: ApplicationObjectNames.HYBRID_LAYER, resourceName: 'MX.BASE.BING/HYBRID' },
];

const CONNECTION_ID = 'MX';

/**
 * Keeps the user's base map type. The map control draws it up to some zoom level; from there on the control is switched
 * to its blank type, and tiles of the data service take over.
 */
export class ImageryManager {
  /** Notified with the new base map type. */
  readonly mapTypeChanged = new QelEvent<number>();
  private readonly map: QelMap | null;
  private readonly zoomRange: ZoomRange;
  private baseMapType: number = MapType.HYBRID;
  private readonly layers = new Map<number, TileLayer>();

  constructor({ mapObj, minMercatorZoom, maxMercatorZoom }: ImageryParameters = {}) {
    this.map = mapObj ?? null;
    this.zoomRange = {
      min: Number.parseInt(String(minMercatorZoom), 10) || 19,
      max: Number.parseInt(String(maxMercatorZoom), 10) || 21,
    };
    for (const { mapType, id, resourceName } of IMAGERY) {
      const layer = this.newLayer(id, resourceName);
      this.layers.set(mapType, layer);
      this.map?.addEntity(layer);
    }
  }

  private newLayer(id: string, resourceName: string): TileLayer {
    const layer = new TileLayer(id, CONNECTION_ID);
    layer.isSerialized = false;
    layer.showInLegend = false;
    layer.isPersistent = true;
    const reference = new ResourceReference(resourceName, CONNECTION_ID, { system: '*' });
    reference.attr('zoomRange', { ...this.zoomRange });
    layer.addChild(reference);
    return layer;
  }

  private mapOrError(): QelMap | null {
    if (!this.map) error('ImageryManager: Missing Map Object.');
    return this.map;
  }

  /** Called when the view has come to rest. */
  zoomHandler(): void {
    const map = this.mapOrError();
    if (!map) return;
    const isBlank = getMapType(map) === MapType.NONE;
    if (map.getZoom() >= this.zoomRange.min) {
      if (!isBlank) setMapType(map, MapType.NONE);
    } else if (isBlank && this.baseMapType !== MapType.NONE) setMapType(map, this.baseMapType);
  }

  setMapType(mapType: number): void {
    const map = this.mapOrError();
    if (!map) return;
    this.baseMapType = mapType;
    for (const layer of this.layers.values()) this.show(layer, false);
    const chosen = this.layers.get(mapType);
    if (chosen) this.show(chosen, true);
    setMapType(map, map.getZoom() < this.zoomRange.min ? mapType : MapType.NONE);
    this.mapTypeChanged._notify(mapType);
  }

  private show(layer: TileLayer, isShown: boolean): void {
    for (const reference of layer.getResourceReferences()) reference.attr('visibilityPreference', isShown);
    layer.refresh();
  }

  getMapType(): number {
    return this.baseMapType;
  }

  getMercatorZoomRange(): ZoomRange {
    return { ...this.zoomRange };
  }

  /** After a map composition was loaded: takes over its own imagery layers, and shows the type of its view. */
  setupImagery(mapTypeId: string): void {
    const map = this.mapOrError();
    if (!map) return;
    const mapType = getMapType(map, mapTypeId);
    for (const [type, own] of this.layers) {
      const layer = (map.qelLayers.findLast(({ id }) => id === own.id) as TileLayer | undefined) ?? own;
      layer.zIndex = own.zIndex;
      this.layers.set(type, layer);
      for (const reference of layer.getResourceReferences()) reference.visibilityPreference = false;
      layer.showInLegend = false;
      layer.refresh();
    }
    this.setMapType(mapType);
  }

  dispose(): void {
    this.mapTypeChanged.clear();
  }
}
