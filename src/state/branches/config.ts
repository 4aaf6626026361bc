export const SET_CONFIG = 'SET_CONFIG';

/** The app configuration file as loaded, with the login name and the connection that lists and menus use. */
export interface AppConfigState {
  login?: string;
  /** "LOCAL" when the local connection exists, else "MX". */
  ConnectionId?: string;
  menusToLoad?: { menuType?: string; fileName?: string }[];
  [key: string]: any;
}

export const setConfig = (config: AppConfigState) => ({ type: SET_CONFIG, config }) as const;

export function configReducer(
  state: AppConfigState = {},
  action: ReturnType<typeof setConfig> | { type: '' },
): AppConfigState {
  return action.type === SET_CONFIG ? { ...state, ...action.config } : state;
}
