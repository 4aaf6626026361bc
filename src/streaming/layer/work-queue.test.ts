/*
 * Runs the queue on a hand-moved clock, so the length of each turn follows from the pieces alone,
 * while the messages between turns stay real and must be awaited.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { WorkQueue } from './work-queue.ts';

let now = 0;

/** Only this takes time, so that a busy machine changes nothing. */
function hold(milliseconds: number): void {
  now += milliseconds;
}

beforeEach(() => {
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now);
  return () => clock.mockRestore();
});

test('a piece is done to its end before the next one, and a new list takes the place of the rest', async () => {
  const done: string[] = [];
  const whenDone = vi.fn();
  const queue = new WorkQueue(whenDone);
  const piece = (name: string, parts: number) => () => {
    hold(3);
    done.push(name);
    return --parts > 0;
  };
  queue.add(piece('a', 3));
  queue.add(() => {
    // The queue puts this unfinished piece back on the list it came from, which is dropped here
    // together with 'b'.
    queue.clear();
    queue.add(piece('c', 2));
    return true;
  });
  queue.add(piece('b', 1));
  queue.run();
  // The first turn lasts 2 ms and a piece takes 3, so only one 'a' is done by now.
  expect(done.length).toBeLessThan(3);
  await vi.waitFor(() => expect(whenDone).toHaveBeenCalledOnce());
  expect(done).toEqual(['a', 'a', 'a', 'c', 'c']);
});

test('turns become short where the page is held up after each of them', async () => {
  const turns: number[] = [];
  const queue = new WorkQueue(() => {});
  let parts = 0;
  let isNewTurn = true;
  queue.add(() => {
    if (isNewTurn) {
      isNewTurn = false;
      turns.push(0);
      // Runs right after the turn, before the next one.
      queueMicrotask(() => {
        isNewTurn = true;
        hold(60);
      });
    }
    hold(0.3);
    turns[turns.length - 1]++;
    return ++parts < 40;
  });
  queue.run();
  await vi.waitFor(() => expect(parts).toBe(40));
  // Seven parts (2.1 ms) pass the first 2 ms; then 2 * 12 / 62.1 is raised to 0.5, which two parts
  // fill.
  expect(turns[0]).toBeGreaterThan(turns[4]);
});
