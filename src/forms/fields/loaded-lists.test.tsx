import { combineReducers } from 'redux';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { enter, openFormWorld, recordOf, showForm } from '../../../testing/form-world.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { formsReducer } from '../state/reducer.ts';
import { NO_CHOICE } from './choice-fields.tsx';

/**
 * One request that is still open. Its two methods call the callbacks that the field handed to
 * getJson, so the reply runs at once, inside the test's own call.
 */
interface Question {
  params: any;
  answer(rows: object[]): void;
  fail(message: string): void;
}

let questions: Question[];

beforeEach(() => {
  openFormWorld();
  questions = [];
  Connections.MX = {
    getJson: (_service: string, params: any, success: any, failure: any) => {
      questions.push({
        params,
        // Has the shape that recordsOf reads. Without recordNext and totalRecords, isWhole judges
        // by MaxRecords alone.
        answer: (Row) => success({ Response: { Results: { Data: { Row } } } }),
        fail: (message) => failure(new Error(message)),
      });
    },
  } as any;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  // The registry outlives a test, and so would the connection put into it.
  delete (Connections as any).MX;
  vi.restoreAllMocks();
});

/**
 * With duplicate texts dropped, listOf makes two entries of these: Shop with 1 and Barn with 3.
 * Code 2 is not offered, but still counts among newValues, because a value is noted there before
 * its entry is passed over. The row without a code gives no entry.
 */
const CODES = [
  { CODE: '1', NAME: 'Shop' },
  { CODE: '2', NAME: 'Shop' },
  { CODE: '', NAME: 'Nameless' },
  { CODE: '3', NAME: 'Barn' },
];

/**
 * The attributes in more end up in the same tag, so a test can add a query, limits or flags.
 */
const list = (type: string, more = '') =>
  `<Field Name="USE" Type="${type}" Label="Use" Layer="Codes" LabelFieldName="NAME" ValueFieldName="CODE" ${more}/>`;

test('a dropdown offers what its query brings, and keeps what it had while nothing comes', () => {
  const { find, submit, surface } = showForm(
    list('LayerPopulatedDropDown', `Query="OWNER='$(OWNER)'" MinRecords="10" OrderBy="NAME" None="true"`),
    { record: recordOf({ OWNER: "O'Brien", USE: '3' }) },
  );
  // The quote in O'Brien is doubled for the query's literal. MinRecords turns from text into a
  // number, MaxRecords is left out because none is given, and OrderBy without a direction brings
  // ASC along.
  expect(questions[0].params).toEqual({
    dataSource: 'Codes',
    fields: 'NAME,CODE',
    connectionId: 'MX',
    query: "OWNER='O''Brien'",
    minRecords: 10,
    orderBy: 'NAME',
    sortDir: 'ASC',
  });
  const select = find<HTMLSelectElement>('select');
  const shown = () => [...select.options].map(({ text }) => text);
  // No caption is known for the stored 3 yet, so the value itself is shown.
  expect(shown()).toEqual(['--- Select An Option ---', '3', 'LOADING OPTIONS']);
  questions[0].fail('No network');
  expect(shown().at(-1)).toBe('ERROR IN LOADING OPTIONS');
  expect(select.options[2].disabled).toBe(true);
  select.focus();
  expect(submit().values).toEqual({ USE: '3' });

  // The button leads to loadAgain, whose load asks anew. That is the second question.
  (surface.querySelector('.list-failure button') as HTMLElement).click();
  questions[1].answer(CODES);
  expect(shown()).toEqual(['--- Select An Option ---', 'None', 'Shop', 'Barn']);
  expect(select.value).toBe('3');
  select.focus();
  select.value = 'None';
  select.dispatchEvent(new Event('change', { bubbles: true }));
  // None is offered as an entry with the value "None", but what is submitted is an empty text.
  expect(submit().values).toEqual({ USE: '' });
});

