import type * as L from 'leaflet';

/**
 * What lies above what, from below: tiles (the base map first), custom overlays, the base map's labels, custom overlays between these and
 * what follows: shapes, pushpins, custom overlays above the labels.
 */
export const OVERLAY_PANE = 'overlaysBeneathLabels';
export const LABEL_PANE = 'labels';
export const MIDDLE_OVERLAY_PANE = 'overlaysBeneathPins';
export const PUSHPIN_PANE = 'pushpins';
export const TOP_OVERLAY_PANE = 'overlaysAboveLabels';

/** Layers are put on a map once an element with this id stands in its root element. */
const LABEL_CANVAS_ID = 'labelCanvasId';

export function createPanes(map: L.Map): void {
  const levels = {
    [OVERLAY_PANE]: 300,
    [LABEL_PANE]: 350,
    [MIDDLE_OVERLAY_PANE]: 360,
    [PUSHPIN_PANE]: 600,
    [TOP_OVERLAY_PANE]: 700,
  };
  for (const [name, level] of Object.entries(levels)) map.createPane(name).style.zIndex = String(level);
  map.getPane(LABEL_PANE)!.id = LABEL_CANVAS_ID;
}
