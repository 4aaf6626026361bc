import { expect, test, vi } from 'vitest';
import { publish } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import {
  buildApplicationContext,
  publishApplication,
  setupApplicationPaths,
} from '../../state/application-context.ts';
import { setConfig } from '../../state/branches/config.ts';
import { setupQelStore } from '../store-tree.ts';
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
    // Thrown before the push, so a command that can't be made is missing from the list.
    if (label === 'Broken') throw new Error('not today');
    made.push(this);
  }

  exec(): void {
    this.runs++;
  }
}

const Class = '<Class>Qel.Cookbook.TestCommand</Class>';
/**
 * Each file lies in a different folder, so a menu is found only when that folder is tried. Any
 * other path fails.
 */
const FILES: Record<string, string> = {
  'Acct/ida/Config/Settings.xml': `<Commands>
    <Section text="Lists"><Id>Lists</Id><Label>My lists</Label>
      <Command ID="sites">${Class}<Label>Sites</Label><Parameter Name="File" Value="$(USER)/Sites"/></Command>
      <Command ID="gone"><Class>Qel.Cookbook.NoSuchCommand</Class></Command>
      <Command ID="broken">${Class}<Label>Broken</Label></Command>
    </Section>
    <Command ID="sum">${Class}<Label>Sum</Label><List>Lists</List>
      <Parameter Name="Sum" Script="3 * 4" Value="none"/>
      <Parameter Name="Page" Script="document.title" Value="kept"/>
    </Command>
    <Command ID="undoIcon"><Label>Undo</Label></Command>
  </Commands>`,
  'Acct.Public/Config/Map.xml': `<Commands><Command ID="home"><Class>Qel.Cookbook.TestCommand, Field</Class><Label>Home</Label><Parameter/></Command></Commands>`,
  'App.Vantu/Config/Page.xml': '<html><body>Not found</body></html>',
};

test('each menu stands in the store with one object for each of its commands, whatever is wrong with the others', async () => {
  await loadScriptHost();
  Connections.MX = {
    account: 'Acct',
    login: 'ida',
    getFile({ FILE }: { FILE: string }, onSuccess: (text: string) => void, onError: () => void) {
      setTimeout(() => (FILE in FILES ? onSuccess(FILES[FILE]) : onError()));
    },
  } as any;
  // A VantuMenu looks up the registry and its connection while it is being made, so both must
  // stand before a menu loads.
  const registry = publishApplication(buildApplicationContext(Connections.MX), '');
  setupApplicationPaths(registry);
  publish('Qel.Cookbook.TestCommand', ConfiguredCommand);
  setupQelStore();
  const names = ['Settings', 'Map', 'Page', 'Missing'];
  const menusToLoad = names.map((menuType) => ({ menuType, fileName: `${menuType}.xml` }));
  StoreManager.getStore().dispatch(setConfig({ menusToLoad }));

  setupAppMenu();
  await vi.waitFor(() =>
    expect(Object.keys(StoreManager.get('QEL.OVV.VantuMenu') ?? {}).sort()).toEqual([...names].sort()),
  );
  // The script 3 * 4 gives 12. The one that reads document.title throws, so valueOf falls back to
  // the Value, "kept".
  expect(Object.fromEntries(made.map(({ label, params }) => [label, params]))).toEqual({
    Sites: { File: 'Acct.ida/Sites' },
    Sum: { Sum: 12, Page: 'kept' },
    Home: {},
  });
  const actions = registry.getObjectByName('menuCommands')!;
  // Without buttons the VantuMenu constructor returns before it registers actions, yet render
  // still puts Page and Missing in the store.
  expect(Object.keys(actions).sort()).toEqual(['Map', 'Settings']);
  expect(Object.keys(actions.Settings)).toEqual(['sites', 'broken', 'sum', 'undoIcon']);
  const undo = vi.spyOn(OperationManager, 'undo').mockReturnValue(true);
  actions.Settings.undoIcon();
  expect(undo).toHaveBeenCalledOnce();
  actions.Settings.broken();
  expect([...document.querySelectorAll('.toast')].map(({ textContent }) => textContent)).toEqual([
    'The last change is undone.',
    expect.stringContaining('Broken is not available'),
  ]);
  // Both taps reach the same object, so its count rises to 2.
  actions.Settings.sum();
  actions.Settings.sum();
  expect(made.find(({ label }) => label === 'Sum')!.runs).toBe(2);

  const menus = StoreManager.get('QEL.OVV.VantuMenu')!;
  // Sites, Broken, and Sum, which joins through its List. The command without a class to be found
  // leaves no item.
  expect(menus.Settings.menus.Lists).toMatchObject({ isSection: true, Label: 'My lists', length: 3 });
  expect([menus.Page.menus, menus.Missing.menus]).toEqual([{}, {}]);
  delete Connections.MX;
});
