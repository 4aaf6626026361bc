import { CommandMenu, fetchToolbarEarly } from '../../commands/toolbar/command-menu.ts';
import { Qel } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { warn } from '../../foundation/util/log.ts';
import { workAhead } from '../../platform/line/spare-work.ts';
import { LIST_IDS } from '../../screens/lists/side-panel.tsx';
import { tellConfigSlip } from '../config-slip.ts';
import { VantuMenu } from './menu.ts';

/** A menu as the app configuration lists it. */
interface MenuFile {
  /** Name of the menu; its place on the screen goes by it. */
  menuType?: string;
  fileName?: string;
}

/** Loads menu files. */
export class SetupMenu {
  load({ menuType = '', fileName = '' }: MenuFile): void {
    const { applicationObjects, mapName } = Qel.CommandContext;
    const connectionId = applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
    CommandMenu(VantuMenu, menuType, mapName, fileName, menuType, () => {}, connectionId);
  }
}

/** Those that stand on the screen, or a tap away. */
const FIRST_MENUS = ['MapController', 'Settings'];

/** Where the app shows a menu. */
const PLACES = new Set([...FIRST_MENUS, ...['Legend', ...LIST_IDS].map((id) => `TopToolbar_${id}`)]);

function listedMenus(): MenuFile[] {
  return StoreManager.get('QEL.OVV.VantuConfig.menusToLoad') ?? [];
}

const isFirst = ({ menuType = '' }: MenuFile) => FIRST_MENUS.includes(menuType);

/** Asks for the files of the first menus that the device doesn't keep. */
export function fetchMenusEarly(applicationObjects: ObjectRegistry): void {
  for (const { fileName } of listedMenus().filter(isFirst)) {
    if (fileName) fetchToolbarEarly(applicationObjects, fileName).catch(() => {});
  }
}

/** Loads the menus that the app configuration lists. Those of lists and cards have time. */
export function setupAppMenu(): void {
  const setup = new SetupMenu();
  for (const menu of listedMenus()) {
    if (!PLACES.has(menu.menuType ?? ''))
      tellConfigSlip(
        `There is no place for a menu "${menu.menuType}".`,
        `${menu.fileName} is not shown.`,
        warn,
      );
    if (isFirst(menu)) setup.load(menu);
    else workAhead(() => setup.load(menu));
  }
}
