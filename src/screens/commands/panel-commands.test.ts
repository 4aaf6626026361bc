/*
 * Resolves the panel commands by their published names, runs them on a newly set up store, and
 * compares legend, menu and side panels before and after. What a wrapped command receives is
 * recorded by one shared spy, which is cleared before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { publish, resolveName } from '../../foundation/names/names.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { setupQelStore } from '../../start/store-tree.ts';
import { show } from '../../state/branches/side-panel.ts';
import '../names.ts';

const run = vi.fn();

/**
 * Has no `commandExecuted` event, so a wrapper has nothing to wait for and is expected to finish
 * within its own `exec`.
 */
class Inner {
  constructor(readonly params: object) {}

  exec(recordSet: unknown): void {
    run(recordSet, this.params);
  }
}

beforeEach(() => {
  run.mockClear();
  setupQelStore();
  publish('Qel.Cookbook.TestCommand', Inner);
  // Two open panels tell closing one from closing all: `Site` is left over, or nothing.
  for (const id of ['Site', 'Contact']) StoreManager.getStore().dispatch(show({} as never, 'MX', id));
});

const state = () => ({
  legend: StoreManager.get('QEL.OVV.LegendPanel')!.isShown,
  menu: StoreManager.get('QEL.OVV.MainContainer')!.menuIsShown,
  panels: Object.keys(StoreManager.get('QEL.OVV.SidePanel')!.panels).join(),
});

/**
 * Compared by identity below: only rows that hold this very object expect the inner command to
 * run.
 */
const wrapped = { ClassName: 'Qel.Cookbook.TestCommand' };

// Each row gives the name, the parameters, the parts of the state that change, and the number of
// notices. An empty `PanelId` counts as none and closes all panels.
test.each([
  ['Cookbook.Commands.ToggleLegendCommand', undefined, { legend: true }, 0],
  ['Cookbook.Commands.CloseLegendPanelCommand', undefined, {}, 1],
  ['Cookbook.Commands.CloseSidePanelCommand', { PanelId: 'Contact' }, { panels: 'Site' }, 1],
  ['Cookbook.Commands.CloseSidePanelCommand', { PanelId: '' }, { panels: '' }, 1],
  ['Toolkit.Commands.ToggleMenuCommand', undefined, { menu: true }, 0],
  ['Cookbook.Commands.SidePanelCommandWrapper', wrapped, { panels: '' }, 0],
  ['Toolkit.Commands.SlideMenuCommandWrapper', wrapped, { menu: true }, 0],
  ['Toolkit.Commands.SlideMenuCommandWrapper', { ClassName: 'Qel.Cookbook.Gone' }, {}, 0],
])('%s with %o changes the screen', (name, params, change, notices) => {
  // The copy keeps a command from altering the row's own parameters.
  const command = new (resolveName(`Qel.${name}` as string))(params && { ...params });
  const notified = vi.fn();
  command.commandExecuted.addCallback(notified);
  const before = state();
  command.exec('records');
  expect(state()).toEqual({ ...before, ...change });
  expect(notified).toHaveBeenCalledTimes(notices);
  expect(run.mock.calls.map(([records]) => records)).toEqual(params === wrapped ? ['records'] : []);
});

test('a menu that the wrapped command has closed stays closed', () => {
  const { ToggleMenuCommand, SlideMenuCommandWrapper } = resolveName('Qel.Toolkit.Commands' as string);
  new ToggleMenuCommand().exec();
  // The menu is shown when the wrapper starts, and the inner toggle hides it. The wrapper then
  // finds a value other than the one it remembered and leaves the menu alone; a second flip would
  // open it again.
  new SlideMenuCommandWrapper({ ClassName: 'Qel.Toolkit.Commands.ToggleMenuCommand' }).exec();
  expect(state().menu).toBe(false);
});
