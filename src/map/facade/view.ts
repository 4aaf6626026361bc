import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { ControlMap, MapCreationOptions, ViewOptions } from '../../platform/map-control/types.ts';
import { pixelToLatLng, readPixelReferences } from '../../resources/pixels.ts';
import { init } from '../object/map-object.ts';
import type { QelMap } from '../object/types.ts';
import { setMapType } from './map-type.ts';

/** Names the provider whose key the map takes. */
export const vendorName = 'Bing';

const START_LATITUDE = 31;
const START_LONGITUDE = -130;
const MAX_ZOOM = 21;
/** The levels that a view may ask for. */
const VIEW_ZOOMS = { first: 1, last: 23 };

export interface Box {
  xMin: number;
  yMin: number;
  xMax: number;
  yMax: number;
}

export interface MapParameters {
  mapKey?: string;
  disableStreetside?: boolean;
  maxZoom?: number;
  hideOverlays?: boolean;
  hideScalebar?: boolean;
  /** Takes the place of centre and zoom level. */
  bounds?: Box;
  center?: { x: number; y: number };
  zoomLevel?: number;
  /** A value of `MapType`. */
  mapType?: number;
}

/** Makes a map in a page element. The map control must be loaded. */
export function getMap(element: HTMLElement, parameters: MapParameters = {}): QelMap {
  readPixelReferences();
  const control = mapControl();
  const { mapKey, disableStreetside, maxZoom, hideOverlays, hideScalebar, mapType } = parameters;
  const options: MapCreationOptions = {
    credentials: mapKey,
    mapTypeId: control.MapTypeId.mercator,
    enableInertia: false,
    allowHidingLabelsOfRoad: true,
    disableStreetsideAutoCoverage: typeof disableStreetside === 'boolean' ? disableStreetside : true,
    maxZoom: typeof maxZoom === 'number' ? maxZoom : MAX_ZOOM,
    ...firstView(parameters),
  };
  if (hideOverlays) {
    options.enableClickableLogo = false;
    options.showDashboard = false;
    options.showMapTypeSelector = false;
    options.showZoomButtons = false;
  }
  if (hideScalebar) options.showScalebar = false;

  const map = new control.Map(element, options) as QelMap;
  init(map);
  if (mapType) setMapType(map, mapType);
  return map;
}

function firstView({ bounds, center, zoomLevel }: MapParameters): ViewOptions {
  const { Location, LocationRect } = mapControl();
  if (bounds) return { bounds: LocationRect.fromEdges(bounds.yMax, bounds.xMin, bounds.yMin, bounds.xMax) };
  const view: ViewOptions = {
    center: new Location(center?.y ?? START_LATITUDE, center?.x ?? START_LONGITUDE),
  };
  if (zoomLevel) view.zoom = zoomLevel;
  return view;
}

export function getCenter(map: ControlMap): Point {
  const { longitude, latitude } = map.getCenter();
  return new Point(longitude, latitude);
}

export function getWidth(map: ControlMap): number {
  return map.getWidth();
}

export function getHeight(map: ControlMap): number {
  return map.getHeight();
}

/** Lets the user zoom, or not with `false`. */
export function enableZooming(map: ControlMap, enable?: boolean): void {
  map.setOptions({ disableZooming: enable === false });
}

/** Lets the user pan, or not with `false`. */
export function enablePanning(map: ControlMap, enable?: boolean): void {
  map.setOptions({ disablePanning: enable === false });
}

/** What is visible, from the first to the last pixel. */
export function getBounds(map: ControlMap): Bounds {
  const x = (map.getWidth() - 1) / 2;
  const y = (map.getHeight() - 1) / 2;
  const northwest = pixelToLatLng(map, { x: -x, y: -y });
  const southeast = pixelToLatLng(map, { x, y });
  const bounds = new Bounds();
  bounds.setBounds(northwest.x, southeast.y, southeast.x, northwest.y);
  return bounds;
}

/** Shows a box, zoomed in or out from there by the offset. */
export function setBounds(map: ControlMap, box: Box, zoomOffset?: number): void {
  const [xMin, yMin, xMax, yMax] = [box.xMin, box.yMin, box.xMax, box.yMax].map((value) =>
    Number.parseFloat(String(value)),
  );
  if ([xMin, yMin, xMax, yMax].some(Number.isNaN)) return;
  map.setView({ bounds: mapControl().LocationRect.fromEdges(yMax, xMin, yMin, xMax) });
  if (zoomOffset) map.setView({ zoom: map.getZoom() + Number(zoomOffset) });
}

/** Moves the centre to the place that is so many pixels away from it. */
export function panBy(map: ControlMap, x: number, y: number): void {
  const { x: longitude, y: latitude } = pixelToLatLng(map, { x, y });
  map.setView({ center: new (mapControl().Location)(latitude, longitude) });
}

/** Answers whether the view was usable; if not, nothing changes. */
export function setView(
  map: ControlMap | null | undefined,
  view:
    | { center?: { x: number | string; y: number | string } | null; zoom?: number | string | null }
    | null
    | undefined,
): boolean {
  if (typeof map?.setView !== 'function' || !view) return false;
  const options: ViewOptions = {};
  if (view.center) {
    const longitude = Number.parseFloat(String(view.center.x));
    const latitude = Number.parseFloat(String(view.center.y));
    if (!(Math.abs(longitude) <= 180 && Math.abs(latitude) <= 90)) return false;
    options.center = new (mapControl().Location)(latitude, longitude);
  }
  if (view.zoom) {
    const zoom = Number.parseFloat(String(view.zoom));
    const level = Math.trunc(zoom);
    if (!(level >= VIEW_ZOOMS.first && level <= VIEW_ZOOMS.last)) return false;
    options.zoom = zoom;
  }
  if (!options.center && !options.zoom) return false;
  map.setView(options);
  return true;
}