test('a list follows the field that its query names, and no older answer takes its place', () => {
  const { find } = showForm(
    `<Field Name="KIND" Type="TextBox" Initial="a"/>
     <Field Name="USE" Type="LayerPopulatedDropDown" Layer="Codes" LabelFieldName="NAME" ValueFieldName="CODE" Query="KIND='$(KIND)'">
       <Listeners><Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.Refresh"><Field Name="KIND"/></Listener></Listeners>
     </Field>`,
    { record: recordOf({}) },
  );
  enter(find('#KIND'), 'b', false);
  expect(questions.map(({ params }) => params.query)).toEqual(["KIND='a'", "KIND='b'"]);
  // The newer question is answered first, which sets answered to 2. The reply to question 1 is
  // then below that and is dropped, so b stays.
  questions[1].answer([{ CODE: 'b', NAME: 'Of b' }]);
  questions[0].answer([{ CODE: 'a', NAME: 'Of a' }]);
  expect([...find<HTMLSelectElement>('select').options].map(({ value }) => value)).toEqual(['', 'b']);
});

test('a choice that the new list no longer has is missing, and one that came with the record is shown until then', () => {
  const required =
    '<Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Required"/></Validators>';
  const { find, submit } = showForm(
    `<Field Name="OWNER" Type="TextBox"/><Field Name="USE" Type="LayerPopulatedDropDown" Layer="Codes" LabelFieldName="NAME"
       ValueFieldName="CODE" Query="OWNER='$(OWNER)'">${required}<Listeners>
         <Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.Refresh"><Field Name="OWNER"/></Listener></Listeners></Field>`,
    { record: recordOf({ OWNER: 'a', USE: '9' }) },
  );
  questions[0].answer([{ CODE: '1', NAME: 'Shop' }]);
  const shown = () => find<any>('select').selectedOptions[0].textContent;
  // The first list lacks 9 and the choice still stays, without a caption. Nothing that the list
  // depends on has changed so far.
  expect([shown(), submit().values.USE]).toEqual(['9', '9']);

  enter(find('#OWNER'), 'ab', false);
  // From the second load on, ownValues is empty, so a whole list may take the choice away. A
  // failure carries no newValues and takes nothing.
  questions[1].fail('No network');
  expect(submit().values.USE).toBe('9');
  enter(find('#OWNER'), 'abc', false);
  // This list is whole and lacks 9, so the choice is emptied and Required complains. The 9 is
  // remembered in dropped.
  questions[2].answer([{ CODE: '1', NAME: 'Shop' }]);
  expect([shown(), Object.keys(submit().errors)]).toEqual([NO_CHOICE, ['USE']]);
  enter(find('#OWNER'), 'abcd', false);
  // Nothing is chosen now, so the remembered 9 is compared with the new list. It is found there
  // and chosen again, this time with a caption.
  questions[3].answer([{ CODE: '9', NAME: 'Barn' }]);
  expect([shown(), submit().values.USE]).toEqual(['Barn', '9']);
});

/** What becomes of the choice "9" with each list that may come after it. */
const LATER_LISTS: [string, (question: Question) => void, left: string][] = [
  ['has it', (question) => question.answer([{ CODE: '9', NAME: 'Barn' }]), '9'],
  ['does not come', (question) => question.fail('No network'), '9'],
  ['is another one', (question) => question.answer(CODES), ''],
];

test.each(LATER_LISTS)(
  'what was chosen on an earlier visit of the form, where the list %s by now',
  (_what, reply, left) => {
    const sections = [{ USE: 'own' }, { USE: '9' }];
    // In cameWith stands what the record had at first: "own" in the first section, and no 9
    // anywhere. Replacing the first "Field" changes just the tag's name, since LabelFieldName and
    // the others come later in the text.
    const { form, submit } = showForm(
      `${list('LayerPopulatedDropDown', 'Query="1=1"')}<Group Name="HOUSES" Type="Group">${list('MultiSelect', 'Query="1=1"').replace('Field', 'ChildField')}</Group>`,
      {
        record: recordOf({ USE: '9', HOUSES: sections }),
        cameWith: { USE: null, HOUSES: '[{"USE":"own"}]' },
      },
    );
    for (const question of questions) reply(question);
    // No list has "own", but it came with the record and so counts as one of the field's
    // ownValues. The 9 was chosen on the earlier visit and has to be in the new list.
    expect(submit().values).toEqual({ USE: left, HOUSES: [{ USE: 'own' }, { USE: left }] });
    // A list that has not come is asked for again.
    form.dispose();
  },
);

