import { getFile } from '../../foundation/connection/files.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { getChildNodeByName, getChildNodesByName, getNodeValue } from '../../foundation/util/xml.ts';
import { MapCompLoader } from '../../map/composition/map-composition-loader.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { type AppConfigState, setConfig } from '../../state/branches/config.ts';

const DEFAULT_PATHS = ['$(ACCOUNT_NAME).$(LOGIN_NAME).Vantu.Config', '$(ACCOUNT_NAME).PUBLIC.Vantu.Config'];

/** Registers the application settings of the default map composition; its layers are loaded later. */
export function setupMapComposition(
  applicationObjects: ObjectRegistry,
  successCallback: () => void,
  errorCallback: () => void,
): void {
  const folders = applicationObjects.getObjectByName(ApplicationObjectNames.KNOW_MAPCOMPOSITION_LOCATIONS);
  const compositionName = applicationObjects.getObjectByName(ApplicationObjectNames.MAPCOMP_NAME);
  const connection = remoteConnectionOf(applicationObjects);
  const loader = new MapCompLoader();
  loader.findFile(folders, connection, compositionName, (path) => {
    if (path) loader.loadAppSettings(path, connection, applicationObjects, successCallback, errorCallback);
    else errorCallback();
  });
}

/** Where the app configuration may lie: as the map composition says, else in the usual places. */
function configPaths(applicationObjects: ObjectRegistry): string[] {
  const appSettings = applicationObjects.getObjectByName(ApplicationObjectNames.APP_SETTINGS);
  const configured = getChildNodesByName(getChildNodeByName(appSettings, 'AppConfigs'), 'AppConfig')
    .map((element) => getNodeValue(element).trim())
    .filter(Boolean);
  const connection = remoteConnectionOf(applicationObjects);
  return (configured.length > 0 ? configured : DEFAULT_PATHS).map((path) =>
    resolveFolderAliases(path, connection, applicationObjects),
  );
}

/** Reads the app configuration file into the store. */
export function getConfig(
  applicationObjects: ObjectRegistry,
  successCallback: () => void,
  errorCallback: (failure?: unknown) => void,
): void {
  const names = ApplicationObjectNames;
  const connection = remoteConnectionOf(applicationObjects);
  const localId = applicationObjects.getObjectByName(ApplicationObjectNames.LOCAL_CONNECTION_ID);
  const take = (content: string | AppConfigState | undefined) => {
    if (!content) {
      logError('Config File Not Found! ');
      errorCallback();
      return;
    }
    let config: AppConfigState;
    try {
      config = typeof content === 'string' ? JSON.parse(content) : content;
    } catch (failure) {
      errorCallback(new Error(`The app configuration is not JSON: ${(failure as Error).message}`));
      return;
    }
    const ConnectionId = Connections[localId]
      ? localId
      : applicationObjects.getObjectByName(names.CONNECTION_ID);
    StoreManager.getStore().dispatch(setConfig({ ...config, login: connection.login ?? '', ConnectionId }));
    successCallback();
  };
  getFile(connection, configPaths(applicationObjects), take);
}
