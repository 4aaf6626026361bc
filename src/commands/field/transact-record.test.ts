/*
 * Saves records with `TransactRecord` against a test world and checks both sides: what the
 * caller's callback hears and which rows the data service received. `transact` runs one command
 * and reduces its outcome to a text, `sent` names the rows of the latest transaction, and `read`
 * fetches a record as it is stored. World, session and undo history last for the whole file, so
 * the tests look at the latest transaction or count from a number they took themselves. A test
 * that leaves a group of changes open would disturb those after it.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { openSession, openVersion } from '../../../testing/session.ts';
import '../../edits/names.ts';
import { addOutbox, discardUnacceptedEdit } from '../../edits/queue/waiting-edits.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { readBack, writeDown } from '../../state/drafts/written-values.ts';
import { type TransactParameters, TransactRecord } from './transact-record.ts';

const NOTES = 'Wrenford.ida/Notes';
const SITES = 'Wrenford.ida/Sites';

let world: TestWorld;
const registry = new ObjectRegistry();
registry.addObject('connectionID', 'MX');

beforeAll(async () => {
  localStorage.clear();
  world = await openWorld();
  await openSession(world);
  await openVersion();
  // Both layers are loaded before any test asks them for a new record.
  for (const name of [NOTES, SITES])
    await new Promise((done) => Resource.getResource(name, 'MX')!.loadResourceMetadata(done));
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
// Refusals, delays and a lost network are set in the shared world and would otherwise last into
// the next test.
afterEach(() => world.control({ mend: true }));
afterAll(() => {
  delete Connections.MX;
  vi.restoreAllMocks();
});

/**
 * Each new record has a geometry, so that a test can tell from the XML whether geometries were
 * sent.
 */
function newRecord(resource: string, title: string): Record {
  const record = Resource.getResource(resource, 'MX')!.getNewRecord();
  record.val(resource === NOTES ? 'TITLE' : 'NAME', title);
  record.val('GEOMETRY', 'POINT(-98.1 38.4)');
  return record;
}

function setOf(...records: Record[]): RecordSet {
  const recordSet = new RecordSet(['_QEL_ID']);
  recordSet.addRecordCollection(records);
  return recordSet;
}

/** The record as the data service has it. */
async function read(record: Record): Promise<RecordSet> {
  const query = { datasource: NOTES, fields: '*', query: `_QEL_ID = '${record.getKey()}'` };
  const answer = await new Promise<any>((done, fail) => Connections.MX.query(query, done, fail));
  return JSON2RecordSet(answer, ['_QEL_ID'], NOTES)[0];
}

/** How the one callback was called: the message of the failure, or "stored". */
async function transact(recordSet: unknown, params: TransactParameters): Promise<string> {
  const callback = vi.fn();
  new TransactRecord(params, { applicationObjects: registry } as any).exec(recordSet, callback);
  await vi.waitFor(() => expect(callback).toHaveBeenCalled());
  // The first call ends the wait above. This pause gives a wrong second call time to show up
  // before the calls are counted.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(callback).toHaveBeenCalledOnce();
  // Any second argument counts as a failure, so success means that the callback got the record set
  // and nothing else.
  const [given, ...failures] = callback.mock.calls[0];
  expect(given).toBe(recordSet);
  return failures.length > 0 ? errorMessage(failures[0]) : 'stored';
}

/** The rows of the latest transaction. */
async function sent(): Promise<string[]> {
  const { transactions } = await world.state();
  // A row for Wrenford.ida/Notes reads "Insert Notes". Before the first transaction the list is
  // empty.
  return (transactions.at(-1)?.rows ?? []).map(
    ({ action, resource }: any) => `${action} ${resource.split('/').pop()}`,
  );
}

test('a record goes out with those that are linked to it, and can be changed and deleted afterwards', async () => {
  const [note, other] = [newRecord(NOTES, 'one'), newRecord(NOTES, 'two')];
  // The layer has no such field. It stays with the record, but isn't sent.
  note.val('HAS_DOG', 'true');
  note.addLink('SITES', setOf(newRecord(SITES, 'a'), newRecord(SITES, 'b')));
  const recordSet = setOf(note, other);
  // The set holds two notes, but without TransactRecordSet only the first goes out, together with
  // its two linked sites.
  expect(await transact(recordSet, { operation: 'Insert' })).toBe('stored');
  expect(await sent()).toEqual(['Insert Notes', 'Insert Sites', 'Insert Sites']);
  expect((await world.state()).transactions.at(-1).xml).not.toMatch(/POINT|HAS_DOG/);
  expect(note.val('HAS_DOG')).toBe('true');
  // Once the linked records are stored, the inserted note no longer carries them.
  expect(note.getProperty('link')).toBeFalsy();

  // Switches may be written as texts. With this one the whole set goes out, here "two" and the
  // site "c", and geometries go along only because they are asked for.
  const whole = { operation: 'Insert', TransactRecordSet: 'TRUE', includeGeometry: true };
  expect(await transact(setOf(other, newRecord(SITES, 'c')), whole)).toBe('stored');
  expect(await sent()).toEqual(['Insert Notes', 'Insert Sites']);
  expect((await world.state()).transactions.at(-1).xml).toContain('POINT');
  note.val('TITLE', 'changed');
  expect(await transact(recordSet, { operation: 'Update' })).toBe('stored');
  expect(await sent()).toEqual(['Update Notes']);
  expect((await world.state()).transactions.at(-1).xml).toContain('changed');
  expect(await transact(recordSet, { operation: 'Delete' })).toBe('stored');
  expect(await sent()).toEqual(['Delete Notes']);
  // Undoing a delete inserts the record again, and that has to include the geometry, or it would
  // come back without its place.
  OperationManager.undo(true);
  // `undo` gives nothing to wait for here, so the service is asked until the insert has arrived.
  await expect.poll(sent).toEqual(['Insert Notes']);
  expect((await world.state()).transactions.at(-1).xml).toContain('POINT');
  expect(OperationManager.isGroupOpen()).toBe(false);
});

