/*
 * Checks how tiles with their record counts become buckets, and which filter finds the records of
 * each. Fixed cases compare the filter texts, while the last test runs the filters on generated
 * tiles. Tiles have to be given in descending order throughout, as the grouping relies on it.
 */
import { expect, test } from 'vitest';
import { isLeftOut } from '../../filter/judge.ts';
import { bucketsOf } from './directory.ts';

const rows = (tiles: string[], minBucketSize: number, maxCftidLevel = 0) => {
  const counts = tiles.map((cftid) => ({ cftid, records: 1 }));
  return bucketsOf(counts, { minBucketSize, minCftidLevel: 4, maxCftidLevel });
};

const queries = async (...args: Parameters<typeof rows>) =>
  Object.fromEntries((await rows(...args)).map(({ CFTID, QUERY }) => [CFTID, QUERY]));

// With a size of 3, 02313 gets three records from its tiles and 023122 has three of its own. The
// other three deeper ones are too few and climb to 0231, where level 4 ends the climb whatever the
// count.
test('records go into the deepest tile that has enough of them', async () => {
  const tiles = ['023133', '023132', '023130', '023122', '023122', '023122', '023120', '023101', '023100'];
  expect(await queries([...tiles, '0231'], 3)).toEqual({
    '02313': "_CFTID like '02313%'",
    '023122': "_CFTID like '023122%'",
    '0231': "_CFTID like '0231%' and _CFTID not like '023122%' and _CFTID not like '02313%'",
  });
});

test.each<[string, string[], number, Record<string, string>]>([
  ['too few records', ['023133', '0231'], 50, { '0231': "_CFTID like '0231%'" }],
  ['all in one deep tile', Array(60).fill('023133'), 50, { '023133': "_CFTID like '023133%'" }],
  ['none', [], 50, {}],
  ['records above the level', ['02313', '023'], 1, { '02313': "_CFTID like '02313%'" }],
  [
    'more buckets below than a query may leave out',
    ['023133', '023123', '023113', '023103', '023102', '0231'],
    1,
    {
      ...Object.fromEntries(
        ['023133', '023123', '023113', '023103', '023102'].map((id) => [id, `_CFTID like '${id}%'`]),
      ),
      '0231': "_CFTID in ('0231')",
    },
  ],
])('%s', async (_case, tiles, size, expected) => {
  expect(await queries(tiles, size)).toEqual(expected);
});

test('records of deeper tiles than wanted are in no bucket', async () => {
  // The limit shows only in the filter, as neither tile is deeper than 6.
  expect(await queries(['02313', '0231'], 50, 6)).toEqual({
    '0231': "_CFTID like '0231%' and len(_CFTID) <= 6",
  });
});

test('every record is in exactly one bucket', async () => {
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const digits = (length: number) => Array.from({ length }, () => random(4)).join('');
  for (const size of [1, 3, 20]) {
    // Gives quadkeys of 4 to 9 digits, so none lies above the least level, where records would get
    // no bucket.
    const tiles = Array.from({ length: 600 }, () => `0231${digits(random(6))}`);
    const buckets = await rows(tiles.sort().reverse(), size);
    for (const _CFTID of tiles) {
      expect(buckets.filter(({ QUERY }) => !isLeftOut({ _CFTID }, QUERY))).toHaveLength(1);
    }
  }
});
