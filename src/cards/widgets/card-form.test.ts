/*
 * Runs cards of `StencilClassWidget` in a real document and checks how their form fields and
 * records keep each other up to date. The tests type by setting a value and dispatching `input`,
 * then send changes from elsewhere through `refreshCallback` or `onResourceChange`. Cards draw
 * asynchronously, so results are awaited with `vi.waitFor`. `openForm` and `contact` do the setup
 * for most of the form tests, while the application context and the connections are shared by the
 * whole module.
 */
import { expect, test, vi } from 'vitest';
import { openWorld } from '../../../dev/service/test-world.ts';
import '../../commands/names.ts';
import { publish } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { retryAll } from '../../platform/line/retry.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { noteAsRead } from '../../records/as-read.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { StencilClassWidget } from './stencil-widget.ts';

// The tests read `Qel.CommandContext` off the global object, so the application is published
// before the first of them runs.
publishApplication(buildApplicationContext({} as any), '');

const stored: string[] = [];

class Store {
  exec(recordSet: RecordSet): void {
    // Keeps the surname as it is when the command runs, so the test can tell both whether and with
    // what the command was called.
    stored.push(recordSet.getByIndex(0)!.val('SURNAME'));
  }
}
publish('Qel.Test.Store', Store);

test('a form in a card edits the record, and is sent off only when it is filled in', async () => {
  const record = new Record('_QEL_ID', 'Acct/Contacts');
  record.val('EMAIL', 'ada@x.test');
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.setRecord(record, true);
  const binding = { Command: { ID: 'save', Class: 'Qel.Test.Store' } };
  const template = () =>
    '<form><input name="SURNAME" required><input name="EMAIL"><button type="submit" id="save">Save</button></form>';
  const element = document.body.appendChild(document.createElement('div'));
  const context = (globalThis as any).Qel.CommandContext;
  new StencilClassWidget(binding, template, recordSet, context, {}, (records, card) =>
    card.render(records, element),
  );
  await vi.waitFor(() => expect(element.querySelector('form')).not.toBeNull());
  const [surname, email] = element.querySelectorAll('input');
  const save = element.querySelector('button')!;
  expect(email.value).toBe('ada@x.test');
  // SURNAME is required and still empty, so this click must not reach `exec`.
  save.click();
  expect(stored).toEqual([]);
  surname.value = 'Lovelace';
  // Setting `value` from a script fires no event. This one has to bubble, because the card listens
  // on the form and not on each field.
  surname.dispatchEvent(new Event('input', { bubbles: true }));
  // The record's change has the card drawn again, which leaves what is typed alone.
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Compares the node itself, not its text: a replaced input with the same value would fail here.
  expect(element.querySelector('input')).toBe(surname);
  save.click();
  expect(stored).toEqual(['Lovelace']);
});

/** Draws a card with that form, and gives its fields by their names. */
async function openForm(record: Record, markup: string, binding: object = {}) {
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.setRecord(record, true);
  const element = document.body.appendChild(document.createElement('div'));
  const context = (globalThis as any).Qel.CommandContext;
  // The markup does not depend on the record, so new values can show up only by being filled into
  // the fields.
  const template = (() => `<form>${markup}</form>`) as any;
  const card = new StencilClassWidget(binding, template, recordSet, context, {}, (records, drawn) =>
    drawn.render(records, element),
  );
  await vi.waitFor(() => expect(element.querySelector('form')).not.toBeNull());
  const value = (name: string) => element.querySelector<HTMLInputElement>(`[name=${name}]`)!.value;
  const type = (name: string, text: string) => {
    const field = element.querySelector<HTMLInputElement>(`[name=${name}]`)!;
    field.value = text;
    // Only `input` is fired, never `change`, so a test can count the `change` events that the card
    // itself sends.
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };
  return { card, element, value, type };
}

/**
 * The id is '1' unless the values name another, so two contacts made without an id stand for the
 * same record.
 */
function contact(values: { [name: string]: unknown }): Record {
  const record = new Record('_QEL_ID', 'Acct/Contacts');
  for (const [name, value] of Object.entries({ _QEL_ID: '1', ...values })) record.val(name, value);
  return record;
}

