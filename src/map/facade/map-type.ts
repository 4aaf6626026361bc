import { mapControl } from '../../platform/map-control/map-control.ts';
import type { MapTypeChangedEvent } from '../../platform/map-control/types.ts';
import type { QelMap } from '../object/types.ts';
import { notify } from './callbacks.ts';

/** The base maps: none at all, roads, aerial images without labels, and with them. */
export const MapType = { NONE: 0, ROAD: 1, AERIAL: 2, HYBRID: 3 } as const;

/** The control's own type that the map shows or is given. */
export function getMapType(map: QelMap, mapTypeId: string = map.getMapTypeId()): number {
  const { MapTypeId, LabelOverlay } = mapControl();
  if (mapTypeId === MapTypeId.mercator) return MapType.NONE;
  if (mapTypeId === MapTypeId.road) return MapType.ROAD;
  return map.getLabelOverlay() === LabelOverlay.hidden ? MapType.AERIAL : MapType.HYBRID;
}

/** Layers wait with their insertion until the control reports the new type. */
export function setMapType(map: QelMap, type: number): void {
  const { MapTypeId, LabelOverlay } = mapControl();
  const current = map.getMapTypeId();
  const switchTo = (mapTypeId: string, labelOverlay?: number) => {
    if (current === mapTypeId) return;
    map._mapTypeChanging = true;
    map.setView(labelOverlay === undefined ? { mapTypeId } : { mapTypeId, labelOverlay });
  };
  if (type === MapType.NONE) {
    switchTo(MapTypeId.mercator);
    return;
  }
  if (type === MapType.ROAD) {
    switchTo(MapTypeId.road, LabelOverlay.visible);
    return;
  }
  const labelOverlay = type === MapType.AERIAL ? LabelOverlay.hidden : LabelOverlay.visible;
  const before = map.getLabelOverlay();
  map.setView({ labelOverlay });
  switchTo(MapTypeId.aerial);
  if (current !== MapTypeId.aerial || before === labelOverlay) return;
  // The control tells of another type only, not of other labels on the same one.
  const event: MapTypeChangedEvent = {
    oldMapTypeId: current,
    newMapTypeId: MapTypeId.aerial,
    labelOverlay,
    targetType: 'map',
    target: map,
  };
  notify(map, 'maptypechanged', event);
}
