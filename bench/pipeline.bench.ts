/*
 * Times two steps of the offline pipeline, a spatial filter and a calculated field, over 20,000
 * rows in memory. Beside each stands a simple loop over the same rows as the limit. The libraries
 * are loaded and the rows built beforehand, so neither counts.
 */
import { bench, describe } from 'vitest';
import { Bounds } from '../src/geometry/bounds.ts';
import { loadPlanarLibrary } from '../src/geometry/planar/planar.ts';
import { Point } from '../src/geometry/point.ts';
import { readWkt } from '../src/geometry/texts/wkt.ts';
import { CalculatedFieldProcessor } from '../src/offline/pipeline/calculated-fields.ts';
import { ProcessorChain } from '../src/offline/pipeline/processor-chain.ts';
import { SpatialFilter } from '../src/offline/pipeline/spatial-filter.ts';
import type { PlainRow, RecordProcessor } from '../src/offline/pipeline/types.ts';
import { DefaultWriter } from '../src/offline/pipeline/writers.ts';
import { loadScriptHost } from '../src/platform/scripts/script-host.ts';

await Promise.all([loadScriptHost(), loadPlanarLibrary()]);

/**
 * A grid of 200 columns and 100 lines, 0.01 apart: row 450 lies at x = 0.5, y = 0.02.
 */
const rows: PlainRow[] = Array.from({ length: 20_000 }, (_, i) => {
  const x = (i % 200) / 100;
  const y = Math.floor(i / 200) / 100;
  // Offsets in thousandths. The tip at 12 reaches 0.002 into the next line of the grid, so extents
  // overlap there though the columns stay apart.
  const ring = [
    [0, 0],
    [9, 0],
    [9, 9],
    [4, 12],
    [0, 9],
    [0, 0],
  ].map(([east, north]) => `${x + east / 1000} ${y + north / 1000}`);
  return { _QEL_ID: i, AREA: i, GEOMETRY: readWkt(`POLYGON((${ring.join(',')}))`) };
});

/**
 * Each round gets a new chain with its own writer, which is ended after the rows; setting it up is
 * part of the time.
 */
function run(processor: RecordProcessor): void {
  const chain = new ProcessorChain([processor], [new DefaultWriter({ datasource: 'Parcels' })]);
  chain.runAll(rows);
  chain.end();
}

/** Counting the records in view runs over all of them; the bare comparison of extents is the limit. */
describe('20,000 parcels against a view', () => {
  // Covers about half the columns and half the lines, so roughly a quarter of the parcels.
  const view = new Bounds([new Point(0.5, 0.2), new Point(1.5, 0.7)]);
  const filterOperation = 'intersects array';

  bench('spatial filter', () => run(new SpatialFilter({ filterOperation, filterGeometry: [view] })));

  bench('extents compared in a loop', () => {
    rows.filter(({ GEOMETRY }) => GEOMETRY.getBounds().intersects(view));
  });
});

describe('a calculated field of 20,000 rows', () => {
  // AREA is the row's index, so row 10,890 gives 0.25.
  const AttributeType = [{ name: 'ACRES', script: "record.val('AREA') / 43560", sourceFields: 'AREA' }];
  const metadata = { Schema: { ElementType: { AttributeType: AttributeType as any } } };

  bench('script host', () =>
    run(new CalculatedFieldProcessor({ calculatedFields: ['ACRES'], _qel_: { metadata } })),
  );

  bench('the same in the page', () => {
    for (const row of rows) row.ACRES = row.AREA / 43560;
  });
});
