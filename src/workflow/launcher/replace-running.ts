import { StoreManager } from '../../foundation/store/store-manager.ts';
import { askBeforeDiscarding } from '../../state/open-entries.ts';
import { getParents, WORKFLOW_PATH } from '../state/current-state.ts';
import type { WorkflowState } from '../state/types.ts';
import { letGo, OnFinish } from '../steps/ends.ts';

const inUse = (): WorkflowState[] => [...getParents(), StoreManager.get(WORKFLOW_PATH) ?? {}];

/** Goes on when another workflow may take the place of the one that runs. */
export function askBeforeReplacing(goOn: () => void, onKeep: () => void): void {
  const answers = inUse().flatMap(({ data }) => data?._QEL_RUN?.answers ?? []);
  askBeforeDiscarding(answers, goOn, { when: 'another workflow takes its place', onKeep });
}

/** Ends the workflow that runs, with all in which it is nested. */
export function endRunning(): void {
  for (const { surfaceContainer, data } of inUse()) {
    letGo(data);
    surfaceContainer?.remove();
    data?._QEL_RUN.ended(false);
  }
  OnFinish.length = 0;
}
