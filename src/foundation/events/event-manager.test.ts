/*
 * Pins down how `EventManager` orders, cancels, changes and replays deliveries. Each test builds
 * its own manager, so no observer or remembered event carries over, and the outcome is read from a
 * list of calls or from mocks.
 */
import { expect, test, vi } from 'vitest';
import { EventManager, type TypedEvent } from './event-manager.ts';

type Events = Record<string, (event: TypedEvent) => void>;

function listen(manager: EventManager<Events>, calls: string[], name: string, priority?: number) {
  return manager.addCallback('tap', () => calls.push(name), priority);
}

test('observers are called by priority, equal ones in the order of registration', () => {
  const manager = new EventManager<Events>();
  const calls: string[] = [];
  listen(manager, calls, 'medium', 3);
  listen(manager, calls, 'high', 9000);
  listen(manager, calls, 'low', 1);
  // Priority 0 is falsy and becomes MEDIUM, which is 3. It ties with `medium`, and the stable sort
  // keeps the earlier registration in front.
  listen(manager, calls, 'zero is medium', 0);
  manager.notify({ eventType: 'tap' });
  expect(calls).toEqual(['high', 'medium', 'zero is medium', 'low']);
});

test('an observer that cancels is the last one; one that fails is passed over', () => {
  const manager = new EventManager<Events>();
  const calls: string[] = [];
  manager.addCallback('tap', () => {
    throw new Error('ignored');
  });
  manager.addCallback('tap', (event) => {
    event.cancel = true;
  });
  listen(manager, calls, 'behind');
  const event = { eventType: 'tap' };
  manager.notify(event);
  expect(calls).toEqual([]);

  // The same event object is sent again and still carries `cancel: true` from the first round. The
  // flag is looked at after each call and not before, so the observer at 9000 runs and the one at
  // 8000 doesn't.
  const first = vi.fn();
  manager.addCallback('tap', first, 9000);
  listen(manager, calls, 'second', 8000);
  manager.notify(event);
  expect(first).toHaveBeenCalledOnce();
  expect(calls).toEqual([]);
});

test('what a handler removes or adds counts from the next notification on', () => {
  const manager = new EventManager<Events>();
  const calls: string[] = [];
  manager.addCallback('tap', () => {
    // `removed` gets its value further down, before any notification runs this handler. The
    // running loop keeps the old list, so `removed` is still called in the first round and `added`
    // only in the second.
    manager.removeCallback('tap', removed);
    manager.addCallback('tap', () => calls.push('added'));
  });
  const removed = listen(manager, calls, 'removed');
  manager.notify({ eventType: 'tap' });
  expect(calls).toEqual(['removed']);
  manager.notify({ eventType: 'tap' });
  expect(calls).toEqual(['removed', 'added']);
});

test('an observer counts once per type, a function as often as it was added', () => {
  const manager = new EventManager<Events>();
  const observer = { first: vi.fn(), second: vi.fn() };
  manager.addObserver(observer, 'first', 'tap');
  // Ignored as a whole: the observer already has an entry for `tap`, so neither the other
  // operation nor the higher priority takes effect.
  manager.addObserver(observer, 'second', 'tap', 9000);
  const callback = vi.fn();
  manager.addCallback('tap', callback);
  manager.addCallback('tap', callback);
  // Each `addCallback` wraps the function in an observer object of its own, so there are two
  // entries and this takes away one.
  manager.removeCallback('tap', callback);
  manager.notify({ eventType: 'tap' });
  expect(observer.first).toHaveBeenCalledOnce();
  expect(observer.second).not.toHaveBeenCalled();
  expect(callback).toHaveBeenCalledOnce();
  manager.remove(observer, 'tap');
  expect(manager.getObservers('tap')).toHaveLength(1);
  // Without an observer the type's list itself is deleted, hence undefined below and not an empty
  // array.
  manager.removeObserver(null, 'tap');
  expect(manager.getObservers('tap')).toBeUndefined();
});

test('the last dead event reaches a later observer that asks for it', () => {
  const manager = new EventManager<Events>();
  manager.notify({ eventType: 'loaded', deadEvent: true, turn: 1 });
  manager.notify({ eventType: 'loaded', deadEvent: true, turn: 2 });
  const asking = vi.fn();
  const notAsking = vi.fn();
  // Only an explicit false asks for the replay; leaving the argument out counts like true.
  manager.addCallback('loaded', asking, undefined, false);
  manager.addCallback('loaded', notAsking);
  manager.addCallback('loaded', notAsking, undefined, true);
  expect(asking.mock.calls).toEqual([[{ eventType: 'loaded', deadEvent: true, turn: 2 }]]);
  expect(notAsking).not.toHaveBeenCalled();

  const failing = () => {
    throw new Error('not ready');
  };
  // The replay runs before the registration, so its failure leaves the three earlier entries
  // alone.
  expect(() => manager.addCallback('loaded', failing, undefined, false)).toThrow('not ready');
  expect(manager.getObservers('loaded')).toHaveLength(3);
});
