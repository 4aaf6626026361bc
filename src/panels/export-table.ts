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

  modalReducer,
  modalReducerV2,
  workflowPanelReducer,
  CommandMenuPanelReducer,
  fullScreenPanelReducer,
};

for (const [kind, actions] of PANEL_ACTIONS) {
  Object.assign(StoreSurfaces, publishedTypes(kind), publishedCreators(kind, actions));
}
