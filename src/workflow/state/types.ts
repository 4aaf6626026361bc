import type { RecordSet } from '../../records/record-set.ts';
import type { SurfaceContainer } from '../../surfaces/container.ts';
import type { Process, Table } from '../process/process-file.ts';
import type { WorkflowRun } from './run.ts';

/** What runs an element of a process. See `tasks/task.ts`. */
export interface RunningTask {
  exec(): void;
  /** Closes the step with what was entered; one of the two is called, now or later. */
  end?(callback: () => void, errCallback?: () => void): void;
  /** Closes the step on the way back. */
  dispose?(callback: () => void): void;
  /** Where nothing follows it, the workflow ends, though the process has no end event there. */
  readonly mayBeLast?: boolean;
  /** What has been entered so far, while the step is on show. */
  answersSoFar?(): StepEntries | undefined;
}

/** What a step holds before it has ended. */
export interface StepEntries {
  /** What was typed into its form, by the names of the fields. */
  typed?: Table;
  /** What stood in these fields before. */
  cameWith?: Table;
  /** The stored record that they are of, as `ownerOf` names it; the empty text for a new one. */
  of?: string;
  /** What chosen records have offered to the form's fields. */
  offers?: Table;
  /** The field that waits for a picture. */
  awaiting?: string;
  /** The records with what was entered. */
  recordSet?: RecordSet;
}

/** What a task has handed over when it ended; it begins with that when the user comes back to it. */
export interface TaskMemento {
  params?: Table;
  recordSet?: RecordSet;
  /** The answers to a form, by the names of its fields, where they differ from what the record came with, and that. */
  entered?: Table;
  cameWith?: Table;
  offers?: Table;
}

/** Records that are to be stored at the end of the workflow. */
export interface QueuedTransaction {
  recordSet: RecordSet;
  params: Table;
}

/** The running process and everything that its steps have handed over. */
export interface WorkflowData extends Process {
  /** The last action that changed the data. */
  type: string;
  recordSet: RecordSet;
  surfaceId: string;
  /** Parameters of the start, which lie under those of every task. */
  passedParams: Table;
  ConnectionId: string;
  /** The element of the parent that this process is nested in. */
  subprocessId?: string;
  currentCommand: RunningTask | null;
  memento: TaskMemento | null;
  _QEL_RUN: WorkflowRun;
  /** Replaced with each new entry, never changed: earlier steps keep the list that they had. */
  _QEL_TRANSACTIONS?: QueuedTransaction[];
  [member: string]: any;
}

/** A workflow in the store, the running one and its parents alike. Without one it is empty. */
export interface WorkflowState {
  data?: WorkflowData;
  /** The data as they were at earlier steps and, after a step back, at later ones; the nearest step at the end. */
  operationManager?: { undo: WorkflowData[]; redo: WorkflowData[] };
  /** What shows the current step. */
  surfaceContainer?: SurfaceContainer | null;
  /** The data before the current step handed over anything. */
  beforeUpdate?: WorkflowData;
  Error?: { message: string };
}

export interface WorkflowBranch {
  Workflow: WorkflowState;
  /** The workflows in which the running one is nested, its parent at the end. */
  ProcessArr: WorkflowState[];
}

const ERROR_ID = 'TASK_ERROR_';

export const newErrorId = (guid: string): string => ERROR_ID + guid;

export const isErrorStep = ({ wfsID }: Pick<WorkflowData, 'wfsID'>): boolean => wfsID.startsWith(ERROR_ID);

/** Names the current step. A process may lead to the same element again, for another record: that is a step of its own. */
export function stepIdOf({ data, operationManager }: WorkflowState): string {
  const id = data?.wfsID ?? '';
  const earlier = operationManager?.undo.filter(({ wfsID }) => wfsID === id).length;
  return earlier ? `${id} ${earlier}` : id;
}

/**
 * Whether the user can come back to it: it is neither a message about a failure nor the place of a nested workflow, and doesn't
 * work by itself.
 */
export const isStep = (data: WorkflowData): boolean =>
  data.currentCommand !== null &&
  !isErrorStep(data) &&
  !data.subprocesses[data.wfsID] &&
  !data.tasks[data.wfsID]?.isConsecutive;
