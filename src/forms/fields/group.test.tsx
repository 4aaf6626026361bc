/*
 * These tests work on groups through a whole form: sections are read from a record, added,
 * removed, checked and handed out again. They watch that a section's values, errors and elements
 * stay with it when its index changes, and that listeners look at the section they stand in. One
 * test replaces the connection to play a failed and a later successful load of linked records.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { enter, openFormWorld, pressAnswer, recordOf, showForm } from '../../../testing/form-world.ts';
import { Connections } from '../../foundation/registries/connections.ts';

/**
 * The listener names PEOPLE.NAME without an index, which stands for the NAME of the same section.
 * PHONE is hidden while that name is "nobody", in capitals or not.
 */
const PEOPLE = `<Group Name="PEOPLE" Type="Group" Label="People met" GroupLabel="Person">
  <ChildField Name="NAME" Type="TextBox" Label="Name"><Validators>
    <Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Required" Message="Enter the name"/></Validators></ChildField>
  <ChildField Name="PHONE" Type="TextBox" Initial="555"><Listeners>
    <Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.Hide"><Field Name="PEOPLE.NAME"><Validators>
      <Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Equality"><Parameter Name="value" Value="nobody"/></Validator>
    </Validators></Field></Listener></Listeners></ChildField>
</Group>`;

/**
 * toEqual treats an undefined member like an absent one, so spreading these demands that a section
 * has no system values, such as the _QEL_ID of a removed one.
 */
const SYSTEM = { _QEL_ID: undefined, _RECSEQ: undefined, _SESSIONID: undefined, _CREATEDBY: undefined };

beforeEach(openFormWorld);

test('sections come from the record, can be added and removed, and keep what belongs to them', async () => {
  const record = recordOf({
    PEOPLE: JSON.stringify([
      { NAME: 'Ida', _QEL_ID: '7' },
      { NAME: '' },
      { NAME: 'Jo', PHONE: '1', NOTE: 'deaf' },
    ]),
  });
  const { find, submit, surface } = showForm(PEOPLE, { record });
  const titles = () => [...surface.querySelectorAll('h6')].map(({ textContent }) => textContent);
  expect(titles()).toEqual(['Person 1', 'Person 2', 'Person 3']);
  expect(submit().errors).toEqual({ 'PEOPLE[1].NAME': ' [ Enter the name ] ' });
  // The element itself is remembered, to show later that the section moved up with it and wasn't
  // drawn anew.
  const jo = find('#PEOPLE\\[2\\]\\.NAME');

  // An empty section goes without a question; the ones behind it move up with their elements.
  surface.querySelectorAll<HTMLElement>('.fa-times')[1].click();
  expect(titles()).toEqual(['Person 1', 'Person 2']);
  expect(find('#PEOPLE\\[1\\]\\.NAME')).toBe(jo);
  // The error was stored under the index 1. It must go with its section and not pass to Jo, who
  // takes that place.
  expect(find('small')).toBeNull();

  find<HTMLElement>('.fa-plus').click();
  expect(document.activeElement).toBe(find('#PEOPLE\\[2\\]\\.NAME'));
  expect(find('#PEOPLE\\[2\\]\\.PHONE').value).toBe('555');
  enter(find('#PEOPLE\\[2\\]\\.NAME'), 'Sam');
  // Ida's section has entries, so this click asks first and the removal follows only after the
  // answer.
  surface.querySelectorAll<HTMLElement>('.fa-times')[0].click();
  await pressAnswer('Remove');
  await vi.waitFor(() => expect(titles()).toHaveLength(2));
  // NOTE has no field in the group, but it came with the record and must be handed out again.
  expect(submit().values).toEqual({
    PEOPLE: [
      { ...SYSTEM, NAME: 'Jo', PHONE: '1', NOTE: 'deaf' },
      { ...SYSTEM, NAME: 'Sam', PHONE: '555' },
    ],
  });
});

test('a field of a section listens to its own section', () => {
  const record = recordOf({ PEOPLE: [{ NAME: 'Ida' }, { NAME: 'Jo' }] });
  const { find } = showForm(PEOPLE, { record });
  const isShown = (index: number) => !find(`#PEOPLE\\[${index}\\]\\.PHONE`).closest('.hide');
  enter(find('#PEOPLE\\[1\\]\\.NAME'), 'Nobody', false);
  expect([isShown(0), isShown(1)]).toEqual([true, false]);
});

