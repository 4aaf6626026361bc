/*
 * Sums up in one menu row how the device stands to the data service. Edits, login, first load and
 * last exchange are looked at in order of urgency, and the first that applies gives the row its
 * words. Nothing is stored here: each redraw works the status out afresh, set off by the sending
 * of edits, by changes of the data state or by the closing of what a touch opened.
 */
import { useRedraw } from '../../foundation/store/use-redraw.ts';
import './data-status.css';
import { useEffect } from 'preact/hooks';
import { countEdits, findLogin, watchSending } from '../../edits/queue/waiting-edits.ts';
import { connected } from '../../foundation/store/connected.tsx';
import { currentUser } from '../../state/application-context.ts';
import { dataState, dataStateChanged, firstLoadWords, lastUpToDate } from './data-state.ts';
import { dayAndTime } from './day-and-time.ts';
import { showUnsavedEdits, waitingWords } from './unsaved-edits.tsx';

/**
 * A status without onTouch is drawn as plain text with the role of a status, and not as a button.
 */
interface Status {
  icon: string;
  kind: '' | 'is-waiting' | 'is-urgent';
  text: string;
  more: string;
  /** What a touch does: where there are edits to be looked at, it shows them. */
  onTouch?: (onClose: () => void) => void;
}

const changes = (count: number) => (count === 1 ? '1 change' : `${count} changes`);

/** What matters most of all that holds. Null where nothing is kept on the device. */
function findStatus(): Status | null {
  // Only the edits of the current user count.
  const { waiting, setAside } = countEdits(currentUser());
  const { upToDate, hasFailed, firstLoad } = dataState;
  const leads = { onTouch: showUnsavedEdits };
  const logIn = findLogin();
  // Refused edits come before waiting ones, which the row then doesn't mention: with 1 set aside
  // and 3 waiting it reads "1 change was not accepted".
  if (setAside > 0) {
    const text = `${changes(setAside)} ${setAside === 1 ? 'was' : 'were'} not accepted`;
    const more = setAside === 1 ? 'Touch to see it' : 'Touch to see them';
    return { icon: 'fa-exclamation-circle', kind: 'is-urgent', text, more, ...leads };
  }
  if (waiting > 0) {
    const wait = `${changes(waiting)} ${waiting === 1 ? 'waits' : 'wait'}`;
    // Edits that wait for a login are urgent; a missing login without edits, further down, is only
    // marked as waiting. The touch leads to the edits here, and straight to the login there.
    if (logIn) {
      const text = `Not logged in: ${wait}`;
      return { icon: 'fa-exclamation-circle', kind: 'is-urgent', text, more: 'Touch to log in', ...leads };
    }
    const [text, more] = waitingWords(waiting);
    return { icon: 'fa-clock-o', kind: 'is-waiting', text, more, ...leads };
  }
  if (logIn) {
    const more = 'Touch to log in';
    return { icon: 'fa-exclamation-circle', kind: 'is-waiting', text: 'Not logged in', more, onTouch: logIn };
  }
  // Asked before hasFailed, so a first load that has stopped is told in its own words and not as
  // "Not up to date".
  if (firstLoad && firstLoad.phase !== 'done') {
    const icon = firstLoad.phase === 'stopped' ? 'fa-exclamation-triangle' : 'fa-refresh';
    return { icon, kind: 'is-waiting', ...firstLoadWords(firstLoad) };
  }
  if (hasFailed) {
    // "Today, " is cut out so that the time alone follows "since". Without a known time the
    // sentence ends before it.
    const text = upToDate
      ? `Not up to date since ${dayAndTime(upToDate).replace('Today, ', '')}`
      : 'Not up to date';
    return { icon: 'fa-exclamation-triangle', kind: 'is-waiting', text, more: 'Tried again by itself' };
  }
  if (upToDate) return { icon: 'fa-check', kind: '', text: 'Up to date', more: dayAndTime(upToDate) };
  // Until the first exchange has ended: a row that came only then would push the menu's others away under the finger.
  const last = lastUpToDate();
  // This time comes from the page's storage and may be from an earlier start. Where none was kept
  // either, there is no row.
  return last
    ? { icon: 'fa-refresh', kind: 'is-waiting', text: 'Last updated', more: dayAndTime(last) }
    : null;
}

/** The first row of the menu: how the data on the device stand, and the way to what isn't saved yet. */
function StatusRow() {
  const redraw = useRedraw();
  // Neither source is part of the store's state, so both are watched for as long as the row is
  // mounted.
  useEffect(() => {
    const stopWatching = watchSending(redraw);
    dataStateChanged.addCallback(redraw);
    return () => {
      stopWatching();
      dataStateChanged.removeCallback(redraw);
    };
  }, []);
  const status = findStatus();
  // Stands after the hooks, which have to run in the same order with each drawing, even when there
  // is nothing to show.
  if (!status) return null;
  const { icon, kind, text, more, onTouch } = status;
  const content = (
    <>
      <i class={`fa ${icon}`} aria-hidden="true" />
      <span>
        {text}
        <small>{more}</small>
      </span>
    </>
  );
  // The redraw goes along as onClose, so that the row is right again once the user is done with
  // what the touch opened.
  return (
    <section class="menu-section">
      <ul>
        <li>
          {onTouch ? (
            <button
              type="button"
              id="unsavedEdits"
              class={`menu-item menu-status ${kind}`}
              onClick={() => onTouch(redraw)}
            >
              {content}
              <i class="fa fa-chevron-right menu-status-arrow" aria-hidden="true" />
            </button>
          ) : (
            <div role="status" class={`menu-item menu-status ${kind}`}>
              {content}
            </div>
          )}
        </li>
      </ul>
    </section>
  );
}

export const DataStatus = connected(StatusRow, 'QEL.OVV.MainContainer');