test('an undo goes back to what the record held when the user began to edit it, and passes over a save that changed nothing', async () => {
  const note = newRecord(NOTES, 'as it was');
  await transact(setOf(note), { operation: 'Insert' });
  const [shown] = (await read(note)).toArray();
  // The second "changed" alters nothing. It is reported as stored but must not become a step of
  // its own, so two undos are enough to get from "changed again" to "as it was".
  for (const title of ['changed', 'changed', 'changed again']) {
    shown.val('TITLE', title);
    expect(await transact(setOf(shown), { operation: 'Update' })).toBe('stored');
  }
  const titles: unknown[] = [];
  // Three titles are read with an undo after the first and the second. Each undo is waited for by
  // its transaction, or the next reading could still find the old title.
  for (let step = 0; step < 3; step++) {
    titles.push((await read(note)).getByIndex(0)!.val('TITLE'));
    const { length } = (await world.state()).transactions;
    if (step < 2) OperationManager.undo(true);
    if (step < 2) await expect.poll(async () => (await world.state()).transactions.length).toBe(length + 1);
  }
  expect(titles).toEqual(['changed again', 'changed', 'as it was']);
  // Who goes on with the record sees that, and may enter the same once more.
  expect(shown.val('TITLE')).toBe('as it was');
  // This text was saved before, but the undo has taken it back. It must count as a change again,
  // compared with what the record holds now.
  shown.val('TITLE', 'changed again');
  expect(await transact(setOf(shown), { operation: 'Update' })).toBe('stored');
  expect((await read(note)).getByIndex(0)!.val('TITLE')).toBe('changed again');
});

test('what was refused goes out when it is saved once more, also without a further change', async () => {
  const note = newRecord(NOTES, 'first');
  await transact(setOf(note), { operation: 'Insert' });
  note.val('TITLE', 'refused');
  // The first save has to use up all three refusals, since the second one is expected to get
  // through.
  await world.control({ refuse: { resource: NOTES, message: 'locked', times: 3 } });
  expect(await transact(setOf(note), { operation: 'Update' })).toMatch('locked');
  // Nothing is entered between the two saves. A refused record must still count as changed, or
  // this save would have nothing to send.
  expect(await transact(setOf(note), { operation: 'Update' })).toBe('stored');
  expect((await read(note)).getByIndex(0)!.val('TITLE')).toBe('refused');
});

test('what an outbox has sent in vain goes out when it is saved once more, and so does what was thrown away there', async () => {
  const note = newRecord(NOTES, 'first');
  await transact(setOf(note), { operation: 'Insert' });
  note.val('TITLE', 'refused');
  await transact(setOf(note), { operation: 'Update' });
  // Resource and key tie this refused edit to the note.
  const rows = [{ action: 'Update', resource: NOTES, values: { _QEL_ID: String(note.getKey()) } }];
  const edit = { id: '7 Notes', savedAt: 0, words: 'locked', rows };
  let refused = [edit];
  // Stands for both retry and discard. Either way the edit leaves the list of refused ones.
  const takeOut = vi.fn(() => {
    refused = [];
  });
  const removeOutbox = addOutbox({
    countWaiting: () => 0,
    listWaiting: async () => [],
    listUnaccepted: () => refused,
    send: async () => true,
    retry: takeOut,
    discard: takeOut,
    changed: new QelEvent(),
  });
  const { length } = (await world.state()).transactions;
  // Gives the number of transactions since the count above, not those of this save alone.
  const saveAgain = async () => {
    expect(await transact(setOf(note), { operation: 'Update' })).toBe('stored');
    return (await world.state()).transactions.length - length;
  };
  // The outbox still has the edit, so the save passes its id on there and sends no transaction
  // itself.
  expect([await saveAgain(), takeOut.mock.calls]).toEqual([0, [['7 Notes']]]);
  // Now the edit is thrown away first. The outbox will not send it any more, so the next save must
  // do so, although the record has not been changed since.
  refused = [edit];
  await discardUnacceptedEdit(edit.id);
  expect(await saveAgain()).toBe(1);
  removeOutbox();
});

