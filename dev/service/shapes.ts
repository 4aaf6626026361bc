/** Shapes on the ground: their text form, their box, and how they touch each other. Degrees, x is longitude. */

/** West, south, east, north. */
export type Box = [number, number, number, number];

export interface Shape {
  kind: 'point' | 'line' | 'area';
  /** One entry per part: an area's rings (shell first), or one list of coordinates. All are x, y, x, y, ... */
  parts: number[][][];
  box: Box;
}

const METRES_PER_DEGREE = 111_320;

export function boxOf(parts: number[][][]): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity];
  for (const part of parts) {
    for (const ring of part) {
      for (let i = 0; i < ring.length; i += 2) {
        if (ring[i] < box[0]) box[0] = ring[i];
        if (ring[i] > box[2]) box[2] = ring[i];
        if (ring[i + 1] < box[1]) box[1] = ring[i + 1];
        if (ring[i + 1] > box[3]) box[3] = ring[i + 1];
      }
    }
  }
  return box;
}

export const areaShape = (parts: number[][][]): Shape => ({ kind: 'area', parts, box: boxOf(parts) });
export const lineShape = (line: number[]): Shape => ({ kind: 'line', parts: [[line]], box: boxOf([[line]]) });
export const pointShape = (x: number, y: number): Shape => ({
  kind: 'point',
  parts: [[[x, y]]],
  box: [x, y, x, y],
});

const KINDS: Record<string, Shape['kind']> = {
  POINT: 'point',
  MULTIPOINT: 'point',
  LINESTRING: 'line',
  MULTILINESTRING: 'line',
  POLYGON: 'area',
  MULTIPOLYGON: 'area',
};

/** The shape that a WKT text describes; null when it is none. A third coordinate is left out. */
export function readWkt(text: string | null | undefined): Shape | null {
  const match = /^\s*([a-z]+)\s*Z?\s*(\(.*\))\s*$/is.exec(text ?? '');
  const kind = match && KINDS[match[1].toUpperCase()];
  if (!match || !kind) return null;
  const lists: number[][] = [];
  /** For areas: in which pair of parentheses a ring lies, so that rings find their part. */
  const groups: number[] = [];
  let depth = 0;
  let group = 0;
  for (const token of match[2].match(/[()]|[^()]+/g) ?? []) {
    if (token === '(') depth++;
    else if (token === ')') {
      depth--;
      if (depth === 1) group++;
    } else if (/\d/.test(token)) {
      const list: number[] = [];
      for (const pair of token.split(',')) {
        const numbers = pair.trim().split(/\s+/).map(Number);
        if (pair.trim() === '') continue;
        if (numbers.length < 2 || numbers.some(Number.isNaN)) return null;
        list.push(numbers[0], numbers[1]);
      }
      lists.push(list);
      groups.push(group);
    }
  }
  if (depth !== 0 || lists.length === 0) return null;
  let parts = lists.map((list) => [list]);
  if (kind === 'area') {
    const isMulti = match[1].toUpperCase() === 'MULTIPOLYGON';
    const byGroup = new Map<number, number[][]>();
    lists.forEach((list, i) => {
      const key = isMulti ? groups[i] : 0;
      byGroup.set(key, [...(byGroup.get(key) ?? []), list]);
    });
    parts = [...byGroup.values()];
  } else if (kind === 'point') {
    parts = lists.flatMap((list) => {
      const points: number[][][] = [];
      for (let i = 0; i < list.length; i += 2) points.push([[list[i], list[i + 1]]]);
      return points;
    });
  }
  return { kind, parts, box: boxOf(parts) };
}

/** Seven decimals are a centimetre. */
const degrees = (value: number) => String(Math.round(value * 1e7) / 1e7);

function coordinates(list: number[]): string {
  let text = '';
  for (let i = 0; i < list.length; i += 2) {
    text += `${i ? ',' : ''}${degrees(list[i])} ${degrees(list[i + 1])}`;
  }
  return `(${text})`;
}

export function writeWkt({ kind, parts }: Shape): string {
  const isMulti = parts.length > 1;
  if (kind === 'point') {
    return isMulti
      ? `MULTIPOINT(${parts.map((p) => coordinates(p[0])).join(',')})`
      : `POINT${coordinates(parts[0][0])}`;
  }
  if (kind === 'line') {
    const lines = parts.map((part) => coordinates(part[0])).join(',');
    return isMulti ? `MULTILINESTRING(${lines})` : `LINESTRING${lines}`;
  }
  const polygons = parts.map((rings) => `(${rings.map(coordinates).join(',')})`).join(',');
  return isMulti ? `MULTIPOLYGON(${polygons})` : `POLYGON${polygons}`;
}

/** Type code of a geometry in the data: 1 point, 2 line, 3 area, 5 several lines, 6 several areas. */
export function geometryCode({ kind, parts }: Shape): number {
  if (kind === 'point') return 1;
  if (kind === 'line') return parts.length > 1 ? 5 : 2;
  return parts.length > 1 ? 6 : 3;
}

