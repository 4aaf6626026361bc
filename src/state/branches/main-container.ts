/**
 * Holds the mode of the main container and whether its slide menu is open. The reducer links the
 * two in one direction: setting a mode closes the menu, while toggling the menu leaves the mode
 * alone.
 */
const MAINCONTAINER_SETMODE = 'MAINCONTAINER_SETMODE';
const MAINCONTAINER_TOGGLESLIDEMENU = 'MAINCONTAINER_TOGGLESLIDEMENU';

export const MODE = {
  SEARCH: 'MODE_SEARCH',
  MYSITES: 'MODE_MYSITES',
  MYSITESLIST: 'MODE_MYSITELIST',
  MYCONTACTS: 'MODE_MYCONTACTS',
  MYTOURS: 'MODE_MYTOURS',
} as const;

/**
 * The union of the values in `MODE`, not of its keys: a new entry there widens this type by
 * itself.
 */
export type Mode = (typeof MODE)[keyof typeof MODE];

export interface MainContainerState {
  mode: Mode;
  menuIsShown: boolean;
}

export const setMode = (mode: Mode) => ({ type: MAINCONTAINER_SETMODE, mode }) as const;
export const toggleSlideMenu = () => ({ type: MAINCONTAINER_TOGGLESLIDEMENU }) as const;

export function mainContainerReducer(
  state: MainContainerState = { mode: MODE.SEARCH, menuIsShown: false },
  action: ReturnType<typeof setMode> | ReturnType<typeof toggleSlideMenu>,
): MainContainerState {
  switch (action.type) {
    case MAINCONTAINER_SETMODE:
      // The menu closes even when the mode stays the same.
      return { ...state, mode: action.mode, menuIsShown: false };
    case MAINCONTAINER_TOGGLESLIDEMENU:
      return { ...state, menuIsShown: !state.menuIsShown };
    default:
      return state;
  }
}
