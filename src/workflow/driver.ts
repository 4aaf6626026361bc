import { errorMessage } from '../foundation/connection/types.ts';
import { dispatch, StoreManager } from '../foundation/store/store-manager.ts';
import { error } from '../foundation/util/log.ts';
import { closeWorkflowPanels } from '../panels/surfaces.ts';
import type { WorkflowData } from './state/types.ts';
import { beginStep } from './steps/close-step.ts';

/**
 * Runs the task of each element that a workflow comes to, within the dispatch that led there, and closes the panels when the workflow
 * finishes. Gives the function that ends this.
 */
export function driveWorkflows(): (() => void) | null {
  /** The last element that was run, and what ran it. */
  let current: Pick<WorkflowData, 'wfsID' | 'currentCommand'> | null = null;
  /** Data that come back unchanged belong to a step that is still on show, under a workflow that was nested in it. */
  const seen = new WeakSet<object>();

  const isReached = ({ type, wfsID, currentCommand }: WorkflowData): boolean =>
    type === 'start' ||
    wfsID !== current?.wfsID ||
    (['next', 'consecutive', 'back'].includes(type) && currentCommand !== current.currentCommand);

  return StoreManager.subscribe('QEL.MX.Workflow.data', (data: WorkflowData | null) => {
    if (!data?.wfsID || !data.type || !data.currentCommand) {
      current = null;
      return;
    }
    const isNew = !seen.has(data) && isReached(data);
    seen.add(data);
    current = data;
    if (isNew) {
      try {
        beginStep(data.currentCommand);
        data.currentCommand.exec();
      } catch (failure) {
        error(failure);
        dispatch({ type: 'error', error: { message: `This step failed: ${errorMessage(failure)}` } });
      }
    } else if (data.type === 'finish') {
      closeWorkflowPanels();
    }
  });
}
