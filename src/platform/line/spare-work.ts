import { countAwaited, whenLineChanges } from './line.ts';

/**
 * Work that nobody waits for. What is done ahead, such as fetching the cards that a tap will open, goes before what has time, such
 * as the tables for work without a network.
 */

/** So many requests leave no room: with the images of the map, they take all connections that a browser opens to a server. */
const BUSY = 2;

/** Milliseconds for which nobody must have waited before spare work: whoever has got an answer often asks for more. */
const REST = 250;

/** Milliseconds for which work done ahead may keep spare work waiting. */
const LONGEST_STRETCH = 3000;

/** Milliseconds after which the next piece has its turn also on a busy line: who drives sees new map images all the time. */
const LONGEST_PAUSE = 20_000;

interface Piece {
  order: () => number;
  start: () => Promise<void>;
}

const ahead: (() => void)[] = [];
const spare: Piece[] = [];

/** Those who wait for more than one answer, such as a start. */
let needs = 0;
let isSpareWorking = false;
/** When somebody last had what he had waited for. */
let lastAnswer = 0;
/** When a piece last had its turn, or the first one came. */
let lastAhead = 0;
let lastSpare = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

const isAwaited = () => needs > 0 || countAwaited({ withImages: true }) > 0;

/** Tells that somebody needs the line for more than one answer. Gives what to call when he has them all. */
export function needLine(): () => void {
  needs++;
  return () => {
    needs--;
    lineChanged();
  };
}

/** Does what somebody may ask for soon when the line has room. On a slow one it would hold up what he asks for now. */
export function workAhead(work: () => void): void {
  if (ahead.length === 0) lastAhead = performance.now();
  ahead.push(work);
  goOn();
}

/**
 * Does a piece of work when nobody waits for the line, one after the other. Of several that wait, that of the lowest order has its
 * turn. A piece should be small: what the user asks for meanwhile has to share the line with it.
 */
export function inSpareTime<Answer>(
  work: () => Promise<Answer>,
  order: () => number = () => 0,
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    if (spare.length === 0 && !isSpareWorking) lastSpare = performance.now();
    spare.push({ order, start: () => work().then(resolve, reject) });
    goOn();
  });
}

whenLineChanges(lineChanged);

function lineChanged(): void {
  if (!isSpareWorking && !isAwaited()) lastAnswer = performance.now();
  goOn();
}

/** When the next piece of work done ahead has its turn. Now and then it lets spare work go first. */
function turnOfAhead(now: number): number {
  if (ahead.length === 0) return Number.POSITIVE_INFINITY;
  const isSparesTurn =
    spare.length > 0 && !isSpareWorking && needs === 0 && now - lastSpare > LONGEST_STRETCH;
  return countAwaited() < BUSY && !isSparesTurn ? now : lastAhead + LONGEST_PAUSE;
}

function turnOfSpare(): number {
  if (spare.length === 0 || isSpareWorking) return Number.POSITIVE_INFINITY;
  return isAwaited() ? lastSpare + LONGEST_PAUSE : lastAnswer + REST;
}

function goOn(): void {
  clearTimeout(timer);
  const now = performance.now();
  const next = Math.min(turnOfAhead(now), turnOfSpare());
  // Whoever has just got an answer may ask for more, and comes first.
  if (next < Number.POSITIVE_INFINITY) timer = setTimeout(doNext, next - now);
}

function doNext(): void {
  const now = performance.now();
  if (turnOfAhead(now) <= now) {
    lastAhead = now;
    try {
      ahead.shift()!();
    } catch (failure) {
      console.error(failure);
    }
  }
  if (turnOfSpare() <= now) startSpare();
  goOn();
}

async function startSpare(): Promise<void> {
  const next = spare.reduce((one, other) => (other.order() < one.order() ? other : one));
  spare.splice(spare.indexOf(next), 1);
  isSpareWorking = true;
  await next.start();
  isSpareWorking = false;
  lastSpare = performance.now();
  goOn();
}
