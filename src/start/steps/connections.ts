import type { EditClient } from '../../edits/edit-client.ts';
import { type ActionEntry, TransactionNames } from '../../edits/edit-versions.ts';
import { highestQueuedNumber, keepSendingEdits } from '../../edits/queue/waiting-edits.ts';
import { isDeviceOnline } from '../../foundation/connection/connectivity.ts';
import { isUnanswered } from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections, remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { error as logError } from '../../foundation/util/log.ts';
import type { IMapLayer } from '../../map/object/map-layer.ts';
import type { QelMap } from '../../map/object/types.ts';
import { LocalConnection } from '../../offline/connection/local-connection.ts';
import { answersFromDevice, keepDescription } from '../../offline/kept-files/answers-from-device.ts';
import { deviceCache } from '../../offline/kept-files/device-cache.ts';
import { Resource } from '../../resources/resource.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';

/** Milliseconds until the data service is asked once more for an edit version. */
const PAUSE = 1000;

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
