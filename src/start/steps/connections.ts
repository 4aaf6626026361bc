import { changesAre } from '../../commands/toolbar/log-out.ts';
import type { EditClient } from '../../edits/edit-client.ts';
import { type ActionEntry, TransactionNames } from '../../edits/edit-versions.ts';
import { storingBegun } from '../../edits/operation-groups.ts';
import {
  countEditsOfPage,
  findLogin,
  highestQueuedNumber,
  holdEdits,
  keepSendingEdits,
  sendEdits,
} from '../../edits/queue/waiting-edits.ts';
import { isDeviceOnline, switchOnline } from '../../foundation/connection/connectivity.ts';
import { isUnanswered } from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections, remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { debug, error as logError } from '../../foundation/util/log.ts';
import type { IMapLayer } from '../../map/object/map-layer.ts';
import type { QelMap } from '../../map/object/types.ts';
import { LocalConnection } from '../../offline/connection/local-connection.ts';
import { answersFromDevice, keepDescription } from '../../offline/kept-files/answers-from-device.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { Retry, retryAll } from '../../platform/line/retry.ts';
import { confirmNatively } from '../../platform/shell/dialogs.ts';
import { watchNetwork } from '../../platform/shell/network.ts';
import { showConfirm } from '../../platform/widgets/alert.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { Resource } from '../../resources/resource.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { loginToken } from '../../state/login-token.ts';
import { leavesPage, startSession } from '../login/session.ts';
import { isServiceInReach, isServiceItself } from '../reach.ts';

const YES = 1;
/** The second button. */
const GO_ON = 2;

