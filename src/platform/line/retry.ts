import { watchNetwork } from '../shell/network.ts';

/** Milliseconds until a failed request is made again. The pause doubles with each failure. */
const FIRST_PAUSE = 2000;
const LONGEST_PAUSE = 60_000;
/** The longest pause where the user looks at what is missing. */
export const SHORT_PAUSE = 8000;

/** Whatever waits for its next try. */
const waiting = new Set<Retry>();

/** After a new login: what was refused without a session is asked for at once, however long it has been waiting. */
export function retryAll(): void {
  for (const retry of [...waiting]) {
    retry.succeeded();
    retry.now();
  }
}

/**
 * Asks again for what a weak line didn't bring: after a pause, and at once when the device has a network again. Whoever
 * owns it tells how the requests end, and stops it when nobody waits for them any more.
 */
export class Retry {
  private pause = FIRST_PAUSE;
  private stopWaiting?: () => void;

  constructor(
    private readonly askAgain: () => void,
    private readonly longestPause = LONGEST_PAUSE,
  ) {}

  /** Several failures before the next try count as one. Some are worth shorter pauses than the others. */
  failed(longestPause = this.longestPause): void {
    if (this.stopWaiting) return;
    const timer = setTimeout(() => this.now(), Math.min(this.pause, longestPause));
    const stopWatching = watchNetwork((isOnline) => {
      if (!isOnline) return;
      this.succeeded();
      this.now();
    });
    waiting.add(this);
    this.stopWaiting = () => {
      waiting.delete(this);
      clearTimeout(timer);
      stopWatching();
    };
    this.pause = Math.min(this.pause * 2, longestPause);
  }

  succeeded(): void {
    this.pause = FIRST_PAUSE;
  }

  /** Doesn't wait for the rest of the pause. */
  now(): void {
    this.stop();
    this.askAgain();
  }

  stop(): void {
    this.stopWaiting?.();
    this.stopWaiting = undefined;
  }
}
