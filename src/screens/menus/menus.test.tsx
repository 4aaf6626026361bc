/*
 * Tries the menus, the title bar and the legend in a browser, on the app's own store. Each test
 * renders into `page`, dispatches actions as the app would, and reads from the elements what came
 * of them. Before each test the connection, the registry with the commands and the store are set
 * up; afterwards the view is taken down, so that its effects don't reach into the next test.
 */
import { render } from 'preact';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { Connections } from '../../foundation/registries/connections.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { IMapLayer } from '../../map/object/map-layer.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import { setupQelStore } from '../../start/store-tree.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import * as legend from '../../state/branches/legend-panel.ts';
import { toggleSlideMenu } from '../../state/branches/main-container.ts';
import { createMenu } from '../../state/branches/menu.ts';
import { LegendPanel } from '../legend/legend-panel.tsx';
import '../names.ts';
import { changeDataState, keepUpToDate } from '../unsaved-edits/data-state.ts';
import { MapController } from './map-menu.tsx';
import { SettingMenu } from './setting-menu.tsx';
import { TopToolbar } from './top-toolbar.tsx';

const page = document.body.appendChild(document.createElement('main'));
/**
 * The store is looked up at each call, because `setupQelStore` runs again before each test.
 */
const dispatch = (action: object) => StoreManager.getStore().dispatch(action);
const text = (selector: string) => [...page.querySelectorAll(selector)].map((each) => each.textContent);
const tap = (selector: string) => page.querySelector<HTMLElement>(selector)!.click();
/**
 * Stands behind the commands of both menus. `mockClear` forgets its calls but not what
 * `mockImplementationOnce` has queued, so a test has to use up what it queues.
 */
const run = vi.fn();

beforeEach(() => {
  Connections.MX = { account: 'Wrenford', login: 'ida' } as any;
  const registry = publishApplication(buildApplicationContext(Connections.MX), '');
  // Commands are found by menu type and then by item id, the way `runItem` looks them up.
  registry.addObject('menuCommands', {
    Settings: { one: run },
    TopToolbar_Site: { closeSite: run },
  });
  setupQelStore();
});

afterEach(() => {
  render(null, page);
  run.mockClear();
  delete Connections.MX;
});

test('menus appear when their file has come, and a tap or a double tap runs the command of the item once', async () => {
  render(
    <>
      <MapController />
      <SettingMenu />
    </>,
    page,
  );
  dispatch(createMenu([], 'Settings'));
  expect(page.textContent).toBe('');

  // Neither child has a callback, and only `one` has a command in the registry.
  const children = [
    { Id: 'one', Label: 'First' },
    { Id: 'two', Label: 'Second', Icon: 'trash' },
  ];
  dispatch(
    createMenu(
      [
        { isSection: true, Id: 'Lists', Icon: 'map', children },
        { Id: 'x', List: '7' },
      ],
      'Settings',
    ),
  );
  dispatch(createMenu({ Id: 'home', Label: 'Home', Icon: 'fa-home', List: 'View' }, 'MapController'));
  // The section "7" was added last but comes first: `Object.entries` puts keys that look like
  // whole numbers before the others. "Configuration" is the view's own section, at the end.
  expect(text('h3')).toEqual(['7', 'Lists', 'Configuration']);
  // In order: the map button, whose icon class is used as it stands, then `x` and `one`, which
  // have no icon and get the chevron, then `two`, whose "trash" gets its "fa-". Icons in the
  // headings aren't matched.
  expect(
    [...page.querySelectorAll('.menu-item:not(#unsavedEdits) i, .map-button i')].map(
      ({ className }) => className,
    ),
  ).toEqual(['fa fa-home', 'fa fa-chevron-right', 'fa fa-chevron-right', 'fa fa-trash']);
  expect(text('.menu-section:last-child p')).toEqual(['Logged in as  Wrenford/ida']);
  // The browser sends two clicks here, of which `runItem` drops the second. The tap on `two` finds
  // nothing to run, so the count stays at one.
  await userEvent.dblClick(page.querySelector('#one')!);
  tap('#two');
  expect(run).toHaveBeenCalledOnce();
  run.mockImplementationOnce(() => {
    throw new Error('not now');
  });
  tap('#one');
  expect(document.querySelector('.toast')?.textContent).toContain('This did not work');

  // The menu makes room for a notice only when somebody has chosen something.
  const isOpen = () => StoreManager.get('QEL.OVV.MainContainer.menuIsShown');
  dispatch(toggleSlideMenu());
  showToast('Sent.');
  expect(isOpen()).toBe(true);
  // This notice comes while the command still runs, so the menu must already know that an answer
  // is due.
  run.mockImplementationOnce(() => showToast('There is nothing to undo.'));
  tap('#one');
  expect(isOpen()).toBeFalsy();

  // A command may have no notice of its own. The next one, whatever it tells of, leaves the menu alone that is opened again.
  dispatch(toggleSlideMenu());
  tap('#one');
  // The tap before this has left an answer due. Opening the menu again clears that; otherwise
  // "Sent." would close it.
  dispatch(toggleSlideMenu());
  dispatch(toggleSlideMenu());
  showToast('Sent.');
  expect(isOpen()).toBe(true);
});

