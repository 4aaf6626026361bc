import { setupHilite } from '../cards/tapped-card.ts';
import { prepareDrawing } from '../commands/drawing/prepare-drawing.ts';
import { isSwitchedOnline, switchOnline } from '../foundation/connection/connectivity.ts';
import {
  errorMessage,
  isOffline,
  isSessionExpired,
  isUnanswered,
  OFFLINE_MESSAGE,
} from '../foundation/connection/types.ts';
import { ApplicationObjectNames, type ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { dispatch } from '../foundation/store/store-manager.ts';
import { error as logError } from '../foundation/util/log.ts';
import { within } from '../foundation/util/within.ts';
import { loadPlanarLibrary } from '../geometry/planar/planar.ts';
import type { MapCompLoader } from '../map/composition/map-composition-loader.ts';
import { deviceCache } from '../offline/kept-files/device-cache.ts';
import { LocalCache, type SyncResult } from '../offline/replication/local-cache.ts';
import { canUseDatabases } from '../platform/database/database.ts';
import { IN_USE_ELSEWHERE } from '../platform/database/messages.ts';
import { areDatabasesTaken } from '../platform/database/other-window.ts';
import { needLine } from '../platform/line/spare-work.ts';
import { loadEngine } from '../platform/scripts/engine.ts';
import { loadScriptHost } from '../platform/scripts/script-host.ts';
import { prepareCards } from '../screens/details/prepare-cards.ts';
import {
  type ApplicationContext,
  remoteConnectionOf,
  setupApplicationPaths,
} from '../state/application-context.ts';
import { closeStartupScreen, setStartupHint } from '../state/startup-card.ts';
import { compositionSearches, searchCompositionEarly } from './composition-search.ts';
import { forgetLastStart, keepLastStart, mayUseLastStart, readLastStart } from './last-start.ts';
import { beginSteps, type LoadingProcess, RESTART_MESSAGE, type StepId } from './loading-process.ts';
import { returnToService, setupRemoteConnection } from './login/renewed-session.ts';
import { fetchMenusEarly, setupAppMenu } from './menus/app-menu.ts';
import { isServiceInReach, START_PATIENCE } from './reach.ts';
import { StartReads } from './start-reads.ts';
import { getConfig, setupMapComposition } from './steps/configuration.ts';
import { reserveRecordNumbers, setupLocalConnection, setupTransactions } from './steps/connections.ts';
import { findTables, setupFileCacheManager, setupSyncEngine, useTables } from './steps/device-data.ts';
import { setupDrafts } from './steps/drafts.ts';
import {
  setupAppLayers,
  setupGeoLocationManager,
  setupImageryManager,
  setupLegend,
  setupMapConfig,
  setupOnDemandLayers,
} from './steps/map.ts';
import { setupLocate } from './steps/search.ts';
import { tellSecondWindow } from './steps/second-window.ts';
import { setupCssToggler, setupSurfaceTransformers } from './steps/surfaces.ts';
import { setupCommandEvent, setupMobileKeyboard, setupTracker } from './steps/tools.ts';
import { UsableFiles } from './usable-files.ts';

/** What the steps of one start share. */
interface Start {
  applicationObjects: ObjectRegistry;
  context: ApplicationContext;
  userId: string | null;
  reads: StartReads;
  usableFiles: UsableFiles;
  /** Waits while the user is asked about an expired session. */
  sessionRenewed: () => Promise<void>;
  /** Holds the view that the map is going to have. */
  composition?: MapCompLoader;
  /** Why no answer to the wish for an edit version came. */
  versionFailure?: unknown;
  /** Files of an earlier start are on the device. */
  hasFiles: boolean;
  /** This window can use the tables and files that the device keeps. */
  hasDatabases: boolean;
  /** Ends when the data service has made sure of the user's own layers. */
  layers: Promise<void>;
  /** Ends when the files for work without a network have come, or will not; true when all are there. */
  files: Promise<boolean> | undefined;
  /** All tables that the user needs are on the device. */
  hasTables: boolean;
  /** With them all files: nobody waits for an answer of the data service any more. */
  hasAll: boolean;
  /** Begins to exchange the tables where they were only opened so far. */
  exchangeTables: () => void;
  isOver: boolean;
}

type Work = (start: Start, row: LoadingProcess) => void | Promise<void>;

/** What has failed, in the words of somebody who stands outside with a phone. */
class StartFault extends Error {
  override name = 'StartFault';
}

/** Has a failure say what it means for the user. */
async function needed<Answer>(fault: string, work: Promise<Answer>): Promise<Answer> {
  try {
    return await work;
  } catch (cause) {
    throw new StartFault(fault, { cause });
  }
}

/** Waits for a set-up function that takes a success and then an error callback. */
function answerOf<Answer = void>(
  start: (successCallback: (answer: Answer) => void, errorCallback: (failure?: unknown) => void) => void,
): Promise<Answer> {
  return new Promise(start);
}

/**
 * What the first screen does without, and records and configured code can count on from now on. Whoever calls it early
 * finds it there when it is needed; what could not be loaded then is loaded at the next call.
 */
export async function loadEngines(): Promise<void> {
  // Without the script host only the fields and commands fail that need a script.
  await Promise.all([loadPlanarLibrary(), loadEngine().catch(logError)]);
}

/** Milliseconds for which the start waits in the end for files that are only read without a network. */
const FILES_PATIENCE = 3000;

const NO_VERSION = 'The app could not get ready to save your changes.';

/** Brings the files for work without a network, once in each start. */
function bringFiles(start: Start): Promise<boolean> {
  const { applicationObjects, context, hasDatabases } = start;
  if (!start.files && hasDatabases && isSwitchedOnline()) {
    start.files = setupFileCacheManager(applicationObjects, context);
    start.files.catch(() => {});
  }
  return start.files ?? Promise.resolve(false);
}

const UNREADABLE = 'The data on this device can’t be opened. If the device is full, free some space.';

/** Their program comes over the line too, which may have been gone for a moment. */
async function findDatabases(): Promise<boolean> {
  if (await canUseDatabases()) return true;
  if (await areDatabasesTaken()) return false;
  await new Promise((resolve) => setTimeout(resolve, 1000));
  return canUseDatabases();
}

/** Opens what the device keeps, which also answers for a service that is out of reach. */
async function openDevice(start: Start): Promise<void> {
  const { applicationObjects, context } = start;
  start.hasDatabases = await findDatabases();
  if (start.hasDatabases) {
    setupLocalConnection(applicationObjects, context);
    start.hasFiles = await deviceCache.hasFiles();
    // Otherwise that has time until the map is open.
    if (!(await start.reads.hasAnswers())) {
      // What this start hears is newer, also when it ends before that is kept.
      if (isSwitchedOnline()) forgetLastStart(start.userId);
      bringFiles(start);
    }
  } else if (isSwitchedOnline()) {
    // A window beside another one works with the data service alone.
    Connections[context.localConnectionId] = remoteConnectionOf(applicationObjects);
  } else throw new StartFault((await areDatabasesTaken()) ? IN_USE_ELSEWHERE : UNREADABLE);
}

/** What needs nothing of each other goes on side by side: on a slow line each answer takes seconds. */
async function loadMap(start: Start): Promise<void> {
  const { applicationObjects, context, reads, usableFiles } = start;
  start.sessionRenewed = setupRemoteConnection(applicationObjects, (isOtherUser = false) => {
    const isNew = isOtherUser || !start.isOver;
    if (isNew) AppInstantiator.restart();
    return isNew;
  });
  const hasService = isSwitchedOnline();
  const device = openDevice(start);
  if (!hasService) await device;
  searchCompositionEarly(applicationObjects, reads);

  setupMobileKeyboard();
  setupCommandEvent(context.mapName);
  setupTracker(context.mapName);
  setupApplicationPaths(applicationObjects, context.IMAGE_LOCATION, context.defaultAppFolder);
  setupLegend(applicationObjects);
  setupAppLayers(applicationObjects);
  setupImageryManager(applicationObjects);

  const engines = needed('A part of the app could not be loaded.', loadEngines());
  const composition = needed(
    'Your map could not be found.',
    answerOf<MapCompLoader>((done, fail) => setupMapComposition(applicationObjects, done, fail, reads)),
  );
  const isSilent = reads.silence.then(() => {
    throw new Error(OFFLINE_MESSAGE);
  });
  const opening = answerOf((done, fail) => setupTransactions(applicationObjects, done, fail));
  if (hasService) reads.askAsLastTime(remoteConnectionOf(applicationObjects).userId);
  const version = Promise.race([opening, isSilent]).catch((failure) => {
    if (!isUnanswered(failure)) throw new StartFault(NO_VERSION, { cause: failure });
    start.versionFailure = failure;
  });
  const settings = Promise.all([composition, device]).then(async ([loader]) => {
    start.composition = loader;
    const config = answerOf((done, fail) =>
      getConfig(applicationObjects, done, fail, reads, (found) => usableFiles.orFormer('AppConfig', found)),
    );
    // Where the device knows the layers too, the ground goes first.
    if (!(await reads.hasAnswers())) loader.describeAhead();
    await needed("The app's settings could not be read.", config);
  });
  const numbers = device.then(() => reserveRecordNumbers(applicationObjects));
  const isAllThere = settings.then(async () => {
    start.hasTables = start.hasDatabases && (await findTables(applicationObjects)) === 'all';
    start.hasAll = start.hasTables && (await reads.isAllKnown());
    // Edits wait for the version.
    if (start.hasAll) return;
    start.composition?.describeAhead();
    // Whoever may no longer write can still read what is on the device, and what waits there stays.
    await version.catch((failure) => {
      if (!start.hasTables) throw failure;
    });
  });
  version.catch(() => {});
  await Promise.all([isAllThere, engines, numbers]);
  if (start.hasAll) showGround(start);
  else start.layers = setupOnDemandLayers(applicationObjects);
}

/** Brings the images under the first view. */
function showGround({ applicationObjects, composition }: Start): void {
  const map = applicationObjects.getObjectByName(ApplicationObjectNames.MAP);
  if (map) composition?.showAhead(map);
}

/**
 * Milliseconds for which the start waits for news of tables that the device has already. What it hasn't is loaded while the user
 * works.
 */
const NEWS_PATIENCE = 3000;

/** Milliseconds for which the first start waits for a line that has broken, and between two looks for it. */
const LINE_PATIENCE = 60_000;
const LINE_PAUSE = 2000;

/** Whether the data service can be reached, now or soon. */
async function waitForService(row: LoadingProcess): Promise<boolean> {
  const end = performance.now() + LINE_PATIENCE;
  while (isSwitchedOnline() && performance.now() < end) {
    if (await isServiceInReach()) return true;
    row.note('No connection. The app goes on when it is back.');
    await new Promise((resolve) => setTimeout(resolve, LINE_PAUSE));
  }
  return false;
}

async function syncData(start: Start, row: LoadingProcess): Promise<void> {
  const { applicationObjects, composition, hasTables, layers, reads, versionFailure } = start;
  if (start.hasAll) {
    composition?.describeAhead();
    start.exchangeTables = await useTables(applicationObjects);
    await deviceCache.trustArchives();
    fetchMenusEarly(applicationObjects);
    return;
  }
  // It comes now, when few others need the line.
  showGround(start);
  const layersMade = Promise.race([layers, reads.silence]);
  // Some of the tables are copies of them. Those that are on the device had theirs before.
  if (!hasTables) await layersMade;
  if (!start.hasDatabases) {
    fetchMenusEarly(applicationObjects);
    return;
  }
  const run = new Promise<SyncResult>((resolve) => setupSyncEngine(applicationObjects, resolve));
  // When the list of them is broken, those of an earlier start serve on, or the data service gives them one by one.
  const filesRead = bringFiles(start).then(
    () => true,
    () => {
      start.files = undefined;
      return false;
    },
  );
  const [result, , areFilesRead] = await Promise.all([
    hasTables ? within(NEWS_PATIENCE, run) : undefined,
    within(NEWS_PATIENCE, layersMade),
    // Commands read some of them on the device in any case.
    Promise.race([start.hasFiles ? within(FILES_PATIENCE, filesRead) : filesRead, reads.silence]),
  ]);
  if (start.hasFiles && !areFilesRead && isSwitchedOnline()) await deviceCache.trustArchives();
  fetchMenusEarly(applicationObjects);
  // Without the tables, the data service answers for them, and the first edit that is sent opens a version.
  const isInDoubt = !hasTables && (versionFailure !== undefined || !isSwitchedOnline());
  // Without a single table the files still lead to the map, and what is entered waits for the network.
  if (isInDoubt && !(await waitForService(row))) switchOnline(false);
  const failure = result && 'Error' in result ? result.Error : undefined;
  if (!isSwitchedOnline() || isUnanswered(failure)) row.shortfall = 'OFFLINE';
  else if (failure !== undefined || !hasTables || !(start.hasFiles || areFilesRead)) row.shortfall = 'LATER';
}

async function loadPropertyData({ applicationObjects, reads }: Start): Promise<void> {
  // Everyone who waits for the composition listens before its loader starts.
  const loaded = answerOf((done, fail) => setupMapConfig(done, fail, reads));
  setupLocate(applicationObjects, {
    locateBoxId: 'search-bar-input',
    locateButtonId: 'search-bar-button',
  });
  setupSurfaceTransformers(applicationObjects);
  applicationObjects.getObjectByName(ApplicationObjectNames.MAP_VIEW)?.init();
  await needed('Your map could not be loaded.', loaded);
  prepareCards(applicationObjects);
  // The first script would wait for it, and the first records are still on their way.
  loadScriptHost().catch(logError);
}

function finish({ applicationObjects, hasDatabases }: Start): void {
  setupHilite(applicationObjects);
  setupCssToggler();
  setupGeoLocationManager();
  setupAppMenu();
  prepareDrawing(applicationObjects);
  setupDrafts();
  if (!hasDatabases) tellSecondWindow().catch(logError);
}

const WORK: Record<StepId, Work> = {
  init: loadMap,
  sync: syncData,
  load: loadPropertyData,
  finalize: finish,
};

/** The text of the alert: what has failed, why as far as the user can do something about it, and the way on. */
function alertFor(failure: unknown, cause: unknown): string {
  const fault = failure instanceof StartFault ? failure.message : 'The app could not get ready.';
  if (isOffline(cause) || !isSwitchedOnline()) return `There is no connection. ${fault} ${RESTART_MESSAGE}`;
  return [fault, reasonOf(cause), RESTART_MESSAGE].filter(Boolean).join(' ');
}

function reasonOf(cause: unknown): string {
  if (isSessionExpired(cause)) return 'Your session has ended.';
  return isUnanswered(cause) && !(cause instanceof TypeError) ? 'The data service does not answer.' : '';
}

/** Looks for the data service after a start without it, and then does what was left out. */
function lookForService(start: Start): void {
  const { applicationObjects } = start;
  const goOn = () => {
    LocalCache.syncNow();
    // Some may be missing because nobody has made their layers yet.
    if (LocalCache.missingTables().length > 0)
      setupOnDemandLayers(applicationObjects).then(() => LocalCache.syncNow());
    // Those of this start have not come.
    start.files = undefined;
    catchUp(start).catch(logError);
  };
  returnToService(applicationObjects, goOn, AppInstantiator.restart);
}

/** What goes on behind the open map, where other answers are asked for too: one thing after the other. */
async function catchUp(start: Start): Promise<void> {
  const { applicationObjects, exchangeTables, hasAll, hasDatabases, reads, usableFiles, userId } = start;
  // A start that waits for the service would have noticed its silence.
  if (hasAll && !(await isServiceInReach(START_PATIENCE))) {
    switchOnline(false);
    lookForService(start);
    return;
  }
  exchangeTables();
  let isCurrent = userId !== null;
  deviceCache.fileForgotten.addCallback((file) => {
    if (!isCurrent || !reads.hasAsked(file)) return;
    isCurrent = false;
    forgetLastStart(userId);
  });
  const said = await reads.renew(userId);
  if (hasDatabases) usableFiles.keep();
  const hasFiles = await bringFiles(start).catch(() => false);
  // With all files on the device, the next start takes from there what this one has asked.
  if (said && hasFiles && isCurrent) keepLastStart(userId!, said);
  if (hasAll) await setupOnDemandLayers(applicationObjects);
}

/** Milliseconds after which the user hears that it takes its time. */
const LONG = 20_000;

/** Starts the app behind its card, one step after the other. A step that fails ends the start-up. */
export const AppInstantiator = {
  async init(
    applicationObjects: ObjectRegistry,
    params: ApplicationContext,
    callback: (isDone: true) => void,
    rows = beginSteps(),
    /** They are under way where the device knows of no earlier start. */
    firstReads?: StartReads,
  ): Promise<void> {
    const connection = remoteConnectionOf(applicationObjects);
    const { userId } = connection;
    const usableFiles = new UsableFiles(connection, userId, compositionSearches(applicationObjects).at(-1)!);
    const mayUse = !firstReads && isSwitchedOnline() && mayUseLastStart();
    const reads =
      firstReads ?? new StartReads(connection, undefined, mayUse ? readLastStart(userId) : undefined);
    reads.goThrough(usableFiles, () => start.hasFiles);
    const start: Start = {
      applicationObjects,
      context: params,
      userId,
      reads,
      usableFiles,
      sessionRenewed: async () => {},
      hasDatabases: false,
      hasFiles: false,
      files: undefined,
      hasTables: false,
      hasAll: false,
      exchangeTables: () => {},
      layers: Promise.resolve(),
      isOver: false,
    };
    const endNeed = needLine();
    const hint = setTimeout(() => {
      if (!start.hasFiles) dispatch(setStartupHint('The first time takes a while. Keep the app open.'));
    }, LONG);
    for (const row of rows) {
      if (row !== rows[0]) row.start();
      try {
        await WORK[row.id](start, row);
      } catch (failure) {
        const isByLastStart = await start.reads.hasAnswers();
        forgetLastStart(userId);
        // After a yes the app starts again, and there is nothing to alert of.
        await start.sessionRenewed();
        const cause = (failure as Error)?.cause ?? start.reads.unanswered;
        logError(failure instanceof Error ? failure : `The step "${row.id}" failed.`);
        if (cause) logError(errorMessage(cause));
        // What the service has said last time may be the fault, and mended since.
        if (isByLastStart && !isSessionExpired(cause)) AppInstantiator.restart();
        else row.error(alertFor(failure, cause));
        return;
      }
      await new Promise<void>((resolve) => row.done(resolve));
    }
    start.isOver = true;
    endNeed();
    clearTimeout(hint);
    start.reads.end();
    if (isSwitchedOnline()) start.reads.rememberQuestions(userId);
    else lookForService(start);
    connection.patience = undefined;
    callback(true);
    dispatch(closeStartupScreen());
    if (isSwitchedOnline()) catchUp(start).catch(logError);
    // Tells whoever drives the page from outside that it can be used.
    document.documentElement.dataset.ready = 'true';
  },

  /** The whole way from the page's load, with a login of its own. */
  restart(): void {
    location.reload();
  },
};
