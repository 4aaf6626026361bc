import { remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { isShellPresent } from '../../platform/shell/runtime.ts';
import { loginToken } from '../../state/login-token.ts';
import { isTrial } from '../settings.ts';
import { Authentication, endOfQuestion, type LoginEnd } from './authentication.ts';

/**
 * Logs in the way this device does, and starts a session of the connection with the key. It serves the first start and
 * every later one, after a session has expired or when the service is back in reach.
 *
 * @param goOn what follows on each end. The message says why it has failed, for a user who has asked for it.
 * @param way whether the login takes the page's place, where that is known
 */
export function startSession(
  connectionId: string,
  goOn: Record<LoginEnd, (message?: string) => void>,
  way = leavesPage(),
): void {
  const fail = (end: LoginEnd, message?: string) => goOn[end](message);
  let mayBeSpent = true;
  const start = (sessionKey: string) => {
    const connection = remoteConnectionWithId(connectionId);
    connection.init(sessionKey, goOn.answered, { instantActive: true }, async (failure) => {
      logError(failure);
      const end = await endOfQuestion(failure);
      // A key serves once. When the answer to it gets lost, the browser asks again by itself, and the service refuses it.
      const needsNewKey = end === 'refused' && mayBeSpent && !(await way);
      mayBeSpent = false;
      if (needsNewKey) logIn();
      else fail(end);
    });
  };
  const logIn = async () => {
    if (isShellPresent()) Authentication.mobileAuthenticate(connectionId, start, {}, fail);
    else if (await way) Authentication.browserAuthenticate(connectionId, start, fail);
    else Authentication.desktopAuthenticate(connectionId, start, fail);
  };
  logIn();
}

/**
 * Whether the login takes the place of the app's page, and leads back to it. Only where the app is tried out, the page's address may
 * say who the user is.
 */
export async function leavesPage(): Promise<boolean> {
  return !isShellPresent() && (!isTrial || (await isLoginPageMeant()));
}

/** After a logout, and for whoever has logged in on the login page then. */
async function isLoginPageMeant(): Promise<boolean> {
  if (new URLSearchParams(location.search).has('login')) return false;
  return loginToken.isAsked() || (await loginToken.read().catch(() => null)) !== null;
}
