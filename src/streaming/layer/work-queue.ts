/** Milliseconds after which the page gets its turn. */
const LONGEST_TURN = 8;
/** A turn of fewer milliseconds costs more than it does. */
const SHORTEST_TURN = 0.5;
/** Milliseconds that a turn may take with all that follows from it. */
const WHOLE_TURN = 12;
/** Milliseconds of rest after something that must not be disturbed: the least, and the most. */
const REST = 100;
const LONGEST_REST = 500;

/** Unlike timers, messages are never held back. */
const turns = new MessageChannel();
const waiting: (() => void)[] = [];
turns.port1.onmessage = () => waiting.shift()?.();

function afterOthers(work: () => void): void {
  waiting.push(work);
  turns.port2.postMessage(null);
}

/** Does a part of some work, and answers whether there is more of it. */
export type Piece = () => boolean;

/**
 * Does work piece by piece, so that fingers are answered and frames are shown in between. A canvas only notes what is
 * drawn on it, and paints when the turn is over; the page waits for that, many times as long on some devices. So the
 * length of a turn follows from what the ones before it have cost in all.
 */
export class WorkQueue {
  private pieces: Piece[] = [];
  private turn = LONGEST_TURN / 4;
  private isWaiting = false;
  private restsUntil = 0;
  private lastRest = 0;
  private restTimer?: ReturnType<typeof setTimeout>;

  /** @param whenDone nothing is left to do */
  constructor(private readonly whenDone: () => void) {}

  add(piece: Piece): void {
    this.pieces.push(piece);
  }

  /** Begins at once, so that a little work is done when the call returns. */
  run(): void {
    if (this.isWaiting || this.restTimer !== undefined) return;
    const now = performance.now();
    if (now < this.restsUntil) {
      this.restTimer = setTimeout(() => {
        this.restTimer = undefined;
        this.run();
      }, this.restsUntil - now);
      return;
    }
    const end = now + this.turn;
    while (this.pieces.length) {
      // A piece may end with a new view, which has a list of its own.
      const { pieces } = this;
      const next = pieces.shift()!;
      if (next()) pieces.unshift(next);
      if (performance.now() > end && this.pieces.length) {
        this.isWaiting = true;
        afterOthers(() => {
          this.isWaiting = false;
          this.learn(performance.now() - now);
          this.run();
        });
        return;
      }
    }
    this.whenDone();
  }

  private learn(whole: number): void {
    const fitting = this.turn * Math.min(WHOLE_TURN / whole, 1.5);
    this.turn = Math.min(Math.max(fitting, SHORTEST_TURN), LONGEST_TURN);
  }

  /** Whoever calls this again and again has the page for himself, also where the calls come slowly. */
  rest(): void {
    const now = performance.now();
    this.restsUntil = now + Math.min(Math.max(3 * (now - this.lastRest), REST), LONGEST_REST);
    this.lastRest = now;
  }

  /** Begins anew, without a rest. */
  clear(): void {
    this.pieces = [];
    this.restsUntil = 0;
    clearTimeout(this.restTimer);
    this.restTimer = undefined;
  }
}
