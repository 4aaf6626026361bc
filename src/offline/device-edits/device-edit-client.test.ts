import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeDeviceTable, NOTES_METADATA } from '../../../testing/device-tables.ts';
import { EditService } from '../../../testing/edit-service.ts';
import '../../edits/names.ts';
import { markRecords, noteReturn, noteStoredParts } from '../../edits/drafts/draft-marks.ts';
import { TransactionNames } from '../../edits/edit-versions.ts';
import { closeOperationGroup } from '../../edits/operation-groups.ts';
import { editQueue } from '../../edits/persistence.ts';
import { whenEditsAreKept } from '../../edits/queue/waiting-edits.ts';
import { EditedRecords } from '../../edits/records/edited-records.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { protectedStorage } from '../../platform/shell/protected-storage.ts';
import { Record } from '../../records/record.ts';
import { GetByKeyRowAction, IRowAction } from '../../records/row-actions.ts';
import { Resource } from '../../resources/resource.ts';
import { LocalConnection } from '../connection/local-connection.ts';
import { TransactionClientLocal } from './device-edit-client.ts';

const DATABASE = 'device edits';
const NOTES = 'Acct.ida/notes';
const database = openDatabase(DATABASE);

let client: TransactionClientLocal;
let requests: string[];

/** A data service that makes edit versions, unless the device is offline. */
function connectionFor(isOnline = true): any {
  return {
    getBaseUrl: () => 'https://data.test/',
    getJson(address: string, onSuccess: (answer: object) => void, onError: (failure: unknown) => void) {
      requests.push(address.slice('https://data.test/'.length));
      // Answers within the call, so that createVersion has its version by the time it returns and
      // the set-up needn't wait for it.
      if (isOnline) onSuccess({ Response: { versionId: '70_4' } });
      else onError(new Error('offline'));
    },
  };
}

beforeEach(async () => {
  requests = [];
  // This belongs to the class and not to a client, so it would outlive the test that filled it.
  TransactionClientLocal.LastSyncIdTable = null;
  await makeDeviceTable(database, 'notes', NOTES_METADATA);
  Connections.MX = connectionFor();
  client = new TransactionClientLocal(Connections.MX, { name: DATABASE });
  client.createVersion('App');
  // The arrow function reads the variable when it is called. A test that assigns another client,
  // as openService does, thereby changes what LOCAL hands out too.
  Connections.LOCAL = { sessionId: '70', getTransactionClient: () => client } as any;
  new Resource(NOTES, 'MX').loadResourceMetadata({ ...NOTES_METADATA, Permissions: 'RW' });
});

afterEach(() => {
  delete Connections.MX;
  delete Connections.LOCAL;
  for (const key of Object.keys(Resources)) delete Resources[key];
});

/**
 * Session 70 and number 1 give the key 70_1. The given values are spread last, so they can replace
 * either part.
 */
function note(number: number | null, values: { [name: string]: unknown } = {}): Record {
  const record = new Record('_QEL_ID', NOTES);
  for (const [name, value] of Object.entries({ _SESSIONID: '70', _RECSEQ: number, ...values }))
    record.val(name, value);
  return record;
}

function commit(): Promise<unknown[]> {
  // Both outcomes resolve, so a failure can be compared like a success. After 'written' come the
  // first refusal, the number of changes written, and a list with a refusal or null for each edit
  // in its order.
  return new Promise((heard) => {
    client.commitTransaction(
      (...told) => heard(['written', ...told]),
      (...told) => heard(['failed', ...told]),
    );
  });
}

/**
 * Rows with another status are left out, so a deleted record shows as a missing title. The order
 * is that of the last writing, because a changed record moves behind the others.
 */
const titles = async () =>
  (await database.read("SELECT TITLE FROM notes WHERE _STATUS = 'Active' ORDER BY _SEQ_ID")).map(
    ({ TITLE }) => TITLE,
  );

test('a version is made once, and each start goes on with its next number', () => {
  expect(requests).toEqual([
    'version.aspx?_qel_debug=true&action=create&recSeq=1&name=App&desc=null',
    'version.aspx?action=checkIn&versionid=70_4',
  ]);
  expect([client.getNextSequenceId(), client.getNextSequenceId()]).toEqual([1, 2]);
  client.saveVersion();

  // This client can't reach the service, so its version and number can come only from what the
  // first client saved: 70_4 becomes 70_5, and after 1 and 2 the next number is 3.
  const next = new TransactionClientLocal(connectionFor(false), { name: DATABASE });
  expect(next.getNextSequenceId()).toBe(undefined);
  next.getActiveVersion();
  expect([next.getVersionId(), next.getUserDeviceId(), next.getNextSequenceId()]).toEqual(['70_5', '70', 3]);
  // The raised version is stored at once, without a call of saveVersion, so a further start would
  // not use 70_5 a second time.
  expect(localStorage.getItem(`${DATABASE}_VERSIONID`)).toBe('70_5');
});