test('a field whose script is cut off by a weak line is calculated as soon as the script comes', async () => {
  await loadScriptHost();
  // Used up in order: the first request fails and the second gets the script. A third would find
  // the list empty.
  const answers = [new Error('offline'), "record.val('SURNAME') + '!'"];
  const getFile = (_question: object, take: (text: string) => void, fail: (failure: Error) => void) => {
    const answer = answers.shift()!;
    // Answers on a later turn, as a network would, so the card has to draw without the script
    // first.
    setTimeout(() => (typeof answer === 'string' ? take(answer) : fail(answer)));
  };
  Connections.LATE = { getFile } as any;
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.setRecord(contact({ SURNAME: 'Lovelace' }), true);
  const element = document.body.appendChild(document.createElement('div'));
  const template = (({ record }: any) => `<p>${record.CALL ?? 'nothing'}</p>`) as any;
  const binding = { CalculatedField: { Name: 'CALL', Script: { Location: 'Scripts/Call.js' } } };
  const context = (globalThis as any).Qel.CommandContext;
  new StencilClassWidget(binding, template, recordSet, context, { ConnectionId: 'LATE' }, (records, card) =>
    card.render(records, element),
  );
  await vi.waitFor(() => expect(element.textContent).toBe('nothing'));
  // Sets off the second request. Its script turns the surname 'Lovelace' into 'Lovelace!'.
  retryAll();
  await vi.waitFor(() => expect(element.textContent).toBe('Lovelace!'));
  delete Connections.LATE;
});

test('a picture that is cut off by a weak line is asked for again', async () => {
  const world = await openWorld();
  const address = world.address('basemap/road/3/1/2');
  // Must come before the form is opened, so that the first request for the picture fails.
  await world.control({ offline: true });
  const { element } = await openForm(contact({}), `<img src="${address}">`);
  const image = element.querySelector('img')!;
  // `complete` also becomes true when loading has failed, so this waits for the end of the failed
  // attempt.
  await vi.waitFor(() => expect(image.complete).toBe(true));
  await world.control({ mend: true });
  await vi.waitFor(() => {
    // Repeated with every check until the picture is there; `naturalWidth` stays 0 as long as no
    // picture could be loaded.
    retryAll();
    expect(image.naturalWidth).toBeGreaterThan(0);
  });
});

test('fields show what the record holds by now: late values, dates, and a scanned code in place of a typed one', async () => {
  const markup = '<input name="SURNAME"><input name="SINCE" type="date"><input name="CODE">';
  const { card, element, value, type } = await openForm(contact({}), markup);
  type('CODE', '12');
  const whole = new RecordSet(['_QEL_ID']);
  // Months count from 0, so 11 is December and the date field shows 2026-12-09. The empty CODE
  // must not replace the '12' typed before.
  whole.setRecord(contact({ SURNAME: 'Byron', SINCE: new Date(2026, 11, 9), CODE: '' }), true);
  card.refreshCallback({ newRec: whole });
  await vi.waitFor(() => expect(value('SURNAME')).toBe('Byron'));
  expect([value('SINCE'), value('CODE')]).toEqual(['2026-12-09', '12']);

  const heard = vi.fn();
  element.addEventListener('change', heard);
  // Writes to the record directly, as a command would. The field last showed '12' and CODE counts
  // as entered, so filling in '4711' also fires one `change`.
  card.recordSet.getByIndex(0)!.val('CODE', '4711');
  await vi.waitFor(() => expect(value('CODE')).toBe('4711'));
  // The panel asks before it throws the code away.
  expect(heard).toHaveBeenCalledOnce();
  // An update from elsewhere brings a new surname, which is taken, and an empty CODE, which must
  // lose against the '4711' entered here.
  card.onResourceChange({ records: [contact({ SURNAME: 'King', CODE: '' })], action: 'Update' });
  await vi.waitFor(() => expect(value('SURNAME')).toBe('King'));
  expect([value('CODE'), card.recordSet.getByIndex(0)!.val('CODE')]).toEqual(['4711', '4711']);
});

test('a hidden field is made of the others, also of what a colleague changes meanwhile', async () => {
  const markup = '<input name="GIVENNAME"><input type="hidden" name="LABEL" value="$(GIVENNAME) $(SURNAME)">';
  const { card, type } = await openForm(contact({ SURNAME: 'Byron', LABEL: 'Old' }), markup);
  const label = () => card.recordSet.getByIndex(0)!.val('LABEL');
  // Nothing has been entered yet, so the stored label is left as it is.
  expect(label()).toBe('Old');
  type('GIVENNAME', 'Ada');
  // The pattern is filled from the record: 'Ada' was just typed and 'Byron' was there before.
  expect(label()).toBe('Ada Byron');
  card.onResourceChange({ records: [contact({ SURNAME: 'King', LABEL: 'A King' })], action: 'Update' });
  // The incoming label 'A King' does not last: the typed 'Ada' is carried over to the new record,
  // and the label is made again with its surname.
  await vi.waitFor(() => expect(label()).toBe('Ada King'));
});

