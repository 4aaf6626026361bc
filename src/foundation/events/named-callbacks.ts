import type { EventName, EventTable, EventValues } from './event-table.ts';

/**
 * Callbacks per event name whose handle is the callback itself. A component keeps the lists in its member `_observers`
 * or `observers`.
 */
interface NamedCallbacksOwner {
  _observers?: NamedCallbacks;
  observers?: NamedCallbacks;
}

export type NamedCallbacks = Record<string, ((...args: any[]) => void)[]>;

type MaybeOwner = NamedCallbacksOwner | null | undefined;

function listsOf(owner: MaybeOwner): NamedCallbacks | undefined {
  return owner?._observers ?? owner?.observers;
}

/** The callbacks of one event, in the order in which they were added. */
export function callbacksOf(owner: MaybeOwner, eventName: string): ((...args: any[]) => void)[] {
  const lists = listsOf(owner);
  return lists && Object.hasOwn(lists, eventName) ? lists[eventName] : [];
}

/** Gives the callback back; nothing when the name is no text or the callback no function. */
export function addCallback<Callback extends (...args: any[]) => void>(
  owner: MaybeOwner,
  eventName: string,
  callback: Callback | null | undefined,
): Callback | undefined {
  const lists = listsOf(owner);
  if (!lists || typeof callback !== 'function') return undefined;
  if (typeof eventName !== 'string' || !eventName || eventName in Object.prototype) return undefined;
  lists[eventName] = [...callbacksOf(owner, eventName), callback];
  return callback;
}

/** Takes the callback out of the lists of all events. */
export function removeCallback(owner: MaybeOwner, callback: unknown): void {
  const lists = listsOf(owner);
  if (!lists || typeof callback !== 'function') return;
  for (const [eventName, callbacks] of Object.entries(lists)) {
    if (callbacks.includes(callback as any)) {
      lists[eventName] = callbacks.filter((other) => other !== callback);
    }
  }
}

/** Drops the list of one event. */
export function clearCallbacks(owner: MaybeOwner, eventName: string): void {
  const lists = listsOf(owner);
  if (lists && Object.hasOwn(lists, eventName)) delete lists[eventName];
}

/** Calls every callback of the event in order. One that throws ends it. */
export function notify(owner: MaybeOwner, eventName: string, ...values: unknown[]): void {
  for (const callback of callbacksOf(owner, eventName)) callback(...values);
}

/** Empty lists for the events that somebody raises. */
export function eventLists(...eventNames: string[]): NamedCallbacks {
  return Object.fromEntries(eventNames.map((name) => [name, []]));
}

/** Base of a component that raises events by name. */
export class NamedEvents<Events extends EventTable<Events>> implements NamedCallbacksOwner {
  observers: NamedCallbacks;

  constructor(...eventNames: EventName<Events>[]) {
    this.observers = eventLists(...eventNames);
  }

  /** Gives the callback back. */
  addCallback<Name extends EventName<Events>>(
    eventName: Name,
    callback?: Events[Name],
  ): Events[Name] | undefined {
    return addCallback(this, eventName, callback);
  }

  removeCallback(callback: unknown): void {
    removeCallback(this, callback);
  }

  notify<Name extends EventName<Events>>(eventName: Name, ...values: EventValues<Events, Name>): void {
    notify(this, eventName, ...values);
  }
}
