/*
 * Checks which of the rows found at a place count as drawn by a layer. Four points go through
 * drawnRows under each mix of included and excluded ground, then an image reference and a tiled
 * one with a mocked resource show which filter reaches locate.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { loadPlanarLibrary } from '../../geometry/planar/planar.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { TileLayer } from '../layers/tile-layer.ts';
import { drawnRows } from './drawn-rows.ts';

beforeAll(loadPlanarLibrary);

const square = (x: number) => `POLYGON((${x} 0,${x + 1} 0,${x + 1} 1,${x} 1,${x} 0))`;
/**
 * Each point lies in the middle of the square of its own number: row 3, at 3.5 0.5, is inside
 * square(3), so square(1) meets row 1 alone.
 */
const rows = [1, 3, 5, 7].map((x) => ({ _QEL_ID: String(x), GEOMETRY: `POINT(${x + 0.5} 0.5)` }));

test.each<[string, object, string]>([
  ['no own ground', {}, '1357'],
  ['ground of its own', { inclusionGeometries: `${square(1)},${square(5)}` }, '15'],
  ['ground that is left out', { exclusionGeometries: square(1) }, '357'],
  ['both', { inclusionGeometries: `${square(1)},${square(5)}`, exclusionGeometries: square(1) }, '5'],
])('an image layer with %s finds what it draws', (_what, settings, keys) => {
  const reference = new ResourceReference('A/B', 'MX', settings);
  expect(
    drawnRows(reference, rows)
      .map(({ _QEL_ID }) => _QEL_ID)
      .join(''),
  ).toBe(keys);
});

test('images are asked under both filters, tiles under the user’s', () => {
  const settings = { defaultFilter: 'X = 1', filter: 'Y = 2', inclusionGeometries: square(1) };
  const [image, tile] = [1, 2].map(() => new ResourceReference('A/B', 'MX', settings));
  new TileLayer('Tiles', 'MX').addChild(tile);
  const filters = [image, tile].map((reference) => {
    const locate = vi.fn();
    reference.getResource = () => ({ locate }) as never;
    reference.locateOnService({} as never, null, null);
    return locate.mock.lastCall![4].filter;
  });
  expect(filters).toEqual(['(X = 1) AND (Y = 2)', 'Y = 2']);
  // By its ground the tile would keep row 1 only; all four stay because drawnRows returns a tiled
  // reference's rows before it reads any ground.
  expect(drawnRows(tile, rows)).toHaveLength(4);
});
