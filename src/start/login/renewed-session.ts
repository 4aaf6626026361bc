import { changesAre } from '../../commands/toolbar/log-out.ts';
import { storingBegun } from '../../edits/operation-groups.ts';
import {
  countEditsOfPage,
  findLogin,
  holdEdits,
  keepSendingEdits,
  sendEdits,
} from '../../edits/queue/waiting-edits.ts';
import { switchOnline } from '../../foundation/connection/connectivity.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { debug, error as logError } from '../../foundation/util/log.ts';
import { Retry, retryAll } from '../../platform/line/retry.ts';
import { confirmNatively } from '../../platform/shell/dialogs.ts';
import { watchNetwork } from '../../platform/shell/network.ts';
import { showConfirm } from '../../platform/widgets/alert.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { loginToken } from '../../state/login-token.ts';
import { isServiceInReach } from '../reach.ts';
import { tellLoginFailed } from './authentication.ts';
import { leavesPage, startSession } from './session.ts';

const YES = 1;
/** The second button. */
const GO_ON = 2;

/** What the device has no room for is gone once the page starts anew for somebody else. */
async function askBeforeLosingEdits(goOn: () => void, logInAgain: () => void): Promise<void> {
  const message =
    `${changesAre(countEditsOfPage())} not sent yet, and this device has no room to keep more. ` +
    'Going on as another user loses what was entered.';
  const pressed = await showConfirm(message, { buttons: ['Log in again', 'Continue Without Saving'] });
  if (pressed === GO_ON) {
    goOn();
    return;
  }
  await loginToken.forget().catch(logError);
  loginToken.askNextTime();
  logInAgain();
}

type Renewal =
  /** The next request that finds the session expired leads to the question. */
  | 'to be asked for'
  | 'under way'
  /** What is missing on the screen goes on asking for itself. After a no, only something that the user saves leads to the question again. */
  | 'declined';

/**
 * Asks the user for a new login whenever the session has expired, one question at a time.
 *
 * @param beginAgain called after a yes, and when somebody else has logged in; true when the whole app starts again, which
 *   brings a login of its own
 * @returns waits for what is being asked: the user's answer, and after a yes the login
 */
export function setupRemoteConnection(
  applicationObjects: ObjectRegistry,
  beginAgain: (isOtherUser?: boolean) => boolean = () => false,
): () => Promise<void> {
  const connectionId: string = applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
  let renewal: Renewal = 'to be asked for';
  let ended = Promise.resolve();
  let end = () => {};
  const begin = () => {
    nextTry.stop();
    renewal = 'under way';
    ended = new Promise((resolve) => {
      end = resolve;
    });
  };
  const startAnew = (isAsked = true) => {
    if (renewal === 'under way') return;
    begin();
    refresh(isAsked);
  };
  const goOnWithout = () => {
    renewal = 'declined';
    end();
    holdEdits(startAnew);
  };
  storingBegun.addCallback(({ ended: stored }) => {
    if (renewal !== 'declined') return;
    renewal = 'to be asked for';
    // The device's tables take it without asking the service.
    stored.addCallback(() => renewal === 'to be asked for' && sendEdits());
  });
  const sayNo = () => {
    goOnWithout();
    showToast('To log in later, open the menu.', { header: 'Not logged in' });
  };
  /** The user has said what he wants. Until it comes, he hears nothing of further tries. */
  const nextTry = new Retry(async () => {
    if (!(await isServiceInReach())) nextTry.failed();
    else if (findLogin()) startAnew(false);
  });
  const refresh = (isAsked = true) => {
    if (beginAgain()) return;
    const connection = remoteConnectionOf(applicationObjects);
    const { userId } = connection;
    const endNotice = isAsked ? tellWhenSlow('You are being logged in.', 'Login') : () => {};
    startSession(connectionId, {
      answered() {
        endNotice();
        nextTry.succeeded();
        // The map, the undo list and what is open are the former user's. Nothing of it may go out in the new one's name.
        if (userId && connection.userId !== userId) {
          if (countEditsOfPage() > 0) {
            askBeforeLosingEdits(() => beginAgain(true), refresh);
            return;
          }
          if (beginAgain(true)) return;
        }
        renewal = 'to be asked for';
        end();
        keepSendingEdits();
        // What the map asked for meanwhile has not come.
        applicationObjects.getObjectByName(ApplicationObjectNames.MAP)?.askAgain();
        retryAll();
        showToast('Session is refreshed. Orvanta Mobile is ready.', { header: 'Login' });
        debug('Re-Authenticate complete');
      },
      refused(message) {
        endNotice();
        tellLoginFailed(message);
        goOnWithout();
      },
      'no answer'() {
        endNotice();
        if (isAsked) showToast('Login fails for now. The app tries again by itself.', { header: 'Login' });
        goOnWithout();
        nextTry.failed();
      },
    });
  };

  const { sessionExpired } = remoteConnectionOf(applicationObjects);
  sessionExpired.clear();
  sessionExpired.addCallback(() => {
    if (renewal !== 'to be asked for') {
      debug('Session expired and is being refreshed.Request is ignored!');
      return;
    }
    begin();
    // The question may stay open for hours, on a phone in a pocket. Whatever is sent meanwhile is refused.
    holdEdits(startAnew);
    confirmNatively(
      'Session expired Or User has logged in elsewhere. Do you want to start new session?',
      (button) => (button === YES ? refresh() : sayNo()),
      'Session expired',
      ['Yes', 'No'],
    );
  });
  return () => ended;
}

