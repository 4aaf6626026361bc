/*
 * Drives CommandMenu with toolbar files given as text, and runs standard commands directly,
 * against a stubbed connection. Each test calls start() first, because the menu and the commands
 * find the connection and the registry through what it publishes. The connection and the list of
 * built commands are cleared after each test, but flags inside the commands' own module live on,
 * so a test has to let a search or a publication end.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { GeoLocationManager } from '../../position/location-manager.ts';
import '../../edits/names.ts';
import { TransactionClient } from '../../edits/transaction-client.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { publish } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { autoPanning } from '../../map/facade/device-position.ts';
import { retryAll } from '../../platform/line/retry.ts';
import { loadMapControl } from '../../platform/map-control/map-control.ts';
import { simulatePosition } from '../../platform/shell/position.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import type { MenuItem } from '../../state/branches/menu.ts';
import { COMMAND_EVENT, type CommandNotice } from '../command-event.ts';
import { CommandMenu } from './command-menu.ts';
import { DefaultCommands } from './default-commands.ts';

/**
 * Holds each ConfiguredCommand in the order of construction, which shows when a command is built
 * and how often.
 */
const made: ConfiguredCommand[] = [];

class ConfiguredCommand {
  runs = 0;

  constructor(readonly parameters: Record<string, string>) {
    made.push(this);
  }

  isEnabled(): boolean {
    // A Parameter named "Off" in the toolbar file disables the command: a tap still builds it, but
    // doesn't run it.
    return this.parameters.Off === undefined;
  }

  exec(): void {
    this.runs++;
  }
}

const Class = '<Class>Qel.Cookbook.TestCommand</Class>';
const toasts = () => [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent);

function start(file = '') {
  // Whatever path is asked for, the same text comes, and only after a timer, so that callers can't
  // rely on an answer within the call.
  const answer = (_params: object, onSuccess: (text: string) => void) => setTimeout(onSuccess, 0, file);
  Connections.MX = { account: 'Acct', login: 'ida', getFile: answer } as any;
  const registry = publishApplication(buildApplicationContext(Connections.MX), '');
  // This replaces $(IMAGE_LOCATION) in the icon paths that are expected below.
  registry.addObject('imgLocation', './images/');
  publish('Qel.Cookbook.TestCommand', ConfiguredCommand);
  return { registry };
}

afterEach(() => {
  delete Connections.MX;
  made.length = 0;
  vi.restoreAllMocks();
});

test('a toolbar file becomes buttons that build their command with the first tap and announce each run', async () => {
  const { registry } = start(`<Commands>
    <Command ID="drawIcon"/>
    <Command ID="filterIcon"/>
    <Command ID="undoIcon"><IconFile>Undo</IconFile></Command>
    <Command ID="redoIcon">${Class}<IconFile>$(IMAGE_LOCATION)own.png</IconFile></Command>
    <Command ID="off">${Class}<Parameter Name="Off" Value="yes"/></Command>
    <Command ID="nothing"/>
    <Section text="Lists"><Id>Lists</Id>
      <Command ID="sites">${Class}<Label>Sites</Label></Command>
      <Command ID="gone"><Class>Qel.Cookbook.NoSuchCommand</Class><Label>Gone</Label></Command>
      <Command ID="sites">${Class}<Label>Sites again</Label></Command>
    </Section>
  </Commands>`);
  // Undo shows its toast only when the manager reports success, and no real change lies on the
  // stack here.
  const undo = vi.spyOn(OperationManager, 'undo').mockReturnValue(true);
  const heard: (string | undefined)[] = [];
  const event = new QelEvent<CommandNotice>();
  event.addCallback((notice) => heard.push(notice.source));
  // The event has to be registered before the menu is built: each button looks it up once, when it
  // is made, and would stay silent otherwise.
  registry.addObject(COMMAND_EVENT, event);

  class Toolbar {
    constructor(readonly parameters: { buttons: MenuItem[] }) {}

    /**
     * Calling back at once is what hands the buttons to the constructor callback, and so resolves
     * the promise below.
     */
    render(drawn: () => void): void {
      drawn();
    }
  }
  // Sections come before loose buttons, so "Lists" is first although it stands last in the file.
  const [lists, ...buttons] = await new Promise<MenuItem[]>((resolve) => {
    CommandMenu(Toolbar, 'Tools', 'qelMapDiv', 'Tools.xml', 'Tools', resolve);
  });

  expect(registry.getObjectByName('Tools' as string).parameters.buttons).toEqual([lists, ...buttons]);
  expect(lists).toMatchObject({ text: 'Lists', isSection: true, Id: 'Lists', Label: null });
  // "gone" names a class that doesn't exist and is left out, while two commands with the same id
  // both stay.
  expect(lists.children!.map(({ Label }) => Label)).toEqual(['Sites', 'Sites again']);
  // Only redoIcon gets "_Custom", as it is a standard id with a class of its own. "off" has a
  // class too, but is no standard id. "nothing" has neither, and makes no button.
  expect(buttons.map(({ Id, CssClass, IconFile }) => [Id, CssClass, IconFile])).toEqual([
    ['drawIcon', 'toolbar-draw', ''],
    ['filterIcon', '', ''],
    ['undoIcon', '', './images/Toolbar/Mobile/Undo.png'],
    ['redoIcon_Custom', '', './images/own.png'],
    ['off', '', ''],
  ]);

  for (const button of [...buttons, ...lists.children!]) button.callback();
  // filterIcon is announced although it runs nothing, because it is marked as counted. "off" is
  // disabled and so isn't announced.
  expect(heard).toEqual(['drawIcon', 'filterIcon', 'undoIcon', 'redoIcon_Custom', 'sites', 'sites']);
  expect(undo).toHaveBeenCalledOnce();
  // Commands are kept by id, so the two "sites" buttons share one: built once, run twice.
  expect(made.map(({ parameters, runs }) => [parameters.commandId, runs])).toEqual([
    ['redoIcon_Custom', 1],
    ['off', 0],
    ['sites', 2],
  ]);
});

