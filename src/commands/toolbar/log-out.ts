import {
  countEdits,
  countEditsOfPage,
  sendEdits,
  whenEditsAreKept,
} from '../../edits/queue/waiting-edits.ts';
import { forgetSession } from '../../foundation/connection/saved-session.ts';
import { debug, error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { showSplashScreen } from '../../platform/shell/screen.ts';
import { showAlert, showConfirm } from '../../platform/widgets/alert.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { currentUser } from '../../state/application-context.ts';
import { discardOpenDrafts } from '../../state/drafts/drafts.ts';
import { loginToken } from '../../state/login-token.ts';
import { mayLeaveForms } from '../../state/open-entries.ts';
import { isServiceThere } from './service-there.ts';

/** Milliseconds that a last try to send edits may take. */
const LAST_TRY_TIME = 5000;

/** "1 change is", "3 changes are". */
export const changesAre = (count: number): string => (count === 1 ? '1 change is' : `${count} changes are`);

/** Forgets who the user is, with the session that would go on working on this device. */
export async function forgetUser(): Promise<void> {
  // The user has been asked about them. A storage that fails keeps nobody here.
  await within(LAST_TRY_TIME, discardOpenDrafts()).catch(logError);
  await within(LAST_TRY_TIME, whenEditsAreKept());
  await forgetSession();
  await loginToken.forget();
  loginToken.askNextTime();
}

/** Loads the page anew, also where its address ends in a "#" part. The user whom it may name has left. */
export function restart(): void {
  showSplashScreen();
  const address = new URL(location.href);
  address.hash = '';
  for (const name of ['account', 'login']) address.searchParams.delete(name);
  history.replaceState(null, '', address);
  debug(`Reload: ${location.href}`);
  location.reload();
}

/** Whoever logs out in a cellar can't go on working there. */
export const NO_WAY_BACK =
  'There is no connection. If you log out now, nobody can use the app on this device until the connection is back.';

/** Whether the user wants to go, knowing what becomes of the edits that the data service doesn't have yet. */
async function isSureToLeave(): Promise<boolean> {
  const hasLine = await isServiceThere();
  if (hasLine && countEdits(currentUser()).waiting > 0) {
    const endNotice = tellWhenSlow('Sending your changes…');
    await within(LAST_TRY_TIME, sendEdits());
    endNotice();
  }
  const lost = countEditsOfPage();
  if (lost > 0) {
    const message =
      `${changesAre(lost)} not sent yet, and this device has no room to keep more. ` +
      'Logging out now loses what you entered.';
    return (
      (await showConfirm(message, { buttons: ['Continue Without Saving', 'Cancel'], isDanger: true })) === 1
    );
  }
  const { waiting, setAside } = countEdits(currentUser());
  const count = waiting + setAside;
  const warnings = [
    !hasLine && NO_WAY_BACK,
    count > 0 &&
      `${changesAre(count)} not sent yet, and ${count === 1 ? 'stays' : 'stay'} on this device ` +
        'until you log in here again.',
  ].filter(Boolean);
  if (warnings.length === 0) return true;
  return (
    (await showConfirm(warnings.join(' '), { buttons: ['Log out', 'Cancel'], isDanger: !hasLine })) === 1
  );
}

let isLeaving = false;

/**
 * Forgets who the user is and loads the page anew, which then asks for it. Everything else stays on the device, edits that
 * wait for the network among it.
 */
export async function logOut(): Promise<void> {
  if (isLeaving) return;
  isLeaving = true;
  try {
    if (!(await mayLeaveForms()) || !(await isSureToLeave())) return;
    await forgetUser();
    restart();
  } catch (failure) {
    logError(failure);
    showAlert('Logging out has failed. Please try again.');
  } finally {
    isLeaving = false;
  }
}
