/*
 * These tests draw small form definitions and check how choice fields show a record's values,
 * store new choices, and show or drop messages. Each test passes field markup, and where needed a
 * record, to `showForm`, works the controls through the page, and reads the outcome from
 * `submit()` or from the elements. Submitting also marks fields as tried, so in the tests of
 * required fields the first `submit()` is what brings the error up. Radio buttons are found by ids
 * made of the field's name and a position counted from 1.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { enter, openFormWorld, pressAnswer, recordOf, showForm } from '../../../testing/form-world.ts';

const REQUIRED =
  '<Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Required" Message="Choose one"/></Validators>';

/**
 * Each value may carry a status after a slash: 'Sound/done' gives the label and value "Sound" with
 * Status="done", while 'Unseen' gives an empty Status. The buttons of one call share a group name,
 * which the tests below repeat across fields on purpose.
 */
const buttons = (group: string, ...values: string[]) =>
  `<Buttons>${values
    .map((value) => {
      const [name, status] = value.split('/');
      return `<Button ButtonLabel="${name}" ButtonValue="${name}" ButtonGroup="${group}" Status="${status ?? ''}"/>`;
    })
    .join('')}</Buttons>`;

beforeEach(openFormWorld);

test('a check box shows flags and their texts, and stores flags once it is touched', () => {
  const { find, submit } = showForm('<Field Name="A" Type="CheckBox"/><Field Name="B" Type="CheckBox"/>', {
    record: recordOf({ A: 'TRUE' }),
  });
  expect([find('#A').checked, find('#B').checked]).toEqual([true, false]);
  // Focus alone must not store anything: A keeps the record's text 'TRUE' instead of turning into
  // a boolean, and B stays undefined instead of false.
  find('#B').focus();
  expect(submit().values).toEqual({ A: 'TRUE', B: undefined });
  find('#A').click();
  find('#B').click();
  expect(submit().values).toEqual({ A: false, B: true });
});

test('a select offers its options by text and stores their values', () => {
  const { find, submit } = showForm(
    `<Field Name="KIND" Type="SelectMenu"><Option value="A" label="Alpha">First</Option><Option label="L"/><Option>T</Option></Field>`,
    { record: recordOf({ KIND: 'gone' }) },
  );
  const select = find<HTMLSelectElement>('select');
  // Content wins over the label for the text, and an option lacking a value stores its text or
  // label. So the first option stores 'A' but reads 'First', not 'Alpha', and the second is 'L' in
  // both places. The browser strips the space at the end of the placeholder from `text`.
  expect([...select.options].map(({ value, text }) => [value, text])).toEqual([
    ['', '--- Select An Option ---'],
    ['A', 'First'],
    ['L', 'L'],
    ['T', 'T'],
  ]);
  // No option has the value 'gone', so the placeholder is shown, yet the form keeps the stored
  // value until the user chooses something.
  expect(select.selectedIndex).toBe(0);
  expect(submit().values).toEqual({ KIND: 'gone' });
  select.value = 'A';
  // Setting `value` from a script fires no event, so the change has to be announced by hand.
  select.dispatchEvent(new Event('change', { bubbles: true }));
  expect(submit().values).toEqual({ KIND: 'A' });
});

test('radio buttons show what the form holds; a choice takes the error away at once', () => {
  const { find, submit, surface } = showForm(
    `<Field Name="HEAT" Type="RadioButtons" Label="Heating">${buttons('g', 'Gas', 'Wood')}${REQUIRED}</Field>`,
  );
  expect(submit().errors).toEqual({ HEAT: ' [ Choose one ] ' });
  expect(document.activeElement?.id).toBe('radio-HEAT-1');
  expect(find('[role="radiogroup"]').getAttribute('aria-describedby')).toBe(find('small.error').id);
  // The message goes with the click itself, before the focus leaves the group: `choose` runs the
  // blur handler when a touched field has an error.
  find('#radio-HEAT-2').click();
  expect(surface.querySelector('small.error')).toBeNull();
  expect(submit().values).toEqual({ HEAT: 'Wood' });
});

