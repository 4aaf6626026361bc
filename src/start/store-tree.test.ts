import { expect, test } from 'vitest';
import { publish, resolveName } from '../foundation/names/names.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { fullScreenPanelActions, workflowPanelActions } from '../panels/state/actions.ts';
import { addProcess, hasError, StartupScreenReducer, updateProcessStatus } from '../state/startup-card.ts';
import { setupQelStore } from './store-tree.ts';

test('the workflow watcher runs the command of each task it comes to, and closes the panels at the end', () => {
  const log: string[] = [];
  publish(
    'Qel.MX.Workflow.reducers',
    (state = { Workflow: { data: {} }, ProcessArr: [] }, { type, data }: any) =>
      type === 'TASK' ? { ...state, Workflow: { data } } : state,
  );

  const store = setupQelStore();
  const step = (type: string, wfsID: string) =>
    store.dispatch({
      type: 'TASK',
      data: { type, wfsID, currentCommand: { exec: () => log.push(`${type} ${wfsID}`) } },
    });
  const openPanels = () => [
    StoreManager.get('QEL.GC.WorkflowPanel')!.isOpen,
    StoreManager.get('QEL.GC.FullScreenPanel')!.isOpen,
  ];
  store.dispatch(workflowPanelActions.open('photo'));
  store.dispatch(fullScreenPanelActions.open('album'));
  step('start', 'photo');
  step('update', 'photo');
  step('next', 'note');
  step('back', 'photo');
  expect(openPanels()).toEqual([true, true]);
  step('finish', 'photo');
  expect(openPanels()).toEqual([false, false]);
  store.dispatch({ type: 'TASK', data: {} });
  step('start', 'photo');

  expect(log).toEqual(['start photo', 'next note', 'back photo', 'start photo']);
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
