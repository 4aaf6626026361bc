import type { RequestError, ServerJSON } from '../foundation/connection/types.ts';
import { QelEvent } from '../foundation/events/event.ts';
import { error, warn } from '../foundation/util/log.ts';
import { latLongToMercator } from '../geometry/earth/mercator.ts';
import { addBuffer } from '../geometry/planar/buffers.ts';
import { Point } from '../geometry/point.ts';
import { JSON2RecordSet } from '../records/answers/answer-reader.ts';
import type { Record } from '../records/record.ts';
import { RecordSet } from '../records/record-set.ts';
import { connectionOf } from '../resources/connection-of.ts';
import { isRealFix, type PositionFix } from './fix.ts';
import type { LocationManager } from './location-manager.ts';
import { snapToFeature } from './snap.ts';

interface SnapParameters {
  /** Metres. */
  tolerance: number;
  /** Names of the resources whose features attract the position. */
  resources: string[];
  [more: string]: unknown;
}

interface LocationObserverParameters {
  /** Seconds between two fixes that are passed on. */
  timeInterval: number;
  /** Metres on the map's plane that the device has to move. */
  distThreshold: number;
  connectionId?: string;
  snapParams?: Partial<SnapParameters>;
}

function pointOf({ coords }: PositionFix): Point {
  return new Point(coords.longitude, coords.latitude);
}

/** Metres between two places on the map's plane, which are longer than those on the ground away from the equator. */
function planeDistance(from: Point, to: Point): number {
  const [a, b] = latLongToMercator([from, to]);
  return Math.hypot(b.x - a.x, b.y - a.y);
}

/** One set of records that come from several answers, each of which numbers its own from 1. */
function gather(records: Record[]): RecordSet {
  const all = new RecordSet();
  records.forEach((record, index) => {
    record.setKeyField('_QEL_ID');
    record.setByName('_QEL_ID', String(index + 1));
    all.setRecord(record);
  });
  return all;
}

/**
 * A filtered stream over the position source, with the same contract for listeners: a fix comes through after a least
 * time and a least distance, if wished snapped to features nearby.
 */
export class GeoLocationObserver {
  readonly locationChangedEventHandler = new QelEvent<PositionFix>();
  readonly onChangedEventHandler = this.locationChangedEventHandler;

  private readonly connectionId: string;
  private readonly snapSettings: SnapParameters;
  /** Where the device was, by the fix passed on last. */
  private referencePosition!: Point;
  /** When the last fix passed the test of time, in milliseconds. */
  private referenceTime = 0;
  private currentPosition: PositionFix | undefined;

  constructor(
    private readonly params: LocationObserverParameters,
    private readonly manager: Pick<LocationManager, 'locationChangedEventHandler' | 'getCurrentLocation'>,
  ) {
    this.connectionId = params.connectionId ?? 'LOCAL';
    this.snapSettings = { tolerance: 10, resources: [], ...params.snapParams };
  }

  start(): void {
    const fix = this.manager.getCurrentLocation();
    this.referencePosition = pointOf(fix);
    this.referenceTime = fix.timestamp || Date.now();
    this.stop();
    this.manager.locationChangedEventHandler.addCallback(this.handleFix);
  }

  stop(): void {
    this.manager.locationChangedEventHandler.removeCallback(this.handleFix);
  }

  dispose(): void {
    this.stop();
    this.locationChangedEventHandler.clear();
  }

  /** The fix passed on last. */
  getCurrentLocation(): PositionFix | undefined {
    return this.currentPosition;
  }

  private readonly handleFix = (fix: PositionFix): void => {
    if (!this.isLaterEnough(fix) || !this.isFarEnough(fix)) return;
    if (this.snapSettings.resources.length > 0 && isRealFix(fix)) this.snap(fix);
    else this.passOn(fix);
  };

  /** The time counts from here on, also when the fix then fails the test of distance. */
  private isLaterEnough({ timestamp }: PositionFix): boolean {
    if (!(Math.abs(timestamp - this.referenceTime) >= this.params.timeInterval * 1000)) return false;
    this.referenceTime = timestamp;
    return true;
  }

  private isFarEnough(fix: PositionFix): boolean {
    const { distThreshold } = this.params;
    const point = pointOf(fix);
    if (planeDistance(this.referencePosition, point) >= distThreshold) {
      this.referencePosition = point;
      return true;
    }
    if (fix.coords.accuracy > distThreshold) {
      warn('Geolocation Accuracy is not sufficient enough for Geolocation Services.');
    }
    return false;
  }

  private passOn(fix: PositionFix): void {
    this.currentPosition = fix;
    this.locationChangedEventHandler._notify(fix);
  }

  private async snap(fix: PositionFix): Promise<void> {
    const { resources, tolerance } = this.snapSettings;
    const inputPoint = new Point(fix.coords.longitude, fix.coords.latitude, true);
    const area = addBuffer(inputPoint, tolerance, 'meter');
    const found = area ? await Promise.all(resources.map((name) => this.findFeatures(name, area))) : [];
    const snapped = snapToFeature({ ...this.snapSettings, inputPoint }, gather(found.flat()));
    this.passOn({
      ...fix,
      coords: { ...fix.coords, latitude: snapped.getLat(), longitude: snapped.getLng() },
    });
  }

  /** The features of a resource within an area; none when they can't be had. */
  private async findFeatures(datasource: string, area: object): Promise<Record[]> {
    const params = { datasource, inclusionGeometries: String(area) };
    const connection = connectionOf(datasource, this.connectionId);
    if (!connection) return [];
    const answer = await new Promise<ServerJSON | null>((resolve) =>
      connection.getJson('getquery.aspx', params, resolve, (_failure: RequestError) => resolve(null)),
    );
    try {
      return JSON2RecordSet(answer)[0]?.toRecordArray() ?? [];
    } catch (failure) {
      error(failure);
      return [];
    }
  }
}

export const GeoLocationFactory = {
  createGeoLocationObserver(
    params: LocationObserverParameters,
    manager: ConstructorParameters<typeof GeoLocationObserver>[1],
  ): GeoLocationObserver {
    return new GeoLocationObserver(params, manager);
  },
};
