import { QelEvent } from '../foundation/events/event.ts';
import { debug, error } from '../foundation/util/log.ts';
import type { Record } from '../records/record.ts';
import { Resource } from '../resources/resource.ts';
import type { PositionFix } from './fix.ts';
import { type GeoPoint, GeoTrail } from './trail.ts';
import type { TrailStage } from './trail-recorder.ts';
import { findTrailRows, readPoints } from './trail-rows.ts';

interface TrailSimulatorParameters {
  trailId: string;
  resourceName: string;
  connectionId: string;
  /** 2 replays a trail in half of its time. */
  speed: number;
}

/** A fragment in playing order; without its trail while that is being fetched. */
interface Slot {
  fragmentId: string;
  trail?: GeoTrail;
}

const PREFIX = 'GeoLocationSimulator - ';

/** Fragments in hand at a time: the one that plays and the next. */
const MOST_SLOTS = 2;

/** Replays a stored trail as a position source, with its recorded spacing in time. */
export class GeoLocationSimulator {
  readonly locationChangedEventHandler = new QelEvent<PositionFix>();
  /** These events bring the trail's id. */
  readonly startEventHandler = new QelEvent<string>();
  readonly resumeEventHandler = new QelEvent<string>();
  readonly pauseEventHandler = new QelEvent<string>();
  readonly stopEventHandler = new QelEvent<string>();

