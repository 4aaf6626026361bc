import { resolveName } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import { openSmallMap } from '../../platform/map-control/map-control.ts';
import type { SmallMap } from '../../platform/map-control/small-map.ts';
import { getBounds } from '../facade/view.ts';
import { SmallMapLayer } from './small-map-layer.ts';

/** A layer by the published name of its class. */
export interface LayerDescription {
  className: string;
  options?: Record<string, any>;
}

export interface ModalMapBinding {
  /** Id of the element that the map is drawn in. */
  SurfaceId?: string;
  [more: string]: unknown;
}

/** The map itself, as its users get it once it is ready. */
export class SmallBaseMap {
  constructor(private readonly map: SmallMap) {}

  /** Gives the layers that could be made; a name that is no class of such a layer is passed over. */
  addLayers(descriptions: LayerDescription[]): SmallMapLayer[] {
    const layers: SmallMapLayer[] = [];
    for (const { className, options } of descriptions) {
      const Layer = resolveName(className);
      if (!(Layer?.prototype instanceof SmallMapLayer)) {
        error(`SmallBaseMap.addLayers: "${className}" is no layer of a small map`);
        continue;
      }
      const layer: SmallMapLayer = new Layer(options);
      layer.addTo(this.map);
      layers.push(layer);
    }
    return layers;
  }

  setView(southWest: PlanePoint, northEast: PlanePoint): void {
    this.map.showBox({ xMin: southWest.x, yMin: southWest.y, xMax: northEast.x, yMax: northEast.y });
  }
}

/** A small map of its own inside a dialog or panel. It opens where the large map is; records are not drawn on it yet. */
export class ModalMap {
  private map: SmallMap | undefined;
  private isDisposed = false;

  constructor(
    private readonly binding: ModalMapBinding,
    _recordSet?: unknown,
    private readonly context?: { applicationObjects?: { getObjectByName(name: string): any } | null },
  ) {}

  /** Draws into the element, else into the one that the binding names. */
  render(
    _recordSet?: unknown,
    element?: HTMLElement | null,
    callback?: (baseMap: SmallBaseMap) => void,
  ): void {
    const host = element ?? document.getElementById(this.binding.SurfaceId ?? '');
    if (!host) {
      error(`ModalMap.render: there is no element "${this.binding.SurfaceId}"`);
      return;
    }
    openSmallMap(host).then((map) => {
      if (this.isDisposed) {
        map.dispose();
        return;
      }
      this.map = map;
      const largeMap = this.context?.applicationObjects?.getObjectByName(ApplicationObjectNames.MAP);
      if (largeMap) map.showBox(getBounds(largeMap));
      callback?.(new SmallBaseMap(map));
    }, error);
  }

  dispose(): void {
    this.isDisposed = true;
    this.map?.dispose();
    this.map = undefined;
  }
}
