import { findPlugin } from './runtime.ts';

const BROWSER_ID_KEY = 'deviceId';

/** The device's own id; in a browser one that is made at first use and kept. */
export function getDeviceId(): string {
  const id = findPlugin('device.uuid');
  if (id) return id;
  const kept = localStorage.getItem(BROWSER_ID_KEY);
  if (kept) return kept;
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  const made = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
  localStorage.setItem(BROWSER_ID_KEY, made);
  return made;
}

/** "Android", "iOS", or "browser". */
function getPlatform(): string {
  return findPlugin('device.platform') ?? 'browser';
}

export function isAndroid(): boolean {
  return getPlatform().toLowerCase() === 'android';
}

/** Version and package name of the installed app; null where the page was not installed as one. */
export function getBuildInformation(): { version: string; packageName: string } | null {
  const build = findPlugin('BuildInfo');
  return build ? { version: build.version, packageName: build.packageName } : null;
}