/**
 * After a start without the data service: looks for it, renews the session as soon as it answers, and has everything go on from
 * there. `goOn` does what the start has left out; `beginAgain` starts the app for somebody else who has logged in.
 */
export function returnToService(
  applicationObjects: ObjectRegistry,
  goOn: () => void,
  beginAgain: () => void,
): void {
  const connectionId = applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
  const connection = remoteConnectionOf(applicationObjects);
  const { userId } = connection;
  let isLooking = false;
  const look = async () => {
    if (isLooking || document.visibilityState !== 'visible') return;
    isLooking = true;
    if (!(await isServiceInReach())) {
      isLooking = false;
      lookLater();
      return;
    }
    if (await leavesPage()) {
      // The saved session may serve. If not, the user is asked, as whenever one has expired.
      connection.useCandy = true;
      arrive();
      return;
    }
    startSession(connectionId, {
      answered() {
        stopLooking();
        // Nothing of the former user's may go out in the new one's name.
        if (connection.userId === userId) arrive();
        else if (countEditsOfPage() === 0) beginAgain();
        else askBeforeLosingEdits(beginAgain, lookAgain);
      },
      refused() {
        // From here on, only the user's edits or a new network bring up the login again.
        stopLooking();
        holdEdits(look);
        isLooking = false;
      },
      'no answer'() {
        isLooking = false;
        nextLook.failed();
      },
    });
  };
  /** While nobody touches the app. */
  const nextLook = new Retry(look);
  const lookLater = () => {
    if (!findLogin()) nextLook.failed();
  };
  const lookAgain = () => {
    isLooking = false;
    look();
  };
  const arrive = () => {
    stopLooking();
    stopWatching();
    document.removeEventListener('visibilitychange', look);
    switchOnline(true);
    keepSendingEdits();
    applicationObjects.getObjectByName(ApplicationObjectNames.MAP)?.askAgain();
    retryAll();
    goOn();
  };
  lookLater();
  const stopLooking = () => {
    nextLook.stop();
    document.removeEventListener('pointerdown', look, true);
  };
  const stopWatching = watchNetwork((isOnline) => isOnline && look());
  document.addEventListener('visibilitychange', look);
  // Whoever has the app in his hand may want what only the service can give.
  document.addEventListener('pointerdown', look, true);
}