test('a tap that leaves a wrong field reaches what lies below it', async () => {
  const { find, surface } = showForm(
    `<Field Name="A" Type="TextBox"><Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Required"/></Validators></Field>${PEOPLE}`,
  );
  await userEvent.click(find('#A'));
  // Leaving A makes its error due, and a message drawn between press and release would push the
  // link away from under the pointer. So the click has to count first, and the message is awaited
  // afterwards.
  await userEvent.click(find('.fa-plus'));
  expect(surface.querySelectorAll('h6')).toHaveLength(1);
  await vi.waitFor(() => expect(find('#A-error')).not.toBeNull());
});

test('a group whose linked records did not come says so, and adds them once they are there', () => {
  const row = { 'RL._QEL_ID': '9', 'RL.NAME': 'Ida' };
  // The first record set has no data, so the rows must be found in the second one, and their names
  // lose the prefix "RL.".
  const RecordSet = [{ Resource: 'a' }, { Resource: 'b', Data: { Row: [row] } }];
  let isCut = true;
  Connections.MX = {
    getJson: (
      _page: string,
      _params: object,
      success: (answer: object) => void,
      fail: (error: Error) => void,
    ) => (isCut ? fail(new Error('No network')) : success({ Response: { Results: { RecordSet } } })),
  } as any;
  const link = `<Link>${JSON.stringify({ People: { To: 'P', RTable: 'R' } })}</Link>`;
  const { find, submit } = showForm(link + PEOPLE.replace('<Group', '<Group LinkName="People"'), {
    record: recordOf({}),
  });
  find<HTMLElement>('.fa-plus').click();
  enter(find('#PEOPLE\\[0\\]\\.NAME'), 'Jo');
  const tryAgain = () => find<HTMLElement>('.list-failure button');
  // This attempt fails again, so the button must remain for the next one. What loads then is put
  // behind the section that was entered meanwhile.
  tryAgain().click();
  isCut = false;
  tryAgain().click();
  expect(tryAgain()).toBeNull();
  expect(submit().values.PEOPLE).toMatchObject([{ NAME: 'Jo' }, { NAME: 'Ida', _QEL_ID: '9' }]);
  delete (Connections as any).MX;
});

test('what a listener hides in a section is neither checked nor handed out as it was typed; what the definition hides stays', () => {
  const required =
    '<Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Required"/></Validators>';
  const hide = `<Listeners><Listener Class="Qel.Toolkit.UI.StatorForm.Listeners.Hide"><Field Name="PEOPLE.NAME"><Validators>
    <Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Equality"><Parameter Name="value" Value="nobody"/></Validator></Validators></Field></Listener></Listeners>`;
  const { find, submit } = showForm(
    `<Group Name="PEOPLE" Type="Group"><ChildField Name="NAME" Type="TextBox"/>
       <ChildField Name="PHONE" Type="TextBox">${required}${hide}</ChildField>
       <ChildField Name="KIND" Type="TextBox" Hidden="true"/><ChildField Name="SHOWN" Type="ReadOnly" Initial="of new ones"/></Group>`,
    { record: recordOf({ PEOPLE: [{ NAME: 'Ida', PHONE: '1', KIND: 'k', SHOWN: 'hers' }, { NAME: 'Jo' }] }) },
  );
  expect(find('.colon').textContent).toBe('hers');
  expect(submit().errors).toEqual({ 'PEOPLE[1].PHONE': '' });
  // PHONE is typed over before its listener hides it. The first section then hands out the "1" of
  // its record and not "234", while the second has no earlier value and, though the field is
  // required, no error. KIND is hidden by the definition and keeps its value.
  enter(find('#PEOPLE\\[0\\]\\.PHONE'), '234', false);
  for (const index of [0, 1]) enter(find(`#PEOPLE\\[${index}\\]\\.NAME`), 'nobody', false);
  const [first, second] = submit().values.PEOPLE;
  expect(first).toMatchObject({ PHONE: '1', KIND: 'k' });
  expect(second.PHONE).toBeUndefined();
});
