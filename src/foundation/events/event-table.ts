/**
 * The events that an emitter raises: a row for each name, with what its callbacks get.
 *
 *     interface LocateEvents {
 *       locateStarted(): void;
 *       locateCompleted(outcome: Outcome): void;
 *     }
 *
 * Whoever adds an event adds a row. A name without one is an error of the compiler.
 */
export type EventTable<Events> = { [Name in keyof Events]: (...values: any[]) => void };

export type EventName<Events> = keyof Events & string;

/** The names that an emitter's `addCallback` takes. */
export type EventNameOf<Emitter extends { addCallback(...given: any[]): unknown }> = Parameters<
  Emitter['addCallback']
>[0];

/** What the callbacks of an event get. */
export type EventValues<Events, Name extends keyof Events> = Events[Name] extends (
  ...values: infer Values
) => void
  ? Values
  : never;
