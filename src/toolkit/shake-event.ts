import { type EventCallback, QelEvent } from '../foundation/events/event.ts';
import { type MotionReading, watchMotion } from '../platform/shell/motion.ts';

interface ShakeSettings {
  /** Sum of the changes on the three axes, in metres per second squared, that a shake exceeds. */
  ShakeSensitivity: number;
  /** Milliseconds after a shake in which the motion is ignored. */
  threshold: number;
}

const REST: MotionReading = { x: 0, y: 0, z: 0 };
const SENSITIVITY = 50;

/** Tells when the device is shaken, once for each shake. */
export class ShakeEvent {
  readonly params: ShakeSettings;
  private readonly shaken = new QelEvent<void>();
  private last = REST;
  private isPausing = false;
  private pause: ReturnType<typeof setTimeout> | undefined;
  private endWatch: (() => void) | undefined;

  constructor(settings?: Partial<ShakeSettings> | null) {
    this.params = { ShakeSensitivity: SENSITIVITY, threshold: 300, ...settings };
    const { ShakeSensitivity: given } = this.params;
    if (typeof given !== 'number' || !(given >= 1)) this.params.ShakeSensitivity = SENSITIVITY;
  }

  startShake(): void {
    this.endWatch ??= watchMotion((reading) => this.take(reading));
  }

  stopShake(): void {
    this.endWatch?.();
    this.endWatch = undefined;
    clearTimeout(this.pause);
    this.isPausing = false;
    this.last = REST;
  }

  /** Gives the callback back as the handle that removes it. */
  addCallback(callback: EventCallback<void>): EventCallback<void> {
    return this.shaken.addCallback(callback);
  }

  removeCallback(callback: EventCallback<void>): void {
    this.shaken.removeCallback(callback);
  }

  /** Tells of a shake, without the pause that follows a real one. */
  _throwShakeEvent(): void {
    this.shaken._notify();
  }

  private take(reading: MotionReading): void {
    if (this.isPausing) return;
    const { x, y, z } = this.last;
    this.last = reading;
    const change = Math.abs(x - reading.x) + Math.abs(y - reading.y) + Math.abs(z - reading.z);
    if (!(change > this.params.ShakeSensitivity)) return;
    this.isPausing = true;
    this.pause = setTimeout(() => {
      this.isPausing = false;
    }, this.params.threshold);
    this._throwShakeEvent();
  }
}