test('the rows of the open menu stay where they are when the first exchange of the tables has ended', () => {
  keepUpToDate(Date.now() - 60_000);
  render(<SettingMenu />, page);
  dispatch(createMenu([{ Id: 'one', Label: 'First', List: 'Lists' }], 'Settings'));
  const placeOfFirst = () => page.querySelector('#one')!.getBoundingClientRect().top;
  // Measured in pixels from the top of the window: a status that grew by a line would push the row
  // down.
  const before = placeOfFirst();
  changeDataState({ upToDate: Date.now() });
  expect(text('.menu-status span')[0]).toMatch('Up to date');
  expect(placeOfFirst()).toBe(before);
  // The data state and the local storage outlive the test, and `afterEach` doesn't touch them.
  changeDataState({ upToDate: null });
  localStorage.clear();
});

test('a title bar has the buttons of its menu, and a cross of its own while it has none', async () => {
  const close = vi.fn();
  render(<TopToolbar menuType="TopToolbar_Site" onClose={close} />, page);
  // No menu of this type is loaded yet, so this is the bar's own cross, which calls `onClose`.
  tap('[aria-label="Close"]');
  expect(close).toHaveBeenCalledOnce();

  const prepare = vi.fn();
  const item = { Id: 'closeSite', Icon: 'fa-times', Help: 'Close', prepare };
  dispatch(createMenu([{ isSection: true, Id: 'BlockRight', children: [item] }], 'TopToolbar_Site'));
  expect(page.querySelectorAll('button')).toHaveLength(1);
  // `prepare` is called from an effect, which runs only some time after the button has been drawn.
  await vi.waitFor(() => expect(prepare).toHaveBeenCalledOnce());
  tap('#BlockRight > #closeSite');
  // `close` still has its one call from the bar's own cross: the button from the menu runs its
  // command and leaves `onClose` alone.
  expect([run.mock.calls.length, close.mock.calls.length]).toEqual([1, 1]);
});

test('a touch on a layer, or a key on its switch, shows and hides it on the map', async () => {
  const reference = new ResourceReference('Wrenford.Public/Parks', 'MX');
  reference.title = 'Parks';
  const layer = Object.assign(new IMapLayer(), { id: 'Parks', draw: vi.fn() });
  layer._resourceReferences.push(reference);
  dispatch(legend.updateLayer(layer));
  // A layer without resource references, which gets no switch in the legend.
  dispatch(legend.updateLayer(Object.assign(new IMapLayer(), { id: 'Empty' })));
  render(<LegendPanel />, page);
  expect(page.textContent).toBe('');
  dispatch(legend.toggle());
  expect(text('.switch-label')).toEqual(['Parks']);

  const checkbox = page.querySelector('input')!;
  // What the layer remembers, what the switch shows and how often the map was drawn have to change
  // together: one draw for each change, from 0 up to 3.
  const state = () => [reference.visibilityPreference, checkbox.checked, layer.draw.mock.calls.length];
  expect(state()).toEqual([true, true, 0]);
  await userEvent.click(page.querySelector('.switch-label')!.parentElement!);
  expect(state()).toEqual([false, false, 1]);
  checkbox.focus();
  await userEvent.keyboard(' ');
  expect(state()).toEqual([true, true, 2]);
  await userEvent.keyboard(' ');
  expect(state()).toEqual([false, false, 3]);
});
