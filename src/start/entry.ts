// What is named by an account's aliases is found through the connection's published registry.
import '../foundation/registries/names.ts';
// The connection makes itself a transaction client by its name.
import '../edits/client-names.ts';
import { switchOnline } from '../foundation/connection/connectivity.ts';
import { Connection } from '../foundation/connection/remote-connection.ts';
import { readSavedSession } from '../foundation/connection/saved-session.ts';
import { isOffline, OFFLINE_MESSAGE } from '../foundation/connection/types.ts';
import {
  Connections,
  REMOTE_CONNECTION_ID,
  remoteConnectionWithId,
} from '../foundation/registries/connections.ts';
import { windowAddressSettings } from '../foundation/registries/window-addresses.ts';
import { debug, error as logError } from '../foundation/util/log.ts';
import { canUseDatabases } from '../platform/database/database.ts';
import { insistOn } from '../platform/line/insist.ts';
import { loadMapControl } from '../platform/map-control/map-control.ts';
import { expectPendingPicture } from '../platform/shell/pending-picture.ts';
import { standInFor } from '../platform/shell/position.ts';
import { isShellPresent, whenDeviceReady } from '../platform/shell/runtime.ts';
import { followTextSize } from '../platform/shell/text-size.ts';
import { openLinksOutside } from '../platform/shell/windows.ts';
import { loginToken } from '../state/login-token.ts';
import { tellLoginFailed } from './login/authentication.ts';
import { leavesPage, startSession } from './login/session.ts';
import { isServiceInReach, isServiceMissing, START_PATIENCE } from './reach.ts';
import { settings, standIn } from './settings.ts';
import { type VersionCheckResult, verifyAppVersion } from './version-check.ts';

/** From the loaded page to the running start-up. Until the session is ready, the page shows its splash. */
export async function startApp(): Promise<void> {
  debug('document ready');
  followTextSize();
  openLinksOutside();
  expectPendingPicture();
  standInFor(standIn);
  Object.assign(windowAddressSettings, settings.windowAddresses);
  const connection = new Connection(`${settings.serviceAddress}InitSession.aspx`, settings.imageHosts, {
    ID: REMOTE_CONNECTION_ID,
  });
  connection.patience = START_PATIENCE;
  Connections[REMOTE_CONNECTION_ID] = connection;
  try {
    const [hasSession, { vantuSetup }] = await Promise.all([
      openSession(),
      loadApp(),
      loadMapControl({ mapKey: settings.mapKey, baseMap: settings.baseMap }),
    ]);
    if (hasSession) await vantuSetup();
  } catch (failure) {
    logError(failure);
    offerRestart(isOffline(failure));
  }
}

/**
 * Milliseconds after which all else is read while the user still logs in. Before that, reading it would keep the login's answers
 * waiting, and the first screen with them.
 */
const LONG_LOGIN = 2000;

/** What the first screen shows, which loads while the user logs in, and after it all else. */
async function loadApp() {
  // Reading the code keeps the page busy: the login's first question goes out before.
  if (!isShellPresent()) await loginToken.read().catch(() => {});
  // They take longest of all that the first step needs. Whoever needs them asks for them again.
  canUseDatabases();
  const setup = await insistOn(() => import('./app-setup.tsx'));
  // The start asks for them again.
  setTimeout(() => setup.loadRooms().catch(() => {}), LONG_LOGIN);
  return setup;
}

