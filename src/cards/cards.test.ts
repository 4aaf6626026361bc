/*
 * Checks cards in a DOM against a sample service, from a tapped record through the transformer to
 * the widget drawn into a shared element. Before each test a new card world is opened and the page
 * body is emptied; tests then replace files, hold requests or cut the network to steer what the
 * card gets. Drawing goes on after showCard has returned, so the tests poll the text of the
 * element for what they expect. Changes reach a card either through a value set on its record or
 * through the recordChanged event of a resource.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type CardWorld, openCardWorld, PARCELS } from '../../testing/card-world.ts';
import { holdRequests } from '../../testing/held-requests.ts';
import { openVersion } from '../../testing/session.ts';
import '../commands/names.ts';
import '../edits/names.ts';
import '../surfaces/names.ts';
import { inOperationGroup } from '../edits/operation-groups.ts';
import type { RecordAction } from '../edits/records/edited-records.ts';
import { noteStored } from '../edits/records/stored-copies.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import { deviceCache } from '../offline/kept-files/device-cache.ts';
import { loadScriptHost } from '../platform/scripts/script-host.ts';
import { changedFields } from '../records/as-read.ts';
import { Record } from '../records/record.ts';
import { Resource } from '../resources/resource.ts';
import { SurfaceContainerFactory } from '../surfaces/container-factory.ts';
import './names.ts';
import { SurfaceTransformerV2 } from './transformer/record-transformer.ts';
import type { IWidget } from './widgets/widget.ts';

/** The whole way from the record under a finger to its card, with the configuration of the sample county. */
let world: CardWorld;
let element: HTMLElement;

beforeAll(loadScriptHost);

beforeEach(async () => {
  world = await openCardWorld();
  element = document.createElement('div');
  // Replacing the whole body also removes what an earlier test has put beside the element, such as
  // the button outside of the card.
  document.body.replaceChildren(element);
});

const tappedParcel = () => world.tappedParcel('11-114-18');

/**
 * Resolves as soon as render has been called, which is before the card is necessarily drawn.
 * Callers have to wait for the text they need. Without a widget the promise is rejected, so a test
 * fails at once instead of running into its timeout.
 */
async function showCard(record: Record): Promise<IWidget> {
  const resource = Resource.getResource(PARCELS, 'MX')!;
  return new Promise((resolve, reject) => {
    SurfaceTransformerV2.transform(record, resource, 'summary', { minVersion: '2.0' }, (set, widget) => {
      if (!widget) return reject(new Error('there is no card'));
      widget.render(set!, element);
      resolve(widget);
    });
  });
}

/**
 * Runs of white space become one blank, so line breaks in a template do not matter. Patterns such
 * as /Owner.+Land use/ rely on this, since a dot does not match a line break.
 */
const text = () => element.textContent!.replace(/\s+/g, ' ').trim();

test('a tapped parcel shows what is known, then all of it, and keeps up with its record', async () => {
  const widget = await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).toContain('Parcel 11-114-18'));
  await vi.waitFor(() => expect(text()).toMatch(/Owner.+Land use/));
  const { requests } = await world.state();
  expect(JSON.stringify(requests)).toMatch(/_CFTID,_QEL_ID/i);

  // The value holds markup on purpose: it has to appear letter for letter, and no b element may
  // come of it.
  widget.recordSet.getByIndex(0)!.val('OWNER_NAME_1', 'Elldottir & <b>Sons</b>');
  await vi.waitFor(() => expect(text()).toContain('Elldottir & <b>Sons</b>'));
  expect(element.querySelector('b')).toBeNull();

  widget.dispose();
  widget.recordSet.getByIndex(0)!.val('OWNER_NAME_1', 'Nobody');
  // That something does not happen can't be polled for, as the first look would already succeed. A
  // fixed wait gives a wrong redraw the time to show up.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(text()).not.toContain('Nobody');
});