test('a phone that was set up from the backup of another one makes a version of its own', async () => {
  client.saveVersion();
  await client.copyVersion();
  const start = () => {
    const ended: string[] = [];
    const next = new TransactionClientLocal(connectionFor(false), { name: DATABASE });
    next.getActiveVersion(
      () => ended.push('goes on'),
      () => ended.push('needs a new one'),
    );
    // Whichever callback is due has run by now, since getActiveVersion calls it before it returns.
    // Comparing the whole list also shows that the other one stayed silent.
    return ended;
  };
  expect(start()).toEqual(['goes on']);
  // A saved version counts only on the device whose uuid it was saved under. With another uuid the
  // same storage is there, but two phones must not hand out the same record keys.
  vi.stubGlobal('device', { uuid: 'the new phone' });
  expect(start()).toEqual(['needs a new one']);
  // Nor does it take over the copy when the service gives none.
  expect(await client.recallVersion()).toBe(false);
  // The service answers 70_4 as before, so what makes the next start succeed is that the version
  // is now saved under the new uuid.
  client.createVersion('App');
  client.saveVersion();
  expect(start()).toEqual(['goes on']);
  vi.unstubAllGlobals();
});

test('changes are written in their order, and the refused ones are told apart', async () => {
  const heard: unknown[] = [];
  client.addCallback('transactionComplete', (actions) => heard.push(actions));
  const ended = client.addCallback('transactionComplete', () => heard.push('ended'));
  // What addCallback returned serves as the handle for removal. If it failed, 'ended' would turn
  // up in the list below.
  client.removeCallback('transactionComplete', ended);
  client.beginTransaction();
  client.insert(note(1, { TITLE: 'Gate' }), NOTES);
  client.insert(note(1, { TITLE: 'Gate, twice' }), NOTES);
  // The resource is written in capitals here and must still lead to the same table, while the
  // listeners are told the spelling that was used.
  client.update(note(1, { TITLE: 'Fence' }), NOTES.toUpperCase());
  const refusal = 'Failed to insert because record already exists';
  // Two of three are written: the second insert meets the existing 70_1 and is refused, but the
  // update after it still takes place.
  expect(await commit()).toEqual(['written', refusal, 2, [null, refusal, null]]);
  expect(await titles()).toEqual(['Fence']);
  // One call tells of the whole transaction, the refused insert included.
  expect(heard).toEqual([
    [
      { action: 'Insert', resource: NOTES, recordKeys: ['70_1'] },
      { action: 'Insert', resource: NOTES, recordKeys: ['70_1'] },
      { action: 'Update', resource: NOTES.toUpperCase(), recordKeys: ['70_1'] },
    ],
  ]);
});

test('a change of a record that was deleted meanwhile is kept, and would bring it back; a second deletion has what it wants', async () => {
  Connections.MX.getTransactionClient = () => null;
  client.beginTransaction();
  client.insert(note(1, { TITLE: 'Gate' }), NOTES);
  client.remove(note(1), NOTES);
  client.update(note(1, { _STATUS: 'Deleted' }), NOTES);
  // The geometry matters here: it is what gives a record the SIDX value that must not get into the
  // kept XML.
  client.update(note(1, { TITLE: 'Fence', GEOMETRY: readWkt('POINT(10 50)') }), NOTES);
  // Three of four count as written. The repeated deletion is among them, since the record is
  // already gone as it wished; only the change of title is refused.
  expect(await commit()).toMatchObject({ 2: 3, 3: [null, null, null, expect.stringContaining('deleted')] });
  expect(await titles()).toEqual([]);
  const [{ id, xml, words }, ...others] = editQueue.setAside();
  expect([words, others]).toEqual([expect.stringContaining('brings it back'), []]);
  expect(xml).toMatch(/<Update .*TITLE="Fence"/);
  // The service has no place for it.
  expect(xml).not.toContain('SIDX');
  // The queue outlives the test, so the entry is taken out again.
  editQueue.discard(id);
});

