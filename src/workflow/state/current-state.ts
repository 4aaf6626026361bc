import { StoreManager } from '../../foundation/store/store-manager.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import type { warn } from '../../foundation/util/log.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { WorkflowData, WorkflowState } from './types.ts';

export const WORKFLOW_PATH = 'QEL.MX.Workflow';

const readData = StoreManager.reader(`${WORKFLOW_PATH}.data`);
const readParents = StoreManager.reader('QEL.MX.ProcessArr');

/** The data of the running workflow; null when none runs. A copy has a record set of its own. */
export function getCurrentState(bClone?: boolean): WorkflowData | null {
  const data: WorkflowData | null = readData();
  if (!data || !bClone) return data;
  return { ...data, recordSet: (data.recordSet instanceof RecordSet ? data.recordSet.clone() : null)! };
}

/** The workflows that wait for the running one to end, its parent at the end. */
export const getParents = (): WorkflowState[] => readParents() ?? [];

/** Tells the author of the running process what is wrong with one of its steps. What is nested stands in the file of its parent. */
export function tellStepSlip(
  { _QEL_RUN: run }: WorkflowData,
  elementId: string,
  wrong: string,
  result = 'The user gets a message in its place.',
  tell?: typeof warn,
): void {
  const runs = [...getParents().map(({ data }) => data?._QEL_RUN), run];
  const file = runs.map((each) => each?.origin.params.fileName).findLast(Boolean);
  tellSlip(`${file ?? 'Workflow'}, step "${elementId}"`, wrong, result, tell);
}

export const getStore = () => StoreManager.getStore();