  private readonly params: TrailSimulatorParameters;
  private readonly resource: Resource | null = null;
  private stage: TrailStage = 'STOP';
  /** Tells the latest call of `start` from those that still wait for an answer. */
  private starts = 0;
  private fragmentIds: string[] = [];
  private slots: Slot[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Milliseconds from the recorded times to the present ones; known from the first point on. */
  private timeShift: number | undefined;

  constructor(params?: Partial<TrailSimulatorParameters>) {
    this.params = { trailId: '', resourceName: '', connectionId: 'LOCAL', ...params, speed: 1 };
    this.setSpeed(params?.speed);
    const { resourceName, connectionId } = this.params;
    if (!resourceName) {
      error(`${PREFIX}Error: Missing resource name`);
      return;
    }
    this.resource = Resource.getResource(resourceName, connectionId);
    if (!this.resource) error(`${PREFIX}Error: there is no connection [${connectionId}]`);
  }

  start(): void {
    const { trailId } = this.params;
    if (this.stage === 'RUNNING' || !this.resource) return;
    if (!trailId) {
      error(`${PREFIX}TrailId [${trailId}] is invalid`);
      return;
    }
    this.stage = 'RUNNING';
    const start = ++this.starts;
    const isCurrent = () => this.stage === 'RUNNING' && start === this.starts;
    this.resource.loadResourceMetadata(() => {
      if (isCurrent()) this.play(isCurrent);
    });
  }

  private play(isCurrent: () => boolean): void {
    const { trailId } = this.params;
    if (this.playingPoints.length > 0) {
      debug(`${PREFIX}Resume the trail [${trailId}]`);
      this.schedule(0);
      this.resumeEventHandler._notify(trailId);
      return;
    }
    this.slots = [];
    findTrailRows(
      this.params,
      { fields: '_QEL_ID', keyName: '_TRAIL_ID', keyValue: trailId },
      (rows) => {
        if (!isCurrent()) return;
        this.fragmentIds = rows.map((row) => String(row.val('_QEL_ID')));
        this.fillSlots();
      },
      (message) => error(`${PREFIX}Error in get trail metadata [${trailId}]: ${message}`),
    );
    this.startEventHandler._notify(trailId);
  }

  /** The points still to come of the fragment that plays. */
  private get playingPoints(): GeoPoint[] {
    return this.slots[0]?.trail?.getPoints() ?? [];
  }

  private fillSlots(): void {
    while (this.slots.length < MOST_SLOTS && this.fragmentIds.length > 0) {
      const slot: Slot = { fragmentId: this.fragmentIds.shift()! };
      this.slots.push(slot);
      this.fetchFragment(slot);
    }
  }

  /** A fragment that can't be read never fills its slot, and the replay waits there until it is stopped. */
  private fetchFragment(slot: Slot): void {
    const { fragmentId } = slot;
    findTrailRows(
      this.params,
      {
        fields: '_TRAIL_ID,_QEL_ID,_INTERVAL,_TOLERANCE,_TRAIL',
        keyName: '_QEL_ID',
        keyValue: fragmentId,
      },
      ([row]) => {
        const trail = row && readFragment(row, fragmentId);
        if (!trail) return;
        if (!this.slots.includes(slot)) {
          debug(`${PREFIX}Cannot find the fragment [${fragmentId}] of trail [${this.params.trailId}]`);
          return;
        }
        slot.trail = trail;
        if (slot === this.slots[0]) this.schedule(0);
      },
      (message) => error(`${PREFIX}Error in get trail [${fragmentId}]: ${message}`),
    );
  }

  /** Plays the next point after so many recorded milliseconds. */
  private schedule(delay: number): void {
    if (this.stage !== 'RUNNING') return;
    if (!(this.params.speed > 0)) this.params.speed = 1;
    if (this.playingPoints.length === 0) {
      this.completeFragment();
      return;
    }
    this.timer = setTimeout(() => this.playPoint(), Math.floor(Math.abs(delay / this.params.speed)));
  }

  private playPoint(): void {
    const points = this.playingPoints;
    const point = points.shift()!;
    const fix = point.getGPSLocation();
    const time = new Date(fix.timestamp).getTime();
    if (Number.isNaN(time)) {
      error('The Trail data is invalid.');
      return;
    }
    this.timeShift ??= Date.now() - time;
    fix.timestamp = time + this.timeShift;
    const { starts } = this;
    this.locationChangedEventHandler._notify(fix);
    debug(`${PREFIX}Simulated Point [${fix.coords.longitude}, ${fix.coords.latitude}]`);
    // A listener may have paused or stopped the replay, and started it again.
    if (this.stage !== 'RUNNING' || starts !== this.starts) return;
    if (points.length === 0) this.completeFragment();
    else this.schedule(points[0].timeDiff(point));
  }

  private completeFragment(): void {
    this.slots.shift();
    if (this.slots.length === 0) {
      this.stop();
      return;
    }
    this.fillSlots();
    if (this.slots[0].trail) this.schedule(0);
  }

  pause(): void {
    if (this.stage !== 'RUNNING') return;
    this.stage = 'PAUSE';
    clearTimeout(this.timer);
    this.pauseEventHandler._notify(this.params.trailId);
  }

  stop(): void {
    if (this.stage === 'STOP') return;
    this.stage = 'STOP';
    this.timeShift = undefined;
    this.fragmentIds = [];
    this.slots = [];
    clearTimeout(this.timer);
    this.stopEventHandler._notify(this.params.trailId);
  }

  dispose(): void {
    this.stop();
    for (const event of [
      this.locationChangedEventHandler,
      this.startEventHandler,
      this.resumeEventHandler,
      this.pauseEventHandler,
      this.stopEventHandler,
    ]) {
      event.clear();
    }
  }

  getTrailId(): string {
    return this.params.trailId;
  }

  /** Takes effect with the next point that is scheduled. */
  setSpeed(speed: unknown): void {
    const read = Number.parseFloat(String(speed));
    if (!Number.isNaN(read)) this.params.speed = read;
  }

  getSpeed(): number {
    return this.params.speed;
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
}

function readFragment(row: Record, fragmentId: string): GeoTrail | null {
  const points = readPoints(row);
  if (!points) return null;
  const interval = Number.parseInt(String(row.val('_INTERVAL')), 10);
  if (Number.isNaN(interval)) {
    error(`${PREFIX}Time interval is invalid`);
    return null;
  }
  const trail = new GeoTrail(String(row.val('_TRAIL_ID')));
  trail.fragmentId = fragmentId;
  trail.interval = interval;
  trail.addCollection(points);
  return trail;
}
