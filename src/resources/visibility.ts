import { getMapView, getZoomLevel, type MapViewBox } from '../foundation/util/map-element.ts';
import { VisibilityStates } from './layer-states.ts';

/** Zoom levels, both included. */
export interface ZoomRange {
  min: number;
  max: number;
}

/** What decides whether something is drawn at the map's place and scale. */
interface Showable {
  /** Whether it is wanted at all. */
  visibilityPreference: boolean;
  zoomRange: ZoomRange;
  isInBounds(map?: any): boolean;
}

function isBox(value: any): value is MapViewBox {
  return 'xMin' in value && 'yMin' in value && 'xMax' in value && 'yMax' in value;
}

/** Whether a box in degrees meets the view of a map, or another box; touching edges meet. */
export function meetsView(bounds: MapViewBox | null | undefined, mapOrBox: any): boolean {
  if (!bounds || !mapOrBox) return true;
  const view: MapViewBox = isBox(mapOrBox) ? mapOrBox : getMapView(mapOrBox);
  return (
    bounds.xMax >= view.xMin &&
    bounds.xMin <= view.xMax &&
    bounds.yMax >= view.yMin &&
    bounds.yMin <= view.yMax
  );
}

/**
 * The reasons why something isn't drawn, as bits of `VisibilityStates`; with `firstOnly` no more than the first one.
 * At zoom level 1, where a map stands before it has a view, a zoom range hides nothing.
 */
export function visibilityStateOf(shown: Showable, map: any, firstOnly?: boolean): number {
  let state: number = VisibilityStates.VISIBLE;
  if (shown.visibilityPreference === false) {
    state = VisibilityStates.PREFERRED_INVISIBLE;
    if (firstOnly) return state;
  }
  const zoomLevel = getZoomLevel(map);
  if (zoomLevel > shown.zoomRange.max || zoomLevel < shown.zoomRange.min) {
    if (zoomLevel === 1) return state;
    state |= VisibilityStates.OUT_OF_ZOOM_RANGE;
    if (firstOnly) return state;
  }
  if (!shown.isInBounds(map)) state |= VisibilityStates.OUT_OF_BOUNDS;
  return state;
}
