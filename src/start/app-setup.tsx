import { render } from 'preact';
import { Connections } from '../foundation/registries/connections.ts';
import { initLog, error as logError } from '../foundation/util/log.ts';
import { loadMapControl } from '../platform/map-control/map-control.ts';
import { loadScriptHost } from '../platform/scripts/script-host.ts';
import { VantuMainContainer } from '../screens/main-screen.tsx';
import {
  buildApplicationContext,
  publishApplication,
  REMOTE_CONNECTION_ID,
} from '../state/application-context.ts';
import { setupQelStore } from '../state/store-tree.ts';
import { AppInstantiator } from './app-instantiator.ts';
import { settings } from './settings.ts';

/** What must be there before the map is made and before the first record is read. It loads while the user logs in. */
const engines = Promise.all([
  loadMapControl({ mapKey: settings.mapKey, baseMap: settings.baseMap }),
  // Without it only the fields and commands fail that need a script.
  loadScriptHost().catch(logError),
]);

/** Puts the app on the screen in place of the splash, and starts it. The connection has its session by now. */
export async function vantuSetup(): Promise<void> {
  await engines;
  const context = buildApplicationContext(Connections[REMOTE_CONNECTION_ID]);
  const applicationObjects = publishApplication(context, settings.mapKey);
  initLog(applicationObjects);
  setupQelStore();

  const root = document.getElementById('root')!;
  root.replaceChildren();
  render(<VantuMainContainer isTablet={context.isTablet} />, root);
  await AppInstantiator.init(applicationObjects, context, () => {});
}
