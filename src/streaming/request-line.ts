/** What is on its way can't be taken back, and a layer may ask for hundreds of buckets. */
const MOST_AT_ONCE = 4;

interface Waiting<Request> {
  request: Request;
  send: (whenBack: () => void) => void;
}

/** Sends requests a few at a time. Those whose turn hasn't come can still be taken back. */
export class RequestLine<Request> {
  private waiting: Waiting<Request>[] = [];
  private underWay = 0;

  /** @param send has to call back once, whatever becomes of the request */
  add(request: Request, send: (whenBack: () => void) => void): void {
    this.waiting.push({ request, send });
    this.sendNext();
  }

  private sendNext(): void {
    while (this.underWay < MOST_AT_ONCE && this.waiting.length > 0) {
      this.underWay++;
      this.waiting.shift()!.send(() => {
        this.underWay--;
        this.sendNext();
      });
    }
  }

  /** Gives the requests that won't be sent. */
  takeBack(isUnwanted: (request: Request) => boolean = () => true): Request[] {
    const unwanted = this.waiting.filter(({ request }) => isUnwanted(request));
    this.waiting = this.waiting.filter((entry) => !unwanted.includes(entry));
    return unwanted.map(({ request }) => request);
  }
}
