import { within } from '../foundation/util/within.ts';
import { deviceCache } from '../offline/kept-files/device-cache.ts';

/** Milliseconds for which a start waits for the device's databases: another window may have them. */
const DATABASE_WAIT = 1000;

const FORM = { outputformat: 'json' };

/** What a start leaves for later ones, in files of its own among those that the device keeps of the data service. */
export const startFiles = {
  read: (path: string): Promise<any> =>
    within(DATABASE_WAIT, new Promise((resolve) => deviceCache.get('getfile', path, FORM, resolve))),
  write(path: string, contents: unknown, done?: (failure?: Error) => void): void {
    deviceCache.setBulk([{ service: 'getfile', key: path, contents, context: FORM }], done);
  },
  clear: (path: string): void => deviceCache.clear('getfile', path),
};
