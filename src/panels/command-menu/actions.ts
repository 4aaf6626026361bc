import type { RecordSet } from '../../records/record-set.ts';

export const CREATE_COMMAND_MENU = 'CREATE_COMMAND_MENU';
export const SELECT_COMMAND_MENU_ITEM = 'SELECT_COMMAND_MENU_ITEM';
export const RUN_COMMAND_MENU_ITEM = 'RUN_COMMAND_MENU_ITEM';
export const COMMAND_MENU_BACK = 'COMMAND_MENU_BACK';
export const CLOSE_COMMAND_MENU = 'CLOSE_COMMAND_MENU';
export const COMMAND_MENU_SET_PATH = 'COMMAND_MENU_SET_PATH';

/** Labels, in the order in which they show. Behind each stands another menu, or the key of what it starts. */
export interface Menu {
  [label: string]: string | Menu;
}

/** The labels from the top of a menu down to the list that shows. */
export type MenuPath = string[];

export interface MenuSettings {
  menu: Menu;
  id: string;
  /** What the chosen entry is started for. */
  recordSet?: RecordSet;
  /** Id of the panel that holds the menu. */
  containerId?: string;
  /** Field that holds the keys of what can be started. */
  atKeyField?: string;
}

export const createCommandMenu = ({ payload }: { payload: MenuSettings }) => ({
  type: CREATE_COMMAND_MENU,
  payload: payload.menu,
  id: payload.id,
  recordSet: payload.recordSet,
  containerId: payload.containerId,
  atKeyField: payload.atKeyField,
});

export const selectCommandMenuItem = ({ selected }: { selected: string }) => ({
  type: SELECT_COMMAND_MENU_ITEM,
  selected,
});

export const runCommandMenuItem = ({ selected, value }: { selected?: string; value?: string }) => ({
  type: RUN_COMMAND_MENU_ITEM,
  selected,
  value,
});

export const commandMenuBack = () => ({ type: COMMAND_MENU_BACK });

export const closeCommandMenu = (params?: unknown) => ({ type: CLOSE_COMMAND_MENU, params });

export const setPath = (newPath: MenuPath) => ({ type: COMMAND_MENU_SET_PATH, newPath });
