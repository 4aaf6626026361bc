import { mapControl } from '../../platform/map-control/map-control.ts';
import type { EventHandler, HandlerId } from '../../platform/map-control/types.ts';
import type { QelMapEvents } from '../object/types.ts';

/**
 * Joins an event of a map. With `true` the handler runs once, and also for events marked handled; with a number it runs
 * at most once in that many milliseconds. Gives the id for `removeCallback`.
 */
export function addCallback<Name extends keyof QelMapEvents>(
  map: object,
  eventName: Name,
  handler: QelMapEvents[Name],
  option?: boolean | number,
): HandlerId {
  const { Events } = mapControl();
  if (option === true) return Events.addOne(map, eventName, handler);
  const unlessHandled: EventHandler = (event) => {
    if (event?.handled !== true) handler(event);
  };
  return typeof option === 'number' && option > 0
    ? Events.addThrottledHandler(map, eventName, unlessHandled, option)
    : Events.addHandler(map, eventName, unlessHandled);
}

export function removeCallback(id: HandlerId): void {
  mapControl().Events.removeHandler(id);
}

export function notify(map: object, eventName: keyof QelMapEvents, event?: unknown): void {
  mapControl().Events.invoke(map, eventName, event);
}
