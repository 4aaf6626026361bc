import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import {
  form,
  NOTES,
  openWorkflowWorld,
  process,
  recordsOf,
  service,
  type WorkflowWorld,
} from '../../../testing/workflow-world.ts';
import { publish, resolveName } from '../../foundation/names/names.ts';
import { getCurrentState } from '../state/current-state.ts';
import { Executed } from '../steps/executed.ts';

let world: WorkflowWorld;

beforeEach(async () => {
  world = await openWorkflowWorld();
});
afterEach(() => publish('Qel.Cookbook.Stator.DebugStore', undefined));

const steps = process({ ask: form('TITLE'), store: service('TransactRecord') }, [
  'start > ask',
  'ask > store',
  'store > end',
]);

test('a run is written down for the test tool: its records, each state, and what was entered', async () => {
  const start = await world.start(steps, { RecordMode: 'TRUE' }, recordsOf({ APN: '7' }));
  const field = await vi.waitUntil(() => document.querySelector<HTMLInputElement>('#TITLE'));
  await userEvent.fill(field, 'Fence');
  document.querySelector<HTMLElement>('.panel-footer button')!.click();
  const name = start._params.fileName.split('/').at(-1);
  const file = `$(PRODUCTION).bpmnJSON/JSONTest_${name}.json`;
  const trace = await vi.waitUntil(async () => (await world.ask('GetFile.aspx', { file })).data);
  expect(Object.keys(trace)).toEqual([
    'isDebug',
    'testState',
    'mockData',
    'filteredFields',
    'baseRecord',
    'bpmnFile',
  ]);
  expect(trace.baseRecord).toMatchObject({ APN: '7', resource: NOTES });
  expect(trace.mockData).toEqual([{ TITLE: 'Fence', resource: NOTES, wfsID: 'ask' }]);
  expect(trace.testState.map(({ wfsID }: any) => wfsID)).toEqual(['ask', 'store']);
  expect(trace.testState[0].recordSet.TITLE).toBe('Fence');
  expect(trace.testState[0]).not.toHaveProperty('tasks');
});

test('the tool that plays it back sees no steps, and its records take the place of the user', async () => {
  publish('Qel.Cookbook.Stator.DebugStore', {
    isDebug: true,
    Counter: { ask: 1 },
    ask: [
      { loopIteration: 0, recordSet: recordsOf({ TITLE: 'first' }) },
      { loopIteration: 1, recordSet: recordsOf({ TITLE: 'second' }) },
    ],
  });
  const steps = process({ ask: form('TITLE') }, ['start > ask', 'ask > end']);
  const finished = vi.fn();
  Executed.addCallback(finished);
  await world.start(steps);
  await vi.waitFor(() =>
    expect(finished).toHaveBeenCalledWith(expect.objectContaining({ action: 'finish' }), expect.anything()),
  );
  Executed.removeCallback(finished);
  expect(document.querySelector('.panel')).toBeNull();
  expect(getCurrentState()?.recordSet.getByIndex(0)?.val('TITLE')).toBe('second');
});

test('design tools find the tasks by component and by class', () => {
  const tools = new (resolveName('Qel.Toolkit.Stator.loadDTCs' as string))();
  expect(tools.getAllComponentNames()).toEqual([
    'InputValidator',
    'ModalMap',
    'QueryWrapper',
    'CreateRecordWrapper',
    'ShowInSurfaceCommand',
    'TransactRecord',
    'TransformRecordWrapper',
  ]);
  for (const [className, entry] of Object.entries<any>(tools.getAllDTCs())) {
    const Task = resolveName(className as string);
    expect(new Task({}).getDTC()).toBe(entry);
    expect(entry.inputParams.properties.ClassName.value).toBe(className);
  }
});
