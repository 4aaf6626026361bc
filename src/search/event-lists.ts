import {
  addCallback,
  callbacksOf,
  type NamedCallbacks,
  type NamedCallbacksOwner,
  removeCallback,
} from '../foundation/events/named-callbacks.ts';

type Callback = (event?: any) => void;

/** Empty lists for the events that somebody raises. */
export function eventLists(...eventNames: string[]): NamedCallbacks {
  return Object.fromEntries(eventNames.map((name) => [name, []]));
}

/** Calls every callback of the event in order. One that throws ends it. */
export function notify(owner: NamedCallbacksOwner, eventName: string, event?: unknown): void {
  for (const callback of callbacksOf(owner, eventName)) callback(event);
}

/** Whoever raises events by name. */
export class NamedEvents {
  observers: NamedCallbacks;

  constructor(...eventNames: string[]) {
    this.observers = eventLists(...eventNames);
  }

  addCallback(eventName: string, callback?: Callback): Callback | undefined {
    return addCallback(this, eventName, callback);
  }

  removeCallback(callback: unknown): void {
    removeCallback(this, callback);
  }

  notify(eventName: string, event?: unknown): void {
    notify(this, eventName, event);
  }
}
