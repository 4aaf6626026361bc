/*
 * Draws the detail panel, two side lists, the bar of unfinished entries and the modals into one
 * page and drives them as the application would, by store actions and by commands created from
 * their class names. The records come from a sample service, which a test can slow down, cut off
 * or make fail, and whose files it can replace. What is expected is then read from the page, from
 * the store, from the log or from the service. Checks without polling are deliberate: there the
 * effect has to be visible in the same turn.
 */
import { render } from 'preact';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { type CardWorld, openCardWorld, PARCELS } from '../../testing/card-world.ts';
import { holdRequests } from '../../testing/held-requests.ts';
import { removeMap, sampleMap } from '../../testing/sample-map.ts';
import { openVersion } from '../../testing/session.ts';
import '../commands/names.ts';
import '../edits/names.ts';
import { createCommand } from '../commands/base/create-command.ts';
import { changeAndClose } from '../edits/operation-groups.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { ModalContainer } from '../panels/containers.tsx';
import { retryAll } from '../platform/line/retry.ts';
import { Resource } from '../resources/resource.ts';
import '../panels/names.ts';
import { ModalSurface } from '../panels/surfaces.ts';
import { ModalContents } from '../panels/views/modals.tsx';
import { loadScriptHost } from '../platform/scripts/script-host.ts';
import { Record } from '../records/record.ts';
import { RecordSet } from '../records/record-set.ts';
import { setupQelStore } from '../start/store-tree.ts';
import * as details from '../state/branches/detail-panel.ts';
import * as legend from '../state/branches/legend-panel.ts';
import * as lists from '../state/branches/side-panel.ts';
import { discardOpenDrafts } from '../state/drafts/drafts.ts';
import { openEntries } from '../state/open-entries.ts';
import { SurfaceContainerFactory } from '../surfaces/container-factory.ts';
import '../cards/names.ts';
import '../surfaces/names.ts';
import { activeWidgets } from '../cards/widgets/widget.ts';
import { resumeCard } from '../surfaces/commands/resume-card.ts';
import { orderRecords } from './commands/show-list.ts';
import { DetailPanel } from './details/detail-panel.tsx';
import { SidePanel } from './lists/side-panel.tsx';
import './names.ts';
import { offerDrafts } from './unfinished/unfinished.ts';
import { UnfinishedBar } from './unfinished/unfinished-bar.tsx';

/** Records of the sample county on the screen: in the detail panel, in lists, and in modals. */
let world: CardWorld;
/**
 * Holds the panels of one test. Toasts and the question before discarding are looked up from the
 * document instead.
 */
let page: HTMLElement;
/**
 * Keeps what is logged as an error, so that a test can look for the file that a message names.
 */
let errors: ReturnType<typeof vi.spyOn>;

/**
 * Asks for the store at each call, because every test sets it up again.
 */
const dispatch = (action: object) => StoreManager.getStore().dispatch(action);
/**
 * The sets are keyed by _QEL_ID, so tests that need many records from one give each copy its own
 * value there.
 */
const setOf = (...records: Record[]) => {
  const set = new RecordSet(['_QEL_ID']);
  for (const record of records) set.setRecord(record, true);
  return set;
};
/**
 * An element that is missing reads as '', so a comparison with '' holds for an empty panel as well
 * as for one that is gone. Line breaks and runs of spaces become one space, which lets an expected
 * text run across several elements.
 */
function read(selector: string): string {
  const element = page.querySelector<HTMLElement>(selector);
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text must not count
  return element?.innerText.replace(/\s+/g, ' ') ?? '';
}

beforeAll(loadScriptHost);

// The order matters: the sample service and the store come first, because the panels are drawn
// from the store as soon as they are rendered.
beforeEach(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  world = await openCardWorld();
  setupQelStore();
  // Commands find the kind of surface by this entry. The tests ask for it both as 'Modal' and as
  // 'modal'.
  SurfaceContainerFactory.surfaceContainers.modal = ModalSurface;
  page = document.body.appendChild(document.createElement('main'));
  render(
    <div class="wrapper-panel">
      <div class="panel id-panel-details">
        <DetailPanel />
      </div>
      <SidePanel panelId="Site" />
      <SidePanel panelId="Property" />
      <UnfinishedBar />
      <ModalContainer clear>
        <ModalContents />
      </ModalContainer>
    </div>,
    page,
  );
});

// Rendering null unmounts the components, so that their own cleanup runs. Removing the element
// alone would leave them mounted into the next test.
afterEach(() => {
  render(null, page);
  page.remove();
  vi.restoreAllMocks();
});

