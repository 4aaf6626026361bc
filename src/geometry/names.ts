/*
 * Registers the geometry classes and functions through publishAll and publishGlobal, under dotted
 * names such as Qel.Core.Geometry or as globals. Each object key is the published name, so
 * renaming an import written in shorthand also renames what callers see. Importing the buffer
 * functions does not load the planar library; that takes a finished loadPlanarLibrary().
 */
import { publishAll, publishGlobal } from '../foundation/names/names.ts';
import { Bounds } from './bounds.ts';
import { Circle } from './circle.ts';
import { cftidIndex } from './earth/cftid-index.ts';
import { latLongToMercator, mercatorToLatLong } from './earth/mercator.ts';
import { getFit, getSpatialX2, latLongToPix, pixToLatLong, quadkeyOf } from './earth/quadkeys.ts';
import { distanceBetweenLatLongs, getPointFromDistance, Point3D } from './earth/sphere.ts';
import { LineSegment } from './line-segment.ts';
import { ComplexPolygon, MultiLineString, MultiPolygon } from './multi-part.ts';
import { addBuffer, buffer, DistanceUnit } from './planar/buffers.ts';
import { createPlexaGeom } from './planar/planar.ts';
import { getUnrotatedPosition } from './plane.ts';
import { Point } from './point.ts';
import { NPointPolygon, Polygon } from './polygon.ts';
import { LineString, Polyline } from './polyline.ts';
import { geoJsonGeomToWKT, geometryToGeoJSON } from './texts/geojson.ts';
import { readWkt } from './texts/wkt.ts';
import { _deleteBlankStringFromArray, getGeoStructFromWkt } from './texts/wkt-tools.ts';

// ComplexPolygon, MultiPolygon and MultiLineString are entered under two spellings that refer to
// the same class, so instanceof agrees through either.
publishAll('Qel.Core.Geometry', {
  Point,
  Bounds,
  Polyline,
  LineString,
  Polygon,
  NPointPolygon,
  Circle,
  Point3D,
  ComplexPolygon,
  complexPolygon: ComplexPolygon,
  MultiPolygon,
  multiPolygon: MultiPolygon,
  MultiLineString,
  multiLineString: MultiLineString,
  LineSegment,
  parseWKT: readWkt,
  distanceBetweenLatLongs,
  geoJsonGeomToWKT,
  getUnrotatedPosition,
  LatLongToMercator: latLongToMercator,
  MercatorToLatLong: mercatorToLatLong,
});

publishAll('Qel.Core.WktTools', { getGeoStructFromWkt, _deleteBlankStringFromArray });

publishAll('Qel.Core.Tier2.GeoUtils', { DistanceUnit, Buffer: buffer });

// Until the planar library is loaded, createPlexaGeom throws unless it is given a factory, and
// addBuffer throws for a line it has to widen; around a Point addBuffer works without it.
publishAll('Qel.Util', {
  createPlexaGeom,
  addBuffer,
  GetPointFromDistance: getPointFromDistance,
  GeometryToGeoJSON: geometryToGeoJSON,
  getSpatialX2,
  latLongToPix,
  pixToLatLong,
  tileXYToQuadKey: quadkeyOf,
  getFit,
  cftidIndex,
});

publishGlobal('WKT', readWkt);
publishGlobal('distanceBetweenLatLongs', distanceBetweenLatLongs);
publishGlobal('geoJsonGeomToWKT', geoJsonGeomToWKT);
