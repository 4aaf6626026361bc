import { errorMessage } from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { debug, error as logError } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { FileCacheManager } from '../../offline/kept-files/file-cache-manager.ts';
import { LocalCache, type SyncResult } from '../../offline/replication/local-cache.ts';
import type { ReplicatedTable } from '../../offline/replication/replicated-table.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { Resource } from '../../resources/resource.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import type { AppConfigState } from '../../state/branches/config.ts';
import { tellConfigSlip } from '../config-slip.ts';
import { settings } from '../settings.ts';

interface FileCacheParameters {
  /** The connection through which the kept files are read. */
  localConnectionId?: string;
  /** The file that names the files to keep. */
  cacheConfigPath?: string;
  /** Address of the server from which they come. */
  cacheDomainName?: string;
}

/**
 * Keeps the configuration files on the device, so that they can be read without a network. Tells whether the server has answered for
 * each of them.
 */
export async function setupFileCacheManager(
  applicationObjects: ObjectRegistry,
  {
    localConnectionId,
    cacheConfigPath = '$(ACCOUNT_NAME).public.CacheConfig/OVVCacheConfig.xml',
    cacheDomainName = settings.cacheDomainName,
  }: FileCacheParameters,
): Promise<boolean> {
  const manager = FileCacheManager;
  const folders = applicationObjects.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
  const connection = Connections[localConnectionId ?? ''] ?? remoteConnectionOf(applicationObjects);
  manager._domainName = cacheDomainName;
  manager.executed.addCallback((state: object) => debug(JSON.stringify(state)));
  try {
    return await manager.run(cacheConfigPath, folders, connection);
  } catch (failure) {
    logError(failure);
    throw failure;
  }
}

/** What holds unless the app configuration says otherwise. */
const SYNC_DEFAULTS = {
  syncOnStartup: true,
  /** Seconds between two runs. */
  syncCycleTime: 60,
  /** Milliseconds. */
  requestTimeout: 5000,
};

/** What is wrong with a row of the configured tables, if anything. The database takes names in any letter case for one. */
function slipOf(
  { tableName, resource }: Partial<ReplicatedTable>,
  former: ReplicatedTable[],
): string | undefined {
  if (!tableName) return 'has no "tableName"';
  if (!resource) return 'has no "resource"';
  const lowered = (name: unknown) => String(name).toLowerCase();
  const isTaken = former.some((other) => lowered(other.tableName) === lowered(tableName));
  return isTaken ? `has the "tableName" of another row, "${tableName}"` : undefined;
}

/** The tables that the app configuration wants on the device, for this user. */
function configuredTables(applicationObjects: ObjectRegistry): ReplicatedTable[] {
  const connection = remoteConnectionOf(applicationObjects);
  const { localCacheTables = [] }: AppConfigState = StoreManager.get('QEL.OVV.VantuConfig') ?? {};
  const isSound = (table: ReplicatedTable, index: number) => {
    const slip = slipOf(table, localCacheTables.slice(0, index));
    if (slip) tellConfigSlip(`Row ${index + 1} of "localCacheTables" ${slip}.`, 'It is passed over.');
    return !slip;
  };
  return localCacheTables.filter(isSound).map((table: ReplicatedTable) => ({
    ...table,
    resource: resolveFolderAliases(table.resource, connection, applicationObjects),
  }));
}

/**
 * How many of these tables the device has as a whole. With some of them the app can do without the data service for a while: the
 * configuration may have got new ones since the device had a network.
 */
export async function findTables(applicationObjects: ObjectRegistry): Promise<'all' | 'some' | 'none'> {
  const tables = configuredTables(applicationObjects).filter(({ optional }) => !optional);
  const database = openDatabase(applicationObjects.getObjectByName(ApplicationObjectNames.APP_DB));
  const loaded = await database
    .read('SELECT tableName FROM LastSyncIdTable WHERE isLoaded = 1')
    .catch((): { tableName: string }[] => []);
  const missing = tables.filter(({ tableName }) => !loaded.some((row) => row.tableName === tableName));
  if (missing.length === 0) return 'all';
  return missing.length < tables.length ? 'some' : 'none';
}

/** Gives the engine its tables, and tells whether they are to be exchanged with the start. */
function initEngine(applicationObjects: ObjectRegistry, beginsAtOnce = true): boolean {
  const names = ApplicationObjectNames;
  const { syncParams }: AppConfigState = StoreManager.get('QEL.OVV.VantuConfig') ?? {};
  const parameters = { ...SYNC_DEFAULTS, ...syncParams };
  const isWanted = parameters.syncOnStartup === true;
  const connectionId = applicationObjects.getObjectByName(names.CONNECTION_ID);
  LocalCache.init(
    connectionId,
    applicationObjects.getObjectByName(names.APP_DB),
    configuredTables(applicationObjects),
    parameters.syncCycleTime,
    (failures) => {
      for (const { table, error } of failures ?? []) {
        const isUnknown = Resource.getResource(table.resource, connectionId)?.isUnknown;
        if (isUnknown && !table.optional)
          tellConfigSlip(
            `There is no resource "${table.resource}".`,
            `The table "${table.tableName}" stays empty.`,
          );
        else logError(`Sync Result: ${table.tableName}: ${errorMessage(error)}`);
      }
    },
    { ...parameters, syncOnStartup: isWanted && beginsAtOnce },
  );
  return isWanted;
}

/** Starts copying the configured tables to the device, and calls back when the first run has ended. */
export function setupSyncEngine(
  applicationObjects: ObjectRegistry,
  callback: (result: SyncResult) => void = () => {},
): void {
  // It listens before the engine starts: without tables the first run ends at once.
  const { onSyncEnd } = LocalCache.tableChangeEvents;
  const finish = onSyncEnd.addCallback((result: SyncResult) => {
    onSyncEnd.removeCallback(finish);
    callback(result);
  });
  if (initEngine(applicationObjects)) return;
  // Then there is no first run to wait for.
  onSyncEnd.removeCallback(finish);
  callback({ Success: 'No table is synced' });
}

/** Has the tables answer that are on the device. Gives what begins to exchange them. */
export async function useTables(applicationObjects: ObjectRegistry): Promise<() => void> {
  if (!initEngine(applicationObjects, false)) return () => {};
  await LocalCache.openTables().catch(logError);
  return () => LocalCache.startSyncing();
}
