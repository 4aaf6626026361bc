import { error } from '../foundation/util/log.ts';
import { distanceBetweenLatLongs } from '../geometry/earth/sphere.ts';
import { Point } from '../geometry/point.ts';
import type { PositionFix } from './fix.ts';

/** A fix as a GeoJSON feature. */
export interface FixFeature {
  type: 'Feature';
  geometry: { type: string; coordinates: unknown };
  properties: { gpsLocation: PositionFix };
}

/** One recorded or replayed fix. */
export class GeoPoint {
  readonly datetime: Date;
  readonly geometry: Point;
  private readonly fix: PositionFix;

  constructor({ coords, timestamp }: PositionFix) {
    this.fix = { coords, timestamp };
    this.datetime = new Date(timestamp);
    this.geometry = new Point(coords.longitude, coords.latitude);
  }

  /** Milliseconds between the two. */
  timeDiff(point: GeoPoint): number {
    return Math.abs(this.datetime.getTime() - point.datetime.getTime());
  }

  /** Metres between the two. */
  distanceDiff(point: GeoPoint): number {
    return distanceBetweenLatLongs(this.geometry, point.geometry);
  }

  /** Always the same record. */
  getGPSLocation(): PositionFix {
    return this.fix;
  }

  toGeoJSON(): FixFeature {
    const { longitude, latitude } = this.fix.coords;
    return {
      type: 'Feature',
      geometry: { type: 'Point', coordinates: [longitude, latitude] },
      properties: { gpsLocation: this.fix },
    };
  }
}

/** The path of the device, whole or one fragment of it. */
export class GeoTrail {
  /** The key of the row that it was read from. */
  fragmentId = '';
  /** Seconds. */
  interval = 15;
  private points: GeoPoint[] = [];

  constructor(readonly trailId: string) {}

  /** The list itself, not a copy. */
  getPoints(): GeoPoint[] {
    return this.points;
  }

  getLastPoint(): GeoPoint | undefined {
    return this.points.at(-1);
  }

  add(point: GeoPoint): void {
    if (point instanceof GeoPoint) this.points.push(point);
    else error('Invalid point type. GeoTrail only contains the Qel.Toolkit.GeoPoint');
  }

  /** Takes the list over, without copying it. */
  addCollection(points: GeoPoint[]): void {
    this.points = points;
  }

  clear(): void {
    this.points = [];
  }

  toString(): string {
    return JSON.stringify(this.toJSON());
  }

  toJSON(): { trail: PositionFix[] } {
    return { trail: this.points.map((point) => point.getGPSLocation()) };
  }

  toGeoJSON(): { type: 'FeatureCollection'; features: FixFeature[] } {
    return { type: 'FeatureCollection', features: this.points.map((point) => point.toGeoJSON()) };
  }
}
