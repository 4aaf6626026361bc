/*
 * Turns GeoJSON into WKT text and geometry objects into GeoJSON features. The way to WKT follows
 * the nesting of the coordinates, with pairs inside rings inside polygons, and calls itself for
 * collections. The way back starts from the flat list that getPoints gives, so it writes one ring
 * at most.
 */
import type { Geometry } from '../types.ts';

type Pair = number[];

/** What the client reads of a GeoJSON geometry or feature. */
export interface GeoJson {
  type: string | null;
  coordinates?: any;
  geometries?: GeoJson[];
  geometry?: GeoJson;
}

/**
 * A third number is kept, so [1, 2, 3] becomes "1 2 3"; any other length gives empty text.
 */
function pairText(pair: Pair): string {
  return pair.length === 2 || pair.length === 3 ? pair.join(' ') : '';
}

function pairsText(pairs: Pair[]): string {
  return pairs.map(pairText).join(', ');
}

function ringsText(rings: Pair[][]): string {
  return rings.map((ring) => `(${pairsText(ring)})`).join(', ');
}

/** Writes a GeoJSON geometry, or that of a feature, as WKT. */
export function geoJsonGeomToWKT(source: GeoJson): string {
  // A null source or a feature without geometry passes the optional chaining as undefined and ends
  // in the error below.
  const geometry = source?.type === 'Feature' ? source.geometry : source;
  const coordinates = geometry?.coordinates;
  switch (geometry?.type) {
    case 'Point':
      return `POINT (${pairText(coordinates)})`;
    case 'LineString':
      return `LINESTRING (${pairsText(coordinates)})`;
    case 'Polygon':
      return `POLYGON (${ringsText(coordinates)})`;
    case 'MultiPoint':
      return `MULTIPOINT (${pairsText(coordinates)})`;
    case 'MultiPolygon':
      return `MULTIPOLYGON (${coordinates.map((rings: Pair[][]) => `(${ringsText(rings)})`).join(', ')})`;
    case 'MultiLineString':
      return `MULTILINESTRING (${ringsText(coordinates)})`;
    case 'GeometryCollection':
      // Members may be collections themselves, and one unsupported member makes the whole call
      // throw.
      return `GEOMETRYCOLLECTION (${geometry.geometries!.map(geoJsonGeomToWKT).join(', ')})`;
    default:
      throw new Error('stringify requires a valid GeoJSON Feature or geometry object as input');
  }
}

export interface GeoJsonFeature {
  type: 'Feature';
  properties?: Record<string, never>;
  geometry: { type: string | null; coordinates: number[] | Pair[] | Pair[][] };
}

/** Writes a point, a line or an outline as a GeoJSON feature; holes and further parts are left out. */
export function geometryToGeoJSON(geometry?: Geometry | null): GeoJsonFeature {
  // The null type marks a feature without geometry; geoJsonGeomToWKT throws on it.
  if (!geometry) return { type: 'Feature', geometry: { type: null, coordinates: [] } };
  const pairs = geometry.getPoints().map(({ x, y }) => [x, y]);
  switch (geometry.TYPE) {
    case 'POINT':
      return { type: 'Feature', geometry: { type: 'Point', coordinates: pairs[0] } };
    case 'LINESTRING':
      return { type: 'Feature', properties: {}, geometry: { type: 'LineString', coordinates: pairs } };
    default:
      // Everything but a point or a line ends up here as a single ring, closed only if its list of
      // points already is.
      return { type: 'Feature', properties: {}, geometry: { type: 'Polygon', coordinates: [pairs] } };
  }
}
