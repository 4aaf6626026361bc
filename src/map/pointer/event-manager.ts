import { EventManager as TypedEventManager } from '../../foundation/events/event-manager.ts';
import { Qel } from '../../foundation/names/names.ts';
import { isMapControlLoaded } from '../../platform/map-control/map-control.ts';
import { isTap } from '../../platform/map-control/taps.ts';
import type { MapPointerEvent } from '../../platform/map-control/types.ts';
import { addCallback } from '../facade/callbacks.ts';
import type { QelMap } from '../object/types.ts';

interface Position {
  x: number;
  y: number;
}

/** What listeners of the map's pointer events get. */
export interface PointerEventRecord {
  eventType: PointerEventType;
  /** The page event; of a touch its first finger. */
  p1: any;
  /** Pixels from the map's top-left corner. */
  xy: Position;
  /** Pixels on the page, its scroll included. */
  absXY: Position;
  htmlElement: HTMLElement;
  consumed: boolean;
  /** Set by a listener: those after it don't get the event, and the control leaves out its own reaction. */
  cancel: boolean;
  /** The control's event of the same action, with its location. */
  mapEvent?: MapPointerEvent;
}

/** The control's event and the page's event behind each kind of pointer action. */
const ACTIONS = [
  { type: 'onmouseout', control: 'mouseout', page: 'mouseout' },
  { type: 'onmouseover', control: 'mouseover', page: 'mouseover' },
  { type: 'onmousemove', control: 'mousemove', page: 'mousemove' },
  { type: 'onmousedown', control: 'mousedown', page: 'mousedown' },
  { type: 'onmouseup', control: 'mouseup', page: 'mouseup' },
  { type: 'onrightclick', control: 'rightclick', page: 'contextmenu' },
  { type: 'onmousedoubleclick', control: 'dblclick', page: 'dblclick' },
] as const;

type ActionType = (typeof ACTIONS)[number]['type'];
export type PointerEventType = ActionType | 'onmouseclick' | 'onmousepause';

type PointerEvents = Record<PointerEventType, (event: PointerEventRecord) => void>;

const PAUSE_TIME = 250;
const SHORTEST_PAUSE_TIME = 100;
const SECONDARY_BUTTON = 2;

const wiredMaps = new WeakSet<QelMap>();

function hasTouch(): boolean {
  return 'ontouchstart' in window || navigator.maxTouchPoints > 0;
}

/**
 * The map's pointer events in order of priority. Each action is told twice, by the map control and by the page; one of
 * the two is passed on. Clicks and rests of the pointer are made here.
 */
export class EventManager extends TypedEventManager<PointerEvents> {
  private readonly pointer: 'touch' | 'mouse';
  private readonly controlTellsAll: boolean;
  private pauseTime = PAUSE_TIME;
  private pauseTimer?: ReturnType<typeof setTimeout>;
  private lastPause: Position = { x: 0, y: 0 };
  private lastPress?: Position;
  private isHeld = false;
  private afterRightClick = false;
  private readonly lastControlEvents = new Map<ActionType, MapPointerEvent>();

  constructor(
    private readonly map: QelMap,
    touch = false,
  ) {
    super();
    this.pointer = Qel.CommandContext?.appVersion === 'mobile' ? 'touch' : 'mouse';
    this.controlTellsAll = touch && hasTouch();
    if (wiredMaps.has(map)) return;
    wiredMaps.add(map);
    this.setup();
  }

  setup(): void {
    for (const { type, control, page } of ACTIONS) {
      try {
        const isToldByControl = this.controlTellsAll && (type === 'onmousemove' || type === 'onrightclick');
        if (!isToldByControl) {
          this.map.getRootElement().addEventListener(page, (event) => this.hearPage(type, event));
        }
        addCallback(this.map, control, (event: MapPointerEvent) => this.hearControl(type, event));
      } catch {
        // The other kinds of action are wired all the same.
      }
    }
  }

  setMousePauseTime(milliseconds: number | string): void {
    const time = Number.parseInt(String(milliseconds), 10);
    if (time >= SHORTEST_PAUSE_TIME) this.pauseTime = time;
  }

  /** Whether an action is passed on as the control tells it, and not as the page does. */
  private isFromControl(event: MapPointerEvent): boolean {
    return event.originalEvent != null || this.controlTellsAll;
  }

  /** What the control never tells isn't on the map, but on something that stands above it. */
  private hearPage(type: ActionType, event: globalThis.Event): void {
    const mapEvent = this.lastControlEvents.get(type);
    if (mapEvent && !this.isFromControl(mapEvent)) this.forwardLater(type, event, mapEvent);
  }