test.each(LATER_LISTS)(
  'whoever goes on with a choice before the new list is there waits for it: it %s',
  async (_what, reply, left) => {
    const { form } = showForm(list('LayerPopulatedDropDown', 'Query="1=1"'), {
      record: recordOf({ USE: '9' }),
      cameWith: { USE: null },
    });
    const goOn = vi.fn();
    const stay = vi.fn();
    form.validate(goOn, stay);
    // Lets promises that are already settled run first. Without this turn, the empty calls below
    // would not show that validate is waiting.
    await new Promise((resolve) => setTimeout(resolve));
    expect([goOn, stay].flatMap(({ mock }) => mock.calls)).toEqual([]);
    reply(questions[0]);
    // A failure ends the waiting too: fail marks the question as answered, so isAwaited turns
    // false and the 9 is kept. Where the list lacks it, stay is called with the emptied value.
    await vi.waitFor(() => expect(left ? goOn : stay).toHaveBeenCalledWith({ USE: left }, {}));
    // Whoever has seen that the choice is gone may go on without one.
    form.validate(goOn);
    expect(goOn).toHaveBeenLastCalledWith({ USE: left }, {});
    form.dispose();
  },
);

// CODES has four rows. With a limit of 4 the count is not below it, so more may exist and the 9
// stays. A limit of -1 is none: the list is whole and the 9 goes.
test.each([
  ['may have been cut off', '4', '9'],
  ['has no limit', '-1', ''],
])('a choice that a list lacks which %s', (_what, most, left) => {
  const { submit } = showForm(list('MultiSelect', `Query="1=1" MaxRecords="${most}"`), {
    record: recordOf({ USE: '9' }),
    cameWith: { USE: null },
  });
  questions[0].answer(CODES);
  expect(submit().values.USE).toBe(left);
});

test('several are chosen out of a searched list by touch and by keys, and stored when the field is left', async () => {
  const { find, submit, surface } = showForm(
    `${list('MultiSelect', `Query="1=1" Multi="true" CloseOnSelect="false"`)}<Field Name="NEXT" Type="TextBox"/>`,
    { record: recordOf({ USE: '3' }) },
  );
  questions[0].answer([...CODES, { CODE: '4', NAME: 'Barracks' }]);
  const box = find('#USE');
  const options = () =>
    [...surface.querySelectorAll('[role="option"]')].map(({ textContent }) => textContent);
  await userEvent.click(box);
  // Barn is chosen already through the stored 3, so it is not offered again.
  expect(options()).toEqual(['Shop', 'Barracks']);
  // Both Barn and Barracks match "bar", but Barn is taken, so Enter chooses Barracks.
  await userEvent.keyboard('bar{Enter}');
  expect([...surface.querySelectorAll('.choice')].map(({ textContent }) => textContent)).toEqual([
    'Barn',
    'Barracks',
  ]);
  // A click on a choice removes it, here Barn. Shop is then the first option, and is added behind
  // Barracks: the stored text 4,1 follows the order of choosing, not that of the list.
  await userEvent.click(surface.querySelector('.choice') as Element);
  await userEvent.click(surface.querySelectorAll('[role="option"]')[0]);
  expect(submit().values).toEqual({ USE: '4,1', NEXT: undefined });
  expect(options()).toEqual([]);
});

test('a tap below an open list reaches what it was meant for, and the list closes after it', async () => {
  const { find, surface } = showForm(
    `${list('MultiSelect', 'Query="1=1"')}<Field Name="SEEN" Type="CheckBox" Label="Seen"/>`,
    { record: recordOf({}) },
  );
  questions[0].answer(CODES);
  await userEvent.click(find('#USE'));
  expect(surface.querySelectorAll('[role="option"]')).toHaveLength(2);
  await userEvent.click(find('label[for="SEEN"]'));
  expect(find<HTMLInputElement>('#SEEN').checked).toBe(true);
  // The closing is waited for, as it comes after the click. A list that closed on the press could
  // move the label away from under the pointer.
  await vi.waitFor(() => expect(surface.querySelectorAll('[role="option"]')).toHaveLength(0));
});

