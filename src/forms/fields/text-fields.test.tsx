/*
 * Checks what text boxes do with thousands separators when the user leaves them, under several
 * phone languages. Each case enters text through the form helpers, then compares what the input
 * shows with what the form hands out. The second test puts a layer schema in the registries, which
 * decides before the field's own input mode does.
 */
import { beforeEach, expect, test } from 'vitest';
import { enter, openFormWorld, recordOf, showForm } from '../../../testing/form-world.ts';
import { inLanguage } from '../../../testing/time-zone.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources, resourceKey } from '../../foundation/registries/resources.ts';

beforeEach(openFormWorld);

// With "12.345" held, "12.346" becomes "12,346" in German, while "1.500" typed into an empty field
// becomes "1500". Leaving "1.500" as it stood changes nothing, because the box compares with what
// it held on focus.
test.each([
  ['de-DE', '', '1.500', '1500'],
  ['de-DE', '', '1.234.567,5', '1234567,5'],
  ['de-DE', '', '2.5', '2.5'],
  ['de-DE', '', '0.125', '0.125'],
  ['de-DE', '', '1 500.250', '1 500.250'],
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
      // The same text goes into a field without an input mode, which has to keep it as typed.
      enter(find('#TITLE'), typed);
      expect([find('#AREA').value, find('#TITLE').value]).toEqual([shown, typed]);
      expect(submit().values).toEqual({ AREA: shown, TITLE: typed });
    }),
);

test('a parcel number of digits alone keeps its points, since its layer holds texts there', () =>
  inLanguage('de-DE', () => {
    Connections.MX = { isReady: () => true } as any;
    const types = { AREA: 'double', NUMBER: 'string' };
    const AttributeType = Object.entries(types).map(([name, type]) => ({ name, Datatype: { type } }));
    const record = recordOf({});
    Resources[resourceKey(record.getResourceName()!, 'MX')] = {
      getMetadata: () => ({ Schema: { ElementType: { AttributeType } } }),
    } as any;
    // Both fields ask for decimals, so only the schema's types can make their results differ.
    const fields = Object.keys(types).map(
      (name) => `<Field Name="${name}" Type="TextBox" InputMode="decimal"/>`,
    );
    const { find, submit } = showForm(fields.join(''), { record });
    for (const name of Object.keys(types)) enter(find(`#${name}`), '12.345');
    expect(submit().values).toEqual({ AREA: '12345', NUMBER: '12.345' });
  }));
