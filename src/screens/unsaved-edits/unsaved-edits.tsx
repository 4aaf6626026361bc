/*
 * Fills a dialog with the edits that were refused, each to be sent again or thrown away, and below
 * them those that still wait. The queue holds the state: refused edits, count, login and trouble
 * are read from it on each render, and a watcher of the sending makes the component draw itself
 * anew. The component itself keeps just the message, the busy sign and the list of waiting edits,
 * which comes by a promise.
 */
import { useRedraw } from '../../foundation/store/use-redraw.ts';
import '../icons.ts';
import '../../platform/look/forms.css';
import './unsaved-edits.css';
import { render } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import {
  countEdits,
  discardUnacceptedEdit,
  findLogin,
  findTrouble,
  listUnacceptedEdits,
  listWaitingEdits,
  retryUnacceptedEdit,
  sendEdits,
  type UnacceptedEdit,
  type WaitingEdit,
  watchSending,
} from '../../edits/queue/waiting-edits.ts';
import { isDeviceOnline } from '../../foundation/connection/connectivity.ts';
import { REMOTE_CONNECTION_ID } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { showConfirm } from '../../platform/widgets/alert.ts';
import { openDialog } from '../../platform/widgets/dialog.ts';
import { describeChange } from '../../resources/change-words.ts';
import { currentUser } from '../../state/application-context.ts';
import { dataState } from './data-state.ts';
import { dayAndTime } from './day-and-time.ts';

interface EditProps {
  edit: UnacceptedEdit;
  isBusy: boolean;
  onRetry(id: string): void;
  onDiscard(id: string): void;
}

/** What was entered, and when. */
function Entered({ savedAt, rows }: WaitingEdit) {
  return (
    <>
      {rows
        .map((row) => describeChange(row, REMOTE_CONNECTION_ID))
        .map(({ title, text }, index) => (
          <div key={index}>
            <h3>{title}</h3>
            <p>{text}</p>
          </div>
        ))}
      <p class="unsaved-when">{dayAndTime(savedAt)}</p>
    </>
  );
}

function Edit({ edit, isBusy, onRetry, onDiscard }: EditProps) {
  const { id, words } = edit;
  return (
    <li>
      <Entered {...edit} />
      <small class="error">{words}</small>
      <div class="card-commands">
        <button type="button" class="button" disabled={isBusy} onClick={() => onDiscard(id)}>
          <i class="fa fa-trash" aria-hidden="true" />
          Throw away
        </button>
        <button type="button" class="button is-main" disabled={isBusy} onClick={() => onRetry(id)}>
          <i class="fa fa-upload" aria-hidden="true" />
          Send again
        </button>
      </div>
    </li>
  );
}

function UnsavedEdits() {
  const [message, setMessage] = useState('');
  const [isBusy, setBusy] = useState(false);
  const edits = listUnacceptedEdits(currentUser());
  const { waiting } = countEdits(currentUser());
  const [listed, setListed] = useState<WaitingEdit[]>([]);
  // The list arrives after the render that asked for it, so the first one shows none. It is
  // fetched again when the count changes. A failure is logged and leaves the former list standing.
  useEffect(() => {
    listWaitingEdits(currentUser()).then(setListed, logError);
  }, [waiting]);
  const logIn = findLogin();
  const trouble = findTrouble();
  // What was said of the last try is over, whatever comes of the next one.
  const redraw = useRedraw();
  // What watchSending returns becomes the cleanup of the effect, which runs when the closed dialog
  // unmounts the component.
  useEffect(
    () =>
      watchSending(() => {
        setMessage('');
        redraw();
      }),
    [],
  );

  // Runs either kind of sending, of one refused edit or of all that waits, with the buttons
  // disabled meanwhile. A rejected promise ends here as a message and isn't passed on to the click
  // handlers, which don't wait for it.
  const send = async (start: () => Promise<{ isEmpty: boolean }>) => {
    setBusy(true);
    try {
      const { isEmpty } = await start();
      setMessage(isEmpty ? '' : 'Not everything could be sent now. What waits goes out by itself.');
    } catch (failure) {
      logError(failure);
      setMessage('Sending has failed. Your changes stay on this device.');
    }
    // Reached after success and failure alike, since the catch swallows the error. Otherwise the
    // buttons would stay disabled.
    setBusy(false);
  };
  const discard = async (id: string) => {
    const question = 'This change is then gone for good. The data service never had it.';
    const answer = await showConfirm(question, {
      title: 'Throw away?',
      buttons: ['Throw away', 'Keep'],
      isDanger: true,
    });
    // 1 stands for the first button. Whatever else comes back keeps the edit, as discarding can't
    // be undone.
    if (answer !== 1) return;
    await discardUnacceptedEdit(id);
    setMessage('The change was thrown away.');
  };
  return (
    <div class="unsaved-edits">
      <p role="status">{isBusy ? 'Sending…' : message}</p>
      {edits.length === 1 && <p>The data service did not accept this. It stays on this device.</p>}
      {edits.length > 1 && <p>The data service did not accept these. They stay on this device.</p>}
      <ul>
        {edits.map((edit) => (
          <Edit
            key={edit.id}
            edit={edit}
            isBusy={isBusy}
            onRetry={(id) => send(() => retryUnacceptedEdit(id))}
            onDiscard={discard}
          />
        ))}
      </ul>
      {(waiting > 0 || logIn) && (
        <div class="unsaved-waiting">
          {logIn ? (
            <>
              <p>{`You are not logged in.${waiting > 0 ? ` Waiting on this device: ${waiting}.` : ''}`}</p>
              <button type="button" class="button is-main" disabled={isBusy} onClick={logIn}>
                Log in
              </button>
            </>
          ) : (
            <>
              {trouble && <p>{`The data service did not take the last changes: ${trouble}`}</p>}
              {!isBusy && <p>{`${waitingWords(waiting).join('. ')}.`}</p>}
              <button type="button" class="button" disabled={isBusy} onClick={() => send(sendEdits)}>
                Send now
              </button>
            </>
          )}
        </div>
      )}
      <ul>
        {listed.map((edit, index) => (
          <li key={index}>
            <Entered {...edit} />
          </li>
        ))}
      </ul>
      {edits.length + waiting === 0 && <p>All your changes are sent.</p>}
    </div>
  );
}

/** How it stands with what waits, and what becomes of it. On a slow line an edit takes its time, and waits for nothing else. */
export function waitingWords(count: number): [state: string, more: string] {
  // Being online isn't enough: a failed exchange of the tables also counts as out of reach.
  // Trouble told by the queue outweighs both, because then the service did answer. Offline and
  // without trouble, a count of 3 gives "3 changes wait for a connection".
  const isInReach = isDeviceOnline() && !dataState.hasFailed;
  const what = isInReach || findTrouble() ? 'to be sent' : 'for a connection';
  return count === 1
    ? [`1 change waits ${what}`, 'It is sent by itself']
    : [`${count} changes wait ${what}`, 'They are sent by themselves'];
}

/** Lists what the data service doesn't have, to be sent again or thrown away. */
export function showUnsavedEdits(onClose?: () => void): void {
  const content = document.createElement('div');
  render(<UnsavedEdits />, content);
  openDialog({
    title: 'Not sent yet',
    content,
    // Rendering null unmounts the component and so runs its cleanups; dropping the element alone
    // would leave the watcher at work. The caller hears of it last.
    onClose() {
      render(null, content);
      onClose?.();
    },
  });
}
