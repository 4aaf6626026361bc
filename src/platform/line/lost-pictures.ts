import { Retry, SHORT_PAUSE } from './retry.ts';

/** Who waits for a picture, by its address: the same one may stand on every card of a list. */
const awaited = new Map<string, LostPicture>();

/** Which servers answer: one question tells that for all pictures that have failed in the same seconds. */
const servers = new Map<string, Promise<boolean>>();
const SAME_SECONDS = 2000;

/** A picture that has failed isn't there if its server answers. What shows it can't tell. */
function isAnswering(address: string): Promise<boolean> {
  const server = address.split('/', 3).join('/');
  const known = servers.get(server);
  if (known) return known;
  const signal = AbortSignal.timeout(SHORT_PAUSE);
  const ask = (mode: RequestMode) => fetch(address, { method: 'HEAD', mode, signal });
  // Whoever lets nobody read his answer is there all the same. One that is out of order says nothing about the picture.
  const answer = ask('cors')
    .catch(() => ask('no-cors'))
    .then(
      ({ status }) => status < 500,
      () => false,
    );
  servers.set(server, answer);
  answer.then(() => setTimeout(() => servers.delete(server), SAME_SECONDS));
  return answer;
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
      const isMissing = await isAnswering(this.address);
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
 * Loads a picture of the web that has failed until it comes, and calls back then. One that a weak line has cut off is asked for every few
 * seconds, one that isn't there less and less often. Gives the way to end that.
 */
export function awaitPicture(address: string, show: () => void): () => void {
  const picture = awaited.get(address) ?? new LostPicture(address);
  picture.waiting.add(show);
  return () => picture.leave(show);
}
