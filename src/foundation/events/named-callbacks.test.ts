/*
 * Takes a component's callback lists through adding, removing, clearing and refusal, once for each
 * member that may hold them.
 */
import { expect, test, vi } from 'vitest';
import { addCallback, callbacksOf, clearCallbacks, removeCallback } from './named-callbacks.ts';

test.each(['_observers', 'observers'])('a component keeps its callbacks in %s, by event name', (member) => {
  const component = { [member]: {} };
  const [one, other] = [vi.fn(), vi.fn()];
  expect(addCallback(component, 'loaded', one)).toBe(one);
  addCallback(component, 'loaded', other);
  addCallback(component, 'shown', one);
  expect(callbacksOf(component, 'loaded')).toEqual([one, other]);

  // No event name is given: `one` leaves both lists, so 'loaded' keeps `other` and 'shown' stays
  // as an empty list.
  removeCallback(component, one);
  expect([callbacksOf(component, 'loaded'), callbacksOf(component, 'shown')]).toEqual([[other], []]);
  clearCallbacks(component, 'loaded');
  expect(callbacksOf(component, 'loaded')).toEqual([]);

  // What an object inherits, such as `constructor`, must not pass for a list of callbacks.
  for (const name of ['', 'constructor', '__proto__', 5 as any]) {
    expect(addCallback(component, name, one)).toBeUndefined();
    expect(callbacksOf(component, name)).toEqual([]);
  }
  expect(addCallback(component, 'loaded', null)).toBeUndefined();
});
