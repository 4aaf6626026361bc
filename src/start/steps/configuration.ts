import { type FileSource, isOwnRefusal } from '../../foundation/connection/types.ts';
import {
  ApplicationObjectNames,
  AppObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { tellCompositionSlip } from '../../foundation/registries/composition-slip.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { dispatch } from '../../foundation/store/store-manager.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { getChildNodeByName, getChildNodesByName, getNodeValue } from '../../foundation/util/xml.ts';
import { compositionFile } from '../../map/composition/composition-requests.ts';
import { MapCompLoader } from '../../map/composition/map-composition-loader.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { type AppConfigState, setConfig } from '../../state/branches/config.ts';

const DEFAULT_PATHS = ['$(ACCOUNT_NAME).$(LOGIN_NAME).Vantu.Config', '$(ACCOUNT_NAME).PUBLIC.Vantu.Config'];

/**
 * Registers the application settings of the default map composition; its layers are loaded later. The callback gets the
 * loader, which can show the composition's view before that.
 */
export function setupMapComposition(
  applicationObjects: ObjectRegistry,
  successCallback: (loader: MapCompLoader) => void,
  errorCallback: () => void,
  reader: FileSource = remoteConnectionOf(applicationObjects),
): void {
  const folders = applicationObjects.getObjectByName(AppObjectNames.KNOW_MAPCOMPOSITION_LOCATIONS);
  const compositionName = applicationObjects.getObjectByName(AppObjectNames.MAPCOMP_NAME);
  const loader = new MapCompLoader();
  loader.findFile(folders, reader, compositionName, (path) => {
    if (!path) {
      errorCallback();
      return;
    }
    const finish = () => successCallback(loader);
    loader.loadAppSettings(path, reader, applicationObjects, finish, errorCallback);
    // The map will ask for it in its turn.
    reader.getFile(compositionFile(path, applicationObjects));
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

const PASSED_OVER = 'It is passed over.';

/** The configuration that a file holds. One that can't be read counts as none, and its author finds a word in the log. */
function parseConfig(content: unknown, path: string): AppConfigState | undefined {
  if (!content) return undefined;
  try {
    const config = typeof content === 'string' ? JSON.parse(content) : content;
    if (typeof config === 'object' && config !== null) return config;
    tellSlip(path, 'The app configuration is no object.', PASSED_OVER);
  } catch (failure) {
    tellSlip(path, `The app configuration is not JSON: ${(failure as Error).message}.`, PASSED_OVER);
  }
  return undefined;
}

interface FoundConfig {
  path: string;
  config: AppConfigState;
}

/** The first configuration in the order of the paths. All are asked for at once: the last one is as far as the first. */
async function readConfig(reader: FileSource, paths: string[]): Promise<FoundConfig | undefined> {
  let missing = 0;
  const files = paths.map(
    (FILE) =>
      new Promise((resolve) => {
        reader.getFile({ FILE }, resolve, (failure) => {
          if (isOwnRefusal(failure)) missing++;
          resolve(undefined);
        });
      }),
  );
  for (const [index, file] of files.entries()) {
    const config = parseConfig(await file, paths[index]);
    if (config) return { path: paths[index], config };
  }
  if (missing === paths.length)
    tellCompositionSlip(`There is no app configuration: ${paths.join(', ')}.`, 'The app can not start.');
  return undefined;
}

/** Reads the app configuration file into the store. `orFormer` may give one where there is none. */
export function getConfig(
  applicationObjects: ObjectRegistry,
  successCallback: () => void,
  errorCallback: (failure?: unknown) => void,
  reader: FileSource = remoteConnectionOf(applicationObjects),
  orFormer: (found?: FoundConfig) => Promise<FoundConfig | undefined> = async (found) => found,
): void {
  const names = ApplicationObjectNames;
  const { login } = remoteConnectionOf(applicationObjects);
  const localId = applicationObjects.getObjectByName(AppObjectNames.LOCAL_CONNECTION_ID);
  const take = (found?: FoundConfig) => {
    if (!found) {
      logError('Config File Not Found! ');
      errorCallback();
      return;
    }
    const ConnectionId = Connections[localId]
      ? localId
      : applicationObjects.getObjectByName(names.CONNECTION_ID);
    applicationObjects.addObject('appConfigFile', found.path, true);
    dispatch(setConfig({ ...found.config, login: login ?? '', ConnectionId }));
    successCallback();
  };
  readConfig(reader, configPaths(applicationObjects)).then(orFormer).then(take).catch(errorCallback);
}
