/*
 * Runs the commands for notes and contacts, the media previews and the addressing of stored media
 * against a workflow world that is opened anew before each test. A test executes a command, then
 * looks at the workflow state it led to, at what its events reported, or at what the world's data
 * service answers. Much of that arrives after `exec` has returned, so those expectations wait; one
 * placed straight after a call, without waiting, claims that the effect is synchronous.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  form,
  NOTES,
  openWorkflowWorld,
  process,
  recordsOf,
  type WorkflowWorld,
} from '../../../testing/workflow-world.ts';
import type { IRemoteConnection } from '../../foundation/connection/types.ts';
import { Qel } from '../../foundation/names/names.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { OperationManager } from '../../foundation/undo/operation-manager.ts';
import { Resource } from '../../resources/resource.ts';
import { loadableAddress } from '../../toolkit/stored-media.ts';
import { getCurrentState } from '../../workflow/state/current-state.ts';
import { ListenAudioCommand, ShowPhotoCommand } from './media-previews.ts';
import { AddTextNoteCommand, DeleteRecordCommand, ImportSiteContactCommand } from './notes.ts';

let world: WorkflowWorld;

beforeEach(async () => {
  world = await openWorkflowWorld();
});

/**
 * A workflow starts asynchronously, so this polls until there is a current state and hands it
 * back; it fails when none appears in time.
 */
const state = () => vi.waitUntil(() => getCurrentState());

test('what was typed or picked before goes into the workflow that it starts', async () => {
  const { fileName } = await world.putProcess(
    process({ show: form('BODY') }, ['start > show', 'show > end']),
  );
  const params = { fileName, ResourceName: NOTES, TextboxId: 'box' };
  const box = document.body.appendChild(document.createElement('textarea'));
  box.id = 'box';
  // The text opens a `$(` that never closes, the start of a placeholder such as `$(USER)`, and has
  // to reach the workflow unchanged.
  box.value = 'Costs $(5';
  new AddTextNoteCommand(params, null, 'Note').exec(recordsOf({ APN: '7' }));
  expect((await state()).passedParams.TextNote).toBe('Costs $(5');
  expect((await state())._QEL_RUN.answers.hasAny).toBe(true);
  (await state())._QEL_RUN.answers.hasAny = false;

  const pickContact = vi.fn((picked: (contact: object) => void) => picked({ displayName: 'Ines' }));
  // `configurable` is what allows the property to be deleted at the end of this test.
  Object.defineProperty(navigator, 'contacts', { value: { pickContact }, configurable: true });
  const command = new ImportSiteContactCommand(params);
  // Both taps fall into the same tick, before the first pick is reported. `openOnce` lets one of
  // them through to the address book, and the second `exec` replaces the callback of the first, so
  // a single callback is left to start the workflow.
  for (const _tap of [1, 2]) command.exec();
  await vi.waitFor(() =>
    expect(getCurrentState()?.passedParams.contactData).toEqual({ displayName: 'Ines' }),
  );
  expect(pickContact).toHaveBeenCalledOnce();
  delete (navigator as any).contacts;
});

test('a deleted record is marked, and gone at once for whoever shows it; undo brings it back', async () => {
  const ask = { datasource: NOTES, fields: '_QEL_ID,TITLE', maxRecords: 1 };
  const { Row } = (await world.ask('GetQuery.aspx', ask)).Response.Results.Data;
  const resource = Resource.getResource(NOTES, 'MX')!;
  await new Promise<unknown>((done) => resource.loadResourceMetadata(done));
  const seen: string[] = [];
  // Keeps the actions in order, to show that the deletion is announced within `exec`, before the
  // service has answered.
  resource.recordChanged.addCallback(({ action }) => seen.push(action));
  const command = new DeleteRecordCommand({});
  const told = vi.fn();
  command.commandExecuted.addCallback(told);
  const records = recordsOf(Row);
  command.exec(records);
  expect(seen).toEqual(['Delete']);
  // The data service may refuse this, and the user may go on with the record.
  expect(records.getByIndex(0)!.val('_STATUS')).not.toBe('Deleted');
  await vi.waitFor(() =>
    expect(told).toHaveBeenCalledWith(expect.objectContaining({ executed: true }), expect.anything()),
  );
  const find = { datasource: NOTES, fields: 'TITLE', keyName: '_QEL_ID', keyValue: Row._QEL_ID };
  const isThere = async () => Boolean((await world.ask('GetByKey.aspx', find)).Response.Results.Data);
  expect(await isThere()).toBe(false);
  // Deleting only sets `_STATUS`, so the service receives an update of the row although the
  // screens were told `Delete`.
  expect((await world.state()).transactions.at(-1).rows[0].action).toBe('Update');
  // Undo works from the `former` copy, in which an empty `_STATUS` was filled with `Active`.
  // Screens hear of an `Insert` at once, while the service has to be polled until it shows the
  // record again.
  OperationManager.undo();
  expect(seen).toEqual(['Delete', 'Insert']);
  await vi.waitFor(async () => expect(await isThere()).toBe(true));
});

