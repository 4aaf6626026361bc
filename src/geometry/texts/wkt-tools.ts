import { Point } from '../point.ts';
import type { PlanePoint } from '../types.ts';

const OPEN = 40;
const CLOSE = 41;
const PLUS = 43;
const COMMA = 44;
const MINUS = 45;
const DOT = 46;
const ZERO = 48;
const BLANK = 32;

/** The powers of ten that a double holds exactly. */
const POWERS_OF_TEN = Array.from({ length: 23 }, (_, power) => Number(`1e${power}`));

/** The numbers of the parentheses being read, and how many they are. One list serves all: reading never nests. */
const numbers: number[] = [];
let count = 0;

function isSeparator(code: number): boolean {
  if (code <= BLANK) return code === BLANK || (code >= 9 && code <= 13);
  return code === COMMA || (code > 127 && /\s/.test(String.fromCharCode(code)));
}

function isTokenEnd(code: number): boolean {
  return (
    code === COMMA ||
    code === BLANK ||
    code === CLOSE ||
    code === OPEN ||
    Number.isNaN(code) ||
    isSeparator(code)
  );
}

/**
 * Hot: every coordinate of every shape that arrives. Reads the numbers from there to the next parenthesis into
 * `numbers` and gives the place of that parenthesis, or the end of the text.
 *
 * A separator right after the opening or before the closing parenthesis counts as an unreadable number. Of three
 * numbers between commas the third is a height, which the client has no use for.
 */
function readNumbers(text: string, from: number): number {
  count = 0;
  let at = from;
  let code = text.charCodeAt(at);
  let sinceComma = 0;
  if (isSeparator(code)) {
    numbers[count++] = Number.NaN;
    while (isSeparator(code)) code = text.charCodeAt(++at);
  }
  while (code !== CLOSE && code !== OPEN && at < text.length) {
    const start = at;
    const isNegative = code === MINUS;
    if (isNegative || code === PLUS) code = text.charCodeAt(++at);
    let digits = 0;
    while (code >= ZERO && code <= ZERO + 9) {
      digits = digits * 10 + (code - ZERO);
      code = text.charCodeAt(++at);
    }
    let decimals = 0;
    if (code === DOT) {
      const dot = at;
      code = text.charCodeAt(++at);
      while (code >= ZERO && code <= ZERO + 9) {
        digits = digits * 10 + (code - ZERO);
        code = text.charCodeAt(++at);
      }
      decimals = at - dot - 1;
    }
    if (
      digits > 0 &&
      digits <= Number.MAX_SAFE_INTEGER &&
      decimals < POWERS_OF_TEN.length &&
      isTokenEnd(code)
    ) {
      // Both are exact, so the one rounding of the division gives the nearest double.
      const value = digits / POWERS_OF_TEN[decimals];
      numbers[count++] = isNegative ? -value : value;
    } else {
      while (!isTokenEnd(code)) code = text.charCodeAt(++at);
      numbers[count++] = Number.parseFloat(text.slice(start, at));
    }
    sinceComma++;

    const tokenEnd = at;
    let isPlaceEnd = code === CLOSE;
    while (isSeparator(code)) {
      if (code === COMMA) isPlaceEnd = true;
      code = text.charCodeAt(++at);
    }
    if (isPlaceEnd) {
      if (sinceComma === 3) count--;
      sinceComma = 0;
    }
    if (code === CLOSE && at > tokenEnd) numbers[count++] = Number.NaN;
  }
  return at;
}

/** The innermost parentheses of a WKT text as lists of points. */
export class PointGroups {
  readonly groups: Point[][];
  /** For each group, the number of the second-level parentheses that hold it: the polygon of a multi-polygon. */
  readonly parts: number[] = [];

  constructor(groups: Point[][] = []) {
    this.groups = groups;
  }
}

/** Reads a WKT text in one pass; a group that doesn't hold pairs of numbers raises an error. */
export function readPointGroups(
  text: string,
  unbounded = false,
  from = 0,
  limit = Number.POSITIVE_INFINITY,
): PointGroups {
  const found = new PointGroups();
  let depth = 0;
  let part = -1;
  let at = text.indexOf('(', from);
  while (at >= 0 && at < text.length) {
    if (text.charCodeAt(at) !== OPEN) {
      if (text.charCodeAt(at) === CLOSE) depth--;
      at++;
      continue;
    }
    depth++;
    if (depth <= 2) part++;
    const start = at + 1;
    at = readNumbers(text, start);
    if (text.charCodeAt(at) !== CLOSE) continue;
    if (count === 0 || count % 2) {
      throw new Error(`unsupported/malformatted wkt format:${text.slice(start, at)}`);
    }
    const points: Point[] = [];
    for (let i = 0; i < count; i += 2) points.push(new Point(numbers[i], numbers[i + 1], unbounded));
    found.groups.push(points);
    found.parts.push(part);
    if (found.groups.length === limit) break;
  }
  return found;
}

/** The text before the first parenthesis, without its first blank. */
export function typeWordOf(text: string): string {
  return text.slice(0, Math.max(0, text.indexOf('('))).replace(' ', '');
}

export function _deleteBlankStringFromArray(texts: readonly string[]): string[] {
  return texts.map((text) => text.trim()).filter((text) => text !== '');
}

/** The type word and the points of the first innermost parentheses, as plain numbers. */
export function getGeoStructFromWkt(text: string): { Type: string; Points: PlanePoint[] } | null {
  const points = /\(([^()]*)\)/.exec(text)?.[1];
  const type = typeWordOf(text ?? '');
  if (!points || !type) return null;
  const pairs = points.split(',').map((place) => {
    const pair = _deleteBlankStringFromArray(place.split(' '));
    if (pair.length !== 2) throw new Error(`unsupported/malformatted wkt format:${points}`);
    return { x: Number.parseFloat(pair[0]), y: Number.parseFloat(pair[1]) };
  });
  return { Type: type, Points: pairs };
}
