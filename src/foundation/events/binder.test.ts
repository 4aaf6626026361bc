/*
 * Checks both directions of a `Binder`: two components are wired, each raises the same three
 * names, and what `handlelocatesloaded` collects on either side must match the table.
 */
import { expect, test } from 'vitest';
import { Binder } from './binder.ts';
import { addCallback, callbacksOf, type NamedCallbacks } from './named-callbacks.ts';

class Component {
  observers: NamedCallbacks = {};
  heard: unknown[] = [];

  addCallback(name: string, callback?: (event: unknown) => void): unknown {
    return addCallback(this, name, callback);
  }

  raise(name: string): void {
    for (const callback of callbacksOf(this, name)) callback(name);
  }

  handlelocatesloaded(event: unknown): void {
    this.heard.push(event);
  }
}

// Names are told apart by case when raised, but the handler's name is lowered, so `LocatesLoaded`
// from the second still lands in the first's `handlelocatesloaded`. `unknown` has no handler and
// must pass silently; 5 and undefined wire nothing.
test.each([
  ['a single name', 'locatesLoaded', ['LocatesLoaded'], ['LocatesLoaded'], ['locatesLoaded']],
  ['names without a handler', ['unknown', 'locatesLoaded'], [], [], ['locatesLoaded']],
  ['nothing usable', 5, undefined, [], []],
])(
  'events reach the handler of the other component: %s',
  (_what, ofFirst: any, ofSecond, atFirst, atSecond) => {
    const [first, second] = [new Component(), new Component()];
    new Binder(first, second, ofFirst, ofSecond);
    for (const name of ['locatesLoaded', 'LocatesLoaded', 'unknown']) {
      first.raise(name);
      second.raise(name);
    }
    expect([first.heard, second.heard]).toEqual([atFirst, atSecond]);
  },
);
