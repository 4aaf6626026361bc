import { remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { isShellPresent } from '../../platform/shell/runtime.ts';
import { Authentication, tellLoginFailed } from './authentication.ts';

/**
 * Logs in the way this device does, and starts a session of the connection with the key. It serves the first start and
 * every later one, after a session has expired.
 */
export function startSession(
  connectionId: string,
  onReady: () => void,
  onFailed: () => void = () => {},
): void {
  const start = (sessionKey: string) => {
    const connection = remoteConnectionWithId(connectionId);
    connection.init(sessionKey, onReady, { instantActive: true }, (failure) => {
      logError(failure);
      tellLoginFailed();
      onFailed();
    });
  };
  if (isShellPresent()) Authentication.mobileAuthenticate(connectionId, start, {}, onFailed);
  else Authentication.desktopAuthenticate(connectionId, start, onFailed);
}
