import { dispatch, StoreManager } from '../../foundation/store/store-manager.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import { endsBehind, flowsFrom } from '../process/way.ts';
import { getCurrentState, getParents, WORKFLOW_PATH } from '../state/current-state.ts';
import type { WorkflowRun } from '../state/run.ts';
import { isTest } from '../state/test-store.ts';
import type { WorkflowData, WorkflowState } from '../state/types.ts';
import { Executed, type StepNotice } from './executed.ts';

/** What is to be done at the end of the running workflow and of its parents, the running one's at the end. */
export const OnFinish: (() => void)[] = [];

function takeFinish({ finish }: WorkflowRun): (() => void) | undefined {
  const place = OnFinish.lastIndexOf(finish);
  return place < 0 ? undefined : OnFinish.splice(place, 1)[0];
}

const removeContainer = () => {
  const { surfaceContainer }: WorkflowState = StoreManager.get(WORKFLOW_PATH) ?? {};
  surfaceContainer?.remove();
};

/** The members of the data that the process names, as far as they hold anything. */
function exportedFrom(data: WorkflowData): Pick<StepNotice, 'export'> {
  if (!data._exportVariables) return {};
  const entries = data._exportVariables.map((name) => [name, data[name]]);
  return { export: Object.fromEntries(entries.filter(([, value]) => value)) };
}

/** Goes on from the current element, whose work is done: to the next one or to the end. */
export function goOn(way?: 'next' | 'consecutive'): void {
  const data = getCurrentState();
  if (!data) return;
  const { wfsID, recordSet } = data;
  const action = way ?? (data.tasks[wfsID]?.isConsecutive ? 'consecutive' : 'next');
  const [flow] = flowsFrom(data, wfsID);
  if (endsBehind(data, flow?.[0])) {
    finishWorkflow();
    return;
  }
  Executed._notify({ success: true, action });
  dispatch({ type: action, wfsID, recordSet });
}

/** Hands over the results of the running workflow, has its records stored, and gives way to its parent. */
export function finishWorkflow(): void {
  const data = getCurrentState();
  if (!data) return;
  const { wfsID, recordSet, subprocessId, _QEL_RUN: run, passedParams } = data;
  const { isNested, nestedStoreDestination: storeDestination, nestedStoreSource: storeSource } = passedParams;
  if (isTrue(isNested) && storeDestination && storeSource && getParents().length > 0) {
    dispatch({ type: 'updateProcess', storeDestination, storeSource });
  }
  const notice: StepNotice = { success: true, action: 'finish', subprocessId, ...exportedFrom(data) };
  callSafely(takeFinish(run));
  // From here on the records are on their way, and nothing is lost with the panel.
  run.answers.hasAny = false;
  Executed._notify(notice);
  dispatch({ type: 'finish', wfsID, recordSet });
  // Who plays a recorded workflow back reads its last state; what was nested in it leads back there as always.
  if (!isTest() || getParents().length > 0) closeWorkflow(data, resume);
  run.ended(true);
}

/** The step on show won't end: its form, map or card would listen and ask for ever. */
export function letGo(data: WorkflowData | undefined): void {
  callSafely(() => data?.currentCommand?.dispose?.(() => {}));
}

/** Without the running workflow, its parent is there again: its step as it was or, where it waited, what `whenWaiting` does. */
function closeWorkflow({ subprocessId }: WorkflowData, whenWaiting: () => void): void {
  removeContainer();
  const parent = getParents().at(-1);
  if (!parent) {
    dispatch({ type: 'clearWorkflow' });
    return;
  }
  const isWaiting = subprocessId !== undefined && parent.data?.wfsID === subprocessId;
  if (isWaiting) dispatch({ type: 'clearWorkflowCmd' });
  dispatch({ type: 'swapWorkflow' });
  dispatch({ type: 'popProcessArr' });
  if (isWaiting) whenWaiting();
  else parent.surfaceContainer?.show();
}

/** A parent goes on once everybody has heard that its nested workflow has ended. */
function resume(): void {
  const waiting = getCurrentState();
  setTimeout(() => {
    const data = getCurrentState();
    if (!data || data._QEL_RUN !== waiting?._QEL_RUN || data.wfsID !== waiting.wfsID) return;
    const [flow] = flowsFrom(data, data.wfsID);
    goOn(data.tasks[flow?.[1].targetRef]?.isConsecutive ? 'consecutive' : 'next');
  });
}

/**
 * The user has closed a workflow. One that is nested leads back to the last step of its parent at which the user was asked
 * something; where there is none, the parent ends too.
 */
export function leaveWorkflow(run: WorkflowRun): void {
  const data = getCurrentState();
  if (data?._QEL_RUN !== run) return;
  run.answers.hasAny = false;
  takeFinish(run);
  letGo(data);
  closeWorkflow(data, () => {
    const { data: parent, operationManager }: WorkflowState = StoreManager.get(WORKFLOW_PATH) ?? {};
    if (operationManager?.undo.length) dispatch({ type: 'back' });
    else if (parent) leaveWorkflow(parent._QEL_RUN);
  });
  run.ended(false);
}
