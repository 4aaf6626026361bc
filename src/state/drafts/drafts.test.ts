import { afterEach, expect, test, vi } from 'vitest';
import { EditService } from '../../../testing/edit-service.ts';
import '../../edits/names.ts';
import { changeAndClose } from '../../edits/operation-groups.ts';
import { editQueue } from '../../edits/persistence.ts';
import { EditedRecords } from '../../edits/records/edited-records.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Draft, type DraftKind, discardAllDrafts, findDrafts } from './drafts.ts';
import { writeDown } from './written-values.ts';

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

test.each<[string, DraftKind, Partial<EditService>, (() => void) | undefined, string[]]>([
  ['whose record is stored', 'card', {}, undefined, []],
  ['whose record waits for the network', 'card', { trouble: () => 'cut before' }, undefined, []],
  ['whose record is missing in a group that closes well', 'card', {}, fail, ['Fence']],
  ['of a card that was refused', 'card', { refuses: () => true }, undefined, ['Fence']],
  ['of a shape that was refused, which the map shows', 'shape', { refuses: () => true }, undefined, []],
])(
  'the next start finds what is to be gone on with: a draft %s',
  async (_which, kind, service, change, found) => {
    localStorage.clear();
    const { connection } = await Object.assign(new EditService(), service).connect();
    Connections.MX = connection;
    const layer = { resourceName: 'Notes', connectionId: 'MX', connectionObj: connection };
    const notes = new EditedRecords({ ...layer, keyFields: ['_QEL_ID'], getMetadata: () => null });
    const note = notes.getNewRecord();
    const entered = { title: 'Fence', content: {}, answers: writeDown([], { idOf: () => undefined }) };
    const draft = new Draft(
      kind,
      () => entered,
      undefined,
      (record) => record === note,
    );
    draft.changed();
    draft.keep();
    vi.spyOn(navigator, 'locks', 'get').mockReturnValue(undefined as any);
    const offered = async () => (await findDrafts()).map(({ title }) => title);
    await expect.poll(offered).toEqual(['Fence']);
    // The app ends before it hears how that went.
    const stored = vi.spyOn(draft, 'stored').mockResolvedValue();
    await new Promise((end) => changeAndClose([note], change ?? (() => notes.addRecord(note)), end));
    expect(await offered()).toEqual(found);
    expect(stored).toHaveBeenCalledTimes(1 - found.length);
  },
);