/**
 * A class name that yields no command makes exec throw here, which fails the test at once.
 * Commands that need no records are run without a set.
 */
function run(className: string, params: object, recordSet?: RecordSet): void {
  createCommand(className, params as any)!.exec(recordSet);
}

// Showing does not replace an open card, so whoever wants another one has to close first.
test('closing and showing in one turn brings the card of the next record; showing alone keeps the one that is there', async () => {
  const [first, second] = [await world.tappedParcel('11-114-18'), await world.tappedParcel('11-114-17')];
  dispatch(details.show(setOf(first)));
  await expect.poll(() => read('.id-panel-details')).toContain('Parcel 11-114-18, Wrenford');
  dispatch(details.show(setOf(second)));
  expect(read('.id-panel-details')).toContain('11-114-18');

  // Nothing is awaited between these two, so the panel may be drawn only once, with the second
  // record already in place. It must still notice that the card is another one.
  dispatch(details.close());
  dispatch(details.show(setOf(second)));
  await expect.poll(() => read('.id-panel-details')).toContain('Parcel 11-114-17, Wrenford');
  // One widget and not two: that of the first card ended when its place was taken. The close
  // button then ends the other one at once.
  expect(Object.keys(activeWidgets)).toHaveLength(1);
  page.querySelector<HTMLElement>('#Close_detail1476734603150899000598202')!.click();
  expect(read('.id-panel-details')).toBe('');
  expect(Object.keys(activeWidgets)).toHaveLength(0);
});

test('an open card follows what comes from another device, and goes with its record', async () => {
  const record = await world.tappedParcel('11-114-18');
  const resource = Resource.getResource(record.getResourceName()!, 'MX')!;
  dispatch(details.show(setOf(record)));
  await expect.poll(() => read('.id-panel-details')).toContain('Owner');
  // The clone carries the same _QEL_ID, by which the open card can recognise the notice as one
  // about its own record.
  const changed = record.clone();
  changed.val('OWNER_NAME_1', 'Lovelace');
  resource.notify('recordChanged', [changed], 'Update', true);
  await expect.poll(() => read('.id-panel-details')).toContain('Lovelace');
  // The panel is empty in the same turn, and the toast tells the user why the card went away.
  resource.notify('recordChanged', [changed], 'Delete', true);
  expect(read('.id-panel-details')).toBe('');
  expect(document.querySelector('.toasts')?.textContent).toContain('Deleted on another device');
});

test('what is typed into a card is offered as soon as another card takes its place, unless it is stored', async () => {
  const template = '<h2>{{record.APN}}</h2><form><input name="OWNER_NAME_1"></form>';
  await world.putFile('Wrenford.Public/Cards/ParcelSummary.html', template);
  // Registers how an unfinished entry of the kind 'card' is opened again; the button in the bar
  // depends on it further down.
  await offerDrafts({ card: resumeCard } as any);
  const field = (place: string) =>
    vi.waitUntil(() => page.querySelector<HTMLInputElement>(`${place} .is-loaded input`));
  // True while at least one open form holds something that was typed and not stored.
  const isAskedAbout = () => openEntries.some(({ hasAny }) => hasAny);
  dispatch(details.show(setOf(await world.tappedParcel('11-114-18'))));
  await userEvent.fill(await field('.id-panel-details'), 'Stored');
  expect(isAskedAbout()).toBe(true);
  // The records come from the widgets that are open now. A change that covers them counts as
  // storing what was typed into their card, so closing it afterwards leaves nothing to offer.
  const shown = Object.values(activeWidgets).flatMap(({ recordSet }: any) => recordSet.toArray());
  changeAndClose(
    shown,
    () => {},
    () => {},
  );
  expect(isAskedAbout()).toBe(false);
  dispatch(details.close());

  // This time nothing is stored. The entry for 11-114-17 has to outlast its card and be offered
  // while 11-114-18 is in the panel.
  dispatch(details.show(setOf(await world.tappedParcel('11-114-17'))));
  await userEvent.fill(await field('.id-panel-details'), 'By the gate');
  dispatch(details.close());
  dispatch(details.show(setOf(await world.tappedParcel('11-114-18'))));
  await expect.poll(() => read('.unfinished-bar')).toContain('11-114-17: By the gate');
  page.querySelector<HTMLElement>('.unfinished-bar .is-main')!.click();
  // The panel is taken by the other parcel, so the entry comes back in a modal, and the offer goes
  // away once it is open.
  expect((await field('.reveal-modal.open')).value).toBe('By the gate');
  await expect.poll(() => read('.unfinished-bar')).toBe('');
  // Drafts outlive the card they were typed into, so they are thrown away here and not left to the
  // next test.
  await discardOpenDrafts();
});

