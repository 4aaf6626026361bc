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

export const setConfig = (config: AppConfigState) => ({ type: SET_CONFIG, config }) as const;

export function configReducer(
  state: AppConfigState = {},
  action: ReturnType<typeof setConfig> | { type: '' },
): AppConfigState {
  return action.type === SET_CONFIG ? { ...state, ...action.config } : state;
}
