import { resumeShape } from '../../commands/drawing/resume-shape.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { offerDrafts } from '../../screens/unfinished/unfinished.ts';
import { keepDraftsNow } from '../../state/drafts/drafts.ts';
import { resumeCard } from '../../surfaces/commands/resume-card.ts';
import { keepWorkflows } from '../../workflow/drafts/keep-workflow.ts';
import { resumeWorkflow } from '../../workflow/drafts/resume-workflow.ts';

/** Has the device keep what is being entered, and offers what an earlier page could not end. */
export function setupDrafts(): void {
  keepWorkflows();
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') keepDraftsNow();
  });
  window.addEventListener('pagehide', keepDraftsNow);
  offerDrafts({ workflow: resumeWorkflow, card: resumeCard, shape: resumeShape }).catch(logError);
}
