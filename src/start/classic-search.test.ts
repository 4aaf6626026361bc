/*
 * Builds the published search box on elements that the page itself supplies, and runs it in the
 * started app against the data service. The setup wires three parts together: the box, the
 * dispatcher of searches and the two search commands, whose events reach the box through binders.
 * The tests then type, tap or call the handlers of the box, and look at the input, the result
 * dialog, the detail panel and the map. They share one app and one box, so what a test leaves open
 * is closed before the next.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { keepDataOnService } from '../../testing/service-alone.ts';
import { Qel } from '../foundation/names/names.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { Record } from '../records/record.ts';
import { startApp } from './entry.ts';
import { settings } from './settings.ts';

/** The search box that a page brings its own elements for, against the data service. */
let world: TestWorld;
let searchBox: any;

/** The published names, as a page around the app finds them. */
const pageQel: any = Qel;
const PARCELS = 'Wrenford.Public.Property/Parcels';
const box = () => document.getElementById('own-box') as HTMLInputElement;
/**
 * The first record of the set in the detail panel, or undefined as long as there is no set.
 */
const shown = () => StoreManager.get('QEL.OVV.DetailPanel.recordSet')?.getByIndex(0);
/**
 * Finds the results while they are inside an open dialog, so null also tells that the dialog has
 * been closed.
 */
const results = () => document.querySelector<HTMLElement>('dialog[open] #own-results');
const notices = () => document.querySelector('.toasts')?.textContent ?? '';

beforeAll(async () => {
  world = await openWorld();
  await keepDataOnService(world);
  const [address] = world.address('').split('?');
  Object.assign(settings, { serviceAddress: address, dataCentreAddress: address });
  document.body.innerHTML = `<div id="root"></div>
    <div style="position: fixed; z-index: 50; top: 0; background: white">
      <button id="own-menu">Keywords</button><input id="own-box" value="Find a location"><button id="own-start">Go</button>
      <div id="own-results" hidden></div>
    </div>`;
  await startApp();
  const { mapName } = Qel.CommandContext;
  const { Binder, Locate } = pageQel.Toolkit.UI;
  searchBox = new Locate('own-box', 'own-start', 'own-results', 'own-menu', { mapName });
  const dispatcher = new pageQel.Toolkit.Locate({ mapName });
  const { Address, Query } = pageQel.Toolkit.Commands.Locate;
  // Both commands lose their present observers first and are bound afterwards. In the other order
  // the new binding would be thrown out as well.
  for (const command of [Address, Query]) {
    // The app's own search bar would answer too.
    for (const name of ['locateStarted', 'locateCompleted']) command.observers[name] = [];
    new Binder(command, searchBox, ['locateStarted', 'locateCompleted'], []);
  }
  // Here both directions are in use: locatesLoaded goes from the dispatcher to the box, and
  // locateRequested from the box to the dispatcher.
  new Binder(dispatcher, searchBox, ['locatesLoaded'], ['locateRequested']);
  const isReady = vi.fn();
  dispatcher.addCallback('locatesLoaded', isReady);
  // The dispatcher was made after the start, so the event of the loaded composition is sent once
  // more by hand. The callback is in place before that, or the answer could be missed.
  Qel.CommandContext.applicationObjects.getObjectByName('mapViewComponent')!.mapCompositionLoaded._notify();
  await vi.waitFor(() => expect(isReady).toHaveBeenCalled());
});

beforeEach(() => {
  document.querySelector<HTMLElement>('dialog[open] .dialog-close')?.click();
});

// The menu changes the prefix and keeps a value that was typed behind one: "apn:123:4" gives
// "owner:123", without the part after the second colon. Text without a prefix is not taken over,
// and the prompt of the empty box counts as no text.
test.each([
  ['apn:123:4', 'Owner', 'owner:123'],
  ['123 Main', 'Parcel number', 'apn:'],
  ['Find a location', 'Address', ''],
])('"%s" with the menu’s "%s" becomes "%s"', async (typed, title, text) => {
  box().value = typed;
  await userEvent.click(document.getElementById('own-menu')!);
  const rows = [...document.querySelectorAll<HTMLElement>('.balloon-menu-item')];
  rows.find((row) => row.querySelector('td')?.textContent === title)!.click();
  expect(box().value).toBe(text);
  expect(document.activeElement).toBe(box());
});

