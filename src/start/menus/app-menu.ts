import { CommandMenu } from '../../commands/toolbar/command-menu.ts';
import { Qel } from '../../foundation/names/names.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { VantuMenu } from './menu.ts';

/** A menu as the app configuration lists it. */
export interface MenuFile {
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

/** Loads the menus that the app configuration lists. */
export function setupAppMenu(): void {
  const listed: MenuFile | MenuFile[] = StoreManager.get('QEL.OVV.VantuConfig.menusToLoad') ?? [];
  const setup = new SetupMenu();
  for (const menu of [listed].flat()) setup.load(menu);
}
