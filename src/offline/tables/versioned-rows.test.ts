/*
 * Runs `TeTransaction` against a `notes` table and checks the rows it leaves and the message each
 * write ends with. Every test starts with a new writer and a clock that stands still, so the
 * seconds in the expected dates come from the writer, which dates a version at least one second
 * after the record's latest. `write` turns the callback into a text, and `rows` reads the table
 * through a separate handle opened under the same database name.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { makeDeviceTable, NOTES_METADATA } from '../../../testing/device-tables.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { type RecordValues, TeTransaction } from './versioned-rows.ts';

const DATABASE = 'row versions';
const database = openDatabase(DATABASE);
const NOW = '2026-05-04T09:30:00Z';

let writer: TeTransaction;

beforeEach(async () => {
  // Only `Date` is faked. Real timers keep running, so that asynchronous work in the database
  // can't get stuck waiting for them.
  vi.useFakeTimers({ now: new Date(NOW), toFake: ['Date'] });
  await makeDeviceTable(database, 'notes', NOTES_METADATA);
  writer = new TeTransaction('70_3', DATABASE, 'notes');
  return () => vi.useRealTimers();
});

/** Writes a record and tells how it ended. */
function write(action: 'Insert' | 'Update' | 'Delete', record: RecordValues): Promise<string> {
  // The promise never rejects: a refusal arrives as its message, so tests compare plain texts. A
  // write that had nothing to do also counts as 'written'.
  return new Promise((heard) => writer[action](record, (failure) => heard(failure?.message ?? 'written')));
}

/** What is said of each row, the oldest first: number, title, status, who made it and when, who retired it and when. */
async function rows(): Promise<string[]> {
  const names = ['TITLE', '_STATUS', '_CREATEDBY', '_CREATEDDATE', '_RETIREDBY', '_RETIREDDATE'];
  const found = await database.read('SELECT * FROM notes ORDER BY _SEQ_ID');
  // Null shows as '-', and the test day is cut off, so '2026-05-04T09:30:01Z' reads '09:30:01Z'. A
  // date of any other day stays whole.
  return found.map((row) =>
    names
      .map((name) => row[name] ?? '-')
      .join(' ')
      .replaceAll('2026-05-04T', ''),
  );
}

/**
 * Insert makes the id '70_7' of these. Insert and Update write their stamps into the record they
 * are given, so tests spread this into a new object; Delete stamps an object of its own and may
 * get it directly.
 */
const NOTE = { _SESSIONID: '70', _RECSEQ: 7 };

test('each change of a record is a row of its own, which retires the one before', async () => {
  expect(await write('Insert', { ...NOTE, TITLE: 'Gate', RANK: 2, STRANGE: 1, SHORT: 'calculated' })).toBe(
    'written',
  );
  expect(await write('Update', { ...NOTE, TITLE: 'Fence' })).toBe('written');
  expect(await write('Delete', NOTE)).toBe('written');
  expect(await write('Insert', { ...NOTE, TITLE: 'Gate again' })).toBe('written');
  expect(await rows()).toEqual([
    'Gate Deleted 70_3 09:30:00Z 70_3 09:30:01Z',
    'Fence Deleted 70_3 09:30:01Z 70_3 09:30:02Z',
    'Fence Deleted 70_3 09:30:02Z 70_3 09:30:03Z',
    'Gate again Active 70_3 09:30:03Z - -',
  ]);
  // RANK was not part of the update and is carried over from the first row. The sequence went in
  // as the number 7 and is kept as text.
  const kept = await database.read('SELECT _QEL_ID, _RECSEQ, RANK, SHORT FROM notes WHERE _SEQ_ID = 2');
  expect(kept).toEqual([{ _QEL_ID: '70_7', _RECSEQ: '7', RANK: 2, SHORT: null }]);
});

test('a save that changes nothing makes no version, which could take the place of a colleague’s', async () => {
  await write('Insert', { ...NOTE, TITLE: 'Gate' });
  // BODY drops out because it is null, and what remains only identifies the record or tells its
  // origin. Update then returns before it stamps anything, and the empty transaction still
  // succeeds.
  const marks = { _QEL_ID: '70_7', _CREATEDBY: '70_2', _CREATEDDATE: NOW, BODY: null };
  expect(await write('Update', { ...NOTE, ...marks })).toBe('written');
  expect(await rows()).toHaveLength(1);
});

test('what can not be later than the last version is refused', async () => {
  await write('Insert', { ...NOTE, TITLE: 'Gate' });
  // A version must be a second later than this one, which would fall in the year 10000. The
  // refusal comes before the old row is retired, so that row stays active.
  await database.read("UPDATE notes SET _CREATEDDATE = '9999-12-31T23:59:59Z' RETURNING 1");
  for (const action of ['Update', 'Delete'] as const)
    expect(await write(action, { ...NOTE, TITLE: 'Fence' })).toMatch('can not be changed');
  expect(await rows()).toEqual(['Gate Active 70_3 9999-12-31T23:59:59Z - -']);
});

