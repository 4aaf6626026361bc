/*
 * Draws a form from a template into a card and checks that typing reaches the record, that a
 * redraw keeps the input element, and that the command runs only once the required field is
 * filled.
 */
import { expect, test, vi } from 'vitest';
import { publish } from '../../foundation/names/names.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { buildApplicationContext, publishApplication } from '../../state/application-context.ts';
import { StencilClassWidget } from './stencil-widget.ts';

publishApplication(buildApplicationContext({} as any), '');

const stored: string[] = [];

class Store {
  exec(recordSet: RecordSet): void {
    stored.push(recordSet.getByIndex(0)!.val('SURNAME'));
  }
}
// The binding names its command by this string, so the class has to be published before the widget
// is used.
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
  // The form isn't there right after the constructor returns, so its appearance is awaited.
  await vi.waitFor(() => expect(element.querySelector('form')).not.toBeNull());
  const [surname, email] = element.querySelectorAll('input');
  const save = element.querySelector('button')!;
  expect(email.value).toBe('ada@x.test');
  save.click();
  // SURNAME is required and still empty, so the first click must store nothing.
  expect(stored).toEqual([]);
  surname.value = 'Lovelace';
  // Setting a value from a script fires no event, so the typing is announced by hand.
  surname.dispatchEvent(new Event('input', { bubbles: true }));
  // The record's change has the card drawn again, which leaves what is typed alone.
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Compares the element itself: a replaced input would fail here even with the same text.
  expect(element.querySelector('input')).toBe(surname);
  save.click();
  expect(stored).toEqual(['Lovelace']);
});
