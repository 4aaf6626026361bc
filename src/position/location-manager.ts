import { QelEvent } from '../foundation/events/event.ts';
import { debug, error } from '../foundation/util/log.ts';
import { simulatePosition, watchPosition } from '../platform/shell/position.ts';
import { mayRest } from '../platform/shell/power.ts';
import type { PositionFix } from './fix.ts';

/** Code of the position service. */
const PERMISSION_DENIED = 1;

type PartialFix = Omit<Partial<PositionFix>, 'coords'> & { coords?: Partial<PositionFix['coords']> };

interface LocationManagerParameters {
  /** Seconds between two announcements. */
  interval?: number | string;
  /** Seconds that the device may take for a position. */
  timeout?: number | string;
  /** Stands in until the device has answered. */
  defaultLocation?: PartialFix;
  [other: string]: unknown;
}

/** A whole number above 0, also from a text; otherwise the present value. */
function readSeconds(seconds: unknown, present: number): number {
  const read = Number.parseInt(String(seconds), 10);
  return read > 0 ? read : present;
}

/**
 * Where the device's position enters the client. Whatever rhythm the device reports in, listeners get the newest fix at
 * a steady rate, all the same one at the same moment.
 */
export class LocationManager {
  /** Listeners share the fix and never change it. */
  readonly locationChangedEventHandler = new QelEvent<PositionFix>();

  private pollingInterval = 3;
  private timeOut = 3;
  /** The newest fix of the device. */
  private currentFix: PositionFix = {
    coords: { heading: 0, latitude: 0, longitude: 0, accuracy: 100 },
    timestamp: Date.now(),
    isPlaceholder: true,
  };
  /** The fix that was announced last. */
  private lastFix = this.currentFix;
  private isSimulating = false;
  /** Whether the user or the device has refused to tell the position. */
  private isRefused = false;
  private endWatch: (() => void) | undefined;
  private timer: ReturnType<typeof setInterval> | undefined;
  private isStarted = false;

  /**
   * Simulation mode: `start` is refused, and a fix given to `runSimulation` takes the place of the device's for everyone
   * on the page, also for those who ask the device themselves.
   */
  get disableGPS(): boolean {
    return this.isSimulating;
  }

  set disableGPS(isSimulating: boolean) {
    this.isSimulating = isSimulating;
    if (!isSimulating) simulatePosition(null);
  }

  init(params: LocationManagerParameters = {}): void {
    this.setGpsPollingInterval(params.interval);
    this.setGpsTimeOut(params.timeout);
    if (params.defaultLocation) this.setDefaultLocation(params.defaultLocation);
    this.start();
  }

  private setDefaultLocation(given: PartialFix): void {
    const fix: PositionFix = {
      ...this.lastFix,
      isPlaceholder: true,
      ...given,
      coords: { ...this.lastFix.coords, ...given.coords },
    };
    if (fix.coords.latitude && fix.coords.longitude) this.currentFix = this.lastFix = fix;
  }

  /** A running timer keeps its period until `stop` and `start`. */
  setGpsPollingInterval(seconds: unknown): void {
    this.pollingInterval = readSeconds(seconds, this.pollingInterval);
  }

  getGpsPollingInterval(): number {
    return this.pollingInterval;
  }

  setGpsTimeOut(seconds: unknown): void {
    this.timeOut = readSeconds(seconds, this.timeOut);
  }

  getGpsTimeOut(): number {
    return this.timeOut;
  }

  start(): void {
    if (this.disableGPS) {
      debug('GeoLocation Manager is in Simulation mode. Request is denied.');
      return;
    }
    if (this.isStarted) {
      debug('GeoLocation Manager is ready.');
      return;
    }
    this.isStarted = true;
    this.isRefused = false;
    document.addEventListener('visibilitychange', this.restUnseen);
    this.restUnseen();
  }

  /** The receiver takes more power than all the rest of the app, and in a pocket nobody looks at the map. */
  private readonly restUnseen = (): void => {
    if (mayRest()) this.rest();
    else if (this.timer === undefined) {
      // Whoever has refused isn't asked again each time that he comes back.
      if (!this.isRefused) this.watch();
      this.timer = setInterval(() => this.announce(this.currentFix), this.pollingInterval * 1000);
    }
  };

  private watch(): void {
    this.endWatch?.();
    this.isRefused = false;
    this.endWatch = watchPosition(
      (fix) => {
        this.currentFix = fix;
      },
      (failure) => {
        this.isRefused = failure.code === PERMISSION_DENIED;
        error(`Cannot get the current location ${JSON.stringify(failure)}`);
      },
      { enableHighAccuracy: true, timeout: this.timeOut * 1000 },
    );
  }

  /** The device has given a position. One that refused it before doesn't take up following it by itself. */
  followAgain(): void {
    if (this.isRefused && this.timer !== undefined) this.watch();
  }

  stop(): void {
    this.isStarted = false;
    document.removeEventListener('visibilitychange', this.restUnseen);
    this.rest();
  }

  private rest(): void {
    this.endWatch?.();
    this.endWatch = undefined;
    clearInterval(this.timer);
    this.timer = undefined;
  }

  dispose(): void {
    this.stop();
    this.locationChangedEventHandler.clear();
  }

  /** Announces a fix at once. A running timer goes on with those of the device. */
  runSimulation(fix: PositionFix | null | undefined): void {
    if (!fix) return;
    if (this.disableGPS) simulatePosition(fix);
    this.announce(fix);
  }

  private announce(fix: PositionFix): void {
    this.lastFix = fix;
    this.locationChangedEventHandler._notify(fix);
  }

  /** The fix announced last; before the first one, a placeholder (see `isRealFix`). */
  getCurrentLocation(): PositionFix {
    return this.lastFix;
  }
}

/** The one position source of the page. It stands still until the start-up calls `init`. */
export const GeoLocationManager = new LocationManager();