test('a card without an answer says so and comes when there is one; a broken one names its file in the log', async () => {
  const record = await world.tappedParcel('11-114-18');
  // The note is an attribute and not text, so read() would not find it.
  const note = () => page.querySelector<HTMLElement>('.wrapper-flex')?.dataset.note ?? '';
  await world.control({ offline: true });
  dispatch(details.show(setOf(record)));
  await expect.poll(note).toContain('no connection');
  // No action is dispatched after this: the card that is already open has to ask again by itself.
  await world.control({ offline: false });
  await expect.poll(() => read('.id-panel-details')).toContain('Owner');

  dispatch(details.close());
  await world.putFile('Wrenford.Public/Transformers/Parcels_summary.xml', '<Transformer Version="2.0"/>');
  // Without this the answer from the first half could be used again, and the replaced file would
  // not be asked for.
  (await import('../foundation/connection/response-cache.ts')).responseCache.clearAll();
  dispatch(details.show(setOf(record)));
  await expect.poll(note).toContain('can’t be shown');
  // Joining the calls makes one string of all messages and their arguments, so it doesn't matter
  // which call named the file.
  expect(errors.mock.calls.join()).toContain('Transformers/Parcels_summary.xml');
});

test('a template that fails gives a card that says so, and names itself in the log', async () => {
  // The block is opened and never closed, so this template can't be turned into a card.
  await world.putFile('Wrenford.Public/Cards/ParcelSummary.html', '<p>{{#each record}}</p>');
  dispatch(details.show(setOf(await world.tappedParcel('11-114-18'))));
  await expect.poll(() => read('.wrapper-flex')).toContain('This can’t be shown right now.');
  expect(errors.mock.calls.join()).toContain('Cards/ParcelSummary.html');
});

test('the author of a card hears of names that no record can have, and of no others', async () => {
  const file = 'Wrenford.Public/Cards/ParcelSummary.binding.xml';
  // The real binding is fetched and changed in one place, so that everything else about the card
  // still works. TOTAL is a name without a field; OWNER_NAME_2 is a field and must not be
  // complained about.
  const binding = await (await fetch(world.address('GetFile.aspx', { file, outputFormat: 'string' }))).text();
  await world.putFile(
    file,
    binding.replace("val('TOTAL_VALUE')", "val('TOTAL') + record.val('OWNER_NAME_2')"),
  );
  const text = '<p>{{record.SITE_ADR}}{{record.OWNER_NAME_2}}{{#each commands}}{{record.APN}}{{/each}}</p>';
  await world.putFile('Wrenford.Public/Cards/ParcelSummary.html', text);
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The fields of the resource are loaded first, so that names can be compared with them when the
  // card is drawn.
  await new Promise((done) => Resource.getResource(PARCELS, 'MX')!.loadResourceMetadata(done));
  dispatch(details.show(setOf(await world.tappedParcel('11-114-18'))));
  await expect.poll(() => warnings.mock.calls.join()).toContain('has no field "SITE_ADR"');
  expect(errors.mock.calls.join()).toContain(
    '"record.APN" leads to nothing. There it is called "@root.record.APN".',
  );
  expect(warnings.mock.calls.join()).toContain('has no field "TOTAL". "TOTAL_PRICE" is calculated as if');
  // Stands last on purpose: by now the expected messages have come, so the absence of this name
  // means something.
  expect(`${warnings.mock.calls} ${errors.mock.calls}`).not.toContain('OWNER_NAME_2');
});