test('whoever marks a record as deleted ends it, and can bring it back', async () => {
  await write('Insert', { ...NOTE, TITLE: 'Gate' });
  await write('Update', { ...NOTE, _STATUS: 'Deleted' });
  expect((await rows()).at(-1)).toBe('Gate Deleted 70_3 09:30:01Z - -');
  // Without `_STATUS` 'Active' only active rows are searched, so the deleted record counts as
  // missing.
  expect(await write('Update', { ...NOTE, TITLE: 'Late' })).toMatch('does not exist');
  // This finds the row that ended the record, as it is not retired yet and was created by the same
  // version id, '70_3'.
  await write('Update', { ...NOTE, _STATUS: 'Active' });
  expect((await rows()).slice(1)).toEqual([
    'Gate Deleted 70_3 09:30:01Z 70_3 09:30:02Z',
    'Gate Active 70_3 09:30:02Z - -',
  ]);
});

test('what can not be written says why, and leaves the table as it was', async () => {
  await write('Insert', { ...NOTE, TITLE: 'Gate' });
  const before = await rows();
  expect(await write('Insert', { ...NOTE, TITLE: 'Twice' })).toBe(
    'Failed to insert because record already exists',
  );
  const other = { _SESSIONID: '70', _RECSEQ: 8 };
  expect(await write('Update', other)).toBe('Failed to update because record does not exist');
  expect(await write('Delete', other)).toBe(
    'Failed to delete because record does not exist or is already deleted.',
  );
  expect(await rows()).toEqual(before);
  // No metadata is recorded for this table, so the write fails before it looks for a record.
  writer = new TeTransaction('70_3', DATABASE, 'sites');
  expect(await write('Insert', other)).toBe('Table "sites" does not exist!');
});

test('a field that nobody asked for keeps its value, and an empty one loses it', async () => {
  const shape = 'POLYGON((1 1,2 1,2 2,1 1))';
  await write('Insert', {
    ...NOTE,
    TITLE: 'Gate',
    BODY: 'Code 12',
    RANK: 3,
    GEOMETRY: { toString: () => shape },
  });
  // Files may write a field's name in other letters.
  await write('Update', { ...NOTE, TITLE: null, BODY: '', rank: '', GEOMETRY: null });
  // Null left TITLE and GEOMETRY alone, while the empty texts cleared BODY and, through `rank`,
  // RANK.
  const [row] = await database.read("SELECT TITLE, BODY, RANK, GEOMETRY FROM notes WHERE _STATUS = 'Active'");
  expect(row).toEqual({ TITLE: 'Gate', BODY: null, RANK: null, GEOMETRY: shape });
});

test.each([
  ['its id', { _QEL_ID: '0_900' }],
  ['its session and number, under whichever id it stands', { _SESSIONID: 'abc', _RECSEQ: 4 }],
])('a record of the data service is found by %s', async (_by, marks) => {
  const [id, session, number] = '_QEL_ID' in marks ? ['0_900', '0', '900'] : ['elsewhere', 'abc', '4'];
  // The row goes in by plain SQL, because the writer would set its own id, creator and date. Its
  // date is 90 minutes ahead of the faked clock.
  await database.transaction((transaction) => {
    transaction.execute(
      `INSERT INTO notes (_QEL_ID, _SESSIONID, _RECSEQ, TITLE, _STATUS, _CREATEDBY, _CREATEDDATE)
       VALUES (?, ?, ?, 'Gate', 'Active', '1', '2026-05-04T11:00:00Z')`,
      [id, session, number],
    );
  });
  // In the second case the id 'abc_4' matches nothing, and the search by session and number finds
  // the row. The new date is the later of 09:30:00 and 11:00:00 plus one second.
  expect(await write('Update', { ...marks, TITLE: 'Fence' })).toBe('written');
  // This device's clock is slow, and its change is the later one all the same.
  expect(await rows()).toEqual([
    'Gate Deleted 1 11:00:00Z 70_3 11:00:01Z',
    'Fence Active 70_3 11:00:01Z - -',
  ]);
  // The new version keeps the id of the row that was found, here 'elsewhere', and doesn't build
  // one from session and number.
  const kept = await database.read('SELECT _QEL_ID, _SESSIONID, _RECSEQ FROM notes WHERE _SEQ_ID = 2');
  expect(kept).toEqual([{ _QEL_ID: id, _SESSIONID: session, _RECSEQ: number }]);
});
