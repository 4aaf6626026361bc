import { isContent } from '../edits/media/media-names.ts';
import { isWebAddress } from '../foundation/connection/addresses.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { remoteConnectionOf } from '../state/application-context.ts';

/** Pages of the data service that only hand out files and pictures, and files that lie there. */
const HANDS_OUT =
  /(?:\/(?:getfile|getimage|getmap|getmedia|legend|svgrasterizer)\.aspx|\.(?:pdf|png|jpe?g|gif|webp|tiff?|txt|csv|docx?|xlsx?|mp3|mp4|m4a|wav|aac))$/i;

/** A program behind whose name more of a path follows runs all the same. */
const RUNS = /\.as\w+[\\/]/i;

/** Whether an address that anybody may have entered can do nothing with the user's rights but show something. */
export function handsOut(address: string): boolean {
  try {
    const path = decodeURIComponent(new URL(address, document.baseURI).pathname);
    return HANDS_OUT.test(path) && !RUNS.test(path);
  } catch {
    return false;
  }
}

/**
 * A link to a stored file gets the session that it needs, and no other link does. What lies on the device, or is the content
 * itself, stays.
 */
export function loadableAddress(value: unknown, applicationObjects: ObjectRegistry): unknown {
  if (typeof value !== 'string' || value === '' || isContent(value)) return value;
  const isOnDevice = /^[a-z][a-z\d+.-]*:/i.test(value) && !isWebAddress(value);
  if (isOnDevice) return value;
  const connection = remoteConnectionOf(applicationObjects);
  const address = isWebAddress(value) ? value : connection.getBaseUrl() + value;
  return handsOut(address) ? connection.finalizeUrl(address) : address;
}