test('a card that changes under a finger keeps its buttons until the tap has reached them', async () => {
  const widget = await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).toMatch(/Owner.+Land use/));
  const button = element.querySelector('button.is-main')!;
  const press = (type: string) => button.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  press('pointerdown');
  widget.recordSet.getByIndex(0)!.val('OWNER_NAME_1', 'Somebody new');
  // Long enough for a redraw that does not wait for the finger. The button must still be the one
  // in the document, or the click that follows would go to a detached element.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(button.isConnected).toBe(true);
  press('pointerup');
  press('click');
  await vi.waitFor(() => expect(text()).toContain('Somebody new'));
});

test('a connection that has no listings of its own is asked for the page', async () => {
  // An own property set to undefined also hides a method that is inherited from a prototype;
  // deleting it would not.
  Object.assign(Connections.MX, { browse: undefined });
  await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).toContain('Parcel 11-114-18'));
});

test('a card does not wait to hear that a file is missing; one that is there after all counts later', async () => {
  const file = 'Wrenford.ida/Transformers/Parcels_summary.xml';
  deviceCache.init(Connections.MX, world.registry);
  deviceCache.confirmArchive('Wrenford.ida/User.zip');
  // The local connection is the same service here, so the file put there next can be found through
  // it.
  Connections.LOCAL = Connections.MX;
  await world.putFile(file, '<Transformer/>');
  await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).toContain('Parcel 11-114-18'));
  // The card is on the screen by now; only afterwards does the cache have to learn that the file
  // exists.
  await vi.waitFor(async () => expect(await deviceCache.isMissing(file)).toBe(false));
  // Connections is shared by the tests of this module, so the local connection is taken out again.
  delete Connections.LOCAL;
});

test('one listing of a folder tells for all surfaces that it has no commands of its own', async () => {
  const getFile = vi.spyOn(Connections.MX, 'getFile');
  // Counts only requests for default command files. The spy goes on collecting, so the last
  // expectation covers both folders together.
  const asked = () => getFile.mock.calls.filter(([{ file }]) => /_Default_/.test(file));
  const loadCommands = async (folder: string, ...surfaces: string[]) => {
    const path = `${folder}/Vantu/Transformers/recordtransformer_Default_$(SURFACE_NAME).xml`;
    SurfaceTransformerV2.setTransformerLocations([], [path]);
    // One surface after the other: the second starts when the first is done, and can use what the
    // first has found out about the folder.
    for (const surface of surfaces)
      await new Promise<void>((done) =>
        SurfaceTransformerV2.setDefaultCommands(Connections.MX, surface, done),
      );
  };
  await loadCommands('Wrenford.Field', 'summary', 'notes');
  expect(asked()).toEqual([]);
  await world.putFile(
    'Wrenford.ida/Vantu/Transformers/recordtransformer_Default_notes.xml',
    '<Transformer/>',
  );
  // Two surfaces, but only the one for notes has a file here. One request in all means that the
  // summary was settled without asking for its file.
  await loadCommands('Wrenford.ida', 'summary', 'notes');
  expect(asked()).toHaveLength(1);
});

test('without a network the first card that the device keeps is shown', async () => {
  const { MX } = Connections;
  // The original is called as a plain function below, so it has to be bound to keep its connection
  // as this.
  const browse = MX.browse.bind(MX);
  MX.browse = (params, success, error) => {
    // Listings under Wrenford.ida fail and the others pass. The error comes from a timer, after
    // browse has returned, as an answer from a network would.
    const isKept = !String(params.SEARCH_PATTERN).startsWith('Wrenford.ida');
    if (isKept) browse(params, success, error);
    else setTimeout(() => error?.(new Error('offline')));
  };
  await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).toContain('Parcel 11-114-18'));
});

test('a record that could not be loaded is asked for again when the network is back', async () => {
  const record = await tappedParcel();
  await showCard(record);
  await vi.waitFor(() => expect(text()).toContain('Land use'));
  // Empties the element so that the text of the first card can't satisfy the expectations for the
  // second.
  element.replaceChildren();
  await world.control({ offline: true });
  await showCard(record);
  await vi.waitFor(() => expect(text()).toContain('Parcel 11-114-18'));
  await world.control({ offline: false });
  // The service answers again, but that alone raises no event in the window. The card is told by
  // this one.
  window.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(text()).toContain('Land use'));
});

