/** Ends a request when its answer, or the rest of it, takes too long. Threads load this file too. */
export class SilenceWatch {
  isLate = false;
  private readonly abort = new AbortController();
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** @param limit milliseconds */
  constructor(private readonly limit: number) {
    this.wait();
  }

  /** Ends the request. */
  get signal(): AbortSignal {
    return this.abort.signal;
  }

  private wait(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.giveUp(), this.limit);
  }

  giveUp(): void {
    this.isLate = true;
    this.abort.abort();
  }

  /** Nobody waits for the answer any more. */
  cancel(): void {
    this.abort.abort();
  }

  /** The same answer; the time begins anew with each piece that arrives, so that a large one may take as long as it comes at all. */
  follow(response: Response): Response {
    this.wait();
    const transform = (piece: Uint8Array, controller: TransformStreamDefaultController) => {
      this.wait();
      controller.enqueue(piece);
    };
    const { status, statusText, headers } = response;
    return new Response(response.body?.pipeThrough(new TransformStream({ transform })), {
      status,
      statusText,
      headers,
    });
  }

  /** The answer is there, or has failed. */
  end(): void {
    clearTimeout(this.timer);
  }
}
