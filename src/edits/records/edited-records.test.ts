/*
 * Drives `EditedRecords` against an `EditService` that keeps its rows in `records` and logs what
 * it wrote in `written`. The helper `save` wraps each change in an operation group and gives its
 * outcome, after which the tests compare the service's rows or log. Undo and redo give no outcome
 * to await here, so their effect is polled for with `vi.waitFor`. Service, layer and `notes` are
 * made anew before each test, while `Connections` is shared by the whole program and has to be
 * emptied afterwards. The later group plays a colleague who writes to the same row between reading
 * and saving.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { EditService } from '../../../testing/edit-service.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { Record } from '../../records/record.ts';
import type { EditClient } from '../edit-client.ts';
import { type EditedLayer, EditedRecords } from './edited-records.ts';
import '../../styles/names.ts';
import '../names.ts';
import { closeOperationGroup } from '../operation-groups.ts';
import { editQueue } from '../persistence.ts';
import { unsentRecords } from '../queue/waiting-edits.ts';

let service: EditService;
/**
 * `EditedLayer` declares both connection fields readonly. Intersecting it with writable ones lets
 * a test move the layer to another connection.
 */
let layer: EditedLayer & { connectionId: string; connectionObj: any };
let notes: EditedRecords;

beforeEach(async () => {
  localStorage.clear();
  service = new EditService();
  Connections.MX = (await service.connect()).connection;
  layer = {
    resourceName: 'Notes',
    connectionId: 'MX',
    connectionObj: Connections.MX,
    keyFields: ['_QEL_ID'],
    // Without metadata no attribute is known, so `changedRow` can't skip a field as unknown, and
    // new records get no scripted fields.
    getMetadata: () => null,
  };
  notes = new EditedRecords(layer);
  // This subscribes to the client that the layer has at this moment. A test that swaps the
  // connection has to call it again to hear of commits there.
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
    // A promise runs its executor at once, so the group is already closed when `save` returns,
    // even if nobody awaits it.
    OperationManager.beginOperationGroup();
    work();
    // A refusal resolves the promise too, with the failure as its value, so tests compare the
    // result instead of catching an error.
    closeOperationGroup((failure) => heard(failure ?? 'saved'));
  });

test('a change goes to the connection on which it was made, also when the layer has gone over to another one', async () => {
  const note = notes.getNewRecord();
  const saved = await save(() => {
    notes.addRecord(note);
    // The change already carries 'MX' as its source when the layer moves. The new connection has
    // no client, so a lookup through the layer would find nobody to send the insert to.
    layer.connectionId = 'LOCAL';
    layer.connectionObj = Connections.LOCAL = { getTransactionClient: () => null } as any;
  });
  expect([saved, service.written]).toEqual(['saved', [`Insert ${note.getKey()}`]]);
  // The inverse change takes over the source of the original one, so the delete goes to MX as
  // well.
  OperationManager.undo(true);
  await vi.waitFor(() => expect(service.written.at(-1)).toBe(`Delete ${note.getKey()}`));
});

test('the device’s own client tells row by row what it has written', async () => {
  const client: Partial<EditClient> = {
    hasActiveTransaction: () => false,
    beginTransaction() {},
    addTransaction() {},
    // One outcome for each row: null for a written one, a text for a refused one. These two give
    // "1 of 2", although the test adds a single record.
    commit: (done) => done({ answer: '', outcomes: [null, 'The table is full.'] }),
    getNextSequenceId: () => 1,
    getVersionId: () => '7_1',
  };
  Connections.LOCAL = { getTransactionClient: () => client } as any;
  Object.assign(layer, { connectionId: 'LOCAL', connectionObj: Connections.LOCAL });
  const failure = await save(() => notes.addRecord(notes.getNewRecord()));
  expect(String(failure)).toContain('1 of 2 changes were refused. The table is full.');
});

