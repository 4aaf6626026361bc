/*
 * Runs one kept entry through `keepEntries` and `entriesFor`, and checks which records get it
 * back.
 */
import { expect, test } from 'vitest';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { entriesFor, keepEntries, ownerOf } from './step-entries.ts';

const read = (TITLE: string, layer = 'Notes', row = {}) =>
  JSON2RecordSet([{ ...row, TITLE }], null, layer)[0].getByIndex(0)!;

test.each([
  ['the record itself', read('Fence'), true],
  ['another record whose row came without a key, too', read('Gate'), false],
  ['a record of another layer', read('Fence', 'Sites'), false],
  ['one that has a key', read('Fence', 'Notes', { _QEL_ID: '7_1' }), false],
])('what was typed into a row without a key is for that one: %s', (_what, record, isSame) => {
  // The owner is named by what the record came with, so the changed BODY doesn't matter. For
  // another owner "Wall" is dropped, because TITLE came with "Fence" and only fields empty in both
  // records are carried over.
  const drafts = new Map();
  const first = read('Fence');
  first.val('BODY', 'Broken');
  keepEntries(drafts, 'ask', { typed: { TITLE: 'Wall' }, cameWith: { TITLE: 'Fence' }, of: ownerOf(first) });
  expect(entriesFor(drafts, 'ask', record)?.typed).toEqual(isSame ? { TITLE: 'Wall' } : {});
});
