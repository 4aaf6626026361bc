/*
 * Runs `QueryCommand` against a fake connection and checks what it asks for and which record set
 * reaches its callback. The tests share `getJson` as the service and decide for themselves
 * whether, when and with what it answers. Edits that wait to be sent come from spies on
 * `editQueue` or from an added outbox, and their effect is read from the records in the answer.
 * The tests about positions replace the methods of `navigator.geolocation` and move fake timers
 * forward.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { editQueue } from '../../edits/persistence.ts';
import { addOutbox } from '../../edits/queue/waiting-edits.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources } from '../../foundation/registries/resources.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import { changedFields } from '../../records/as-read.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { QueryCommand } from './query-command.ts';

/**
 * Without an implementation it only notes the call and never answers. A test can answer later
 * through the noted arguments: the third takes the response, the fourth a failure.
 */
const getJson = vi.fn();
/**
 * Leaves out the two callbacks, so that requests can be compared as plain data.
 */
const asked = () => getJson.mock.calls.map(([page, params]) => [page, params]);

function setWith(values: object, keyFields = ['_QEL_ID']): RecordSet {
  const record = new Record(keyFields, 'Acct/Parcels');
  for (const [name, value] of Object.entries(values)) record.val(name, value);
  const set = new RecordSet(keyFields);
  set.setRecord(record);
  return set;
}

/**
 * Carries rows without a schema; the test about linked records builds its own response because it
 * needs one.
 */
const answerWith = (...rows: object[]) => ({ Response: { Results: { Data: { Row: rows } } } });