test('a new record that is corrected while it is being written is not inserted twice', async () => {
  const actions: string[] = [];
  const commits: Parameters<EditClient['commit']>[0][] = [];
  let tellCompleted: (completed: object[]) => void = () => {};
  const client = {
    hasActiveTransaction: () => false,
    beginTransaction() {},
    addTransaction: (action: string) => void actions.push(action),
    // Commits are only collected, which keeps an insert under way until the test answers it.
    commit: (done: (typeof commits)[0]) => void commits.push(done),
    addCallback: (_name: string, callback: typeof tellCompleted) => {
      tellCompleted = callback;
    },
    // The number follows the count of actions: 100 for the first record, 101 for the second. The
    // second must therefore be made after the first was saved, or both would have the same key.
    getNextSequenceId: () => 100 + actions.length,
    getVersionId: () => '7_1',
  };
  Connections.LOCAL = { getTransactionClient: () => client } as any;
  Object.assign(layer, { connectionId: 'LOCAL', connectionObj: Connections.LOCAL });
  // The subscription made before the test belongs to the client of MX, so the new client needs its
  // own.
  notes.observeTransactions();
  // Not awaited, as the answer comes only when the test calls the collected commit.
  save(() => notes.addRecord(notes.getNewRecord()));
  const note = notes.getNewRecord();
  save(() => notes.addRecord(note));
  commits[0]({ answer: '', outcomes: [null] });
  // Completing the first insert clears the edits of the layer, except for keys still being
  // inserted. The second note has to survive this, as its edited copy is what turns the next save
  // into an update.
  tellCompleted([{ resource: 'Notes' }]);
  note.val('TITLE', 'Gate');
  save(() => notes.addRecord(note));
  expect(actions).toEqual(['Insert', 'Insert', 'Update']);
});

test('a new record that stays open is saved with what was corrected since, and an undo takes back the correction', async () => {
  const note = notes.getNewRecord();
  note.val('TITLE', 'Anna Berk');
  await save(() => notes.addRecord(note));
  // Once the edits are cleared, the edited copy is gone, and the next `addRecord` has to find the
  // note among the saved new records to make an update of it.
  await vi.waitFor(() => expect(notes.isInEdit()).toBe(false));
  note.val('TITLE', 'Anna Berg');
  expect(await save(() => notes.addRecord(note))).toBe('saved');
  const id = String(note.getKey());
  expect(service.records.get(id)?.TITLE).toBe('Anna Berg');
  OperationManager.undo(true);
  await vi.waitFor(() => expect(service.records.get(id)?.TITLE).toBe('Anna Berk'));

  // A written delete makes the new records forget this one, so adding it again is an insert and
  // not an update of a missing row.
  await save(() => notes.removeRecord(note));
  expect(await save(() => notes.addRecord(note))).toBe('saved');
  expect(service.written).toEqual([
    `Insert ${id}`,
    `Update ${id}`,
    `Update ${id}`,
    `Delete ${id}`,
    `Insert ${id}`,
  ]);
});

test('a new record that no store has is inserted, also by who wants to change it', async () => {
  // This page has saved records with lower ones.
  layer.connectionObj.getTransactionClient().setSequenceId(50);
  const note = notes.getNewRecord();
  note.val('TITLE', 'Gate');
  service.refuses = () => true;
  // The note is passed as its own former state. As no store has it, `updateRecord` doesn't take
  // that as an earlier edit, and the change becomes an insert.
  expect(await save(() => notes.updateRecord(note, note))).not.toBe('saved');
  editQueue.discardAll();
  service.refuses = () => false;
  // The first round inserts, as the refused attempt left nothing behind. The second finds the note
  // saved and updates it.
  for (const title of ['Gates', 'Door']) {
    note.val('TITLE', title);
    expect(await save(() => notes.updateRecord(note, note))).toBe('saved');
  }
  expect(service.written).toEqual([`Insert ${note.getKey()}`, `Update ${note.getKey()}`]);
  expect(service.records.get(String(note.getKey()))?.TITLE).toBe('Door');
});

test('no number of a new record is used twice, whatever session a start goes on with', async () => {
  const numbers = [notes.getNewRecord().val('_RECSEQ')];
  for (const session of ['another one', 'S1']) {
    const { connection } = await service.connect();
    // The session is set before the client is asked for, so each number is drawn under that
    // session and still has to follow the earlier ones.
    connection.sessionId = session;
    numbers.push(connection.getTransactionClient()!.getNextSequenceId());
  }
  expect(numbers).toEqual([1, 2, 3]);
});