test('whoever ends the page can wait until a change is written', async () => {
  client.beginTransaction();
  client.insert(note(1, { TITLE: 'Gate' }), NOTES);
  const told = vi.fn();
  // Called directly and not through the helper, so that nothing but whenEditsAreKept makes the
  // test wait for the writing.
  client.commit(told);
  await whenEditsAreKept();
  expect(told).toHaveBeenCalled();
});

test('the mark of a draft is there if its edit is', async () => {
  const edits = [note(1, { TITLE: 'Gate' }), note(1, { TITLE: 'refused' }), note(2, { TITLE: 'Fence' })];
  // The second edit has the key 70_1 like the first and will be refused, so 'draft 1' must leave
  // no mark.
  for (const [index, edit] of edits.entries()) markRecords([edit], `draft ${index}`);
  client.beginTransaction();
  for (const edit of edits) client.insert(edit, NOTES);
  await commit();
  const marked = async () => (await client.readDraftMarks()).map(({ draft }) => draft);
  expect(await marked()).toEqual(['draft 0', 'draft 2']);
  // The function picks the marks that stay, not those to be forgotten.
  await client.forgetDraftMarks((draft) => draft === 'draft 2');
  expect(await marked()).toEqual(['draft 2']);
});

test('a new record that comes out of a draft once more is corrected; another one of its name stays', async () => {
  const [former, stranger] = [note(1, { TITLE: 'Gate' }), note(9, { TITLE: 'Wall' })];
  markRecords([former], 'visit');
  client.beginTransaction();
  client.insert(former, NOTES);
  client.insert(stranger, NOTES);
  await commit();
  // Tells the draft module which records the device already holds from a draft: 70_1 from 'visit',
  // but not 70_9, which was stored without a mark.
  noteStoredParts(await client.readDraftMarks());
  const resumed = [note(9, { TITLE: 'Hedge' }), note(1, { TITLE: 'Fence' })];
  markRecords([resumed[1], resumed[0]], 'visit');
  client.beginTransaction();
  for (const record of resumed) {
    noteReturn(record);
    client.insert(record, NOTES);
  }
  // Both records return from the same draft, yet only 70_1 had been stored from it. Its insert
  // becomes a correction, while 70_9 meets a record of other origin and is refused.
  expect((await commit()).at(-1)).toEqual(['Failed to insert because record already exists', null]);
  // Gate was written before Wall, but its correction comes after it in the order of writing.
  expect(await titles()).toEqual(['Wall', 'Fence']);
});