// The connection is a new object for each test, so a transaction client that one test adds to it
// doesn't reach the next.
beforeEach(() => {
  getJson.mockReset();
  Connections.MX = { getJson } as any;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
// The registry and the timers are global. Tests that switch to fake timers rely on this to get the
// real ones back.
afterEach(() => {
  delete Connections.MX;
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The context is empty, so resource and connection have to come from the parameters. Those of the
 * test are spread last and win.
 */
function makeCommand(params: object): QueryCommand {
  return new QueryCommand({ ResourceName: 'Acct/Parcels', ConnectionId: 'MX', ...params }, {} as any);
}

// Names are joined by commas and values by colons, in the same order: A = 1 and B = 2 give `A,B`
// and `1:2`. A `_CFTID` goes in front although the key fields don't list it. With `KeyFields` but
// no `KeyValues`, the value is read from the record.
test.each([
  ['its own', {}, { _QEL_ID: 17 }, ['_QEL_ID'], { keyName: '_QEL_ID', keyValue: 17 }],
  [
    'of a streamed one',
    {},
    { _QEL_ID: 17, _CFTID: '023' },
    ['_QEL_ID'],
    { keyName: '_CFTID,_QEL_ID', keyValue: '023:17' },
  ],
  ['of several fields', {}, { A: 1, B: 2 }, ['A', 'B'], { keyName: 'A,B', keyValue: '1:2' }],
  [
    'that is configured',
    { KeyFields: 'APN', KeyValues: '5' },
    { _QEL_ID: 17 },
    ['_QEL_ID'],
    { keyName: 'APN', keyValue: '5' },
  ],
  [
    'in another field',
    { KeyFields: 'APN' },
    { _QEL_ID: 17, APN: '11-1' },
    ['_QEL_ID'],
    { keyName: 'APN', keyValue: '11-1' },
  ],
])('a record is asked for by the key %s', (_which, params, values, keyFields, key) => {
  const command = makeCommand({ Service: 'GETBYKEY', Fields: '*', Label: 'x', ...params });
  command.exec(setWith(values, keyFields));
  const [page, request] = asked()[0];
  expect(page).toBe('GETBYKEY.aspx');
  expect(request).toMatchObject({ ...key, dataSource: 'Acct/Parcels', fields: '*', label: 'x' });
  // The configured field names travel as `keyName`; the parameter itself must not go along.
  expect(Object.keys(request)).not.toContain('KeyFields');
  // The next record is asked for by its own key.
  command.exec(setWith({ ...values, _QEL_ID: 18, A: 9 }, keyFields));
  // Where `KeyFields` is configured the key rightly stays the same, since neither `5` nor the APN
  // `11-1` changes with the second set.
  if (!('KeyFields' in params)) expect(asked()[1][1].keyValue).not.toBe(key.keyValue);
});

test('a key that is configured needs no record', () => {
  makeCommand({ Service: 'getbykey', KeyFields: 'APN', KeyValues: '5' }).exec();
  expect(asked()[0][1]).toMatchObject({ keyName: 'APN', keyValue: '5' });
});

/** Has these edits wait, each a text such as `Insert _QEL_ID="1"`. */
function leaveUnsent(resource: string, ...edits: string[]): void {
  // The first word becomes the element and the rest its attributes, so `Delete _QEL_ID="3"` ends
  // up as a `Row` with that attribute inside a `Delete` element. Nothing is escaped: the texts
  // must already be valid XML.
  const rows = edits.map((edit) => {
    const [action] = edit.split(' ', 1);
    return `<${action} resource="${resource}"><Row ${edit.slice(action.length)}/></${action}>`;
  });
  // All rows wait as one edit. Its `media` has an entry for 7, the id that `kept:7` refers to.
  const waiting: any = [{ connectionId: 'MX', xml: `<Request>${rows.join('')}</Request>`, media: { 7: {} } }];
  vi.spyOn(editQueue, 'unsent').mockReturnValue(waiting);
  vi.spyOn(editQueue, 'waitingEdits').mockReturnValue(waiting);
}

// Each case lists the titles in the order expected: inserted records come before those of the
// service, and the later insert, `new`, before the earlier `far`. `far` has APN 8 and lies a whole
// degree of longitude off, so it drops out by query and by place. Neither insert has an `OWNER`,
// so both fail that query, whereas a missing `_STATUS` doesn't keep them out.
test.each([
  ['everything', {}, ['new', 'far', 'corrected', 'same']],
  [
    'what a query selects',
    { Query: "APN = '7'", Fields: 'TITLE,PHOTO,REMARK' },
    ['new', 'corrected', 'same'],
  ],
  [
    'what lies at a place',
    { Service: 'GetByGeometry', Geo: 'POINT(-98 38)', GeoBufferDist: 100, GeoBufferUnit: 3 },
    ['new', 'corrected', 'same'],
  ],
  ['not what has nothing in a field that the query names', { Query: "OWNER = 'Ida'" }, ['corrected', 'same']],
  ['what the service fills in', { Query: "_STATUS = 'Active'" }, ['new', 'far', 'corrected', 'same']],
  ['not what is no longer selected', { Query: "TITLE <> 'corrected'" }, ['new', 'far', 'same']],
])('in a list stands what waits to be sent as well: %s', async (_what, params, titles) => {
  leaveUnsent(
    'Acct/Parcels',
    'Insert _QEL_ID="s_2" APN="8" TITLE="far" GEOMETRY="POINT(-97 38)"',
    'Insert _QEL_ID="s_1" APN="7" TITLE="new" GEOMETRY="POINT(-98.0002 38)"',
    'Update _QEL_ID="1" TITLE="corrected" PHOTO="kept:7" REMARK="kept:2 keys"',
    'Delete _QEL_ID="3"',
  );
  // Only id 7 has content, so `kept:7` becomes `data:x`, while `kept:2 keys` is ordinary text and
  // has to come through as it is.
  vi.spyOn(editQueue, 'contentOf').mockImplementation(async (id) => (id === '7' ? 'data:x' : undefined));
  const row = (_QEL_ID: string, TITLE: string) => ({ _QEL_ID, APN: '7', TITLE, PHOTO: 'old' });
  const rows = [row('1', 'former'), row('2', 'same'), row('3', 'gone')];
  // The same three rows come back whatever the query says. A row that is missing from the result
  // was therefore taken out on this side, as `gone` is by the waiting delete.
  getJson.mockImplementation((_page, _params, take) => take(answerWith(...rows)));
  const callback = vi.fn();
  makeCommand({ Service: 'GetQuery', ...params }).exec(undefined, callback);
  await vi.waitFor(() => expect(callback).toHaveBeenCalled());
  const records: Record[] = callback.mock.lastCall![0].toArray();
  expect(records.map((record) => record.val('TITLE'))).toEqual(titles);
  const changed = records.find((record) => record.val('TITLE') === 'corrected');
  // The last case expects this record to have dropped out, which leaves nothing more to check.
  if (!changed) return;
  expect([changed.val('PHOTO'), changed.val('REMARK')]).toEqual(['data:x', 'kept:2 keys']);
  // The next save sends none of it once more.
  expect(changedFields(changed)).toEqual([]);
});

test('what goes out while the service answers is in that answer all the same', async () => {
  // Keeps the listener that the command adds to the client, so that the test can report a sending
  // at the moment it chooses.
  let tellSent: (actions: object[]) => void = () => {};
  const client = { addCallback: (_event: string, hear: any) => (tellSent = hear), removeCallback: vi.fn() };
  Object.assign(Connections.MX, { getTransactionClient: () => client });
  const callback = vi.fn();
  makeCommand({ Service: 'GetQuery' }).exec(undefined, callback);
  leaveUnsent('Acct/Parcels', 'Update _QEL_ID="1" TITLE="corrected" PHOTO="kept:7"', 'Insert _QEL_ID="s_1"');
  // The report comes while both lists still hold the edits. They are emptied right after it, so
  // the command can't find the edits there any more when the answer arrives.
  tellSent([{ action: 'Update', resource: 'Acct/Parcels' }]);
  vi.mocked(editQueue.unsent).mockReturnValue([]);
  vi.mocked(editQueue.waitingEdits).mockReturnValue([]);
  // The service answers with the state from before the sending: `former` has to give way to
  // `corrected`, and the inserted record has to be added.
  getJson.mock.lastCall![2](answerWith({ _QEL_ID: '1', TITLE: 'former', PHOTO: 'old' }));
  await vi.waitFor(() => expect(callback).toHaveBeenCalled());
  const records: Record[] = callback.mock.lastCall![0].toArray();
  const read = records.map((record) => ['_QEL_ID', 'TITLE', 'PHOTO'].map((name) => record.val(name)));
  expect(read).toEqual([
    ['s_1', undefined, undefined],
    ['1', 'corrected', 'old'],
  ]);
  // A listener that stayed on would pile up with every query.
  expect(client.removeCallback).toHaveBeenCalledOnce();
});

test('a record that only this device has is told from what waits to be sent', async () => {
  leaveUnsent('Acct/Parcels', 'Insert _QEL_ID="17" LABEL="Gate"');
  const callback = vi.fn();
  makeCommand({ Service: 'GETBYKEY' }).exec(setWith({ _QEL_ID: 17 }), callback);
  // Until the callback has been called, reading its first call throws, and `waitFor` simply tries
  // again.
  await vi.waitFor(() => expect(callback.mock.calls[0][0].getByIndex(0).val('LABEL')).toBe('Gate'));
  expect(getJson).not.toHaveBeenCalled();
  // Nothing waits for 18, so the request must go out before `exec` returns; the check doesn't wait
  // for it.
  makeCommand({ Service: 'GETBYKEY' }).exec(setWith({ _QEL_ID: 18 }), callback);
  expect(getJson).toHaveBeenCalled();
});

test('linked records that were made, changed or deleted here, and not sent yet, are so in the answer of the service too', async () => {
  // A note belongs to a parcel with the same `APN`. Of the two inserts, the one with 7 joins the
  // list and the one with 8 stays out. The update that sets `_STATUS` to `Deleted` removes note 1
  // as a delete would.
  const links = { Notes: { To: 'Acct/Notes', FromKey: 'APN', ToKey: 'APN' } };
  leaveUnsent(
    'Acct/Notes',
    'Insert _QEL_ID="3" APN="7" TITLE="new"',
    'Insert _QEL_ID="4" APN="8"',
    'Update _QEL_ID="1" _STATUS="Deleted"',
    'Update _QEL_ID="2" TITLE="changed" DUE="2025-03-04T00:00:00Z"',
  );
  // Of what stands in the device's tables, the list of what waits has only the beginning.
  const whole = { _QEL_ID: '5', APN: '7', TITLE: 'long, and whole', BODY: '' };
  Connections.LOCAL = {
    getJson: (_page: string, _params: object, take: any) => take(answerWith(whole)),
  } as any;
  // The list has only the shortened title `long`; the result must show `long, and whole`, which
  // the connection `LOCAL` gives.
  const values = { _QEL_ID: '5', APN: '7', TITLE: 'long' };
  const removeOutbox = addOutbox({
    countWaiting: () => 1,
    listUnaccepted: () => [],
    listWaiting: async () => [{ savedAt: 1, rows: [{ action: 'Update', resource: 'Acct/Notes', values }] }],
    changed: new QelEvent<void>(),
  } as any);
  const notes = [
    { _QEL_ID: '1', APN: '7', TITLE: 'gone' },
    { _QEL_ID: '2', APN: '7', TITLE: 'old', BODY: 'stays', DUE: '2025-01-02T00:00:00Z' },
    { _QEL_ID: '5', APN: '7', TITLE: 'old', BODY: 'emptied' },
  ];
  const Link = { Name: 'Notes', Resource: 'Acct/Notes', Row: notes };
  const Data = { Resource: 'Acct/Parcels', Row: [{ _QEL_ID: '17', APN: '7', Link }] };
  const AttributeType = [{ name: 'DUE', Datatype: { type: 'datetime' } }];
  const Schema = { RecordSet: [{ Resource: 'Acct/Notes', ElementType: { AttributeType } }] };
  getJson.mockImplementation((_page, _params, take) => take({ Response: { Results: { Schema, Data } } }));
  const callback = vi.fn();
  makeCommand({ Service: 'GetQuery', Links: links }).exec(undefined, callback);
  await vi.waitFor(() => expect(callback).toHaveBeenCalled());
  // `afterEach` takes away neither the outbox nor the connection `LOCAL`, so both would reach into
  // later tests.
  removeOutbox();
  delete Connections.LOCAL;
  const linked: RecordSet = callback.mock.lastCall![0].getByIndex(0).getProperty('link').Notes;
  expect(linked.toArray().map((note) => [note.val('TITLE'), note.val('BODY')])).toEqual([
    ['new', undefined],
    ['changed', 'stays'],
    ['long, and whole', ''],
  ]);
  // The waiting update holds `DUE` as text. The schema of the answer declares the field as
  // `datetime`, and so the merged value must be a `Date` too.
  expect(linked.toArray()[1].val('DUE')).toEqual(new Date('2025-03-04T00:00:00Z'));
});

test('what is known already is not asked for; a failure gives an empty set with its reason', () => {
  const callback = vi.fn();
  const known = setWith({ _QEL_ID: 1, APN: '11-1', OWNER: 'Ida' });
  // Both required fields have values in the record, so the callback gets the set before `exec`
  // returns.
  makeCommand({ Service: 'GETBYKEY', RequiredFields: 'APN, OWNER' }).exec(known, callback);
  expect(callback).toHaveBeenCalledExactlyOnceWith(known);
  expect(getJson).not.toHaveBeenCalled();

  // Without `RequiredFields` the same record is asked for after all, which lets the failure
  // through.
  getJson.mockImplementation((_page, _params, _success, fail) => fail(new Error('offline')));
  makeCommand({ Service: 'GETBYKEY' }).exec(known, callback);
  const [set, failure] = callback.mock.lastCall!;
  expect([set.getCount(), failure.message]).toEqual([0, 'offline']);
});

test('once the device holds the records, it is asked for them', () => {
  const device = { getJson: vi.fn() };
  // The registry key is the resource name in capitals, an underscore and the connection id.
  Resources['ACCT/PARCELS_MX'] = { connectionObj: device } as never;
  makeCommand({ Service: 'GETBYGEOMETRY', Geo: 'POINT(-98 38)' }).exec();
  // Removed before the check, so that a failing expectation doesn't leave the entry to later
  // tests.
  delete Resources['ACCT/PARCELS_MX'];
  expect([device.getJson.mock.calls.length, getJson.mock.calls.length]).toEqual([1, 0]);
});

test('around the device it asks where it is, each time anew; following it, only when it has moved', () => {
  vi.useFakeTimers();
  const fixAt = (longitude: number) => ({ coords: { longitude, latitude: 38, accuracy: 5 }, timestamp: 0 });
  let move: (fix: object) => void = () => {};
  const { geolocation } = navigator;
  vi.spyOn(geolocation, 'getCurrentPosition').mockImplementation((take) => take(fixAt(-98) as any));
  vi.spyOn(geolocation, 'watchPosition').mockImplementation((take) => {
    move = take as any;
    return 1;
  });
  const command = makeCommand({ Service: 'GETBYGEOMETRY' });
  for (let run = 1; run <= 2; run++) {
    command.exec();
    // The request is expected only after the timers have moved on, not directly after `exec`.
    vi.advanceTimersByTime(1000);
    expect(getJson).toHaveBeenCalledTimes(run);
  }
  // With no `Geo` the position of the device is the centre, and the buffer values come from the
  // defaults.
  expect(asked()[0][1]).toMatchObject({ geo: 'POINT(-98 38)', geoBufferDist: 100, geoBufferUnit: 3 });

  getJson.mockClear();
  const follower = makeCommand({ Service: 'GETBYGEOMETRY', WatchPosition: true });
  follower.exec();
  vi.advanceTimersByTime(1000);
  // About 4 and 12 metres from the first.
  for (const longitude of [-98, -97.99995, -97.99986]) move(fixAt(longitude));
  // The fix about 4 metres away causes no request; the one about 12 metres away does.
  expect(asked().map(([, { geo }]) => geo)).toEqual(['POINT(-98 38)', 'POINT(-97.99986 38)']);

  vi.mocked(geolocation.watchPosition).mockClear();
  follower.exec();
  // Called before the timers run, this has to cancel a watch that hasn't started yet, and not only
  // those that are running.
  follower.clearWatches();
  vi.advanceTimersByTime(2000);
  expect(geolocation.watchPosition).not.toHaveBeenCalled();
});

// In the Geolocation API code 3 is a timeout and code 1 a refused permission. A watch may still
// get a position after a timeout, so it stays silent; a refusal is answered even then.
test.each([
  [{}, 3, 1],
  [{ WatchPosition: true }, 3, 0],
  [{ WatchPosition: true }, 1, 1],
])('with %o, a position that fails with code %i is answered %i times', (params, code, times) => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Serves both geolocation methods: it fails at once, and the returned number is the id that
  // `watchPosition` has to give.
  const fail = (_take: unknown, tell: any) => {
    tell({ code, message: '' });
    return 1;
  };
  vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation(fail);
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation(fail);
  const answer = vi.fn();
  makeCommand({ Service: 'GETBYGEOMETRY', ...params }).exec(undefined, answer);
  vi.advanceTimersByTime(1000);
  expect(answer).toHaveBeenCalledTimes(times);
  if (times) expect(answer.mock.lastCall![1].message).toMatch(/^Your (device|position)/);
});

test('what lies ahead comes before what is nearer behind', () => {
  vi.useFakeTimers();
  vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation((take) =>
    take({ coords: { longitude: 0, latitude: 0, accuracy: 5 }, timestamp: 0 } as any),
  );
  const place = (_QEL_ID: string, wkt: string) => ({ _QEL_ID, GEOMETRY: readWkt(wkt) });
  // Without a compass the heading counts as 220 degrees, towards the south-west.
  const rows = [place('behind', 'POINT(0.001 0.001)'), place('ahead', 'POINT(-0.002 -0.002)')];
  getJson.mockImplementation((_page, _params, success) => success(answerWith(...rows)));
  const command = makeCommand({ Service: 'GETBYGEOMETRY' });
  command.exec();
  vi.advanceTimersByTime(1000);
  // From the origin, `ahead` lies at 225 degrees, 5 off the heading, and some 315 metres away;
  // `behind` lies at 45 degrees, 175 off, and some 157 metres away. The penalty for the angle must
  // therefore more than double the shorter distance.
  expect(command.getRecords().map((record) => record.val('_QEL_ID'))).toEqual(['ahead', 'behind']);
});
