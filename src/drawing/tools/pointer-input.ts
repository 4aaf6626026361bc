import { EventPriority } from '../../foundation/events/event-manager.ts';
import { addCallback, removeCallback } from '../../map/facade/callbacks.ts';
import { enableZooming } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { PointerEventRecord, PointerEventType } from '../../map/pointer/event-manager.ts';
import type { ControlMapEvents, MapPointerEvent } from '../../platform/map-control/types.ts';
import { DOUBLE_TAP } from '../../platform/widgets/double-taps.ts';

/** What a tool does with a pointer event. The event of the map control is always there for it. */
type PointerHandler = (event: MapPointerEvent, typed: PointerEventRecord) => void;

/** Pixels beside a place in which a finger still means it. */
export const FINGER_TOLERANCE = 20;

/** Fingers send no moves before they touch. */
export const isTouchDevice = (): boolean => 'ontouchstart' in window || navigator.maxTouchPoints > 0;

/**
 * Takes pointer events of the map: nobody behind the tool hears of them. An event without a handler of its own is only kept
 * from the others. Gives the way back.
 */
export function takePointer(
  map: QelMap,
  handlers: { [Type in PointerEventType]?: PointerHandler | null },
): () => void {
  const types = Object.keys(handlers) as PointerEventType[];
  const wired = types.map((type) => {
    const hear = (event?: PointerEventRecord) => {
      // A held button moves without telling where.
      if (!event) return;
      event.cancel = true;
      if (event.mapEvent) handlers[type]?.(event.mapEvent, event);
    };
    map.EM?.addCallback(type, hear, EventPriority.HIGH);
    return { type, hear };
  });
  return () => {
    for (const { type, hear } of wired) map.EM?.removeCallback(type, hear);
  };
}

/** Whether a release only says that the press is over: a second finger has come, or a phone call. */
export function isInterrupted(event: MapPointerEvent): boolean {
  return event.originalEvent?.type === 'pointercancel';
}

/**
 * Takes whole presses, from the finger's coming to its leaving, so that one finger doesn't move the map. Two still do. Gives
 * the way back.
 */
export function takePresses(
  map: QelMap,
  handlers: { [Part in 'press' | 'move' | 'release']: (event: MapPointerEvent) => void },
): () => void {
  let isDown = false;
  const take = (name: keyof ControlMapEvents, run?: (event: MapPointerEvent) => void) =>
    addCallback(map, name, (event: MapPointerEvent) => {
      event.handled = true;
      if (!event.isSecondary) run?.(event);
    });
  const wired = [
    take('mousedown', (event) => {
      isDown = true;
      handlers.press(event);
    }),
    take('mousemove', (event) => {
      if (isDown) handlers.move(event);
    }),
    take('mouseup', (event) => {
      if (isDown) handlers.release(event);
      isDown = false;
    }),
    take('rightclick'),
    take('dblclick'),
  ];
  return () => {
    for (const id of wired) removeCallback(id);
  };
}

/** The tap that has ended a tool may be the first half of a double tap, which isn't meant to zoom the map. */
export function restZooming(map: QelMap): void {
  enableZooming(map, false);
  setTimeout(() => enableZooming(map, true), DOUBLE_TAP);
}

/** The pointer over the map while a tool works. Gives the way back. */
export function showCursor(map: QelMap, cursor: string): () => void {
  const { style } = map.getRootElement();
  const former = style.cursor;
  style.cursor = cursor;
  return () => {
    style.cursor = former;
  };
}
