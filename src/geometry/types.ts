import type { Bounds } from './bounds.ts';
import type { Circle } from './circle.ts';
import type { ComplexPolygon, MultiLineString, MultiPolygon } from './multi-part.ts';
import type { Point } from './point.ts';
import type { Polygon } from './polygon.ts';
import type { LineString } from './polyline.ts';

/** A place on a plane: degrees (x the longitude), metres or pixels. */
export interface PlanePoint {
  x: number;
  y: number;
}

/** What a geometry says of itself in `TYPE`; callers dispatch on it. */
export type GeometryType =
  | 'POINT'
  | 'BOUNDS'
  | 'LINESTRING'
  | 'POLYGON'
  | 'CIRCLE'
  | 'COMPLEXPOLYGON'
  | 'MULTIPOLYGON'
  | 'MULTILINESTRING';

export type Geometry =
  Point | Bounds | Circle | LineString | Polygon | ComplexPolygon | MultiPolygon | MultiLineString;

/** The geometries that cover ground, and so can hold a point. */
export type Area = Bounds | Circle | Polygon;
