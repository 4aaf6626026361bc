import { errorMessage } from '../foundation/connection/types.ts';
import { ApplicationObjectNames, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { error as logError } from '../foundation/util/log.ts';
import { loadPlanarLibrary } from '../geometry/planar.ts';
import { setupHilite } from '../map/selection/highlight.ts';
import { loadScriptHost } from '../platform/scripts/script-host.ts';
import { type ApplicationContext, setupApplicationPaths } from '../state/application-context.ts';
import { closeStartupScreen } from '../state/startup-card.ts';
import { LoadingProcess } from './loading-process.ts';
import { setupAppMenu } from './menus/app-menu.ts';
import { getConfig, setupMapComposition } from './steps/configuration.ts';
import { setupLocalConnection, setupRemoteConnection, setupTransactions } from './steps/connections.ts';
import { type SyncResult, setupFileCacheManager, setupSyncEngine } from './steps/device-data.ts';
import {
  setupAppLayers,
  setupGeoLocationManager,
  setupImageryManager,
  setupLegend,
  setupMapConfig,
  setupOnDemandLayers,
} from './steps/map.ts';
import { setupLocate } from './steps/search.ts';
import { setupCssToggler, setupSurfaceTransformers } from './steps/surfaces.ts';
import { setupCommandEvent, setupMobileKeyboard, setupTracker } from './steps/tools.ts';

type Work = (applicationObjects: ObjectRegistry, context: ApplicationContext) => void | Promise<void>;

interface Step {
  id: string;
  name: string;
  work: Work;
}

/** Waits for a set-up function that takes a success and then an error callback. */
function answerOf(
  start: (successCallback: () => void, errorCallback: (failure?: unknown) => void) => void,
): Promise<void> {
  return new Promise(start);
}

/** What the first screen does without, and records and configured code can count on from now on. */
async function loadEngines(): Promise<void> {
  // Without the script host only the fields and commands fail that need a script.
  await Promise.all([loadPlanarLibrary(), loadScriptHost().catch(logError)]);
}

async function loadMap(applicationObjects: ObjectRegistry, context: ApplicationContext): Promise<void> {
  setupRemoteConnection(applicationObjects);
  setupLocalConnection(applicationObjects, context);
  await setupFileCacheManager(applicationObjects, context);

  setupMobileKeyboard();
  setupCommandEvent(context.mapName);
  setupTracker(context.mapName);
  setupApplicationPaths(applicationObjects, context.IMAGE_LOCATION, context.defaultAppFolder);
  setupLegend(applicationObjects);
  setupAppLayers(applicationObjects);
  setupImageryManager(applicationObjects);

  await Promise.all([
    loadEngines(),
    answerOf((done, fail) => setupMapComposition(applicationObjects, done, fail)),
  ]);
  await answerOf((done, fail) => getConfig(applicationObjects, done, fail));
  await answerOf((done) => setupOnDemandLayers(applicationObjects, done));
  await answerOf((done, fail) => setupTransactions(applicationObjects, done, fail));
}

async function syncData(applicationObjects: ObjectRegistry): Promise<void> {
  const result = await new Promise<SyncResult>((resolve) => setupSyncEngine(applicationObjects, resolve));
  if (!('Success' in result && result.Success)) throw 'Error' in result ? result.Error : result;
}

async function loadPropertyData(applicationObjects: ObjectRegistry): Promise<void> {
  // Everyone who waits for the composition listens before its loader starts.
  const loaded = answerOf(setupMapConfig);
  setupLocate(applicationObjects, {
    locateBoxId: 'search-bar-input',
    locateButtonId: 'search-bar-button',
  });
  setupSurfaceTransformers(applicationObjects);
  applicationObjects.getObjectByName(ApplicationObjectNames.MAP_VIEW)?.init();
  await loaded;
}

function finish(applicationObjects: ObjectRegistry): void {
  setupHilite(applicationObjects);
  setupCssToggler();
  setupGeoLocationManager();
  setupAppMenu();
}

const STEPS: Step[] = [
  { id: 'init', name: 'Loading Map', work: loadMap },
  { id: 'sync', name: 'Syncing Your Data', work: syncData },
  { id: 'load', name: 'Loading Property Data', work: loadPropertyData },
  { id: 'finalize', name: 'Finalizing Setup', work: finish },
];

/** Starts the app behind its card, one step after the other. A step that fails ends the start-up. */
export const AppInstantiator = {
  async init(
    applicationObjects: ObjectRegistry,
    params: ApplicationContext,
    callback: (isDone: true) => void,
  ): Promise<void> {
    const rows = STEPS.map(({ id, name, work }) => ({ row: new LoadingProcess(id, name), work }));
    for (const { row, work } of rows) {
      row.start();
      try {
        await work(applicationObjects, params);
      } catch (failure) {
        row.error();
        logError(
          failure instanceof Error ? failure : errorMessage(failure) || `The step "${row.id}" failed.`,
        );
        return;
      }
      await new Promise<void>((resolve) => row.done(resolve));
    }
    callback(true);
    StoreManager.getStore().dispatch(closeStartupScreen());
    // Tells whoever drives the page from outside that it can be used.
    document.documentElement.dataset.ready = 'true';
  },
};
