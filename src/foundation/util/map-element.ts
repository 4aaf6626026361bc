/** Zoom level of the map control; 1 when there is none. */
export function getZoomLevel(map: any): number {
  return map?.getZoom?.() ?? 1;
}

/** The edges of a view in degrees. */
export interface MapViewBox {
  xMin: number;
  xMax: number;
  yMin: number;
  yMax: number;
}

/** The edges of what the map control shows. */
export function getMapView(map: any): MapViewBox {
  const bounds = map.getBounds();
  return {
    xMin: bounds.getWest(),
    xMax: bounds.getEast(),
    yMin: bounds.getSouth(),
    yMax: bounds.getNorth(),
  };
}

/** The page element in which the map control lives. */
export function getRootElement(map: any): HTMLElement {
  return map.getRootElement();
}

/** The map's name, under which its object registry is kept: the id of its root element. */
export function getName(map: any): string {
  return getRootElement(map).id;
}
