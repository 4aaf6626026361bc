/*
 * Pins down what `QelEvent` does when its callbacks interfere with a running notification:
 * removing, adding, clearing, cancelling, failing or notifying again. Further tests cover
 * insertion by position, class-wide events that reach every instance until it is disposed, and
 * loading in a worker. Most build on `eventWith`, which turns the order of calls into a short
 * string.
 */
import { expect, test, vi } from 'vitest';
import { QelEvent, StaticEvent, StaticEventHandler } from './event.ts';

/** An event with callbacks that write their letter into `calls`; `during` runs inside the callback of its letter. */
function eventWith(letters: string, during: Record<string, (event: QelEvent) => void> = {}) {
  const calls: string[] = [];
  const event = new QelEvent();
  const callbacks: Record<string, () => void> = {};
  for (const letter of letters) {
    // `addCallback` hands the function back, so `callbacks` holds the handles that a test passes
    // to `removeCallback`.
    callbacks[letter] = event.addCallback(() => {
      calls.push(letter);
      during[letter]?.(event);
    });
  }
  const notify = () => {
    // Emptied first, so that the returned string covers this one notification.
    calls.length = 0;
    event._notify();
    return calls.join('');
  };
  return { event, callbacks, notify };
}

test('a callback may remove itself or a later one while the event is notified', () => {
  const { callbacks, notify } = eventWith('ABCD', {
    B: (event) => {
      event.removeCallback(callbacks.B);
      event.removeCallback(callbacks.C);
    },
  });
  // In the first round B takes itself and C out, yet D is neither skipped nor called twice. The
  // second round shows that both are gone.
  expect([notify(), notify()]).toEqual(['ABD', 'AD']);
});

test('a callback added during a notification is reached in it, and clearing ends it', () => {
  const late = vi.fn();
  const { event, notify } = eventWith('ABC', {
    A: (event) => event.addCallback(late),
    // `late` stands behind C by now, so clearing here is what keeps it from being called. Without
    // the clearing, as in `other` below, the same notification reaches it.
    C: (event) => event.clear(),
  });
  expect(notify()).toBe('ABC');
  expect(late).not.toHaveBeenCalled();
  expect(event.hasListener()).toBe(false);

  const other = eventWith('A', { A: (event) => event.addCallback(late) });
  other.notify();
  expect(late).toHaveBeenCalledOnce();
});

test('a callback that removes itself and notifies again hides nothing from the others', () => {
  const heard: string[] = [];
  const event = new QelEvent<string>();
  const once = event.addCallback(() => {
    // The removal has to come before the inner notification, or this callback would call itself
    // without end. The inner round runs to its end before the outer one goes on to A and B.
    event.removeCallback(once);
    event._notify('inner');
  });
  event.addCallback((payload: string) => heard.push(`A ${payload}`));
  event.addCallback((payload: string) => heard.push(`B ${payload}`));
  event._notify('outer');
  expect(heard).toEqual(['A inner', 'B inner', 'A outer', 'B outer']);
});

test('callbacks that are added after clearing wait for the next notification', () => {
  const late = vi.fn();
  const { event, notify } = eventWith('AB', {
    A: (event) => {
      // Clearing ends the round for good: B is not reached, and neither are the callbacks added
      // afterwards, although an addition without clearing would be.
      event.clear();
      event.addCallback(late);
      event.addCallback(late);
    },
  });
  expect(notify()).toBe('A');
  expect(late).not.toHaveBeenCalled();
  event._notify();
  expect(late).toHaveBeenCalledTimes(2);
});

test('a callback can keep the event from those behind it, for one notification', () => {
  const { event, notify } = eventWith('A');
  const behind = vi.fn();
  let cancel = true;
  event.addCallback((_payload, properties) => {
    // `cancel` is read anew at each call, so the second notification sets the property to false
    // and gets through to `behind`.
    properties.cancelPropagation = cancel;
  });
  event.addCallback(behind);
  notify();
  expect(behind).not.toHaveBeenCalled();
  cancel = false;
  notify();
  expect(behind).toHaveBeenCalledOnce();
});

