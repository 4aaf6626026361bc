/*
 * Gathers the views, reducers, action types and action creators of the panels into one flat
 * object, keyed by the names under which other code looks them up. The classic and menu actions
 * come in as spreads of whole modules, so a new export in one of those modules becomes a published
 * name by itself. What belongs to the kinds in PANEL_ACTIONS is added after the literal, by the
 * loop at the end. All entries share one namespace, in which a later one replaces an earlier one
 * of the same name without a word.
 */
import * as confirmActions from './classic/confirmation/actions.ts';
import { Confirm, ConfirmContainer } from './classic/confirmation/confirm-view.tsx';
import { confirmReducer } from './classic/confirmation/reducer.ts';
import * as detailsActions from './classic/details/actions.ts';
import { DetailsContainer } from './classic/details/details-view.tsx';
import { detailsReducer } from './classic/details/reducer.ts';
import * as recordingActions from './classic/recording/actions.ts';
import { AALPanelContainer } from './classic/recording/recording-view.tsx';
import { aalPanelReducer } from './classic/recording/reducer.ts';
import * as sectionActions from './classic/sections/actions.ts';
import { sectionPanelReducer } from './classic/sections/reducer.ts';
import { SectionPanelContainer } from './classic/sections/sections-view.tsx';
import * as commandMenuActions from './command-menu/actions.ts';
import { CommandMenu } from './command-menu/menu-view.tsx';
import { commandMenuReducer } from './command-menu/reducer.ts';
import {
  CommandMenuPanelContainer,
  Desktop,
  FullScreenPanelContainer,
  ModalContainer,
  ModalContainerV2,
  WorkflowPanelContainer,
} from './containers.tsx';
import { PANEL_ACTIONS, publishedCreators, publishedTypes } from './state/actions.ts';
import {
  CommandMenuPanelReducer,
  fullScreenPanelReducer,
  modalReducer,
  modalReducerV2,
  workflowPanelReducer,
} from './state/reducers.ts';
import { CommandBar } from './views/command-bar.tsx';
import { ExternalWrapper } from './views/external-wrapper.tsx';
import { Modal, ModalFooter, ModalV2 } from './views/modals.tsx';

/**
 * What other code finds under `Library.StoreSurfaces`: views, reducers, and every action type and creator by its own
 * name. `Modal` is the view here; the container class of that name stands under `Qel.Toolkit.UI.Surfaces`.
 */
export const StoreSurfaces: Record<string, unknown> = {
  ExternalWrapper,
  ModalContainer,
  Modal,
  ModalCommands: CommandBar,
  ModalFooter,
  ModalContainerV2,
  ModalV2,
  WorkflowPanelContainer,
  WorkflowPanelCommands: CommandBar,
  CommandMenuPanelContainer,
  CommandMenuPanelCommands: CommandBar,
  FullScreenPanelContainer,
  FullScreenPanelCommands: CommandBar,
  Desktop,
  Confirm,
  ConfirmContainer,
  CommandMenu,
  DetailsContainer,
  AALPanelContainer,
  SectionPanelContainer,
  AALPanelActions: { ...recordingActions },

  ...confirmActions,
  ...commandMenuActions,
  ...detailsActions,
  ...recordingActions,
  ...sectionActions,

  modalReducer,
  modalReducerV2,
  workflowPanelReducer,
  CommandMenuPanelReducer,
  fullScreenPanelReducer,
  confirmReducer,
  commandMenuReducer,
  detailsReducer,
  aalPanelReducer,
  sectionPanelReducer,
};

// Runs while the module loads, so whoever imports the table finds it complete. A kind that is
// added to PANEL_ACTIONS needs no entry of its own here, except for its views and its reducer.
for (const [kind, actions] of PANEL_ACTIONS) {
  // Types are copied first and creators after them. A name that equals one in the literal above
  // would take its place.
  Object.assign(StoreSurfaces, publishedTypes(kind), publishedCreators(kind, actions));
}
