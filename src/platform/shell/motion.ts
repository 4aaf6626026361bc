import { findPlugin } from './runtime.ts';

/** Acceleration without gravity, in metres per second squared. */
export interface MotionReading {
  x: number;
  y: number;
  z: number;
}

/** Follows the device's motion; gives the function that ends it. */
export function watchMotion(onReading: (reading: MotionReading) => void): () => void {
  const listener = ({ acceleration }: DeviceMotionEvent) => {
    if (acceleration?.x == null || acceleration.y == null || acceleration.z == null) return;
    onReading({ x: acceleration.x, y: acceleration.y, z: acceleration.z });
  };
  window.addEventListener('devicemotion', listener);
  return () => window.removeEventListener('devicemotion', listener);
}

/**
 * Follows the compass, with at most one reading per interval (milliseconds). The heading is in degrees clockwise from
 * north, true north where the device knows it. Gives the function that ends it.
 */
export function watchHeading(
  onHeading: (heading: number) => void,
  onFailure: (error: Error) => void,
  interval = 250,
): () => void {
  const compass = findPlugin('navigator.compass');
  if (compass) {
    const watch = compass.watchHeading(
      ({ trueHeading, magneticHeading }: any) => onHeading(trueHeading >= 0 ? trueHeading : magneticHeading),
      ({ code }: any) => onFailure(new Error(`The compass gives no heading (code ${code}).`)),
      { frequency: interval },
    );
    return () => compass.clearWatch(watch);
  }

  let last = Number.NEGATIVE_INFINITY;
  const listener = (event: Event) => {
    const { alpha } = event as DeviceOrientationEvent;
    if (alpha === null) {
      // The one event of a device without sensors.
      onFailure(new Error('This device offers no compass.'));
      return;
    }
    if (event.timeStamp - last < interval) return;
    last = event.timeStamp;
    // The turn is counted against the clock.
    onHeading((360 - alpha) % 360);
  };
  window.addEventListener('deviceorientationabsolute', listener);
  return () => window.removeEventListener('deviceorientationabsolute', listener);
}
