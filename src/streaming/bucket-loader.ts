import type { ServerJSON } from '../foundation/connection/types.ts';
import { listOf } from '../foundation/connection/types.ts';
import { steadyTime } from '../foundation/util/steady-time.ts';
import { buildJsonResponse, getJSONRow } from '../records/answers/answer-rows.ts';
import type { BucketCache } from './bucket-cache.ts';
import { hasRows, type KnownEdits, shownRecords } from './bucket-records.ts';
import { queryOfKeys } from './bucket-requests.ts';
import { type Bucket, type BucketRow, completeBox, flattenRows } from './bucket-row.ts';
import type { BucketOutcome, BucketSource } from './bucket-source.ts';
import { RequestLine } from './request-line.ts';
import type { Sent, ShownView, View } from './shown-view.ts';
import type { ViewBox } from './types.ts';
import type { ViewNeeds } from './view-needs.ts';
import type { BucketName } from './worker/messages.ts';

const ERROR_MESSAGE_SERVER = 'Retry search.';
const ERROR_MESSAGE_BUCKET_LIMIT = 'Zoom in or refine search.';

/** What the layers are told, with everything left out that is null or false. */
export interface News {
  bucket?: Bucket | null;
  key?: string;
  override?: boolean;
  newBucket?: boolean;
  error?: string;
}

/** A request for one bucket, or for all records that lie in any of some quadkeys themselves. */
interface BucketRequest extends Sent {
  bucket: BucketName | null;
  keys: string[] | null;
}

/** The quadkeys that a request asked for. */
function namesOf({ bucket, keys }: BucketRequest): string[] {
  return bucket ? [bucket.cftid] : (keys ?? []);
}

/** The rows under the first of the names that the answer has, which differ in letter case at most. */
function rowsUnder(answer: ServerJSON, names: (string | null | undefined)[]): BucketRow[] {
  const sources = Object.entries(getJSONRow(answer));
  for (const name of names) {
    const found = name && sources.find(([source]) => source.toLowerCase() === name.toLowerCase());
    if (found) return found[1];
  }
  return [];
}

/** Asks the service what a view needs, first which buckets there are and then for these, and puts them into the cache. */
export class BucketLoader {
  edits?: KnownEdits;
  /** The requests that are out for a bucket, so that none is asked for twice. */
  private readonly queued = new Map<string, BucketRequest>();
  private line = new RequestLine<BucketRequest>();

  constructor(
    private readonly source: BucketSource,
    private cache: BucketCache,
    private readonly shown: ShownView,
    /** Hears of whatever there is to tell the layers. */
    private readonly tell: (view: View, news: News) => void,
  ) {}

  /** Tells what a request brought, unless the map shows nothing of the layer by now. */
  private tellLate(view: View, news: News): void {
    if (this.shown.view) this.tell(view, news);
  }

  /** After a reply that brought the layers nothing: it may have been the last one that they wait for. */
  private tellIfComplete(): void {
    const { view, isEndTold } = this.shown;
    if (view && !isEndTold && this.shown.isComplete()) this.tell(view, {});
  }

  // Requests.

  request(needs: ViewNeeds, view: View): void {
    this.requestBuckets(needs.known.arrayNL, view);
    if (needs.fineCells.length) this.requestDirectory(needs.fineCells, view);
    if (needs.coarseCells.length) this.requestDirectory(needs.coarseCells, view, view.queryLevel - 1);
    if (needs.singleKeys.length) this.requestKeys(needs.singleKeys, view);
  }

  /** Asks which buckets lie in the cells, and then for those of them that the map shows. */
  requestDirectory(cells: string[], view: View, maxLevel?: number): void {
    const { tree } = this.cache;
    for (const cell of cells) {
      tree.add(cell, null);
      tree.updateTree(cell, 'NB');
    }
    const request = this.shown.mark(view);
    this.shown.requestsSent++;
    this.source.askDirectory(view.params, cells, view.minBucketSize, maxLevel, (answer) => {
      if (this.shown.isForFormerCache(request)) return;
      this.shown.countReturned(request);
      if (answer) this.takeDirectory(request, answer);
      else {
        for (const cell of cells) tree.updateTree(cell, 'SP');
        this.tellLate(view, { error: ERROR_MESSAGE_SERVER });
      }
    });
  }

