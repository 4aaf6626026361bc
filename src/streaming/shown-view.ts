import type { PlanePoint } from '../geometry/types.ts';
import type { ViewBox, ViewRequest } from './types.ts';

/** The most buckets that one view may draw. */
export const MAX_BUCKET_RENDER = 500;

/** What a layer asked to see. Replies travel with the view that they were asked for. */
export interface View {
  params: ViewRequest;
  bbox: ViewBox;
  center: PlanePoint;
  zoom: number;
  queryLevel: number;
  minBucketSize: number;
}

/** A request that is out. */
export interface Sent {
  view: View;
  /** Requests of an earlier round still bring their rows, but nobody waits for them. */
  round: number;
  /** Rows for an earlier state of the cache are worth nothing. */
  cacheState: number;
}

/** What the map shows of a resource, and what it still waits for. */
export class ShownView {
  /** Null while nothing may be drawn. */
  view: View | null = null;
  /** The buckets of the view, which eviction spares. */
  readonly buckets = new Set<string>();
  /** How many buckets are to be drawn. */
  timesToRender = 0;
  requestsSent = 0;
  requestsReturned = 0;
  /** Buckets that were there when the view was asked for, and those that the layers have by now. */
  cachedBuckets = 0;
  cachedBucketsTold = 0;
  /** The layers have heard that nothing more comes. */
  isEndTold = false;
  private round = 0;
  private cacheState = 0;

  hasTooMany(): boolean {
    return this.timesToRender > MAX_BUCKET_RENDER;
  }

  isComplete(): boolean {
    if (this.hasTooMany()) return true;
    return this.requestsSent === this.requestsReturned && this.cachedBuckets === this.cachedBucketsTold;
  }

  /** Whatever is out from now on belongs to the past. */
  startRound(): void {
    this.round++;
    this.requestsSent = 0;
    this.requestsReturned = 0;
  }

  /** The cache is a new one: what is out would bring rows for the former. */
  startCache(): void {
    this.cacheState++;
    this.startRound();
    this.cachedBuckets = 0;
    this.cachedBucketsTold = 0;
    this.buckets.clear();
  }

  /** Marks a request with the present state. */
  mark(view: View): Sent {
    return { view, round: this.round, cacheState: this.cacheState };
  }

  countReturned({ round }: Sent): void {
    if (round === this.round) this.requestsReturned++;
  }

  isForFormerCache({ cacheState }: Sent): boolean {
    return cacheState !== this.cacheState;
  }
}
