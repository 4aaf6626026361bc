import { steadyTime } from '../foundation/util/steady-time.ts';
import { type Box, getSpatialX2, grownBoxOfQuadkey } from '../geometry/earth/quadkeys.ts';
import type { PlanePoint } from '../geometry/types.ts';
import { type BucketsByStatus, CATCH_ALL } from './types.ts';

/**
 * What is known of a bucket: "NB" nothing to load, "NL" known and not loaded, "LG" loading, "LD" loaded and cached,
 * "SP" the service failed to tell.
 */
export type BucketStatus = 'NB' | 'NL' | 'LG' | 'LD' | 'SP';

/** One quadkey of the tree. */
export class BucketNode {
  _children: { [digit: string]: BucketNode } = Object.create(null);
  _status: BucketStatus = 'NB';
  /** The query text that gives the bucket's records. */
  _query: string | null = null;
  /** When it was last in a view, in milliseconds since 1970. */
  _timestamp = steadyTime();
  /** The ground that its records may reach into; null for a key that is no place. */
  private box: Box | null | undefined;

  constructor(readonly _cftId: string) {}

  getBox(): Box | null {
    if (this.box === undefined) {
      this.box = getSpatialX2(this._cftId) ? grownBoxOfQuadkey(this._cftId) : null;
    }
    return this.box;
  }

  /** Whether its records may lie in that box. */
  meets(view: Box): boolean {
    const box = this.getBox();
    return box !== null && boxesMeet(view, box);
  }
}

/** A rectangle of the map control. */
interface ControlRectangle {
  getWest(): number;
  getNorth(): number;
  getEast(): number;
  getSouth(): number;
}

/** A box, or a ring whose second point is the lower right corner and whose fourth is the upper left one. */
export type AnyBox = Box | ControlRectangle | readonly PlanePoint[];

function boxOf(any: AnyBox): Box {
  if ('xMin' in any) return any;
  if ('getWest' in any) {
    return { xMin: any.getWest(), yMin: any.getSouth(), xMax: any.getEast(), yMax: any.getNorth() };
  }
  return { xMin: any[3].x, yMin: any[1].y, xMax: any[1].x, yMax: any[3].y };
}

/** Boxes that only touch meet. */
function boxesMeet(a: Box, b: Box): boolean {
  return (
    Math.abs(a.xMin + a.xMax - (b.xMin + b.xMax)) <= a.xMax - a.xMin + (b.xMax - b.xMin) &&
    Math.abs(a.yMin + a.yMax - (b.yMin + b.yMax)) <= a.yMax - a.yMin + (b.yMax - b.yMin)
  );
}

/** Keeps the status of every bucket by its quadkey, one node a digit. */
export class QuadTree {
  /** What `getCftIdArray` gave last. */
  arrayofIDS: { key: string; value: number }[] = [];
  private readonly root = new BucketNode('');

  /** The node of a key, or the deepest one on the way to it. */
  getNode(key: string): BucketNode {
    let node = this.root;
    for (const digit of key) {
      const child = node._children[digit];
      if (!child) break;
      node = child;
    }
    return node;
  }

  /** The nodes from the first digit of a key on, as far as they exist. */
  private pathTo(key: string): BucketNode[] {
    const path: BucketNode[] = [];
    let node: BucketNode | undefined = this.root;
    for (const digit of key) {
      node = node._children[digit];
      if (!node) break;
      path.push(node);
    }
    return path;
  }

  /** Makes the bucket known with its query text, whatever was known of it. */
  add(key: string, query: string | null): void {
    let node = this.root;
    for (const digit of key) {
      node._children[digit] ??= new BucketNode(node._cftId + digit);
      node = node._children[digit];
    }
    node._query = query;
    node._status = 'NL';
  }

  contains(key: string): boolean {
    return this.getNode(key)._cftId === key;
  }

  /** The deepest loaded bucket that holds the key. */
  getCftId(key: string): string | null {
    return this.getCftIds(key).at(-1) ?? null;
  }

  /** All loaded buckets that hold the key, the largest first. */
  getCftIds(key: string): string[] {
    if (key === CATCH_ALL) return [CATCH_ALL];
    return this.pathTo(key)
      .filter((node) => node._status === 'LD')
      .map((node) => node._cftId);
  }

  getStatus(key: string): BucketStatus {
    return this.getNode(key)._status;
  }

  /** Also for a key that has no node: then its deepest ancestor takes the status. */
  updateTree(key: string, status: BucketStatus): void {
    this.getNode(key)._status = status;
  }

  updateTime(key: string, time: number): void {
    this.getNode(key)._timestamp = time;
  }

  /** The loaded buckets with their time stamps, each after those within it. */
  getCftIdArray(): { key: string; value: number }[] {
    const found: { key: string; value: number }[] = [];
    const visit = (node: BucketNode) => {
      for (const digit in node._children) visit(node._children[digit]);
      if (node._status === 'LD' && node !== this.root) {
        found.push({ key: node._cftId, value: node._timestamp });
      }
    };
    visit(this.root);
    this.arrayofIDS = found;
    return found;
  }

  /** Sorts the buckets whose records may lie in the box. Below a bucket that lies outside, all do. */
  getNodesByBBox(bbox: AnyBox, _timeType?: unknown): BucketsByStatus {
    const found: BucketsByStatus = { arrayNL: [], arrayLG: [], arrayLD: [], arraySP: [] };
    const view = bbox && boxOf(bbox);
    const visit = (node: BucketNode) => {
      if (node._status !== 'NB') {
        if (!view || !node.meets(view)) return;
        report(node, found);
      }
      visitChildren(node);
    };
    const visitChildren = (node: BucketNode) => {
      for (const digit in node._children) visit(node._children[digit]);
    };
    visitChildren(this.root);
    return found;
  }

  intersect(one: AnyBox | null | undefined, other: AnyBox | null | undefined): boolean {
    return Boolean(one && other) && boxesMeet(boxOf(one!), boxOf(other!));
  }
}

function report({ _cftId: cftid, _query: query, _status }: BucketNode, found: BucketsByStatus): void {
  switch (_status) {
    case 'NB':
      break;
    case 'NL':
      found.arrayNL.push({ cftid, query });
      break;
    case 'LG':
      found.arrayLG.push(cftid);
      break;
    case 'LD':
      found.arrayLD.push(cftid);
      break;
    case 'SP':
      found.arraySP.push({ cftid, query });
      break;
  }
}
