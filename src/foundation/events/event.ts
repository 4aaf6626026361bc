import { error } from '../util/log.ts';

/** Shared by all callbacks of an event; whoever sets the flag keeps the notification from those behind it. */
interface EventProperties {
  cancelPropagation: boolean;
}

export type EventCallback<Payload = any> = (event: Payload, properties: EventProperties) => void;

/**
 * Announces that something happened: its owner calls `_notify`, listeners add callbacks. The callback itself is
 * the handle by which it is removed. Callbacks may be added and removed while a notification runs.
 */
export class QelEvent<Payload = any> {
  /** A slot is null from the removal of its callback until the next notification passes it. */
  callbacks: (EventCallback<Payload> | null)[] = [];
  /** How many slots hold a callback. */
  numListeners = 0;
  evtProp: EventProperties = { cancelPropagation: false };
  private isNotifying = false;

  addCallback<Callback extends EventCallback<Payload>>(callback: Callback): Callback;
  addCallback(callback: unknown): undefined;
  addCallback(callback: any): any {
    if (typeof callback !== 'function') return undefined;
    this.callbacks.push(callback);
    this.numListeners++;
    return callback;
  }

  /** Inserts at that position among the slots; without a position, or beyond the end, appends. */
  insertCallback<Callback extends EventCallback<Payload>>(
    callback: Callback,
    index?: number,
  ): Callback | undefined {
    if (typeof callback !== 'function') return undefined;
    if (typeof index !== 'number' || !(index < this.callbacks.length)) return this.addCallback(callback);
    this.callbacks.splice(Math.max(index, 0), 0, callback);
    this.numListeners++;
    return callback;
  }

  /** Takes out the first occurrence. Its slot stays until the next notification, so that positions don't shift. */
  removeCallback(callback: EventCallback<Payload> | null | undefined): void {
    if (typeof callback !== 'function') return;
    const index = this.callbacks.indexOf(callback);
    if (index < 0) return;
    this.callbacks[index] = null;
    this.numListeners--;
  }

  hasCallback(callback: EventCallback<Payload> | null | undefined): boolean {
    return typeof callback === 'function' && this.callbacks.includes(callback);
  }

  hasListener(): boolean {
    return this.numListeners > 0;
  }

  /** Removes every callback; a running notification ends. */
  clear(): void {
    this.callbacks = [];
    this.numListeners = 0;
  }

  /** Calls the callbacks in order. One that fails is logged, and those behind it are called all the same. */
  _notify(event?: Payload): void {
    const { callbacks } = this;
    const isWithinAnother = this.isNotifying;
    this.isNotifying = true;
    this.evtProp.cancelPropagation = false;
    let index = 0;
    // A callback may add to the list, whose length counts at every step, or clear it, which replaces it.
    while (callbacks === this.callbacks && index < callbacks.length) {
      const callback = callbacks[index];
      if (callback && !this.evtProp.cancelPropagation) {
        try {
          callback(event as Payload, this.evtProp);
        } catch (failure) {
          error(failure);
        }
      }
      // Only the outermost notification closes gaps: within it, positions must not shift.
      if (callbacks[index] === null && !isWithinAnother) callbacks.splice(index, 1);
      else index++;
    }
    this.isNotifying = isWithinAnother;
  }
}

/** The event of what has one only for its form, and never notifies it. Whoever would wait for it can tell by the class. */
export class SilentEvent extends QelEvent<never> {}

/**
 * An event of a whole class: its callbacks hear every instance, also those made later. The class lists its events
 * in a static table `Events`; each instance gets a `QelEvent` of its own per entry.
 */
export class StaticEvent<Payload = any> {
  private classCallbacks: EventCallback<Payload>[] = [];
  /** Held weakly: hardly anybody disposes of a command, and the card that waits for it would stay for the life of the page. */
  private instanceEvents = new Map<number, WeakRef<QelEvent<Payload>>>();
  private forgotten = new FinalizationRegistry<number>((id) => this.instanceEvents.delete(id));
  private lastId = -1;

  private *liveEvents() {
    for (const reference of this.instanceEvents.values()) {
      const event = reference.deref();
      if (event) yield event;
    }
  }

  addCallback(callback: EventCallback<Payload>): void {
    this.classCallbacks.push(callback);
    for (const event of this.liveEvents()) event.addCallback(callback);
  }

  removeCallback(callback: EventCallback<Payload> | null | undefined): void {
    if (typeof callback !== 'function') return;
    const index = this.classCallbacks.indexOf(callback);
    if (index >= 0) this.classCallbacks.splice(index, 1);
    for (const event of this.liveEvents()) event.removeCallback(callback);
  }

  /** Removes the callbacks of the class; those that an instance got directly stay. */
  clear(): void {
    for (const event of this.liveEvents()) this.removeClassCallbacks(event);
    this.classCallbacks = [];
  }

  /** Registers the event of an instance and gives the id that ends the registration. Ids are never reused. */
  init(event: QelEvent<Payload>): number {
    this.instanceEvents.set(++this.lastId, new WeakRef(event));
    this.forgotten.register(event, this.lastId);
    for (const callback of this.classCallbacks) event.addCallback(callback);
    return this.lastId;
  }

  dispose(eventId: number): void {
    const event = this.instanceEvents.get(eventId)?.deref();
    if (event) this.removeClassCallbacks(event);
    this.instanceEvents.delete(eventId);
  }

  private removeClassCallbacks(event: QelEvent<Payload>): void {
    for (const callback of this.classCallbacks) event.removeCallback(callback);
  }
}

/** An object with class events; the ids are kept under the event's name until they are disposed. */
interface WithClassEvents {
  evtIDs?: Record<string, number>;
  [member: string]: any;
}

function classEventsOf(instance: object): Record<string, StaticEvent> {
  return (instance.constructor as any)?.Events ?? {};
}

/**
 * Gives an instance one event for each entry of its class's table `Events`. For classes that have another base and
 * operations named `init` and `dispose` of their own; others extend `StaticEventHandler`.
 */
export function initClassEvents(instance: object): void {
  const target = instance as WithClassEvents;
  target.evtIDs = {};
  for (const [name, classEvent] of Object.entries(classEventsOf(instance))) {
    if (name in Object.prototype) continue;
    target[name] = new QelEvent();
    target.evtIDs[name] = classEvent.init(target[name]);
  }
}

/** Ends what `initClassEvents` began; the instance's events no longer hear the class's callbacks. */
export function disposeClassEvents(instance: object): void {
  const target = instance as WithClassEvents;
  const classEvents = classEventsOf(instance);
  for (const [name, id] of Object.entries(target.evtIDs ?? {})) classEvents[name]?.dispose(id);
  target.evtIDs = {};
}

/** Base of a class with a static table `Events`. */
export class StaticEventHandler {
  declare evtIDs: Record<string, number>;

  constructor() {
    this.init();
  }

  init(): void {
    initClassEvents(this);
  }

  dispose(): void {
    disposeClassEvents(this);
  }
}
