import { mapControl } from '../../platform/map-control/map-control.ts';
import type { EventHandler, HandlerId } from '../../platform/map-control/types.ts';

/**
 * Joins an event of the map control. With `true` the handler runs once, and also for events marked handled; with a
 * number it runs at most once in that many milliseconds. Gives the id for `removeCallback`.
 */
export function addCallback(
  target: object,
  eventName: string,
  handler: EventHandler,
  option?: boolean | number,
): HandlerId {
  const { Events } = mapControl();
  if (option === true) return Events.addOne(target, eventName, handler);
  const unlessHandled: EventHandler = (event) => {
    if (event?.handled !== true) handler(event);
  };
  return typeof option === 'number' && option > 0
    ? Events.addThrottledHandler(target, eventName, unlessHandled, option)
    : Events.addHandler(target, eventName, unlessHandled);
}

export function removeCallback(id: HandlerId): void {
  mapControl().Events.removeHandler(id);
}

export function notify(target: object, eventName: string, event?: unknown): void {
  mapControl().Events.invoke(target, eventName, event);
}