describe('where a colleague changes the same record', () => {
  // The key is made of `_SESSIONID` and `_RECSEQ` below, and has to change along with them.
  const ID = 'S0_1';
  const TYPES = { PARTS: 'json', COUNT: 'int', DUE: 'date' };
  const stored = {
    _SESSIONID: 'S0',
    _RECSEQ: '1',
    TEXT: 'old',
    OWNER: 'Anna',
    COUNT: '5',
    DUE: '2026-03-01',
  };

  beforeEach(() => {
    service.changeAsColleague(ID, { _QEL_ID: ID, ...stored, PARTS: '[{"KIND":"door"},{"KIND":"roof"}]' });
  });

  /** The record as the service tells it by now. */
  function read(): Record {
    // The types decide how the texts of the row are read: `PARTS` becomes a list of objects that a
    // test can alter in place.
    const AttributeType = Object.entries(TYPES).map(([name, type]) => ({ name, Datatype: { type } }));
    const Results = { Data: { Row: service.records.get(ID) }, Schema: { ElementType: { AttributeType } } };
    return JSON2RecordSet({ Response: { Results } } as never, '_QEL_ID', 'Notes')[0].getByIndex(0)!;
  }

  const undone = async (step: () => void) => {
    // The count is taken before the step, so that the wait ends with the write that the step
    // causes and not with an earlier one.
    const { length } = service.written;
    step();
    await vi.waitFor(() => expect(service.written.length).toBe(length + 1));
    return service.records.get(ID);
  };

  test('only what differs from the record as it was read or last stored is sent, undone and done again', async () => {
    const card = read();
    const former = card.clone();
    // The card was read before this and still holds 'Anna' and the March date. Sending it whole
    // would overwrite both.
    service.changeAsColleague(ID, { OWNER: 'Berta', DUE: '2026-04-01' });
    card.val('TEXT', 'new');
    card.val('COUNT', null);
    // This alters the nested object without setting the field, so the change can be found only by
    // comparing content with what was read.
    card.val('PARTS')[1].KIND = 'wall';
    expect(await save(() => notes.updateRecord(card, former))).toBe('saved');
    const PARTS = '[{"KIND":"door"},{"KIND":"wall"}]';
    const changed = { TEXT: 'new', COUNT: '', PARTS, OWNER: 'Berta', DUE: '2026-04-01' };
    expect(service.records.get(ID)).toMatchObject(changed);

    service.changeAsColleague(ID, { TEXT: 'newer' });
    // The first save has become the new basis for comparison. Only `OWNER` differs from it, so the
    // colleague's 'newer' stays.
    const second = card.clone();
    card.val('OWNER', 'Carla');
    await save(() => notes.updateRecord(card, second));
    expect(service.records.get(ID)).toMatchObject({ ...changed, TEXT: 'newer', OWNER: 'Carla' });

    service.changeAsColleague(ID, { DUE: '2026-05-01' });
    // The owner goes back to 'Anna', which the card held before its change, and not to the 'Berta'
    // that the service had.
    expect(await undone(() => OperationManager.undo(true))).toMatchObject({ TEXT: 'newer', OWNER: 'Anna' });
    const before = { TEXT: 'old', COUNT: '5', PARTS: '[{"KIND":"door"},{"KIND":"roof"}]' };
    expect(await undone(() => OperationManager.undo(true))).toMatchObject({ ...before, DUE: '2026-05-01' });
    service.changeAsColleague(ID, { DUE: '2026-06-01' });
    // `COUNT` is null in the state to return to but '5' in the present one, so `restoreState`
    // stores an empty text to have it taken away again.
    const again = await undone(() => OperationManager.redo());
    expect(again).toMatchObject({ TEXT: 'new', COUNT: '', PARTS, DUE: '2026-06-01' });
  });

  test('a change that was made with a few fields leaves the others alone, also when it is undone and done again', async () => {
    const few = new Record('_QEL_ID', 'Notes');
    for (const [name, value] of Object.entries({ _QEL_ID: ID, _SESSIONID: 'S0', _RECSEQ: '1', TEXT: 'new' }))
      few.val(name, value);
    // The former record has fields that `few` lacks. They are not among the fields of the change,
    // so undo doesn't treat them as emptied.
    await save(() => notes.updateRecord(few, read()));
    const others = { OWNER: 'Anna', COUNT: '5' };
    expect(service.records.get(ID)).toMatchObject({ ...others, TEXT: 'new' });
    expect(await undone(() => OperationManager.undo(true))).toMatchObject({ ...others, TEXT: 'old' });
    expect(await undone(() => OperationManager.redo())).toMatchObject({ ...others, TEXT: 'new' });
  });

  test('a record of which nobody knows how it was read goes out whole, and so does what comes back from a deletion', async () => {
    const own = new Record('_QEL_ID', 'Notes');
    for (const [name, value] of Object.entries(stored)) own.val(name, value);
    service.changeAsColleague(ID, { OWNER: 'Berta' });
    // Built by hand, the record has no read state to compare with. All its fields go out, and
    // 'Anna' replaces 'Berta'.
    await save(() => notes.updateRecord(own, own));
    expect(service.records.get(ID)).toMatchObject(stored);

    const before = new Record('_QEL_ID', 'Notes');
    for (const [name, value] of Object.entries(stored)) before.val(name, value);
    const after = before.clone();
    after.val('TEXT', 'new');
    await save(() => notes.updateRecord(after, before));
    service.changeAsColleague(ID, { OWNER: 'Berta' });
    // The save went out whole, but undo restores only fields whose content differs between the two
    // states. That is `TEXT`, so 'Berta' stays.
    expect(await undone(() => OperationManager.undo(true))).toMatchObject({ ...stored, OWNER: 'Berta' });
    service.changeAsColleague(ID, { OWNER: 'Anna' });

    const record = read();
    const former = record.clone();
    former.val('_STATUS', 'Active');
    // Here a deletion is an update of `_STATUS`. Undoing it restores every field of the former
    // record, which is why the emptied `OWNER` comes back as 'Anna'.
    record.val('_STATUS', 'Deleted');
    await save(() => notes.updateRecord(record, former));
    service.changeAsColleague(ID, { OWNER: '' });
    expect(await undone(() => OperationManager.undo(true))).toMatchObject({
      OWNER: 'Anna',
      TEXT: 'old',
      _STATUS: 'Active',
    });
  });

  test('what was thrown away is sent again when the card is saved once more, and looks that a layer has given stay', async () => {
    const card = read();
    const former = card.clone();
    card.val('_SYMBOLOGY', null);
    card.val('TEXT', 'new');
    const looks = [{ serialize: () => 'BasicSymbolizer=SIZE:2' }];
    // The looks are written to the edited copy, while the card itself keeps its null. Later saves
    // of the card must not take that null for a removal.
    await save(() => notes.updateRecord(card, former, '_SYMBOLOGY', looks));
    // Setting the text back shows whether the next save sends it: the card hasn't changed since
    // the last one, so 'old' has to remain.
    service.changeAsColleague(ID, { TEXT: 'old' });
    await save(() => notes.updateRecord(card, former));
    expect(service.records.get(ID)).toMatchObject({ TEXT: 'old', _SYMBOLOGY: 'BasicSymbolizer=SIZE:2' });
    editQueue.discardAll();
    await save(() => notes.updateRecord(card, former));
    expect(service.records.get(ID)).toMatchObject({ TEXT: 'new', _SYMBOLOGY: 'BasicSymbolizer=SIZE:2' });
  });

  test('a changed shape goes with how it is drawn: until it arrives, the device has no more of it', async () => {
    service.changeAsColleague(ID, { DRAW_TYPE: '7', _SYMBOLOGY: 'BasicSymbolizer=ANGLE:30' });
    const box = read();
    const former = box.clone();
    box.val('GEOMETRY', new Bounds([new Point(1, 1), new Point(2, 2)]));
    // The refusal keeps the change on the device, where its row can be inspected.
    service.refuses = () => true;
    await save(() => notes.updateRecord(box, former));
    const [{ values }] = unsentRecords('MX', 'Notes');
    expect(values).toMatchObject({ DRAW_TYPE: '7', _SYMBOLOGY: 'BasicSymbolizer=ANGLE:30' });
    expect(values).not.toHaveProperty('TEXT');
  });

  test('two changes of one record in one group both arrive', async () => {
    const [card, shape] = [read(), read()];
    card.val('TEXT', 'new');
    shape.val('GEOMETRY', 'POINT(1 2)');
    await save(() => {
      // Both changes share one key, and the later one is the latest edit when they are sent.
      // `changedRow` therefore puts each change's own fields over that latest record. Otherwise
      // the first would go out with the 'old' text of `shape`.
      notes.updateRecord(card, read());
      notes.updateRecord(shape, read());
    });
    expect(service.records.get(ID)).toMatchObject({ TEXT: 'new', GEOMETRY: 'POINT(1 2)' });
  });
});