test('of several lists and the legend, only the newest is in reach', () => {
  // Gives one value for each open list, in the order of the page, where Site stands before
  // Property. After both are shown, [true, false] therefore means that Site, the newer one, is
  // free and Property is covered.
  const inReach = () =>
    [...page.querySelectorAll('.panel.on-right')].map((panel) => !panel.matches('.is-covered'));
  dispatch(lists.show(new RecordSet(['_QEL_ID']), 'MX', 'Property', {}));
  dispatch(lists.show(new RecordSet(['_QEL_ID']), 'MX', 'Site', {}));
  expect(inReach()).toEqual([true, false]);
  dispatch(legend.show());
  expect(inReach()).toEqual([false, false]);
  // Showing Property again makes it the newest, although it was open already, and closes the
  // legend that lay over both.
  dispatch(lists.show(new RecordSet(['_QEL_ID']), 'MX', 'Property', {}));
  expect(inReach()).toEqual([false, true]);
  expect(StoreManager.get('QEL.OVV.LegendPanel.isShown')).toBeFalsy();
  // Its records didn't come.
  dispatch(legend.show());
  dispatch(lists.show(undefined as any, 'MX', 'Site', {}));
  // A list without records doesn't count as newly opened, so the legend stays.
  expect(StoreManager.get('QEL.OVV.LegendPanel.isShown')).toBe(true);
  dispatch(legend.close());
  // One value and not two: the Site list went when it got no records, and Property is free again
  // now that the legend is closed.
  expect(inReach()).toEqual([true]);
});

// In the second round the card of 11-114-17 is still on its way when the list opens. The list has
// to be placed over it at once, not only when the card is drawn.
test('a list lies over the card that it was opened from, also while the one of another card is awaited', async () => {
  for (const parcel of ['11-114-18', '11-114-17']) {
    dispatch(details.close());
    dispatch(details.show(setOf(await world.tappedParcel(parcel))));
    dispatch(lists.show(new RecordSet(['_QEL_ID']), 'MX', 'Property', { isWaiting: true }));
    expect(page.querySelector('.is-over-card')).not.toBeNull();
  }
});

test('a wrapped command closes the lists that were there, and not the one that it opens', async () => {
  const setup = { ClassName: 'Qel.Cookbook.Commands.ShowListCommand', ResourceName: '$(USER)/Sites' };
  dispatch(lists.show(new RecordSet(['_QEL_ID']), 'MX', 'Property', {}));
  // The wrapper takes the inner command from ClassName and passes the other parameters on to it.
  // Property was open before and closes; Site is opened by the command itself and has to stay.
  run('Qel.Cookbook.Commands.SidePanelCommandWrapper', { ...setup, ListId: 'Site' });
  await expect.poll(() => read('.view-sites .card_list-item')).not.toBe('');
  expect(Object.keys(StoreManager.get('QEL.OVV.SidePanel.panels')!)).toEqual(['Site']);
});

// Both lists use the id Site, so the same panel gets other records of another resource. Each text
// belongs to the cards of one resource, so cards left over from the first would fail the second
// round.
test('a list that takes the place of another one draws its own records', async () => {
  for (const [name, text] of [
    ['Sites', 'Show on map'],
    ['Contacts', 'Call'],
  ]) {
    run('Qel.Cookbook.Commands.ShowListCommand', { ResourceName: `$(USER)/${name}`, ListId: 'Site' });
    await expect.poll(() => page.querySelector('.view-sites .card_list-item')?.textContent).toContain(text);
  }
});

test('a command lists records at the side; a card opened from there hides the list, and gives it back', async () => {
  const options = { title: 'My sites', defaultTitle: 'No sites yet' };
  // ListOptions may be a JSON string, as here, or an object, as in the test of the awaited list.
  run('Qel.Cookbook.Commands.ShowListCommand', {
    ResourceName: '$(USER)/Sites',
    ListId: 'Site',
    ListOptions: JSON.stringify(options),
  });
  await expect.poll(() => page.querySelectorAll('.card_list-item .card_list-title').length).toBe(18);
  expect(read('.card-section.bg-light')).toBe('My sites');

  const map = await sampleMap();
  // The map has to be registered before a command that moves it is run.
  world.registry.addObject('map', map as any);
  const panel = page.querySelector('.panel.on-right')!;
  // The option makes checkVisibility count visibility: hidden as well; by default it would call
  // such a panel visible.
  const isVisible = () => panel.checkVisibility({ visibilityProperty: true });
  const site = StoreManager.get('QEL.OVV.SidePanel.panels')!.Site.recordSet.getByIndex(0)!;
  // The list is only hidden, not closed: its element stays in the page and shows again below.
  run('Qel.Cookbook.Commands.PropertyDetailCommand', {}, setOf(site));
  expect(isVisible()).toBe(false);
  const over = setOf(await world.tappedParcel('11-114-18'));
  // A second list, opened from the card, lies over it and is visible while the first one stays
  // hidden. Once the card and this list are closed, the first is back.
  dispatch(lists.show(over, 'MX', 'Property', {}));
  expect(page.querySelector('.is-over-card')!.checkVisibility({ visibilityProperty: true })).toBe(true);
  dispatch(details.close());
  dispatch(lists.close('Property'));
  expect(isVisible()).toBe(true);

  run('Qel.Toolkit.Commands.ShowOnMapCommand', {}, setOf(site));
  expect(page.querySelector('.panel.on-right')).toBeNull();
  // The corner of the bounds stands for the site, which works because its geometry is small. Two
  // digits allow a difference of less than 0.005 degrees.
  const { xMin, yMin } = site.val('GEOMETRY').getBounds();
  expect([map.getCenter().longitude, map.getCenter().latitude]).toEqual([
    expect.closeTo(xMin, 2),
    expect.closeTo(yMin, 2),
  ]);
  await expect.poll(() => read('.id-panel-details')).toContain('visit');
  removeMap(map);
});

