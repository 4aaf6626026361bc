import type { EventName, EventTable } from './event-table.ts';

/** Levels for `EventManager` registrations; any other number serves too, a higher one is called earlier. */
export class EventPriority {
  static readonly LOWEST = 1;
  static readonly LOW = 2;
  static readonly MEDIUM = 3;
  static readonly HIGH = 9000;
  static readonly HIGHEST = 99999;

  readonly LOWEST = EventPriority.LOWEST;
  readonly LOW = EventPriority.LOW;
  readonly MEDIUM = EventPriority.MEDIUM;
  readonly HIGH = EventPriority.HIGH;
  readonly HIGHEST = EventPriority.HIGHEST;
}

/** An event whose `eventType` names its kind, with anything else as payload. */
export interface TypedEvent {
  eventType?: string;
  /** Set by a handler to keep the event from the observers behind it. */
  cancel?: boolean;
  /** Remembered for observers that register later and ask for it. */
  deadEvent?: boolean;
  [member: string]: any;
}

type TypedEventCallback = (event: any) => void;

interface ObserverEntry {
  observer: any;
  /** Name of the observer's handler operation. */
  funcName: string;
  eventType: string;
  priority: number;
}

/** The observer that stands for a plain function. */
interface CallbackObserver {
  _callbackHandle: TypedEventCallback;
}

/** Dispatches typed events to observers in the order of their priority, until one of them cancels. */
export class EventManager<Events extends EventTable<Events>> {
  /** Observer entries per event type, in calling order. */
  _event2PriorityArray = new Map<string, ObserverEntry[]>();
  /** The last dead event per event type. */
  _eventPassed = new Map<string, TypedEvent>();

  /**
   * Delivers an event. Observers added or removed by a handler count from the next notification on. A handler that
   * fails is skipped without a message.
   */
  notify(event?: (TypedEvent & { eventType?: EventName<Events> }) | null): void {
    const eventType = event?.eventType;
    if (!event || !eventType) return;
    if (event.deadEvent === true) this.setDispatchedEvent(eventType, event);
    // Lists are replaced and never changed in place, so this one stays as it is.
    for (const { observer, funcName } of this._event2PriorityArray.get(eventType) ?? []) {
      try {
        observer[funcName](event);
      } catch {
        // An observer's failure is its own affair: the next one gets the event.
      }
      if (event.cancel) return;
    }
  }

  /** Remembers the dead event of a type, in place of the one before. */
  setDispatchedEvent(eventType: EventName<Events>, event: TypedEvent): void {
    this._eventPassed.set(eventType, event);
  }

  /** Removes one registration that `addCallback` made for this function. */
  removeCallback(eventType: EventName<Events>, callback: TypedEventCallback): void {
    const entries = this._event2PriorityArray.get(eventType) ?? [];
    const entry = entries.find(
      ({ observer, funcName }) =>
        funcName === '_callbackHandle' && (observer as CallbackObserver)._callbackHandle === callback,
    );
    if (entry) this.removeObserver(entry.observer, eventType);
  }

  /** Registers a function, as often as it is added. The function is the handle for `removeCallback`. */
  addCallback<Name extends EventName<Events>>(
    eventType: Name,
    callback: Events[Name],
    priority?: number,
    noDeadEvent?: boolean,
  ): Events[Name] {
    const observer: CallbackObserver = { _callbackHandle: callback };
    this.addObserver(observer, '_callbackHandle', eventType, priority, noDeadEvent);
    return callback;
  }

  /**
   * Registers an observer once per event type. With `noDeadEvent` given as false, it first gets the remembered dead
   * event of the type; if it fails at that, the failure reaches the caller and nothing is registered.
   */
  addObserver(
    observer: any,
    funcName: string | null | undefined,
    eventType: EventName<Events>,
    priority?: number | null,
    noDeadEvent?: boolean,
  ): void {
    if (!observer || !eventType) return;
    const handlerName = funcName || 'handleEvent';
    const deadEvent = this._eventPassed.get(eventType);
    if (deadEvent && noDeadEvent !== undefined && noDeadEvent !== true) observer[handlerName](deadEvent);

    const entries = this._event2PriorityArray.get(eventType) ?? [];
    if (this.indexOf(entries, observer) >= 0) return;
    const entry = { observer, funcName: handlerName, eventType, priority: priority || EventPriority.MEDIUM };
    this._event2PriorityArray.set(
      eventType,
      [...entries, entry].sort((one, other) => other.priority - one.priority),
    );
  }

  /** Position of the observer's entry in a list, or -1. */
  indexOf(entries: ObserverEntry[] | null | undefined, observer: any): number {
    if (!entries || !observer) return -1;
    return entries.findIndex((entry) => entry.observer === observer);
  }

  remove(observer: any, eventType: EventName<Events>): void {
    this.removeObserver(observer, eventType);
  }

  /** Removes an observer from a type; without an observer, all of the type's. */
  removeObserver(observer: any, eventType: EventName<Events>): void {
    if (!eventType) return;
    if (!observer) {
      this.removeAll(eventType);
      return;
    }
    const entries = this._event2PriorityArray.get(eventType);
    if (!entries) return;
    this._event2PriorityArray.set(
      eventType,
      entries.filter((entry) => entry.observer !== observer),
    );
  }

  /** The observers of a type in calling order; nothing when the type has no list. */
  getObservers(eventType: EventName<Events>): any[] | undefined {
    return this._event2PriorityArray.get(eventType)?.map((entry) => entry.observer);
  }

  /** Drops the list of a type; its dead event stays remembered. */
  removeAll(eventType: EventName<Events>): void {
    this._event2PriorityArray.delete(eventType);
  }
}
