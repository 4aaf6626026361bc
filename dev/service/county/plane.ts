/**
 * Flat geometry in metres for laying out land. Every piece of land is convex while it is cut up: then a cut is one
 * pass over its corners and can't fail. Rings are x, y, x, y, ... without repeating the first corner.
 */
export type Ring = number[];

/** The part of the ring on the side to which the normal points, seen from a point on the line. */
export function cutRing(ring: Ring, px: number, py: number, nx: number, ny: number): Ring {
  const kept: Ring = [];
  const count = ring.length;
  let ax = ring[count - 2];
  let ay = ring[count - 1];
  let a = (ax - px) * nx + (ay - py) * ny;
  for (let i = 0; i < count; i += 2) {
    const bx = ring[i];
    const by = ring[i + 1];
    const b = (bx - px) * nx + (by - py) * ny;
    if (a >= 0 !== b >= 0) {
      const t = a / (a - b);
      kept.push(ax + (bx - ax) * t, ay + (by - ay) * t);
    }
    if (b >= 0) kept.push(bx, by);
    ax = bx;
    ay = by;
    a = b;
  }
  return kept.length < 6 ? [] : kept;
}

/** Where a line through a point runs inside the ring, as ax, ay, bx, by; nothing when it misses. */
export function chordOf(ring: Ring, px: number, py: number, dx: number, dy: number): number[] | null {
  let low = Infinity;
  let high = -Infinity;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const a = (ring[j] - px) * -dy + (ring[j + 1] - py) * dx;
    const b = (ring[i] - px) * -dy + (ring[i + 1] - py) * dx;
    if (a >= 0 === b >= 0) continue;
    const t = a / (a - b);
    const along =
      (ring[j] + (ring[i] - ring[j]) * t - px) * dx +
      (ring[j + 1] + (ring[i + 1] - ring[j + 1]) * t - py) * dy;
    low = Math.min(low, along);
    high = Math.max(high, along);
  }
  return high > low ? [px + dx * low, py + dy * low, px + dx * high, py + dy * high] : null;
}

export function ringArea(ring: Ring): number {
  let sum = 0;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    sum += ring[j] * ring[i + 1] - ring[i] * ring[j + 1];
  }
  return Math.abs(sum / 2);
}

export function middleOf(ring: Ring): [number, number] {
  let x = 0;
  let y = 0;
  for (let i = 0; i < ring.length; i += 2) {
    x += ring[i];
    y += ring[i + 1];
  }
  return [(x * 2) / ring.length, (y * 2) / ring.length];
}

/** The tightest box around a ring: middle, direction of its long side, length and width. */
export interface Frame {
  x: number;
  y: number;
  dx: number;
  dy: number;
  length: number;
  width: number;
}

export function frameOf(ring: Ring): Frame {
  let best: Frame | null = null;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const side = Math.hypot(ring[i] - ring[j], ring[i + 1] - ring[j + 1]);
    if (side < 1) continue;
    const dx = (ring[i] - ring[j]) / side;
    const dy = (ring[i + 1] - ring[j + 1]) / side;
    let low = Infinity;
    let high = -Infinity;
    let left = Infinity;
    let right = -Infinity;
    for (let k = 0; k < ring.length; k += 2) {
      const along = ring[k] * dx + ring[k + 1] * dy;
      const across = ring[k + 1] * dx - ring[k] * dy;
      low = Math.min(low, along);
      high = Math.max(high, along);
      left = Math.min(left, across);
      right = Math.max(right, across);
    }
    const length = high - low;
    const width = right - left;
    if (best && best.length * best.width <= length * width) continue;
    const along = (low + high) / 2;
    const across = (left + right) / 2;
    const x = along * dx - across * dy;
    const y = along * dy + across * dx;
    best =
      length >= width
        ? { x, y, dx, dy, length, width }
        : { x, y, dx: -dy, dy: dx, length: width, width: length };
  }
  const [x, y] = middleOf(ring);
  return best ?? { x, y, dx: 1, dy: 0, length: 0, width: 0 };
}

/** Distance from a point to a ring; 0 inside. */
export function distanceToRing(ring: Ring, px: number, py: number): number {
  let inside = false;
  let nearest = Infinity;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const ax = ring[j];
    const ay = ring[j + 1];
    const dx = ring[i] - ax;
    const dy = ring[i + 1] - ay;
    if (ring[i + 1] > py !== ay > py && px < (-dx * (py - ring[i + 1])) / (ay - ring[i + 1]) + ring[i])
      inside = !inside;
    const t = Math.min(1, Math.max(0, ((px - ax) * dx + (py - ay) * dy) / (dx * dx + dy * dy || 1)));
    nearest = Math.min(nearest, Math.hypot(px - ax - dx * t, py - ay - dy * t));
  }
  return inside ? 0 : nearest;
}

/** The ring in the other direction, as a hole runs around it. */
export function reversed(ring: Ring): Ring {
  const turned: Ring = [];
  for (let i = ring.length - 2; i >= 0; i -= 2) turned.push(ring[i], ring[i + 1]);
  return turned;
}

/** Corners rounded off by cutting them twice. */
export function rounded(ring: Ring, times = 2): Ring {
  let result = ring;
  for (let n = 0; n < times; n++) {
    const next: Ring = [];
    for (let i = 0; i < result.length; i += 2) {
      const k = (i + 2) % result.length;
      next.push(
        result[i] * 0.75 + result[k] * 0.25,
        result[i + 1] * 0.75 + result[k + 1] * 0.25,
        result[i] * 0.25 + result[k] * 0.75,
        result[i + 1] * 0.25 + result[k + 1] * 0.75,
      );
    }
    result = next;
  }
  return result;
}

/** The ring shrunk towards its middle. */
export function shrunk(ring: Ring, factor: number): Ring {
  const [x, y] = middleOf(ring);
  return ring.map((value, i) => (i % 2 ? y + (value - y) * factor : x + (value - x) * factor));
}

/** Long sides get corners in between, so that a bend in the land bends them too. */
export function withSteps(line: number[], step: number, isClosed: boolean): number[] {
  const result: number[] = [];
  const last = isClosed ? line.length : line.length - 2;
  for (let i = 0; i < last; i += 2) {
    const k = (i + 2) % line.length;
    const pieces = Math.max(1, Math.round(Math.hypot(line[k] - line[i], line[k + 1] - line[i + 1]) / step));
    for (let n = 0; n < pieces; n++) {
      const t = n / pieces;
      result.push(line[i] + (line[k] - line[i]) * t, line[i + 1] + (line[k + 1] - line[i + 1]) * t);
    }
  }
  if (!isClosed) result.push(line[line.length - 2], line[line.length - 1]);
  return result;
}
