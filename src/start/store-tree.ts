import { combineReducers, type Reducer, type StateFromReducersMapObject } from 'redux';
import { publishGlobal, resolveName } from '../foundation/names/names.ts';
import { asynchronousActions } from '../foundation/store/store.ts';
import { type AppStore, StoreManager } from '../foundation/store/store-manager.ts';
import type { ClassicBranches } from '../panels/classic/branches.ts';
import { fullScreenPanelActions, workflowPanelActions } from '../panels/state/actions.ts';
import { fullScreenPanelReducer, modalReducer, workflowPanelReducer } from '../panels/state/reducers.ts';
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

/** The running task as the workflow's reducer leaves it. */
interface WorkflowTask {
  wfsID?: string;
  type?: string;
  currentCommand?: { exec(): void };
  subprocessId?: string;
}

/** The running workflow, and those that wait until it ends. */
interface WorkflowState {
  Workflow: { data: WorkflowTask | null };
  ProcessArr: unknown[];
}

/** A branch whose room isn't built yet: its reducer is found by name, and the branch stays empty without one. */
function toCome<State>(name: string): Reducer<State, any> {
  return resolveName(name) ?? ((state = {} as State) => state);
}

/** `QEL.GC`: the panels that the store draws. */
const panels = {
  FullScreenPanel: fullScreenPanelReducer,
  WorkflowPanel: workflowPanelReducer,
  Modal: modalReducer,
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
    GC: StateFromReducersMapObject<typeof panels> & Partial<ClassicBranches>;
    MX: WorkflowState;
    RF: Record<string, any>;
    OVV: StateFromReducersMapObject<typeof screens>;
  };
}

/** Runs the command of each task that the workflow comes to, and closes the panels when it finishes. */
function driveWorkflows(): void {
  let currentId = '';
  StoreManager.subscribe('QEL.MX.Workflow.data', (task) => {
    if (!task?.wfsID || !task.type || !task.currentCommand) return;
    const previousId = currentId;
    currentId = task.wfsID;
    if (previousId !== currentId || task.type === 'start') {
      task.currentCommand.exec();
    } else if (task.type === 'finish') {
      const { dispatch } = StoreManager.getStore();
      dispatch(workflowPanelActions.closeAll());
      dispatch(fullScreenPanelActions.closeAll());
    }
  });
}

/** Creates the one central store of the app. Everything in it stands below the root key "QEL". */
export function setupQelStore(): AppStore {
  const QEL = combineReducers({
    GC: combineReducers(panels),
    MX: toCome<WorkflowState>('Qel.MX.Workflow.reducers'),
    RF: toCome<Record<string, any>>('Qel.MX.Form.reducers'),
    OVV: combineReducers(screens),
  });
  const store = StoreManager.init({ QEL }, asynchronousActions);
  publishGlobal('QEL_Store', store);
  driveWorkflows();
  return store;
}
