/*
 * Builds the reducers of all panel kinds from one factory, which takes the action types, the field
 * names and the differing rules from the kind's record. An action that edits one panel goes
 * through `change`; those that add or drop panels build the list themselves. State is never
 * altered in place, and an action of another kind returns the same branch object.
 */
import type { PanelAction } from './actions.ts';
import {
  COMMAND_MENU_PANEL,
  FULL_SCREEN_PANEL,
  MODAL,
  MODAL_V2,
  type PanelKind,
  WORKFLOW_PANEL,
} from './kinds.ts';
import type { CommandBarName, PanelBranch, PanelCommand, PanelPage, SurfacePanel } from './types.ts';

/** A panel that is hidden already stays the same object, so that it is not drawn again. */
const hide = (panel: SurfacePanel): SurfacePanel =>
  panel.isHidden === true ? panel : { ...panel, isHidden: true };

/**
 * Each location holds one command, so a later one replaces the earlier. A bar that the page lacks
 * is created by its first command.
 */
function addCommand(page: PanelPage, bar: CommandBarName, command: PanelCommand): PanelPage {
  return { ...page, [bar]: { ...page[bar], [command.location]: command } };
}

/** Makes the reducer of one kind. Panels that an action leaves alone stay the same objects. */
function reducerOf({ stem, list, idField, panelField, isModal, createTwice, isStacked }: PanelKind) {
  return (state: PanelBranch = { [list]: [] }, action: PanelAction): PanelBranch => {
    const panels = state[list] as SurfacePanel[];
    const id = action[idField];
    // Edits every panel with the id, which can be several where `createTwice` is "add". An unknown
    // id changes no panel, yet still gives a new branch and list.
    const change = (edit: (panel: SurfacePanel) => SurfacePanel): PanelBranch => ({
      ...state,
      [list]: panels.map((panel) => (panel.id === id ? edit(panel) : panel)),
    });

    switch (action.type) {
      case `CREATE_${stem}`: {
        const panel: SurfacePanel = action[panelField];
        const isListed = panels.some((other) => other.id === panel.id);
        // Returns before the callback is stored, so that the first panel's callback stays.
        if (isListed && createTwice === 'ignore') return state;
        const others = createTwice === 'replace' ? panels.filter((other) => other.id !== panel.id) : panels;
        const { onCloseCallback, preventOutsideClose } = action;
        return {
          ...state,
          [list]: [...others, panel],
          onCloseCallback,
          ...(isModal && { preventOutsideClose }),
        };
      }
      case `OPEN_${stem}`:
        // `kept` comes last, so its callback replaces the one that a newer panel's creation left
        // in the branch.
        return { ...change((panel) => ({ ...panel, isHidden: false })), isOpen: true, ...action.kept };
      case `CLOSE_${stem}`: {
        // Only an explicit `isHidden: false` counts as shown here. With a and b shown, closing a
        // leaves a stacked kind open, but not a modal.
        const isOpen =
          isStacked === true && panels.some((panel) => panel.id !== id && panel.isHidden === false);
        return { ...change(hide), isOpen };
      }
      case `REMOVE_${stem}`:
        return { ...state, [list]: panels.filter((panel) => panel.id !== id), isOpen: false };
      case `CLOSE_ALL_${stem}`: {
        // What waits hidden for its owner stays, also when closing would drop it.
        const staying = panels.filter((panel) => panel.isHidden || !panel.removeOnClose);
        return { ...state, [list]: staying.map(hide), isOpen: false };
      }
      case `ADD_${stem}_COMMAND`: {
        const { wfsId, commandSet, command } = action;
        // The page must have been added before: without a match the command is dropped, though
        // `hasCommands` is still set.
        return change((panel) => ({
          ...panel,
          ...(!isModal && { hasCommands: true }),
          pages: panel.pages.map((page) =>
            page.wfsId === wfsId ? addCommand(page, commandSet, command) : page,
          ),
        }));
      }
      case `ADD_${stem}_PAGE`: {
        const { wfsId } = action;
        return change((panel) => ({
          ...panel,
          pages: [...panel.pages.filter((page) => page.wfsId !== wfsId), { wfsId }],
        }));
      }
      case `ADD_${stem}_NAME`:
        return change((panel) => ({ ...panel, name: action.name }));
      case `ADD_${stem}_TITLE`:
        return change((panel) => ({ ...panel, title: action.title }));
      default:
        return state;
    }
  };
}

/**
 * Both modal kinds list their panels under `modals`; only the stem in the action types tells their
 * reducers apart.
 */
export const modalReducer = reducerOf(MODAL);
export const modalReducerV2 = reducerOf(MODAL_V2);
export const workflowPanelReducer = reducerOf(WORKFLOW_PANEL);
export const fullScreenPanelReducer = reducerOf(FULL_SCREEN_PANEL);
export const CommandMenuPanelReducer = reducerOf(COMMAND_MENU_PANEL);
