/** The line belongs to what the user waits for. What has time, such as the tables for work without a network, comes in between. */

/** Milliseconds for which the line must have been free: whoever has got an answer often asks for more. */
const REST = 250;

/** Milliseconds after which the next piece has its turn also on a busy line: who drives sees new map images all the time. */
const PATIENCE = 20_000;

interface Piece {
  rank: () => number;
  start: () => Promise<void>;
}

const pieces: Piece[] = [];
let users = 0;
let isWorking = false;
/** When the last piece ended, and when the last answer came that others waited for. */
let lastPiece = 0;
let lastAnswer = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Counts somebody who waits for the line. Gives what to call when he has got his answer. */
export function needLine(): () => void {
  users++;
  return () => {
    users--;
    if (isWorking || users > 0) return;
    lastAnswer = performance.now();
    goOn();
  };
}

/**
 * Does a piece of work when nobody waits for the line, one after the other. Of several that wait, that of the lowest rank has its
 * turn. A piece should be small: what the user asks for meanwhile has to share the line with it.
 */
export function inSpareTime<Answer>(
  work: () => Promise<Answer>,
  rank: () => number = () => 0,
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    pieces.push({ rank, start: () => work().then(resolve, reject) });
    if (pieces.length === 1 && !isWorking) lastPiece = performance.now();
    goOn();
  });
}

function goOn(): void {
  clearTimeout(timer);
  if (isWorking || pieces.length === 0) return;
  const turn = users === 0 ? lastAnswer + REST : lastPiece + PATIENCE;
  timer = setTimeout(doNext, turn - performance.now());
}

async function doNext(): Promise<void> {
  const next = pieces.reduce((one, other) => (other.rank() < one.rank() ? other : one));
  pieces.splice(pieces.indexOf(next), 1);
  isWorking = true;
  await next.start();
  isWorking = false;
  lastPiece = performance.now();
  goOn();
}
