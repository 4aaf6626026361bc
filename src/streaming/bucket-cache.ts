import { steadyTime } from '../foundation/util/steady-time.ts';
import type { Record } from '../records/record.ts';
import { RecordSet } from '../records/record-set.ts';
import { adoptGeometry, type Bucket, type BucketRow, rowsOf } from './bucket-row.ts';
import { QuadTree } from './quad-tree.ts';
import { CATCH_ALL } from './types.ts';

const KEY_FIELD = '_QEL_ID';
const CATCH_ALL_FIELDS = ['_X_COORD', '_Y_COORD', 'GEOMETRY', '_GEO_TYPE', '_SYMBOLOGY'];

/** For so long somebody may come back to what he has just seen, by a pinch or a pan: milliseconds. */
const COMING_BACK = 5 * 60_000;

/** How many buckets stay at least, and from how many on the oldest are dropped. */
export interface Thresholds {
  minthreshold: number;
  maxthreshold: number;
}

/** Values come as numbers or as texts. */
const isSame = (one: unknown, other: unknown) =>
  one === other || (one != null && other != null && String(one) === String(other));

function emptyCatchAll(): Bucket {
  const answer = new RecordSet([KEY_FIELD], CATCH_ALL_FIELDS).toServerJSON() as Bucket;
  Object.assign(answer.Response.Results, { datasource: CATCH_ALL, Data: { Row: null }, totalRecords: 0 });
  return answer;
}

/** The buckets of a resource that are on the device, what is known of the others, and the records made from them. */
export class BucketCache {
  readonly tree = new QuadTree();
  /** By quadkey, and the device's own records under "catchAll". */
  readonly buckets: { [cftId: string]: Bucket } = Object.create(null);
  /** The records as processors and display filters left them, by key value. */
  readonly records: { [key: string]: Record } = Object.create(null);

  constructor() {
    this.buckets[CATCH_ALL] = emptyCatchAll();
  }

  get catchAll(): Bucket {
    return this.buckets[CATCH_ALL];
  }

  remember(record: Record): void {
    this.records[String(record.getKey())] = record;
  }

  addRow(row: BucketRow): void {
    adoptGeometry(row);
    const { Results } = this.catchAll.Response;
    const rows = rowsOf(this.catchAll);
    rows.push(row);
    Results.Data = { Row: rows.length === 1 ? row : rows };
    Results.totalRecords = rows.length;
  }

  isOnDevice(fieldName: string, value: unknown): boolean {
    return rowsOf(this.catchAll).some((row) => isSame(row[fieldName], value));
  }

  /**
   * Takes the first row with that value out of the catch-all, or else out of a bucket: that of the quadkey, or any other
   * when the shape has been moved since. Gives the row.
   */
  removeRow(fieldName: string, value: unknown, cftid?: string | null): BucketRow | null {
    for (const bucket of [this.catchAll, this.bucketOf(cftid), ...Object.values(this.buckets)]) {
      const rows = rowsOf(bucket);
      const index = rows.findIndex((row) => isSame(row[fieldName], value));
      if (!bucket || index < 0) continue;
      const rest = rows.filter((_row, i) => i !== index);
      const { Results } = bucket.Response;
      Results.Data = { ...Results.Data, Row: rest.length > 1 ? rest : (rest[0] ?? null) };
      Results.totalRecords = Number(Results.totalRecords) - 1;
      return rows[index];
    }
    return null;
  }

  /** The smallest loaded bucket that holds a quadkey. */
  bucketOf(cftid: string | null | undefined): Bucket | null {
    const key = cftid && this.tree.getCftId(cftid);
    return (key && this.buckets[key]) || null;
  }

  /** All loaded buckets that hold a quadkey, the largest first; null when none is loaded. */
  bucketsOf(cftid: string): Bucket[] | null {
    const keys = this.tree.getCftIds(cftid);
    return keys.length ? keys.flatMap((key) => this.buckets[key] ?? []) : null;
  }

  /** The first row with that value, else the first one that links to it. */
  findRow(cftid: string, fieldName: string, value: unknown): BucketRow | null {
    const rows = (this.bucketsOf(cftid) ?? []).flatMap(rowsOf);
    const find = (name: string) => rows.find((row) => isSame(row[name], value));
    return find(fieldName) ?? find(`${fieldName}_FK`) ?? null;
  }

  /** Drops the buckets that were in no view for longest. Of those that were in one lately, as many stay as there may be. */
  evict({ minthreshold, maxthreshold }: Thresholds, inView: ReadonlySet<string>): void {
    if (Object.keys(this.buckets).length <= maxthreshold) return;
    const loaded = this.tree.getCftIdArray().sort((a, b) => a.value - b.value);
    const since = steadyTime() - COMING_BACK;
    const seenLately = loaded.filter(({ value }) => value > since).length;
    const kept = Math.max(inView.size, minthreshold, Math.min(seenLately, maxthreshold));
    for (const { key } of loaded.slice(0, Math.max(0, loaded.length - kept))) {
      delete this.buckets[key];
      this.tree.updateTree(key, 'NL');
    }
    // Buckets of which only a part came.
    for (const key in this.buckets) {
      const isLoaded = key === CATCH_ALL || this.tree.getStatus(key) === 'LD';
      if (!isLoaded && !inView.has(key)) delete this.buckets[key];
    }
  }
}
