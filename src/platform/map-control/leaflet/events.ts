import type { EventHandler, HandlerId, MapEvents } from '../types.ts';

/** One event of one target, with its handlers in the order in which they were added. */
export class ControlEvent {
  private handlers: EventHandler[] = [];

  add(handler: EventHandler): void {
    this.handlers = [...this.handlers, handler];
  }

  remove(handler: EventHandler): void {
    this.handlers = this.handlers.filter((other) => other !== handler);
  }

  /** A handler that fails is reported, and the next one is called; one that is removed meanwhile is not. */
  invoke(event?: unknown): void {
    const { handlers } = this;
    for (const handler of handlers) {
      if (this.handlers !== handlers && !this.handlers.includes(handler)) continue;
      try {
        handler(event);
      } catch (failure) {
        console.error(failure);
      }
    }
  }
}

interface Registration {
  event: ControlEvent;
  handler: EventHandler;
  timer?: ReturnType<typeof setTimeout>;
}

const eventsOfTargets = new WeakMap<object, Map<string, ControlEvent>>();

/** A map offers its events as members; those of any other target are kept here. */
function eventOf(target: object, name: string): ControlEvent {
  const member = (target as Record<string, unknown>)[name];
  if (member instanceof ControlEvent) return member;
  const events = eventsOfTargets.get(target) ?? new Map<string, ControlEvent>();
  eventsOfTargets.set(target, events);
  const event = events.get(name) ?? new ControlEvent();
  events.set(name, event);
  return event;
}

/** Each registration gets a function of its own, so that a handler added twice is removed once. */
function register(target: object, name: string, wrap: (own: Registration) => EventHandler): HandlerId {
  const own: Registration = { event: eventOf(target, name), handler: () => {} };
  own.handler = wrap(own);
  own.event.add(own.handler);
  return own;
}

function removeHandler(id: HandlerId): void {
  const own = id as Registration | null | undefined;
  if (!own) return;
  clearTimeout(own.timer);
  own.event.remove(own.handler);
}

export const Events: MapEvents = {
  addHandler: (target, name, handler) => register(target, name, () => (event) => handler(event)),

  addOne: (target, name, handler) =>
    register(target, name, (own) => (event) => {
      removeHandler(own);
      handler(event);
    }),

  /** The first event goes through at once; of those within the interval only the last, when it is over. */
  addThrottledHandler: (target, name, handler, interval) => {
    let latest: { event: unknown } | undefined;
    return register(target, name, (own) => {
      const pass = (event: unknown) => {
        latest = undefined;
        own.timer = setTimeout(() => {
          own.timer = undefined;
          if (latest) pass(latest.event);
        }, interval);
        handler(event);
      };
      return (event) => {
        if (own.timer === undefined) pass(event);
        else latest = { event };
      };
    });
  },

  removeHandler,

  invoke: (target, name, event) => eventOf(target, name).invoke(event),
};
