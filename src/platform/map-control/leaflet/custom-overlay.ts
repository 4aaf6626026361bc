/*
 * Holds the element, map and pane of each overlay, and runs its hooks as it goes on and off a map.
 * addOverlay() puts the element into the pane between onAdd and onLoad. removeOverlay() calls
 * onRemove first, while getMap() still answers, and then forgets map and pane but keeps the
 * element, so that the overlay can be added again.
 */
import type * as contract from '../types.ts';

interface Place {
  element?: HTMLElement;
  map?: contract.ControlMap;
  pane?: HTMLElement;
}

/** Kept apart from the overlays, so that their subclasses may name their members as they like. */
const places = new WeakMap<object, Place>();

function placeOf(overlay: object): Place {
  let place = places.get(overlay);
  if (!place) {
    place = {};
    places.set(overlay, place);
  }
  return place;
}

export class CustomOverlay implements contract.CustomOverlay {
  beneathLabels: boolean;
  beneathPins: boolean;

  constructor(options?: contract.CustomOverlayOptions) {
    // Without options an overlay lies beneath the labels: only an explicit false lifts it, and
    // only an explicit true sets beneathPins.
    this.beneathLabels = options?.beneathLabels !== false;
    this.beneathPins = options?.beneathPins === true;
  }

  onAdd?(): void;
  onLoad?(): void;
  onRemove?(): void;

  setHtmlElement(element: HTMLElement): void {
    const place = placeOf(this);
    if (place.element !== element) place.element?.remove();
    place.element = element;
    place.pane?.append(element);
  }

  getMap(): contract.ControlMap | undefined {
    return placeOf(this).map;
  }
}

export function addOverlay(overlay: CustomOverlay, map: contract.ControlMap, pane: HTMLElement): void {
  const place = placeOf(overlay);
  place.map = map;
  overlay.onAdd?.();
  // Set after onAdd, so that an element handed over in that hook is just stored, and the next line
  // puts it into the pane. From here on setHtmlElement() appends at once.
  place.pane = pane;
  if (place.element) pane.append(place.element);
  overlay.onLoad?.();
}

export function removeOverlay(overlay: CustomOverlay): void {
  overlay.onRemove?.();
  const place = placeOf(overlay);
  place.element?.remove();
  place.pane = undefined;
  place.map = undefined;
}
