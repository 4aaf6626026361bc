import type { ServerJSON } from '../../../foundation/connection/types.ts';
import type { Database } from '../../../platform/database/database.ts';
import { quoted } from '../../../platform/database/quoted.ts';
import { Bucket, BucketGenerator } from './bucket.ts';
import { BucketTree } from './bucket-tree.ts';

/** How many records lie in a tile itself, and in none below it. */
interface TileCount {
  cftid: string;
  records: number;
}

/** A bucket as the directory names it, with the filter that finds its records. */
interface DirectoryRow {
  CFTID: string;
  QUERY: string;
}

/** What a directory is asked for, beside the tiles. */
interface DirectoryWishes {
  /** 50 when it is no number. */
  minBucketSize?: unknown;
  /** No bucket lies above this level. */
  minCftidLevel: number;
  /** Records of deeper tiles don't count; 0 for no limit. */
  maxCftidLevel?: number;
}

/** Milliseconds of work after which the page gets its turn. */
const TURN = 8;

/**
 * Takes its time: a town has tens of thousands of tiles.
 * @param counts in descending order of their quadkeys
 */
export async function bucketsOf(
  counts: readonly TileCount[],
  { minBucketSize, minCftidLevel, maxCftidLevel = 0 }: DirectoryWishes,
): Promise<DirectoryRow[]> {
  const limit = maxCftidLevel > 0 ? ` and len(_CFTID) <= ${maxCftidLevel}` : '';
  const tree = new BucketTree();
  const generator = new BucketGenerator(minBucketSize, minCftidLevel);
  const queries = new Map<string, string>();
  const file = (buckets: Bucket[]) => {
    // What is below a bucket has been filed before it.
    for (const bucket of buckets) queries.set(bucket.StorageId, tree.AddBucket(bucket).Query() + limit);
  };
  let end = performance.now() + TURN;
  for (const { cftid, records } of counts) {
    file(generator.ProcessBucket(new Bucket(cftid, cftid, records)));
    if (performance.now() < end) continue;
    await new Promise((resolve) => setTimeout(resolve));
    end = performance.now() + TURN;
  }
  file(generator.End());
  return [...queries].map(([CFTID, QUERY]) => ({ CFTID, QUERY }));
}

/** Counts the records of each tile that lies in the given one, the last first. */
export async function countTiles(
  database: Database,
  tableName: string,
  cftid: string,
  maxLevel: number,
): Promise<TileCount[]> {
  const limit = maxLevel > 0 ? ' AND length("_CFTID") <= ?' : '';
  // The "+" keeps the database from looking for current rows first: nearly all are.
  const rows = await database.read(
    `SELECT "_CFTID" AS cftid, count(*) AS records FROM ${quoted(tableName)}
     WHERE "_CFTID" >= ? AND "_CFTID" < ? AND +"_STATUS" = 'Active'${limit}
     GROUP BY "_CFTID" ORDER BY "_CFTID" DESC`,
    // Digits of quadkeys end at 3.
    [cftid, `${cftid}4`, ...(maxLevel > 0 ? [maxLevel] : [])],
  );
  return rows as TileCount[];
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
