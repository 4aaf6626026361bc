import type { ComponentType, VNode } from 'preact';
import { resolveName } from '../foundation/names/names.ts';
import { connected } from '../foundation/store/connected.tsx';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { type Entries, openEntries } from '../state/open-entries.ts';
import { closeCommandMenu } from './command-menu/actions.ts';
import { stepOnTop } from './on-top.ts';
import { PANEL_ACTIONS, type PanelAction } from './state/actions.ts';
import {
  COMMAND_MENU_PANEL,
  FULL_SCREEN_PANEL,
  MODAL,
  MODAL_V2,
  type PanelKind,
  WORKFLOW_PANEL,
} from './state/kinds.ts';
import type { SurfacePanel } from './state/types.ts';
import { CommandMenuPanelEvents, WorkflowPanelEvents } from './surface-events.ts';
import { ExternalWrapper } from './views/external-wrapper.tsx';
import { Modal, ModalV2 } from './views/modals.tsx';
import type { PanelsProps } from './views/panels.tsx';
import { CommandMenuPanel, FullScreenPanel, WorkflowPanel } from './views/side-panels.tsx';

type Dispatch = (action: PanelAction) => void;
type Operations = Record<string, (argument?: any) => void>;

/** The operations that every kind has, each dispatching the action of its name. */
function operationsOf(kind: PanelKind, dispatch: Dispatch): Operations {
  const actions = PANEL_ACTIONS.get(kind)!;
  const { name } = kind;
  return {
    [`create${name}`]: (params) => dispatch(actions.create(params)),
    [`open${name}`]: (id) => dispatch(actions.open(id)),
    [`close${name}`]: (id) => dispatch(actions.close(id)),
    [`remove${name}`]: (id) => dispatch(actions.remove(id)),
    [`closeAll${name}`]: () => dispatch(actions.closeAll()),
  };
}

/** With each closing, the menu goes too. */
function fullScreenOperations(dispatch: Dispatch): Operations {
  const { createFullScreenPanel, openFullScreenPanel, closeFullScreenPanel, removeFullScreenPanel } =
    operationsOf(FULL_SCREEN_PANEL, dispatch);
  const withMenu = (operation: (id: string) => void) => (id: string) => {
    operation(id);
    dispatch(closeCommandMenu());
  };
  return {
    createFullScreenPanel,
    openFullScreenPanel,
    closeFullScreenPanel: withMenu(closeFullScreenPanel),
    removeFullScreenPanel: withMenu(removeFullScreenPanel),
  };
}

/** What would be lost with the other panels of the kind that are on show: the steps of another workflow, or entries. */
function othersInUse(kind: PanelKind, id: string): Entries[] {
  const panels: SurfacePanel[] = StoreManager.get(`${kind.branch}.${kind.list}`) ?? [];
  const closed = panels.find((panel) => panel.id === id);
  return openEntries.filter(
    ({ panelKey, isHidden, hasAny, shared }) =>
      !isHidden &&
      (shared ? shared !== closed?.answers : hasAny) &&
      panels.some((panel) => panel !== closed && panel.panelKey === panelKey),
  );
}

/** Of the panels that a workflow runs in. Closing one for good ends a nested workflow, for which its parent waits. */
function workflowOperations(
  kind: PanelKind,
  events: typeof WorkflowPanelEvents,
  dispatch: Dispatch,
): Operations {
  const actions = PANEL_ACTIONS.get(kind)!;
  const { name } = kind;
  const { [`create${name}`]: create, [`open${name}`]: open } = operationsOf(kind, dispatch);
  return {
    [`create${name}`]: create,
    [`open${name}`]: open,
    [`close${name}`]: (id) => {
      dispatch(actions.close(id));
      dispatch(closeCommandMenu());
    },
    [`remove${name}`]: (id) => {
      events._notify({ action: 'remove' });
      const others = othersInUse(kind, id);
      // What lies over the step of a workflow doesn't end it.
      const isNested =
        !others.some(({ shared }) => shared) && (StoreManager.get('QEL.MX.ProcessArr')?.length ?? 0) > 0;
      const subprocessId = isNested ? StoreManager.get('QEL.MX.Workflow.data')?.subprocessId : undefined;
      if (others.length === 0) dispatch(actions.closeAll());
      if (isNested) {
        const executed = resolveName('Qel.Cookbook.Action')?.Executed;
        executed?._notify({ success: false, action: 'cancel', subprocessId });
      }
      dispatch(actions.remove(id));
    },
    closeAllModal: () => {
      dispatch(actions.closeAll());
      dispatch(closeCommandMenu());
    },
  };
}

type Host = Pick<PanelsProps, 'children' | 'isSmall'> & { clear?: boolean; additionalClassNames?: string };
const bind = (View: ComponentType<any>, kind: PanelKind, operations: (dispatch: Dispatch) => Operations) =>
  connected<Host>(View, kind.branch, operations);

export const ModalContainer = bind(Modal, MODAL, (dispatch) => operationsOf(MODAL, dispatch));
export const ModalContainerV2 = bind(ModalV2, MODAL_V2, (dispatch) => operationsOf(MODAL_V2, dispatch));
export const FullScreenPanelContainer = bind(FullScreenPanel, FULL_SCREEN_PANEL, fullScreenOperations);
export const WorkflowPanelContainer = bind(WorkflowPanel, WORKFLOW_PANEL, (dispatch) =>
  workflowOperations(WORKFLOW_PANEL, WorkflowPanelEvents, dispatch),
);
const readMenuPanels = StoreManager.reader(COMMAND_MENU_PANEL.branch);
export const CommandMenuPanelContainer = connected<Host>(
  CommandMenuPanel as ComponentType<any>,
  () => ({ ...readMenuPanels(), step: stepOnTop() }),
  (dispatch) => workflowOperations(COMMAND_MENU_PANEL, CommandMenuPanelEvents, dispatch),
);

/** The same one at each drawing, or the panels around it would all be drawn again. */
const contents: VNode = <ExternalWrapper />;

/** All kinds of panels in one place, for a page that has no layout of its own. */
export function Desktop() {
  return (
    <div>
      <ModalContainer>{contents}</ModalContainer>
      <WorkflowPanelContainer>{contents}</WorkflowPanelContainer>
      <CommandMenuPanelContainer>{contents}</CommandMenuPanelContainer>
      <FullScreenPanelContainer>{contents}</FullScreenPanelContainer>
    </div>
  );
}
