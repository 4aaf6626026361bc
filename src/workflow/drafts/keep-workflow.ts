import { StoreManager } from '../../foundation/store/store-manager.ts';
import { changedFields } from '../../records/as-read.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Draft, type Entered, type FoundDraft } from '../../state/drafts/drafts.ts';
import { type KeptTexts, type WrittenValue, writeDown } from '../../state/drafts/written-values.ts';
import type { ProcessElement } from '../process/process-file.ts';
import { getCurrentState, getParents, WORKFLOW_PATH } from '../state/current-state.ts';
import type { WorkflowRun } from '../state/run.ts';
import { keepEntries } from '../state/step-entries.ts';
import { isStep, stepIdOf, type WorkflowData, type WorkflowState } from '../state/types.ts';

/** What is kept of entries in steps that have not ended. Earlier versions kept only the first ones. */
export const ENTRY_PARTS = ['typed', 'offers', 'cameWith', 'of'] as const;

/** One run of a process, as the device keeps it. The parts of its entries stand by the ids of the steps. */
export interface KeptRun extends Partial<Record<(typeof ENTRY_PARTS)[number], WrittenValue>> {
  process: ProcessElement;
  /** The parameters of its start, and its label. */
  origin: WrittenValue;
  answers: { hasAny: boolean; title?: string };
  /** The step and the field for which a picture was being taken. */
  awaiting?: [stepId: string, field: string];
  /** The last step that asked the user something, and those before and behind it. */
  current: WrittenValue;
  undo: WrittenValue[];
  redo: WrittenValue[];
  /** It goes on when the process that is nested in it has ended. */
  isWaiting: boolean;
}

export interface KeptWorkflow {
  /** The running one at the end, its parents before it. */
  runs: KeptRun[];
}

/** Members of the data that come from the process, or are made anew with each run. */
const MADE_ANEW = new Set([
  'sequenceFlows',
  'tasks',
  'exclusiveGateways',
  'subprocesses',
  'startEventId',
  'endEventId',
  '_exportVariables',
  'currentCommand',
  'surfaceId',
  'memento',
  '_QEL_RUN',
]);

/** The data of a step never change, so each is written down once. */
const writtenSteps = new WeakMap<WorkflowData, WrittenValue>();

function writeStep(data: WorkflowData, texts: KeptTexts, entered?: RecordSet): WrittenValue {
  const known = entered ? undefined : writtenSteps.get(data);
  if (known) return known;
  const members = Object.entries(data).filter(([name]) => !MADE_ANEW.has(name));
  const { params: _, ...handedOver } = data.memento ?? {};
  const memento = { ...handedOver, recordSet: entered ?? handedOver.recordSet };
  const written = writeDown({ ...Object.fromEntries(members), memento }, texts);
  if (!entered) writtenSteps.set(data, written);
  return written;
}

/** Nothing for a workflow that has asked nothing yet. */
function writeRun(state: WorkflowState, texts: KeptTexts, hasNested: boolean): KeptRun | undefined {
  const { data, operationManager } = state;
  if (!data || !operationManager) return undefined;
  const { undo, redo } = operationManager;
  const isWaiting = hasNested && data.subprocesses[data.wfsID] !== undefined;
  const isHere = isWaiting || isStep(data);
  // What works by itself is done once more.
  const steps = isHere ? [...undo, data] : undo;
  const current = steps.at(-1);
  if (!current) return undefined;
  const { origin, answers, drafts } = data._QEL_RUN;
  const { subprocessBinding: _, ...params } = origin.params;
  const entered = isHere ? data.currentCommand?.answersSoFar?.() : undefined;
  const stepId = stepIdOf(state);
  const entries = new Map(drafts);
  if (entered?.typed) keepEntries(entries, stepId, entered);
  const write = (part: (typeof ENTRY_PARTS)[number]) =>
    writeDown(Object.fromEntries(Array.from(entries, ([id, each]) => [id, each[part]])), texts);
  return {
    process: origin.process,
    origin: writeDown({ params, label: origin.label }, texts),
    answers: { hasAny: answers.hasAny, title: answers.title },
    ...Object.fromEntries(ENTRY_PARTS.map((part) => [part, write(part)])),
    ...(entered?.awaiting && { awaiting: [stepId, entered.awaiting] }),
    current: writeStep(current, texts, entered?.recordSet),
    undo: steps.slice(0, -1).map((step) => writeStep(step, texts)),
    redo: redo.map((step) => writeStep(step, texts)),
    isWaiting,
  };
}

const hasLength = (value: unknown): value is string | unknown[] =>
  typeof value === 'string' || Array.isArray(value);

const isAnswer = (name: string, value: unknown): boolean =>
  !name.startsWith('_') && (typeof value === 'number' || (hasLength(value) && value.length > 0));

/** What the user has changed in the records of a workflow and typed into its forms, with the names of the fields. */
function answersIn({ data }: WorkflowState): [name: string, value: unknown][] {
  if (!data) return [];
  // Steps change the first record of a set.
  const records = Object.values(data).flatMap((value) =>
    value instanceof RecordSet ? (value.getByIndex(0) ?? []) : [],
  );
  const changed = records.flatMap((record) =>
    (changedFields(record) ?? record.getNames()).map((name): [string, unknown] => [
      name,
      record.getByName(name),
    ]),
  );
  const entries = [...data._QEL_RUN.drafts.values(), data.currentCommand?.answersSoFar?.()];
  return [...entries.flatMap((each) => Object.entries(each?.typed ?? {})), ...changed].filter(
    ([name, value]) => isAnswer(name, value),
  );
}

/** Who takes a picture first has entered nothing yet. */
const hasEntries = ({ data }: WorkflowState): boolean =>
  data?._QEL_RUN.answers.hasAny === true || data?.currentCommand?.answersSoFar?.()?.awaiting !== undefined;

/** The workflow with all that are nested in it; null as long as nobody has entered anything. */
function readWorkflow(first: WorkflowRun, texts: KeptTexts): Entered | null | undefined {
  const states: WorkflowState[] = [...getParents(), StoreManager.get(WORKFLOW_PATH) ?? {}];
  if (states[0].data?._QEL_RUN !== first) return undefined;
  if (!states.some(hasEntries)) return null;
  const runs: KeptRun[] = [];
  for (const state of states.toReversed()) {
    const run = writeRun(state, texts, runs.length > 0);
    if (run) runs.unshift(run);
  }
  const content: KeptWorkflow = { runs };
  return {
    title: first.answers.title || first.origin.label || '',
    content: content as any,
    answers: writeDown(states.flatMap(answersIn), texts),
  };
}

/** Has the device keep the workflow, in the place of one that an earlier page could not end. */
export function keepWorkflow(run: WorkflowRun, former?: FoundDraft): Draft {
  const isStored = (record: DataRecord) => run.records.includes(record);
  run.draft = new Draft('workflow', (texts) => readWorkflow(run, texts), former, isStored);
  return run.draft;
}

/** Whoever changes by himself what a step holds calls this. */
export function keepRunningWorkflow(): void {
  const run = (getParents()[0]?.data ?? getCurrentState())?._QEL_RUN;
  if (run) (run.draft ?? keepWorkflow(run)).changed();
}

/** From now on, the device keeps what is entered in workflows. Gives the function that ends this. */
export function keepWorkflows(): () => void {
  const ends = [
    StoreManager.subscribe('QEL.MX', keepRunningWorkflow),
    StoreManager.subscribe('QEL.RF', keepRunningWorkflow),
  ];
  return () => {
    for (const end of ends) end?.();
  };
}
