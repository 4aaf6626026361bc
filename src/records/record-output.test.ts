/*
 * Pins down how a record is written out: single field values, the `Row` element of a transaction,
 * template data and the answer of one row. Most cases share one schema with a single datetime
 * field and one local moment. Dates are compared as local time, so language and time zone are
 * switched only inside the tests that depend on them.
 */
import { expect, test } from 'vitest';
import { inLanguage, inTimeZone } from '../../testing/time-zone.ts';
import { Point } from '../geometry/point.ts';
import { Polygon } from '../geometry/polygon.ts';
import { FieldTypes } from './answers/field-types.ts';
import { Record } from './record.ts';
import { getFieldValueFromMetadata } from './record-output.ts';
import { RecordSet } from './record-set.ts';
import { GetByKeyRowAction, StringRowAction } from './row-actions.ts';

/**
 * The name is in mixed case while the tests ask for `SOLD_ON`, so the lookup has to ignore letter
 * case.
 */
const metadata = {
  Schema: { ElementType: { AttributeType: [{ name: 'Sold_On', Datatype: { type: 'datetime' } }] } },
};
/**
 * Months count from 0, so this is 4 July, 09:05 local time.
 */
const morning = new Date(2016, 6, 4, 9, 5);

function attributesOf(row: Element): { [name: string]: string } {
  return Object.fromEntries([...row.attributes].map(({ name, value }) => [name, value]));
}

test.each([
  ['a date', morning, '2016-07-04T09:05:00'],
  ['a date as the database writes it', '2016-07-04 09:05:00.0', '2016-07-04T09:05:00'],
  ['a day', '2016-07-04', '2016-07-04T00:00:00'],
  ['a time in milliseconds', morning.getTime(), '2016-07-04T09:05:00'],
  ['a year without a century', '0026-07-04', '0026-07-04T00:00:00'],
  ['a blank text', ' ', ' '],
  ['a text that is no date', 'Lot 5', 'Lot 5'],
  ['nothing', null, null],
])('a date field that holds %s is written as the schema asks', (_what, value, written) => {
  // Text that can't be read as a date, blank text and null fall through to the plain rule and come
  // back unchanged.
  expect(getFieldValueFromMetadata(metadata, 'SOLD_ON', value)).toBe(written);
});

// On that day Santiago has no 00:00; the clock goes from midnight straight to 01:00.
test('a day is written as one also where the clock is put forward at its midnight', () =>
  inTimeZone('America/Santiago', () => {
    expect(getFieldValueFromMetadata(metadata, 'SOLD_ON', '2024-09-08')).toBe('2024-09-08T00:00:00');
    // Without a schema, a whole day gets the short form. The date's hour reads 1 here, so a bare
    // test for hour 0 would add a time of day.
    expect(getFieldValueFromMetadata(null, 'BUILT_ON', new Date(2024, 8, 8))).toBe('9/8/2024');
  }));

test.each([
  ['de-DE', '-2,5', '-2.5'],
  ['de-DE', '1.5', '1.5'],
  ['de-DE', '2 to 2,5', '2 to 2,5'],
  ['ar-EG', '٢٫٥', '2.5'],
  ['en-US', '1,234', '1,234'],
])('on a phone in %s, "%s" goes into a field for numbers as "%s"', (language, typed, written) =>
  inLanguage(language, () => {
    const attributes = { HEIGHT: 'double', SIGN: 'string' };
    const AttributeType = Object.entries(attributes).map(([name, type]) => ({ name, Datatype: { type } }));
    const texts = Object.keys(attributes).map((name) =>
      getFieldValueFromMetadata({ Schema: { ElementType: { AttributeType } } }, name, typed),
    );
    // Only the `double` field goes through `plainNumber`, which turns "-2,5" into "-2.5" in
    // German; the `string` field keeps what was typed.
    expect(texts).toEqual([written, typed]);
  }),
);

