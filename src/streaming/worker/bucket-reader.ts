// The program travels within the page's own: a page that is a local file may not start a thread from another file.
import BucketThread from './bucket-worker.ts?worker&inline';
import type { BucketReply, BucketWorkerRequest } from './messages.ts';

/** A request without its number. */
type Unnumbered<Request> = Request extends [...infer Members, number] ? Members : never;

/** Hears the reply; null when the thread was ended before it came, "broken" when it broke off by itself. */
export type ReplyCallback = (reply: BucketReply | 'broken' | null) => void;

/** The page's end of the thread that reads buckets. It starts with the first request. */
export class BucketReader {
  private thread: Worker | null = null;
  private lastNumber = 0;
  private readonly waiting = new Map<number, ReplyCallback>();

  /** Calls back once. */
  ask(request: Unnumbered<BucketWorkerRequest>, callback: ReplyCallback): void {
    const thread = this.start();
    const number = ++this.lastNumber;
    this.waiting.set(number, callback);
    thread.postMessage([...request, number]);
  }

  private start(): Worker {
    if (this.thread) return this.thread;
    const thread = new BucketThread();
    thread.addEventListener('message', ({ data }: MessageEvent<BucketReply>) => {
      const callback = this.waiting.get(data.number);
      this.waiting.delete(data.number);
      callback?.(data);
    });
    thread.addEventListener('error', (event) => {
      event.preventDefault();
      console.error('The thread that reads buckets broke off:', event.message);
      this.close('broken');
    });
    this.thread = thread;
    return thread;
  }

  /** Ends the thread. The next request starts a new one. */
  close(reason: 'broken' | null = null): void {
    this.thread?.terminate();
    this.thread = null;
    const waiting = [...this.waiting.values()];
    this.waiting.clear();
    for (const callback of waiting) callback(reason);
  }
}
