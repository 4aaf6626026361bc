/*
 * Checks which drafts the next start offers after their records were stored, refused or not stored
 * at all. Each test opens a note, keeps a draft that holds it, and sends changes through
 * `changeAndClose`. Drafts are written asynchronously, so what `findDrafts` gives is polled for.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { EditService } from '../../../testing/edit-service.ts';
import { wasStored } from '../../edits/drafts/draft-marks.ts';
import '../../edits/names.ts';
import { changeAndClose } from '../../edits/operation-groups.ts';
import { editQueue } from '../../edits/persistence.ts';
import { EditedRecords } from '../../edits/records/edited-records.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import type { Record } from '../../records/record.ts';
import { Draft, type DraftKind, discardAllDrafts, findDrafts } from './drafts.ts';
import { readBack, writeDown } from './written-values.ts';

// The mocks go first, so that the clearing below runs on the real methods. Drafts outlive a test
// in the store and in sets of their module, and would turn up in the next one.
afterEach(async () => {
  vi.restoreAllMocks();
  await discardAllDrafts();
  editQueue.discardAll();
  delete Connections.MX;
  vi.unstubAllGlobals();
});

const fail = () => {
  throw new Error('The layer takes no changes.');
};

let noteNumber = 1;

/** A new note, and what stores it. */
async function openNote(service: Partial<EditService> = {}) {
  localStorage.clear();
  const { connection } = await Object.assign(new EditService(), service).connect();
  Connections.MX = connection;
  connection.getTransactionClient()!.setSequenceId(noteNumber++);
  const layer = { resourceName: 'Notes', connectionId: 'MX', connectionObj: connection };
  const notes = new EditedRecords({ ...layer, keyFields: ['_QEL_ID'], getMetadata: () => null });
  return { notes, note: notes.getNewRecord() };
}

function keepDraft(kind: DraftKind, note: Record): Draft {
  const texts = { idOf: () => undefined };
  const entered = { title: 'Fence', content: writeDown(note, texts) as any, answers: writeDown([], texts) };
  const draft = new Draft(
    kind,
    () => entered,
    undefined,
    (record) => record === note,
  );
  // `changed` enters the draft among the open ones, where the start of storing looks for it;
  // `keep` then writes at once instead of after the pause.
  draft.changed();
  draft.keep();
  // From here on `claim` grants every draft. Otherwise `findDrafts` would pass over this one while
  // the page itself holds its lock.
  vi.spyOn(navigator, 'locks', 'get').mockReturnValue(undefined as any);
  return draft;
}

const offered = async () => (await findDrafts()).map(({ title }) => title);

test.each<[string, DraftKind[], Partial<EditService>, (() => void) | undefined, string[]]>([
  ['whose record is stored', ['card'], {}, undefined, []],
  ['whose record another one holds too', ['card', 'shape'], {}, undefined, []],
  ['whose record waits for the network', ['card'], { trouble: () => 'cut before' }, undefined, []],
  ['whose record is missing in a group that closes well', ['card'], {}, fail, ['Fence']],
  ['of a card that was refused', ['card'], { refuses: () => true }, undefined, ['Fence']],
  ['of a shape that was refused, which the map shows', ['shape'], { refuses: () => true }, undefined, []],
])(
  'the next start finds what is to be gone on with: a draft %s',
  async (_which, kinds, service, change, found) => {
    const { notes, note } = await openNote(service);
    for (const kind of kinds) keepDraft(kind, note);
    await expect.poll(offered).toEqual(kinds.map(() => 'Fence'));
    // The app ends before it hears how that went.
    const stored = vi.spyOn(Draft.prototype, 'stored').mockResolvedValue();
    await new Promise((end) => changeAndClose([note], change ?? (() => notes.addRecord(note)), end));
    // With `stored` replaced, no draft removes itself: `findDrafts` has to recognise by the mark
    // which ones are over.
    await expect.poll(offered).toEqual(found);
    // Called once for each draft that is over: 2 - 0 for the card and the shape, 1 - 1 for the
    // refused card. The refused shape counts too, since `notStored` passes it on to `stored`.
    expect(stored).toHaveBeenCalledTimes(kinds.length - found.length);
  },
);

test('a draft that goes on knows which of its new records were stored', async () => {
  const { notes, note } = await openNote();
  const draft = keepDraft('workflow', note);
  const isStored = async () => {
    const [found] = await findDrafts();
    const { content, textOf } = await found.open();
    return wasStored(readBack(content, textOf));
  };
  await expect.poll(offered).toEqual(['Fence']);
  expect(await isStored()).toBe(false);
  // Marks the note with the draft's mark and a suffix, so the draft itself isn't taken for stored
  // and is still offered.
  draft.storingPart([note]);
  await new Promise((end) => changeAndClose([], () => notes.addRecord(note), end));
  await expect.poll(isStored).toBe(true);
});

test('a draft that could not be stored is over once another try has stored it', async () => {
  const { notes, note } = await openNote();
  const draft = keepDraft('card', note);
  const store = (change: () => void) => new Promise((end) => changeAndClose([note], change, end));
  await store(fail);
  expect(draft.isUnsaved).toBe(true);
  // The first try took the draft out of the open ones; the second finds it among those that
  // failed.
  await store(() => notes.addRecord(note));
  expect(draft.isUnsaved).toBe(false);
  await expect.poll(offered).toEqual([]);
});