test('a row holds the text of every field that has a value, and its row actions', () => {
  const record = new Record();
  record.val('A', 5);
  record.val('B', null);
  record.val('SOLD_ON', morning);
  record.val('BUILT_ON', new Date(2016, 6, 4));
  record.val('TOLD_AT', morning);
  record.val('GEOMETRY', new Point(1, 2));
  record.val('LIST', [1, 2]);
  record.val('PASTED', 'gate\u000b code \u{1F511}');
  record.val('DATA', { a: 1 });
  record.val('SECTIONS', [{ a: 1 }, { a: morning }]);
  // Empty text is returned before the JSON rule applies, otherwise the attribute would hold two
  // quotation marks. `NOTE` below does go through `JSON.stringify` and gets its quotes.
  record.val('EMPTIED', '', FieldTypes.Json);
  record.val('NOTE', 'abc', FieldTypes.Json);
  // The third argument is an expression here, which makes `C` a calculated field: 5 + 2 = 7.
  record.val('C', 7, "record.val('A') + 2");
  // The bare object is neither kind of row action, so it must leave no child element.
  const actions = [new GetByKeyRowAction({ keyFields: 'APN', keyValues: 'a<b' }), {}, new StringRowAction()];
  record.val('_QEL_ROW_ACTION', actions);

  const row = record.toXml(document.implementation.createDocument(null, 'X'), false, null, metadata);

  // `B` is absent because null writes no attribute, `C` because it is calculated, and the row
  // actions because they become children. `PASTED` loses the vertical tab, which XML 1.0 can't
  // hold, but keeps the character beyond 16 bits.
  expect(attributesOf(row)).toEqual({
    A: '5',
    SOLD_ON: '2016-07-04T09:05:00',
    BUILT_ON: '7/4/2016',
    TOLD_AT: '2016-07-04T09:05:00',
    GEOMETRY: 'POINT(1 2)',
    LIST: '1,2',
    PASTED: 'gate code \u{1F511}',
    DATA: '{"a":1}',
    SECTIONS: '[{"a":1},{"a":"2016-07-04T09:05:00"}]',
    EMPTIED: '',
    NOTE: '"abc"',
  });
  expect([...row.children].map((child) => child.nodeName)).toEqual(['GetByKey', 'String']);
  expect(row.firstElementChild?.getAttribute('KeyValues')).toBe('a<b');
  // With `includeAllFields` set, the calculated field is written too.
  const whole = record.toXml(document.implementation.createDocument(null, 'X'), true);
  expect(whole.getAttribute('C')).toBe('7');
});

test('template data holds the live field map, or converted values when the schema is known', () => {
  const record = new Record('APN', 'Land/Parcels');
  record.setVals({ APN: '1-2', SOLD_ON: morning });
  const owners = new RecordSet();
  owners.setRecord(new Record());
  record.addLink('owners', owners);

  const data = record.toJSON();
  // Without metadata, `record` is the live map itself, so this assignment changes the record.
  data.record.APN = '1-3';
  expect(record.val('APN')).toBe('1-3');
  expect(data.owners).toHaveLength(1);
  expect(record.toJSON(metadata).record).toEqual({ APN: '1-3', SOLD_ON: '2016-07-04T09:05:00' });
  // `JSON.stringify` hands `toJSON` the property name, here the text "record", in the place of the
  // metadata. It has no schema, so the live values are used.
  expect(JSON.parse(JSON.stringify({ record })).record.record.APN).toBe('1-3');
});

test('an answer of one row has the extent of its geometry', () => {
  const record = new Record('APN', 'Land/Parcels');
  expect(record.toServerJSON().Response.Results).not.toHaveProperty('xMin');
  // A polygon without rings has no bounds, so the extent is left out instead of being written as
  // "undefined".
  record.val('GEOMETRY', new Polygon([]));
  expect(record.toServerJSON().Response.Results).not.toHaveProperty('xMin');
  record.val('GEOMETRY', new Point(10, 20));
  expect(record.toServerJSON().Response).toMatchObject({
    status: 'success',
    Results: {
      datasource: 'Land/Parcels',
      totalRecords: '1',
      xMin: '10',
      xMax: '10',
      yMin: '20',
      yMax: '20',
    },
  });
});
