/*
 * Measures how long decodeBucket needs for one query answer, beside a vector tile library that
 * reads the same records. The answer is fetched and decoded once, and its rows and shapes are then
 * written as a tile, so both sides start from bytes already in memory. A second pair of benches
 * measures attaching geometry to copies of the rows, with bare copying as the base. The setup runs
 * in order as the module loads, since the tile needs the first decoding.
 */
import { VectorTile } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import { bench, describe } from 'vitest';
import { openWorld } from '../dev/service/test-world.ts';
import { type BucketRow, putShape, rowsOf } from '../src/streaming/bucket-row.ts';
import type { FlatShapes } from '../src/streaming/flat-shapes.ts';
import { decodeBucket } from '../src/streaming/worker/decode.ts';

const PARCELS = 2000;
const FIELDS = '_QEL_ID,_CFTID,GEOMETRY,_X_COORD,_Y_COORD,LABEL,_GEO_TYPE,_SYMBOLOGY';
/** Steps along the side of a tile. */
const EXTENT = 4096;

const world = await openWorld();
const answer = await fetch(
  world.address('GetQuery.aspx', {
    datasource: 'Wrenford.Public.Property/Parcels',
    fields: FIELDS,
    output: 'bds',
    maxRecords: PARCELS,
  }),
);
const bytes = await answer.arrayBuffer();

const shell = () => ({ Response: { Results: { Data: {}, totalRecords: 0, datasource: 'Parcels' } } });
const read = () => decodeBucket([shell(), bytes, { cftid: '0', query: '' }, null, 1]);

/**
 * Small numbers of either sign get small codes, which varints keep short: 3 becomes 6 and -3
 * becomes 5.
 */
const zigzag = (value: number) => (value << 1) ^ (value >> 31);

/** The same records as a vector tile, as its format describes it. */
function writeTile(rows: BucketRow[], shapes: FlatShapes): Uint8Array {
  const { world: places } = shapes;
  // The box starts inside out, so that the first point sets all four sides. That holds only for
  // coordinates from 0 to 1.
  let [left, top, right, bottom] = [1, 1, 0, 0];
  for (let i = 0; i < places.length; i += 2) {
    [left, right] = [Math.min(left, places[i]), Math.max(right, places[i])];
    [top, bottom] = [Math.min(top, places[i + 1]), Math.max(bottom, places[i + 1])];
  }
  // One scale for both axes keeps the proportions: a box 0.002 wide and 0.001 high becomes 4096 by
  // 2048 steps.
  const scale = EXTENT / Math.max(right - left, bottom - top);
  const keys = FIELDS.split(',').filter((name) => name !== 'GEOMETRY');
  // Each value's index is its turn of insertion, and the tags rely on the loop below writing the
  // values in that same order.
  const values = new Map<unknown, number>();
  const commandsOf = (shape: number) => {
    const commands: number[] = [];
    let [x, y] = [0, 0];
    for (let path = shapes.shapeStarts[shape]; path < shapes.shapeStarts[shape + 1]; path++) {
      // Leaves out a path's last place, as the closing command leads back to the first. A path
      // from 10 with the next at 15 writes places 10 to 13.
      const [from, to] = [shapes.pathStarts[path], shapes.pathStarts[path + 1] - 1];
      for (let point = from; point < to; point++) {
        if (point === from) commands.push((1 << 3) | 1);
        // A command holds its count above three bits of kind: three lines give 26.
        if (point === from + 1) commands.push(((to - from - 1) << 3) | 2);
        const nextX = Math.round((places[point * 2] - left) * scale);
        const nextY = Math.round((places[point * 2 + 1] - top) * scale);
        commands.push(zigzag(nextX - x), zigzag(nextY - y));
        [x, y] = [nextX, nextY];
      }
      commands.push((1 << 3) | 7);
    }
    return commands;
  };
  const pbf = new Pbf();
  pbf.writeMessage(
    3,
    (_rows, layer) => {
      layer.writeVarintField(15, 2);
      layer.writeStringField(1, 'parcels');
      rows.forEach((row, shape) => {
        const tags = keys.flatMap((name, key) => {
          const value = row[name];
          if (!values.has(value)) values.set(value, values.size);
          return [key, values.get(value)!];
        });
        layer.writeMessage(
          2,
          (_row, feature) => {
            feature.writePackedVarint(2, tags);
            feature.writeVarintField(3, 3);
            feature.writePackedVarint(4, commandsOf(shape));
          },
          row,
        );
      });
      for (const name of keys) layer.writeStringField(3, name);
      for (const value of values.keys()) {
        layer.writeMessage(
          4,
          (_value, message) => {
            if (typeof value === 'number') message.writeDoubleField(3, value);
            else message.writeStringField(1, String(value));
          },
          value,
        );
      }
      layer.writeVarintField(5, EXTENT);
    },
    rows,
  );
  return pbf.finish();
}

const first = read();
const rows = rowsOf(first.json as any);
const tile = writeTile(rows, first.shapes!);

/** Reading a bucket should take at most twice as long as the plain way. */
describe(`from the bytes of ${rows.length} parcels to geometry that can be drawn`, () => {
  bench('the thread: rows, and their geometry in degrees and on the map', () => {
    read();
  });

  bench('@mapbox/vector-tile: properties, and geometry in steps of a tile', () => {
    const { parcels } = new VectorTile(new Pbf(tile) as any).layers;
    for (let i = 0; i < parcels.length; i++) parcels.feature(i).loadGeometry();
  });
});

describe('what is left for the page', () => {
  bench('rows take their geometry', () => {
    // Copies each row first, so that every round starts from rows without a shape.
    for (let i = 0; i < rows.length; i++) putShape({ ...rows[i] }, first.shapes!, i);
  });

  bench('the same rows, copied only', () => {
    for (let i = 0; i < rows.length; i++) Object.assign({ ...rows[i] }, { index: i });
  });
});
