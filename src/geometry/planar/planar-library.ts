import 'jsts/org/locationtech/jts/monkey.js';
import Coordinate from 'jsts/org/locationtech/jts/geom/Coordinate.js';
import Geometry from 'jsts/org/locationtech/jts/geom/Geometry.js';
import GeometryFactory from 'jsts/org/locationtech/jts/geom/GeometryFactory.js';
import LibraryLineString from 'jsts/org/locationtech/jts/geom/LineString.js';
import LibraryPoint from 'jsts/org/locationtech/jts/geom/Point.js';
import Polygon from 'jsts/org/locationtech/jts/geom/Polygon.js';
import GeoJSONWriter from 'jsts/org/locationtech/jts/io/GeoJSONWriter.js';
import WKTReader from 'jsts/org/locationtech/jts/io/WKTReader.js';
import type { PlanePoint } from '../types.ts';
import type { PlanarFactory, PlanarGeometry } from './planar.ts';

export { Coordinate, GeoJSONWriter, Geometry, GeometryFactory, Polygon, WKTReader };

type LibraryClass = new (coordinates: any, factory: any) => PlanarGeometry;

/**
 * The class with a constructor that also takes plain coordinates when it is given a factory. What it makes are
 * instances of the library's own class, and the library keeps its constructor.
 */
function acceptingPlainCoordinates(Class: LibraryClass): LibraryClass {
  function Accepting(coordinates: unknown, factory?: any): PlanarGeometry {
    const plain = coordinates instanceof Coordinate ? [coordinates] : coordinates;
    const sequence =
      factory && Array.isArray(plain) ? factory.getCoordinateSequenceFactory().create(plain) : coordinates;
    return new Class(sequence, factory);
  }
  Accepting.prototype = Class.prototype;
  return Object.setPrototypeOf(Accepting, Class);
}

Object.defineProperty(LibraryPoint.prototype, 'coordinate', {
  configurable: true,
  get(this: { getCoordinate(): PlanePoint }) {
    return this.getCoordinate();
  },
});

export const LineString = acceptingPlainCoordinates(LibraryLineString as unknown as LibraryClass);
export const Point = acceptingPlainCoordinates(LibraryPoint as unknown as LibraryClass);

/** Serves wherever a caller needs no settings of its own. */
export const factory = new GeometryFactory() as unknown as PlanarFactory;
