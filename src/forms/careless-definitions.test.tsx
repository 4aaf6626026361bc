import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { enter, openFormWorld, recordOf, showForm } from '../../testing/form-world.ts';
import { registerWidget } from './fields/registry.ts';

beforeEach(() => {
  openFormWorld();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

const listening = (listener: string) =>
  `<Field Name="B" Type="TextBox"><Listeners>${listener}</Listeners></Field>`;

test.each([
  ['a listened field without a name', listening('<Listener Class="X"><Field>GOOD</Field></Listener>')],
  ['a class with attributes', listening('<Listener><Class a="1">X</Class><Field Name="GOOD"/></Listener>')],
  ['a group without fields', '<Group Name="G" Type="Group" Label="Empty"/>'],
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
  const { find, submit } = showForm(`<Field Name="GOOD" Type="TextBox"/>${mistaken}`, {
    record: recordOf({ G: [{ B: 'b' }] }),
  });
  enter(find('#GOOD'), 'typed');
  expect(submit().values.GOOD).toBe('typed');
});

test('a caption with attributes, or one that stands there twice, is a text', () => {
  const { find } = showForm(
    `<Field Name="A" Type="TextBox"><Label lang="en">Owner</Label>
      <HelpText>As on the door.</HelpText><HelpText>Or nobody.</HelpText></Field>`,
  );
  expect(find('label').textContent).toBe('Owner');
  expect(find('.help-text').textContent).toBe('As on the door. Or nobody.');
});
