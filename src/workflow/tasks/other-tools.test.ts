/*
 * Runs small workflows in a browser page against a test world that is opened anew for each test.
 * The first two tests fill in forms by hand, read the trace file that a recorded run leaves
 * behind, and play one back. The third publishes recorded answers in place of a user, and the last
 * checks the list of tasks offered to design tools. Forms, files and stored transactions appear
 * with a delay, so the tests poll for them before they go on.
 */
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
// A published store would outlast its test and reach the next one, so it is taken away after each.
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
  // The trace is named after the last segment of the process's path: 'a/b/c' would give
  // 'JSONTest_c.json'.
  const name = start._params.fileName.split('/').at(-1);
  const file = `$(PRODUCTION).bpmnJSON/JSONTest_${name}.json`;
  const trace = await vi.waitUntil(async () => (await world.ask('GetFile.aspx', { file })).data);
  // Comparing the keys as a list pins their order too, not just their presence.
  expect(Object.keys(trace)).toEqual([
    'isDebug',
    'testState',
    'mockData',
    'filteredFields',
    'baseRecord',
    'bpmnFile',
  ]);
  expect(trace.baseRecord).toMatchObject({ APN: '7', resource: NOTES });
  // Two steps ran, but only the form took input, so there is one entry here against two states
  // below.
  expect(trace.mockData).toEqual([{ TITLE: 'Fence', resource: NOTES, wfsID: 'ask' }]);
  expect(trace.testState.map(({ wfsID }: any) => wfsID)).toEqual(['ask', 'store']);
  expect(trace.testState[0].recordSet.TITLE).toBe('Fence');
  expect(trace.testState[0]).not.toHaveProperty('tasks');
});

test('played back, a run takes the same way through a nested workflow, and tells where the process has changed', async () => {
  const { playRun } = await import('../../../dev/playback/play-run.ts');
  const inside = process({ inner: form('BODY') }, ['start > inner', 'inner > end']);
  const nested = { as: 'transaction', params: { ResourceName: NOTES }, inside } as const;
  const store = service('TransactRecord');
  // Two processes built with this differ only in the name of the last form, which is the change
  // that the second playback has to notice.
  const wayTo = (last: string) =>
    process({ ask: form('TITLE'), nested, [last]: form('BODY'), store }, [
      'start > ask',
      'ask > nested',
      `nested > ${last}`,
      `${last} > store`,
      'store > end',
    ]);
  const records = recordsOf({ APN: '7' });
  const params = { ResourceName: NOTES, ConnectionId: 'MX' };
  const start = await world.start(wayTo('tell'), { RecordMode: 'true' }, records);
  for (const [name, text] of Object.entries({ TITLE: 'Fence', BODY: 'inner' })) {
    await userEvent.fill(await vi.waitUntil(() => document.querySelector(`#${name}`)), text);
    // The selector asks for the panel on show, because a panel that is hidden may still be in the
    // document with a button of its own.
    document
      .querySelector<HTMLElement>('.panel[aria-hidden=false] .panel-footer .block-right button')!
      .click();
  }
  // The nested form and the last one both have a field BODY. Without waiting for the state to
  // reach 'tell', 'outer' could be typed into the nested form.
  await vi.waitFor(() => expect(getCurrentState()?.wfsID).toBe('tell'));
  await userEvent.fill(await vi.waitUntil(() => document.querySelector('#BODY')), 'outer');
  document.querySelector<HTMLElement>('.panel[aria-hidden=false] .panel-footer .block-right button')!.click();
  const { fileName } = start._params;
  const file = `$(PRODUCTION).bpmnJSON/JSONTest_${fileName.split('/').at(-1)}.json`;
  const trace = await vi.waitUntil(async () => (await world.ask('GetFile.aspx', { file })).data);
  // The answer given inside the nested workflow isn't listed; only the forms of the outer process
  // are.
  expect(trace.mockData.map(({ wfsID }: any) => wfsID)).toEqual(['ask', 'tell']);

  const stored = async () => (await world.state()).transactions;
  // The run has to have stored its transaction before playback starts, or the count at the end
  // would prove nothing.
  await expect.poll(stored).toHaveLength(1);
  expect(await playRun(file, params)).toEqual([]);
  const changed = await world.putProcess(wayTo('say'));
  expect(await playRun(file, { ...params, ...changed })).toEqual(['Step 4 is say and was tell']);
  // There is still just one transaction after two playbacks, so playing back stores nothing.
  expect(await stored()).toHaveLength(1);
});

test('the tool that plays it back sees no steps, and its records take the place of the user', async () => {
  // The counter for 'ask' stands at 1, and the answer expected at the end is 'second', from the
  // entry with loopIteration 1.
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
  // The callback is added before the start, so that a run that finishes quickly isn't missed.
  Executed.addCallback(finished);
  await world.start(steps);
  await vi.waitFor(() =>
    expect(finished).toHaveBeenCalledWith(expect.objectContaining({ action: 'finish' }), expect.anything()),
  );
  // The list of callbacks is shared, so the spy is removed before later runs can call it.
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
    // The comparison is by identity: a task made by its class name has to return the very entry
    // that the tools list under that name.
    expect(new Task({}).getDTC()).toBe(entry);
    expect(entry.inputParams.properties.ClassName.value).toBe(className);
  }
});
