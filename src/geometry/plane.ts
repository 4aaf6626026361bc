import type { PlanePoint } from './types.ts';

/** Measures on a plane, in the units of the points. */

export function pathLength(path: readonly PlanePoint[]): number {
  let length = 0;
  for (let i = 1; i < path.length; i++) {
    length += Math.hypot(path[i].x - path[i - 1].x, path[i].y - path[i - 1].y);
  }
  return length;
}

/** The mean of the first so many points. */
export function meanOf(points: readonly PlanePoint[], count: number): PlanePoint {
  let x = 0;
  let y = 0;
  for (let i = 0; i < count; i++) {
    x += points[i].x;
    y += points[i].y;
  }
  return { x: x / count, y: y / count };
}

/**
 * Twice the area of a ring, positive when it runs counter-clockwise. Counted from the first point, which keeps the
 * digits of a small ring far from the origin.
 */
export function doubleRingArea(ring: readonly PlanePoint[]): number {
  let sum = 0;
  for (let i = 1; i < ring.length - 1; i++) {
    const x = ring[i].x - ring[0].x;
    const y = ring[i].y - ring[0].y;
    sum += x * (ring[i + 1].y - ring[0].y) - y * (ring[i + 1].x - ring[0].x);
  }
  return sum;
}

export function ringArea(ring: readonly PlanePoint[]): number {
  return Math.abs(doubleRingArea(ring) / 2);
}

/** One stretch of a horizontal line that lies inside an area. */
export interface Span {
  centre: number;
  width: number;
}

/** Closest height of an edge to a line at which the line counts as running along it. */
const LEAST_TOLERANCE = 1e-8;

/**
 * The stretches of the horizontal line at height y that lie inside the area of the rings (a ring within another is
 * a hole). None when the line runs along an edge, where inside and outside can't be told apart.
 */
export function insideSpans(rings: readonly (readonly PlanePoint[])[], y: number, tolerance = 0): Span[] {
  const near = Math.max(tolerance, LEAST_TOLERANCE);
  const crossings: number[] = [];
  for (const ring of rings) {
    for (let i = 1; i < ring.length; i++) {
      const from = ring[i - 1];
      const to = ring[i];
      if (Math.abs(from.y - y) < near && Math.abs(to.y - y) < near) return [];
      if (from.y <= y !== to.y <= y) {
        crossings.push(from.x + ((y - from.y) * (to.x - from.x)) / (to.y - from.y));
      }
    }
  }
  crossings.sort((a, b) => a - b);
  const spans: Span[] = [];
  for (let i = 1; i < crossings.length; i += 2) {
    const left = crossings[i - 1];
    const right = crossings[i];
    spans.push({ centre: (left + right) / 2, width: right - left });
  }
  return spans;
}

/** The point at height y in the middle of the inside stretch nearest to x; null when the line meets no inside. */
function middleNearest(rings: readonly (readonly PlanePoint[])[], x: number, y: number): PlanePoint | null {
  let nearest: Span | null = null;
  for (const span of insideSpans(rings, y)) {
    if (span.width <= 0) continue;
    if (!nearest || Math.abs(span.centre - x) < Math.abs(nearest.centre - x)) nearest = span;
  }
  return nearest && { x: nearest.centre, y };
}

/**
 * Finds a place inside the rings close to a point that lies outside them: on the horizontal line through the point,
 * else on lines alternately below and above it, at quarters of the way to the lower and upper edge.
 */
export function insidePointNear(
  rings: readonly (readonly PlanePoint[])[],
  point: PlanePoint,
): PlanePoint | null {
  if (!rings.length || rings[0].length < 4) return null;
  let lowest = Number.POSITIVE_INFINITY;
  let highest = Number.NEGATIVE_INFINITY;
  for (const { y } of rings[0]) {
    lowest = Math.min(lowest, y);
    highest = Math.max(highest, y);
  }
  if (!(lowest < point.y && point.y < highest)) return null;

  const heights = [point.y];
  for (let quarter = 1; quarter < 4; quarter++) {
    heights.push(point.y + ((lowest - point.y) * quarter) / 4, point.y + ((highest - point.y) * quarter) / 4);
  }
  for (const y of heights) {
    const inside = middleNearest(rings, point.x, y);
    if (inside) return inside;
  }
  return null;
}

/**
 * Moves a position on the screen back through the rotation of a box, so that it can be compared with the box as it was
 * before. The angle is in degrees, the origin in fractions of the box.
 */
export function getUnrotatedPosition(
  position: PlanePoint,
  topLeft: PlanePoint,
  width: number,
  height: number,
  angle: number,
  origin: PlanePoint = { x: 0.5, y: 0.5 },
): void {
  const centreX = topLeft.x + origin.x * (width - 1);
  const centreY = topLeft.y + origin.y * (height - 1);
  const cosine = Math.cos((angle * Math.PI) / 180);
  const sine = Math.sin((angle * Math.PI) / 180);
  const dx = position.x - centreX;
  const dy = position.y - centreY;
  position.x = centreX + dx * cosine + dy * sine;
  position.y = centreY + dy * cosine - dx * sine;
}
