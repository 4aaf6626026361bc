import type { QelEvent } from '../../foundation/events/event.ts';
import { error } from '../../foundation/util/log.ts';
import { loadSpatialMath, mapControl } from '../../platform/map-control/map-control.ts';
import type { Polygon, Pushpin, ViewChangeEvent } from '../../platform/map-control/types.ts';
import { isRealFix, type PositionFix } from '../../position/fix.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import type { QelMap } from '../object/types.ts';
import { addCallback } from './callbacks.ts';
import { setView } from './view.ts';

/** Where fixes come from: the manager, or a filtered stream over it. */
interface PositionSource {
  locationChangedEventHandler?: QelEvent<PositionFix>;
}

const USER_ZOOMED = 1;

/** The page's position source; nothing without a map, which the log then tells. */
function sourceFor(map: QelMap | null | undefined): PositionSource | null {
  if (map) return GeoLocationManager;
  error('MapView is not ready.');
  return null;
}

/** Of the mark where the user stands: dark on every ground, and the colour of nothing else. */
export const HERE = '#5c003d';

interface IndicatorParameters {
  polygonVertices?: number;
  color?: string;
  geolocationObserver?: PositionSource;
}

/** Draws every fix from now on as a pin within the circle of its accuracy. */
export function showCurrentIndicator(map: QelMap, parameters: IndicatorParameters = {}): void {
  const manager = sourceFor(map);
  if (!manager) return;
  const { polygonVertices = 36, color = '#87CEFA', geolocationObserver = manager } = parameters;
  loadSpatialMath((math) => {
    if (!geolocationObserver?.locationChangedEventHandler) {
      error('Mising GeoLocation Observer.');
      return;
    }
    const { Location, Polygon, Pushpin } = mapControl();
    let drawn: (Polygon | Pushpin)[] = [];
    let place = '';
    geolocationObserver.locationChangedEventHandler.addCallback((fix) => {
      if (!isRealFix(fix)) return;
      const { latitude, longitude, accuracy } = fix.coords;
      // A device that lies still tells the same every few seconds, and each drawing wakes the screen.
      const newPlace = [latitude, longitude, accuracy].join();
      if (newPlace === place) return;
      place = newPlace;
      for (const entity of drawn) map.entities.remove(entity);
      const location = new Location(latitude, longitude);
      drawn = [
        new Polygon(math.getRegularPolygon(location, accuracy, polygonVertices)),
        new Pushpin(location, { color }),
      ];
      for (const entity of drawn) map.entities.add(entity);
    });
  });
}

let isFollowing = true;
let lastFix: PositionFix | undefined;
let followingMap: QelMap | undefined;
let followingZoom = 18;

function follow(fix: PositionFix | undefined): void {
  if (!isRealFix(fix)) return;
  lastFix = fix;
  if (!isFollowing) return;
  const { longitude, latitude } = fix.coords;
  setView(followingMap, { center: { x: longitude, y: latitude }, zoom: followingZoom });
}

/** Keeps the map on the device until the user pans or zooms. There is one for the page. */
export const autoPanning = {
  init(map: QelMap, parameters: { geolocationObserver?: PositionSource; zoom?: number } = {}): void {
    const manager = sourceFor(map);
    if (!manager) return;
    const { geolocationObserver = manager, zoom = 18 } = parameters;
    followingMap = map;
    followingZoom = zoom;
    geolocationObserver.locationChangedEventHandler?.addCallback(follow);
    const leaveToUser = ({ cause, point }: ViewChangeEvent) => {
      const isPanning = cause == null && point != null;
      if (cause === USER_ZOOMED || isPanning) isFollowing = false;
    };
    // From the start on, so that no fix moves the map under the finger.
    addCallback(map, 'viewchangestart', leaveToUser);
    addCallback(map, 'viewchangeend', leaveToUser);
  },

  /** Follows the device again, from where it is now. */
  activate(): void {
    isFollowing = true;
    follow(lastFix);
  },

  deactivate(): void {
    isFollowing = false;
  },
};