test('a suggestion, and a parcel number, open the card of the parcel', async () => {
  const displayed = vi.fn();
  searchBox.displayComplete.addCallback(displayed);
  await userEvent.fill(box(), '12 har');
  await vi.waitFor(() => expect(document.querySelectorAll('.choice-list li').length).toBeGreaterThan(2));
  const line = document.querySelectorAll('.choice-list li')[1];
  // Read before the tap, since the list may be gone afterwards.
  const text = line.textContent!;
  await userEvent.click(line);
  expect(box().value).toBe(text);
  await vi.waitFor(() => expect(shown()?.getResourceName()).toBe(PARCELS));
  // The suggestion is in capitals, so the descriptor is cut at its first comma and put in capitals
  // before the two are compared.
  expect(text).toContain(String(shown()!.val('_DESCRIPTOR')).split(',')[0].toUpperCase());
  expect(displayed).toHaveBeenCalledOnce();

  // The number is typed without its hyphens, and still finds the parcel 11-100-01.
  await userEvent.fill(box(), 'apn:1110001');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(shown()?.val('APN')).toBe('11-100-01'));
});

test('several results are a choice, none is told, and so is a failure', async () => {
  await userEvent.fill(box(), 'harrow street');
  await userEvent.click(document.getElementById('own-start')!);
  await vi.waitFor(() => expect(results()?.querySelectorAll('.Link').length).toBeGreaterThan(1));
  await userEvent.click(results()!.querySelector('.Link')!);
  expect(results()).toBeNull();
  await vi.waitFor(() => expect(notices()).toContain('Not a known address.'));

  // From here on the handlers are called directly, without a search. With editEnabled an empty
  // result offers to add the place; after an error just Ok is left.
  searchBox.handlelocatesloaded({ locates: {}, editEnabled: true });
  searchBox.handlelocatecompleted({ results: [] });
  const buttons = () =>
    [...document.querySelectorAll('dialog[open] .button')].map((each) => each.textContent);
  expect([results()!.textContent, buttons()]).toEqual([
    'No results were found.',
    ['Ok', 'Add This Location'],
  ]);
  await userEvent.click(document.querySelector('dialog[open] .button')!);
  searchBox.handlelocatecompleted({ error: true });
  await vi.waitFor(() => expect(buttons()).toEqual(['Ok']));
  expect(results()!.textContent).toMatch(/^There was a problem/);
});

// The last column is the lowest zoom allowed. As 17 is also the highest, a point has to end at
// exactly 17, while a box may end anywhere from 13 to 17.
test.each([
  ['a point as text', { geometry: 'POINT(-98.121 38.421)' }, 17],
  ['a plain point', { geometry: { x: -98.121, y: 38.421, type: 'POINT' } }, 17],
  ['the box of the record', { box: [-98.131, 38.411, -98.111, 38.431] }, 13],
])('%s moves the map', async (_what, { geometry, box: sides = [] }: any, least) => {
  const record = new Record('', 'custom');
  // The sides come in the order west, south, east, north. The middle of the box is (-98.131 -
  // 98.111) / 2 = -98.121 and (38.411 + 38.431) / 2 = 38.421, the same place as the two points.
  // The rows with a geometry have no sides and set undefined.
  for (const [i, side] of ['_XMIN', '_YMIN', '_XMAX', '_YMAX'].entries()) record.val(side, sides[i]);
  const row: any = { ADDRESS: '1 Oak' };
  const { map } = Qel.CommandContext as any;
  // Starts well below the lowest zoom of the table, so that a map that was not moved fails.
  map.setView({ zoom: 10 });
  pageQel.Toolkit.Locate.DisplayResult({ geometry, record, row, mapName: Qel.CommandContext.mapName });
  await vi.waitFor(() => expect(row._DESCRIPTOR).toBe('1 Oak'));
  const { latitude, longitude } = map.getCenter();
  expect([latitude, longitude]).toEqual([expect.closeTo(38.421, 3), expect.closeTo(-98.121, 3)]);
  expect(map.getZoom()).toBeGreaterThanOrEqual(least);
  expect(map.getZoom()).toBeLessThanOrEqual(17);
});
