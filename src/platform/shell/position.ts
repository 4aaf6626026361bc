/** One position of the device; angles in degrees, lengths in metres, time in milliseconds since 1970. */
export interface PositionFix {
  coords: {
    latitude: number;
    longitude: number;
    accuracy: number;
    altitude: number | null;
    altitudeAccuracy: number | null;
    /** Direction of travel, clockwise from north. */
    heading: number | null;
    speed: number | null;
  };
  timestamp: number;
}

/** Codes: 1 permission denied, 2 position unavailable, 3 timeout. */
export interface PositionFailure {
  code: number;
  message: string;
}

const REASONS: Record<number, string> = {
  1: 'Your device does not have permission to use Geolocation services.',
  2: 'Your position is currently unavailable.',
  3: 'Your position was not able to be determined in a timely manner.',
};

/** There is no position. Its message is for the user. */
export class NoPosition extends Error {
  constructor({ code }: PositionFailure) {
    super(REASONS[code] ?? 'An unknown error has occured');
  }
}

/** Milliseconds in which a device finds its position, if it does at all. */
export const LONGEST_SEARCH = 15_000;

/** Where the app is tried out far from its data. */
export interface StandIn {
  latitude: number;
  longitude: number;
  /** Degrees around it in which the device's own position counts. */
  reach: number;
}

let standIn: StandIn | undefined;

/** Has a place stand in for every position of the device that is too far from it. */
export function standInFor(place: StandIn | undefined): void {
  standIn = place;
}

const NO_MEASURES = { altitude: null, altitudeAccuracy: null, heading: null, speed: null };

/** The position that stands in the place of the device's, if any. */
let simulated: PositionFix | null = null;
const watches = new Set<(fix: PositionFix) => void>();
/** Those of them that the device has told where it is. */
const answered = new Set<(fix: PositionFix) => void>();

/** Puts a position in the place of the device's, for everyone who asks for it; null gives the device back. */
export function simulatePosition(fix: { coords: object; timestamp: number } | null): void {
  simulated = fix && {
    ...fix,
    coords: { ...NO_MEASURES, ...(fix.coords as GeolocationCoordinates) },
  };
  if (simulated) for (const tell of [...watches]) tell(simulated);
}

export function hasPositionService(): boolean {
  return simulated !== null || Boolean(navigator.geolocation);
}

/** The device's own records can't be copied or written as JSON, so callers get plain ones. */
function plainFix({ coords, timestamp }: GeolocationPosition): PositionFix {
  const { accuracy, altitude, altitudeAccuracy, heading, speed } = coords;
  const isFar =
    standIn !== undefined &&
    Math.hypot(coords.latitude - standIn.latitude, coords.longitude - standIn.longitude) > standIn.reach;
  const { latitude, longitude } = isFar ? standIn! : coords;
  return { coords: { latitude, longitude, accuracy, altitude, altitudeAccuracy, heading, speed }, timestamp };
}

function plainFailure({ code, message }: GeolocationPositionError): PositionFailure {
  return { code, message };
}

const NO_SERVICE: PositionFailure = { code: 2, message: 'This device offers no position service.' };

/** Follows the position of the device; gives the function that ends it. */
export function watchPosition(
  onFix: (fix: PositionFix) => void,
  onFailure: (failure: PositionFailure) => void,
  options: PositionOptions = {},
): () => void {
  const tell = (fix: PositionFix) => onFix(fix);
  watches.add(tell);
  const first = setTimeout(() => simulated && onFix(simulated));
  const endDevice = watchDevice(
    (fix) => {
      answered.add(tell);
      if (!simulated) onFix(fix);
    },
    (failure) => {
      if (!simulated) onFailure(failure);
    },
    options,
  );
  return () => {
    watches.delete(tell);
    answered.delete(tell);
    clearTimeout(first);
    endDevice();
  };
}

function watchDevice(
  onFix: (fix: PositionFix) => void,
  onFailure: (failure: PositionFailure) => void,
  options: PositionOptions,
): () => void {
  if (!navigator.geolocation) {
    const timer = setTimeout(onFailure, 0, NO_SERVICE);
    return () => clearTimeout(timer);
  }
  const watch = navigator.geolocation.watchPosition(
    (fix) => onFix(plainFix(fix)),
    (failure) => onFailure(plainFailure(failure)),
    options,
  );
  return () => navigator.geolocation.clearWatch(watch);
}

/** Milliseconds beyond the wanted ones, which don't begin before the user has said whether the app may know. */
const TIME_TO_ALLOW = 15_000;

/**
 * Asks once for the position. While somebody follows it and has had a fix, the newest one is the answer: a browser would otherwise
 * wait for the next, which doesn't come as long as the device lies still. One from before that may be of another place. With a
 * `timeout` somebody always hears of the end, also when the device never answers.
 */
export function getPosition(
  onFix: (fix: PositionFix) => void,
  onFailure: (failure: PositionFailure) => void,
  options: PositionOptions = {},
): void {
  if (simulated) {
    setTimeout(onFix, 0, simulated);
    return;
  }
  if (!navigator.geolocation) {
    setTimeout(onFailure, 0, NO_SERVICE);
    return;
  }
  let isOpen = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = (tell: () => void) => {
    if (!isOpen) return;
    isOpen = false;
    clearTimeout(timer);
    tell();
  };
  if (options.timeout) {
    const silence = () => onFailure({ code: 3, message: 'The device does not answer' });
    timer = setTimeout(() => end(silence), options.timeout + TIME_TO_ALLOW);
  }
  navigator.geolocation.getCurrentPosition(
    (fix) => end(() => onFix(plainFix(fix))),
    (failure) => end(() => onFailure(plainFailure(failure))),
    answered.size > 0 ? { maximumAge: Number.POSITIVE_INFINITY, ...options } : options,
  );
}