test('an update inserts a new record that comes out of a draft, also when nothing has been added since', async () => {
  const note = newRecord(NOTES, 'kept');
  // The way through JSON leaves only what a stored draft can hold.
  const kept = JSON.parse(JSON.stringify(writeDown(note, { idOf: () => undefined })));
  const resumed = readBack(kept, () => undefined);
  // The service has never seen this record, so an update would find nothing to change there. It
  // has to go out as an insert.
  expect(await transact(setOf(resumed), { operation: 'Update' })).toBe('stored');
  expect(await sent()).toEqual(['Insert Notes']);
});

test('an update stores no linked record that nobody has touched, and a card keeps its links', async () => {
  const [note, first, second] = ['house', 'left', 'right'].map((title) => newRecord(NOTES, title));
  await transact(setOf(note, first, second), { operation: 'Insert', TransactRecordSet: 'true' });
  // The notes are read back from the service, so none of them has a change when the links are
  // made.
  const [shown, untouched, touched] = await Promise.all(
    [note, first, second].map(async (record) => (await read(record)).getByIndex(0)!),
  );
  shown.addLink('NEAR', setOf(untouched, touched));
  shown.val('BODY', 'changed');
  touched.val('BODY', 'changed too');
  const command = new TransactRecord({ operation: 'Update' }, { applicationObjects: registry } as any);
  // With this delay, a `keep` that waited for the service would be noticed: the transaction would
  // already be counted when it calls back.
  await world.control({ delay: 500 });
  const answered = world.state().then(({ transactions }) => transactions.length);
  const failure = await new Promise((kept) => command.keep(setOf(shown), kept));
  // Nobody waits for the data service.
  expect([failure, (await world.state()).transactions.length]).toEqual([undefined, await answered]);
  // The two rows are the card and the linked note "right". The untouched "left" must not be among
  // them.
  await expect.poll(sent).toEqual(['Update Notes', 'Update Notes']);
  expect((await world.state()).transactions.at(-1).xml).not.toContain('left');
  // Unlike the insert in the first test, this save leaves both links on the record, for whoever
  // goes on working with the card.
  expect(shown.getProperty('link').NEAR.getCount()).toBe(2);
});

test('the group stays open for whoever wants to close it', async () => {
  const before = (await world.state()).transactions.length;
  // With this switch a save is reported as stored while its changes wait in the open group, and
  // the service sees nothing yet.
  const params = { operation: 'Insert', CommitTransaction: 'FALSE' };
  for (const title of ['three', 'four'])
    expect(await transact(setOf(newRecord(NOTES, title)), params)).toBe('stored');
  expect(OperationManager.isGroupOpen()).toBe(true);
  expect((await world.state()).transactions.length).toBe(before);
  // An empty set without parameters adds no row but closes the group, so both waiting inserts go
  // out in one transaction.
  expect(await transact(setOf(), {})).toBe('stored');
  expect(await sent()).toEqual(['Insert Notes', 'Insert Notes']);
});

// The columns are the record set, the parameters, the expected outcome and, in some cases, a
// trouble for the world. Names of operations are case-sensitive, so "insert" is unknown. Nothing
// to save counts as success, and so does a lost network, while 99 refusals leave no attempt that
// could get through.
test.each([
  ['there is no record', () => setOf(), {}, /^stored$/],
  ['there is no record set', () => undefined, { TransactRecordSet: 'true' }, /^stored$/],
  [
    'the operation is unknown',
    () => setOf(newRecord(NOTES, 'x')),
    { operation: 'insert' },
    /no operation "insert"/,
  ],
  [
    'the connection is unknown',
    () => setOf(newRecord(NOTES, 'x')),
    { operation: 'Insert', ConnectionId: 'NONE' },
    /takes no changes/,
  ],
  [
    'a row is refused',
    () => setOf(newRecord(NOTES, 'x')),
    { operation: 'Insert' },
    /^locked$/,
    { refuse: { resource: NOTES, message: 'locked', times: 99 } },
  ],
  [
    'the network is gone',
    () => setOf(newRecord(NOTES, 'x')),
    { operation: 'Insert' },
    /^stored$/,
    { offline: true },
  ],
])(
  'the caller hears exactly once how it ended when %s',
  async (_when, make, params, expected, trouble: { [wish: string]: unknown } = {}) => {
    await world.control(trouble);
    expect(await transact(make(), params)).toMatch(expected);
    // However it ended, the group must be closed again, or later changes would gather in it
    // unsent.
    expect(OperationManager.isGroupOpen()).toBe(false);
  },
);