  private takeDirectory(request: Sent, answer: ServerJSON): void {
    if (!hasRows(answer)) {
      this.tellLate(request.view, {});
      return;
    }
    // The map may have moved on since: what counts is what it shows now.
    const { view } = this.shown;
    const { tree } = this.cache;
    const wanted: BucketName[] = [];
    const now = steadyTime();
    for (const { CFTID, QUERY } of listOf(answer.Response.Results?.Data?.Row)) {
      const cftid = String(CFTID);
      tree.add(cftid, QUERY || null);
      tree.updateTime(cftid, now);
      const isInView = view && tree.getNode(cftid).meets(view.bbox);
      if (!isInView) continue;
      this.shown.buckets.add(cftid);
      if (!this.queued.has(cftid)) wanted.push({ cftid, query: QUERY || null });
    }
    if (!view) return;
    this.shown.timesToRender += wanted.length;
    this.requestBuckets(wanted, view);
    this.tellIfComplete();
  }

  private requestBuckets(buckets: BucketName[], view: View): void {
    const open = buckets.filter(({ cftid }) => !this.queued.has(cftid));
    if (!open.length) return;
    if (this.shown.hasTooMany()) {
      this.shown.startRound();
      this.tell(view, { override: true, error: ERROR_MESSAGE_BUCKET_LIMIT });
      return;
    }
    this.shown.requestsSent += open.length;
    for (const bucket of open) {
      const request: BucketRequest = { ...this.shown.mark(view), bucket, keys: null };
      if (bucket.query) {
        this.queued.set(bucket.cftid, request);
        this.cache.tree.updateTree(bucket.cftid, 'LG');
        this.line.add(request, (whenBack) =>
          this.source.fetchBucket(view.params, bucket, (outcome) => {
            whenBack();
            this.take(request, outcome);
          }),
        );
      } else {
        this.cache.tree.updateTree(bucket.cftid, 'NB');
        this.shown.timesToRender--;
        this.shown.countReturned(request);
      }
    }
  }

  /** Asks in one request for the records that lie in these quadkeys themselves, and not below them. */
  private requestKeys(keys: string[], view: View): void {
    for (const key of keys) {
      this.cache.tree.add(key, queryOfKeys([key]));
      this.cache.tree.updateTree(key, 'LG');
    }
    this.shown.requestsSent++;
    const request: BucketRequest = { ...this.shown.mark(view), bucket: null, keys };
    this.source.fetchKeys(view.params, keys, (outcome) => this.take(request, outcome));
  }

  // Replies.

  private take(request: BucketRequest, outcome: BucketOutcome): void {
    if (this.shown.isForFormerCache(request)) return;
    const { bucket, view } = request;
    if (bucket && this.cache.tree.getStatus(bucket.cftid) === 'LD') {
      // Asked for twice, and the other answer was faster.
      this.shown.countReturned(request);
      this.tellIfComplete();
    } else if (outcome === 'dropped') {
      this.shown.countReturned(request);
      this.giveBack(request);
    } else {
      const answer = outcome === 'failed' ? null : shownRecords(this.cache, outcome, view.params, this.edits);
      const isPart = outcome === 'failed' || outcome.isPart;
      const isEmpty = outcome === 'failed' || !hasRows(outcome.answer);
      if (!answer || (isPart && isEmpty)) {
        this.shown.countReturned(request);
        this.leaveOut(request);
        this.giveBack(request);
        this.tellLate(view, { newBucket: true, error: ERROR_MESSAGE_SERVER });
      } else if (isPart) {
        // What came is drawn, and the bucket is asked for again.
        this.takeAnswer(request, answer, isEmpty);
        this.shown.countReturned(request);
        this.giveBack(request);
        this.tellLate(view, { newBucket: true, error: ERROR_MESSAGE_SERVER });
      } else {
        this.shown.countReturned(request);
        this.takeAnswer(request, answer, isEmpty);
      }
    }
  }

