/*
 * Checks how a record finds the fields that differ from what was read, and which values count as
 * the same content. A note read from an answer is edited by its methods, through its live field
 * map or inside a list; changedFields then compares it with the values noted at reading, and
 * noteAsRead makes the present ones the new base.
 */
import { expect, test } from 'vitest';
import { readWkt } from '../geometry/texts/wkt.ts';
import { JSON2RecordSet } from './answers/answer-reader.ts';
import { changedFields, isSameContent, noteAsRead } from './as-read.ts';
import { Record } from './record.ts';

const SQUARE = 'POLYGON((0 0,1 0,1 1,0 0))';

function readNote(): Record {
  const types = {
    ID: 'string',
    COUNT: 'int',
    DUE: 'date',
    PARTS: 'json',
    GEOMETRY: 'wkt',
    TEXT: 'string',
    FREE: 'string',
  };
  const AttributeType = [
    ...Object.entries(types).map(([name, type]) => ({ name, Datatype: { type } })),
    { name: 'TWICE', script: "record.val('COUNT') * 2" },
  ];
  // COUNT, DUE, PARTS and GEOMETRY are parsed on reading, so the record holds the number 5, a
  // date, a list and a shape rather than these texts.
  const Row = {
    ID: 'a',
    COUNT: '5',
    DUE: '2026-03-01',
    PARTS: '[{"KIND":"door","SEEN":["x"]}]',
    GEOMETRY: SQUARE,
    TEXT: 'old',
    FREE: null,
    TWICE: null,
  };
  const answer = { Response: { Results: { Data: { Row }, Schema: { ElementType: { AttributeType } } } } };
  return JSON2RecordSet(answer as never, 'ID', 'Notes')[0].getByIndex(0)!;
}

// TWICE is never expected, even when COUNT, which it reads, changes: calculated fields are left
// out. In the form's case the text 5 equals the number because of the field's type, and an empty
// text equals null.
test.each<[string, (record: Record) => unknown, string[]]>([
  ['nothing', () => {}, []],
  ['a value', (record) => record.val('TEXT', 'new'), ['TEXT']],
  ['a value and back', (record) => [record.val('TEXT', 'new'), record.val('TEXT', 'old')], []],
  ['what a calculated field follows', (record) => record.val('COUNT', 6), ['COUNT']],
  [
    'the same in the form that a form gives it',
    (record) =>
      record.setVals({
        COUNT: '5',
        DUE: '3/1/2026',
        FREE: '',
        GEOMETRY: SQUARE,
        PARTS: [{ SEEN: ['x'], KIND: 'door' }],
      }),
    [],
  ],
  ['a value that goes', (record) => record.val('COUNT', ''), ['COUNT']],
  ['a list, in place', (record) => record.val('PARTS')[0].SEEN.push('y'), ['PARTS']],
  ['the live field map', (record) => Object.assign(record.toJSON().record, { TEXT: 'new' }), ['TEXT']],
  ['a new field', (record) => record.setByName('MORE', 1), ['MORE']],
  ['a field that is left out', (record) => record.remove('TEXT'), []],
])('a record that was read knows what has changed: %s', (_what, change, names) => {
  const record = readNote();
  const earlier = record.clone();
  change(record);
  expect(changedFields(record)).toEqual(names);
  expect(changedFields(record.clone())).toEqual(names);
  expect(changedFields(earlier)).toEqual([]);
  noteAsRead(record);
  expect(changedFields(record)).toEqual([]);
});

test('a copy knows of its own changes, also in its shape and after the record itself was stored', () => {
  const record = readNote();
  const live = record.toJSON().record;
  const copy = record.clone();
  copy.val('GEOMETRY').points[1].x = 2;
  expect([changedFields(record), changedFields(copy)]).toEqual([[], ['GEOMETRY']]);
  // Record and copy share the noted values until noteAsRead gives the record a new map. Written
  // into the shared one, the new TEXT would make the copy, which still holds the old text, report
  // TEXT too.
  record.val('TEXT', 'new');
  noteAsRead(record);
  live.TEXT = 'newer';
  expect([changedFields(record), changedFields(copy)]).toEqual([['TEXT'], ['GEOMETRY']]);
});

test('nobody knows how a record was read that was made here', () => {
  const record = new Record();
  record.val('TEXT', 'new');
  expect([changedFields(record), changedFields(record.clone())]).toEqual([null, null]);
});

/**
 * The 250 milliseconds must not count, since dates are cut to whole seconds before they are
 * compared.
 */
const noon = new Date(2026, 2, 1, 12, 0, 0, 250);

// Null equals an empty text or list, but not 0 or false, which are values. The text 05 differs
// from 5 in a string field, where its zero matters.
test.each<[unknown, unknown, string | undefined, boolean]>([
  [undefined, '', undefined, true],
  [null, [], undefined, true],
  [null, 0, 'int', false],
  [null, false, 'bool', false],
  ['5', 5, 'int', true],
  ['5.0', 5, 'double', true],
  ['05', 5, 'string', false],
  ['05', '5', 'string', false],
  ['True', true, 'bool', true],
  ['0', false, 'bool', true],
  [noon, '2026-03-01T12:00:00', 'date', true],
  [noon, '2026-03-01T12:00:01', 'date', false],
  [noon, 'soon', 'date', false],
  [[{ A: 1, B: null }], [{ A: '1' }], undefined, true],
  [[{ A: 1 }], [{ A: 2 }], undefined, false],
  [[1, 2], [2, 1], undefined, false],
  [[{ AT: noon }], JSON.stringify([{ AT: noon }]), 'json', true],
  [readWkt(SQUARE), 'POLYGON ((0 0, 1 0, 1 1, 0 0))', undefined, true],
  [readWkt(SQUARE), readWkt('POINT(0 0)'), undefined, false],
])('%o and %o as a %s: the same content is %s', (one, other, dataType, isSame) => {
  // Asked both ways round, since either side may be the text and the other the date, list or
  // shape.
  expect([isSameContent(one, other, dataType), isSameContent(other, one, dataType)]).toEqual([
    isSame,
    isSame,
  ]);
});
