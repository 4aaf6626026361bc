import type { PlanePoint } from './types.ts';

/** A straight line between two points; all results are in the points' own units. */
export class LineSegment {
  P0: PlanePoint;
  P1: PlanePoint;

  constructor(p0: PlanePoint, p1: PlanePoint) {
    this.P0 = p0;
    this.P1 = p1;
  }

  length(): number {
    return Math.hypot(this.P1.x - this.P0.x, this.P1.y - this.P0.y);
  }

  /** The direction in radians, counter-clockwise from the x axis. */
  angle(): number {
    return Math.atan2(this.P1.y - this.P0.y, this.P1.x - this.P0.x);
  }

  /** The distance to the nearest point of the segment. */
  distanceToPoint(point: PlanePoint): number {
    const { P0, P1 } = this;
    const dx = P1.x - P0.x;
    const dy = P1.y - P0.y;
    const squaredLength = dx * dx + dy * dy;
    let along = 0;
    if (squaredLength !== 0) {
      along = ((point.x - P0.x) * dx + (point.y - P0.y) * dy) / squaredLength;
      along = Math.min(1, Math.max(0, along));
    }
    return Math.hypot(point.x - (P0.x + along * dx), point.y - (P0.y + along * dy));
  }

  /** Whether the point lies less than the tolerance beside the segment, whose ends are extended by the tolerance. */
  isCloseTo(point: PlanePoint, tolerance: number): boolean {
    const { P0, P1 } = this;
    const px = point.x - P0.x;
    const py = point.y - P0.y;
    const squaredDistance = px * px + py * py;
    const length = this.length();
    if (length < Number.EPSILON) return squaredDistance < tolerance * tolerance;
    const along = ((P1.x - P0.x) * px + (P1.y - P0.y) * py) / length;
    const squaredAcross = squaredDistance - along * along;
    return along >= -tolerance && along <= length + tolerance && squaredAcross < tolerance * tolerance;
  }
}
