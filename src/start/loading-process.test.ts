/*
 * Pins how long a start-up step holds back its successor, and that a failed step lets nobody go
 * on; the statuses are read from the card's state in the store, and time only passes where a test
 * advances it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { LoadingProcess } from './loading-process.ts';
import { setupQelStore } from './store-tree.ts';

const status = () => StoreManager.get('QEL.GC.StartupScreen')!.processes[0]?.status;

beforeEach(() => {
  vi.useFakeTimers();
  setupQelStore();
});
afterEach(() => vi.useRealTimers());

test.each([
  [200, 800],
  [3000, 0],
])('after %i ms of work the next step waits another %i ms', (work, rest) => {
  const step = new LoadingProcess('init', 'Loading Map');
  expect(status()).toBe('WAITING');
  step.start();
  expect(status()).toBe('RUNNING');
  vi.advanceTimersByTime(work);
  const next = vi.fn();
  step.done(next);
  expect(status()).toBe('DONE');
  // With 200 ms of work the callback is still missing at 999 ms. After 3000 ms the timer has run
  // out, so done calls back at once, and the clamp avoids advancing by -1.
  vi.advanceTimersByTime(Math.max(rest - 1, 0));
  expect(next).toHaveBeenCalledTimes(rest === 0 ? 1 : 0);
  vi.advanceTimersByTime(1);
  expect(next).toHaveBeenCalledTimes(1);
});

test('a step that fails calls nobody any more', () => {
  const step = new LoadingProcess('init', 'Loading Map');
  const next = vi.fn();
  step.start();
  step.done(next);
  step.error('No map');
  vi.runAllTimers();
  expect(next).not.toHaveBeenCalled();
  expect(StoreManager.get('QEL.GC.StartupScreen')).toMatchObject({ hasError: true, errorMessage: 'No map' });
});
