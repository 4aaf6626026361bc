/*
 * Holds a rectangle as four limits and answers questions about containment, overlap and size from
 * them. The limits are undefined until the constructor, `setBounds` or `extend` sets them, and
 * comparisons with undefined are false, so a box without limits contains and intersects nothing.
 * Corners and rings are built anew from the limits on each request, so changing the returned
 * points doesn't move the box.
 */
import { type Handle, HandleMaker } from './handles.ts';
import { Point, pointsText } from './point.ts';
import type { GeometryType } from './types.ts';

/** An axis-aligned box. Made from no points it has no limits until somebody sets them, and touches nothing. */
export class Bounds {
  static readonly TYPE: GeometryType = 'BOUNDS';

  TYPE: GeometryType = 'BOUNDS';
  xMin!: number;
  yMin!: number;
  xMax!: number;
  yMax!: number;
  /**
   * Taken from the first point alone and handed on to every corner this box makes.
   */
  unbounded = false;

  constructor(points?: readonly Point[] | null) {
    if (!points?.length) return;
    this.unbounded = points[0].unbounded;
    this.setBounds(points[0].x, points[0].y, points[0].x, points[0].y);
    // Points (3, 1) and (1, 4) start the box at 3, 1, 3, 1 and end with x from 1 to 3 and y from 1
    // to 4.
    for (const point of points) this.extend(point);
  }

  getServerGeoType(): number {
    return 3;
  }

  /**
   * Stores the limits as given. The other methods count on each minimum not exceeding its maximum,
   * so the caller has to keep that order.
   */
  setBounds(xMin: number, yMin: number, xMax: number, yMax: number): void {
    this.xMin = xMin;
    this.yMin = yMin;
    this.xMax = xMax;
    this.yMax = yMax;
  }

  private corner(x: number, y: number): Point {
    return new Point(x, y, this.unbounded);
  }

  /**
   * One limit speaks for all four, because `setBounds` assigns them together.
   */
  private hasLimits(): boolean {
    return this.xMin !== undefined;
  }

  min(): Point {
    return this.getSouthWest();
  }

  getMin(): Point {
    return this.getSouthWest();
  }

  max(): Point {
    return this.getNorthEast();
  }

  getMax(): Point {
    return this.getNorthEast();
  }

  getSouthWest(): Point {
    return this.corner(this.xMin, this.yMin);
  }

  getSouthEast(): Point {
    return this.corner(this.xMax, this.yMin);
  }

  getNorthEast(): Point {
    return this.corner(this.xMax, this.yMax);
  }

  getNorthWest(): Point {
    return this.corner(this.xMin, this.yMax);
  }

  /**
   * Compares exactly, without tolerance. Two boxes without limits are equal too.
   */
  equals(bounds: Bounds): boolean {
    return (
      this.xMin === bounds.xMin &&
      this.yMin === bounds.yMin &&
      this.xMax === bounds.xMax &&
      this.yMax === bounds.yMax
    );
  }

  /**
   * Points on the edge are inside.
   */
  contains(point: { x: number; y: number }): boolean {
    return this.xMin <= point.x && point.x <= this.xMax && this.yMin <= point.y && point.y <= this.yMax;
  }

  containsBounds(bounds: Bounds): boolean {
    return (
      this.xMin <= bounds.xMin &&
      bounds.xMax <= this.xMax &&
      this.yMin <= bounds.yMin &&
      bounds.yMax <= this.yMax
    );
  }

  /** Boxes that only touch intersect. */
  intersects(bounds: Bounds): boolean {
    return (
      this.xMin <= bounds.xMax &&
      bounds.xMin <= this.xMax &&
      this.yMin <= bounds.yMax &&
      bounds.yMin <= this.yMax
    );
  }

  /** Grows the box until it holds the point. */
  extend(point: { x: number; y: number }): void {
    // Without this step the comparisons below would all be false against undefined limits, and the
    // box would never get any.
    if (!this.hasLimits()) this.setBounds(point.x, point.y, point.x, point.y);
    if (point.x > this.xMax) this.xMax = point.x;
    else if (point.x < this.xMin) this.xMin = point.x;
    if (point.y > this.yMax) this.yMax = point.y;
    else if (point.y < this.yMin) this.yMin = point.y;
  }

  /** The overlap; without one, the box whose limits are all 0. */
  intersection(bounds: Bounds): Bounds {
    // Two boxes that touch only at the origin give the same result, so ask `intersects` first
    // where the difference matters.
    if (!this.intersects(bounds)) return new Bounds([new Point(0, 0)]);
    // The larger minimum and the smaller maximum bound the overlap: x from 0 to 4 and from 3 to 6
    // leaves 3 to 4.
    return new Bounds([
      this.corner(Math.max(this.xMin, bounds.xMin), Math.max(this.yMin, bounds.yMin)),
      this.corner(Math.min(this.xMax, bounds.xMax), Math.min(this.yMax, bounds.yMax)),
    ]);
  }

  /** Width and height. */
  toSpan(): Point {
    // A size is not a position: a box from -170 to 170 is 340 wide. The flag is therefore set
    // whatever the box's own says.
    return new Point(this.xMax - this.xMin, this.yMax - this.yMin, true);
  }

  isValidLat(): boolean {
    return this.yMin >= -90 && this.yMax <= 90;
  }

  isValidLng(): boolean {
    return this.xMin >= -180 && this.xMax <= 180;
  }

  /** A box without width or height counts as empty. */
  isEmpty(): boolean {
    // The negated form matters: with undefined limits the inner test is false, so a box without
    // limits is empty as well. Turning it into `>=` comparisons would lose that.
    return !(this.xMin < this.xMax && this.yMin < this.yMax);
  }

  getCenter(): Point {
    return new Point((this.xMin + this.xMax) / 2, (this.yMin + this.yMax) / 2, true);
  }

  /** New corner points as a closed ring, clockwise from the north-west. */
  getPoints(): Point[] {
    if (!this.hasLimits()) return [];
    return [
      this.getNorthWest(),
      this.getNorthEast(),
      this.getSouthEast(),
      this.getSouthWest(),
      this.getNorthWest(),
    ];
  }

  get points(): Point[] {
    return this.getPoints();
  }

  getClone(): this {
    // Going through the constructor keeps the class of the copy, so a subclass must accept a list
    // of points as its first argument. Two opposite corners are enough to restore all four limits.
    const Class = this.constructor as new (points?: Point[]) => this;
    return this.hasLimits() ? new Class([this.getSouthWest(), this.getNorthEast()]) : new Class();
  }

  /** This very box: moving the result moves the box. */
  getBounds(): this {
    return this;
  }

  getHandles(): Handle[] {
    if (!HandleMaker.isAvailable()) return [];
    const maker = new HandleMaker();
    // The ring's fifth point repeats the first and is cut off, so each corner gets one handle: 0
    // is north-west, then clockwise to 3 in the south-west.
    for (const [i, corner] of this.getPoints().slice(0, 4).entries()) maker.vertex(i, corner);
    maker.whole(this.getClone());
    return maker.handles;
  }

  toString(): string {
    return `POLYGON((${pointsText(this.getPoints())}))`;
  }
}
