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
import { remoteConnectionOf } from '../../state/application-context.ts';
import type { AppConfigState } from '../../state/branches/config.ts';
import { settings } from '../settings.ts';

export interface FileCacheParameters {
  /** The connection through which the kept files are read. */
  localConnectionId?: string;
  /** The file that names the files to keep. */
  cacheConfigPath?: string;
  /** Address of the server from which they come. */
  cacheDomainName?: string;
}

/** Keeps the configuration files on the device, so that they can be read without a network. */
export async function setupFileCacheManager(
  applicationObjects: ObjectRegistry,
  {
    localConnectionId,
    cacheConfigPath = '$(ACCOUNT_NAME).public.CacheConfig/OVVCacheConfig.xml',
    cacheDomainName = settings.cacheDomainName,
  }: FileCacheParameters,
): Promise<void> {
  const manager = FileCacheManager;
  const folders = applicationObjects.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
  const connection = Connections[localConnectionId ?? ''] ?? remoteConnectionOf(applicationObjects);
  manager._domainName = cacheDomainName;
  manager.executed.addCallback((state: object) => debug(JSON.stringify(state)));
  try {
    await new Promise<void>((resolve, reject) => {
      manager.getMapComposition(cacheConfigPath, folders, connection, resolve, reject);
    });
    await new Promise<void>((resolve, reject) => {
      manager.cacheMapConfigurations(folders, connection, resolve, reject);
    });
    manager.dispose();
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

/** Starts copying the configured tables to the device, and calls back when the first run has ended. */
export function setupSyncEngine(
  applicationObjects: ObjectRegistry,
  callback: (result: SyncResult) => void = () => {},
): void {
  const names = ApplicationObjectNames;
  const connection = remoteConnectionOf(applicationObjects);
  const { localCacheTables = [], syncParams }: AppConfigState = StoreManager.get('QEL.OVV.VantuConfig') ?? {};
  const tables = localCacheTables.map((table: { resource: string }) => ({
    ...table,
    resource: resolveFolderAliases(table.resource, connection),
  }));
  const parameters = { ...SYNC_DEFAULTS, ...syncParams };

  // It listens before the engine starts: without tables the first run ends at once.
  const { onSyncEnd } = LocalCache.tableChangeEvents;
  const finish = onSyncEnd.addCallback((result: SyncResult) => {
    onSyncEnd.removeCallback(finish);
    callback(result);
  });
  LocalCache.init(
    applicationObjects.getObjectByName(names.CONNECTION_ID),
    applicationObjects.getObjectByName(names.APP_DB),
    tables,
    parameters.syncCycleTime,
    (errors: unknown) => {
      if (errors) logError(`Sync Result: ${JSON.stringify(errors)}`);
    },
    parameters,
  );
  // Then there is no first run to wait for.
  if (parameters.syncOnStartup !== true) {
    onSyncEnd.removeCallback(finish);
    callback({ Success: 'No table is synced' });
  }
}