test('an open list follows what is entered, changed and deleted elsewhere; an unfolded card stays open', async () => {
  const resource = Resource.getResource('Wrenford.ida/Contacts', 'MX')!;
  run('Qel.Cookbook.Commands.ShowListCommand', { ResourceName: resource.resourceName, ListId: 'Site' });
  // Only items that hold a drawn card count; an item whose card isn't made yet has no
  // .wrapper-flex.
  const cards = () => page.querySelectorAll<HTMLElement>('.card_list-item:has(> .wrapper-flex)');
  await expect.poll(() => cards()[1]?.querySelector('.is-collapsed')).toBeTruthy();
  const { recordSet } = StoreManager.get('QEL.OVV.SidePanel.panels')!.Site;
  const count = recordSet.getCount();
  const second = recordSet.getByIndex(1)!;
  // Unfolds the card by hand. The update below must change its text without folding it again.
  cards()[1].querySelector('.is-collapsed')!.classList.remove('is-collapsed');
  const changed = second.clone();
  changed.val('SURNAME', 'Newname');
  resource.recordChanged._notify({ records: [changed, second], action: 'Update' });
  await expect.poll(() => cards()[1].textContent).toContain('Newname');
  expect(cards()[1].querySelector('.is-collapsed')).toBeNull();

  const entered = second.clone();
  // With its own _QEL_ID the clone counts as another record and not as a change of the second one.
  entered.val('_QEL_ID', 'entered');
  entered.val('SURNAME', 'Firsthand');
  resource.recordChanged._notify({ records: [entered], action: 'Insert' });
  await expect.poll(() => cards()[0].textContent).toContain('Firsthand');
  // The entered record went to the top, so the changed one moved from place 1 to place 2.
  expect(cards()[2].textContent).toContain('Newname');
  resource.recordChanged._notify({ records: [entered], action: 'Delete' });
  await expect.poll(() => cards().length).toBe(count);

  // By somebody else, several at once.
  const [first, renamed] = recordSet.toArray().map((record: Record) => record.clone());
  renamed.val('SURNAME', 'Latername');
  resource.notify('recordChanged', [first, renamed], 'Update', true);
  await expect.poll(() => cards()[1].textContent).toContain('Latername');
  resource.notify('recordChanged', [first], 'Delete', true);
  await expect.poll(() => cards().length).toBe(count - 1);
  // The session 9 and the numbers 1 and 2 make up the ids 9_1 and 9_2 that the notice uses below.
  const news = ['1', '2'].map((_RECSEQ) => ({
    _SESSIONID: '9',
    _RECSEQ,
    SURNAME: `Elsewhere${_RECSEQ}`,
  }));
  for (const values of news)
    await world.control({ change: { resource: resource.resourceName, action: 'Insert', values } });
  // These are clones of the renamed record and still carry its surname. 'Elsewhere2' can therefore
  // reach the page only if the list asks the service.
  const inserted = news.map(({ _RECSEQ }) => {
    const record = renamed.clone();
    record.val('_QEL_ID', `9_${_RECSEQ}`);
    return record;
  });
  // The line is weak when they come: a list asks twice, and then waits for a better one.
  await world.control({ fail: { page: 'GetQuery.aspx', status: 502, times: 2 } });
  resource.notify('recordChanged', inserted, 'Insert', true);
  // Each poll also sets off the waiting requests, so the test needn't sit out the pause before the
  // next try.
  const pageText = () => {
    retryAll();
    return page.textContent;
  };
  await expect.poll(pageText).toContain('Elsewhere2');
  // Nothing is left of the two failures, so the list did run into both of them before it got its
  // answer.
  expect((await world.state()).fail).toEqual([]);
  // The service still has the one that is gone here.
  expect(cards()).toHaveLength(count + 2);
});

