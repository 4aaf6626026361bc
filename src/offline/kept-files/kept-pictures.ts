import { send } from '../../foundation/connection/transport.ts';
import { readBlob } from '../../platform/shell/files.ts';
import { deviceCache } from './device-cache.ts';

/** The picture as the device has kept it, as a data address. */
export function keptPicture(path: string): Promise<string | undefined> {
  return new Promise((resolve) => deviceCache.get('getfile', path, null, resolve));
}

/** The same by the address at which the data service has the picture. */
export async function keptPictureAt(address: string): Promise<string | undefined> {
  const path = /[?&]file=([^&]+)/.exec(address)?.[1];
  return path && keptPicture(decodeURIComponent(path));
}

/** Fetches a picture, as a data address. It is kept once the caller says that it can be shown. */
export async function fetchPicture(address: string, path: string): Promise<{ data: string; keep(): void }> {
  const bytes = await send({ url: address, method: 'GET', form: 'bytes', isOfService: true });
  const data = await readBlob(new Blob([bytes], { type: 'image/png' }), 'readAsDataURL');
  return { data, keep: () => deviceCache.set('getfile', path, data) };
}
