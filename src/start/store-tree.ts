import { combineReducers, type Reducer } from 'redux';
import { noteMissing } from '../foundation/names/missing-names.ts';
import { publishGlobal, resolveName } from '../foundation/names/names.ts';
import { asynchronousActions } from '../foundation/store/store.ts';
import { type AppStore, type ReducerTable, StoreManager } from '../foundation/store/store-manager.ts';
import { cardListReducer } from '../state/branches/card-list.ts';
import { configReducer } from '../state/branches/config.ts';
import { contactDetailReducer } from '../state/branches/contact-detail.ts';
import { detailPanelReducer } from '../state/branches/detail-panel.ts';
import { legendReducer } from '../state/branches/legend-panel.ts';
import { mainContainerReducer } from '../state/branches/main-container.ts';
import { menuReducer } from '../state/branches/menu.ts';
import { searchToolbarReducer } from '../state/branches/search-toolbar.ts';
import { sidePanelReducer } from '../state/branches/side-panel.ts';
import { vantuMapReducer } from '../state/branches/vantu-map.ts';
import { StartupScreenReducer } from '../state/startup-card.ts';

const SURFACES = 'Library.StoreSurfaces';

/** The reducer that a room further down has published; its branch stays empty while that room is not loaded. */
function publishedReducer(name: string): Reducer<any, any> {
  const reducer = resolveName(name);
  if (typeof reducer === 'function') return reducer;
  noteMissing(name);
  return (state = {}) => state;
}

function dispatchPublished(creatorName: string): void {
  const create = resolveName(`${SURFACES}.${creatorName}`);
  if (create) StoreManager.getStore().dispatch(create());
}

/** The running task as the workflow's reducer leaves it. */
interface WorkflowTask {
  wfsID?: string;
  type?: string;
  currentCommand?: { exec(): void };
}

/** Runs the command of each task that the workflow comes to, and closes the panels when it finishes. */
function driveWorkflows(): void {
  let currentId = '';
  StoreManager.subscribe('QEL.MX.Workflow.data', (task: WorkflowTask | null) => {
    if (!task?.wfsID || !task.type || !task.currentCommand) return;
    const previousId = currentId;
    currentId = task.wfsID;
    if (previousId !== currentId || task.type === 'start') {
      task.currentCommand.exec();
    } else if (task.type === 'finish') {
      dispatchPublished('closeAllWorkflowPanel');
      dispatchPublished('closeAllFullScreenPanel');
    }
  });
}

/** Creates the one central store of the app. Everything in it stands below the root key "QEL". */
export function setupQelStore(): AppStore {
  const screens: ReducerTable = {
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
  };
  const surfaces: ReducerTable = {
    FullScreenPanel: publishedReducer(`${SURFACES}.fullScreenPanelReducer`),
    WorkflowPanel: publishedReducer(`${SURFACES}.workflowPanelReducer`),
    Modal: publishedReducer(`${SURFACES}.modalReducer`),
    StartupScreen: StartupScreenReducer,
  };
  const root: ReducerTable = {
    GC: combineReducers(surfaces),
    MX: publishedReducer('Qel.MX.Workflow.reducers'),
    RF: publishedReducer('Qel.MX.Form.reducers'),
    OVV: combineReducers(screens),
  };
  const store = StoreManager.init({ QEL: combineReducers(root) }, asynchronousActions);
  publishGlobal('QEL_Store', store);
  driveWorkflows();
  return store;
}