export const boxesMeet = (a: Box, b: Box) => a[0] <= b[2] && a[2] >= b[0] && a[1] <= b[3] && a[3] >= b[1];

/** Whether the point lies inside the rings taken together: inside a hole is outside. */
export function isInRings(rings: number[][], x: number, y: number): boolean {
  let inside = false;
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
      const yi = ring[i + 1];
      const yj = ring[j + 1];
      if (yi > y !== yj > y && x < ((ring[j] - ring[i]) * (y - yi)) / (yj - yi) + ring[i]) inside = !inside;
    }
  }
  return inside;
}

const contains = (shape: Shape, x: number, y: number) =>
  shape.kind === 'area' && shape.parts.some((rings) => isInRings(rings, x, y));

function distanceToSegment(px: number, py: number, ax: number, ay: number, bx: number, by: number): number {
  const dx = bx - ax;
  const dy = by - ay;
  const length = dx * dx + dy * dy;
  const t = length === 0 ? 0 : Math.min(1, Math.max(0, ((px - ax) * dx + (py - ay) * dy) / length));
  return Math.hypot(px - ax - t * dx, py - ay - t * dy);
}

function segmentsCross(a: number[], i: number, b: number[], j: number): boolean {
  const side = (ox: number, oy: number, px: number, py: number, qx: number, qy: number) =>
    Math.sign((px - ox) * (qy - oy) - (py - oy) * (qx - ox));
  const one = side(a[i], a[i + 1], a[i + 2], a[i + 3], b[j], b[j + 1]);
  const two = side(a[i], a[i + 1], a[i + 2], a[i + 3], b[j + 2], b[j + 3]);
  const three = side(b[j], b[j + 1], b[j + 2], b[j + 3], a[i], a[i + 1]);
  const four = side(b[j], b[j + 1], b[j + 2], b[j + 3], a[i + 2], a[i + 3]);
  return one !== two && three !== four;
}

/** Metres between two shapes; 0 when they touch. Exact enough for a few kilometres. */
export function distanceBetween(a: Shape, b: Shape): number {
  if (a.parts.some((part) => contains(b, part[0][0], part[0][1]))) return 0;
  if (b.parts.some((part) => contains(a, part[0][0], part[0][1]))) return 0;
  // One flat metric for both, so that distances come out in metres.
  const stretch = Math.cos((((a.box[1] + a.box[3]) / 2) * Math.PI) / 180);
  const flat = (shape: Shape) =>
    shape.parts
      .flat()
      .map((list) => list.map((value, i) => value * METRES_PER_DEGREE * (i % 2 ? 1 : stretch)));
  const listsB = flat(b);
  let nearest = Infinity;
  for (const listA of flat(a)) {
    for (const listB of listsB) {
      for (let i = 0; i < listA.length; i += 2) {
        for (let j = 0; j < listB.length; j += 2) {
          const endA = i + 2 < listA.length;
          const endB = j + 2 < listB.length;
          if (endA && endB && segmentsCross(listA, i, listB, j)) return 0;
          if (endB) {
            const d = distanceToSegment(
              listA[i],
              listA[i + 1],
              listB[j],
              listB[j + 1],
              listB[j + 2],
              listB[j + 3],
            );
            nearest = Math.min(nearest, d);
          }
          if (endA) {
            const d = distanceToSegment(
              listB[j],
              listB[j + 1],
              listA[i],
              listA[i + 1],
              listA[i + 2],
              listA[i + 3],
            );
            nearest = Math.min(nearest, d);
          }
          if (!endA && !endB)
            nearest = Math.min(nearest, Math.hypot(listA[i] - listB[j], listA[i + 1] - listB[j + 1]));
        }
      }
    }
  }
  return nearest < 1e-6 ? 0 : nearest;
}

export function isWithin(a: Shape, b: Shape, metres = 0): boolean {
  const room = metres / METRES_PER_DEGREE;
  const wide = room / Math.cos((a.box[1] * Math.PI) / 180);
  const grown: Box = [a.box[0] - wide, a.box[1] - room, a.box[2] + wide, a.box[3] + room];
  return boxesMeet(grown, b.box) && distanceBetween(a, b) <= metres;
}

/** Where a horizontal line enters and leaves the rings, from left to right. */
export function crossingsAt(rings: number[][], y: number): number[] {
  const crossings: number[] = [];
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
      if (ring[i + 1] > y !== ring[j + 1] > y) {
        crossings.push(((ring[j] - ring[i]) * (y - ring[i + 1])) / (ring[j + 1] - ring[i + 1]) + ring[i]);
      }
    }
  }
  return crossings.sort((a, b) => a - b);
}

/** A point inside the first part: the middle of the widest stretch on the middle line. */
export function innerPoint(shape: Shape): [number, number] {
  const first = shape.parts[0];
  if (shape.kind === 'point') return [first[0][0], first[0][1]];
  if (shape.kind === 'line') {
    const { x, y } = middleOf(first[0]);
    return [x, y];
  }
  const [, south, , north] = boxOf([first]);
  const y = south + (north - south) * 0.5001;
  const crossings = crossingsAt(first, y);
  let best = 0;
  for (let i = 0; i + 1 < crossings.length; i += 2) {
    if (crossings[i + 1] - crossings[i] > crossings[best + 1] - crossings[best]) best = i;
  }
  return crossings.length < 2 ? [first[0][0], first[0][1]] : [(crossings[best] + crossings[best + 1]) / 2, y];
}

