import { ApplicationObjectNames, registryOf } from '../../foundation/registries/application-objects.ts';
import { warn } from '../../foundation/util/log.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { LabelOverlayValue, Location } from '../../platform/map-control/types.ts';
import { scaleToZoomLevel, zoomLevelToScale } from '../../resources/scale.ts';
import { MapType, setMapType } from '../facade/map-type.ts';
import type { QelMap } from '../object/types.ts';

/** A view with the map type and labels that belong to it, in the map control's own values. */
export interface MapView {
  center: Location;
  zoom: number;
  mapTypeId: string;
  labelOverlay?: LabelOverlayValue;
}

/** Milliseconds. The control takes a moment for another map type; one that never reports it is not waited for. */
const TYPE_CHECK = 100;
const TYPE_CHECKS_END = 5000;

/** The view that a composition describes; null when it has none, or one without place or scale. */
export function readMapView(composition: XMLDocument): MapView | null {
  const [element] = composition.getElementsByTagName('MapView');
  if (!element) return null;
  const latitude = Number.parseFloat(element.getAttribute('Latitude') ?? '');
  const longitude = Number.parseFloat(element.getAttribute('Longitude') ?? '');
  const zoom = scaleToZoomLevel(element.getAttribute('Scale'));
  if (Number.isNaN(latitude) || Number.isNaN(longitude) || zoom === null) return null;
  const { Location, MapTypeId, LabelOverlay } = mapControl();
  return {
    center: new Location(latitude, longitude),
    zoom,
    mapTypeId: named(MapTypeId, element.getAttribute('Type')) ?? MapTypeId.aerial,
    labelOverlay: named(LabelOverlay, element.getAttribute('Labels')),
  };
}

export function mapViewXml({ center, zoom, mapTypeId, labelOverlay }: MapView): string {
  const { MapTypeId, LabelOverlay } = mapControl();
  const attributes = {
    Latitude: center.latitude,
    Longitude: center.longitude,
    Scale: zoomLevelToScale(zoom),
    Type: nameOf(MapTypeId, mapTypeId),
    Labels: nameOf(LabelOverlay, labelOverlay),
  };
  const written = Object.entries(attributes).filter(([, value]) => value !== undefined);
  return `<MapView${written.map(([name, value]) => ` ${name}="${value}"`).join('')}/>`;
}

/** The control's enumerations may also lead from a value back to its name. */
function named(values: Record<string, any>, name: string | null): any {
  return name && Object.hasOwn(values, name) && Number.isNaN(Number(name)) ? values[name] : undefined;
}

function nameOf(values: Record<string, any>, value: unknown): string | undefined {
  return Object.keys(values).find((name) => values[name] === value);
}

/** What the map shows now. Its type is the one that the user chose, also where own imagery has taken its place. */
export function currentMapView(map: QelMap): MapView {
  const imagery = registryOf(map)?.getObjectByName(ApplicationObjectNames.IMAGERY_MANAGER);
  const mapType: number | undefined = imagery?.getMapType();
  return {
    center: map.getCenter(),
    zoom: map.getZoom(),
    mapTypeId: mapType === undefined ? map.getMapTypeId() : controlTypeOf(mapType),
    labelOverlay: labelsOf(mapType) ?? map.getLabelOverlay(),
  };
}

/** Labels are all that tells the two aerial types apart, and the control's may still be those of the type before. */
function labelsOf(mapType: number | undefined): LabelOverlayValue | undefined {
  const { LabelOverlay } = mapControl();
  if (mapType === MapType.AERIAL) return LabelOverlay.hidden;
  return mapType === MapType.HYBRID ? LabelOverlay.visible : undefined;
}

function controlTypeOf(mapType: number): string {
  const { MapTypeId } = mapControl();
  if (mapType === MapType.NONE) return MapTypeId.mercator;
  return mapType === MapType.ROAD ? MapTypeId.road : MapTypeId.aerial;
}

/**
 * Shows the view that a composition is going to have, so that its imagery arrives while all else is still being
 * prepared. Without one the map gets the usual imagery where it is.
 */
export function showAhead(map: QelMap, composition: XMLDocument): void {
  map.setView(readMapView(composition) ?? { mapTypeId: mapControl().MapTypeId.aerial });
}

function isOnShow(map: QelMap, { center, zoom, mapTypeId, labelOverlay }: MapView): boolean {
  const { latitude, longitude } = map.getCenter();
  return (
    latitude === center.latitude &&
    longitude === center.longitude &&
    map.getZoom() === zoom &&
    map.getMapTypeId() === mapTypeId &&
    (labelOverlay === undefined || map.getLabelOverlay() === labelOverlay)
  );
}

/**
 * Shows place and labels of a view on the blank base map, and calls back once the control has it. A map that shows the
 * view already keeps its imagery.
 */
export function showOnBlankMap(map: QelMap, view: MapView, shown: () => void): void {
  if (isOnShow(map, view)) {
    shown();
    return;
  }
  const { center, zoom, labelOverlay } = view;
  setMapType(map, MapType.NONE);
  map.setView(labelOverlay === undefined ? { center, zoom } : { center, zoom, labelOverlay });
  const isShown = () =>
    map.getMapTypeId() === mapControl().MapTypeId.mercator &&
    (labelOverlay === undefined || map.getLabelOverlay() === labelOverlay);
  if (isShown()) {
    shown();
    return;
  }
  const start = performance.now();
  const check = setInterval(() => {
    const isLate = performance.now() - start >= TYPE_CHECKS_END;
    if (!isShown() && !isLate) return;
    clearInterval(check);
    if (isLate) warn('Map composition: the map control does not report the blank map. Loading goes on.');
    shown();
  }, TYPE_CHECK);
}
