import { render } from 'preact';
import { isSwitchedOnline } from '../foundation/connection/connectivity.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections, REMOTE_CONNECTION_ID } from '../foundation/registries/connections.ts';
import { dispatch } from '../foundation/store/store-manager.ts';
import { initLog, error as logError } from '../foundation/util/log.ts';
import { insistOn } from '../platform/line/insist.ts';
import { ignoreStrayTaps } from '../platform/widgets/double-taps.ts';
import { keepFocusInSight } from '../platform/widgets/focus-in-sight.ts';
import { VantuMainContainer } from '../screens/main-screen.tsx';
import {
  buildApplicationContext,
  publishApplication,
  remoteConnectionOf,
} from '../state/application-context.ts';
import { hasError } from '../state/startup-card.ts';
import { searchCompositionEarly } from './composition-search.ts';
import { beginSteps, RESTART_MESSAGE } from './loading-process.ts';
import { settings } from './settings.ts';
import { questionsOfLastStart, StartReads } from './start-reads.ts';
import { setupQelStore } from './store-tree.ts';

/** All rooms with their names, and the engines that the start needs later on. They come while the card shows. */
export async function loadRooms(): Promise<typeof import('./rooms.ts')> {
  const rooms = await insistOn(() => import('./rooms.ts'));
  // The start asks for them again.
  rooms.loadEngines().catch(() => {});
  return rooms;
}

/** Where the device knows of no earlier start, the first questions go out before the code is there that needs their answers. */
function askFirst(applicationObjects: ObjectRegistry): StartReads | undefined {
  const connection = remoteConnectionOf(applicationObjects);
  if (!isSwitchedOnline() || questionsOfLastStart(connection.userId).length > 0) return undefined;
  const reads = new StartReads(connection);
  searchCompositionEarly(applicationObjects, reads);
  return reads;
}

/** Milliseconds after which a page that nobody looks at goes on: it draws nothing. */
const LONGEST_FRAME = 100;

const whenDrawn = () =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, LONGEST_FRAME);
  });

/** Puts the app on the screen in place of the splash, and starts it. Session and map control are there by now. */
export async function vantuSetup(): Promise<void> {
  const context = buildApplicationContext(Connections[REMOTE_CONNECTION_ID]);
  const applicationObjects = publishApplication(context, settings.mapKey);
  const reads = askFirst(applicationObjects);
  initLog(applicationObjects);
  setupQelStore();
  ignoreStrayTaps();
  keepFocusInSight();

  const root = document.getElementById('root')!;
  root.replaceChildren();
  // The card shows while the map is made behind it.
  render(<VantuMainContainer isTablet={context.isTablet} isOpening />, root);
  const rows = beginSteps();
  await whenDrawn();
  try {
    render(<VantuMainContainer isTablet={context.isTablet} />, root);
  } catch (failure) {
    // The map could not be made, and without one the card would wait for ever.
    logError(failure);
    dispatch(hasError(true, RESTART_MESSAGE));
    return;
  }
  try {
    const { AppInstantiator } = await loadRooms();
    await AppInstantiator.init(applicationObjects, context, () => {}, rows, reads);
  } catch (failure) {
    logError(failure);
    const message = `A part of the app could not be loaded. ${RESTART_MESSAGE}`;
    dispatch(hasError(true, message));
  }
}