/** Milliseconds until the data service is asked once more for an edit version. */
const PAUSE = 1000;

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
  let isRefreshing = false;
  let endRefresh = () => {};
  let refreshed = Promise.resolve();
  let stopWatching = () => {};
  /** What is missing on the screen goes on asking for itself. After a no, only something that the user saves asks again. */
  let isLeftAlone = false;
  const begin = () => {
    stopWatching();
    isLeftAlone = false;
    isRefreshing = true;
    refreshed = new Promise((resolve) => {
      endRefresh = () => {
        isRefreshing = false;
        resolve();
      };
    });
  };
  const startAnew = () => {
    if (isRefreshing) return;
    begin();
    refresh();
  };
  const goOnWithout = () => {
    endRefresh();
    isLeftAlone = true;
    const saved = storingBegun.addCallback(({ ended }) => {
      storingBegun.removeCallback(saved);
      isLeftAlone = false;
      // The device's tables take it without asking the service.
      ended.addCallback(() => isRefreshing || isLeftAlone || sendEdits());
    });
    holdEdits(startAnew);
  };
  const sayNo = () => {
    goOnWithout();
    showToast('To log in later, open the menu.', { header: 'Not logged in' });
  };
  /** The user wants a session, and gets it when the network is back. */
  const loginFailed = () => {
    goOnWithout();
    stopWatching = watchNetwork((isOnline) => isOnline && findLogin()?.());
  };
  const refresh = () => {
    if (beginAgain()) return;
    const connection = remoteConnectionOf(applicationObjects);
    const { userId } = connection;
    startSession(
      connectionId,
      () => {
        // The map, the undo list and what is open are the former user's. Nothing of it may go out in the new one's name.
        if (userId && connection.userId !== userId) {
          if (countEditsOfPage() > 0) {
            askBeforeLosingEdits(() => beginAgain(true), refresh);
            return;
          }
          if (beginAgain(true)) return;
        }
        endRefresh();
        keepSendingEdits();
        // What the map asked for meanwhile has not come.
        applicationObjects.getObjectByName(ApplicationObjectNames.MAP)?.askAgain();
        retryAll();
        showToast('Session is refreshed. Orvanta Mobile is ready.', { header: 'Login' });
        debug('Re-Authenticate complete');
      },
      loginFailed,
    );
  };

  const { sessionExpired } = remoteConnectionOf(applicationObjects);
  sessionExpired.clear();
  sessionExpired.addCallback(() => {
    if (isRefreshing || isLeftAlone) {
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
  return () => refreshed;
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
    if (await isServiceInReach()) {
      if (await leavesPage()) {
        // The saved session may serve. If not, the user is asked, as whenever one has expired.
        connection.useCandy = true;
        arrive();
        return;
      }
      const isRenewed = await new Promise<boolean>((resolve) => {
        startSession(
          connectionId,
          () => resolve(true),
          () => resolve(false),
          () => {},
        );
      });
      if (!isRenewed && !(await isServiceItself())) {
        // It is still out of order.
        isLooking = false;
        lookLater();
        return;
      }
      // From here on, only the user's edits or a new network bring up the login again.
      stopLooking();
      if (isRenewed && connection.userId !== userId) {
        // Nothing of the former user's may go out in the new one's name.
        if (countEditsOfPage() === 0) beginAgain();
        else askBeforeLosingEdits(beginAgain, lookAgain);
        return;
      }
      if (isRenewed) arrive();
      else holdEdits(look);
    } else lookLater();
    isLooking = false;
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

/** The map's layers by the resources that they refer to, in upper case; a layer stands there once per reference. */
export function getResourceHash(applicationObjects: ObjectRegistry): Map<string, IMapLayer[]> {
  const map: QelMap | undefined = applicationObjects.getObjectByName(ApplicationObjectNames.MAP);
  const layersByResource = new Map<string, IMapLayer[]>();
  for (const layer of map?.qelLayers ?? []) {
    for (const reference of layer.getResourceReferences()) {
      const resourceName = String(reference.getResourceName()).toUpperCase();
      const layers = layersByResource.get(resourceName) ?? [];
      layersByResource.set(resourceName, [...layers, layer]);
    }
  }
  return layersByResource;
}

/** Draws every layer again that shows something of what a transaction has changed. */
function redrawAfterEdits(client: EditClient, applicationObjects: ObjectRegistry): void {
  client.addCallback('transactionComplete', (actions: ActionEntry[]) => {
    const layersByResource = getResourceHash(applicationObjects);
    const changed = actions.flatMap(({ resource }) => layersByResource.get(resource.toUpperCase()) ?? []);
    for (const layer of new Set(changed)) layer.draw();
  });
}

/**
 * Before its first record, each start and each window takes numbers that no other one gives: a phone may have ended the last one before
 * the disk knew what it had given. Resolves when they are there.
 */
export async function reserveRecordNumbers(applicationObjects: ObjectRegistry): Promise<void> {
  const connection = remoteConnectionOf(applicationObjects);
  const device = Connections[applicationObjects.getObjectByName(ApplicationObjectNames.LOCAL_CONNECTION_ID)];
  const tables = device instanceof LocalConnection ? device.getTransactionClient() : null;
  const inTables = connection.sessionId ? tables?.highestNumber(connection.sessionId) : 0;
  const used = await Promise.all([inTables ?? 0, highestQueuedNumber()]);
  await connection.getTransactionClient()?.reserveNumbers(...used);
}

/** Registers the connection to the data on the device, which also stands in for the service when that is out of reach. */
export function setupLocalConnection(
  applicationObjects: ObjectRegistry,
  params: { appDBName?: string; local_Connection_ID?: string },
): void {
  const connection = new LocalConnection({ name: params.appDBName }, remoteConnectionOf(applicationObjects));
  // Otherwise a browser may clear it on a full device, with the edits that wait there.
  navigator.storage?.persist?.().catch(logError);
  redrawAfterEdits(connection.getTransactionClient(), applicationObjects);
  deviceCache.init(connection, applicationObjects);
  Connections[params.local_Connection_ID ?? 'LOCAL'] = connection;
  remoteConnectionOf(applicationObjects).standIn = answersFromDevice(connection.alone);
  Resource.described.clear();
  Resource.described.addCallback(keepDescription);
}

/** Opens the edit version into which everything goes that the user changes on the data service. */
export function setupTransactions(
  applicationObjects: ObjectRegistry,
  successCallback: () => void,
  errorCallback: (failure?: unknown) => void,
  params: { connectionId?: string; description?: string } = {},
): void {
  const { connectionId, description } = params;
  const connection = connectionId
    ? remoteConnectionWithId(connectionId)
    : remoteConnectionOf(applicationObjects);
  const client = connection.getTransactionClient()!;
  client.params.resolveLocalFileURIs = true;
  redrawAfterEdits(client, applicationObjects);
  if (!client.getInstantActive()) {
    logError('Transaction does not have instance active!');
    errorCallback();
    return;
  }
  const start = () => {
    keepSendingEdits();
    successCallback();
  };
  const open = (isSecondTry: boolean) => {
    // Meanwhile an edit may have opened one.
    if (isSecondTry && client.hasActiveVersion()) {
      start();
      return;
    }
    client.createVersion(TransactionNames.APP, description, start, (failure: unknown) => {
      if (!isSecondTry && isUnanswered(failure) && isDeviceOnline()) {
        setTimeout(() => client.opening.then(() => open(true)), PAUSE);
        return;
      }
      logError('fail to create new version');
      // The first edit that goes out opens one.
      keepSendingEdits();
      errorCallback(failure);
    });
  };
  open(false);
}
