import { findPlugin } from './runtime.ts';

export interface BatteryState {
  /** Charge in percent. */
  level: number;
  isPlugged: boolean;
}

function findPlugins(): { sleep: any; background: any } | null {
  const sleep = findPlugin('plugins.insomnia');
  const background = findPlugin('cordova.plugins.backgroundMode');
  return sleep && background ? { sleep, background } : null;
}

/** Keeps the screen on and the app running behind others. Does nothing where the shell can't do both. */
export function keepRunning(): void {
  const plugins = findPlugins();
  plugins?.sleep.keepAwake();
  plugins?.background.enable();
}

/** Lets the device sleep and the app pause again. */
export function letSleep(): void {
  const plugins = findPlugins();
  plugins?.sleep.allowSleepAgain();
  plugins?.background.disable();
}

export function isRunningInBackground(): boolean {
  return findPlugin('cordova.plugins.backgroundMode')?.isActive() === true;
}

/** The shell's battery warnings; a browser gives none. */
export function watchBattery(
  warning: 'low' | 'critical',
  callback: (battery: BatteryState) => void,
): () => void {
  const name = `battery${warning}`;
  const listener = (event: Event) => {
    const { level, isPlugged } = event as Event & BatteryState;
    callback({ level, isPlugged });
  };
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}