test('a failing callback is logged and the next one is called', () => {
  // Replaced by an empty function to keep the expected failure out of the test output while its
  // text can still be checked; restored at the end for the tests that follow.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { notify } = eventWith('ABC', {
    B: () => {
      throw new Error('broken listener');
    },
  });
  expect(notify()).toBe('ABC');
  expect(log.mock.lastCall?.[0]).toContain('broken listener');
  log.mockRestore();
});

test('one function may listen twice, and each removal takes one', () => {
  const event = new QelEvent();
  const callback = vi.fn();
  event.addCallback(callback);
  event.addCallback(callback);
  event.removeCallback(callback);
  expect(event.hasListener()).toBe(true);
  event._notify('payload');
  // Callbacks get two arguments, the payload and the event's `evtProp`, the object on which
  // propagation can be cancelled.
  expect(callback.mock.calls).toEqual([['payload', event.evtProp]]);
  event.removeCallback(callback);
  expect([event.hasListener(), event.hasCallback(callback)]).toEqual([false, false]);
  expect(event.addCallback('no function')).toBeUndefined();
});

// A position below the range goes to the front, one above it or none at all to the end.
test.each([
  [1, 'AxB'],
  [-5, 'xAB'],
  [99, 'ABx'],
  [undefined, 'ABx'],
])('inserting at %s gives the order %s', (index, order) => {
  const { event, notify } = eventWith('AB');
  const calls: string[] = [];
  // A copy, so that the insertion can't change it; the newcomer is then the one callback that the
  // copy lacks. For `AxB` it must stand at position 1.
  const original = event.callbacks.slice();
  event.insertCallback(() => calls.push('x'), index);
  notify();
  const position = event.callbacks.findIndex((callback) => !original.includes(callback));
  expect(position).toBe(order.indexOf('x'));
  expect(calls).toEqual(['x']);
});

test('callbacks of a class hear every instance until it is disposed', () => {
  class Surface extends StaticEventHandler {
    static Events = { closed: new StaticEvent() };
    /**
     * `declare` gives the type alone. A real field could be set to undefined after the parent's
     * constructor and hide the event.
     */
    declare closed: QelEvent;
  }
  const heard: unknown[] = [];
  const onClosed = (payload: unknown) => heard.push(payload);
  const first = new Surface();
  // Registered between the two constructions on purpose: the class's callback must reach the
  // instance that exists already as well as later ones.
  Surface.Events.closed.addCallback(onClosed);
  const second = new Surface();
  const onlySecond = vi.fn();
  second.closed.addCallback(onlySecond);
  first.closed._notify('first');
  second.closed._notify('second');
  expect(heard).toEqual(['first', 'second']);

  first.dispose();
  const third = new Surface();
  second.dispose();
  // Disposing twice must do no harm: `third` stays connected, so `later` is heard exactly once.
  first.dispose();
  for (const surface of [first, second, third]) surface.closed._notify('later');
  expect(heard).toEqual(['first', 'second', 'later']);

  Surface.Events.closed.clear();
  third.closed._notify('silent');
  second.closed._notify('own');
  expect(heard).toHaveLength(3);
  // Neither disposing nor clearing the class's event touches an instance's own callbacks:
  // `second`, `later` and `own` make three calls.
  expect(onlySecond).toHaveBeenCalledTimes(3);
});

test('events, the log and the published names load in a worker', async () => {
  // The addresses are made absolute here because the script runs from a blob, against which
  // relative paths can't be resolved. The callback passes on the text alone, since `postMessage`
  // would take the event's second argument as its own.
  const script = `
    const { Qel } = await import(${JSON.stringify(new URL('../names/names.ts', import.meta.url).href)});
    await import(${JSON.stringify(new URL('./names.ts', import.meta.url).href)});
    const event = new Qel.Core.Event();
    event.addCallback((text) => postMessage(text));
    event._notify('from the worker');`;
  const address = URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  const worker = new Worker(address, { type: 'module' });
  const message = await new Promise((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = reject;
  });
  worker.terminate();
  expect(message).toBe('from the worker');
});