test('an empty list says what would stand there; without an answer no list opens', async () => {
  dispatch(
    lists.show(new RecordSet(['_QEL_ID']), 'MX', 'Site', { title: 'My sites', defaultTitle: 'None yet' }),
  );
  expect(read('.empty-list')).toBe('My sites None yet');
  dispatch(lists.closeAll());
  await world.control({ offline: true });
  run('Qel.Cookbook.Commands.ShowListCommand', { ResourceName: '$(USER)/Sites', ListId: 'Site' });
  // The toast marks the moment when the command has given up; only then does the missing panel
  // prove something.
  await expect.poll(() => document.querySelector('.toasts')?.textContent).toContain('There was no answer');
  expect(page.querySelector('.panel.on-right')).toBeNull();
});

test('a list opens with its title before the answer comes; closed meanwhile, it stays closed', async () => {
  await world.control({ delay: 300 });
  const params = { ResourceName: '$(USER)/Sites', ListId: 'Site', ListOptions: { title: 'My sites' } };
  // The title is read in the same turn, while the answer is still held back for 300 ms.
  run('Qel.Cookbook.Commands.ShowListCommand', params);
  expect(read('.card-section.bg-light')).toBe('My sites');
  dispatch(lists.closeAll());
  // An absence can't be polled for, so this waits well beyond the delay to give a late answer the
  // chance to open the list again.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(page.querySelector('.panel.on-right')).toBeNull();
});

// No records and twelve are the two ends: the panel must neither shrink around an empty list nor
// grow with a full one.
test.each([0, 12])(
  'a panel whose list was awaited keeps its height, and so its buttons, when %i records come',
  async (count) => {
    const record = await world.tappedParcel('11-114-18');
    const records = Array.from({ length: count }, (_, index) => {
      const copy = record.clone();
      copy.val('_QEL_ID', `copy${index}`);
      return copy;
    });
    dispatch(lists.show(new RecordSet(['_QEL_ID']), 'MX', 'Property', { isWaiting: true }));
    const panel = page.querySelector<HTMLElement>('.panel.on-right')!;
    // Measured while the list is still waiting; this is the height that has to last.
    const height = panel.offsetHeight;
    await new Promise((resolve) => setTimeout(resolve, 600));
    dispatch(lists.show(setOf(...records), 'MX', 'Property', {}));
    // The height is compared only when the panel is no longer busy. Before that it would be
    // compared with itself.
    await expect.poll(() => panel.querySelector('[aria-busy="true"]')).toBeNull();
    expect(panel.offsetHeight).toBe(height);
  },
);

test('of two thousand records only those near by are made into cards', async () => {
  const record = await world.tappedParcel('11-114-18');
  const many = Array.from({ length: 2000 }, (_, index) => {
    const copy = record.clone();
    copy.val('_QEL_ID', `copy${index}`);
    return copy;
  });
  // Gives the page the size of the window, so that the list scrolls inside it and most of its
  // places are far from view.
  page.style.cssText = 'position: fixed; inset: 0';
  dispatch(lists.show(setOf(...many), 'MX', 'Property', {}));
  await expect.poll(() => page.querySelectorAll('.card_list-title').length).toBeGreaterThan(9);
  const places = page.querySelectorAll('.view-sites > .card_list-block > .card_list > .card_list-item');
  // Every record has its place, which keeps the scroll length right, but fewer than 200 of the
  // 2000 places hold a card. The last one gets its card when it is scrolled to.
  expect(places).toHaveLength(2000);
  expect(page.querySelectorAll('.card_list-title').length).toBeLessThan(200);
  places[1999].scrollIntoView();
  await expect.poll(() => places[1999].querySelector('.card_list-title')).not.toBeNull();
});

