/** Milliseconds after which the page gets its turn. */
const LONGEST_TURN = 8;
/** Milliseconds of rest after something that must not be disturbed. */
const REST = 100;

/** Unlike timers, messages are never held back. */
const turns = new MessageChannel();
const waiting: (() => void)[] = [];
turns.port1.onmessage = () => waiting.shift()?.();

function afterOthers(work: () => void): void {
  waiting.push(work);
  turns.port2.postMessage(null);
}

/** Does work piece by piece, so that fingers are answered and frames are shown in between. */
export class WorkQueue {
  private pieces: (() => void)[] = [];
  private isWaiting = false;
  private restsUntil = 0;
  private restTimer?: ReturnType<typeof setTimeout>;

  /** @param whenDone nothing is left to do */
  constructor(private readonly whenDone: () => void) {}

  add(piece: () => void): void {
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
    const end = now + LONGEST_TURN;
    let next = this.pieces.shift();
    while (next) {
      next();
      if (performance.now() > end && this.pieces.length) {
        this.isWaiting = true;
        afterOthers(() => {
          this.isWaiting = false;
          this.run();
        });
        return;
      }
      next = this.pieces.shift();
    }
    this.whenDone();
  }

  /** Whoever calls this again and again has the page for himself. */
  rest(): void {
    this.restsUntil = performance.now() + REST;
  }

  /** Begins anew, without a rest. */
  clear(): void {
    this.pieces = [];
    this.restsUntil = 0;
    clearTimeout(this.restTimer);
    this.restTimer = undefined;
  }
}
