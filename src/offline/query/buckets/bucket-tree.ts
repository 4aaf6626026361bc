import { error as logError, warn } from '../../../foundation/util/log.ts';
import { inLiteral } from '../../../foundation/util/query-text.ts';
import { Bucket } from './bucket.ts';

/** The longest common beginning of two quadkeys. */
function commonTile(one: string, other: string): string {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  return one.slice(0, length);
}

/** A tile among others. One whose bucket is empty only stands above deeper ones. */
export class BucketTreeNode {
  /** By the next digit of their quadkeys. */
  Children: (BucketTreeNode | null)[] = [null, null, null, null];
  /** A query text that would leave out more tiles than this names its records' tiles one by one. */
  MaxNotLike = 4;

  constructor(readonly Bucket: Bucket) {}

  HasAllChildren(): boolean {
    return this.Children.every((child) => child !== null && child.Bucket.Count > 0);
  }

  /** Places a deeper tile below this one. */
  AddDescendant(node: BucketTreeNode): void {
    const { StorageId } = this.Bucket;
    const { StorageId: id, Level } = node.Bucket;
    if (Level <= this.Bucket.Level) {
      logError(`Error AddDescendant: node ${id} is a sibling or ancestor of ${StorageId}.`);
      return;
    }
    let above: BucketTreeNode = this;
    for (let level = this.Bucket.Level; level < Level - 1; level++) {
      const slot = Number(id[level]);
      above.Children[slot] ??= new BucketTreeNode(new Bucket(id.slice(0, level + 1)));
      above = above.Children[slot];
    }
    const slot = Number(id[Level - 1]);
    const former = above.Children[slot];
    if (former && former.Bucket.Count > 0) {
      logError(`Error AddDescendant: Descendant ${id} already exists under node ${StorageId}`);
      return;
    }
    if (former) node.Children = former.Children;
    above.Children[slot] = node;
  }

  /** The filter that finds the records of this bucket, as long as no further buckets lie below it. */
  Query(): string {
    const { StorageId, IDs } = this.Bucket;
    const leftOut: string[] = [];
    const visit = (node: BucketTreeNode) => {
      if (node.HasAllChildren() && !IDs.has(node.Bucket.StorageId)) {
        leftOut.push(node.Bucket.StorageId);
        return;
      }
      for (const child of node.Children) {
        if (!child) continue;
        if (child.Bucket.Count > 0) leftOut.push(child.Bucket.StorageId);
        else visit(child);
      }
    };
    visit(this);
    if (leftOut.length > this.MaxNotLike) {
      return `_CFTID in (${[...IDs].map((id) => `'${inLiteral(id)}'`).join()})`;
    }
    const others = leftOut.map((id) => ` and _CFTID not like '${inLiteral(id)}%'`);
    return `_CFTID like '${inLiteral(StorageId)}%'${others.join('')}`;
  }
}

/** The buckets so far, by the tiles that they lie in. */
export class BucketTree {
  root: BucketTreeNode | null = null;

  AddBucket(bucket: Bucket): BucketTreeNode {
    const node = new BucketTreeNode(bucket);
    const { root } = this;
    if (!root) this.root = node;
    else if (root.Bucket.StorageId === bucket.StorageId) {
      if (root.Bucket.Count > 0) {
        logError('Should not have gotten here.');
        return node;
      }
      node.Children = root.Children;
      this.root = node;
    } else if (bucket.CanHold(root.Bucket)) {
      node.AddDescendant(root);
      this.root = node;
    } else if (root.Bucket.CanHold(bucket)) root.AddDescendant(node);
    else {
      const tile = commonTile(root.Bucket.StorageId, bucket.StorageId);
      if (!tile) warn('not implemented');
      this.root = new BucketTreeNode(new Bucket(tile));
      this.root.AddDescendant(root);
      this.root.AddDescendant(node);
    }
    return node;
  }
}