test('a list comes from what the running workflow holds', () => {
  const codes = JSON2RecordSet({ Response: { Results: { Data: { Row: CODES } } } })[0];
  // One source is a record set, the other a plain array one step deeper. The path in StoreSource
  // is followed from here, step by step.
  const data = { codes, plain: { list: CODES } };
  StoreManager.init({
    QEL: combineReducers({ RF: formsReducer, MX: () => ({ Workflow: { data } }) } as any),
  });
  const { submit, surface } = showForm(
    ['codes', 'plain.list', 'plain.gone']
      .flatMap((source, index) =>
        ['LayerPopulatedDropDown', 'MultiSelect'].map(
          (type) =>
            `<Field Name="${type}${index}" Type="${type}" LabelFieldName="NAME" ValueFieldName="CODE" StoreSource="${source}"/>`,
        ),
      )
      .join(''),
    { record: recordOf({ LayerPopulatedDropDown1: '3' }), cameWith: { LayerPopulatedDropDown1: null } },
  );
  const offers = [...surface.querySelectorAll('select, [role="combobox"]')].map((control) => {
    (control as HTMLElement).focus();
    const options = control.closest('.columns')?.querySelectorAll('option, [role="option"]') ?? [];
    return [...options].map(({ textContent }) => textContent).filter((text) => text !== NO_CHOICE);
  });
  // Two fields for each source, the dropdown first. A plain array is no record set, so the
  // dropdown gets neither an answer nor a failure from it and goes on showing LOADING OPTIONS
  // beside its stored 3. The path plain.gone leads to nothing, which fails for both. With a store
  // source isAwaited stays false, so submitting is not held up.
  expect(offers).toEqual([
    ['Shop', 'Barn'],
    ['Shop', 'Barn'],
    ['3', 'LOADING OPTIONS'],
    ['Shop', 'Barn'],
    ['ERROR IN LOADING OPTIONS'],
    ['ERROR IN LOADING OPTIONS'],
  ]);
  // Nobody waits for one that can't come.
  expect(submit().values.LayerPopulatedDropDown1).toBe('3');
});

test('a list of thousands is whole, and draws only what can be seen', () => {
  const { find, surface } = showForm(list('MultiSelect', 'Query="1=1"'), { record: recordOf({}) });
  // More than a set takes: recordsOf reads these rows in slices of 2000, 2000 and 1000 and joins
  // them again.
  questions[0].answer(
    Array.from({ length: 5000 }, (_, index) => ({ CODE: `${index}`, NAME: `Use ${index}` })),
  );
  enter(find('#USE'), '', false);
  const rows = surface.querySelectorAll('[role="option"]');
  // The full count is told to assistive technology, though fewer than 100 rows are in the
  // document.
  expect(rows[0].ariaSetSize).toBe('5000');
  expect(rows.length).toBeLessThan(100);
  enter(find('#USE'), 'use 4999', false);
  expect(find('[role="option"]').textContent).toBe('Use 4999');
});

test('a caption stands for the value of its entry', () => {
  const { find, submit } = showForm(
    `<Field Name="USE" Type="MultiSelect" Layer="Codes" LabelFieldName="NAME" ValueFieldName="CODE" Query="1=1">
       <Parameter Name="ConvertLabelToValue" Value="TRUE"/></Field>`,
    { record: recordOf({ USE: 'barn' }) },
  );
  questions[0].answer(CODES);
  // The record holds the caption in small letters. It is matched without regard to case and
  // becomes the value 3 once the list is there.
  expect(find('#USE').value).toBe('Barn');
  find('#USE').focus();
  expect(submit().values).toEqual({ USE: '3' });
});

