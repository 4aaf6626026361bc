import { error } from '../../foundation/util/log.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import { IMapLayer } from './map-layer.ts';
import type { LayerOverlay, QelMap } from './types.ts';

const ELEMENT_ID = 'WmsLayerCollection';

/** The same above the base map's labels: street names would cover pins and texts that the user has placed. */
const TOP_ELEMENT_ID = 'CollectionAboveLabels';

/** Layer overlays that wait for the shared element. */
export const LayersWaiting: LayerOverlay[] = [];

/** The map on whose account the shared element is being made. */
let mapAtWork: QelMap | undefined;

const areElementsThere = () => [ELEMENT_ID, TOP_ELEMENT_ID].every((id) => document.getElementById(id));

export function putInCollection(element: HTMLElement, isAboveLabels = false): void {
  document.getElementById(isAboveLabels ? TOP_ELEMENT_ID : ELEMENT_ID)?.append(element);
}

/** A drawing that fails doesn't take the others with it. */
function load(overlay: LayerOverlay): void {
  try {
    overlay.onLoad();
  } catch (failure) {
    error(failure);
  }
}

/** The control's class exists only once the control is loaded, so its subclass is made on first use. */
function makeOverlayClass() {
  return class SharedOverlay extends mapControl().CustomOverlay {
    constructor(private readonly elementId = ELEMENT_ID) {
      super(elementId === TOP_ELEMENT_ID ? { beneathLabels: false, beneathPins: true } : undefined);
    }

    override onAdd(): void {
      if (document.getElementById(this.elementId)) return;
      const element = document.createElement('div');
      element.id = this.elementId;
      element.style.cssText = 'position: absolute; left: 0; top: 0; pointer-events: none; z-index: 0';
      this.setHtmlElement(element);
    }

    override onLoad(): void {
      if (!areElementsThere()) return;
      mapAtWork = undefined;
      for (const overlay of LayersWaiting.splice(0)) load(overlay);
    }

    override onRemove(): void {}
  };
}

export function onSetHtmlElement(map: QelMap, overlay: LayerOverlay): void {
  if (areElementsThere()) {
    overlay.onLoad();
    return;
  }
  LayersWaiting.push(overlay);
  if (mapAtWork?.getRootElement().isConnected) return;
  mapAtWork = map;
  IMapLayer.CustomOverlay ??= makeOverlayClass();
  for (const id of [ELEMENT_ID, TOP_ELEMENT_ID]) map.layers.insert(new IMapLayer.CustomOverlay(id));
}
