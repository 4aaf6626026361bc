import { expect, test } from 'vitest';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { driveWorkflows } from './driver.ts';

/** A store whose workflow is whatever the last action brought. */
function openStore() {
  StoreManager.init({
    QEL: (state: any = { MX: { Workflow: { data: null } } }, { type, data }: any) => {
      if (type === 'TASK') return { ...state, MX: { Workflow: { data } } };
      return type.startsWith('CLOSE_ALL') ? { ...state, closed: [...(state.closed ?? []), type] } : state;
    },
  });
  driveWorkflows();
  return StoreManager.getStore();
}

test('each element that the workflow comes to is run once, and the panels are closed at the end', () => {
  const store = openStore();
  const log: string[] = [];
  const take = (data: object) => store.dispatch({ type: 'TASK', data });
  const step = (type: string, wfsID: string) => {
    const data = { type, wfsID, currentCommand: { exec: () => log.push(`${type} ${wfsID}`) } };
    take(data);
    return data;
  };
  step('start', 'photo');
  step('update', 'photo');
  const note = step('next', 'note');
  take({ ...note, type: 'createNewSurfaceContainer' });
  // A way that leads back to the same element asks anew.
  step('next', 'note');
  // Back from under a nested workflow, the step is still on show.
  step('start', 'inner');
  take(note);
  step('back', 'photo');
  expect(store.getState().QEL.closed).toBeUndefined();
  step('finish', 'photo');
  expect(log).toEqual(['start photo', 'next note', 'next note', 'start inner', 'back photo']);
  expect(store.getState().QEL.closed).toEqual(['CLOSE_ALL_WORKFLOW_PANEL', 'CLOSE_ALL_FULLSCREEN_PANEL']);
});
