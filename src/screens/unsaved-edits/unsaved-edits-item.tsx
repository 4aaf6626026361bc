/*
 * Puts a button into the menu that tells how many edits the data service lacks, and nothing when
 * there are none. The counts are read from the queue on each render, so news of the sending and
 * the closing of the dialog only have to force a new render.
 */
import { useEffect, useReducer } from 'preact/hooks';
import { countEdits, findLogin, watchSending } from '../../edits/queue/waiting-edits.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { currentUser } from '../../state/application-context.ts';
import { showUnsavedEdits } from './unsaved-edits.tsx';

/** The way to the edits that the data service doesn't have. They are counted anew each time the menu opens, and when some were sent. */
function Item() {
  const [, countAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => watchSending(() => countAgain(undefined)), []);
  const { waiting, setAside } = countEdits(currentUser());
  if (waiting + setAside === 0) return null;
  // A missing login matters only while something waits, and goes before refusals: with 2 waiting
  // and 1 set aside the text counts the 2, or the 1 once signed in.
  const isLoginMissing = waiting > 0 && findLogin() !== null;
  const isUrgent = isLoginMissing || setAside > 0;
  let text = `Edits waiting to be sent: ${waiting}`;
  if (isLoginMissing) text = `Not signed in: ${waiting === 1 ? '1 change waits' : `${waiting} changes wait`}`;
  else if (setAside > 0) text = `Not accepted edits: ${setAside}`;
  return (
    <ul>
      <li>
        <button
          type="button"
          id="unsavedEdits"
          class="menu-item"
          onClick={() => showUnsavedEdits(() => countAgain(undefined))}
        >
          {text}
          <i class={`fa ${isUrgent ? 'fa-exclamation-triangle' : 'fa-clock-o'}`} aria-hidden="true" />
        </button>
      </li>
    </ul>
  );
}

export const UnsavedEditsItem = connected(Item, 'QEL.OVV.MainContainer');
