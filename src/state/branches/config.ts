import { listOf } from '../../foundation/connection/types.ts';
import { isGiven, isTrue } from '../../foundation/util/texts.ts';
import type { ReplicatedTable } from '../../offline/replication/replicated-table.ts';

export const SET_CONFIG = 'SET_CONFIG';

/**
 * The app configuration file as loaded, with the login name and the connection that lists and menus use. A file may hold more;
 * what the app reads of it is named here, so that the compiler knows the paths.
 */
export interface AppConfigState {
  login?: string;
  /** "LOCAL" when the local connection exists, else "MX". */
  ConnectionId?: string;
  menusToLoad?: { menuType?: string; fileName?: string }[];
  /** Files of layers that each user has for himself. */
  layersToLoad?: string[];
  /** The tables that the device keeps. */
  localCacheTables?: ReplicatedTable[];
  /** How they are kept in step: seconds between two runs, milliseconds for an answer. */
  syncParams?: { syncOnStartup?: boolean; syncCycleTime?: number; requestTimeout?: number };
}

/** A list of the file may be its only entry, and an empty one the empty text. */
function entriesOf<Entry>(list: Entry[]): Entry[] {
  return listOf<Entry>(list).filter(isGiven);
}

/** Files may tell yes and no as texts, and nothing as an empty one. */
function withFlags<Settings extends object>(settings: Settings, ...names: (keyof Settings)[]): Settings {
  const read: any = { ...settings };
  for (const name of names) {
    if (isGiven(read[name])) read[name] = isTrue(read[name]);
    else delete read[name];
  }
  return read;
}

/** Takes the file as it was written. Whoever reads the store finds lists where it names several, and true where it says yes. */
export function setConfig(file: AppConfigState) {
  const config = { ...file };
  const { menusToLoad, layersToLoad, localCacheTables, syncParams } = file;
  if (menusToLoad !== undefined) config.menusToLoad = entriesOf(menusToLoad);
  if (layersToLoad !== undefined) config.layersToLoad = entriesOf(layersToLoad);
  if (localCacheTables !== undefined) {
    config.localCacheTables = entriesOf(localCacheTables).map((table) =>
      withFlags(table, 'optional', 'ignoreSyncErrors'),
    );
  }
  if (syncParams) config.syncParams = withFlags(syncParams, 'syncOnStartup');
  return { type: SET_CONFIG, config } as const;
}

export function configReducer(
  state: AppConfigState = {},
  action: ReturnType<typeof setConfig> | { type: '' },
): AppConfigState {
  return action.type === SET_CONFIG ? { ...state, ...action.config } : state;
}
