import { type BucketRow, shapeOf } from '../bucket-row.ts';
import { isArea, type ShapeRef } from '../flat-shapes.ts';
import { BoxGrid } from './box-grid.ts';

/** The areas among the rows of a bucket, found by their boxes. */
export class AreaGrid {
  readonly areas: { row: BucketRow; shape: ShapeRef }[] = [];
  /** Rows that aren't areas. */
  readonly others: BucketRow[] = [];
  /** The rules of a style that only draws areas where they lie, so that nothing else has to be known of it. */
  plainRules: object | null = null;
  /** How many rows there were. */
  readonly count: number;
  private readonly grid: BoxGrid;

  constructor(rows: readonly BucketRow[]) {
    this.count = rows.length;
    const boxes: number[] = [];
    for (const row of rows) {
      const shape = shapeOf(row);
      if (!shape) continue;
      if (!isArea(shape.shapes.kinds[shape.index])) {
        this.others.push(row);
        continue;
      }
      this.areas.push({ row, shape });
      boxes.push(...shape.shapes.boxes.subarray(shape.index * 4, shape.index * 4 + 4));
    }
    this.grid = new BoxGrid(Float64Array.from(boxes));
  }

  /** Calls for each area whose box holds the place, in the order of the rows. */
  eachAt(x: number, y: number, visit: (row: BucketRow, shape: ShapeRef) => void): void {
    this.grid.eachAt(x, y, (area) => visit(this.areas[area].row, this.areas[area].shape));
  }
}
