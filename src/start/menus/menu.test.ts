import { expect, test, vi } from 'vitest';
import { publish } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import {
  buildApplicationContext,
  publishApplication,
  setupApplicationPaths,
} from '../../state/application-context.ts';
import { setConfig } from '../../state/branches/config.ts';
import { setupQelStore } from '../../state/store-tree.ts';
import { setupAppMenu } from './app-menu.ts';

/** What the commands were made with. */
const made: { params: any; label: string; runs: number }[] = [];

class ConfiguredCommand {
  runs = 0;

  constructor(
    readonly params: any,
    _context: unknown,
    readonly label: string,
  ) {
    if (label === 'Broken') throw new Error('not today');
    made.push(this);
  }

  exec(): void {
    this.runs++;
  }
}

test('a menu makes each of its commands once, whatever is wrong with the others', async () => {
  await loadScriptHost();
  Connections.MX = { account: 'Acct', login: 'ida' };
  const registry = publishApplication(buildApplicationContext(Connections.MX), '');
  setupApplicationPaths(registry);
  publish('Qel.Cookbook.TestCommand', ConfiguredCommand);
  const Class = 'Qel.Cookbook.TestCommand';
  const files: Record<string, any[]> = {
    'Settings.xml': [
      {
        isSection: true,
        Id: 'Lists',
        Label: 'My lists',
        children: [
          { Id: 'sites', Class, Label: 'Sites', Parameter: { Name: 'File', Value: '$(USER)/Sites' } },
          { Id: 'gone', Class: 'Qel.Cookbook.NoSuchCommand' },
          { Id: 'garbled', Class: { Name: Class } },
          { Id: 'broken', Class, Label: 'Broken' },
        ],
      },
      {
        Id: 'sum',
        List: 'Lists',
        Class,
        Label: 'Sum',
        Parameter: [
          { Name: 'Sum', Script: '3 * 4', Value: 'none' },
          { Name: 'Page', Script: 'document.title', Value: 'kept' },
          { Name: 'Limit', Value: 5 },
        ],
      },
    ],
    'Map.xml': [{ Id: 'home', Class, Label: 'Home', Parameter: null }],
    'Empty.xml': [],
  };
  const loader = vi.fn((Menu, surfaceId, mapName, fileName, templateName) => {
    new Menu({ mapName, surfaceId, buttons: files[fileName], templateName }).render();
  });
  publish('Qel.Cookbook.CommandMenu', loader);
  setupQelStore();
  const menusToLoad = ['Settings', 'Map', 'Empty'].map((menuType) => ({
    menuType,
    fileName: `${menuType}.xml`,
  }));
  StoreManager.getStore().dispatch(setConfig({ menusToLoad }));

  setupAppMenu();
  expect(loader.mock.calls[0].slice(1, 5)).toEqual(['Settings', 'qelMapDiv', 'Settings.xml', 'Settings']);
  expect(made.map(({ label, params }) => [label, params])).toEqual([
    ['Sites', { File: 'Acct.ida/Sites' }],
    ['Sum', { Sum: 12, Page: 'kept', Limit: 5 }],
    ['Home', {}],
  ]);
  const actions = registry.getObjectByName('menuCommands');
  expect(Object.keys(actions)).toEqual(['Settings', 'Map']);
  expect(Object.keys(actions.Settings)).toEqual(['sites', 'sum']);
  actions.Settings.sum();
  actions.Settings.sum();
  expect(made.map(({ runs }) => runs)).toEqual([0, 2, 0]);

  const { menus } = StoreManager.get('QEL.OVV.VantuMenu').Settings;
  expect(menus.Lists).toMatchObject({ isSection: true, Label: 'My lists', length: 5 });
  expect(StoreManager.get('QEL.OVV.VantuMenu').Empty.menus).toEqual({});
  delete Connections.MX;
});
