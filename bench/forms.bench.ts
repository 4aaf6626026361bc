/*
 * Times one keystroke in a form of 100 validated fields and 50 repeated sections against a bare
 * Preact list with as many inputs. Both are mounted once while the module loads, so building them
 * isn't in the times. Each round then puts a new text into one input, sends the event and has the
 * page laid out.
 */
import { h, render } from 'preact';
import { bench, describe } from 'vitest';
import { openFormWorld, recordOf, showForm } from '../testing/form-world.ts';

const FIELDS = 100;
const SECTIONS = 50;
const validators = (name: string, parameter = '') =>
  `<Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.${name}">${parameter}</Validator></Validators>`;

const field = (index: number) =>
  `<Field Name="F${index}" Type="TextBox" Label="Field ${index}">${validators('Required')}</Field>`;
/**
 * The condition looks at A, which holds "item 0" to "item 49" and so never "none". The rounds type
 * elsewhere, so its outcome stays the same.
 */
const child = (name: string) => `<ChildField Name="${name}" Type="TextBox" Label="${name}"><Listeners>
  <Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.Hide"><Field Name="ITEMS.A">
    ${validators('Equality', '<Parameter Name="value" Value="none"/>')}</Field></Listener></Listeners></ChildField>`;

openFormWorld();
const { find } = showForm(
  `${Array.from({ length: FIELDS }, (_, index) => field(index)).join('')}
   <Group Name="ITEMS" Type="Group" Label="Items">${['A', 'B', 'C', 'D'].map(child).join('')}</Group>`,
  { record: recordOf({ ITEMS: Array.from({ length: SECTIONS }, (_, A) => ({ A: `item ${A}`, B: 'b' })) }) },
);

/** The least that a form of this size can do: one list of inputs, drawn again for each letter. */
const plain = document.body.appendChild(document.createElement('form'));
/**
 * 100 + 50 * 4 = 300 inputs, as many as the form has.
 */
const values = Array.from({ length: FIELDS + SECTIONS * 4 }, () => '');
const draw = () =>
  render(
    values.map((value, index) => {
      const onInput = (event: Event) => {
        // Stored before drawing, since draw() takes each input's text from this list.
        values[index] = (event.target as HTMLInputElement).value;
        draw();
      };
      return h('div', null, h('label', null, `Field ${index}`, h('input', { value, onInput })));
    }),
    plain,
  );
draw();

let letters = 0;
function type(input: HTMLInputElement): void {
  letters++;
  input.value = `text ${letters}`;
  input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  // On the screen means laid out.
  input.getBoundingClientRect();
}

describe(`a keystroke in a form of ${FIELDS} fields and ${SECTIONS} sections of 4 that listen`, () => {
  bench('the form', () => type(find('#F50')));
  // The id is ITEMS[25].B; unescaped, a selector would read the brackets as an attribute and the
  // dot as a class.
  bench('the form, in a section', () => type(find('#ITEMS\\[25\\]\\.B')));
  bench('as many plain inputs', () => type(plain.querySelectorAll('input')[50]));
});
