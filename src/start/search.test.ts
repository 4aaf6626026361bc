/*
 * Drives the started app in a browser: letters go into the search box, and the tests read the
 * suggestions, the toasts, the request log of the data service and the record in the detail panel.
 * One world is opened and the app is started once for all tests, so cards, lists and the map carry
 * over from one test to the next. The search file is held back from before the start until the
 * first test lets it go, so that test has to stay first. Tests that need an empty panel close it
 * themselves.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { type HeldRequests, holdRequests } from '../../testing/held-requests.ts';
import { keepDataOnService } from '../../testing/service-alone.ts';
import { createCommand } from '../commands/base/create-command.ts';
import { resolveName } from '../foundation/names/names.ts';
import { dispatch, StoreManager } from '../foundation/store/store-manager.ts';
import { workflowPanelActions } from '../panels/state/actions.ts';
import { WorkflowPanelSurface } from '../panels/surfaces.ts';
import { RecordSet } from '../records/record-set.ts';
import * as details from '../state/branches/detail-panel.ts';
import * as lists from '../state/branches/side-panel.ts';
import { startApp } from './entry.ts';
import { settings } from './settings.ts';

/** The road from a few typed letters to the open card, against the data service. */
let world: TestWorld;
/**
 * Holds the requests for the search file from before the start; the first test releases them, and
 * the searches after it rely on that.
 */
let searchFile: HeldRequests;

/** The user's map names a search file that lies in none of the archives that the start brings. */
async function keepSearchFileApart(): Promise<void> {
  // Both helpers go through the data service, so the app finds the changed files as it would find
  // a user's own.
  const read = async (file: string) => (await fetch(world.address('GetFile.aspx', { file }))).text();
  const write = (file: string, data: string) => world.ask('PutFile.aspx', { file, data });
  const map = 'Vantu/MapCompositions/Home.mc.v2.xml';
  await write('Wrenford.Apart/Search.xml', await read('Wrenford.Public.Config/Search.xml'));
  const composition = await read(`Wrenford.Public.${map}`);
  // The public map is copied under the user's name with one path exchanged. The pattern is a plain
  // string, so the dollar sign and the dots are taken literally, and the first place that matches
  // is replaced.
  await write(
    `Wrenford.ida.${map}`,
    composition.replace('$(PRODUCTION).Config/Search.xml', 'Wrenford.Apart/Search.xml'),
  );
}

// The order counts: the files, the addresses, the root element and the hold all have to be there
// before startApp(), which begins to read at once.
beforeAll(async () => {
  world = await openWorld();
  await keepDataOnService(world);
  await keepSearchFileApart();
  // Keeps what stands before the question mark, the bare address of the service.
  const [address] = world.address('').split('?');
  // Writes into the shared settings object instead of replacing it, since other modules hold the
  // same one.
  Object.assign(settings, { serviceAddress: address, dataCentreAddress: address });
  document.body.innerHTML = '<div id="root"></div>';
  searchFile = holdRequests(/Search\.xml/);
  await startApp();
});

/**
 * Looked up anew at each call, as are the lines, so no test holds on to an element that has been
 * drawn again.
 */
const box = () => document.getElementById('search-bar-input') as HTMLInputElement;
/**
 * A collapsed list counts as empty, even while its old lines are still in the document.
 */
const lines = () => [...document.querySelectorAll<HTMLElement>('#locateList:not(.is-collapsed) li')];
/**
 * The first record of the open card; undefined when the detail panel has no record set.
 */
const shown = () => StoreManager.get('QEL.OVV.DetailPanel.recordSet')?.getByIndex(0);
const requestsOf = async (page: string) =>
  (await world.state()).requests.filter((request: any) => request.page.includes(page));

/**
 * Clears first, so the text replaces what an earlier test left in the box. Key names in braces,
 * such as {Enter}, are pressed and not written.
 */
async function type(text: string): Promise<void> {
  await userEvent.clear(box());
  await userEvent.type(box(), text);
}

