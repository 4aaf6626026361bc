import { Point } from '../../geometry/point.ts';
import type { Geometry } from '../../geometry/types.ts';
import type { BucketCache } from '../bucket-cache.ts';
import type { Bucket } from '../bucket-row.ts';
import { CATCH_ALL } from '../types.ts';
import { BoxGrid } from './box-grid.ts';

/** Where the drawn buckets lie. */
interface Places {
  keys: string[];
  boxes: { xMin: number; yMin: number; xMax: number; yMax: number }[];
  grid: BoxGrid;
}

/** The buckets that the current view has handed out, by their quadkeys and by their places. */
export class DrawnBuckets {
  readonly byKey: { [cftId: string]: Bucket } = Object.create(null);
  /** Made when somebody asks for a position. */
  private places: Places | null = null;

  add(cftId: string, bucket: Bucket): void {
    this.byKey[cftId] = bucket;
    this.places = null;
  }

  /** The buckets that may hold what is drawn at a place, the catch-all last. */
  at(position: Geometry, cache: BucketCache): Bucket[] {
    const found: Bucket[] = [];
    if (position instanceof Point) {
      this.eachAt(position.x, position.y, cache, (bucket) => found.push(bucket));
    } else {
      const { keys, boxes } = this.placesIn(cache);
      const bounds = position.getBounds();
      boxes.forEach((box, i) => {
        const bucket = cache.buckets[keys[i]];
        if (bucket && cache.tree.intersect(bounds, box)) found.push(bucket);
      });
    }
    found.push(cache.catchAll);
    return found;
  }

  /** Hot: every tap. Calls for the buckets at a place in degrees; the catch-all is none of them. */
  eachAt(x: number, y: number, cache: BucketCache, visit: (bucket: Bucket) => void): void {
    const { keys, grid } = this.placesIn(cache);
    grid.eachAt(x, y, (i) => {
      const bucket = cache.buckets[keys[i]];
      if (bucket) visit(bucket);
    });
  }

  private placesIn(cache: BucketCache): Places {
    if (this.places) return this.places;
    const places = Object.keys(this.byKey).flatMap((key) => {
      const box = key === CATCH_ALL ? null : cache.tree.getNode(key).getBox();
      return box ? [{ key, box }] : [];
    });
    const numbers = places.flatMap(({ box: { xMin, yMin, xMax, yMax } }) => [xMin, yMin, xMax, yMax]);
    this.places = {
      keys: places.map(({ key }) => key),
      boxes: places.map(({ box }) => box),
      grid: new BoxGrid(Float64Array.from(numbers)),
    };
    return this.places;
  }
}
