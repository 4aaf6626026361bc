/*
 * Makes the Redux action creators for five kinds of panel with one factory. A kind's `stem` goes
 * into the action type, and its field names become the keys under which the id and the panel
 * travel. `PANEL_ACTIONS` leads from a kind to its creators, while the two functions at the end
 * give creators and types the names under which they are published.
 */
import {
  COMMAND_MENU_PANEL,
  FULL_SCREEN_PANEL,
  MODAL,
  MODAL_V2,
  type PanelKind,
  WORKFLOW_PANEL,
} from './kinds.ts';
import type { CommandBarName, PanelBranch, PanelCommand } from './types.ts';

export interface PanelAction {
  type: string;
  /**
   * The keys differ from kind to kind, so the compiler can't notice a misspelled one.
   */
  [field: string]: any;
}

/** The actions of one kind of panel. */
function actionsOf({ stem, idField, panelField, isModal }: PanelKind) {
  return {
    /** @param params the panel under the kind's name for it, `onCloseCallback`, and for modals `preventOutsideClose`. */
    create: (params: Record<string, any>): PanelAction => ({
      type: `CREATE_${stem}`,
      [panelField]: params[panelField],
      ...(isModal && { preventOutsideClose: params.preventOutsideClose }),
      onCloseCallback: params.onCloseCallback,
    }),
    /** A panel that comes back after another one also brings back what the kind keeps of the newest. */
    open: (id: string, kept?: Pick<PanelBranch, 'onCloseCallback' | 'preventOutsideClose'>): PanelAction => ({
      type: `OPEN_${stem}`,
      [idField]: id,
      ...(kept && { kept }),
    }),
    close: (id: string): PanelAction => ({ type: `CLOSE_${stem}`, [idField]: id }),
    remove: (id: string): PanelAction => ({ type: `REMOVE_${stem}`, [idField]: id }),
    closeAll: (): PanelAction => ({ type: `CLOSE_ALL_${stem}` }),
    // The panel's id goes under the kind's own key, whereas `wfsId`, `commandSet` and `command`
    // are called the same for every kind.
    addCommand: (
      id: string,
      wfsId: string,
      commandSet: CommandBarName,
      command: PanelCommand,
    ): PanelAction => ({
      type: `ADD_${stem}_COMMAND`,
      [idField]: id,
      wfsId,
      commandSet,
      command,
    }),
    addPage: (id: string, wfsId: string): PanelAction => ({ type: `ADD_${stem}_PAGE`, [idField]: id, wfsId }),
    addName: (id: string, name: string): PanelAction => ({ type: `ADD_${stem}_NAME`, [idField]: id, name }),
    addTitle: (id: string, title: string): PanelAction => ({
      type: `ADD_${stem}_TITLE`,
      [idField]: id,
      title,
    }),
  };
}

/**
 * Derived from the factory, so a new creator shows up here by itself; `publishedCreators` has to
 * be extended by hand.
 */
export type PanelActions = ReturnType<typeof actionsOf>;

export const modalActions = actionsOf(MODAL);
const modalV2Actions = actionsOf(MODAL_V2);
export const workflowPanelActions = actionsOf(WORKFLOW_PANEL);
const fullScreenPanelActions = actionsOf(FULL_SCREEN_PANEL);
const commandMenuPanelActions = actionsOf(COMMAND_MENU_PANEL);

/**
 * The keys are the kind objects themselves, compared by identity: a copy of a kind finds nothing.
 */
export const PANEL_ACTIONS = new Map<PanelKind, PanelActions>([
  [MODAL, modalActions],
  [MODAL_V2, modalV2Actions],
  [WORKFLOW_PANEL, workflowPanelActions],
  [FULL_SCREEN_PANEL, fullScreenPanelActions],
  [COMMAND_MENU_PANEL, commandMenuPanelActions],
]);

/** The names under which a kind's creators are published: `createModal`, `closeAllModal`, `addModalPage`. */
export function publishedCreators({ name }: PanelKind, actions: PanelActions) {
  return {
    [`create${name}`]: actions.create,
    // Wrapped so that a second argument from outside is dropped and `kept` can't be set through
    // the published creator.
    [`open${name}`]: (id: string) => actions.open(id),
    [`close${name}`]: actions.close,
    [`remove${name}`]: actions.remove,
    [`closeAll${name}`]: actions.closeAll,
    [`add${name}Command`]: actions.addCommand,
    [`add${name}Page`]: actions.addPage,
    [`add${name}Name`]: actions.addName,
    [`add${name}Title`]: actions.addTitle,
  };
}

/** The kind's action types, each published under its own text. */
export function publishedTypes({ stem }: PanelKind): Record<string, string> {
  // These texts are put together separately from those in `actionsOf` and must stay equal to them:
  // five of the form `CREATE_` plus stem, four of the form `ADD_` plus stem plus `_PAGE`.
  const operations = ['CREATE', 'OPEN', 'CLOSE', 'REMOVE', 'CLOSE_ALL'].map((name) => `${name}_${stem}`);
  const additions = ['COMMAND', 'PAGE', 'NAME', 'TITLE'].map((name) => `ADD_${stem}_${name}`);
  return Object.fromEntries([...operations, ...additions].map((type) => [type, type]));
}
