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

/** Whether somebody needs the app also while nobody sees it. */
let isNeeded = false;

export const mayRest = () => document.visibilityState === 'hidden' && !isNeeded;

/** Keeps the screen on and the app running behind others, where the shell can do both. */
export function keepRunning(): void {
  isNeeded = true;
  const plugins = findPlugins();
  plugins?.sleep.keepAwake();
  plugins?.background.enable();
}

/** Lets the device sleep and the app pause again. */
export function letSleep(): void {
  isNeeded = false;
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