test('a record shows in a modal, whose cards end with it', async () => {
  const record = await world.tappedParcel('11-114-18');
  const command = createCommand('Qel.Toolkit.Commands.ShowInSurfaceCommand', {
    SurfaceName: 'summary',
    SurfaceType: 'Modal',
    Options: '{"title": "Parcel"}',
  })! as any;
  // The command is kept in a variable here, because its two events have to be listened to before
  // it runs.
  const [executed, closed] = [vi.fn(), vi.fn()];
  command.commandExecuted.addCallback(executed);
  command.surfaceClosed.addCallback(closed);
  command.exec(setOf(record));
  await expect.poll(() => read('.reveal-modal')).toMatch(/^Parcel .+Owner/);
  expect(executed).toHaveBeenCalledExactlyOnceWith({ self: command, executed: true }, expect.anything());

  const former = page.querySelector('.reveal-modal')!;
  run('Qel.Cookbook.Commands.ShowInformationCommand', { Message: 'The gate <b>code</b> has changed.' });
  // The message is shown as plain text, so its tags are visible and don't take effect.
  await expect.poll(() => read('.reveal-modal.open')).toContain('The gate <b>code</b> has changed.');
  expect(former.isConnected).toBe(false);
  // Being replaced by another modal counts as closing, and the command is told of it once.
  expect(closed).toHaveBeenCalledOnce();

  // A wrapper whose inner class doesn't exist leaves the modal open; with one that exists it
  // closes the modal.
  run('Qel.Cookbook.Commands.ModalCommandWrapper', { ClassName: 'Qel.Nobody' });
  expect(page.querySelector('.reveal-modal.open')).not.toBeNull();
  run('Qel.Cookbook.Commands.ModalCommandWrapper', {
    ClassName: 'Qel.Cookbook.Commands.ToggleLegendCommand',
  });
  expect(page.querySelector('.reveal-modal.open')).toBeNull();

  command.exec(setOf(record));
  await expect.poll(() => read('.reveal-modal.open')).toContain('Owner');
  // ShowListCommand closes the modal without a wrapper, and before its records have come.
  run('Qel.Cookbook.Commands.ShowListCommand', { ResourceName: '$(USER)/Sites', ListId: 'Site' });
  expect(page.querySelector('.reveal-modal.open')).toBeNull();
});

test('a command of a card closes the modal around it, also one that never tells that it is done', async () => {
  await world.putFile(
    'Wrenford.Public/Cards/ParcelSummary.binding.xml',
    `<Widget><Template>$(PRODUCTION)/Cards/ParcelSummary.html</Template>
      <Command ID="legend" Class="Qel.Cookbook.Commands.ToggleLegendCommand" Label="Layers">
        <Parameter Name="CloseWindow" Value="true"/>
      </Command></Widget>`,
  );
  const params = { SurfaceName: 'summary', SurfaceType: 'modal' };
  run('Qel.Toolkit.Commands.ShowInSurfaceCommand', params, setOf(await world.tappedParcel('11-114-18')));
  await expect.poll(() => read('.reveal-modal.open')).toContain('Layers');
  // The id in the page starts with the ID from the binding and may go on after it, hence the ^= in
  // the selector.
  page.querySelector<HTMLElement>('.reveal-modal.open [id^=legend]')!.click();
  expect(page.querySelector('.reveal-modal.open')).toBeNull();
  expect(StoreManager.get('QEL.OVV.LegendPanel')!.isShown).toBe(true);
});

