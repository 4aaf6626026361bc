import { GetProperty } from '../../foundation/util/aliases.ts';
import {
  CLOSE_COMMAND_MENU,
  COMMAND_MENU_BACK,
  COMMAND_MENU_SET_PATH,
  CREATE_COMMAND_MENU,
  type MenuPath,
  type MenuSettings,
  RUN_COMMAND_MENU_ITEM,
  SELECT_COMMAND_MENU_ITEM,
} from './actions.ts';

/** The branch "QEL.GC.CommandMenu"; without a menu it is empty. */
export interface CommandMenuState extends Partial<MenuSettings> {
  /** The last action. */
  type?: string;
  path?: MenuPath;
  /** The places that the user has left, the latest last; and those left by going back. */
  operationManager?: { undo: MenuPath[]; redo: MenuPath[] };
  /** Label of the chosen entry until it is started. */
  selectionKey?: string;
}

/** The user leaves a place for another one, and can go back to it. */
function goTo(state: CommandMenuState, path: MenuPath): CommandMenuState {
  const undo = [...state.operationManager!.undo, state.path!];
  return { ...state, path, operationManager: { undo, redo: [] } };
}

function goBack(state: CommandMenuState): CommandMenuState {
  const { undo, redo } = state.operationManager!;
  if (undo.length === 0) return state;
  const operationManager = { undo: undo.slice(0, -1), redo: [...redo, state.path!] };
  return { ...state, path: undo.at(-1), operationManager };
}

function select(state: CommandMenuState, label: string): CommandMenuState {
  const path = state.path!;
  const list = GetProperty(state.menu, path);
  if (typeof list !== 'object' || list === null) return state;
  // The menu stays where it is, under what is started.
  if (typeof GetProperty(list, [label]) === 'string') return { ...state, selectionKey: label };
  return goTo(state, [...path, label]);
}

export function commandMenuReducer(state: CommandMenuState = {}, action: any): CommandMenuState {
  const { type } = action;
  const noted = { ...state, type };
  switch (type) {
    case CREATE_COMMAND_MENU: {
      const { payload: menu, id, containerId, recordSet, atKeyField } = action;
      const operationManager = { undo: [], redo: [] };
      return { ...noted, menu, id, containerId, recordSet, atKeyField, path: [], operationManager };
    }
    case SELECT_COMMAND_MENU_ITEM:
      return state.menu ? select(noted, action.selected) : noted;
    case COMMAND_MENU_BACK:
      return state.menu ? goBack(noted) : noted;
    case COMMAND_MENU_SET_PATH:
      return state.menu ? goTo(noted, action.newPath) : noted;
    case RUN_COMMAND_MENU_ITEM: {
      const { selectionKey: _, ...others } = noted;
      return others;
    }
    case CLOSE_COMMAND_MENU:
      return Object.keys(state).length > 0 ? {} : state;
    default:
      return state;
  }
}
