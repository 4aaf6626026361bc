import type { EventNameOf } from './event-table.ts';

/** A component that raises events by name; `named-callbacks.ts` keeps the lists for it. */
interface NamedEventSource {
  addCallback(eventName: string, callback?: (...args: any[]) => void): unknown;
}

type EventNames<Source extends NamedEventSource> =
  EventNameOf<Source> | EventNameOf<Source>[] | null | undefined;

/**
 * Wires two components that don't know each other. What one raises under a name in `firstEvents` reaches the other's
 * operation "handle" followed by that name in lower case; `secondEvents` go the other way.
 */
export class Binder<First extends NamedEventSource, Second extends NamedEventSource> {
  constructor(
    first: First,
    second: Second,
    firstEvents?: EventNames<First>,
    secondEvents?: EventNames<Second>,
  ) {
    wire(first, second, firstEvents);
    wire(second, first, secondEvents);
  }
}

function wire(source: NamedEventSource, target: any, events: EventNames<NamedEventSource>): void {
  const names = typeof events === 'string' ? [events] : Array.isArray(events) ? events : [];
  for (const name of names) {
    const handler = target[`handle${String(name).toLowerCase()}`];
    source.addCallback(name, typeof handler === 'function' ? handler.bind(target) : undefined);
  }
}
