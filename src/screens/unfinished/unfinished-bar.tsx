/*
 * Shows the first of the unfinished drafts and offers to discard it or go on. The list is a plain
 * array changed in place, so the bar draws itself anew when the event tells of a change. Once a
 * draft is settled, the next one takes its place.
 */
import { useRedraw } from '../../foundation/store/use-redraw.ts';
import '../../platform/look/cards.css';
import './unfinished-bar.css';
import { useEffect, useState } from 'preact/hooks';
import { dayAndTime } from '../unsaved-edits/day-and-time.ts';
import { discardAfterQuestion, goOnWith, isLeft, unfinished, unfinishedChanged } from './unfinished.ts';

/** Tells of something that the user was entering when the app ended or the card went, with the way on and the way out. */
export function UnfinishedBar() {
  const redraw = useRedraw();
  // Locks both buttons while a draft is being opened, so that it can't be opened twice or
  // discarded meanwhile.
  const [isBusy, setBusy] = useState(false);
  useEffect(() => {
    const handle = unfinishedChanged.addCallback(redraw);
    return () => unfinishedChanged.removeCallback(handle);
  }, []);
  const [draft] = unfinished;
  if (!draft) return null;
  const goOn = () => {
    setBusy(true);
    // Needed whatever the outcome: the bar stays for a draft that couldn't be opened, and the same
    // component goes on to show the next one.
    goOnWith(draft).finally(() => setBusy(false));
  };
  return (
    <section class={isLeft(draft) ? 'unfinished-bar is-left' : 'unfinished-bar'} role="status">
      <h2>{draft.heading}</h2>
      <p>{`Not finished. ${dayAndTime(draft.savedAt)}`}</p>
      <div class="card-commands">
        <button type="button" class="button" disabled={isBusy} onClick={() => discardAfterQuestion(draft)}>
          <i class="fa fa-trash" aria-hidden="true" />
          Discard
        </button>
        <button type="button" class="button is-main" disabled={isBusy} onClick={goOn}>
          <i class="fa fa-pencil" aria-hidden="true" />
          Go on
        </button>
      </div>
    </section>
  );
}
