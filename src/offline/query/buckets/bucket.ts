/** Records of a tile that are fetched together. */
export class Bucket {
  /** The distinct quadkeys of the records. */
  IDs: Set<string>;
  Count: number;

  constructor(
    /** The quadkey of the tile. */
    readonly StorageId: string,
    id?: string | null,
    count?: number | string | null,
  ) {
    this.IDs = new Set(id == null ? [] : [id]);
    this.Count = Number.parseInt(String(count), 10) || 0;
  }

  get Level(): number {
    return this.StorageId.length;
  }

  /** Takes in one record of that quadkey, or all of another bucket, which is of no use afterwards. */
  Add(added: string | Bucket): void {
    if (typeof added === 'string') {
      this.IDs.add(added);
      this.Count++;
      return;
    }
    // Records climb through many tiles on their way, most of which hold nothing yet.
    if (this.IDs.size === 0) this.IDs = added.IDs;
    else for (const id of added.IDs) this.IDs.add(id);
    this.Count += added.Count;
  }

  CanHold(other: string | Bucket): boolean {
    return (typeof other === 'string' ? other : other.StorageId).startsWith(this.StorageId);
  }

  IsParentOf(other: Bucket): boolean {
    return other.Level === this.Level + 1 && this.CanHold(other);
  }

  CreateParent(): Bucket | null {
    return this.Level > 1 ? new Bucket(this.StorageId.slice(0, -1)) : null;
  }

  CompareTo(other?: Bucket | null): -1 | 0 | 1 {
    if (!other || this.StorageId > other.StorageId) return 1;
    return this.StorageId < other.StorageId ? -1 : 0;
  }
}

const USUAL_SIZE = 50;
const USUAL_LEVEL = 12;

const numberOr = (value: unknown, usual: number) => {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? usual : number;
};

/**
 * Groups records into buckets. They come in descending order of their quadkeys, so those of a tile follow all that lie
 * deeper in it. Each goes into the deepest tile on its way that then holds enough of them.
 */
export class BucketGenerator {
  private readonly minBucketSize: number;
  private readonly minCftidLevel: number;
  /** The tiles that may still get records, the deepest last. */
  private readonly open: Bucket[] = [];

  constructor(minBucketSize?: unknown, minCftidLevel?: unknown) {
    this.minBucketSize = numberOr(minBucketSize, USUAL_SIZE);
    this.minCftidLevel = numberOr(minCftidLevel, USUAL_LEVEL);
  }

  private isFull(bucket: Bucket): boolean {
    return bucket.Count >= this.minBucketSize || bucket.Level === this.minCftidLevel;
  }

  private get top(): Bucket | undefined {
    return this.open.at(-1);
  }

  ProcessCftid(cftid: string): Bucket[] {
    return this.ProcessBucket(new Bucket(cftid, cftid, 1));
  }

  /** Gives the buckets that are complete now. */
  ProcessBucket(bucket: Bucket): Bucket[] {
    const completed: Bucket[] = [];
    while (this.top && !this.top.CanHold(bucket)) {
      const last = this.open.pop()!;
      const full = this.isFull(last) ? last : this.climb(last, bucket);
      if (full) completed.push(full);
    }
    if (this.top?.StorageId === bucket.StorageId) this.top.Add(bucket);
    else if (bucket.Level >= this.minCftidLevel) this.open.push(bucket);
    return completed;
  }

  /** Puts too few records into the tile above theirs. Gives that one when it holds enough by that, and nothing else can come. */
  private climb(bucket: Bucket, next: Bucket): Bucket | null {
    const parent = this.top?.IsParentOf(bucket) ? this.open.pop()! : bucket.CreateParent();
    if (!parent) return bucket;
    parent.Add(bucket);
    while (this.top && parent.CanHold(this.top)) parent.Add(this.open.pop()!);
    if (this.isFull(parent) && !parent.CanHold(next)) return parent;
    this.open.push(parent);
    return null;
  }

  /** Gives the buckets that were open after the last record. */
  End(): Bucket[] {
    const completed = this.ProcessBucket(new Bucket('0'));
    return [...completed, ...this.open.splice(0).filter(({ Count }) => Count > 0)];
  }
}
