import { noteMediaLocation } from '../../edits/media/noted-locations.ts';
import { withValue } from '../../forms/state/field-values.ts';
import { Qel } from '../../foundation/names/names.ts';
import { dispatch } from '../../foundation/store/store-manager.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { takePendingPicture } from '../../platform/shell/pending-picture.ts';
import { Resource } from '../../resources/resource.ts';
import type { FoundDraft } from '../../state/drafts/drafts.ts';
import { readBack, type TextOf, type WrittenValue } from '../../state/drafts/written-values.ts';
import { endRunning, mayReplaceRunning } from '../launcher/replace-running.ts';
import { StartWrapper } from '../launcher/start-wrapper.ts';
import type { Table } from '../process/process-file.ts';
import { makeTask } from '../state/make-task.ts';
import { stepIdOf, type WorkflowData, type WorkflowState } from '../state/types.ts';
import { OnFinish } from '../steps/ends.ts';
import { ENTRY_PARTS, type KeptRun, type KeptWorkflow, keepWorkflow } from './keep-workflow.ts';

/** Makes the run of a process once more, with all that its steps have handed over. */
function stateOf(kept: KeptRun, textOf: TextOf): WorkflowState {
  const { params, label } = readBack(kept.origin, textOf);
  const start = new StartWrapper(params, Qel.CommandContext, label);
  const { process, run } = start.makeRun(params, kept.process);
  Object.assign(run.answers, kept.answers);
  for (const part of ENTRY_PARTS) {
    const byStep: Table = kept[part] ? readBack(kept[part], textOf) : {};
    for (const [stepId, value] of Object.entries(byStep))
      run.drafts.set(stepId, { ...run.drafts.get(stepId), [part]: value });
  }
  const picture = kept.awaiting && takePendingPicture();
  if (kept.awaiting && picture) {
    const [stepId, field] = kept.awaiting;
    noteMediaLocation(picture);
    run.answers.hasAny = true;
    const entries = run.drafts.get(stepId);
    run.drafts.set(stepId, { ...entries, typed: withValue(entries?.typed ?? {}, field, picture) });
  }
  const stepOf = (written: WrittenValue, isWaiting = false): WorkflowData => {
    const data: WorkflowData = {
      ...process,
      ...readBack(written, textOf),
      type: 'back',
      surfaceId: `wfs-dialog-id-${getGuid()}`,
      currentCommand: null,
      _QEL_RUN: run,
    };
    if (!isWaiting) data.currentCommand = makeTask(data);
    return data;
  };
  const data = stepOf(kept.current, kept.isWaiting);
  if (params.ResourceName) {
    Resource.getResource(params.ResourceName, data.ConnectionId)?.loadResourceMetadata();
  }
  const state: WorkflowState = {
    data,
    operationManager: {
      undo: kept.undo.map((step) => stepOf(step)),
      redo: kept.redo.map((step) => stepOf(step)),
    },
    surfaceContainer: null,
  };
  // Earlier versions named what was typed into the current step by its element alone, also where the process had come back to it.
  const typed = run.drafts.get(data.wfsID);
  if (typed && run.drafts.delete(data.wfsID)) run.drafts.set(stepIdOf(state), typed);
  return state;
}

/**
 * Opens a workflow at the step at which the app has ended. Tells whether it runs: the user may want to keep another one that does.
 * Fails when this app can't go on with it.
 */
export async function resumeWorkflow(found: FoundDraft): Promise<boolean> {
  const { content, textOf } = await found.open();
  const states = (content as KeptWorkflow).runs.map((run) => stateOf(run, textOf));
  const running = states.at(-1);
  if (!running) throw new Error('The draft holds no workflow.');
  if (!(await mayReplaceRunning())) return false;
  endRunning();
  keepWorkflow(states[0].data!._QEL_RUN, found);
  for (const [place, { data }] of states.entries()) {
    const run = data!._QEL_RUN;
    run.answers.behind = states[place - 1]?.data?._QEL_RUN.answers;
    OnFinish.push(run.finish);
  }
  dispatch({ type: 'resumeWorkflow', running, parents: states.slice(0, -1) });
  return true;
}
