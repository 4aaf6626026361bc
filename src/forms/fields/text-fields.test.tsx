import { beforeEach, expect, test } from 'vitest';
import { enter, openFormWorld, recordOf, showForm } from '../../../testing/form-world.ts';
import { inLanguage } from '../../../testing/time-zone.ts';

beforeEach(openFormWorld);

test.each([
  ['de-DE', '', '1.500', '1500'],
  ['de-DE', '', '1.234.567,5', '1234567,5'],
  ['de-DE', '', '2.5', '2.5'],
  ['de-DE', '12.345', '12.346', '12,346'],
  ['de-DE', '1.500', '1.500', '1.500'],
  ['en-US', '', '1,500', '1500'],
  ['en-US', '1.5', '1.500', '1.500'],
  ['en-US', '', '1,5', '1,5'],
  ['fr-FR', '', '1 500,5', '1500,5'],
])(
  'on a phone in %s, a field for numbers with "%s" that is left with "%s" shows "%s"',
  (language, held, typed, shown) =>
    inLanguage(language, () => {
      const { find, submit } = showForm(
        '<Field Name="AREA" Type="TextBox" InputMode="decimal"/><Field Name="TITLE" Type="TextBox"/>',
        { record: recordOf({ AREA: held, TITLE: held }) },
      );
      enter(find('#AREA'), typed);
      enter(find('#TITLE'), typed);
      expect([find('#AREA').value, find('#TITLE').value]).toEqual([shown, typed]);
      expect(submit().values).toEqual({ AREA: shown, TITLE: typed });
    }),
);
