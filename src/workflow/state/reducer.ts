import { getGuid } from '../../foundation/util/basics.ts';
import { isSameObject } from '../../records/compare.ts';
import { RecordSet } from '../../records/record-set.ts';
import { mayHold, withResult } from '../process/expressions.ts';
import type { Table } from '../process/process-file.ts';
import { chooseFlow, flowsFrom } from '../process/way.ts';
import { tellStepSlip } from './current-state.ts';
import { makeErrorTask, makeTask, StepFailure } from './make-task.ts';
import {
  isErrorStep,
  isStep,
  newErrorId,
  type WorkflowBranch,
  type WorkflowData,
  type WorkflowState,
} from './types.ts';

interface WorkflowAction {
  type: string;
  [member: string]: any;
}

/** The data for the next state. Records may be changed by whoever reads them, so each state has its own. */
function copyOf(data: WorkflowData): WorkflowData {
  const copy = { ...data };
  for (const [name, value] of Object.entries(data)) {
    if (value instanceof RecordSet) copy[name] = value.clone(true);
  }
  return copy;
}

const withEntry = <Value>(table: Table<Value>, name: string, entry: Value): Table<Value> =>
  Object.assign(Object.create(null), table, { [name]: entry });

/** Puts a step that tells what went wrong in the place of the current one, or of the one that could not be reached. */
function failed(data: WorkflowData, message: string, elementId = data.wfsID): WorkflowData {
  const id = newErrorId(getGuid());
  const incoming = Object.entries(data.sequenceFlows).findLast(
    ([, flow]) => flow.targetRef === elementId,
  )?.[0];
  return {
    ...data,
    type: 'error',
    wfsID: id,
    memento: null,
    sequenceFlows: withEntry(data.sequenceFlows, id, { sourceRef: id, targetRef: 'TASK_ERROR' }),
    tasks: withEntry(data.tasks, id, { id, incoming, params: {} }),
    currentCommand: makeErrorTask(message, data._QEL_RUN?.answers.hasAny),
  };
}

function noWayOn(data: WorkflowData, elementId: string): StepFailure {
  tellStepSlip(data, elementId, 'No flow leads on from here.');
  return new StepFailure('This workflow doesn’t say how it goes on from here.');
}

/** The first element behind the gateways that are met from here on. */
function behindGateways(data: WorkflowData, elementId: string): string {
  const passed = new Set<string>();
  let id = elementId;
  for (let gateway = data.exclusiveGateways[id]; gateway; gateway = data.exclusiveGateways[id]) {
    const flowId = passed.has(id) ? undefined : chooseFlow(data, gateway);
    if (!flowId) throw noWayOn(data, id);
    passed.add(id);
    id = data.sequenceFlows[flowId].targetRef;
  }
  return id;
}

/** The data with that element as the current one, and what runs it. */
function at(data: WorkflowData, elementId: string): WorkflowData {
  let id = elementId;
  try {
    id = behindGateways(data, elementId);
    const next = { ...data, wfsID: id, memento: null };
    next.currentCommand = makeTask(next);
    return next;
  } catch (failure) {
    if (failure instanceof StepFailure) return failed(data, failure.message, id);
    throw failure;
  }
}

function toNextElement(data: WorkflowData): WorkflowData {
  const [flow] = flowsFrom(data, data.wfsID);
  return flow ? at(data, flow[1].targetRef) : failed(data, noWayOn(data, data.wfsID).message);
}

/** What a step doesn't enter. */
const NOT_ENTERED = new Set([
  'surfaceId',
  'endEventId',
  'exclusiveGateways',
  'sequenceFlows',
  'subprocesses',
  'startEventId',
  'passedParams',
  'currentCommand',
  'tasks',
  'type',
  'memento',
  '_QEL_RUN',
]);

const enteredIn = (data: WorkflowData) =>
  Object.fromEntries(Object.entries(data).filter(([name]) => !NOT_ENTERED.has(name)));

/** The steps behind this one are as they were when the user went back, unless something was changed here since. */
function goOn(
  { beforeUpdate, operationManager, ...state }: WorkflowState,
  data: WorkflowData,
): WorkflowState {
  const { undo, redo } = operationManager!;
  const passed = isStep(data) ? [...undo, data] : undo;
  const isUnchanged = !beforeUpdate || isSameObject(enteredIn(beforeUpdate), enteredIn(data));
  if (redo.length > 0 && isUnchanged) {
    const next = copyOf(redo.at(-1)!);
    return { ...state, data: next, operationManager: { undo: passed, redo: redo.slice(0, -1) } };
  }
  return { ...state, data: toNextElement(data), operationManager: { undo: passed, redo: [] } };
}

