import { silenceLimit } from './limits.ts';
import { Retry, SHORT_PAUSE } from './retry.ts';

/** Who waits for a picture, by its address: the same one may stand on every card of a list. */
const awaited = new Map<string, LostPicture>();

/** Whether its server has answered, so that a picture that has failed isn't there. What shows it can't tell. */
async function isAnswered(address: string): Promise<boolean> {
  const signal = AbortSignal.timeout(silenceLimit('asked'));
  const ask = (mode: RequestMode) => fetch(address, { method: 'HEAD', mode, signal });
  // Whoever lets nobody read his answer is there all the same.
  const answer = await ask('cors')
    .catch(() => ask('no-cors'))
    .catch(() => null);
  // A server that is out of order, or a gateway in its place, says nothing about the picture.
  return answer !== null && answer.status < 500;
}

class LostPicture {
  readonly waiting = new Set<() => void>();
  private readonly retry = new Retry(() => this.load());

  constructor(private readonly address: string) {
    awaited.set(address, this);
    this.retry.failed();
  }

  private load(): void {
    const picture = new Image();
    picture.onload = () => {
      for (const show of [...this.waiting]) {
        this.leave(show);
        show();
      }
    };
    picture.onerror = async () => {
      const isMissing = await isAnswered(this.address);
      if (this.waiting.size > 0) this.retry.failed(isMissing ? undefined : SHORT_PAUSE);
    };
    picture.src = this.address;
  }

  leave(show: () => void): void {
    this.waiting.delete(show);
    if (this.waiting.size > 0) return;
    this.retry.stop();
    if (awaited.get(this.address) === this) awaited.delete(this.address);
  }
}

/**
 * Loads a picture that has failed until it comes, and calls back then. One that a weak line has cut off is asked for every few seconds,
 * one that isn't there less and less often. Gives the way to end that.
 */
export function awaitPicture(address: string, show: () => void): () => void {
  const picture = awaited.get(address) ?? new LostPicture(address);
  picture.waiting.add(show);
  return () => picture.leave(show);
}
