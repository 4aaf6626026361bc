import { publishGlobal, Qel } from '../foundation/names/names.ts';
import { ApplicationObjectNames, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { error } from '../foundation/util/log.ts';
import type { ComposedMap } from '../map/composition/composition.ts';
import { initMapComposition } from '../map/composition/composition.ts';
import { autoPanning, HERE, showCurrentIndicator } from '../map/facade/device-position.ts';
import { getMap, type MapParameters } from '../map/facade/view.ts';
import type { QelMap } from '../map/object/types.ts';
import { initEventManager } from '../map/pointer/event-manager.ts';
import { setupSmartSelector } from '../map/selection/highlight.ts';
import { watchNetwork } from '../platform/shell/network.ts';
import { setupMapLists } from '../surfaces/tooltips/map-lists.ts';
import { besideButtons, freeRoom } from './details/in-sight.ts';

/** How far beside a thing a finger may land, in pixels. */
const TAP_TOLERANCE = 20;

export interface MapOptions extends Omit<MapParameters, 'zoomLevel'> {
  /** Id of the element that the map fills. */
  mapId: string;
  zoom?: number;
}

/** Makes the app's map, with everything that it can do from the start. Null when its element isn't there. */
export function setupMap(
  applicationObjects: ObjectRegistry,
  { mapId, zoom, ...parameters }: MapOptions,
): QelMap | null {
  const element = document.getElementById(mapId);
  if (!element) {
    error('MapView Element is not found.');
    return null;
  }
  const map = getMap(element, { ...parameters, zoomLevel: zoom });
  applicationObjects.addObject(ApplicationObjectNames.MAP, map as ComposedMap);
  publishGlobal('map', map);
  Qel.CommandContext.map = map;

  initEventManager(map, true);
  initMapComposition(map);
  showCurrentIndicator(map, { color: HERE });
  autoPanning.init(map);
  const selector = setupSmartSelector({ mapObject: map, tolerance: TAP_TOLERANCE });
  if (selector) {
    setupMapLists(selector, applicationObjects, () => {
      const card = document.querySelector<HTMLElement>('.id-panel-details:not(:empty)');
      const { x, y }: ReturnType<typeof freeRoom> = card
        ? freeRoom(map, card)
        : { x: [0, map.getWidth()], y: [0, map.getHeight()] };
      return { x: besideButtons(x, y), y };
    });
  }
  // What could not be drawn without a network is drawn when it is back.
  watchNetwork((isOnline) => {
    if (isOnline) map.askAgain();
  });
  return map;
}