/** Has what a card's buttons open appear beside the card. */
function openBesideCard(): void {
  // Stands in for a modal container: its contents go straight into the element, where text and
  // buttonNamed find them, and the callback runs at once. Nothing is left for show to do.
  class Opened {
    render(contents: HTMLElement, callback: () => void) {
      element.append(contents);
      callback();
    }
    show() {}
  }
  SurfaceContainerFactory.surfaceContainers.modal = Opened as any;
}

/**
 * Undefined as long as no button has exactly this text, which lets a test wait for the button to
 * appear.
 */
const buttonNamed = (name: string) =>
  [...element.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === name);

test('a button that needs the whole record takes a tap before that is there, and does its work then', async () => {
  openBesideCard();
  const tapped = await tappedParcel();
  // Set up after the tap and before the card, so that the tapped record is there while the query
  // for the whole record is held back.
  const records = holdRequests(/GetQuery/i);
  await showCard(tapped);
  await vi.waitFor(() => expect(buttonNamed('Notes')).toBeDefined());
  // The state is told by ARIA only. A button with the native disabled property would swallow the
  // click that follows.
  expect(buttonNamed('Notes')!.ariaDisabled).toBe('true');
  buttonNamed('Notes')!.click();
  expect(buttonNamed('Notes')!.ariaBusy).toBe('true');
  expect(text()).not.toContain('Land use');
  records.letGo();
  await vi.waitFor(() => expect(text()).toContain('Write a note'));
  expect(buttonNamed('Notes')!.ariaBusy).toBeNull();
});

test('what a button of a card opens is there before the tap', async () => {
  openBesideCard();
  await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).toContain('Land use'));
  // Waits until the page behind the button has been asked for. With the network gone after that,
  // the tap can only be answered from what was fetched ahead.
  await vi.waitFor(async () =>
    expect(JSON.stringify((await world.state()).requests)).toMatch(/ParcelNotes\.html/i),
  );
  await world.control({ offline: true });
  buttonNamed('Notes')!.click();
  await vi.waitFor(() => expect(text()).toContain('Write a note'));
});

test('a new note joins the others on the card, which stay as they are also when the parcel changes', async () => {
  const NOTES = 'Wrenford.ida/Notes';
  // Finds a parcel that has a note already. With a single record, Row is an object and not a list,
  // so APN can be read from it directly.
  const found = await world.ask('GetQuery.aspx', { datasource: NOTES, fields: 'APN', maxRecords: 1 });
  const { APN } = found.Response.Results.Data.Row;
  const widget = await showCard(await world.tappedParcel(APN));
  await vi.waitFor(() => expect(element.querySelector('.note')).not.toBeNull());
  const former = element.querySelector('.note');

  const note = new Record('_QEL_ID', NOTES);
  for (const [name, value] of Object.entries({ _QEL_ID: 'new', APN, TITLE: 'Gate is open' }))
    note.val(name, value);
  Resource.getResource(NOTES, 'MX')!.recordChanged._notify({ records: [note], action: 'Insert' });
  await vi.waitFor(() => expect(element.querySelector('.note')?.textContent).toContain('Gate is open'));
  widget.recordSet.getByIndex(0)!.val('OWNER_NAME_1', 'Nobody');
  await vi.waitFor(() => expect(text()).toContain('Nobody'));
  expect(text()).toContain('Gate is open');
  // Looks for the very same element, not for an equal one: the new note comes first at 0 and the
  // former moves to 1. Had the old note been drawn again, the result would be -1.
  expect([...element.querySelectorAll('.note')].indexOf(former!)).toBe(1);
});

