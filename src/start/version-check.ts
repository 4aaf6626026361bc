import { debug, error as logError } from '../foundation/util/log.ts';
import { getBuildInformation } from '../platform/shell/device.ts';
import { confirmNatively } from '../platform/shell/dialogs.ts';
import { openOutside } from '../platform/shell/windows.ts';
import { settings } from './settings.ts';

export interface VersionCheckResult {
  isUpToDate: boolean;
  /** The versions as decimal numbers: 2.2.3 is 2.23. They are for showing; null when unknown. */
  appVersion: number | null;
  storeVersion: number | null;
}

/** What the store says of the app. */
interface StoreEntry {
  version: string;
  /** Opens the app's page in the store. */
  appLink: string;
}

const UPDATE_MESSAGE =
  'It looks like this isn’t the latest version of the application. ' +
  'Visit the app store to experience the latest improvements.';

/** Where the other store's page shows the version. */
const VERSION_SELECTOR = 'div.hAyfc:nth-child(4) > span:nth-child(2) > div:nth-child(1) > span:nth-child(1)';

/** Everything from the first dot on counts as decimals. */
function readVersion(version: unknown): number {
  if (typeof version !== 'string') return 0;
  const dot = Math.max(version.indexOf('.'), 0);
  const value = Number(`${version.slice(0, dot)}.${version.slice(dot).replaceAll('.', '')}`);
  if (!Number.isNaN(value)) return value;
  logError('Invalid format of version number');
  return 0;
}

/** Whether one version comes before another, compared number by number: 2.9.0 comes before 2.10.0. */
function isOlder(version: string, other: string): boolean {
  const numbers = (text: string) => text.split('.').map((part) => Number.parseInt(part, 10) || 0);
  const [own, wanted] = [numbers(version), numbers(other)];
  const differing = wanted.findIndex((number, index) => number !== (own[index] ?? 0));
  return differing >= 0 && (own[differing] ?? 0) < wanted[differing];
}

/** Milliseconds that a store may keep the user waiting. */
const STORE_PATIENCE = 5000;

async function ask(address: string, parameter: string, value: string): Promise<Response> {
  const signal = AbortSignal.timeout(STORE_PATIENCE);
  const answer = await fetch(`${address}?${parameter}=${encodeURIComponent(value)}`, { signal });
  if (!answer.ok) throw new Error(`the store answers with status ${answer.status}`);
  return answer;
}

async function askStore(packageName: string): Promise<StoreEntry> {
  const { apple, google } = settings.stores;
  if (/ipod|ipad|iphone/i.test(navigator.userAgent)) {
    const { results } = await (await ask(apple.lookupAddress, 'id', apple.appId)).json();
    return { version: results?.[0]?.version, appLink: apple.linkAddress };
  }
  const page = await (await ask(google.detailsAddress, 'id', packageName)).text();
  const element = new DOMParser().parseFromString(page, 'text/html').querySelector(VERSION_SELECTOR);
  return {
    version: element?.textContent?.trim() ?? '',
    appLink: `${google.linkAddress}?id=${encodeURIComponent(packageName)}`,
  };
}

/**
 * Compares the installed app with the one in the store, and asks the user to update when it is older. When the store
 * can't tell, the app counts as up to date.
 */
export async function verifyAppVersion(callback?: (result: VersionCheckResult) => void): Promise<void> {
  if (!callback) return;
  const build = getBuildInformation();
  if (!build) {
    debug('The build information is missing, so the version of the app is not checked.');
    callback({ isUpToDate: true, appVersion: null, storeVersion: null });
    return;
  }
  const appVersion = readVersion(build.version);
  let entry: StoreEntry;
  try {
    entry = await askStore(build.packageName);
    if (!/^\d+(\.\d+)*$/.test(entry.version))
      throw new Error(`the store names the version "${entry.version}"`);
  } catch (failure) {
    logError(`Cannot check App Version: ${failure instanceof Error ? failure.message : failure}`);
    callback({ isUpToDate: true, appVersion, storeVersion: null });
    return;
  }
  const isUpToDate = !isOlder(String(build.version), entry.version);
  if (!isUpToDate) {
    confirmNatively(UPDATE_MESSAGE, () => openOutside(entry.appLink), 'Orvanta Mobile', ['Update']);
  }
  callback({ isUpToDate, appVersion, storeVersion: readVersion(entry.version) });
}
