/*
 * Checks how the quadtree answers for a quadkey, sorts buckets for a view and decides whether
 * boxes meet. Each test builds its own tree, so no status carries over from one to the next.
 */
import { expect, test } from 'vitest';
import { Bounds } from '../geometry/bounds.ts';
import { getSpatialX2 } from '../geometry/earth/quadkeys.ts';
import { QuadTree } from './quad-tree.ts';

test('a new bucket brings its ancestors, and unknown keys below it speak for it', () => {
  const tree = new QuadTree();
  tree.add('0231', 'q');
  expect(['0', '02', '023', '0231'].map((key) => tree.getStatus(key))).toEqual(['NB', 'NB', 'NB', 'NL']);
  // 02310 has no node, so the walk stops at 0231, whose key differs. The empty key is the root's
  // own and is found even in an empty tree.
  expect([tree.contains('023'), tree.contains('02310'), tree.contains('')]).toEqual([true, false, true]);

  tree.updateTree('02312', 'LD');
  expect(tree.getStatus('0231')).toBe('LD');
  expect(tree.getCftId('023123')).toBe('0231');
  // Adding a key that has a node replaces its query and status but keeps its children, so 0231
  // stays loaded below it.
  tree.add('023', 'wider');
  tree.updateTree('023', 'LD');
  expect(tree.getCftIds('0231')).toEqual(['023', '0231']);
  expect([tree.getCftId('1'), tree.getCftId('catchAll')]).toEqual([null, 'catchAll']);

  tree.add('0231', 'again');
  expect(tree.getStatus('0231')).toBe('NL');
});

test('a view finds its buckets by their status, and looks past nodes that are none', () => {
  const tree = new QuadTree();
  const statuses = { '0231': 'LD', '02310': 'NL', '0232': 'LG', '0233': 'SP', '3111': 'LD', '31112': 'LD' };
  for (const key of Object.keys(statuses)) tree.add(key, `in ${key}`);
  for (const [key, status] of Object.entries(statuses)) tree.updateTree(key, status as 'LD');
  const view = new Bounds();
  view.setBounds(-102, 30, -100, 31);
  // 3111 lies outside the view, so its child 31112 is never tested. The ancestors 0, 02 and 023
  // are NB and are walked through without a box test.
  expect(tree.getNodesByBBox(view)).toEqual({
    arrayNL: [{ cftid: '02310', query: 'in 02310' }],
    arrayLG: ['0232'],
    arrayLD: ['0231'],
    arraySP: [{ cftid: '0233', query: 'in 0233' }],
  });
  expect(tree.getCftIdArray().map(({ key }) => key)).toEqual(['0231', '31112', '3111']);
});

test('boxes that share an edge meet, whatever form they have', () => {
  const tree = new QuadTree();
  const ring = getSpatialX2('0231')!;
  const box = (xMin: number, xMax: number) => ({ xMin, yMin: 13, xMax, yMax: 14 });
  const rectangle = { getWest: () => -200, getEast: () => ring[0].x, getNorth: () => 14, getSouth: () => 13 };
  expect(tree.intersect(rectangle, ring)).toBe(true);
  expect(tree.intersect(box(-200, ring[0].x - 0.001), ring)).toBe(false);
  // The sums of the edges differ by |1 - 3| = 2 and the widths add up to 1 + 1 = 2, so the boxes
  // just meet.
  expect(tree.intersect(box(0, 1), box(1, 2))).toBe(true);
  expect(tree.intersect(null, ring)).toBe(false);
});
