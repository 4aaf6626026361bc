import {
  CELL_SIZE,
  CELLS,
  type GridCache,
  type GridCell,
  type GridTile,
  gridIndex,
  gridKey,
} from './utf-grid.ts';

const HIGHLIGHT_COLOR = 'rgba(255,255,0, 0.15)';

/** Which keys of a tile belong to the highlighted feature; the first tile is the one under the pointer. */
type KeyTest = (tile: GridTile, isFirst: boolean) => (key: string) => boolean;

/** Cells are numbered by row and column, counted from the corner of the first tile. */
const MIDDLE = 2 ** 20;
const ROW = 2 ** 21;
const cellNumber = (row: number, column: number) => (row + MIDDLE) * ROW + column + MIDDLE;

/** The neighbours that a cell on a tile's edge leads to, in the order in which they are tried. */
function neighboursOf(row: number, column: number): [across: number, down: number][] {
  const last = CELLS - 1;
  const across = column === 0 ? -1 : column === last ? 1 : 0;
  const down = row === 0 ? -1 : row === last ? 1 : 0;
  const neighbours: [number, number][] = [];
  if (across && down) neighbours.push([across, down]);
  if (column === 0) neighbours.push([-1, 0]);
  if (row === last) neighbours.push([0, 1]);
  if (column === last) neighbours.push([1, 0]);
  if (row === 0) neighbours.push([0, -1]);
  return neighbours;
}

/** The cells of a feature on the tile under the pointer, and on all tiles that it reaches from there. */
export function cellsOfFeature(cache: GridCache, start: GridCell, keyTest: KeyTest): number[] {
  const visited = new Set<string>();
  const cells: number[] = [];
  const scan = (across: number, down: number) => {
    const name = gridKey(start.zoom, start.x + across, start.y + down);
    visited.add(name);
    const tile = cache.get(name);
    if (!tile?.grid) return;
    const belongs = keyTest(tile, across === 0 && down === 0);
    const marked = tile.keys.map((key) => belongs(key));
    for (let row = 0; row < CELLS; row++) {
      const line = tile.grid[row] ?? '';
      for (let column = 0; column < line.length; column++) {
        if (!marked[gridIndex(line.charCodeAt(column))]) continue;
        const next = neighboursOf(row, column).find(
          ([x, y]) => !visited.has(gridKey(start.zoom, start.x + across + x, start.y + down + y)),
        );
        if (next) scan(across + next[0], down + next[1]);
        cells.push(cellNumber(down * CELLS + row, across * CELLS + column));
      }
    }
  };
  scan(0, 0);
  return cells;
}

type Rectangle = [x: number, y: number, width: number, height: number];

/**
 * What is filled between four cells, by which of them belong to the feature: this one, the one to the right, the one
 * below that, and the one below this one. Some reach over to the blocks around, so that the joins are smooth.
 */
const SHAPES: { [pattern: string]: Rectangle[] } = {
  1000: [
    [0, 0, 2, 1],
    [0, 1, 1, 1],
  ],
  1001: [[0, 0, 2, 4]],
  1010: [
    [0, 0, 2, 2],
    [1, 2, 1, 1],
    [2, 1, 1, 1],
    [2, 2, 2, 2],
  ],
  1011: [
    [0, 0, 2, 4],
    [2, 1, 1, 1],
    [2, 2, 2, 2],
    [0, -1, 1, 1],
    [4, 3, 1, 1],
  ],
  1100: [[0, 0, 4, 2]],
  1101: [
    [0, 0, 2, 4],
    [2, 0, 2, 2],
    [2, 2, 1, 1],
    [4, 0, 1, 1],
    [0, 4, 1, 1],
  ],
  1110: [
    [0, 0, 4, 2],
    [1, 2, 1, 1],
    [2, 2, 2, 2],
    [-1, 0, 1, 1],
    [3, 4, 1, 1],
  ],
};

/**
 * Fills the cells on a canvas, the corner of the first tile at the origin. The scale is 1 where a cell measures 4 pixels.
 * Everything is one path, so that nothing is painted twice; whole runs of inner cells are one rectangle.
 */
export function fillCells(
  context: CanvasRenderingContext2D,
  cells: number[],
  origin: { x: number; y: number },
  scale = 1,
): void {
  const marked = new Set(cells);
  const sorted = Float64Array.from(marked).sort();
  const { width, height } = context.canvas;
  context.beginPath();
  const add = (row: number, column: number, [x, y, across, down]: Rectangle) => {
    const left = origin.x + (column * CELL_SIZE + x) * scale;
    const top = origin.y + (row * CELL_SIZE + y) * scale;
    if (left > width || top > height || left + across * scale < 0 || top + down * scale < 0) return;
    context.rect(left, top, across * scale, down * scale);
  };
  for (let i = 0; i < sorted.length; i++) {
    const number = sorted[i];
    const row = Math.floor(number / ROW) - MIDDLE;
    const column = (number % ROW) - MIDDLE;
    const flag = (other: number) => (marked.has(other) ? '1' : '0');
    const patternOf = (cell: number) => `1${flag(cell + 1)}${flag(cell + ROW + 1)}${flag(cell + ROW)}`;
    const pattern = patternOf(number);
    if (pattern !== '1111') {
      for (const rectangle of SHAPES[pattern]) add(row, column, rectangle);
      continue;
    }
    let run = 1;
    while (sorted[i + 1] === number + run && patternOf(number + run) === '1111') {
      run++;
      i++;
    }
    add(row, column, [0, -2, run * CELL_SIZE, CELL_SIZE + 4]);
    add(row, column, [-2, 0, run * CELL_SIZE + 4, CELL_SIZE]);
  }
  context.fillStyle = HIGHLIGHT_COLOR;
  context.fill();
}