test('stored photos and documents get the session, and nothing else does: no page that somebody has stored', () => {
  const candy = (Connections.MX as IRemoteConnection)._candy!;
  const address = (value: string) => String(loadableAddress(value, Qel.CommandContext.applicationObjects));
  for (const value of [
    'data:image/png;base64,x',
    'file:///a.jpg',
    'content://a',
    'blob:x',
    'https://elsewhere.test/a.jpg',
    'PutFile.aspx?file=a&data=b',
    'PutFile.aspx/a.jpg?file=a&data=b',
    `${Connections.MX.getBaseUrl()}PutFile.asp%78/a.jpg?file=a&data=b`,
    'PutFile.aspx;a.jpg?file=a&data=b',
    'GetFile.aspx',
    'GetMedia.aspx?id=1.svg%2Bxml',
    'UserData/a.html',
    'UserData/a.html/b.jpg',
    ...['a.html', 'a.XHTML', 'a.svg', 'a.xml', 'a.kml', 'a.new', 'a', 'a.html.', 'a.html%20'],
    ...['a.html%00.jpg', 'a.html;.jpg', 'a.html::$DATA', 'a.jpg&FILE=a.html', 'a.html#.jpg', 'a.ht%6Dl'],
  ]) {
    // Bare names that begin with `a` are put behind the file page, the rest is passed as it
    // stands: `a.svg` becomes `GetFile.aspx?File=a.svg`, while `blob:x` stays `blob:x`. The second
    // argument of `expect` names the value that failed.
    const isFile = /^a\b/.test(value);
    expect(address(isFile ? `GetFile.aspx?File=${value}` : value), value).not.toContain(candy);
  }
  for (const value of [
    'a.webm',
    'a.HEIC',
    'a.odt',
    'a.dwg',
    'Mr.%20Smith,%20plan%20%233.pdf',
    'Docs.Assessor/St.%20J.Hill;%20lot%20B.C%20%234.pdf%20',
  ]) {
    // The page name is in lower case here, so its case must not matter. The session is looked for
    // in its encoded form, as it stands in a query.
    expect(address(`getfile.aspx?File=${value}`), value).toContain(encodeURIComponent(candy));
    expect(address(`UserData/${value}`), value).toContain(encodeURIComponent(candy));
  }
  expect(address('file:///a.jpg')).toBe('file:///a.jpg');
  const link = address('GetMedia.aspx?id=1');
  // The relative address becomes absolute, and the session is appended behind the query that is
  // already there.
  expect(link).toMatch(/^http.*GetMedia\.aspx\?id=1&.*uid=/);
  expect(link).toContain(encodeURIComponent(candy));
});

test('a preview asks for the note, and shows one that only this device has', async () => {
  const photo = 'data:image/png;base64,aGVsbG8=';
  const shown = vi.fn();
  for (const [Command, field] of [
    [ShowPhotoCommand, 'IMAGE_BODY'],
    [ListenAudioCommand, 'AUDIO_BODY'],
  ] as const) {
    const command = new Command({ ResourceName: '$(USER)/Notes' });
    // Replaces the showing itself, so the test sees the record set that would be shown.
    (command as any).surface.exec = shown;
    // The quote in the id must not break the request for the note. The test has stored no note
    // with this id, so the photo can only come from the record passed in.
    command.exec(recordsOf({ _QEL_ID: "o'7", NOTE_ID: "o'7", [field]: photo }));
    await vi.waitFor(() => expect(shown).toHaveBeenCalled());
    expect(shown.mock.lastCall![0].getByIndex(0).val(field)).toBe(photo);
    // Both rounds share the spy; without clearing it, the wait of the second round would be
    // satisfied by the call of the first.
    shown.mockClear();
  }
});
