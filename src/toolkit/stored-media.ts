import { isWebAddress } from '../foundation/connection/addresses.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { remoteConnectionOf } from '../state/application-context.ts';

/** A link to a stored file gets the session that it needs; what lies on the device, or is the content itself, stays. */
export function loadableAddress(value: unknown, applicationObjects: ObjectRegistry): unknown {
  if (typeof value !== 'string' || value === '' || /data:(image|audio)\//i.test(value)) return value;
  const isOnDevice = /^[a-z][a-z\d+.-]*:/i.test(value) && !isWebAddress(value);
  if (isOnDevice) return value;
  const connection = remoteConnectionOf(applicationObjects);
  return connection.finalizeUrl(isWebAddress(value) ? value : connection.getBaseUrl() + value);
}
