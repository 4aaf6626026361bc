import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EditService } from '../../testing/edit-service.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { OperationManager } from '../foundation/undo/operation-manager.ts';
import type { EditClient } from './edit-client.ts';
import { type EditedLayer, EditedRecords } from './edited-records.ts';
import './names.ts';
import { closeOperationGroup } from './operation-groups.ts';

let service: EditService;
let layer: EditedLayer & { connectionId: string; connectionObj: any };
let notes: EditedRecords;

beforeEach(async () => {
  // Record numbers go on from the sequence in local storage; without this, the last test could not
  // count on starting at 1.
  localStorage.clear();
  service = new EditService();
  Connections.MX = (await service.connect()).connection;
  layer = {
    resourceName: 'Notes',
    connectionId: 'MX',
    connectionObj: Connections.MX,
    keyFields: ['_QEL_ID'],
    getMetadata: () => null,
  };
  notes = new EditedRecords(layer);
  notes.observeTransactions();
});

afterEach(() => {
  delete Connections.MX;
  delete Connections.LOCAL;
  vi.unstubAllGlobals();
});

/** Saves what the work changes, and tells how it ended. */
const save = (work: () => void) =>
  new Promise<unknown>((heard) => {
    // The group must be open before the work, as its closing reports the result. A failure
    // resolves the promise too, so a test can compare it like any value.
    OperationManager.beginOperationGroup();
    work();
    closeOperationGroup((failure) => heard(failure ?? 'saved'));
  });

test('a change goes to the connection on which it was made, also when the layer has gone over to another one', async () => {
  const note = notes.getNewRecord();
  const saved = await save(() => {
    notes.addRecord(note);
    // The layer moves while the group is still open, to a connection that has no client to write
    // with.
    layer.connectionId = 'LOCAL';
    layer.connectionObj = Connections.LOCAL = { getTransactionClient: () => null } as any;
  });
  expect([saved, service.written]).toEqual(['saved', [`Insert ${note.getKey()}`]]);
  OperationManager.undo(true);
  await vi.waitFor(() => expect(service.written.at(-1)).toBe(`Delete ${note.getKey()}`));
});

test('the device’s own client tells row by row what it has written', async () => {
  const client: Partial<EditClient> = {
    hasActiveTransaction: () => false,
    beginTransaction() {},
    addTransaction() {},
    // Null stands for a written row and a text for a refused one: two outcomes with one null give
    // "1 of 2".
    commit: (done) => done({ answer: '', outcomes: [null, 'The table is full.'] }),
    getNextSequenceId: () => 1,
    getVersionId: () => '7_1',
  };
  Connections.LOCAL = { getTransactionClient: () => client } as any;
  Object.assign(layer, { connectionId: 'LOCAL', connectionObj: Connections.LOCAL });
  const failure = await save(() => notes.addRecord(notes.getNewRecord()));
  expect(String(failure)).toContain('1 of 2 changes were refused. The table is full.');
});

test('a new record that stays open is saved with what was corrected since, and an undo takes back the correction', async () => {
  const note = notes.getNewRecord();
  note.val('TITLE', 'Anna Berk');
  await save(() => notes.addRecord(note));
  await vi.waitFor(() => expect(notes.isInEdit()).toBe(false));
  note.val('TITLE', 'Anna Berg');
  expect(await save(() => notes.addRecord(note))).toBe('saved');
  const id = String(note.getKey());
  expect(service.records.get(id)?.TITLE).toBe('Anna Berg');
  OperationManager.undo(true);
  // The undo is itself an edit that sends the old title, hence the second Update in the list
  // below.
  await vi.waitFor(() => expect(service.records.get(id)?.TITLE).toBe('Anna Berk'));

  await save(() => notes.removeRecord(note));
  // After the delete, the same record goes out as an Insert again, under its old id.
  expect(await save(() => notes.addRecord(note))).toBe('saved');
  expect(service.written).toEqual([
    `Insert ${id}`,
    `Update ${id}`,
    `Update ${id}`,
    `Delete ${id}`,
    `Insert ${id}`,
  ]);
});

test('no number of a new record is used twice, whatever session a start goes on with', async () => {
  // Taking 1 leaves 2 in local storage; the next connections draw 2 and 3, though their sessions
  // differ.
  const numbers = [notes.getNewRecord().val('_RECSEQ')];
  for (const session of ['another one', 'S1']) {
    const { connection } = await service.connect();
    connection.sessionId = session;
    numbers.push(connection.getTransactionClient()!.getNextSequenceId());
  }
  expect(numbers).toEqual([1, 2, 3]);
});
