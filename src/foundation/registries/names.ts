/*
 * Publishes the registries under `Qel.Env` as a side effect of being imported, then hooks the
 * opening of windows where a global `window` exists.
 */
import { publishAll } from '../names/names.ts';
import { ApplicationObjectNames, ApplicationObjects } from './application-objects.ts';
import { Connections } from './connections.ts';
import { Resources } from './resources.ts';
import { installWindowAddressRewrite } from './window-addresses.ts';

publishAll('Qel.Env', { ApplicationObjectNames, ApplicationObjects, Connections, Resources });

// A worker has no windows to open.
if (typeof window !== 'undefined') installWindowAddressRewrite(window);
