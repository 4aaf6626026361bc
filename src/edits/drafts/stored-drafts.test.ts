import { expect, test } from 'vitest';
import { Record } from '../../records/record.ts';
import { markOf, markRecords, noteArrival, noteUnchanged } from './draft-marks.ts';
import { findStoredDrafts } from './stored-drafts.ts';

test('a draft is stored when each of its records is, or is as it was, however often one of them is found', async () => {
  const records = [new Record('_QEL_ID', 'Notes'), new Record('_QEL_ID', 'Notes')];
  markRecords(records, 'visit');
  const first = markOf(records[0])!;
  // The app has ended before the edit left the device: its arrival is found out once more.
  for (let start = 0; start < 2; start++) await noteArrival([first]);
  expect(await findStoredDrafts()).toEqual(new Set());
  noteUnchanged(records[1]);
  await expect.poll(findStoredDrafts).toEqual(new Set(['visit']));
});
