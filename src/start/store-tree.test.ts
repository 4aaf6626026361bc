import { expect, test } from 'vitest';
import { publish, publishGlobal, resolveName } from '../foundation/names/names.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { addProcess, hasError, StartupScreenReducer, updateProcessStatus } from '../state/startup-card.ts';
import { setupQelStore } from './store-tree.ts';

test('the workflow watcher runs the command of each task it comes to, and closes the panels at the end', () => {
  const log: string[] = [];
  const surface = (state = {}, action: any) => {
    if (action.type.startsWith('CLOSE_ALL')) log.push(action.type);
    return state;
  };
  publishGlobal('Library', {
    StoreSurfaces: {
      modalReducer: (state = {}) => state,
      workflowPanelReducer: surface,
      fullScreenPanelReducer: (state = {}) => state,
      closeAllWorkflowPanel: () => ({ type: 'CLOSE_ALL_WORKFLOW_PANEL' }),
      closeAllFullScreenPanel: () => ({ type: 'CLOSE_ALL_FULLSCREENPANEL' }),
    },
  });
  publish(
    'Qel.MX.Workflow.reducers',
    (state = { Workflow: { data: {} }, ProcessArr: [] }, { type, data }: any) =>
      type === 'TASK' ? { ...state, Workflow: { data } } : state,
  );
  publish('Qel.MX.Form.reducers', (state = {}) => state);

  const store = setupQelStore();
  const step = (type: string, wfsID: string) =>
    store.dispatch({
      type: 'TASK',
      data: { type, wfsID, currentCommand: { exec: () => log.push(`${type} ${wfsID}`) } },
    });
  step('start', 'photo');
  step('update', 'photo');
  step('next', 'note');
  step('back', 'photo');
  step('finish', 'photo');
  store.dispatch({ type: 'TASK', data: {} });
  step('start', 'photo');

  expect(log).toEqual([
    'start photo',
    'next note',
    'back photo',
    'CLOSE_ALL_WORKFLOW_PANEL',
    'CLOSE_ALL_FULLSCREENPANEL',
    'start photo',
  ]);
  expect(resolveName('QEL_Store' as string)).toBe(store);
  expect(StoreManager.get('QEL.OVV.MainContainer.mode')).toBe('MODE_SEARCH');
  expect(StoreManager.get('QEL.GC.StartupScreen.title')).toBe('Progress Tracker');
});

test('a failed start empties the card and keeps its message unless it brings one', () => {
  const actions = [addProcess('init', 'Loading Map'), updateProcessStatus('init', 'ERROR'), hasError(true)];
  const failed = actions.reduce(StartupScreenReducer, undefined as any);
  expect(failed).toMatchObject({
    hasError: true,
    processes: [],
    errorMessage: 'Please Restart The Application',
  });
  expect(StartupScreenReducer(failed, hasError(true, 'No map')).errorMessage).toBe('No map');
});
