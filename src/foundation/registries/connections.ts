import type { EditClient } from '../../edits/edit-client.ts';
import { baseAddressFor, encrypted, hostOf, isWebAddress } from '../connection/addresses.ts';
import type { ErrorCallback, IConnection, IRemoteConnection, SuccessCallback } from '../connection/types.ts';
import type { QelEvent } from '../events/event.ts';
import { resolveName } from '../names/names.ts';

/** Id of the connection to the data service. */
export const REMOTE_CONNECTION_ID = 'MX';

/** What belongs to the registry itself. */
interface RegistryMembers {
  /** Notified with the id of a registered connection that is ready; made by the first who needs it. */
  connectionAdded?: QelEvent<string>;
  readonly getConnectionObject: typeof getConnectionObject;
  readonly getConnectionId: typeof getConnectionIdOfUrl;
}

/** "MX" is the data service, "LOCAL" the data on the device. An id that comes from outside may name none. */
type ConnectionRegistry = RegistryMembers & { [connectionId: string]: IConnection };

/** What belongs to the registry itself. These members are not enumerable, so a walk meets connections only. */
const OWN_MEMBERS = ['getConnectionObject', 'getConnectionId', 'connectionAdded'];

const registry: ConnectionRegistry = Object.create(null, {
  getConnectionObject: { value: getConnectionObject },
  getConnectionId: { value: getConnectionIdOfUrl },
  connectionAdded: { value: undefined, writable: true },
});

/** The connections by id. Each that is put here is announced by `connectionAdded` as soon as it is ready. */
export const Connections: ConnectionRegistry = new Proxy(registry, {
  set(_registry, id, value) {
    const isSet = Reflect.set(registry, id, value);
    if (isSet && typeof id === 'string' && !OWN_MEMBERS.includes(id)) announceWhenReady(id, value);
    return isSet;
  },
});

function announceWhenReady(id: string, connection: Partial<IConnection> | null | undefined): void {
  if (!connection) return;
  const announce = () => {
    if (registry[id] === connection) registry.connectionAdded?._notify(id);
  };
  if (connection.isReady?.() === false) connection._loadArray?.push(announce);
  else announce();
}

/** The connection to a data service with that id, or undefined. */
export function remoteConnectionWithId(id: string): IRemoteConnection {
  return Connections[id] as IRemoteConnection;
}

/**
 * Who gives the files of a connection. What the device keeps of the data service's own it gives at once, and it asks there for the
 * rest, also where the records come from the service itself.
 */
export function fileConnection(id: string): IConnection | undefined {
  return (id === 'MX' && Connections.LOCAL) || Connections[id];
}

/** Reads an XML file by its whole address. The device knows no addresses: for it, the data service's connection asks. */
export function fetchFromAddress(
  connection: IConnection,
  address: string,
  success: SuccessCallback,
  error: ErrorCallback,
): void {
  const reader = connection === Connections.LOCAL ? Connections.MX : connection;
  reader.getJson(address, { method: 'GET' }, success, error, 'XML');
}

/**
 * The text of a file of the data service, where the device keeps it; undefined where it doesn't. On a slow line an answer takes
 * seconds, and whatever the start has brought needn't be asked for again.
 */
export async function keptText(
  connection: Pick<IRemoteConnection, 'standIn'>,
  file: string,
): Promise<string | undefined> {
  const text = await connection.standIn?.('GetFile.aspx', { file, outputformat: 'string' })?.catch(() => {});
  return typeof text === 'string' ? text : undefined;
}

/** Every registered connection with its id, in the order of registration. */
export function registeredConnections(): [id: string, connection: IConnection][] {
  return Object.entries(Connections).filter(([, connection]) => connection != null);
}

/**
 * Gives the connection with that id; with an address, one that sends its requests there instead; and for an address
 * in place of the id, a bare connection to it. Null when the source is empty or the address is none.
 */
