import transverseMercator from 'proj4/lib/projections/etmerc';
import type { PlanePoint } from '../types.ts';

const RADIANS = Math.PI / 180;
const DEGREES = 180 / Math.PI;
const FALSE_NORTHING = 10_000_000;

interface Projection {
  init(): void;
  forward(radians: PlanePoint): PlanePoint;
  inverse(metres: PlanePoint): PlanePoint;
}

/** The ellipsoid GRS80 around the meridian 0; zones differ only in the meridian that is taken off before. */
const projection: Projection & Record<string, unknown> = {
  ...(transverseMercator as unknown as Projection),
  a: 6378137,
  b: 6356752.314,
  es: 1 - (6356752.314 / 6378137) ** 2,
  k0: 0.9996,
  lat0: 0,
  long0: 0,
  x0: 500_000,
  y0: 0,
};
projection.init();

/** The number of the zone that holds a longitude. The longitude 180 is in zone 61. */
function utmZoneOf(longitude: number): number {
  return Math.floor((longitude + 180) / 6) + 1;
}

/**
 * One UTM zone on one side of the equator. A geometry is measured in a single one, also where it crosses the
 * equator or leaves the zone, so that all its points share one plane.
 */
export class UtmZone {
  readonly zone: number;
  readonly southern: boolean;
  /** Degrees. */
  private readonly meridian: number;
  private readonly falseNorthing: number;

  constructor(zone: number, southern: boolean) {
    this.zone = zone;
    this.southern = southern;
    this.meridian = zone * 6 - 183;
    this.falseNorthing = southern ? FALSE_NORTHING : 0;
  }

  /** The zone and side in which a place in degrees lies. */
  static at(place: PlanePoint): UtmZone {
    return new UtmZone(utmZoneOf(place.x), place.y < 0);
  }

  /** Degrees to easting (x) and northing (y) in metres. */
  project(place: PlanePoint): PlanePoint {
    const point = { x: (place.x - this.meridian) * RADIANS, y: place.y * RADIANS };
    projection.forward(point);
    point.y += this.falseNorthing;
    return point;
  }

  /** Easting (x) and northing (y) in metres to degrees. */
  unproject(metres: PlanePoint): PlanePoint {
    const point = { x: metres.x, y: metres.y - this.falseNorthing };
    projection.inverse(point);
    point.x = point.x * DEGREES + this.meridian;
    point.y *= DEGREES;
    return point;
  }
}

/** All points in metres, in the zone of the first. */
export function projectPath(points: readonly PlanePoint[]): PlanePoint[] {
  if (points.length === 0) return [];
  const zone = UtmZone.at(points[0]);
  return points.map((point) => zone.project(point));
}
