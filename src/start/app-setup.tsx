// Before all others, since the line is free while they run.
import './next-file.ts';
import { render } from 'preact';
import { Connections, REMOTE_CONNECTION_ID } from '../foundation/registries/connections.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { initLog, error as logError } from '../foundation/util/log.ts';
import { ignoreStrayTaps } from '../platform/widgets/double-taps.ts';
import { VantuMainContainer } from '../screens/main-screen.tsx';
import { buildApplicationContext, publishApplication } from '../state/application-context.ts';
import { hasError } from '../state/startup-card.ts';
import { beginSteps, RESTART_MESSAGE } from './loading-process.ts';
import { settings } from './settings.ts';
import { setupQelStore } from './store-tree.ts';

/** All rooms with their names, and the engines that the start needs later on. They come while the card shows. */
export async function loadRooms(): Promise<typeof import('./rooms.ts')> {
  const rooms = await import('./rooms.ts');
  // The start asks for them again.
  rooms.loadEngines().catch(() => {});
  return rooms;
}

/** Puts the app on the screen in place of the splash, and starts it. Session and map control are there by now. */
export async function vantuSetup(): Promise<void> {
  const context = buildApplicationContext(Connections[REMOTE_CONNECTION_ID]);
  const applicationObjects = publishApplication(context, settings.mapKey);
  initLog(applicationObjects);
  setupQelStore();
  ignoreStrayTaps();

  const root = document.getElementById('root')!;
  root.replaceChildren();
  try {
    render(<VantuMainContainer isTablet={context.isTablet} />, root);
  } catch (failure) {
    // The map could not be made, and without one the card would wait for ever.
    logError(failure);
    StoreManager.getStore().dispatch(hasError(true, RESTART_MESSAGE));
    return;
  }
  const rows = beginSteps();
  try {
    const { AppInstantiator } = await loadRooms();
    await AppInstantiator.init(applicationObjects, context, () => {}, rows);
  } catch (failure) {
    logError(failure);
    const message = `A part of the app could not be loaded. ${RESTART_MESSAGE}`;
    StoreManager.getStore().dispatch(hasError(true, message));
  }
}
