/*
 * Shows forms whose definitions hold mistakes and checks what still works. The table puts one
 * faulty piece beside a good field, which must still take and submit what is typed. The other
 * tests check that texts with attributes are shown as plain text, and which slips reach the log.
 * Console errors are muted before each test and restored after it, since these definitions log on
 * purpose.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { enter, openFormWorld, recordOf, showForm } from '../../testing/form-world.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { Resource } from '../resources/resource.ts';
import { registerWidget } from './fields/registry.ts';

beforeEach(() => {
  openFormWorld();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

const listening = (listener: string) =>
  `<Field Name="B" Type="TextBox"><Listeners>${listener}</Listeners></Field>`;

// Each row holds a title, which fills the `%s` of the test's name, and the faulty piece of
// definition that is put after the good field.
test.each([
  ['a listened field without a name', listening('<Listener Class="X"><Field>GOOD</Field></Listener>')],
  ['a class with attributes', listening('<Listener><Class a="1">X</Class><Field Name="GOOD"/></Listener>')],
  ['a group without fields', '<Group Name="G" Type="Group" Label="Empty"/>'],
  [
    'fields in what is no group',
    '<Field Name="B" Type="TextBox"><ChildField Name="C" Type="TextBox"/></Field>',
  ],
  ['two keys', '<Field Name="B" Type="TextBox"><Key>A</Key><Key>B</Key></Field>'],
  [
    'parameters with the names of our own members',
    `<Group Name="G" Type="Group"><Parameter Name="childfield" Value="x"/><Parameter Name="key" Value="x"/>
      <ChildField Name="B" Type="TextBox"><Parameter Name="name" Value="x"/></ChildField></Group>`,
  ],
  ['a widget that fails', '<Field Name="B" Type="Failing"/>'],
])('%s leaves the other fields alone', (_mistake, mistaken) => {
  registerWidget('failing', () => {
    throw new Error('never works');
  });
  // The record has one section of `G`, so that the rows with a group that has `B` in it have a
  // value to show.
  const { find, submit } = showForm(`<Field Name="GOOD" Type="TextBox"/>${mistaken}`, {
    record: recordOf({ G: [{ B: 'b' }] }),
  });
  enter(find('#GOOD'), 'typed');
  expect(submit().values.GOOD).toBe('typed');
});

test('texts with attributes of their own, or that stand there twice, are texts', () => {
  const { find, submit } = showForm(
    `<Field Name="A" Type="TextBox"><Label lang="en">Owner</Label>
      <HelpText>As on the door.</HelpText><HelpText>Or nobody.</HelpText>
      <Validators><Validator Class="Qel.Toolkit.UI.StatorForm.Validators.Length"><Message lang="en">Too short</Message>
        <Parameter Name="min"><Value unit="letters">5</Value></Parameter></Validator></Validators></Field>
    <Field Name="B" Type="RadioButtons"><Buttons><Button><ButtonLabel lang="en">Yes</ButtonLabel></Button></Buttons></Field>`,
  );
  expect(find('label').textContent).toBe('Owner');
  expect(find('.help-text').textContent).toBe('As on the door. Or nobody.');
  expect(find('.input-group-item').textContent).toBe('Yes');
  enter(find('#A'), 'Ida');
  // `Ida` has three letters and the validator asks for five. The error therefore appears only if
  // both the limit and the message are read from elements that carry attributes.
  expect(submit()).toMatchObject({ errors: { A: ' [ Too short ] ' } });
});

test('slips are told once in the log, with the name of the form and what follows', () => {
  const content = `<Data><Field Name="APN" Type="TextBax"/><Field Name="ASK" Type="TextBox">
    <Validators><Validator Class="Qel.None"/></Validators>
    <Listeners><Listener Class="Qel.Never"><Field Name="APN"/></Listener></Listeners></Field>
    <Group Name="MET" Type="Group"><ChildField Name="WHO" Type="TextBox"><Listeners><Listener Class="Qel.Never">
    <Field Name="WHO"/><Field Name="MET.WHO"/></Listener></Listeners></ChildField></Group></Data>`;
  // This connection hands over the definition at once, within the call of `getFile`, so nothing
  // below has to wait.
  Connections.MX = { getFile: (_params: object, success: (text: string) => void) => success(content) } as any;
  const layer = 'Acct.ida/Visits';
  // The layer knows `APN` alone, which is why `ASK` and `MET` are expected as warnings further
  // down.
  const attributes = [{ name: 'APN', Datatype: { type: 'text' } }];
  const Schema = { ElementType: { AttributeType: attributes } };
  new Resource(layer, 'MX').loadResourceMetadata({ Schema, Permissions: 'RW' });
  const told: string[] = [];
  for (const level of ['error', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation((text) => told.push(`${level} ${text}`));
  }
  // The form is shown twice, yet the expected list has each slip once. `Qel.Never` is even used by
  // two listeners and still appears a single time.
  for (let time = 0; time < 2; time++) {
    showForm('', { transformerPath: 'Forms/Visit.xml', record: recordOf({}, layer) });
  }
  vi.restoreAllMocks();
  // The connection is taken out before the assertion, so that it does not stay registered when
  // that fails.
  delete (Connections as any).MX;
  // Keeps the level and the first quoted name that a full stop follows. A text that does not begin
  // with the form's path gives undefined and fails the comparison.
  expect(told.map((text) => /^(\w+) Forms\/Visit\.xml: .*?"([^"]*)"\./.exec(text)?.slice(1))).toEqual([
    ['error', 'Qel.None'],
    ['error', 'Qel.Never'],
    // It stands in a section, and is called by that.
    ['error', 'WHO'],
    ['warn', 'ASK'],
    ['warn', 'MET'],
    ['error', 'textbax'],
  ]);
});
