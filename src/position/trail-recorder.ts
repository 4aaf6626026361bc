import { QelEvent } from '../foundation/events/event.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { getGuid } from '../foundation/util/basics.ts';
import { debug, error } from '../foundation/util/log.ts';
import { resolveFolderAliases } from '../foundation/util/texts.ts';
import { keepRunning, letSleep } from '../platform/shell/power.ts';
import { FieldTypes } from '../records/answers/field-types.ts';
import type { Record } from '../records/record.ts';
import { Resource } from '../resources/resource.ts';
import { isRealFix, type PositionFix } from './fix.ts';
import { FragmentWriter } from './fragment-writer.ts';
import { GeoLocationManager } from './location-manager.ts';
import { type FixFeature, GeoPoint, GeoTrail } from './trail.ts';
import { findTrailRows, readPoints } from './trail-rows.ts';

export interface TrailRecorderParameters {
  trailName: string;
  trailNote: string;
  /** The trail resource; folder aliases are resolved. */
  resourceName: string;
  connectionId: string;
  /** Least number of seconds between two points. */
  interval: number;
  /** Least number of metres between two points. */
  distanceTolerance: number;
  /** Seconds between two rows. */
  fragmentInterval: number;
}

interface TrailContext {
  /** The connection whose user records. */
  remoteConnectionId: string;
}

/** The stages of recorder and simulator. */
export type TrailStage = 'STOP' | 'RUNNING' | 'PAUSE';

const PREFIX = 'GeoLocationRecorder - ';

/** Seconds. */
const FRAGMENT_INTERVAL = 300;

/** Records the way of the device into a trail resource, fragment by fragment, so that an interruption costs little. */
export class GeoLocationRecorder {
  /** Every point that is recorded or replayed. */
  readonly getPointEventHandler = new QelEvent<FixFeature>();
  /** These events bring the trail's id. A recording that ends before it began, for want of metadata, stops without one. */
  readonly startEventHandler = new QelEvent<string>();
  readonly resumeEventHandler = new QelEvent<string>();
  readonly pauseEventHandler = new QelEvent<string | undefined>();
  readonly stopEventHandler = new QelEvent<string | undefined>();

  private readonly params: TrailRecorderParameters;
  private readonly context: TrailContext;
  private stage: TrailStage = 'STOP';
  private trail: GeoTrail | undefined;
  private writer: FragmentWriter | undefined;
  private fragmentTimer: ReturnType<typeof setInterval> | undefined;
  /** Tells the latest call of `start` from those that still wait for the metadata. */
  private starts = 0;

  constructor(params?: Partial<TrailRecorderParameters>, context?: Partial<TrailContext>) {
    this.context = { remoteConnectionId: 'MX', ...context };
    this.params = {
      trailName: '',
      trailNote: '',
      resourceName: '',
      connectionId: 'LOCAL',
      interval: 5,
      distanceTolerance: 0,
      fragmentInterval: FRAGMENT_INTERVAL,
      ...params,
    };
    this.params.resourceName = resolveFolderAliases(this.params.resourceName, this.remoteConnection);
    if (!this.params.resourceName) error(`${PREFIX}Error: Missing resource name`);
  }

  private get remoteConnection() {
    return Connections[this.context.remoteConnectionId];
  }

  /** Begins a trail, or goes on with the paused one. */
  start(): void {
    if (this.stage === 'RUNNING') {
      debug(`${PREFIX}Recorder has been running with TrailId [${this.getTrailId()}]`);
      return;
    }
    if (!this.params.resourceName) return;
    this.stage = 'RUNNING';
    keepRunning();
    if (this.trail) this.resume(this.trail);
    else this.loadResource((resource) => this.begin(resource));
  }

  /** Waits for the metadata of the trail resource. Who stops or pauses meanwhile has ended this start. */
  private loadResource(onReady: (resource: Resource) => void): void {
    const { resourceName, connectionId } = this.params;
    const start = ++this.starts;
    const resource = Resource.getResource(resourceName, connectionId);
    const proceed = (isKnown: boolean) => {
      if (this.stage !== 'RUNNING' || start !== this.starts) return;
      if (resource && isKnown) {
        onReady(resource);
        return;
      }
      error(`${PREFIX}Error: nothing is known of [${resourceName}] on connection [${connectionId}]`);
      this.stop();
    };
    if (resource) resource.loadResourceMetadata((metadata) => proceed(metadata !== null));
    else proceed(false);
  }

