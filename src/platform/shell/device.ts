import { findPlugin } from './runtime.ts';

const BROWSER_ID_KEY = 'deviceId';

function makeId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

let made: string | undefined;

/** Made at first use and kept. Where a page is denied its storage, or that is full, the id serves until the page ends. */
function getBrowserId(): string {
  try {
    const kept = localStorage.getItem(BROWSER_ID_KEY);
    if (kept) return kept;
    made ??= makeId();
    localStorage.setItem(BROWSER_ID_KEY, made);
  } catch (failure) {
    console.warn(failure);
  }
  made ??= makeId();
  return made;
}

/** The device's own id, in a browser one of its own. */
export const getDeviceId = (): string => findPlugin('device.uuid') || getBrowserId();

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