test('a command whose script is cut off by a weak line comes to the menu later', async () => {
  const { registry } = start(`<Commands><Command ID="undoIcon"/>
    <Command ID="late"><Class>Qel.Cookbook.LateCommand</Class><Location>Late.js</Location></Command></Commands>`);
  // The first request for the script fails and the second delivers it.
  const answers = [new Error('offline'), 'Qel.Cookbook.LateCommand = function () {};'];
  Object.assign(Connections.MX, {
    getBaseUrl: () => '',
    finalizeUrl: (url: string) => url,
    getJson(_address: string, take: (text: string) => void, fail: (failure: Error) => void) {
      const answer = answers.shift()!;
      setTimeout(() => (typeof answer === 'string' ? take(answer) : fail(answer)));
    },
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  class Toolbar {
    constructor(readonly parameters: { buttons: MenuItem[] }) {}
    render(): void {}
  }
  CommandMenu(Toolbar, 'Late', 'qelMapDiv', 'Late.xml', 'Tools');
  const ids = () =>
    registry.getObjectByName('Late' as string)?.parameters.buttons.map(({ id }: MenuItem) => id);
  // The failure is reported to the retry before the view is registered. Once the shorter menu can
  // be seen, retryAll therefore has something to repeat.
  await vi.waitFor(() => expect(ids()).toEqual(['undoIcon']));
  retryAll();
  await vi.waitFor(() => expect(ids()).toEqual(['undoIcon', 'late']));
});

test('checking in publishes once no edit waits any more, and a second tap meanwhile does nothing', async () => {
  start();
  const asked: (string | null)[][] = [];
  const connection = Object.assign(Connections.MX, {
    getBaseUrl: () => 'https://data.test/',
    getJson(address: string, onSuccess: (answer: object) => void) {
      const { searchParams } = new URL(address);
      asked.push(['action', 'versionid', 'name'].map((name) => searchParams.get(name)));
      setTimeout(onSuccess, 0, { Response: { versionId: '8' } });
    },
  });
  const client = new TransactionClient(connection);
  client.setVersionId('7');
  connection.getTransactionClient = () => client;
  let isEmpty = false;
  // The variable is read at each call, so the same stub first reports waiting edits and later an
  // empty queue.
  vi.spyOn(OperationManager, 'dequeue').mockImplementation((callback) => callback?.(isEmpty, 0));
  const checkIn = new DefaultCommands.CheckIn();
  checkIn.exec();
  expect(asked).toEqual([]);

  isEmpty = true;
  checkIn.exec();
  // The answer to the first tap is still behind a timer here, so this one finds a publication
  // under way and ends quietly.
  checkIn.exec();
  await vi.waitFor(() => expect(client.getVersionId()).toBe('8'));
  // Two taps led to a single publication, of version 7. The new version is asked for only after
  // that, under the app's name.
  expect(asked).toEqual([
    ['publish', '7', null],
    ['create', null, 'MeridaxDashboard'],
  ]);
  expect(toasts()).toContain('Successfully published this version.');

  client.setVersionId(null);
  checkIn.exec();
  expect(toasts()).toContain('There is nothing to publish.');
});

test('the map goes to where the user stands, and back to its first view, where it stays', async () => {
  await loadMapControl();
  const { registry } = start();
  const setView = vi.fn();
  const homeView = { center: { latitude: 1, longitude: 2 }, zoom: 14, mapTypeId: 'aerial' };
  const map: any = { setView, homeView };
  registry.addObject('map', map);
  autoPanning.init(map);
  simulatePosition({ coords: { latitude: 44.5, longitude: -93.1, accuracy: 4 }, timestamp: 1 });
  new DefaultCommands.GeoLocate().exec();
  await vi.waitFor(() => expect(setView).toHaveBeenCalled());
  simulatePosition(null);
  expect(setView.mock.calls[0][0]).toMatchObject({ center: { latitude: 44.5, longitude: -93.1 }, zoom: 17 });
  new DefaultCommands.HomeView().exec();
  expect(setView.mock.calls[1][0]).toEqual({ center: homeView.center, zoom: 14 });
  // A fix that comes after the return to the home view must not move the map, so the count stays
  // at 2.
  GeoLocationManager.runSimulation({
    coords: { latitude: 44.5, longitude: -93.1, accuracy: 4 },
    timestamp: 2,
  });
  expect(setView).toHaveBeenCalledTimes(2);

  // Nor does a position that is found only now.
  simulatePosition({ coords: { latitude: 44.5, longitude: -93.1, accuracy: 4 }, timestamp: 3 });
  new DefaultCommands.GeoLocate().exec();
  // This withdraws the wish for the position while the search is still running.
  new DefaultCommands.HomeView().exec();
  // The position callback calls followAgain just before it decides whether to move the map. Once
  // the spy was called, that decision has been made too, and the third setView is the home view's
  // alone.
  const followed = vi.spyOn(GeoLocationManager, 'followAgain');
  await vi.waitFor(() => expect(followed).toHaveBeenCalled());
  simulatePosition(null);
  expect(setView).toHaveBeenCalledTimes(3);
});