  private resume({ trailId }: GeoTrail): void {
    GeoLocationManager.locationChangedEventHandler.addCallback(this.takeFix);
    debug(`${PREFIX}Resume Recorder with TrailId [${trailId}]`);
    this.resumeEventHandler._notify(trailId);
  }

  private begin(resource: Resource): void {
    const trail = new GeoTrail(getGuid());
    const fragmentInterval = (Number(this.params.fragmentInterval) || FRAGMENT_INTERVAL) * 1000;
    const writer = new FragmentWriter(trail, resource, (row) => this.describe(row, trail), fragmentInterval);
    this.trail = trail;
    this.writer = writer;
    this.fragmentTimer = setInterval(() => {
      if (this.stage === 'RUNNING') writer.save();
    }, fragmentInterval);
    GeoLocationManager.locationChangedEventHandler.addCallback(this.takeFix);
    debug(`${PREFIX}Recorder new trail with TrailId [${trail.trailId}]`);
    this.startEventHandler._notify(trail.trailId);
  }

  private readonly takeFix = (fix: PositionFix): void => {
    const { trail, params } = this;
    if (!trail || !isRealFix(fix)) return;
    const point = new GeoPoint(fix);
    const last = trail.getLastPoint();
    if (last && point.timeDiff(last) < params.interval * 1000) return;
    if (last && point.distanceDiff(last) < params.distanceTolerance) return;
    trail.add(point);
    this.getPointEventHandler._notify(point.toGeoJSON());
    debug(`${PREFIX}Get point [ ${fix.coords.longitude} , ${fix.coords.latitude} ]`);
  };

  private describe(row: Record, trail: GeoTrail): void {
    const { trailName, trailNote, interval, distanceTolerance } = this.params;
    row.val('_TRAIL_ID', trail.trailId);
    row.val('_TRAIL_NAME', trailName);
    row.val('_TRAIL_NOTE', trailNote);
    row.val('_USERNAME', this.remoteConnection?.login);
    row.val('_INTERVAL', interval);
    row.val('_TOLERANCE', distanceTolerance);
    row.val('_TRAIL', trail.toJSON(), FieldTypes.Json);
    debug(`${PREFIX}Update a trail [${trail.trailId}]: ${trail}`);
  }

  pause(): void {
    if (this.stage !== 'RUNNING') return;
    this.stage = 'PAUSE';
    GeoLocationManager.locationChangedEventHandler.removeCallback(this.takeFix);
    this.pauseEventHandler._notify(this.getTrailId());
    letSleep();
  }

  stop(): void {
    if (this.stage === 'STOP') return;
    this.stage = 'STOP';
    GeoLocationManager.locationChangedEventHandler.removeCallback(this.takeFix);
    clearInterval(this.fragmentTimer);
    this.writer?.saveLast();
    this.stopEventHandler._notify(this.getTrailId());
    this.writer = undefined;
    this.trail = undefined;
    letSleep();
  }

  getTrailId(): string | undefined {
    return this.trail?.trailId;
  }

  /** Replays the trail that is being recorded: first the points that aren't stored yet, then the stored ones. */
  getCurrentTrailData(): void {
    const { trail } = this;
    if (!trail) return;
    const replay = (points: GeoPoint[]) => {
      for (const point of points) this.getPointEventHandler._notify(point.toGeoJSON());
    };
    replay(trail.getPoints());
    const { trailId } = trail;
    findTrailRows(
      this.params,
      { fields: '_TRAIL', keyName: '_TRAIL_ID', keyValue: trailId },
      (rows) => {
        for (const row of rows) {
          const points = readPoints(row);
          if (!points) return;
          replay(points);
        }
      },
      (message) => error(`${PREFIX}Error in get trail [${trailId}]: ${message}`),
    );
  }

  isRunning(): boolean {
    return this.stage === 'RUNNING';
  }

  isPaused(): boolean {
    return this.stage === 'PAUSE';
  }

  isStopped(): boolean {
    return this.stage === 'STOP';
  }

  /** The parameters themselves, not a copy. */
  getParams(): TrailRecorderParameters {
    return this.params;
  }

  /** Ends a recording that still runs, and every subscription. */
  dispose(): void {
    this.stop();
    for (const event of [
      this.getPointEventHandler,
      this.startEventHandler,
      this.resumeEventHandler,
      this.pauseEventHandler,
      this.stopEventHandler,
    ]) {
      event.clear();
    }
  }
}
