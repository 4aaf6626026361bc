import { StoreManager } from '../../foundation/store/store-manager.ts';
import { askBeforeDiscarding } from '../../state/open-entries.ts';
import { getParents, WORKFLOW_PATH } from '../state/current-state.ts';
import type { WorkflowState } from '../state/types.ts';
import { letGo, OnFinish } from '../steps/ends.ts';

const inUse = (): WorkflowState[] => [...getParents(), StoreManager.get(WORKFLOW_PATH) ?? {}];

/** Whether another workflow may take the place of the one that runs. Asks the user where answers would be lost. */
export const mayReplaceRunning = (): Promise<boolean> =>
  new Promise((resolve) => {
    const answers = inUse().flatMap(({ data }) => data?._QEL_RUN?.answers ?? []);
    askBeforeDiscarding(answers, () => resolve(true), {
      when: 'another workflow takes its place',
      onKeep: () => resolve(false),
    });
  });

/** Ends the workflow that runs, with all in which it is nested. */
export function endRunning(): void {
  for (const { surfaceContainer, data } of inUse()) {
    letGo(data);
    surfaceContainer?.remove();
    data?._QEL_RUN.ended(false);
  }
  OnFinish.length = 0;
}
