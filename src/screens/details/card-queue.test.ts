/*
 * Drives the queue with fake timers and a drawer that keeps live cards in their slots and hands
 * back those of disposed ones.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { drawCardsWith, enqueue, finishCard, type QueuedCard } from './card-queue.ts';

const page = globalThis as any;
let running: QueuedCard[];

beforeEach(() => {
  vi.useFakeTimers();
  running = [];
  drawCardsWith(({ item }) => {
    if (item.isDisposed) finishCard(item);
    else running.push(item);
  });
});
afterEach(() => {
  // The count of held slots lives on globalThis, so they must run out here or the next test would
  // start with fewer.
  vi.runAllTimers();
  vi.useRealTimers();
});

function mount(count: number): QueuedCard[] {
  const cards = Array.from({ length: count }, () => ({ isDisposed: false }));
  for (const item of cards) enqueue({ params: {}, item });
  return cards;
}

test('nine cards begin at once; the others follow one by one, or when a slot has been held too long', () => {
  const cards = mount(20);
  expect(running).toEqual(cards.slice(0, 9));
  finishCard(cards[3]);
  expect(running).toHaveLength(10);
  vi.advanceTimersByTime(5000);
  // Nine slots time out together, eight first cards and the tenth, so 10 + 9 have begun.
  expect(running).toHaveLength(19);
  expect(running[18]).toBe(cards[18]);
});

test('thousands of cards that left while they waited are passed over', () => {
  const cards = mount(20_000);
  for (const card of cards.slice(9, -1)) card.isDisposed = true;
  finishCard(cards[0]);
  expect(running.at(-1)).toBe(cards.at(-1));
  expect(page._qel_ww_queue_).toHaveLength(0);
  expect(page._qel_ww_maxThreads_).toBe(9);
});
