/*
 * Draws the records of a tile onto a grid of 64 by 64 cells and writes that grid as rows of text.
 * Points are projected through the frame and scaled to cells; areas then fill cells by scan line,
 * while points and lines mark the cells within reach. Both ways write a record's index into one
 * shared array, so the order of the records decides who owns a cell. The finished array is read
 * row by row to tie each character to an entry of the keys.
 */
import type { Row } from '../database.ts';
import { crossingsAt, type Shape } from '../shapes.ts';
import { type Frame, pixelX, pixelY } from './frame.ts';

const CELLS = 64;
const CELL = 256 / CELLS;
/** How far from a point or a line, in cells, it can still be touched. */
const REACH = 2;

/** Which record lies where on a tile: a character for every cell, later records on top. */
export function drawGrid(
  frame: Frame,
  records: { row: Row; shape: Shape }[],
): { grid: string[]; keys: string[]; rows: Row[] } {
  const cells = new Int32Array(CELLS * CELLS).fill(-1);
  records.forEach(({ shape }, index) => {
    const lists = shape.parts.map((part) =>
      part.map((ring) =>
        ring.map((value, i) => (i % 2 ? pixelY(frame, value) : pixelX(frame, value)) / CELL),
      ),
    );
    if (shape.kind === 'area') for (const rings of lists) fillCells(cells, rings, index);
    else for (const [line] of lists) touchCells(cells, line, index);
  });
  // The index -1 of an empty cell takes position 0, which gives a space and the empty first key.
  // The others are numbered as they are met, so a record that is wholly covered gets no key.
  const positions = new Map<number, number>([[-1, 0]]);
  const grid: string[] = [];
  for (let i = 0; i < CELLS; i++) {
    let line = '';
    for (let j = 0; j < CELLS; j++) {
      const index = cells[i * CELLS + j];
      let position = positions.get(index);
      if (position === undefined) {
        position = positions.size;
        positions.set(index, position);
      }
      // The double quote and the backslash are left out of the row of characters.
      let code = position + 32;
      // The second test sees the code after the first shift: position 2 goes from 34 to 35, and
      // position 59 from 91 over 92 to 93.
      if (code >= 34) code++;
      if (code >= 92) code++;
      line += String.fromCodePoint(code);
    }
    grid.push(line);
  }
  const rows = [...positions.keys()].slice(1).map((index) => records[index].row);
  return { grid, keys: ['', ...rows.map((row) => String(row._QEL_ID))], rows };
}

/** Cells whose middle lies inside the rings, line by line. */
function fillCells(cells: Int32Array, rings: number[][], index: number): void {
  let top = Infinity;
  let bottom = -Infinity;
  for (const ring of rings) {
    for (let i = 1; i < ring.length; i += 2) {
      top = Math.min(top, ring[i]);
      bottom = Math.max(bottom, ring[i]);
    }
  }
  for (let row = Math.max(0, Math.floor(top)); row < Math.min(CELLS, Math.ceil(bottom)); row++) {
    const crossings = crossingsAt(rings, row + 0.5);
    for (let i = 0; i + 1 < crossings.length; i += 2) {
      // A column counts by its middle: crossings at 2.3 and 5.6 fill columns 2 to 5, whose middles
      // run from 2.5 to 5.5.
      const from = Math.max(0, Math.ceil(crossings[i] - 0.5));
      const to = Math.min(CELLS - 1, Math.floor(crossings[i + 1] - 0.5));
      for (let column = from; column <= to; column++) cells[row * CELLS + column] = index;
    }
  }
}

function touchCells(cells: Int32Array, line: number[], index: number): void {
  const touch = (x: number, y: number) => {
    for (
      let row = Math.max(0, Math.floor(y - REACH));
      row <= Math.min(CELLS - 1, Math.floor(y + REACH));
      row++
    ) {
      for (
        let column = Math.max(0, Math.floor(x - REACH));
        column <= Math.min(CELLS - 1, Math.floor(x + REACH));
        column++
      ) {
        if (Math.hypot(column + 0.5 - x, row + 0.5 - y) <= REACH) cells[row * CELLS + column] = index;
      }
    }
  };
  if (line.length === 2) touch(line[0], line[1]);
  for (let i = 0; i + 3 < line.length; i += 2) {
    // Steps are at most one cell long until the cap of 4000 is reached. A segment without length
    // gets one step, since 0 / 0 would give no number.
    const steps =
      Math.min(4000, Math.ceil(Math.hypot(line[i + 2] - line[i], line[i + 3] - line[i + 1]))) || 1;
    for (let n = 0; n <= steps; n++) {
      const t = n / steps;
      touch(line[i] + (line[i + 2] - line[i]) * t, line[i + 1] + (line[i + 3] - line[i + 1]) * t);
    }
  }
}