// Some tests end with a delay or a failure still set on the service, and one that stops halfway
// can leave the box on parcel numbers. Open cards and lists are not closed here.
beforeEach(async () => {
  await world.control({ mend: true });
  document.getElementById('addres-locate')!.click();
  box().blur();
});

test('an address that is entered before the search file has come opens its parcel too', async () => {
  // Makes sure that the start has asked for the file and that the request is being held; otherwise
  // the rest would say nothing about an early search.
  expect(searchFile.addresses).not.toEqual([]);
  box().focus();
  // Set directly and not typed, so Enter is the one thing that starts a question here.
  box().value = '147 Hazel Street';
  await userEvent.keyboard('{Enter}');
  expect(box().getAttribute('aria-busy')).toBe('true');
  searchFile.letGo();
  await vi.waitFor(() => expect(shown()?.getResourceName()).toBe('Wrenford.Public.Property/Parcels'));
  expect(shown()!.val('_QEL_ID')).toBeTruthy();
});

test.each([
  ['Enter', () => userEvent.keyboard('{Enter}')],
  ['the search button', () => userEvent.click(document.getElementById('search-bar-button')!)],
])(
  'a few letters of an address, and %s: the first suggestion opens its parcel, whatever the typed text leads to',
  async (_name, enter) => {
    // The log may already hold searches of earlier tests, so the check below compares with this
    // count.
    const before = (await requestsOf('locate.ashx')).length;
    await type('12 ha');
    await vi.waitFor(() => expect(lines().length).toBeGreaterThan(3));
    // Read before the search is entered, because the list is closed by then.
    const [first] = lines().map((line) => line.textContent!);
    await enter();
    expect([box().value, lines().length, document.activeElement === box()]).toEqual([first, 0, false]);
    await vi.waitFor(() => expect(shown()?.getResourceName()).toBe('Wrenford.Public.Property/Parcels'));
    expect(document.querySelector('.search-news')?.textContent).toBe(`The card of ${first} is open.`);
    expect(await requestsOf('locate.ashx')).toHaveLength(before + 1);
    // Leaves time for a further answer to replace the card; the record is read after this, so a
    // wrong replacement would show in the address.
    await new Promise((resolve) => setTimeout(resolve, 300));
    const datasource = 'Wrenford.Public.Property/Parcels';
    const keyValue = shown()!.val('_QEL_ID');
    // Asks the service itself for the row behind the card, so the suggestion is compared with the
    // stored address and not with what the app displays.
    const parcel = await world.ask('GetByKey.aspx', { datasource, keyName: '_QEL_ID', keyValue });
    const { SITE_ADDR, SITE_CITY } = parcel.Response.Results.Data.Row;
    expect(first).toBe(`${SITE_ADDR}, ${SITE_CITY}`);
  },
);

test('a chosen line opens too; each keystroke asks once', async () => {
  await type('12 ha');
  await vi.waitFor(() => expect(lines().length).toBeGreaterThan(1));
  await userEvent.type(box(), 'r');
  // Looks for the exact text: the added "r" turns "12 ha" into "12 har", and that question may go
  // out once.
  const questions = async () =>
    (await requestsOf('addressautocomplete')).filter(({ params }: any) => params.addr === '12 har');
  await vi.waitFor(async () => expect(await questions()).toHaveLength(1));
  // The lines for "12 ha" may still stand here, so the choice waits until each line fits the
  // longer text.
  await vi.waitFor(() => expect(lines().every((line) => / Har/.test(line.textContent!))).toBe(true));
  const text = lines()[1].textContent;
  await userEvent.click(lines()[1].firstElementChild!);
  expect(box().value).toBe(text);
  await vi.waitFor(() => expect(shown()).toBeTruthy());
});

