import { cellsCovering } from './bucket-requests.ts';
import type { QuadTree } from './quad-tree.ts';
import type { BucketsByStatus, ViewBox } from './types.ts';

/** Failed buckets down to this level are asked for again by their quadkeys, without the directory. */
const GETQUERY_VAL = 7;

/** What the tree of buckets can't tell of a view. */
export interface ViewNeeds {
  /** The buckets that are known. */
  known: BucketsByStatus;
  /** Tiles whose buckets the directory has to name. */
  fineCells: string[];
  /** The same for records that lie above those tiles. */
  coarseCells: string[];
  /** Quadkeys whose own records are asked for, without the directory. */
  singleKeys: string[];
}

/** @param dataBoundsMinZoom from this level on the directory knows the buckets */
export function needsOf(
  tree: QuadTree,
  bbox: ViewBox,
  queryLevel: number,
  dataBoundsMinZoom: number,
): ViewNeeds {
  const unknownCells = (level: number) => cellsCovering(bbox, level).filter((cell) => !tree.contains(cell));
  const fineCells = new Set<string>(unknownCells(queryLevel));
  const coarseCells = new Set<string>();
  const singleKeys = new Set<string>();
  if (dataBoundsMinZoom < queryLevel) {
    for (const cell of unknownCells(dataBoundsMinZoom)) coarseCells.add(cell);
    for (let level = 1; level < dataBoundsMinZoom; level++) {
      for (const cell of unknownCells(level)) singleKeys.add(cell);
    }
  }
  const known = tree.getNodesByBBox(bbox);
  for (const { cftid } of known.arraySP) {
    if (cftid.length >= queryLevel) fineCells.add(cftid.slice(0, queryLevel));
    else if (cftid.length > GETQUERY_VAL) coarseCells.add(cftid);
    else singleKeys.add(cftid);
  }
  return { known, fineCells: [...fineCells], coarseCells: [...coarseCells], singleKeys: [...singleKeys] };
}
