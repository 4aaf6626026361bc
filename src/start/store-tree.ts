/*
 * Builds the app's state tree out of reducers and starts what works with it. Two plain tables,
 * panels and screens, are combined into the branches GC and OVV; they stand beside the workflow
 * branch MX and the forms branch RF, all below QEL. The same tables give StoreState its types, so
 * a reducer added to a table shows up in the state and in its type alike. setupQelStore creates
 * the store, publishes it by name, starts the workflows and hands the store back.
 */
import { combineReducers, type StateFromReducersMapObject } from 'redux';
import { formsReducer } from '../forms/state/reducer.ts';
import { publishGlobal } from '../foundation/names/names.ts';
import { asynchronousActions } from '../foundation/store/store.ts';
import { type AppStore, StoreManager } from '../foundation/store/store-manager.ts';
import type { ClassicBranches } from '../panels/classic/branches.ts';
import { commandMenuReducer } from '../panels/command-menu/reducer.ts';
import {
  CommandMenuPanelReducer,
  fullScreenPanelReducer,
  modalReducer,
  workflowPanelReducer,
} from '../panels/state/reducers.ts';
import { cardListReducer } from '../state/branches/card-list.ts';
import { configReducer } from '../state/branches/config.ts';
import { contactDetailReducer } from '../state/branches/contact-detail.ts';
import { detailPanelReducer } from '../state/branches/detail-panel.ts';
import { drawingBarReducer } from '../state/branches/drawing-bar.ts';
import { legendReducer } from '../state/branches/legend-panel.ts';
import { mainContainerReducer } from '../state/branches/main-container.ts';
import { menuReducer } from '../state/branches/menu.ts';
import { searchToolbarReducer } from '../state/branches/search-toolbar.ts';
import { sidePanelReducer } from '../state/branches/side-panel.ts';
import { vantuMapReducer } from '../state/branches/vantu-map.ts';
import { StartupScreenReducer } from '../state/startup-card.ts';
import { driveWorkflows } from '../workflow/driver.ts';
import { workflowReducer } from '../workflow/state/reducer.ts';
import type { WorkflowBranch } from '../workflow/state/types.ts';

/** `QEL.GC`: the panels that the store draws. */
const panels = {
  FullScreenPanel: fullScreenPanelReducer,
  WorkflowPanel: workflowPanelReducer,
  Modal: modalReducer,
  CommandMenuPanel: CommandMenuPanelReducer,
  CommandMenu: commandMenuReducer,
  StartupScreen: StartupScreenReducer,
};

/** `QEL.OVV`: the app's screens. */
const screens = {
  VantuConfig: configReducer,
  DetailPanel: detailPanelReducer,
  VantuMap: vantuMapReducer,
  ContactDetailPanel: contactDetailReducer,
  SearchToolbar: searchToolbarReducer,
  CardList: cardListReducer,
  MainContainer: mainContainerReducer,
  VantuMenu: menuReducer,
  LegendPanel: legendReducer,
  SidePanel: sidePanelReducer,
  DrawingBar: drawingBarReducer,
};

/** Everything in the store. Its types come from the reducers, and paths such as "QEL.OVV.DetailPanel" from here. */
export interface StoreState {
  QEL: {
    /**
     * Partial makes each classic branch possibly undefined, so code that reads one has to allow
     * for that.
     */
    GC: StateFromReducersMapObject<typeof panels> & Partial<ClassicBranches>;
    MX: WorkflowBranch;
    RF: Record<string, any>;
    OVV: StateFromReducersMapObject<typeof screens>;
  };
}

/** Creates the one central store of the app. Everything in it stands below the root key "QEL". */
export function setupQelStore(): AppStore {
  // These keys, like those of the two tables, are the segments of text paths. Renaming OVV or
  // MainContainer would leave a read of "QEL.OVV.MainContainer.mode" without its target, and a
  // path kept as text is not checked by the compiler.
  const QEL = combineReducers({
    GC: combineReducers(panels),
    MX: workflowReducer,
    RF: formsReducer,
    OVV: combineReducers(screens),
  });
  const store = StoreManager.init({ QEL }, asynchronousActions);
  publishGlobal('QEL_Store', store);
  // The driver is handed no store, so it starts only when the store has been created and
  // published. Keep it after both.
  driveWorkflows();
  return store;
}