test('a parcel number and an owner lead to the property', async () => {
  await userEvent.click(box());
  await userEvent.click(document.getElementById('apn-locate')!);
  expect(box().placeholder).toBe('Enter APN');
  // Typed without dashes, the number still has to find the parcel that is stored as 11-100-01.
  await type('1110001{Enter}');
  await vi.waitFor(() => expect(shown()?.val('APN')).toBe('11-100-01'));
  expect(shown()!.getResourceName()).toBe('Wrenford.Public.Property/Parcels');

  document.getElementById('addres-locate')!.click();
  await type('owner: ell{Enter}');
  await vi.waitFor(() => expect(shown()?.val('OWNER_NAME_1')).toMatch(/^Ell/));
  expect(shown()!.getResourceName()).toBe('Wrenford.Public.Property/Parcels');
  // Unlike a search that opens a card at once, this one leaves a list to choose from, and the
  // search button has to bring the list again.
  await type('nearby: ell{Enter}');
  await vi.waitFor(() => expect(lines().length).toBeGreaterThan(1));
  await userEvent.click(document.getElementById('search-bar-button')!);
  await vi.waitFor(() => expect(lines().length).toBeGreaterThan(1));
  const name = lines()[1].textContent;
  await userEvent.click(lines()[1].firstElementChild!);
  // The card of the owner search may still be open, so waiting for just any record would end too
  // soon; the name has to change to the chosen one.
  const nameOnCard = () => document.querySelector('.id-panel-details .id-summary-name')?.textContent;
  await vi.waitFor(() => expect(nameOnCard()).toBe(name));
  expect(shown()!.getResourceName()).toBe('Wrenford.Public.Property/Parcels');
});

test('on a slow line the newest question wins, whichever is answered last', async () => {
  const answered = vi.fn();
  const { Address } = resolveName('Qel.Toolkit.Commands.Locate' as string)!;
  Address.addCallback('locateCompleted', answered);
  // Four seconds apply to the address question, none to the parcel number after it, so the older
  // answer comes last. The card is checked before and after that.
  await world.control({ delay: 4000 });
  await type('Heron Street{Enter}');
  await vi.waitFor(async () => expect(await requestsOf('locate.ashx')).not.toEqual([]));
  await world.control({ delay: 0 });
  await type('apn: 11-100-01{Enter}');
  await vi.waitFor(() => expect(shown()?.val('APN')).toBe('11-100-01'));
  await vi.waitFor(() => expect(answered).toHaveBeenCalled());
  // The command object is shared with the whole app, so the callback must not outlive this test.
  Address.removeCallback(answered);
  expect(shown()?.val('APN')).toBe('11-100-01');
});

test.each([
  ['a search', '147 Hazel Street{Enter}'],
  ['suggestions', '147 ha'],
])('a late answer to %s covers no list that was opened since', async (_question, typed) => {
  // A card left by an earlier test would make shown() answer with a record and spoil the check
  // below.
  dispatch(details.close());
  await world.control({ delay: 1000 });
  await type(typed);
  createCommand('Qel.Cookbook.Commands.ShowListCommand', {
    ResourceName: '$(USER)/Sites',
    ListId: 'Site',
  })!.exec();
  await vi.waitFor(() => expect(document.querySelector('.view-sites .card_list-title')).toBeTruthy());
  // Checked as soon as the list is there: a box that is no longer busy shows that the question was
  // given up, not that its answer is still on the way.
  expect([shown(), lines().length, box().getAttribute('aria-busy')]).toEqual([undefined, 0, 'false']);
  dispatch(lists.closeAll());
});

test('a late answer moves no map under the step of a workflow that was begun since', async () => {
  const map = resolveName('Qel.CommandContext' as string).map;
  const centre = () => map.getCenter().latitude;
  dispatch(details.close());
  await type('apn: 11-100-01{Enter}');
  await vi.waitFor(() => expect(shown()).toBeTruthy());
  dispatch(details.close());
  // Taken just before the slow question, so any movement after it counts.
  const before = centre();
  await world.control({ delay: 600 });
  await type('147 Hazel Street{Enter}');
  const step = new WorkflowPanelSurface({ id: 'step' });
  step.render(document.createElement('form'), () => step.show());
  // Well beyond the delay of 600 ms, so the late answer has had its time.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect([shown(), centre(), box().getAttribute('aria-busy')]).toEqual([undefined, before, 'false']);
  // What comes late for something that was open before is no other work.
  const showList = (id: string, isWaiting: boolean) =>
    dispatch(lists.show(new RecordSet(['_QEL_ID']), 'MX', id, { isWaiting }));
  // From here to the wait below nothing is awaited, so no answer can come in between. Both lists
  // are open before the search; filling one and adding a title to the step afterwards must not
  // stop it.
  for (const id of ['Site', 'Contact']) showList(id, true);
  box().value = '147 Hazel Street';
  document.getElementById('search-bar-button')!.click();
  dispatch(workflowPanelActions.addTitle('step', 'A part that comes late'));
  showList('Site', false);
  await vi.waitFor(() => expect(shown()).toBeTruthy(), 10_000);
  step.remove();
  dispatch(lists.closeAll());
});