test('a form on a record of a list changes nothing until it is saved, and outlives what else opens', async () => {
  const resource = Resource.getResource('Wrenford.ida/Contacts', 'MX')!;
  await openVersion();
  await offerDrafts({ card: resumeCard } as any);
  run('Qel.Cookbook.Commands.ShowListCommand', { ResourceName: resource.resourceName, ListId: 'Site' });
  const card = () => page.querySelector<HTMLElement>('.card_list-item:has(> .wrapper-flex)');
  const change = () => card()?.querySelector<HTMLElement>('[id^=contactChange]');
  await vi.waitUntil(change);
  const contact = StoreManager.get('QEL.OVV.SidePanel.panels')!.Site.recordSet.getByIndex(0)!;
  // Looks only into the open modal, which matters below when two forms for the same contact exist.
  const field = () => vi.waitUntil(() => page.querySelector<HTMLInputElement>('.open [name=CELLNUMBER]'));
  const press = (selector: string) =>
    page.querySelector<HTMLElement>(`.reveal-modal.open ${selector}`)!.click();
  const former = contact.val('CELLNUMBER');

  change()!.click();
  await userEvent.fill(await field(), 'thrown away');
  press('[id^=close_button_]');
  // Something was typed, so closing asks first. The question is there in the same turn, and its
  // is-danger button throws the entry away.
  document.querySelector<HTMLElement>('dialog[open] .is-danger')!.click();
  await expect.poll(() => page.querySelector('.reveal-modal')).toBeNull();
  expect(contact.val('CELLNUMBER')).toBe(former);

  // Twice the same record, of which the first form is being filled in.
  const params = {
    ...{ SurfaceName: 'ChangeContact', SurfaceType: 'modal', ResourceName: resource.resourceName },
    ...{ KeyFields: '_QEL_ID', KeyValues: contact.val('_QEL_ID'), Fields: '*' },
  };
  run('Qel.Toolkit.Commands.ShowInSurfaceCommand', params);
  await userEvent.fill(await field(), '0172');
  run('Qel.Toolkit.Commands.ShowInSurfaceCommand', params);
  // The first form isn't replaced, unlike a modal in which nothing was typed: it waits beneath the
  // second.
  await expect.poll(() => page.querySelectorAll('.reveal-modal').length).toBe(2);
  // The second form starts from the stored value and knows nothing of what was typed into the
  // first. It closes without a question, and '0172' is back.
  expect((await field()).value).toBe(former);
  press('[id^=close_button_]');
  await expect.poll(async () => (await field()).value).toBe('0172');

  run('Qel.Cookbook.Commands.ModalCommandWrapper', {
    ClassName: 'Qel.Cookbook.Commands.ToggleLegendCommand',
  });
  // The wrapper closes the form around a half-made entry, which then has to be offered in the bar.
  await expect.poll(() => read('.unfinished-bar')).toContain('0172');
  page.querySelector<HTMLElement>('.unfinished-bar .is-main')!.click();
  expect((await field()).value).toBe('0172');
  press('[id^=saveContact]');
  await expect.poll(() => page.querySelector('.reveal-modal')).toBeNull();
  await expect.poll(() => card()!.textContent).toContain('0172');
  expect(read('.unfinished-bar')).toBe('');
  await expect
    .poll(async () => (await world.state()).transactions.at(-1)?.xml)
    .toContain('CELLNUMBER="0172"');
  // The form was loaded with all fields, yet only the changed one is sent, so a surname changed
  // elsewhere meanwhile isn't overwritten.
  expect((await world.state()).transactions.at(-1).xml).not.toContain('SURNAME');
  await discardOpenDrafts();
});

test('a modal for a record that is not there says so; a card keeps what was known of it', async () => {
  run('Qel.Toolkit.Commands.ShowInSurfaceCommand', {
    ...{ SurfaceName: 'summary', SurfaceType: 'modal', ResourceName: PARCELS },
    ...{ KeyFields: 'APN', KeyValues: 'none' },
  });
  await expect.poll(() => read('.reveal-modal.open')).toContain('There is no such record.');

  const gone = await world.tappedParcel('11-114-18');
  // With this id the service finds no record, but the values already in it are enough for the
  // heading. The card shows them together with the note.
  gone.val('_QEL_ID', 'gone');
  dispatch(details.show(setOf(gone)));
  await expect.poll(() => read('.id-panel-details')).toMatch(/Parcel 11-114-18.+has no more about this/);
});

test('a modal that waits for its contents says so; closed meanwhile, it leaves nothing behind', async () => {
  const record = await world.tappedParcel('11-114-18');
  const command = createCommand('Qel.Toolkit.Commands.ShowInSurfaceCommand', {
    SurfaceName: 'summary',
    SurfaceType: 'modal',
  })! as any;
  const executed = vi.fn();
  // Passes on the flag alone, so that the calls can be compared with [[false]]: told once, and not
  // shown.
  command.commandExecuted.addCallback(({ executed: isShown }: any) => executed(isShown));
  // The pattern fits every address, so whatever the modal asks for is held until letGo, which
  // comes after it was closed.
  const contents = holdRequests(/./);
  command.exec(setOf(record));
  await expect.poll(() => read('.reveal-modal.open')).toContain('Loading...');
  page.querySelector<HTMLElement>('[id^=close_button_]')!.click();
  contents.letGo();
  await expect.poll(() => executed.mock.calls).toEqual([[false]]);
  expect(Object.keys(activeWidgets)).toHaveLength(0);
});

test('a list is ordered by numbers, whatever spells them', () => {
  // Numbers and strings are mixed on purpose. Compared as text, 10 would come before 2; as numbers
  // the order is '', 2, '9', 10, with the empty value first.
  const records = [10, '9', '', 2].map((value, index) => {
    const record = new Record('_QEL_ID', 'List');
    record.val('_QEL_ID', index);
    record.val('RANK', value);
    return record;
  });
  const given = setOf(...records);
  // Without a field to order by, the very same set comes back and not a copy.
  expect(orderRecords(given, '')).toBe(given);
  const ranks = orderRecords(given, 'RANK')!
    .toArray()
    .map((record) => record.val('RANK'));
  expect(ranks).toEqual(['', 2, '9', 10]);
});