test('what was entered stays with its record when another one takes its place on the card', async () => {
  const own = contact({ SURNAME: 'Byron' });
  const { card, value, type } = await openForm(own, '<input name="SURNAME">');
  type('SURNAME', 'Lovelace');
  const records = new RecordSet(['_QEL_ID']);
  records.addRecordCollection([contact({ _QEL_ID: '2', SURNAME: 'King' }), own]);
  // The record with id 2 now comes first. Its id differs from the former one, so the card forgets
  // what was entered instead of writing 'Lovelace' over 'King'.
  card.refreshCallback({ newRec: records });
  await vi.waitFor(() => expect(value('SURNAME')).toBe('King'));
  expect(records.toArray().map((record) => record.val('SURNAME'))).toEqual(['King', 'Lovelace']);
});

test('what could not be stored stays in the card, which says so, whatever comes from elsewhere', async () => {
  // The command is expected to fail here, so its error output is silenced until `mockRestore`.
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
  const command = {
    ...{ ID: 'save', Class: 'Qel.Toolkit.Commands.TransactRecord' },
    Parameter: [
      { Name: 'operation', Value: 'Update' },
      { Name: 'CloseWindow', Value: 'true' },
    ],
  };
  const markup = '<input name="SURNAME"><button id="save">Save</button>';
  const { card, element, value, type } = await openForm(contact({}), markup, { Command: command });
  const told = vi.fn();
  card.commandExecuted.addCallback(({ closeWindow }) => told(closeWindow));
  type('SURNAME', 'Lovelace');
  element.querySelector('button')!.click();
  // Although the command asks for `CloseWindow`, the card reports false, exactly once, so the
  // window stays open.
  await vi.waitFor(() => expect(told.mock.calls).toEqual([[false]]));
  expect(document.querySelector('.toasts')?.textContent).toContain('What you entered is still here.');
  card.onResourceChange({ records: [contact({ SURNAME: 'Byron', CITY: 'London' })], action: 'Update' });
  // CITY shows that the update has arrived. Without this wait, the check of SURNAME could pass
  // merely because nothing had happened yet.
  await vi.waitFor(() => expect(card.recordSet.getByIndex(0)!.val('CITY')).toBe('London'));
  expect([value('SURNAME'), card.recordSet.getByIndex(0)!.val('SURNAME')]).toEqual(['Lovelace', 'Lovelace']);
  errors.mockRestore();
});

test('what is being typed outlives a change of the record elsewhere, and keeps the cursor', async () => {
  const record = new Record('_QEL_ID', 'Acct/Contacts');
  record.val('_QEL_ID', '1');
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.setRecord(record, true);
  const element = document.body.appendChild(document.createElement('div'));
  // The heading depends on CITY, so a change of the city alters the markup and the form is drawn
  // anew.
  const template = ({ record }: any) =>
    `<form><h2>${record.CITY ?? ''}</h2><input name="SURNAME"><input name="FRIEND" type="checkbox"></form>`;
  const context = (globalThis as any).Qel.CommandContext;
  const card = new StencilClassWidget({}, template as any, recordSet, context, {}, (records, card) =>
    card.render(records, element),
  );
  await vi.waitFor(() => expect(element.querySelector('form')).not.toBeNull());
  const [surname, friend] = element.querySelectorAll('input');
  surname.focus();
  surname.value = 'Lovelace';
  // Puts the cursor in the middle of the word, where a field that merely got focus and text back
  // would not be sure to have it.
  surname.setSelectionRange(4, 4);
  surname.dispatchEvent(new Event('input', { bubbles: true }));
  friend.click();

  const changed = record.clone();
  changed.val('SURNAME', 'Byron');
  changed.val('CITY', 'London');
  card.onResourceChange({ records: [changed], action: 'Update' });
  await vi.waitFor(() => expect(element.textContent).toBe('London'));
  // Looked up again, since the redraw may have put a new input in place of `surname`.
  const next = element.querySelector('input')!;
  expect([next.value, next.selectionStart, document.activeElement]).toEqual(['Lovelace', 4, next]);
  const known = card.recordSet.getByIndex(0)!;
  expect([known.val('SURNAME'), known.val('FRIEND')]).toEqual(['Lovelace', 'true']);

  // Once it is stored, the newest change counts.
  noteAsRead(known);
  const later = known.clone();
  later.val('SURNAME', 'King');
  later.val('CITY', 'Ockham');
  card.onResourceChange({ records: [later], action: 'Update' });
  await vi.waitFor(() => expect(element.textContent).toBe('Ockham'));
  expect(element.querySelector('input')!.value).toBe('King');
});
