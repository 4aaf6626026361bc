import { insistOn } from '../line/insist.ts';
import type { SmallMap, SmallMapOptions } from './small-map.ts';
import type { MapControl, SpatialMath } from './types.ts';

/** Where the control without a provider's key takes its base map from. */
export interface BaseMapSettings {
  /**
   * Address of a tile, with "{type}" ("road", "aerial", or "labels" for the overlay with names), "{z}", "{x}" and
   * "{y}".
   */
  tileAddress: string;
  /** The deepest level that the address serves; deeper views stretch its tiles. */
  maxZoom: number;
  /** Who made the map, shown in its corner as text. */
  attribution: string;
}

export interface MapControlSettings {
  /** The provider's key. With it the provider's own control is loaded. */
  mapKey?: string;
  /** Address of the provider's script, without the key. */
  scriptAddress?: string;
  baseMap?: Partial<BaseMapSettings>;
}

const DEVELOPMENT_BASE_MAP: BaseMapSettings = {
  tileAddress: '/service/basemap/{type}/{z}/{x}/{y}',
  maxZoom: 23,
  attribution: '',
};

const SPATIAL_MATH_MODULE = 'Microsoft.Maps.SpatialMath';

let baseMapSettings = DEVELOPMENT_BASE_MAP;
let current: MapControl | undefined;
let loading: Promise<MapControl> | undefined;

/**
 * Loads the map control, once for the page. When the provider's script can't be had (no network), the other control
 * takes its place, so that there is always a map.
 */
export function loadMapControl(settings: MapControlSettings = {}): Promise<MapControl> {
  loading ??= load(settings).then((control) => {
    current = control;
    return control;
  });
  return loading;
}

async function load({ mapKey, scriptAddress, baseMap }: MapControlSettings): Promise<MapControl> {
  baseMapSettings = { ...DEVELOPMENT_BASE_MAP, ...baseMap };
  if (mapKey) {
    try {
      const { loadProviderControl } = await import('./provider.ts');
      return await loadProviderControl(mapKey, scriptAddress);
    } catch (failure) {
      console.warn('The map provider can not be reached, so the map is shown without it.', failure);
    }
  }
  const { createLeafletControl } = await insistOn(() => import('./leaflet/control.ts'));
  return createLeafletControl(baseMapSettings);
}

/** Opens a small map in an element of a dialog or panel. It needs no provider, whatever the large map is drawn with. */
export async function openSmallMap(element: HTMLElement, options?: SmallMapOptions): Promise<SmallMap> {
  const { LeafletSmallMap } = await insistOn(() => import('./leaflet/small-map.ts'));
  return new LeafletSmallMap(element, baseMapSettings, options);
}

export function isMapControlLoaded(): boolean {
  return current !== undefined;
}

/** The loaded control's namespace: its classes, enumerations and events. */
export function mapControl(): MapControl {
  if (!current) throw new Error('The map control is asked for before loadMapControl() has finished.');
  return current;
}

/** Calls back once the control's geometry module is there. */
export function loadSpatialMath(loaded: (math: SpatialMath) => void): void {
  const control = mapControl();
  control.loadModule(SPATIAL_MATH_MODULE, () => loaded(control.SpatialMath!));
}
