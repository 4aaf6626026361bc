/*
 * Turns a geometry into GeoJSON features, going down through multi-part shapes until each part has
 * a feature of its own.
 */
import { ComplexPolygon, MultiLineString, MultiPolygon } from '../../geometry/multi-part.ts';
import { type GeoJsonFeature, geometryToGeoJSON } from '../../geometry/texts/geojson.ts';
import type { Geometry } from '../../geometry/types.ts';

/** A geometry with all its parts and holes. */
export function featuresOf(geometry: Geometry): GeoJsonFeature[] {
  if (geometry instanceof MultiPolygon) return geometry.superCollection.flatMap(featuresOf);
  if (geometry instanceof MultiLineString) return geometry.lineStringArray.flatMap(featuresOf);
  if (!(geometry instanceof ComplexPolygon)) return [geometryToGeoJSON(geometry)];
  // GeoJSON reads the first ring as the outline and later ones as holes, so the order of the
  // collection must stay.
  const coordinates = geometry.Collection.map(({ points }) => points.map(({ x, y }) => [x, y]));
  return [{ type: 'Feature', geometry: { type: 'Polygon', coordinates } }];
}