interface Middle {
  x: number;
  y: number;
  /** Degrees by which a text must be turned clockwise to lie along the line. */
  turn: number;
  /** Metres of the whole line. */
  length: number;
}

/** Half way along a line. */
export function middleOf(line: number[]): Middle {
  const narrowing = Math.cos((line[1] * Math.PI) / 180);
  const lengths: number[] = [];
  for (let i = 0; i + 3 < line.length; i += 2) {
    lengths.push(Math.hypot((line[i + 2] - line[i]) * narrowing, line[i + 3] - line[i + 1]));
  }
  const whole = lengths.reduce((sum, length) => sum + length, 0);
  let left = whole / 2;
  let piece = 0;
  while (piece < lengths.length - 1 && left > lengths[piece]) left -= lengths[piece++];
  const [ax, ay, bx = ax, by = ay] = line.slice(piece * 2, piece * 2 + 4);
  const share = left / lengths[piece] || 0;
  const turn = (-Math.atan2(by - ay, (bx - ax) * narrowing) * 180) / Math.PI;
  // Never upside down.
  const upright = turn > 90 ? turn - 180 : turn <= -90 ? turn + 180 : turn;
  return {
    x: ax + (bx - ax) * share,
    y: ay + (by - ay) * share,
    turn: Math.round(upright),
    length: whole * METRES_PER_DEGREE,
  };
}

/** Square metres of an area. */
export function areaOf(shape: Shape): number {
  if (shape.kind !== 'area') return 0;
  const scale = METRES_PER_DEGREE ** 2 * Math.cos((shape.box[1] * Math.PI) / 180);
  let total = 0;
  for (const rings of shape.parts) {
    rings.forEach((ring, i) => {
      let sum = 0;
      for (let k = 0; k + 3 < ring.length; k += 2) {
        // Relative to the first point: the digits of the degrees would swallow the small differences.
        const ax = ring[k] - ring[0];
        const ay = ring[k + 1] - ring[1];
        sum += ax * (ring[k + 3] - ring[1]) - (ring[k + 2] - ring[0]) * ay;
      }
      total += (i ? -1 : 1) * Math.abs(sum / 2);
    });
  }
  return total * scale;
}

// The tile pyramid: 256 pixels a tile, web mercator.

/** Position in the pyramid, 0 to 1 in both directions, from the north-west. */
export function mercatorY(latitude: number): number {
  const sine = Math.sin((latitude * Math.PI) / 180);
  return 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI);
}

export const mercatorX = (longitude: number) => (longitude + 180) / 360;

export function latitudeAt(y: number): number {
  return (Math.atan(Math.sinh(Math.PI * (1 - 2 * y))) * 180) / Math.PI;
}

/** Column, row and zoom of the tile that a quadkey names. */
export function tileOfQuadkey(quadkey: string): { zoom: number; column: number; row: number } {
  let column = 0;
  let row = 0;
  for (const digit of quadkey) {
    column = column * 2 + (Number(digit) & 1);
    row = row * 2 + (Number(digit) >> 1);
  }
  return { zoom: quadkey.length, column, row };
}

const TILE_WIDTHS = Array.from({ length: 22 }, (_, level) =>
  Number(((2 * Math.PI * 6378137) / 2 ** level).toPrecision(10)),
);

const ECCENTRICITY = Math.sqrt(1 - (6356752.3142 / 6378137) ** 2);

function ellipsoidalY(latitude: number): number {
  const phi = (Math.max(-89.5, Math.min(89.5, latitude)) * Math.PI) / 180;
  const part = ECCENTRICITY * Math.sin(phi);
  const ratio = ((1 - part) / (1 + part)) ** (ECCENTRICITY / 2);
  return -6378137 * Math.log(Math.tan((Math.PI / 2 - phi) / 2) / ratio);
}

/** The bucket of a box: the tile at its middle on the deepest level that is still as wide as the box. */
export function quadkeyOfBox([west, south, east, north]: Box): string {
  const size = Math.max(((east - west) * Math.PI * 6378137) / 180, ellipsoidalY(north) - ellipsoidalY(south));
  let level = 0;
  if (size <= TILE_WIDTHS[1]) {
    level = 21;
    while (level > 1 && TILE_WIDTHS[level] < size) level--;
  }
  let column = Math.floor(mercatorX(west + (east - west) / 2) * 2 ** level);
  let row = Math.floor(mercatorY(south + (north - south) / 2) * 2 ** level);
  let quadkey = '';
  for (let i = 0; i < level; i++) {
    quadkey = (column & 1) + 2 * (row & 1) + quadkey;
    column >>= 1;
    row >>= 1;
  }
  return quadkey;
}