test.each([
  ['nothing', 'qwertz', {}, 'Nothing found'],
  ['a failure', 'qwertz', { fail: { page: 'locate.ashx' } }, 'Search failed'],
  ['no network', 'qwertz', { offline: true }, 'No network'],
  ['no network for an owner', 'owner: ell', { offline: true }, 'No network'],
])('%s is told in words, and the text stays', async (_what, text, trouble, words) => {
  // Removes messages of earlier tests, so the words found below belong to this search.
  document.querySelector('.toasts')?.replaceChildren();
  await type(text);
  // The trouble begins between typing and Enter, so it meets the search itself.
  await world.control(trouble);
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(document.querySelector('.toasts')?.textContent).toContain(words));
  expect(box().value).toBe(text);
  expect(shown()).toBeFalsy();
});

test('a touch into the box takes the former text along; a name that nobody has leads to the closest, and says so', async () => {
  await type('oak street');
  box().blur();
  // No clearing here, unlike in type(): the click alone must make "fenn" replace "oak street".
  await userEvent.click(box());
  await userEvent.keyboard('fenn');
  expect(box().value).toBe('fenn');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() =>
    expect(document.querySelector('.toasts')?.textContent).toMatch(/no “fenn”.*“owner:”/),
  );
  await userEvent.click(box());
  expect(document.querySelector('.toasts')?.textContent).not.toContain('fenn');
  await userEvent.keyboard('qwertz');
  // Reads the whole list element, since this is a notice and not a suggestion to choose.
  await vi.waitFor(() =>
    expect(document.getElementById('locateList')!.textContent).toBe('No address begins like this.'),
  );
});

test('on a phone on its side, where the bar is wider while somebody types, what stands beside the box takes a touch', async () => {
  dispatch(details.close());
  await page.viewport(844, 390);
  await type('12 ha');
  // Pressed through userEvent, because an element's own click() would reach a button that is
  // covered, too.
  await userEvent.click(document.querySelector('.search-field .fa-times')!);
  expect(box().value).toBe('');
  await type('147 Hazel Street');
  await userEvent.click(document.getElementById('search-bar-button')!);
  await vi.waitFor(() => expect(shown()).toBeTruthy());
  // The viewport outlasts the test, so it is set upright again for the next ones.
  await page.viewport(390, 844);
});

test('suggestions go with the text that they were made for', async () => {
  await type('12 ha');
  await vi.waitFor(() => expect(lines().length).toBeGreaterThan(1));
  await userEvent.keyboard('{Backspace}');
  // Checked without waiting: the lines for "12 ha" also fit "12 h" and may stay, while "iris"
  // below must remove them at once.
  expect(lines().length).toBeGreaterThan(1);
  await type('iris');
  expect(lines()).toEqual([]);
});

test('suggestions that come late stay away', async () => {
  await world.control({ delay: 1000 });
  await type('12 ha');
  await userEvent.clear(box());
  await userEvent.type(box(), '12');
  // The last question in the log is still the one for "12 ha", so the shorter "12" has asked
  // nothing. While the log is empty, this throws and is tried again.
  const isAnswered = async () => {
    const last = (await requestsOf('addressautocomplete')).at(-1);
    expect(last.params.addr).toBe('12 ha');
  };
  await vi.waitFor(isAnswered);
  // Longer than the delay of 1000 ms, so the answer for "12 ha" has come by the time the list is
  // checked.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(lines()).toEqual([]);
});
