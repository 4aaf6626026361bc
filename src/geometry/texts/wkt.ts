import { Circle } from '../circle.ts';
import { ComplexPolygon, MultiLineString, MultiPolygon } from '../multi-part.ts';
import type { Point } from '../point.ts';
import { Polygon } from '../polygon.ts';
import { LineString } from '../polyline.ts';
import type { Geometry } from '../types.ts';
import { readPointGroups, typeWordOf } from './wkt-tools.ts';

/**
 * Reads a WKT text into a geometry. It never fails: what it can't read gives null, which callers take as "no
 * geometry". Of a collection it gives the largest polygon.
 */
export function readWkt(text: string | null | undefined, unbounded = false): Geometry | null {
  if (typeof text !== 'string') return null;
  try {
    return readGeometry(text, unbounded);
  } catch {
    return null;
  }
}

function readGeometry(text: string, unbounded: boolean): Geometry | null {
  const type = typeWordOf(text);
  switch (type) {
    case 'POINT': {
      const points = firstGroup(text, unbounded);
      return points.length === 1 ? points[0] : null;
    }
    case 'LINESTRING': {
      const points = firstGroup(text, unbounded);
      return points.length >= 2 ? new LineString(points) : null;
    }
    case 'CIRCLE': {
      const points = firstGroup(text, unbounded);
      return points.length >= 2 ? new Circle(points) : null;
    }
    case 'POLYGON': {
      const found = readPointGroups(text, unbounded);
      if (!(found.groups[0]?.length >= 2)) return null;
      return found.groups.length > 1 ? new ComplexPolygon(found, unbounded) : new Polygon(found.groups[0]);
    }
    case 'MULTIPOLYGON': {
      const found = readPointGroups(text, unbounded);
      return found.groups[0]?.length >= 2 ? new MultiPolygon(found, unbounded) : null;
    }
    case 'MULTILINESTRING':
      return new MultiLineString(readPointGroups(text, unbounded));
    case 'GEOMETRYCOLLECTION':
      return largestPolygon(text, unbounded);
    default:
      return null;
  }
}

function firstGroup(text: string, unbounded: boolean): Point[] {
  return readPointGroups(text, unbounded, 0, 1).groups[0] ?? [];
}

/** The largest polygon or multi-polygon of a collection; null when there is none or one of them is unreadable. */
function largestPolygon(text: string, unbounded: boolean): Geometry | null {
  const memberStart = /(?:MULTI)?POLYGON ?\( ?\(/g;
  let largest: Polygon | null = null;
  let largestArea = 0;
  for (let start = memberStart.exec(text); start; start = memberStart.exec(text)) {
    const end = closingParenthesis(text, text.indexOf('(', start.index));
    const member = readWkt(text.slice(start.index, end), unbounded) as Polygon | null;
    if (!member) return null;
    const area = member.getArea();
    if (!largest || area > largestArea) {
      largest = member;
      largestArea = area;
    }
    memberStart.lastIndex = end;
  }
  return largest;
}

/** The place after the parenthesis that closes the one there. */
function closingParenthesis(text: string, open: number): number {
  let depth = 0;
  for (let i = open; i < text.length; i++) {
    if (text[i] === '(') depth++;
    else if (text[i] === ')' && --depth === 0) return i + 1;
  }
  return text.length;
}
