/** A box on a surface, in its pixels. */
export interface SurfaceBox {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const grown = ({ left, top, right, bottom }: SurfaceBox, by: number): SurfaceBox => ({
  left: left - by,
  top: top - by,
  right: right + by,
  bottom: bottom + by,
});

export const joined = (part: SurfaceBox | null, other: SurfaceBox): SurfaceBox =>
  part
    ? {
        left: Math.min(part.left, other.left),
        top: Math.min(part.top, other.top),
        right: Math.max(part.right, other.right),
        bottom: Math.max(part.bottom, other.bottom),
      }
    : other;

/**
 * The box around the stretches that differ between two outlines with as many points; null when none does. Outlines are pixels,
 * across and down by turns. `starts` are the places at which a further line or ring begins.
 *
 * Hot: every point of a shape, for each frame in which one of them is dragged.
 */
export function changedBox(
  before: Float64Array,
  after: Float64Array,
  starts: ReadonlySet<number>,
): SurfaceBox | null {
  const box = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  const take = (point: number) => {
    for (const outline of [before, after]) {
      const [x, y] = [outline[2 * point], outline[2 * point + 1]];
      box.left = Math.min(box.left, x);
      box.top = Math.min(box.top, y);
      box.right = Math.max(box.right, x);
      box.bottom = Math.max(box.bottom, y);
    }
  };
  const count = after.length / 2;
  for (let first = 0, next = 1; next <= count; next++) {
    if (next < count && !starts.has(next)) continue;
    const last = next - 1;
    for (let point = first; point <= last; point++) {
      const [x, y] = [2 * point, 2 * point + 1];
      if (before[x] === after[x] && before[y] === after[y]) continue;
      take(point);
      // The ground of an area ends where it began.
      take(point === first ? last : point - 1);
      take(point === last ? first : point + 1);
    }
    first = next;
  }
  return box.left <= box.right ? box : null;
}
