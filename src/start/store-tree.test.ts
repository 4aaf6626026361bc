/*
 * Checks the assembled store through its global name and its text paths, and the startup card's
 * reducer on its own, without a store.
 */
import { expect, test } from 'vitest';
import { resolveName } from '../foundation/names/names.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { addProcess, hasError, StartupScreenReducer, updateProcessStatus } from '../state/startup-card.ts';
import { setupQelStore } from './store-tree.ts';

test('the store is there by name, with all its branches', () => {
  const store = setupQelStore();
  expect(resolveName('QEL_Store' as string)).toBe(store);
  expect(StoreManager.get('QEL.OVV.MainContainer.mode')).toBe('MODE_SEARCH');
  expect(StoreManager.get('QEL.GC.StartupScreen.title')).toBe('Progress Tracker');
  expect(StoreManager.get('QEL.MX')).toEqual({ Workflow: {}, ProcessArr: [] });
});

test('a failed start empties the card and keeps its message unless it brings one', () => {
  // Starting from undefined makes the reducer begin with its own initial state, and reduce feeds
  // each result to the next action.
  const actions = [addProcess('init', 'Loading Map'), updateProcessStatus('init', 'ERROR'), hasError(true)];
  const failed = actions.reduce(StartupScreenReducer, undefined as any);
  expect(failed).toMatchObject({
    hasError: true,
    processes: [],
    errorMessage: 'Please Restart The Application',
  });
  // The failed state already holds the default message, so this shows that a message in the action
  // wins over it.
  expect(StartupScreenReducer(failed, hasError(true, 'No map')).errorMessage).toBe('No map');
});