// Four fields use the group name "g" here: two in each of two sections. If the page took them for
// one group, a single button could stay checked among them.
test('answers in sections don’t exclude each other, and stay with theirs when one is removed', async () => {
  const { find, submit, surface } = showForm(
    `<Group Name="ROOMS" Type="Group" Label="Rooms">
       <ChildField Name="A" Type="RadioButtons">${buttons('g', 'Dry', 'Wet')}</ChildField>
       <ChildField Name="B" Type="ChecklistRadioButtons">${buttons('g', 'Dry', 'Wet')}</ChildField>
     </Group>`,
    { record: recordOf({ ROOMS: [{ A: 'Dry', B: 'Wet' }, { A: 'Wet' }] }) },
  );
  const checked = () => [...surface.querySelectorAll<HTMLInputElement>(':checked')].map(({ id }) => id);
  expect(checked()).toEqual(['radio-ROOMS[0].A-1', 'radio-ROOMS[0].B-2', 'radio-ROOMS[1].A-2']);
  // The brackets and the dot belong to the id, so the selector has to escape them.
  find<HTMLElement>('#radio-ROOMS\\[1\\]\\.B-1').click();
  const [first] = submit().values.ROOMS;
  expect(first).toMatchObject({ A: 'Dry', B: 'Wet' });
  surface.querySelectorAll<HTMLElement>('.fa-times')[0].click();
  await pressAnswer('Remove');
  // The second section moves up and takes index 0. Its answers, Wet and Dry, must move with it, so
  // buttons 2 and 1 are checked where 1 and 2 were before.
  await vi.waitFor(() => expect(checked()).toEqual(['radio-ROOMS[0].A-2', 'radio-ROOMS[0].B-1']));
  expect(submit().values.ROOMS).toMatchObject([{ A: 'Wet', B: 'Dry' }]);
});

test('a checklist card takes the colour of its answer, folds, and says what is wrong', () => {
  const { find, submit, surface } = showForm(
    `<Field Name="ROOF" Type="ChecklistRadioButtons" Label="Roof" Description="Look up">
       ${buttons('r', 'Sound/done', 'Worn/Warning', 'Unseen')}${REQUIRED}</Field>`,
  );
  const [head, description] = surface.querySelectorAll('.row > section');
  expect(submit().errors).toEqual({ ROOF: ' [ Choose one ] ' });
  expect(find('.row > small.error').textContent).toBe(' [ Choose one ] ');
  expect(document.activeElement?.id).toBe('radio-ROOF-1');

  // A click on the head folds the description and a second one unfolds it, so the fold seen after
  // the next choice comes from the answer.
  (head as HTMLElement).click();
  expect(description.className).toContain('is-collapsed');
  (head as HTMLElement).click();
  expect(description.className).not.toContain('is-collapsed');
  find('#radio-ROOF-2').click();
  // The class follows the Status of the chosen button: "Warning" gives state-warning and "done"
  // gives state-success. The whole class is compared here, so a leftover state would show.
  expect(head.className).toBe('card-section bg-light state-warning');
  expect(description.className).toContain('is-collapsed');
  find('#radio-ROOF-1').click();
  expect(head.className).toContain('state-success');
  expect(submit().values).toEqual({ ROOF: 'Sound' });
});

test('a checklist text folds its card when it is left, which is ticked only with an answer', () => {
  const { find, submit, surface } = showForm(
    '<Field Name="DRAINS" Type="ChecklistTextArea" Label="Drains" Description="Lift the lid" TextAreaLabel="What is wrong?"/>',
  );
  // The tick is drawn by a pseudo-element, which has no node to query; its computed content is
  // 'none' while there is no tick.
  const tick = () => getComputedStyle(surface.querySelector('h5')!, '::after').content;
  submit();
  expect(tick()).toBe('none');
  enter(find('#DRAINS'), 'Blocked');
  expect(tick()).not.toBe('none');
  expect(surface.querySelectorAll('.row > .is-collapsed')).toHaveLength(1);
  expect(submit().values).toEqual({ DRAINS: 'Blocked' });
});

test.each(['RadioButtons', 'ChecklistRadioButtons'])(
  '%s: fields whose groups have one name keep their choices',
  (type) => {
    // Hides the helper of the same name above; these buttons have no Status at all.
    const buttons = ['Yes', 'No'].map(
      (each) => `<Button ButtonLabel="${each}" ButtonValue="${each}" ButtonGroup="g"/>`,
    );
    const field = (name: string) =>
      `<Field Name="${name}" Type="${type}"><Buttons>${buttons.join('')}</Buttons></Field>`;
    const { find, submit } = showForm(field('ROOF') + field('WALL') + field('DOOR'), {
      record: recordOf({ ROOF: 'Yes', WALL: 'No' }),
    });
    find('#radio-DOOR-1').click();
    expect(submit().values).toEqual({ ROOF: 'Yes', WALL: 'No', DOOR: 'Yes' });
    // The marks are read from the page as well, because the form could hold the right values while
    // the browser had unchecked buttons that share a name.
    const marks = ['ROOF-1', 'WALL-2', 'DOOR-1'].map((id) => find(`#radio-${id}`).checked);
    expect(marks).toEqual([true, true, true]);
  },
);
