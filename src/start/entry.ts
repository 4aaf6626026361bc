// The connection makes itself a transaction client by its name.
import '../records/transactions/names.ts';
import { Connection } from '../foundation/connection/remote-connection.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { windowAddressSettings } from '../foundation/registries/window-addresses.ts';
import { debug } from '../foundation/util/log.ts';
import { isShellPresent, whenDeviceReady } from '../platform/shell/runtime.ts';
import { REMOTE_CONNECTION_ID } from '../state/application-context.ts';
import { startSession } from './login/session.ts';
import { settings } from './settings.ts';
import { type VersionCheckResult, verifyAppVersion } from './version-check.ts';

/** From the loaded page to the running start-up. Until the session is ready, the page shows its splash. */
export async function startApp(): Promise<void> {
  debug('document ready');
  Object.assign(windowAddressSettings, settings.windowAddresses);
  const rooms = import('./rooms.ts');
  Connections[REMOTE_CONNECTION_ID] = new Connection(
    `${settings.serviceAddress}InitSession.aspx`,
    settings.imageHosts,
    { ID: REMOTE_CONNECTION_ID },
  );
  if (isShellPresent()) {
    await whenDeviceReady();
    const { isUpToDate } = await new Promise<VersionCheckResult>(verifyAppVersion);
    if (!isUpToDate) return;
  }
  await new Promise<void>((resolve) => startSession(REMOTE_CONNECTION_ID, resolve));
  const { vantuSetup } = await rooms;
  await vantuSetup();
}
