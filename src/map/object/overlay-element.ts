import { error } from '../../foundation/util/log.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import { IMapLayer } from './map-layer.ts';
import type { LayerOverlay, QelMap } from './types.ts';

const ELEMENT_ID = 'WmsLayerCollection';

/** Layer overlays that wait for the shared element. */
export const LayersWaiting: LayerOverlay[] = [];

/** The map on whose account the shared element is being made. */
let mapAtWork: QelMap | undefined;

function sharedElement(): HTMLElement | null {
  return document.getElementById(ELEMENT_ID);
}

export function putInCollection(element: HTMLElement): void {
  sharedElement()?.append(element);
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
    override onAdd(): void {
      if (sharedElement()) return;
      const element = document.createElement('div');
      element.id = ELEMENT_ID;
      element.style.cssText = 'position: absolute; left: 0; top: 0; pointer-events: none; z-index: 0';
      this.setHtmlElement(element);
    }

    override onLoad(): void {
      mapAtWork = undefined;
      for (const overlay of LayersWaiting.splice(0)) load(overlay);
    }

    override onRemove(): void {}
  };
}

export function onSetHtmlElement(map: QelMap, overlay: LayerOverlay): void {
  if (sharedElement()) {
    overlay.onLoad();
    return;
  }
  LayersWaiting.push(overlay);
  if (mapAtWork?.getRootElement().isConnected) return;
  mapAtWork = map;
  IMapLayer.CustomOverlay ??= makeOverlayClass();
  map.layers.insert(new IMapLayer.CustomOverlay());
}
