import { useEffect, useReducer } from 'preact/hooks';
import { countEdits, watchSending } from '../../edits/queue/waiting-edits.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { currentUser } from '../../state/application-context.ts';
import { showUnsavedEdits } from './unsaved-edits.tsx';

/** The way to the edits that the data service doesn't have. They are counted anew each time the menu opens, and when some were sent. */
function Item() {
  const [, countAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => watchSending(() => countAgain(undefined)), []);
  const { waiting, setAside } = countEdits(currentUser());
  if (waiting + setAside === 0) return null;
  const text = setAside > 0 ? `Not accepted edits: ${setAside}` : `Edits waiting for the network: ${waiting}`;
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
          <i class={`fa ${setAside > 0 ? 'fa-exclamation-triangle' : 'fa-clock-o'}`} aria-hidden="true" />
        </button>
      </li>
    </ul>
  );
}

export const UnsavedEditsItem = connected(Item, 'QEL.OVV.MainContainer');
