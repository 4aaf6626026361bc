import type { AccountSetting, IConnection, IRemoteConnection } from '../foundation/connection/types.ts';
import { publish, publishGlobal } from '../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  ApplicationObjects,
  AppObjectNames,
  type ObjectRegistry,
} from '../foundation/registries/application-objects.ts';
import {
  Connections,
  REMOTE_CONNECTION_ID,
  remoteConnectionWithId,
} from '../foundation/registries/connections.ts';
import { fieldReplace, resolveFolderAliases, startsWith } from '../foundation/util/texts.ts';
import type { QelMap } from '../map/object/types.ts';

const KNOWN_FOLDER = 'KNOWN_FOLDER_';
const TABLET_WIDTH = 760;

/** Folder paths of the data service by the alias that stands for them, written "$(USER)" in paths. */
export type FolderTable = Record<string, string>;

/** What the app is, as the steps of its start-up read it. */
export interface ApplicationContext {
  appFolder: string;
  /** Also the id of the map's element, and the key of its object registry. */
  mapName: string;
  appID: string;
  appName: string;
  remoteConnectionId: string;
  localConnectionId: string;
  /** The folder of the app's own page. */
  appLocation: string;
  mapCompositionName: string;
  appVersion: string;
  isTablet: boolean;
  /** The file that names the files to keep on the device. */
  cacheConfigPath: string;
  /** Empty when images come from the app's own folder. */
  IMAGE_LOCATION: string;
  defaultAppFolder?: string;
  templateSubFolder: string;
  minVersion: string;
  /** Each user has a database of their own. */
  appDBName: string;
}

/** What every command and widget gets as its second argument. */
export interface CommandContext {
  mapName: string;
  appName: string;
  appVersion: string;
  applicationObjects: ObjectRegistry;
  /** Null until the map exists. */
  map: QelMap | null;
  /** Folder of the app's templates. */
  appId: string;
  /** The least version of template files. */
  minVersion: string;
}

export function buildApplicationContext(connection: IConnection): ApplicationContext {
  return {
    appFolder: connection.accountSettingsMap?.[`${KNOWN_FOLDER}ACCOUNT_FOLDER`]?.Property || 'App.Vantu',
    mapName: 'qelMapDiv',
    appID: 'FieldPorter',
    appName: 'MeridaxDashboard',
    remoteConnectionId: REMOTE_CONNECTION_ID,
    localConnectionId: 'LOCAL',
    appLocation: '.',
    mapCompositionName: 'Home.mc.v2',
    appVersion: 'mobile',
    isTablet: screen.width >= TABLET_WIDTH,
    cacheConfigPath: '$(APP).CacheConfig/OVVCacheConfig.xml',
    IMAGE_LOCATION: '',
    templateSubFolder: 'Vantu',
    minVersion: '2.0',
    appDBName: `FieldPorter_${connection.userId}`,
  };
}

/**
 * Makes the map's object registry, fills it with what is known before the map exists, and publishes the globals and the
 * command context that configured code reads.
 */
