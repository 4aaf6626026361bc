/*
 * Checks which record a finger gets when lines lie near it. Shapes are written in pixels, scaled
 * to degrees and put into one bucket per layer; findRecords then looks them up, and touchedHits
 * chooses among the hits. It also receives the lookup itself, so that it can ask about places
 * around the touch.
 */
import { expect, test } from 'vitest';
import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import { buildJsonResponse } from '../../records/answers/answer-rows.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import { type Bucket, type BucketRow, completeBox } from '../../streaming/bucket-row.ts';
import { findRecords } from '../../streaming/hits/find-records.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { Hit } from './hits.ts';
import { touchedHits } from './lines-beside.ts';

const ZOOM = 17;
/**
 * Degrees of longitude per pixel, where the world is 256 pixels wide at zoom 0 and doubles with
 * each level. Near the equator it serves for latitude as well.
 */
const PIXEL = 360 / (256 * 2 ** ZOOM);
const REACH = 10;
const LOOKS = new BasicSymbolizer({ SIZE: 4 });
const rules: any = { Type: '', Fields: [], allocateSymbolizer: () => ({}) };

/** Names and shapes, in pixels; the last one lies on top. */
type Layer = { [name: string]: string };

/** What a finger touches first, on layers of which the first lies on top. */
function touch(layers: Layer[], x: number, y: number): unknown {
  const sources = layers.map((layer) => {
    const rows = Object.entries(layer).map(([name, wkt]): BucketRow => {
      // Scales every whole number to degrees. Shapes have to keep to whole pixels: in 1.5 the 1
      // and the 5 would be scaled separately.
      const shape = wkt.replace(/-?\d+/g, (pixels) => String(Number(pixels) * PIXEL));
      const row: BucketRow = { _QEL_ID: name, GEOMETRY: shape as any, _qel_visible: true };
      completeBox(row);
      return row;
    });
    return {
      bucket: buildJsonResponse('P', rows) as Bucket,
      reference: { getResource: () => null } as unknown as ResourceReference,
    };
  });
  const owner = {
    getLdr: (callback: (rules: any) => void) => callback(rules),
    allocateSymbolizer: (_row: unknown, _overrides: unknown, callback: (symbolizer: Symbolizer) => void) =>
      callback(LOOKS),
  };
  const lookAt = (across: number, down: number, reach: number) =>
    sources.map(({ bucket, reference: resourceReference }) => {
      // A new map for each look. A record without an entry gets an undefined distance, which
      // isBeside takes as met by the finger itself.
      const beside = { reach, distances: new Map<BucketRow, number>() };
      const place = { lat: (y + down) * PIXEL, lon: (x + across) * PIXEL, beside };
      const rows = findRecords(bucket, place, { getZoom: () => ZOOM }, owner).reverse();
      return rows.map(
        (record): Hit => ({ record, resourceReference, distance: beside.distances.get(record) }),
      );
    });
  return touchedHits(lookAt(0, 0, REACH), REACH, lookAt).flat()[0]?.record._QEL_ID;
}

const area = (from: number, to: number) => `POLYGON((${from} 0,${to} 0,${to} 200,${from} 200,${from} 0))`;
const line = (x: number) => `LINESTRING(${x} 0,${x} 200)`;

/**
 * At height 100, where the touches are, this line is at x = 1. The strip up to 22 is 21 pixels
 * wide there, and a touch at 10.95 is about 9.95 from this line and 11.05 from the other.
 */
const SLANTED = 'LINESTRING(0 0,2 200)';

/**
 * The middle parcel is 18 pixels wide, so with fences on both borders even its centre at 109 is
 * only 9 pixels from each, within REACH.
 */
const PARCELS = { wide: area(0, 100), narrow: area(100, 118), next: area(118, 200) };
const FENCE = [{ fence: line(100) }, PARCELS];
const NOTE = [{ note: 'POINT(92 100)' }, ...FENCE];

test.each<[string, Layer[], number, string | undefined]>([
  ['on a fence', FENCE, 97, 'fence'],
  ['beside a fence on the border of a parcel', FENCE, 91, 'fence'],
  ['out of reach of a fence', FENCE, 89, 'wide'],
  ['on a parcel that is too narrow to be touched farther from the fence', FENCE, 108, 'narrow'],
  ['on a note beside a fence', NOTE, 92, 'note'],
  ['between two fences, nearer to the second', [{ one: line(50), two: line(65) }, PARCELS], 58, 'two'],
  ['on one fence, beside another', [{ one: line(50), two: line(60) }, PARCELS], 53, 'one'],
  ['in a narrow parcel between two fences', [{ one: line(100), two: line(118) }, PARCELS], 109, 'narrow'],
  [
    'in the strip that two fences leave',
    [{ one: SLANTED, two: line(22) }, { strip: area(0, 22) }],
    10.95,
    'strip',
  ],
  ['between a fence and the border of a parcel', [{ fence: line(88) }, PARCELS], 95, 'fence'],
  ['beside a fence below an area', [PARCELS, { fence: line(50) }], 58, 'wide'],
  ['beside a fence below an area of its own layer', [{ fence: line(50), ...PARCELS }], 58, 'wide'],
  ['beside a fence on bare ground', [{ fence: line(50) }], 58, 'fence'],
  ['far from everything', [{ fence: line(50) }], 61, undefined],
])('a touch %s', (_where, layers, x, name) => {
  // Height 100 is halfway along the lines and areas, far more than REACH from their ends, so only
  // x decides.
  expect(touch(layers, x, 100)).toBe(name);
});