test('what was saved of the record on a card can be taken back there', async () => {
  const widget = await showCard(await tappedParcel());
  await vi.waitFor(() => expect(widget.params.isLoaded).toBe(true));
  // Read anew at each use, so that the expectations see the record that the set holds at that
  // moment.
  const record = () => widget.recordSet.getByIndex(0)!;
  const former = record().val('LAND_USE');
  // Changed on a copy, so the record on the card keeps its old value until the notification brings
  // the new one.
  const changed = record().clone();
  changed.val('LAND_USE', 'Other');
  const { recordChanged } = Resource.getResource(changed.getResourceName()!, 'MX')!;
  recordChanged._notify({ records: [changed, record()], action: 'Update' });
  await vi.waitFor(() => expect(record().val('LAND_USE')).toBe('Other'));
  // Until the change is kept, a save that fails can be tried again.
  expect(changedFields(record())).toContain('LAND_USE');
  noteStored(changed, ['LAND_USE']);
  expect(changedFields(record())).not.toContain('LAND_USE');
  // The stored value is now "Other", so going back to the former value counts as a change that can
  // be saved.
  record().val('LAND_USE', former);
  expect(changedFields(record())).toContain('LAND_USE');
});

test('a card that stays open after a save keeps its notes, and saves what is typed into them', async () => {
  const cards = 'Wrenford.Public/Cards/';
  const address = world.address('GetFile.aspx', { file: `${cards}ParcelSummary.binding.xml` });
  const binding = await (await fetch(address)).text();
  const save =
    '<Command ID="save" Class="Qel.Toolkit.Commands.TransactRecord"><Parameter Name="operation" Value="Update"/></Command>';
  // A string as pattern replaces the first match only: the save command goes before the first
  // link, and one note template gives way to the form. The command's ID matches the button in the
  // form below.
  await world.putFile(
    `${cards}ParcelSummary.binding.xml`,
    binding.replace('<Link ', `${save}<Link `).replace('/Note.html', '/NoteForm.html'),
  );
  const form =
    '<form><input name="OWNER_NAME_1"></form><button id="save">Save</button><div id="noteList"></div>';
  await world.putFile(`${cards}ParcelSummary.html`, form);
  await world.putFile(`${cards}NoteForm.html`, '<form><input name="BODY"></form>');
  await openVersion();
  const found = await world.ask('GetQuery.aspx', { datasource: 'Wrenford.ida/Notes', maxRecords: 1 });
  await showCard(await world.tappedParcel(found.Response.Results.Data.Row.APN));
  const type = async (name: string, value: string) => {
    const field = await vi.waitUntil(() => element.querySelector<HTMLInputElement>(`[name=${name}]`));
    field.value = value;
    // Setting value by script fires no event, so input is dispatched by hand. The first button of
    // the card is the one that saves.
    field.dispatchEvent(new Event('input', { bubbles: true }));
    element.querySelector('button')!.click();
    await expect.poll(async () => (await world.state()).transactions.at(-1)?.xml).toContain(value);
    // Gives the tables that the last transaction touched: a resource such as "Wrenford.ida/Notes"
    // becomes "Notes".
    return (await world.state()).transactions.at(-1).rows.map(({ resource }: any) => resource.split('/')[1]);
  };
  await vi.waitUntil(() => element.querySelector('[name=BODY]'));
  expect(await type('OWNER_NAME_1', 'Lovelace')).toEqual(['Parcels']);
  await type('OWNER_NAME_1', 'King');
  OperationManager.undo(true);
  const last = async () => (await world.state()).transactions.at(-1).xml;
  // The undo arrives as a transaction of its own, which carries the earlier owner, "Lovelace",
  // instead of "King".
  await expect.poll(last).not.toContain('"King"');
  expect(await last()).toContain('"Lovelace"');
  // Somebody else may have changed the parcel meanwhile.
  expect(await type('BODY', 'The gate is open')).toEqual(['Notes']);
});

test('an undo leaves on the card what somebody else has changed since', async () => {
  const widget = await showCard(await tappedParcel());
  await vi.waitFor(() => expect(widget.params.isLoaded).toBe(true));
  const record = () => widget.recordSet.getByIndex(0)!;
  const former = record().clone();
  const changed = record().clone();
  changed.val('LAND_USE', 'Other');
  const resource = Resource.getResource(changed.getResourceName()!, 'MX')!;
  inOperationGroup('change', () => resource.updateRecord(changed, former));
  expect(record().val('LAND_USE')).toBe('Other');
  // Set on the record directly and outside of the operation group, so the undo has no part in it
  // and must restore LAND_USE alone.
  record().val('OWNER_NAME_1', 'Somebody else');
  OperationManager.undo(true);
  expect(record().val('LAND_USE')).toBe(former.val('LAND_USE'));
  expect(record().val('OWNER_NAME_1')).toBe('Somebody else');
});

