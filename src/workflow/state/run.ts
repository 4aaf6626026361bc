import type { Record as DataRecord } from '../../records/record.ts';
import type { Draft } from '../../state/drafts/drafts.ts';
import type { SharedAnswers } from '../../state/open-entries.ts';
import type { ProcessElement, Table } from '../process/process-file.ts';
import type { StepDrafts } from './step-entries.ts';

/** What a run is made from. With it, it can be made once more when the app has ended in the middle of it. */
interface RunOrigin {
  params: Table;
  label?: string;
  process: ProcessElement;
}

/** One run of a process, from its start to its end. All states of the workflow share it. */
export interface WorkflowRun {
  /** Stores what the steps have queued. Stands in the list of what is to be done at the end. */
  finish(): void;
  /** Those that are stored at its end, once it has come to that. */
  records: readonly DataRecord[];
  /** What would be lost when the workflow were closed now. */
  answers: SharedAnswers;
  drafts: StepDrafts;
  origin: RunOrigin;
  /** Keeps the workflow on the device, with those that are nested in it. */
  draft?: Draft;
  /** Steps that have worked by themselves since the user was last asked something. */
  stepsAlone: number;
  /** Told once, when the workflow is gone and its parent is there again. */
  ended(isFinished: boolean): void;
}
