import type { Box } from '../../geometry/earth/quadkeys.ts';
import { type BucketRow, shapeOf } from '../bucket-row.ts';
import { isArea, type ShapeRef } from '../flat-shapes.ts';

/** The areas among the rows of a bucket, sorted into cells, so that a tap looks at a few of them only. */
export class AreaGrid {
  readonly areas: { row: BucketRow; shape: ShapeRef }[] = [];
  /** Rows that aren't areas. */
  readonly others: BucketRow[] = [];
  private readonly extent: Box;
  /** Cells along each side. */
  private readonly side: number;
  /** Where the areas of each cell begin in the list, and behind the last cell its end. */
  private readonly starts: Uint32Array;
  private readonly items: Uint32Array;

  /** The rules of a style that draws areas where they lie. Of such a bucket, a tap elsewhere hits nothing. */
  plainRules: object | null = null;
  /** How many rows there were. */
  readonly count: number;

  constructor(rows: readonly BucketRow[]) {
    this.count = rows.length;
    const extent = { xMin: Infinity, yMin: Infinity, xMax: -Infinity, yMax: -Infinity };
    for (const row of rows) {
      const shape = shapeOf(row);
      if (!shape) continue;
      if (!isArea(shape.shapes.kinds[shape.index])) {
        this.others.push(row);
        continue;
      }
      this.areas.push({ row, shape });
      const { boxes } = shape.shapes;
      const i = shape.index * 4;
      extent.xMin = Math.min(extent.xMin, boxes[i]);
      extent.yMin = Math.min(extent.yMin, boxes[i + 1]);
      extent.xMax = Math.max(extent.xMax, boxes[i + 2]);
      extent.yMax = Math.max(extent.yMax, boxes[i + 3]);
    }
    this.extent = extent;
    this.side = Math.max(1, Math.ceil(Math.sqrt(this.areas.length)));
    this.starts = new Uint32Array(this.side * this.side + 1);
    this.eachPlace((cell) => this.starts[cell + 1]++);
    for (let cell = 1; cell < this.starts.length; cell++) this.starts[cell] += this.starts[cell - 1];
    this.items = new Uint32Array(this.starts[this.starts.length - 1]);
    const next = this.starts.slice();
    this.eachPlace((cell, area) => {
      this.items[next[cell]++] = area;
    });
  }

  private cellOf(value: number, from: number, to: number): number {
    return Math.min(this.side - 1, Math.max(0, Math.floor(((value - from) / (to - from || 1)) * this.side)));
  }

  private eachPlace(visit: (cell: number, area: number) => void): void {
    const { xMin, yMin, xMax, yMax } = this.extent;
    this.areas.forEach(({ shape }, area) => {
      const { boxes } = shape.shapes;
      const i = shape.index * 4;
      const right = this.cellOf(boxes[i + 2], xMin, xMax);
      const top = this.cellOf(boxes[i + 3], yMin, yMax);
      for (let y = this.cellOf(boxes[i + 1], yMin, yMax); y <= top; y++) {
        for (let x = this.cellOf(boxes[i], xMin, xMax); x <= right; x++) visit(y * this.side + x, area);
      }
    });
  }

  /** Whether the place lies among the areas at all. */
  reaches(x: number, y: number): boolean {
    const { xMin, yMin, xMax, yMax } = this.extent;
    return x >= xMin && x <= xMax && y >= yMin && y <= yMax;
  }

  /** Calls for each area whose box may hold the place, in the order of the rows. */
  eachAt(x: number, y: number, visit: (row: BucketRow, shape: ShapeRef) => void): void {
    const { xMin, yMin, xMax, yMax } = this.extent;
    if (!this.reaches(x, y)) return;
    const cell = this.cellOf(y, yMin, yMax) * this.side + this.cellOf(x, xMin, xMax);
    for (let i = this.starts[cell]; i < this.starts[cell + 1]; i++) {
      const { row, shape } = this.areas[this.items[i]];
      const { boxes } = shape.shapes;
      const box = shape.index * 4;
      if (x >= boxes[box] && x <= boxes[box + 2] && y >= boxes[box + 1] && y <= boxes[box + 3])
        visit(row, shape);
    }
  }
}