test('a record knows where it lies', async () => {
  const record = note(1, { GEOMETRY: readWkt('POLYGON((10 50,10.001 50,10.001 50.001,10 50.001,10 50))') });
  client.beginTransaction();
  client.insert(record, NOTES);
  await commit();
  // These are read from the record itself and not from the table: the commit has filled in the
  // bounds of the polygon on the object that was handed over.
  const { _XMIN, _YMAX, _GEO_TYPE, SIDX } = record._fieldArray;
  expect({ _XMIN, _YMAX, _GEO_TYPE, SIDX }).toEqual({ _XMIN: 10, _YMAX: 50.001, _GEO_TYPE: 3, SIDX: 'NA' });
  // A tile's name has one digit for each level. A shape only 0.001 degrees wide fits into a small
  // tile, so at least 13 digits are expected.
  expect(await database.read('SELECT _CFTID, GEOMETRY FROM notes')).toEqual([
    { _CFTID: expect.stringMatching(/^120\d{10,}$/), GEOMETRY: expect.stringMatching(/^POLYGON\(\(10 50,/) },
  ]);
});

test('without a number nothing is written', async () => {
  client.beginTransaction();
  client.insert(note(null, { TITLE: 'Gate' }), NOTES);
  // A missing number fails the commit as a whole, unlike a duplicate key, which is only told in
  // the list of refusals.
  expect((await commit())[0]).toBe('failed');
  expect(await titles()).toEqual([]);
});

/** The notes as whoever edits them has them, and the way to store some. */
function openNotes() {
  const edits = new EditedRecords({
    resourceName: NOTES,
    connectionId: 'LOCAL',
    connectionObj: Connections.LOCAL,
    keyFields: ['_QEL_ID'],
    getMetadata: () => NOTES_METADATA,
  });
  const save = (...records: Record[]) =>
    new Promise((heard) => {
      // Records added while the group is open are saved together when it closes, and the closing
      // callback hears one outcome for all of them.
      OperationManager.beginOperationGroup('save');
      for (const record of records) edits.addRecord(record);
      closeOperationGroup((failure) => heard(failure ? String(failure) : 'saved'));
    });
  return { edits, save };
}

test('before the device has an edit version, the data service gets its records, which keep their names', async () => {
  // The version is cleared from both stores, or the device could go on with a former one and be
  // ready at once.
  localStorage.clear();
  await protectedStorage.clear();
  const service = new EditService();
  // Only the transaction that makes the device's version is refused; other edits still reach the
  // service.
  service.trouble = (_page, { name }) => (name === TransactionNames.DEVICE ? 'refused' : undefined);
  const { connection } = await service.connect();
  Connections.MX = connection;
  const device = new LocalConnection({ name: DATABASE }, connection);
  Connections.LOCAL = device;
  const { edits, save } = openNotes();
  const [gate, wall] = [edits.getNewRecord(), edits.getNewRecord()];
  gate.val('TITLE', 'Gate');
  expect(await save(gate)).toBe('saved');
  expect(gate.val('_QEL_ID')).toMatch(`${connection.sessionId}_`);
  expect(service.written).toEqual([`Insert ${gate.val('_QEL_ID')}`]);

  await expect.poll(() => document.querySelector('dialog')?.textContent).toContain('active Version');
  document.querySelector('dialog')!.remove();
  service.trouble = () => undefined;
  // Coming online makes the device ask for its version again, which now succeeds.
  window.dispatchEvent(new Event('online'));
  await expect.poll(() => device.isReady()).toBe(true);
  gate.val('TITLE', 'Fence');
  wall.val('TITLE', 'Wall');
  expect(await save(gate, wall)).toBe('saved');
  // Gate was inserted at the service, so its update has to follow it there although the device is
  // ready by now. Wall was not saved before, so it goes into the table under the key it got at the
  // start.
  expect(service.written.slice(1)).toEqual([`Update ${gate.val('_QEL_ID')}`]);
  expect(await database.read('SELECT _QEL_ID, TITLE FROM notes')).toEqual([
    { _QEL_ID: wall.val('_QEL_ID'), TITLE: 'Wall' },
  ]);
  expect(edits.getNewRecord().val('_SESSIONID')).toBe(device.getTransactionClient().getUserDeviceId());
});

/** A data service that takes edits. */
async function openService(): Promise<EditService> {
  const service = new EditService();
  const { connection } = await service.connect();
  Connections.MX = connection;
  client = new TransactionClientLocal(connection, { name: DATABASE });
  client.setVersionId('70_4');
  // A new client has no number to give until it is told one or takes up a saved version.
  client.setSequenceId(1);
  return service;
}

test('edits of a resource without a table go to the data service, until its table has come', async () => {
  const service = await openService();
  const LATER = 'Acct.ida/later';
  client.beginTransaction();
  client.insert(note(1), LATER);
  expect((await commit())[0]).toBe('written');
  expect(service.written).toEqual(['Insert 70_1']);
  await makeDeviceTable(database, 'later', NOTES_METADATA);
  client.beginTransaction();
  // The table has to be looked for again. If its absence were remembered from the first commit,
  // 70_2 would go to the service too.
  client.insert(note(2), LATER);
  expect((await commit())[0]).toBe('written');
  expect(await database.read('SELECT _QEL_ID FROM later')).toEqual([{ _QEL_ID: '70_2' }]);
  expect(service.written).toHaveLength(1);
});

test('a picture stands in the row as the data service has it', async () => {
  const picture = 'data:image/png;base64,iVBORw0KGgo=';
  client.beginTransaction();
  client.insert(note(1, { BODY: `image://${picture}` }), NOTES);
  // A picture within a list must lose its prefix as well, and the list is stored as JSON text.
  client.insert(note(2, { BODY: [{ PHOTO: `image://${picture}` }] }), NOTES);
  await commit();
  await expect
    .poll(() => database.read('SELECT BODY FROM notes'))
    .toEqual([{ BODY: picture }, { BODY: `[{"PHOTO":"${picture}"}]` }]);
});

test('a saved record is an edit of the device, and one that was half written is no success', async () => {
  const { edits, save } = openNotes();
  const record = edits.getNewRecord();
  record.val('TITLE', 'Gate');
  // Without a version the save must fail, but the record stays usable: the same object is saved
  // once a version is there.
  client.setVersionId(null);
  expect(await save(record)).not.toBe('saved');
  client.setVersionId('70_4');
  expect(await save(record)).toBe('saved');
  client.beginTransaction();
  client.insert(note(5, { TITLE: 'Wall' }), NOTES);
  await commit();
  // 70_5 is already in the table, so 'Again' is refused while 'Fence' is written. The save reports
  // an error for the group, but what was written stays.
  expect(await save(note(5, { TITLE: 'Again' }), note(9, { TITLE: 'Fence' }))).toMatch(
    /^Error: 1 of 2 changes were refused/,
  );
  expect(await titles()).toEqual(['Gate', 'Wall', 'Fence']);
});

test('what only the data service can fill in goes to it, and so do later changes of the record', async () => {
  const service = await openService();
  const lookUp = new GetByKeyRowAction({
    name: 'R1',
    datasource: 'Parcels',
    keyFields: 'APN',
    keyValues: '7',
  });
  client.beginTransaction();
  // The title refers to a row of Parcels that the action looks up. The device leaves that to the
  // service, so the edit doesn't enter its table.
  client.insert(note(1, { TITLE: '{R1.APN}', [IRowAction.QEL_ROW_ACTION_FIELD]: [lookUp] }), NOTES);
  expect((await commit())[0]).toBe('written');
  client.beginTransaction();
  // This change needs no look-up, but the table has no 70_1 to apply it to, so it follows the
  // insert.
  client.update(note(1, { TITLE: 'Gate' }), NOTES);
  expect((await commit())[0]).toBe('written');
  expect(service.written).toEqual(['Insert 70_1', 'Update 70_1']);
  expect(await titles()).toEqual([]);
});

test('what a full device has no room for goes to the data service, but not before an earlier change', async () => {
  const service = await openService();
  const save = async (action: 'insert' | 'update', record: Record) => {
    client.beginTransaction();
    client[action](record, NOTES);
    return (await commit())[0];
  };
  expect(await save('insert', note(1, { TITLE: 'Gate' }))).toBe('written');
  // Imitates a full disk by aborting each insert into the table; the rows already there can still
  // be read.
  await database.transaction((transaction) =>
    transaction.execute(
      "CREATE TRIGGER full BEFORE INSERT ON notes BEGIN SELECT RAISE(ABORT, 'disk is full'); END",
    ),
  );
  // An insert with a geometry is thus accepted only if SIDX was taken out before sending.
  service.refuses = (row) => row.hasAttribute('SIDX');
  const GEOMETRY = readWkt('POINT(10 50)');
  expect(await save('insert', note(2, { TITLE: 'Fence', GEOMETRY }))).toBe('written');
  expect(await save('update', note(2, { TITLE: 'Wall' }))).toBe('written');
  // The insert of 70_1 lies on the device and the service doesn't know the record yet, so sending
  // this update ahead of it would break the order. It fails instead.
  expect(await save('update', note(1, { TITLE: 'Hedge' }))).toBe('failed');
  expect(service.written).toEqual(['Insert 70_2', 'Update 70_2']);
  expect(await titles()).toEqual(['Gate']);

  // Until the table has heard of a change that was left to the data service, the next ones follow it.
  service.records.set('70_1', { _QEL_ID: '70_1' });
  const change = (sql: string) => database.transaction((transaction) => transaction.execute(sql));
  // Now the service has 70_1 and lastRowId covers its row, so the same update that failed before
  // may go there.
  await change('UPDATE LastSyncIdTable SET lastRowId = 1');
  await save('update', note(1, { TITLE: 'Hedge' }));
  await change('DROP TRIGGER full');
  // There is room again, but the table still shows Gate and not the Hedge that the service was
  // given. Writing here would build on an outdated row, so this change follows to the service.
  await save('update', note(1, { BODY: 'High' }));
  expect(service.written.slice(2)).toEqual(['Update 70_1', 'Update 70_1']);
  await titles();
  // Imitates the arrival of the service's change: the row gets a higher _SEQ_ID, and from then on
  // updates are written on the device again.
  await change("UPDATE notes SET _SEQ_ID = 2, TITLE = 'Hedge' WHERE _SEQ_ID = 1");
  await save('update', note(1, { BODY: 'Low' }));
  expect(await database.read("SELECT TITLE, BODY FROM notes WHERE _STATUS = 'Active'")).toEqual([
    { TITLE: 'Hedge', BODY: 'Low' },
  ]);
});
