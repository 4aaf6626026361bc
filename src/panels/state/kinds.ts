import type { StorePath } from '../../foundation/store/store-path.ts';

/** The fields by which one kind of panel differs from the others in the store and in its actions. */
export interface PanelKind {
  /** Ends the names of the kind's action creators: `createModal`, `addModalPage`. */
  name: string;
  /** Stands in its action types: "CREATE_MODAL". */
  stem: string;
  /** Branch of the store. */
  branch: StorePath;
  /** Field of the branch that lists the panels. */
  list: string;
  /** Field of an action that names the panel. */
  idField: string;
  /** Field of the create action that carries the new panel. */
  panelField: string;
  /** Whether a cover lies under the panel, which closes it at a tap. */
  isModal?: boolean;
  /** What happens to a second panel with an id that is listed already. */
  createTwice: 'add' | 'ignore' | 'replace';
  /** Whether several panels may be shown, so that closing one leaves the kind open while another is shown. */
  isStacked?: boolean;
}

export const MODAL: PanelKind = {
  name: 'Modal',
  stem: 'MODAL',
  branch: 'QEL.GC.Modal',
  list: 'modals',
  idField: 'modalId',
  panelField: 'modal',
  isModal: true,
  createTwice: 'add',
};

export const MODAL_V2: PanelKind = { ...MODAL, name: 'ModalV2', stem: 'MODALV2', branch: 'QEL.GC.ModalV2' };

export const WORKFLOW_PANEL: PanelKind = {
  name: 'WorkflowPanel',
  stem: 'WORKFLOW_PANEL',
  branch: 'QEL.GC.WorkflowPanel',
  list: 'workflowPanels',
  idField: 'workflowPanelId',
  panelField: 'workflowPanel',
  createTwice: 'ignore',
  isStacked: true,
};

export const FULL_SCREEN_PANEL: PanelKind = {
  name: 'FullScreenPanel',
  stem: 'FULLSCREEN_PANEL',
  branch: 'QEL.GC.FullScreenPanel',
  list: 'fullScreenPanels',
  idField: 'fullScreenPanelId',
  panelField: 'fullScreenPanel',
  createTwice: 'add',
};

export const COMMAND_MENU_PANEL: PanelKind = {
  name: 'CommandMenuPanel',
  stem: 'COMMANDMENU_PANEL',
  branch: 'QEL.GC.CommandMenuPanel',
  list: 'CommandMenuPanels',
  idField: 'CommandMenuPanelId',
  panelField: 'commandMenuPanel',
  createTwice: 'replace',
  isStacked: true,
};