export function getConnectionObject(
  source: string | null | undefined,
  connectionUrl?: string | null,
): IConnection | null | undefined {
  if (!source || source in Object.prototype || OWN_MEMBERS.includes(source)) return null;
  if (isWebAddress(source)) return newDomainConnection(source);
  if (connectionUrl == null || connectionUrl === '') return Connections[source];
  if (!isWebAddress(connectionUrl)) return null;
  return Connections[source] && overrideDomainConnection(source, connectionUrl);
}

/** The id of the first connection whose services address begins the url; null when none does. */
function getConnectionIdOfUrl(url: string): string | null {
  const wanted = String(url).toLowerCase();
  for (const [id, connection] of registeredConnections()) {
    const { getServicesUrl, getServicePath } = connection as any;
    if (!getServicesUrl || !getServicePath) continue;
    const address = `${getServicesUrl.call(connection)}${getServicePath.call(connection)}`;
    if (wanted.startsWith(address.toLowerCase())) return id;
  }
  return null;
}

function absoluteAddress(base: string, address: string): string {
  return isWebAddress(address) ? address : baseAddressFor(base) + address;
}

const overrideHosts = new Set<string | null>();

/** Whether an address lies on a host to which configuration has redirected a connection. */
export function isOverrideHost(address: string): boolean {
  return isWebAddress(address) && overrideHosts.has(hostOf(address));
}

/** A copy of all members, the inherited ones too, whose operations go on working on the original. */
function boundCopy(connection: any): any {
  const copy: any = {};
  for (let level = connection; level && level !== Object.prototype; level = Object.getPrototypeOf(level)) {
    for (const name of Object.getOwnPropertyNames(level)) {
      if (name in copy) continue;
      const value = connection[name];
      copy[name] = typeof value === 'function' ? value.bind(connection) : value;
    }
  }
  return copy;
}

function overrideDomainConnection(id: string, connectionUrl: string): IConnection {
  const connection = Connections[id];
  overrideHosts.add(hostOf(connectionUrl));
  const copy = boundCopy(connection);
  return Object.assign(copy, {
    getBaseUrl: (resourceName?: string | null) => baseAddressFor(connectionUrl, resourceName),
    getJson(address: string, second?: any, third?: any, fourth?: any) {
      Connections[id].getJson(absoluteAddress(connectionUrl, address), second, third, fourth);
    },
    finalizeUrl(url: string) {
      if (copy.ownsAddress?.(url) === false) return url;
      // Whoever holds the copy goes on with it after an expired session has been renewed.
      const { _candy, userId } = copy.useCandy ? connection : copy;
      const session = { useCandy: copy.useCandy, _candy, userId, isEncrypted: connection.isEncrypted };
      return appendSessionParameters(url, session, connection.getTransactionClient?.());
    },
  });
}

function newDomainConnection(source: string): IConnection {
  const connection: Partial<IConnection> = {
    getBaseUrl: (resourceName) => baseAddressFor(source, resourceName),
    getJson(address: string, success?: any, error?: any, outputType?: any) {
      resolveName('Qel.Util.getJson')(absoluteAddress(source, address), success, error, outputType);
    },
    isReady: () => true,
    finalizeUrl: (url) => url,
  };
  return connection as IConnection;
}

/** What an address says about the session. */
interface SessionState {
  /** Whether the session token is added. */
  useCandy?: boolean;
  _candy?: string | null;
  userId?: string | null;
  isEncrypted?: boolean;
}

/** Adds session token, user id and active edit version to an address, each unless it is there already. */
export function appendSessionParameters(
  url: string,
  session: SessionState,
  editClient?: Pick<EditClient, 'hasActiveVersion' | 'getVersionId'> | null,
): string {
  let finalUrl = session.isEncrypted ? encrypted(url) : url;
  const append = (name: string, value: unknown) => {
    if (new RegExp(`[?&]${name}=`, 'i').test(finalUrl)) return;
    finalUrl += `${finalUrl.includes('?') ? '&' : '?'}${name}=${encodeURIComponent(String(value ?? ''))}`;
  };
  if (session.useCandy) append('MX_CANDY', session._candy);
  if (session.userId) append('uid', session.userId);
  if (editClient?.hasActiveVersion()) append('activeVersionId', editClient.getVersionId());
  return finalUrl;
}
