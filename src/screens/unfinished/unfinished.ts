import { QelEvent } from '../../foundation/events/event.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { confirmNatively } from '../../platform/shell/dialogs.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import {
  type Draft,
  type DraftKind,
  draftLeft,
  type FoundDraft,
  findDrafts,
} from '../../state/drafts/drafts.ts';
import { type Entries, openEntries } from '../../state/open-entries.ts';
import { showAnswers } from './kept-answers.tsx';

/** What the user is asked about, the latest first. */
export const unfinished: FoundDraft[] = [];

/** Notified when that changes. */
export const unfinishedChanged = new QelEvent<void>();

const DISCARD = 1;

/** Until it has been dealt with, it is asked for before a log out like all that is open. */
const entries = new Map<FoundDraft, Entries>();

/** What opens a draft again, and tells whether it is open. */
type WaysOn = Record<DraftKind, (draft: FoundDraft) => Promise<boolean>>;

let waysOn: WaysOn;

/**
 * Looks for what the user was entering when the app ended, and asks what is to become of it. The ways on are handed in: the first
 * screen would else wait for all tools, forms and workflows.
 */
export async function offerDrafts(ways: WaysOn): Promise<void> {
  waysOn = ways;
  for (const draft of await findDrafts()) {
    unfinished.push(draft);
    count(draft);
  }
  unfinishedChanged._notify();
}

function count(draft: FoundDraft): void {
  const entry = { hasAny: true, isHidden: true, title: draft.title };
  entries.set(draft, entry);
  openEntries.push(entry);
}

/** What this page itself has taken away while the user was at it, by a touch beside it or a search. */
const left = new WeakSet<FoundDraft>();

export const isLeft = (draft: FoundDraft): boolean => left.has(draft);

/** Offers at once to go on with what the user was entering, before all others. */
export async function leaveDraft(draft: Draft | undefined): Promise<void> {
  const found = await draft?.leave();
  if (!found) return;
  left.add(found);
  unfinished.unshift(found);
  count(found);
  unfinishedChanged._notify();
}

draftLeft.addCallback(leaveDraft);

function settle(draft: FoundDraft): void {
  unfinished.splice(unfinished.indexOf(draft), 1);
  openEntries.splice(openEntries.indexOf(entries.get(draft)!), 1);
  entries.delete(draft);
  unfinishedChanged._notify();
}

/** Goes on with it where the app ended. What can't be gone on with stays, and its answers are shown. */
export async function goOnWith(draft: FoundDraft): Promise<void> {
  try {
    if (await waysOn[draft.kind](draft)) settle(draft);
  } catch (failure) {
    logError(failure);
    await showAnswers(draft).catch((reason) => {
      logError(reason);
      showToast('It can’t be read now, and stays on this device.', { header: draft.title });
    });
  }
}

export function discardAfterQuestion(draft: FoundDraft): void {
  confirmNatively(
    'What you entered will be gone.',
    async (button) => {
      if (button !== DISCARD) return;
      try {
        await draft.discard();
        settle(draft);
      } catch (failure) {
        logError(failure);
        showToast('It could not be discarded. Please try again.');
      }
    },
    `Discard “${draft.title}”?`,
    ['Discard', 'Keep'],
    true,
  );
}