test('a new, a changed and a deleted note are known to the parcel itself, which is drawn anew', async () => {
  const template =
    '{{#if Notes}}{{#each Notes}}[{{record.TITLE}}]{{/each}}{{else}}no notes{{/if}}<div id="noteList"></div>';
  await world.putFile('Wrenford.Public/Cards/ParcelSummary.html', template);
  const widget = await showCard(await tappedParcel());
  await vi.waitFor(() => expect(widget.params.isLoaded).toBe(true));
  expect(text()).toContain('no notes');
  // The order matters: the steps share the id "new", so each one goes on from the note that the
  // step before has left.
  const steps: [RecordAction, string, string][] = [
    ['Insert', 'Gate is open', '[Gate is open]'],
    ['Update', 'Gate is shut', '[Gate is shut]'],
    ['Delete', 'Gate is shut', 'no notes'],
  ];
  for (const [action, title, shown] of steps) {
    const note = new Record('_QEL_ID', 'Wrenford.ida/Notes');
    for (const [name, value] of Object.entries({ _QEL_ID: 'new', APN: '11-114-18', TITLE: title }))
      note.val(name, value);
    Resource.getResource('Wrenford.ida/Notes', 'MX')!.recordChanged._notify({ records: [note], action });
    await vi.waitFor(() => expect(text()).toContain(shown));
    const { Notes } = widget.recordSet.getByIndex(0)!.getProperty('link');
    const titles = Notes?.toArray().map((each: Record) => each.val('TITLE'));
    // With its last note gone the parcel has no Notes at all, rather than an empty list.
    expect(titles).toEqual(action === 'Delete' ? undefined : [title]);
  }
});

test.each([
  ['a card that can not be shown', '{{#nonsense', 'This can’t be shown right now.'],
  ['a card that looks the same', '<p>Parcel</p>', 'Parcel'],
])('the end of every drawing is told, also that of %s', async (_what, template, shown) => {
  await world.putFile('Wrenford.Public/Cards/ParcelSummary.html', template);
  const widget = await showCard(await tappedParcel());
  // Takes the text at the moment of the call, so the result shows whether the card was already
  // complete when the end was told.
  const drawn = vi.fn(() => text());
  widget.renderComplete.addCallback(drawn);
  await vi.waitFor(() => expect(drawn).toHaveBeenCalled());
  expect(drawn.mock.results[0].value).toContain(shown);
  // Forgets the first call but keeps the function, so the next wait needs a call from the second
  // drawing, even where that changes nothing.
  drawn.mockClear();
  widget.render(widget.recordSet, element);
  await vi.waitFor(() => expect(drawn).toHaveBeenCalled());
  // It would go on asking for its template.
  widget.dispose();
});

test('a command bound to an element outside of its card runs once, however often the card was drawn, and ends with it', async () => {
  const outside = document.body.appendChild(document.createElement('button'));
  outside.id = 'parcelNotes';
  await world.putFile('Wrenford.Public/Cards/ParcelSummary.html', '<p>{{record.OWNER_NAME_1}}</p>');
  const widget = await showCard(await tappedParcel());
  await vi.waitFor(() => expect(text()).not.toBe(''));
  for (const owner of ['One', 'Two']) {
    widget.recordSet.getByIndex(0)!.val('OWNER_NAME_1', owner);
    // Each owner is awaited before the next is set; otherwise both changes might end in a single
    // drawing, and a command bound twice could go unnoticed.
    await vi.waitFor(() => expect(text()).toBe(owner));
  }
  const tap = vi.fn();
  world.registry.addObject('CommandExecuteEvent', { _notify: tap } as any);
  outside.click();
  expect(tap).toHaveBeenCalledOnce();
  widget.dispose();
  outside.click();
  // The count is still one, so the click after dispose has run nothing.
  expect(tap).toHaveBeenCalledOnce();
});
