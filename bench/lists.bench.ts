/*
 * Times opening and filtering a multiple choice of 5,000 entries against drawing as many plain
 * list items. The form is shown once, and its rounds share one input.
 */
import { bench, describe } from 'vitest';
import { Connections } from '../src/foundation/registries/connections.ts';
import { openFormWorld, recordOf, showForm } from '../testing/form-world.ts';

const ENTRIES = 5000;
const rows = Array.from({ length: ENTRIES }, (_, index) => ({ CODE: `${index}`, NAME: `Use ${index}` }));

openFormWorld();
// Set before the form is shown. It answers within the call, with the same rows whatever is asked.
Connections.MX = {
  getJson: (_service: string, _params: unknown, success: (answer: unknown) => void) =>
    success({ Response: { Results: { Data: { Row: rows } } } }),
} as any;
const { find } = showForm(
  '<Field Name="USE" Type="MultiSelect" Layer="Codes" Query="1=1" LabelFieldName="NAME" ValueFieldName="CODE"/>',
  { record: recordOf({}) },
);
const box = find('#USE');

/** The least that a list of this size can do when all of it is drawn. */
const plain = document.body.appendChild(document.createElement('ul'));

describe(`a list of ${ENTRIES} entries`, () => {
  bench('opens', () => {
    // Focusing an input that already has the focus fires no event, so later rounds would open
    // nothing.
    box.blur();
    box.focus();
    box.getBoundingClientRect();
  });
  let letters = 0;
  bench('is filtered by a letter', () => {
    letters++;
    // Runs through 1 to 99 and then 0, so the text differs from round to round.
    box.value = String(letters % 100);
    box.dispatchEvent(new InputEvent('input', { bubbles: true }));
    box.getBoundingClientRect();
  });
  bench('as plain rows', () => {
    // Takes out the rows of the round before, so the list doesn't grow.
    plain.replaceChildren(
      ...rows.map(({ NAME }) => Object.assign(document.createElement('li'), { textContent: NAME })),
    );
    plain.getBoundingClientRect();
  });
});
