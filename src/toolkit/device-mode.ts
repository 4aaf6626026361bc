import { QelEvent } from '../foundation/events/event.ts';
import {
  type BatteryState,
  isRunningInBackground,
  keepRunning,
  letSleep,
  watchBattery,
} from '../platform/shell/power.ts';
import { isShellPresent } from '../platform/shell/runtime.ts';

/** A shell gives its page as a file, or from a host of its own on the device: "https://localhost" or "app://localhost". */
const DEVICE_PAGE = /^(file:\/\/\/[^/]|[a-z]+:\/\/localhost(:\d+)?\/)/i;

/** Whether this is the installed app on a phone or tablet: its page comes from the device itself. */
export function isPhoneShell(address = location.href, userAgent = navigator.userAgent): boolean {
  return isShellPresent() && DEVICE_PAGE.test(address) && /ios|iphone|ipod|ipad|android/i.test(userAgent);
}

/** Keeps the device awake and the app running behind others, as long as a trail is recorded. */
export const Mode = {
  Awake: keepRunning,
  Normal: letSleep,
  isRunInBackground: (): boolean => isPhoneShell() && isRunningInBackground(),
};

/** The battery warnings of the device; none before `init`. */
export const Battery = {
  criticalEventHandler: new QelEvent<BatteryState>(),
  lowEventHandler: new QelEvent<BatteryState>(),
  init(): void {
    watchBattery('critical', (battery) => Battery.criticalEventHandler._notify(battery));
    watchBattery('low', (battery) => Battery.lowEventHandler._notify(battery));
  },
};
