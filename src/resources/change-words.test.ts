/*
 * Checks the wording of saved changes, first as a title with a text and then as a short phrase.
 */
import { expect, test } from 'vitest';
import { describeChange, nameChange } from './change-words.ts';

// "Noor" and "Halvard" have 11 characters together and no blank, so a space joins them; the blanks
// in "129 Granary Lane" call for a comma. "2" and "11-114-18" hold no lower-case letter, so their
// field names go along.
test.each([
  [
    'its name and its photo',
    { _DESCRIPTOR: 'Fence over the line', BODY: 'New', IMAGE_BODY: 'file:///a.jpg' },
    'Fence over the line, with 1 photo',
  ],
  [
    'neither codes nor dates',
    { NOTETYPE: 'TEXT', DAY: '2026-12-24T23:06:00', TITLE: 'Dog in the yard' },
    'Dog in the yard',
  ],
  ['both halves of a name', { GIVENNAME: 'Noor', SURNAME: 'Halvard', _SESSIONID: 'a' }, 'Noor Halvard'],
  ['a name and a state', { NAME: '129 Granary Lane', SITE_STATUS: 'Visited' }, '129 Granary Lane, Visited'],
  ['the fields of what says nothing alone', { STOREYS: '2', APN: '11-114-18' }, 'STOREYS: 2, APN: 11-114-18'],
  ['the words of a drawn text', { DRAW_TYPE: '1', LABEL: 'Gate', GEOMETRY: 'POINT(1 1)' }, 'Gate'],
  ['the kind of a drawing', { DRAW_TYPE: '5', _SYMBOLOGY: 'BasicSymbolizer=SIZE:4' }, 'Circle'],
])('a change says %s', (_what, values, text) => {
  expect(describeChange({ action: 'Insert', resource: 'Acct.ida/Notes', values }, 'MX')).toEqual({
    title: 'New: Notes',
    text,
  });
});

// "Addresses" loses "es" after "ss", and the last rule then spares the double "s"; "LandUses" is
// split before its "s" goes.
test.each([
  ['Insert', 'Acct.ida/Inspections', 'new inspection'],
  ['Update', 'Acct.Public.Property/Addresses', 'changed address'],
  ['Delete', 'Acct.Public.Property/LandUses', 'deleted land use'],
])('%s in %s is called "%s"', (action, resource, words) => {
  expect(nameChange(action, resource)).toBe(words);
});
