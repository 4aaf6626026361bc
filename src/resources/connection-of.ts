import type { IConnection } from '../foundation/connection/types.ts';
import { Connections, getConnectionObject } from '../foundation/registries/connections.ts';
import { Resources, resourceKey } from '../foundation/registries/resources.ts';
import { standardResourceName, withSessionNames } from '../records/resource-names.ts';

/**
 * The connection that answers for a resource of the given one: that itself, or "LOCAL" once the device holds the records.
 * Nothing is opened for it.
 */
export function connectionOf(resourceName: string | undefined, connectionId: string): IConnection {
  const connection = getConnectionObject(connectionId) as IConnection;
  const name = withSessionNames(resourceName ?? '', connection);
  const resource =
    Resources[resourceKey(name, connectionId)] ??
    Resources[resourceKey(standardResourceName(name), connectionId)];
  return resource?.connectionObj ?? connection;
}

export function isOnDevice(resourceName: string | undefined, connectionId: string): boolean {
  const connection = connectionOf(resourceName, connectionId);
  return connection !== undefined && connection === Connections.LOCAL;
}