export function publishApplication(context: ApplicationContext, mapKey: string): ObjectRegistry {
  const { appFolder, mapName, appName, remoteConnectionId } = context;
  /** One table for everybody: `setupApplicationPaths` completes it in place. */
  const knownFolderLocations: FolderTable = {
    USER: '$(ACCOUNT_NAME).$(LOGIN_NAME)',
    PRODUCTION: '$(ACCOUNT_NAME).Public',
    APP: appFolder,
    APPLICATION: appFolder,
    DRAWINGS: '$(ACCOUNT_NAME).$(LOGIN_NAME).Drawings',
    appId: context.templateSubFolder,
  };
  const compositionFolders: FolderTable = {
    USER: '$(ACCOUNT_NAME).$(LOGIN_NAME).Vantu',
    PRODUCTION: '$(ACCOUNT_NAME).Public.Vantu',
    APPLICATION: `${appFolder}.Vantu`,
  };

  ApplicationObjects.addMap(mapName);
  const applicationObjects: ObjectRegistry = ApplicationObjects[mapName];
  const globals = {
    applicationObjects,
    mapName,
    appName,
    knownFolderLocations,
    connectionID: remoteConnectionId,
    MAPKEY: mapKey,
  };
  for (const [name, value] of Object.entries(globals)) publishGlobal(name, value);

  const names = Object.assign(ApplicationObjectNames, AppObjectNames);
  const objects: [name: string, object: unknown][] = [
    [names.MAP_NAME, mapName],
    [names.APP_FOLDER, appFolder],
    [names.APP_ID, context.appID],
    [names.APP_NAME, appName],
    [names.APP_DB, context.appDBName],
    [names.CONNECTION_ID, remoteConnectionId],
    [names.LOCAL_CONNECTION_ID, context.localConnectionId],
    [names.APP_LOCATION, context.appLocation],
    [names.MAPCOMP_NAME, context.mapCompositionName],
    [names.KNOWNFOLDERLOCATIONS, knownFolderLocations],
    [names.KNOW_MAPCOMPOSITION_LOCATIONS, compositionFolders],
  ];
  for (const [name, object] of objects) applicationObjects.addObject(name, object);

  const commandContext: CommandContext = {
    mapName,
    appName,
    appVersion: context.appVersion,
    applicationObjects,
    map: null,
    appId: context.templateSubFolder,
    minVersion: context.minVersion,
  };
  publish('Qel.CommandContext', commandContext);
  return applicationObjects;
}

/** The connection to the data service, as the registry names it. */
export function remoteConnectionOf(applicationObjects: ObjectRegistry): IRemoteConnection {
  return remoteConnectionWithId(applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID));
}

/** Id of the user who is logged in. */
export function currentUser(): string | null {
  return Connections[REMOTE_CONNECTION_ID]?.userId ?? null;
}

/** Completes the known folders with what the session says, and registers the places of images and transformers. */
export function setupApplicationPaths(
  applicationObjects: ObjectRegistry,
  imageLocation?: string,
  defaultAppFolder?: string,
): void {
  const names = ApplicationObjectNames;
  const folders: FolderTable = applicationObjects.getObjectByName(names.KNOWN_FOLDER_LOCATIONS);
  const connection = remoteConnectionOf(applicationObjects);

  folders.MAP_FOLDER = '$(ACCOUNT_NAME).$(LOGIN_NAME)';
  for (const [name, path] of Object.entries(folders)) folders[name] = resolveFolderAliases(path, connection);
  Object.assign(folders, foldersOfAccount(connection.accountSettings));
  folders.APPLICATION ||= defaultAppFolder ?? '';
  folders.APP = folders.APPLICATION;
  applicationObjects.addObject(names.APP_FOLDER, folders.APPLICATION);

  const images = imageLocation
    ? imageAddress(imageLocation, folders, connection)
    : `${applicationObjects.getObjectByName(names.APP_LOCATION)}/images/`;
  applicationObjects.addObject(names.IMAGE_LOCATION, images);

  const transformerFolders = [folders.USER, folders.GROUP_FOLDER, folders.PRODUCTION].filter(Boolean);
  applicationObjects.addObject(
    'transformerPaths',
    [...transformerFolders, folders.APPLICATION].map(
      (folder) => `${folder}/Vantu/Transformers/$(TRANSFORMER_TYPE)_Default_$(SURFACE_NAME).xml`,
    ),
  );
  applicationObjects.addObject(names.SYSTEM_FOLDERS, ['APPLICATION', 'MAP_FOLDER']);
}

function foldersOfAccount(settings: AccountSetting[] = []): FolderTable {
  const named = settings.filter(({ Name }) => startsWith(Name, KNOWN_FOLDER));
  return Object.fromEntries(named.map(({ Name, Property }) => [Name.slice(KNOWN_FOLDER.length), Property]));
}

/** The address below which images are found: as it is given, or through the data service's file page. */
function imageAddress(location: string, folders: FolderTable, connection: IConnection): string {
  if (startsWith(location, 'http')) return location;
  const page = connection.finalizeUrl(`${connection.getBaseUrl()}GetFile.aspx`);
  const path: string = fieldReplace(location, folders) ?? location;
  return `${page}${page.includes('?') ? '&' : '?'}File=${path}${path.endsWith('/') ? '' : '/'}`;
}
