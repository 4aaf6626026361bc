import type { Database, Table } from './database.ts';
import { type Condition, quoted } from './filter-text.ts';

/** A bucket: the records of a tile that are not in a bucket further down, and the query text that finds them. */
export interface Bucket {
  CFTID: string;
  QUERY: string;
}

/** A text that leaves out more tiles than this names its records' tiles one by one. */
const MOST_EXCLUSIONS = 4;

interface Group {
  /** Tiles of the records that are in no bucket yet, and how many records they are. */
  tiles: string[];
  records: number;
  /** Buckets below, without those that lie within another. */
  below: string[];
}

/**
 * Groups the records below a tile into buckets: each goes into the deepest tile on its way that then holds enough of
 * them, and what is left over into the tile itself.
 * @param maxLevel records of deeper tiles don't count; 0 for no limit
 */
export function bucketsBelow(
  database: Database,
  table: Table,
  tile: string,
  minSize: number,
  maxLevel: number,
  conditions: Condition[],
): Bucket[] {
  const where = conditions.map(({ sql }) => ` AND ${sql}`).join('');
  const limit = maxLevel > 0 ? ` AND length(_CFTID) <= ${Math.trunc(maxLevel)}` : '';
  const counts = database.read(
    `SELECT _CFTID AS tile, count(*) AS records FROM ${quoted(table.sqlName)}
     WHERE _CFTID >= ? AND _CFTID < ?${limit}${where} GROUP BY _CFTID ORDER BY _CFTID`,
    [tile, `${tile}4`, ...conditions.flatMap(({ values }) => values)],
  ) as unknown as { tile: string; records: number }[];

  const found: Bucket[] = [];
  let next = 0;
  const group = (prefix: string): Group => {
    const all: Group = { tiles: [], records: 0, below: [] };
    for (; counts[next]?.tile === prefix; next++) {
      all.tiles.push(prefix);
      all.records += counts[next].records;
    }
    while (counts[next]?.tile.startsWith(prefix)) {
      const inner = group(counts[next].tile.slice(0, prefix.length + 1));
      all.tiles.push(...inner.tiles);
      all.records += inner.records;
      all.below.push(...inner.below);
    }
    if (!all.records || (all.records < minSize && prefix !== tile)) return all;
    found.push({ CFTID: prefix, QUERY: queryOf(prefix, all, maxLevel) });
    return { tiles: [], records: 0, below: [prefix] };
  };
  group(tile);
  return found;
}

function queryOf(tile: string, { tiles, below }: Group, maxLevel: number): string {
  if (below.length > MOST_EXCLUSIONS) return `_CFTID in (${tiles.map((name) => `'${name}'`).join(',')})`;
  const exclusions = below.map((name) => ` and _CFTID not like '${name}%'`).join('');
  const limit = maxLevel > 0 ? ` and len(_CFTID) between ${tile.length} and ${Math.trunc(maxLevel)}` : '';
  return `_CFTID like '${tile}%'${exclusions}${limit}`;
}