  private takeAnswer(request: BucketRequest, answer: ServerJSON, isEmpty: boolean): void {
    const { bucket, view } = request;
    const status = isEmpty ? 'NB' : 'LD';
    if (bucket) this.queued.delete(bucket.cftid);
    for (const key of namesOf(request)) this.cache.tree.updateTree(key, status);
    if (!isEmpty) {
      this.store(request, answer);
      return;
    }
    this.leaveOut(request);
    this.tellLate(view, { newBucket: true });
  }

  private store(request: BucketRequest, answer: ServerJSON): void {
    const { bucket, keys, view } = request;
    const { dataResourceName, resourceName } = view.params;
    const { buckets, tree } = this.cache;
    const rows = rowsUnder(answer, [dataResourceName, resourceName]);
    flattenRows(rows);
    rows.forEach(completeBox);
    const current = this.edits ? rows.filter((row) => !this.edits!.isReplaced(row)) : rows;
    if (current.length < rows.length) {
      this.store(request, buildJsonResponse(dataResourceName || resourceName, current));
      return;
    }
    if (bucket) {
      if (rows.length) buckets[bucket.cftid] = answer as Bucket;
      const stored = rows.length ? (answer as Bucket) : null;
      this.tellLate(view, { bucket: stored, key: bucket.cftid, newBucket: true });
      return;
    }
    const rowsByKey = new Map<unknown, BucketRow[]>(keys!.map((key) => [key, []]));
    for (const row of rows) rowsByKey.get(row._CFTID)?.push(row);
    const found = keys!.filter((key) => {
      const own = rowsByKey.get(key)!;
      if (own.length) buckets[key] = buildJsonResponse(dataResourceName || resourceName, own) as Bucket;
      else tree.updateTree(key, 'NB');
      return own.length > 0;
    });
    for (const key of found) this.tellLate(view, { bucket: buckets[key], key, newBucket: true });
    if (!found.length) this.tellLate(view, { newBucket: true });
  }

  /** The next view asks again for what the request should have brought. */
  private giveBack(request: BucketRequest): void {
    const { bucket, keys } = request;
    const current = bucket && this.queued.get(bucket.cftid);
    if (bucket && (!current || current === request)) {
      this.queued.delete(bucket.cftid);
      this.cache.tree.updateTree(bucket.cftid, 'NL');
    }
    for (const key of keys ?? []) this.cache.tree.updateTree(key, 'SP');
  }

  /** The current view has less to draw than it counted on. */
  private leaveOut(request: BucketRequest): void {
    const { view, buckets } = this.shown;
    if (request.view === view) this.shown.timesToRender--;
    else this.shown.timesToRender -= namesOf(request).filter((key) => buckets.has(key)).length;
  }

  // What nobody waits for any more.

  /** Whoever pans far and fast doesn't wait for all that lies on the way: what hasn't been sent yet stays out. */
  dropPassedBuckets(): void {
    const { buckets } = this.shown;
    const isPassed = (request: BucketRequest) => !namesOf(request).some((key) => buckets.has(key));
    for (const request of this.line.takeBack(isPassed)) {
      this.shown.countReturned(request);
      this.giveBack(request);
    }
  }

  /** Forgets what is out. Whatever of it the map shows is asked for again at the next view. */
  forget(mapView: ViewBox | null): void {
    for (const request of this.line.takeBack()) this.giveBack(request);
    if (!mapView) return;
    for (const key of this.cache.tree.getNodesByBBox(mapView).arrayLG) {
      this.cache.tree.updateTree(key, 'NL');
      this.queued.delete(key);
    }
  }

  /** Goes on with another cache, and ends all that is under way for the former one. */
  startOver(cache: BucketCache): void {
    this.cache = cache;
    this.queued.clear();
    this.line.takeBack();
    this.line = new RequestLine();
    this.source.cancel();
  }
}
