import type { Box } from '../../geometry/earth/quadkeys.ts';

/** Many boxes, sorted into cells, so that a tap looks at a few of them only. */
export class BoxGrid {
  private readonly extent: Box = { xMin: Infinity, yMin: Infinity, xMax: -Infinity, yMax: -Infinity };
  /** Cells along each side. */
  private readonly side: number;
  /** Cells in one degree. */
  private readonly columns: number;
  private readonly rows: number;
  /** Where the boxes of each cell begin in the list, and behind the last cell its end. */
  private readonly starts: Uint32Array;
  private readonly items: Uint32Array;

  /** @param boxes xMin, yMin, xMax, yMax of one box after the other */
  constructor(private readonly boxes: Float64Array) {
    const { extent } = this;
    for (let i = 0; i < boxes.length; i += 4) {
      extent.xMin = Math.min(extent.xMin, boxes[i]);
      extent.yMin = Math.min(extent.yMin, boxes[i + 1]);
      extent.xMax = Math.max(extent.xMax, boxes[i + 2]);
      extent.yMax = Math.max(extent.yMax, boxes[i + 3]);
    }
    this.side = Math.max(1, Math.ceil(Math.sqrt(boxes.length / 4)));
    this.columns = this.side / (extent.xMax - extent.xMin || 1);
    this.rows = this.side / (extent.yMax - extent.yMin || 1);
    this.starts = new Uint32Array(this.side * this.side + 1);
    this.eachPlace((cell) => this.starts[cell + 1]++);
    for (let cell = 1; cell < this.starts.length; cell++) this.starts[cell] += this.starts[cell - 1];
    this.items = new Uint32Array(this.starts[this.starts.length - 1]);
    const next = this.starts.slice();
    this.eachPlace((cell, box) => {
      this.items[next[cell]++] = box;
    });
  }

  private column(x: number): number {
    return Math.min(this.side - 1, Math.max(0, Math.floor((x - this.extent.xMin) * this.columns)));
  }

  private row(y: number): number {
    return Math.min(this.side - 1, Math.max(0, Math.floor((y - this.extent.yMin) * this.rows)));
  }

  private eachPlace(visit: (cell: number, box: number) => void): void {
    const { boxes, side } = this;
    for (let box = 0; box < boxes.length / 4; box++) {
      const i = box * 4;
      const right = this.column(boxes[i + 2]);
      const top = this.row(boxes[i + 3]);
      for (let y = this.row(boxes[i + 1]); y <= top; y++) {
        for (let x = this.column(boxes[i]); x <= right; x++) visit(y * side + x, box);
      }
    }
  }

  /** Hot: every tap on every layer. Calls with the number of each box that holds the place, in their order. */
  eachAt(x: number, y: number, visit: (box: number) => void): void {
    const { extent, boxes, items, starts } = this;
    if (!(x >= extent.xMin && x <= extent.xMax && y >= extent.yMin && y <= extent.yMax)) return;
    const cell = this.row(y) * this.side + this.column(x);
    const end = starts[cell + 1];
    for (let k = starts[cell]; k < end; k++) {
      const i = items[k] * 4;
      if (x >= boxes[i] && x <= boxes[i + 2] && y >= boxes[i + 1] && y <= boxes[i + 3]) visit(items[k]);
    }
  }
}
