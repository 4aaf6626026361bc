/*
 * Checks what deliverRequest reports when requests go straight to a simulated edit service. One
 * test walks through acceptance, refusal of single rows, refusal of the whole request and a lost
 * connection; the other covers a version that is still being opened.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { EditService } from '../../testing/edit-service.ts';
import { Record } from '../records/record.ts';
import { deliverRequest } from './delivery.ts';
import { noteMediaLocation } from './media/noted-locations.ts';
import './names.ts';
import { requestOf } from './request-draft.ts';

afterEach(() => vi.unstubAllGlobals());

/**
 * Session and sequence number together identify the note: note(1) is found in the service as s_1.
 */
function note(number: number, values: { [name: string]: string } = {}) {
  const record = new Record('_QEL_ID', 'Notes');
  const marks = { _SESSIONID: 's', _RECSEQ: String(number) };
  for (const [name, value] of Object.entries({ ...marks, ...values })) record.val(name, value);
  return { action: 'Insert', record, resourceName: 'Notes' } as const;
}

test('each row of a request that goes past the queue has its own fate', async () => {
  localStorage.clear();
  const service = new EditService();
  const { connection } = await service.connect();
  const send = (...changes: ReturnType<typeof note>[]) =>
    deliverRequest(requestOf(changes, connection), connection, async () => () => {});
  const photo = 'data:image/png;base64,AAAA';
  expect(await send(note(1, { PHOTO: photo }))).toMatchObject({ fates: [{ refusal: null }] });
  expect(service.records.get('s_1')?.PHOTO).toBe(photo);

  noteMediaLocation('file:///gone.jpg');
  service.trouble = (page) => (page === 'transaction' ? 'rows refused' : undefined);
  // Note 1 is refused but already there from the first send, so it counts as written. Note 2 never
  // arrived and keeps its refusal. Note 3 is held back because its photo can't be read.
  expect(await send(note(1), note(2), note(3, { PHOTO: 'file:///gone.jpg' }))).toMatchObject({
    fates: [
      { refusal: null, wasThere: true },
      { refusal: 'The record is locked' },
      { refusal: expect.any(String), isIncomplete: true },
    ],
  });
  service.trouble = (page) => (page === 'transaction' ? 'refused' : undefined);
  expect(await send(note(4), note(5))).toMatchObject({ isRefusedAsWhole: true });
  service.trouble = () => 'cut before';
  // Nothing answers now, so the request itself isn't singled out as the cause.
  expect(await send(note(4))).toMatchObject({ failure: { message: 'offline' }, isOnlyThis: false });
});

test('an edit waits for the version that is being opened, and opens none beside it', async () => {
  const service = new EditService();
  const { connection } = await service.connect();
  const client = connection.getTransactionClient()!;
  client.setVersionId(null);
  const createVersion = vi.spyOn(client, 'createVersion');
  // Deliberately not awaited: the delivery has to start while this opening is still under way.
  client.createVersion('App');
  const request = requestOf([note(1)], connection);
  expect(await deliverRequest(request, connection, async () => () => {})).toHaveProperty('fates');
  // The single call is the test's own, so the delivery added none.
  expect(createVersion).toHaveBeenCalledOnce();
});