function goBack({ beforeUpdate: _, ...state }: WorkflowState, data: WorkflowData): WorkflowState {
  const { undo, redo } = state.operationManager!;
  const former = undo.at(-1);
  if (!former) return { ...state, data };
  return {
    ...state,
    data: copyOf(former),
    operationManager: { undo: undo.slice(0, -1), redo: isStep(data) ? [...redo, data] : redo },
  };
}

function start(state: WorkflowState, action: WorkflowAction): WorkflowState {
  const data = Object.assign(action, { memento: {}, currentCommand: null }) as unknown as WorkflowData;
  const { beforeUpdate: _, ...kept } = state;
  const first = at(data, data.wfsID);
  return {
    ...kept,
    data: Object.assign(data, first, first.type === 'start' && { memento: {} }),
    operationManager: { undo: [], redo: [] },
    surfaceContainer: null,
  };
}

/** Each action of a running workflow; `data` are a copy that may be changed. */
const CHANGES: Table<(state: WorkflowState, data: WorkflowData, action: WorkflowAction) => WorkflowState> = {
  next: (state, data, { recordSet }) => goOn(state, { ...data, recordSet }),
  consecutive: ({ beforeUpdate: _, ...state }, data, { recordSet }) => ({
    ...state,
    data: toNextElement({ ...data, recordSet }),
  }),
  back: goBack,
  update: (state, data, { data: entries = [], memento }) => ({
    ...state,
    beforeUpdate: state.beforeUpdate ?? state.data,
    data: {
      ...entries.reduce(
        (changed: WorkflowData, { value, destinationPath }: { value: unknown; destinationPath: string }) =>
          withResult(changed, destinationPath, value),
        data,
      ),
      memento: memento ?? {},
    },
  }),
  error: (state, data, { error: { message } }) => ({
    ...state,
    Error: { ...state.Error, message },
    data: failed(data, message),
  }),
  finish: (state, data) => ({ ...state, data }),
  createNewSurfaceContainer: (state, data, { surfaceContainer }) => ({ ...state, data, surfaceContainer }),
};

function reduceWorkflow(
  state: WorkflowState,
  action: WorkflowAction,
  parents: WorkflowState[],
): WorkflowState {
  const { type } = action;
  if (type === 'start') return start(state, action);
  if (type === 'clearWorkflow') return {};
  if (type === 'resumeWorkflow') return action.running;
  if (type === 'swapWorkflow') return parents.at(-1) ?? {};
  if (!state.data || !Object.hasOwn(CHANGES, type)) return state;
  const changed = CHANGES[type](state, copyOf(state.data), action);
  // A step that can't be reached has become an error.
  const data = changed.data!;
  return { ...changed, data: { ...data, type: isErrorStep(data) ? 'error' : type } };
}

/** The parents themselves are changed, so that the one whose step is on show counts as the same when it comes back. */
function reduceParents(
  parents: WorkflowState[],
  action: WorkflowAction,
  running: WorkflowState,
): WorkflowState[] {
  const parent = parents.at(-1)?.data;
  switch (action.type) {
    case 'pushNewProcess':
      return running.data ? [...parents, running] : parents;
    case 'resumeWorkflow':
      return action.parents;
    case 'popProcessArr':
      return parents.slice(0, -1);
    case 'updateProcess':
      if (parent && running.data && mayHold(action.storeDestination))
        parent[action.storeDestination] = running.data[action.storeSource];
      return parents;
    case 'clearWorkflowCmd':
      if (parent) parent.currentCommand = null;
      return parents;
    case 'start': {
      const isNested = String(action.passedParams?.isNested).toLowerCase() === 'true';
      return isNested || parents.length === 0 ? parents : [];
    }
    default:
      return parents;
  }
}

/** Reduces the branch `QEL.MX`. It makes the task of each element that the workflow comes to; the driver runs it. */
export function workflowReducer(
  state: WorkflowBranch = { Workflow: {}, ProcessArr: [] },
  action: WorkflowAction,
): WorkflowBranch {
  return {
    Workflow: reduceWorkflow(state.Workflow, action, state.ProcessArr),
    ProcessArr: reduceParents(state.ProcessArr, action, state.Workflow),
  };
}
