/*
 * Sends values through `writeDown` and `readBack` and compares what comes back with what went in.
 * Most cases go through JSON text on the way, so nothing can survive merely because an object was
 * passed along. One text stands for a photo: it is swapped for the id `p1` and looked up again on
 * reading.
 */
import { beforeAll, expect, test } from 'vitest';
import { inTimeZone } from '../../../testing/time-zone.ts';
import { Circle } from '../../geometry/circle.ts';
import { Point } from '../../geometry/point.ts';
import { loadScriptHost } from '../../platform/scripts/script-host.ts';
import { FieldTypes } from '../../records/answers/field-types.ts';
import { changedFields, noteAsRead } from '../../records/as-read.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { readBack, writeDown } from './written-values.ts';

beforeAll(loadScriptHost);

const photo = `data:image/jpeg;base64,${'A'.repeat(100)}`;
const texts = { idOf: (text: string) => (text === photo ? 'p1' : undefined) };
const throughText = (value: unknown) =>
  readBack(JSON.parse(JSON.stringify(writeDown(value, texts))), (id) => (id === 'p1' ? photo : undefined));

test('records come back with their types, shapes, photos, calculated fields and links', () => {
  const parcel = new Record(['APN'], 'Parcels');
  parcel.val('APN', '7', FieldTypes.String);
  parcel.val('ACRES', 2, FieldTypes.Double);
  // The third argument is a script here, not a field type. Reading passes it on in the same place,
  // so the field stays calculated.
  parcel.val('TWICE', null, "record.val('ACRES') * 2");
  parcel.val('SOLD', new Date(2025, 1, 3), FieldTypes.Date);
  parcel.val('GEOMETRY', new Circle([new Point(1, 2), new Point(1, 3)]), FieldTypes.Geometry);
  parcel.val('PHOTO', photo);
  const note = new Record(['_QEL_ID'], 'Notes');
  note.val('_QEL_ID', 'n1');
  const notes = new RecordSet(['_QEL_ID']);
  notes.setRecord(note);
  parcel.addLink('notes', notes);
  // They link to each other.
  const parcels = new RecordSet(['APN']);
  parcels.setRecord(parcel);
  // This closes the circle. Writing ends only because an item gets its place before its contents
  // are written, and reading registers a record before its links.
  note.addLink('parcel', parcels);

  const copy: Record = throughText({ records: parcels }).records.getByIndex(0);
  expect(copy.getNames()).toEqual(parcel.getNames());
  expect([copy.getKey(), copy.getResourceName(), copy.getDataTypeByName('ACRES')]).toEqual([
    '7',
    'Parcels',
    'double',
  ]);
  expect(copy.val('SOLD')).toEqual(new Date(2025, 1, 3));
  expect(copy.val('PHOTO')).toBe(photo);
  expect(copy.val('GEOMETRY')).toBeInstanceOf(Circle);
  expect(String(copy.val('GEOMETRY'))).toBe(String(parcel.val('GEOMETRY')));
  // 5 * 2 gives 10; a copy that had kept only the result would still say 4.
  copy.val('ACRES', 5);
  expect(copy.val('TWICE')).toBe(10);
  const [linked] = copy.getProperty('link').notes.toArray();
  expect(linked.getProperty('link').parcel.getByIndex(0)).toBe(copy);
});

test('a record that is taken up again knows what the user has changed, also one that an earlier version of the app has kept', () => {
  const note = new Record(['_QEL_ID'], 'Notes');
  for (const name of ['_QEL_ID', 'TITLE', 'PHOTO']) note.val(name, 'old');
  noteAsRead(note);
  // The clone must be taken before the changes below, as it holds the old values to compare with.
  note.setProperty('former', note.clone());
  note.val('PHOTO', photo);
  note.val('BODY', 'new');
  const written: any = JSON.parse(JSON.stringify(writeDown(note, texts)));
  const changesIn = (value: any) => changedFields(readBack(value, () => photo));
  expect(changesIn(written)).toEqual(['PHOTO', 'BODY']);
  // Without `asRead` the reader falls back on `former`, which has no BODY, so that field still
  // counts as changed.
  for (const item of written.items) delete item.asRead;
  expect(changesIn(written)).toEqual(['PHOTO', 'BODY']);
});

test('a date is the same day where the draft is taken up again', async () => {
  let draft: any;
  await inTimeZone('America/New_York', () => {
    draft = writeDown(new Date(2026, 4, 4), texts);
  });
  // Midnight in New York is 21:00 on 3 May here, so a kept instant would give the wrong day.
  await inTimeZone('America/Los_Angeles', () => {
    expect(readBack(draft, () => undefined)).toEqual(new Date(2026, 4, 4));
  });
  const older = { value: { '~': 'date', time: 5000 }, items: [] };
  expect(readBack(older, () => undefined)).toEqual(new Date(5000));
});

test('what a user has typed never passes for something else; what has no text form is left out', () => {
  // Tables with their own `~` are written as entries, so the inner one doesn't turn into the
  // photo.
  const table = { '~': 'item', place: 3, list: [1, undefined, { '~': 'text', id: 'p1' }], run: () => 1 };
  expect(throughText(table)).toEqual({ '~': 'item', place: 3, list: [1, null, { '~': 'text', id: 'p1' }] });
});