test('a record that is found while typing fills other fields in', async () => {
  const { find, submit, surface } = showForm(
    `<Field Name="PHONE" Type="TextBox"><Parameter Name="valuefieldname" Value="TEL"/>
       <Listeners><Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.SetValue"><Field Name="WHO"/></Listener></Listeners></Field>
     <Field Name="WHO" Type="LinkRecord" DataSource="People" Fields="GIVEN + ' ' + LAST" ValueField="LAST" AutoComplete="true" MinCharacters="2"/>`,
  );
  await userEvent.click(find('#WHO'));
  await userEvent.keyboard("O'");
  // The first character is below MinCharacters, so two keystrokes make one question.
  expect(questions).toHaveLength(1);
  // The blank before GIVEN and the one in the pattern make the text match at the start of a word:
  // " Mary O'Hara" contains " O'". All fields are asked for, since PHONE takes TEL from the record
  // that is found.
  expect(questions[0].params).toEqual({
    dataSource: 'People',
    fields: '*',
    connectionId: 'MX',
    query: "(' ' + GIVEN + ' ' + LAST like '% O''%')",
  });
  questions[0].answer([
    { LAST: " O'Hara ", TEL: '1' },
    { LAST: "O'Neil", TEL: '2' },
  ]);
  const options = () => surface.querySelectorAll<HTMLElement>('#resultList_WHO > li');
  expect([...options()].map(({ textContent }) => textContent)).toEqual(["O'Hara", "O'Neil"]);
  await userEvent.click(options()[0]);
  expect(submit().values).toEqual({ PHONE: '1', WHO: "O'Hara" });
  await userEvent.click(find('#WHO'));
  // No further question is answered here, so these suggestions come from the first answer. The
  // second arrow key reaches O'Neil.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  await userEvent.click(find('#PHONE'));
  expect(submit().values).toEqual({ PHONE: '2', WHO: "O'Neil" });
});

test('a record that is found late leaves alone what was entered meanwhile; two searching fields live side by side', async () => {
  const linkTo = (name: string) =>
    `<Field Name="${name}" Type="LinkRecord" DataSource="People" Fields="LAST" ValueField="LAST" AutoComplete="true"/>`;
  const filled = (name: string, from: string) =>
    `<Field Name="${name}" Type="TextBox"><Parameter Name="valuefieldname" Value="${from}"/>
      <Listeners><Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.SetValue"><Field Name="WHO"/></Listener></Listeners></Field>`;
  const { find, submit, surface } = showForm(
    linkTo('WHO') + linkTo('OTHER') + filled('PHONE', 'TEL') + filled('TOWN', 'TOWN'),
  );
  // Without the third argument the field is also left, so the note about the open search appears
  // in place of a list.
  enter(find('#WHO'), 'Hara');
  expect(find('.help-text').textContent).toContain('still being looked up');
  enter(find('#PHONE'), 'typed');
  questions[0].answer([{ LAST: 'Hara', TEL: '1', TOWN: 'Wren' }]);
  // LinkRecord hands the record over while it draws, so the redraw needs its turn before the
  // values are read.
  await Promise.resolve();
  // The field was no longer in use when its record came. TOWN is filled in, but PHONE keeps what
  // was typed in the meantime.
  expect(submit().values).toMatchObject({ PHONE: 'typed', TOWN: 'Wren' });

  enter(find('#OTHER'), 'Neil', false);
  questions[1].answer([{ LAST: 'Neil', TEL: '2', TOWN: 'Ford' }]);
  await Promise.resolve();
  // No other field listens to OTHER, so its record changes neither PHONE nor TOWN.
  expect(submit().values).toMatchObject({ PHONE: 'typed', TOWN: 'Wren' });

  enter(find('#OTHER'), 'Ne', false);
  const texts = () => [...surface.querySelectorAll('#resultList_OTHER > li')].map((each) => each.textContent);
  // Neil from the earlier answer still fits "Ne" and is offered without a new reply. It doesn't
  // fit "Nor", so there the status of the search is all that is left to show.
  expect(texts()).toEqual(['Neil']);
  enter(find('#OTHER'), 'Nor', false);
  expect(texts()).toEqual(['Searching…']);
});