  private hearControl(type: ActionType, event: MapPointerEvent): void {
    this.lastControlEvents.set(type, event);
    const pageEvent = event.originalEvent ?? event;
    if (type === 'onrightclick') this.afterRightClick = this.controlTellsAll;
    else if (type === 'onmousedown') this.afterRightClick = false;
    else if (type === 'onmouseup' && this.afterRightClick) {
      this.afterRightClick = false;
      // The release that ends a long press is neither a release nor a click, unless the finger has gone on from there.
      const pointer = this.pointerOf(type, pageEvent);
      if (!pointer || this.isNearPress(this.pagePositionOf(pointer, event))) return;
    }
    if (this.isFromControl(event)) this.forwardLater(type, pageEvent, event);
  }

  /** The control's own handlers come first, and may take the event for themselves. */
  private forwardLater(type: ActionType, pageEvent: any, mapEvent: MapPointerEvent): void {
    setTimeout(() => {
      if (mapEvent.handled !== true) this.forward(type, pageEvent, mapEvent);
    });
  }

  private forward(type: ActionType | 'onmousepause', given: any, mapEvent: MapPointerEvent): void {
    clearTimeout(this.pauseTimer);
    if (type === 'onmousedown') this.isHeld = true;
    else if (type === 'onmouseup' || type === 'onrightclick') this.isHeld = false;
    // The button was released somewhere else.
    else if ((type === 'onmousemove' || type === 'onmouseover') && given?.buttons === 0) this.isHeld = false;

    if (type === 'onmousemove') {
      if (this.isHeld) {
        for (const observer of this.getObservers(type) ?? []) observer.callbackFunc?.();
        return;
      }
      this.awaitPause(given, mapEvent);
    }

    const pointer = this.pointerOf(type, given);
    if (!pointer) return;
    const absXY = this.pagePositionOf(pointer, mapEvent);
    const event = {
      p1: pointer,
      xy: { x: absXY.x - this.map.getPageX(), y: absXY.y - this.map.getPageY() },
      absXY,
      htmlElement: this.map.getRootElement(),
      mapEvent,
    };
    if (type === 'onmouseup' && this.isClick(pointer, absXY))
      this.tell({ ...event, eventType: 'onmouseclick' });
    const told = this.tell({ ...event, eventType: type });
    // A careful press means what lies there, unless somebody wants such presses for something else.
    if (type === 'onrightclick' && !told.cancel && !this.getObservers(type)?.length)
      this.afterRightClick = false;
    if (type !== 'onmousedown') return;
    this.lastPress = absXY;
    this.map.lastMouseDown = told;
    // A tool that takes the press still gets the moves.
    if (mapEvent.handled) this.isHeld = false;
  }

  private tell(event: Omit<PointerEventRecord, 'consumed' | 'cancel'>): PointerEventRecord {
    const record = { ...event, consumed: false, cancel: false } satisfies PointerEventRecord;
    this.notify(record);
    if (record.cancel && record.mapEvent) record.mapEvent.handled = true;
    return record;
  }

  /** The finger of a touch. The last one to leave is where it left, or a drag would end as a tap. */
  private pointerOf(type: string, event: any): any {
    if (!event?.targetTouches) return event;
    if (event.targetTouches.length > 0) return event.targetTouches[0];
    if (type !== 'onmouseup' || !this.lastPress) return undefined;
    return event.changedTouches?.[0] ?? { pageX: this.lastPress.x, pageY: this.lastPress.y };
  }

  private pagePositionOf(pointer: any, mapEvent: MapPointerEvent): Position {
    const { clientX, clientY, pageX = clientX, pageY = clientY } = pointer;
    if (pageX === undefined) {
      return {
        x: mapEvent.getX() + this.map.getWidth() / 2 + this.map.getPageX(),
        y: mapEvent.getY() + this.map.getHeight() / 2 + this.map.getPageY(),
      };
    }
    // Asking for the page's scroll lays the page out, and mouse events have it in their page position.
    if (pointer instanceof MouseEvent || pageX !== clientX || pageY !== clientY)
      return { x: pageX, y: pageY };
    return { x: pageX + window.scrollX, y: pageY + window.scrollY };
  }

  private isClick(pointer: any, position: Position): boolean {
    return (
      pointer.button !== SECONDARY_BUTTON && pointer.type !== 'pointercancel' && this.isNearPress(position)
    );
  }

  private isNearPress(position: Position): boolean {
    return this.lastPress !== undefined && isTap(this.lastPress, position, this.pointer);
  }

  private awaitPause(event: any, mapEvent: MapPointerEvent): void {
    if (!event) return;
    const { pageX, pageY, clientX, clientY, target, srcElement } = event;
    const rest = { pageX, pageY, clientX, clientY, target, srcElement };
    this.pauseTimer = setTimeout(() => {
      if (pageX === this.lastPause.x && pageY === this.lastPause.y) return;
      this.lastPause = { x: pageX, y: pageY };
      this.forward('onmousepause', rest, mapEvent);
    }, this.pauseTime);
  }
}

/** Gives the map its pointer events, as its member `EM`. */
export function initEventManager(map: QelMap, touch?: boolean): void {
  if (isMapControlLoaded()) map.EM = new EventManager(map, touch);
}
