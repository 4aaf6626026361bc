import type { ServerJSON } from '../../../foundation/connection/types.ts';
import { Bucket, BucketGenerator } from './bucket.ts';
import { BucketTree } from './bucket-tree.ts';

/** How many records lie in a tile itself, and in none below it. */
export interface TileCount {
  cftid: string;
  records: number;
}

/** A bucket as the directory names it, with the filter that finds its records. */
export interface DirectoryRow {
  CFTID: string;
  QUERY: string;
}

/** @param counts in descending order of their quadkeys */
export function bucketsOf(
  counts: readonly TileCount[],
  minBucketSize: unknown,
  minCftidLevel: number,
): DirectoryRow[] {
  const tree = new BucketTree();
  const generator = new BucketGenerator(minBucketSize, minCftidLevel);
  const queries = new Map<string, string>();
  const file = (buckets: Bucket[]) => {
    // What is below a bucket has been filed before it.
    for (const bucket of buckets) queries.set(bucket.StorageId, tree.AddBucket(bucket).Query());
  };
  for (const { cftid, records } of counts) file(generator.ProcessBucket(new Bucket(cftid, cftid, records)));
  file(generator.End());
  return [...queries].map(([CFTID, QUERY]) => ({ CFTID, QUERY }));
}

/** The directory of buckets as the data service answers it. */
export function directoryAnswer(rows: DirectoryRow[]): ServerJSON {
  return {
    Response: {
      status: 'success',
      Results: {
        datasource: '',
        Data: rows.length > 0 ? { Row: rows.length > 1 ? rows : rows[0] } : null,
        recordFrom: '0',
        recordTo: String(rows.length - 1),
        totalRecords: String(rows.length),
      },
    },
  };
}