/** False when the installed app has to be updated first. */
async function openSession(): Promise<boolean> {
  if (isShellPresent()) await whenDeviceReady();
  // Without a service, a session of an earlier start serves: the app works with what the device holds.
  const savedSession = readSavedSession().catch(() => null);
  const isInReach = isServiceInReach();
  const goesWithout = isInReach.then(async (isThere) => !isThere && (await savedSession) !== null);
  const withoutService = new Promise<'without service'>((resolve) => {
    goesWithout.then((isDecided) => isDecided && resolve('without service'));
  });
  const online = openOnline(goesWithout, isInReach).catch(async (failure) => {
    if (!isOffline(failure) || (await savedSession) === null) throw failure;
    return 'without service' as const;
  });
  const way = await Promise.race([online, withoutService]);
  if (way !== 'without service') return way;
  switchOnline(false);
  const connection = remoteConnectionWithId(REMOTE_CONNECTION_ID);
  await new Promise<void>((resolve, reject) => {
    connection.initOffline('', resolve, { instantActive: true }, reject);
  });
  return true;
}

/** A login page only opens when the service is there. */
async function openOnline(goesWithout: Promise<boolean>, isInReach: Promise<boolean>): Promise<boolean> {
  if (isShellPresent()) {
    const { isUpToDate } = await new Promise<VersionCheckResult>(verifyAppVersion);
    if (!isUpToDate) return false;
  } else if (!(await leavesPage())) return logIn(goesWithout, Promise.resolve(false));
  if (await goesWithout) return forGood();
  if (!(await isInReach)) {
    await pause();
    if (!(await isServiceInReach(START_PATIENCE))) throw new Error(OFFLINE_MESSAGE);
  }
  return logIn(goesWithout);
}

/** A second, after which a line that was gone for a moment is back. */
const pause = () => new Promise((resolve) => setTimeout(resolve, 1000));

const NO_SESSION = 'The login has brought no session.';

/** One lost question ends no start. Fails as offline when nobody has refused the login. */
function logIn(goesWithout: Promise<boolean>, way?: Promise<boolean>): Promise<true> {
  return new Promise((resolve, reject) => {
    const ask = (giveUp: () => void) =>
      startSession(
        REMOTE_CONNECTION_ID,
        {
          answered: () => resolve(true),
          refused(message) {
            tellLoginFailed(message);
            reject(new Error(NO_SESSION));
          },
          'no answer': giveUp,
        },
        way,
      );
    const giveUp = () => reject(new Error(OFFLINE_MESSAGE));
    ask(async () => {
      await pause();
      // A login page in this page's place would lead back here, and on to itself again.
      if ((await goesWithout) || (await leavesPage())) giveUp();
      else ask(giveUp);
    });
  });
}

const forGood = () => new Promise<never>(() => {});

/** Milliseconds between two looks for a data service that nobody can log in without. */
const LOOK_INTERVAL = 3000;

/** Milliseconds between two starts that begin by themselves where the service can be reached, and brings no session all the same. */
const RESTART_INTERVAL = 60_000;

/** Where the session storage keeps when the last one of them began. */
const LAST_RESTART = 'lastRestart';

/**
 * The splash says that nothing more will come, and has the button that begins anew. While nobody can be reached, it says so, and
 * the start begins anew by itself when that is over.
 */
async function offerRestart(isLost: boolean): Promise<void> {
  const splash = document.querySelector('.splash');
  splash?.classList.add('is-stopped');
  splash?.querySelector('button')?.addEventListener('click', () => location.reload());
  const wasInReach = isServiceInReach(START_PATIENCE);
  if (!isLost && (await wasInReach)) return;
  const words = splash?.querySelector('.splash-end')?.firstChild;
  if (words) {
    words.textContent = (await isServiceMissing())
      ? `There is no data service at ${settings.serviceAddress}`
      : 'There is no connection. The app starts as soon as it is back.';
  }
  const isTooEarly = async () =>
    Date.now() - Number(sessionStorage.getItem(LAST_RESTART)) < RESTART_INTERVAL && (await wasInReach);
  do await new Promise((resolve) => setTimeout(resolve, LOOK_INTERVAL));
  while (document.hidden || (await isTooEarly()) || !(await isServiceInReach(START_PATIENCE)));
  sessionStorage.setItem(LAST_RESTART, String(Date.now()));
  location.reload();
}
