/*
 * Runs the barcode, speech, image, report, wrapper and logging code of the field commands and
 * checks what each announces, stores or sends. One test world and one session are opened for the
 * whole file, and reports go over the network to that world, which is then asked which requests it
 * got. Scanner, voice and logging connection are replaced by fakes that the test drives by hand.
 * What tests share is put right around each one: the connection under `Connections.MX` before it,
 * and stored report fields, spies, stubbed globals and the world's settings after it.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { openSession } from '../../../testing/session.ts';
import { inTimeZone } from '../../../testing/time-zone.ts';
import { noteMediaLocation } from '../../edits/media/noted-locations.ts';
import type { Connection } from '../../foundation/connection/remote-connection.ts';
import { publish } from '../../foundation/names/names.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Record } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { ResizedImage } from '../../toolkit/image-resampler.ts';
import { ImageResampler } from '../../toolkit/image-resampler.ts';
import { CommandLogger } from '../command-logger.ts';
import { Barcode } from './barcode.ts';
import { DataReportingCommand } from './data-reporting-command.ts';
import { TextToSpeechCommand } from './text-to-speech-command.ts';
import { VantuSurfaceCommand } from './vantu-surface-command.ts';

let world: TestWorld;
let connection: Connection;

beforeAll(async () => {
  world = await openWorld();
  connection = await openSession(world);
});
afterAll(() => {
  delete Connections.MX;
});
beforeEach(() => {
  // The logging test puts a bare object with a user and `getJson` under this name, so the real
  // connection has to be set again before each test.
  Connections.MX = connection;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(async () => {
  // Reports remember chosen fields here. A leftover would break the tests that compare the whole
  // remembered object.
  localStorage.removeItem('_rdi_data');
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  await world.control({ mend: true });
});

/**
 * The index of a row is its key, which keeps several rows apart as records. A row with an ID of
 * its own wins, because it is spread last.
 */
function recordSetOf(...rows: { [field: string]: unknown }[]): RecordSet {
  const recordSet = new RecordSet(['ID']);
  rows.forEach((row, index) => {
    const record = new Record(['ID'], 'Acct/Sites');
    for (const [name, value] of Object.entries({ ID: index, ...row })) record.val(name, value);
    recordSet.setRecord(record);
  });
  return recordSet;
}

/** A scanner that gives these codes one after the other; null is a user who cancels, an error a camera that is denied. */
function giveScanner(...codes: (string | null | Error)[]): void {
  // Each scan uses up one code. A scan beyond the end of the list finds undefined, which counts as
  // an empty text that was not cancelled.
  const scan = (done: (result: object) => void, fail: (reason: string) => void) => {
    const code = codes.shift();
    if (code instanceof Error) fail(code.message);
    else done({ text: code ?? '', format: code ? 'CODE_39' : '', cancelled: code === null });
  };
  vi.stubGlobal('cordova', { plugins: { barcodeScanner: { scan } } });
}

/**
 * Returns what the command announced, without `self`, which is checked here. The callback is added
 * before `exec`, so that an announcement made during the call is not missed.
 */
async function scanInto(recordSet: unknown, BarcodeField?: string): Promise<object> {
  const command = new Barcode({ BarcodeField }, { appName: 'Field' } as any, 'Scan');
  const outcome = new Promise<any>((resolve) => command.commandExecuted.addCallback(resolve));
  command.exec(recordSet);
  const { self, ...told } = await outcome;
  expect(self).toBe(command);
  return told;
}

// The last two columns are the stored values before and after the scan. For TAG.meter.code,
// {"n":2} becomes {"n":2,"meter":{"code":"A7"}}: a missing object is made and its neighbours stay.
// Where the text is no JSON object, or "meter" holds something else, the value must not be
// touched.
test.each([
  ['a field', 'TAG', ['old', ''], ['A7', 'A7']],
  ['a name that only looks like a path', 'TAG.', ['old', ''], ['A7', 'A7']],
  [
    'a member of a JSON field, in each record by itself',
    'TAG.meter.code',
    ['{"meter":{"kind":"gas"},"n":1}', '', '{"n":2}'],
    [
      '{"meter":{"kind":"gas","code":"A7"},"n":1}',
      '{"meter":{"code":"A7"}}',
      '{"n":2,"meter":{"code":"A7"}}',
    ],
  ],
  [
    'a member where something else is stored',
    'TAG.meter.code',
    ['{"meter":"x"}', 'no JSON', '[1]'],
    ['{"meter":"x"}', 'no JSON', '[1]'],
  ],
  ['a member that every object has', 'TAG.__proto__.code', ['{}'], ['{}']],
])('a scanned code goes into %s', async (_what, field, before, after) => {
  giveScanner('A7');
  // The field to fill is the part before the first dot, so TAG.meter.code is stored in TAG. A name
  // that ends in a dot is no path, and keeps its dot as part of the field's name.
  const recordSet = recordSetOf(
    ...before.map((value) => ({ [field.split('.')[0] + (field.endsWith('.') ? '.' : '')]: value })),
  );
  expect(await scanInto(recordSet, field)).toEqual({ executed: true, value: 'A7' });
  const name = field.endsWith('.') ? field : 'TAG';
  expect(recordSet.toArray().map((record) => record.val(name))).toEqual(after);
});

test('a scan that the user cancels, one that fails, and one without a record are announced too', async () => {
  // The three scans below take these in order. Cancelling counts as executed without a value, a
  // failure as not executed, and neither may overwrite "old". The last scan gets neither a record
  // set nor a field, and its code is announced all the same.
  giveScanner(null, new Error('no camera'), 'A7');
  const recordSet = recordSetOf({ TAG: 'old' });
  expect(await scanInto(recordSet, 'TAG')).toEqual({ executed: true, value: undefined });
  expect(await scanInto(recordSet, 'TAG')).toEqual({ executed: false });
  expect(recordSet.getByIndex(0)!.val('TAG')).toBe('old');
  expect(await scanInto({ some: 'parameters' })).toEqual({ executed: true, value: 'A7' });
});

test('messages are spoken one after the other, and after a clear the next one does not wait', async () => {
  const voice = { speak: vi.fn(), cancel: vi.fn() };
  vi.stubGlobal('speechSynthesis', voice);
  const said = () => voice.speak.mock.calls.map(([{ text, lang, rate }]) => [text, lang, rate]);
  // The fake voice never finishes by itself. Calling the handler of an utterance decides when the
  // next one may begin.
  const end = (index: number, way: 'onend' | 'onerror') => voice.speak.mock.calls[index][0][way]({});
  // A configured rate is a text, and must reach the voice as the number 2.
  const command = new TextToSpeechCommand({ rate: '2' });
  const executed = vi.fn();
  command.executed.addCallback(executed);
  for (const message of ['one', 'two', 'three']) command.exec({ message });
  expect(executed).toHaveBeenCalledTimes(3);
  expect(said()).toEqual([['one', 'en-US', 2]]);
  // An utterance that fails has to free the queue just like one that ends, or "two" would never be
  // spoken.
  end(0, 'onerror');
  await vi.waitFor(() => expect(said()).toHaveLength(2));

  // At this point "two" is being spoken and "three" waits. The clear drops "three" and forgets
  // "two", so "four" begins at once and "five" waits for "four".
  command.clear();
  command.exec({ message: 'four', locale: 'es-MX' });
  command.exec({ message: 'five' });
  // The late end of "two" belongs to a message that is no longer current. If it moved the queue
  // on, "five" would begin while "four" is still being spoken.
  end(1, 'onend');
  // Leaves time for a message that begins too early, so that the next check would see it.
  await new Promise((resolve) => setTimeout(resolve));
  expect(said().slice(1)).toEqual([
    ['two', 'en-US', 2],
    ['four', 'es-MX', 2],
  ]);
  end(2, 'onend');
  await vi.waitFor(() => expect(said().at(-1)).toEqual(['five', 'en-US', 2]));
});

test('a picture comes back as a JPEG of the wanted size, or the caller hears why not', async () => {
  const canvas = document.createElement('canvas');
  // The canvas is twice as wide as high, but 40 by 30 is wanted. The result must have just that
  // size, whatever the shape of the source.
  canvas.getContext('2d')!.fillRect(0, 0, 300, 150);
  const resize = (address: string): Promise<ResizedImage> =>
    new Promise((resolve, reject) => ImageResampler.resizeDataURL(address, 40, 30, resolve, null, reject));
  const small = await resize(canvas.toDataURL());
  expect(small.imageData).toMatch(/^data:image\/jpeg/);
  // Decoding the result checks the size of the picture itself, and not only the numbers that came
  // with it.
  const image = new Image();
  image.src = small.imageData;
  await image.decode();
  expect([small.width, small.height, image.width, image.height]).toEqual([40, 30, 40, 30]);
  await expect(resize('data:image/png;base64,AAAA')).rejects.toBeDefined();
});

/**
 * Resolves with what `executed` tells: true for a case that was created, false for a failure. The
 * given parameters are spread last, so a test can replace the host or the remembered fields.
 */
const report = (recordSet: unknown, params: object = {}): Promise<boolean> => {
  const HostName = world.address('report/cases').split('?')[0];
  const command = new DataReportingCommand({ HostName, CacheFields: 'ContactName, ContactPhone', ...params });
  const outcome = new Promise<boolean>((resolve) => command.executed.addCallback(resolve));
  command.exec(recordSet);
  return outcome;
};
const reported = async () =>
  (await world.state()).requests
    .filter(({ page }: any) => page === 'report/cases')
    .map(({ params }: any) => params);

test('a data issue is sent with the fields that the report service knows, and chosen ones are remembered', async () => {
  localStorage.setItem('_rdi_data', '{"ContactPhone":"555","Other":"x"}');
  const issue = { Subject: 'Wrong owner', ContactName: 'Ida', ContactPhone: '', Secret: 'no' };
  // Only the first record is looked at here. Secret is not sent, as the service does not know it.
  // Subject is sent but not remembered, as it is not among the CacheFields. The phone number that
  // was remembered before stays.
  expect(await report(recordSetOf(issue, { Subject: 'second' }))).toBe(true);
  const [inquiry, creation] = await reported();
  expect(inquiry).toEqual({ op: 'inquiry', objecttype: 'Case', servicename: 'describe' });
  expect(JSON.parse(creation.data)).toEqual({ Subject: 'Wrong owner', ContactName: 'Ida', ContactPhone: '' });
  expect(JSON.parse(localStorage.getItem('_rdi_data')!)).toEqual({
    ContactPhone: '555',
    Other: 'x',
    ContactName: 'Ida',
  });
});

test('others can read what is reported: days stay the same, and photos come with their content, which is not remembered', async () => {
  // An object URL means something only in this page, so whoever reads the report needs the content
  // itself as a data URL.
  const photo = URL.createObjectURL(new Blob(['wall'], { type: 'image/jpeg' }));
  noteMediaLocation(photo);
  const content = `data:image/jpeg;base64,${btoa('wall')}`;
  // Midnight of 9 December in Berlin is 23:00 of 8 December in UTC. A day that was converted to
  // UTC on its way would arrive as the 8th.
  await inTimeZone('Europe/Berlin', async () => {
    const day = new Date(2026, 11, 9);
    const issue = { Subject: day, ADDRESS: photo, Description: [{ PHOTO: photo, SINCE: day }] };
    expect(await report(recordSetOf(issue), { CacheFields: 'Subject,ADDRESS,Description' })).toBe(true);
  });
  const Subject = '2026-12-09T00:00:00';
  const Description = [{ PHOTO: content, SINCE: Subject }];
  expect(JSON.parse((await reported()).at(-1).data)).toEqual({ Subject, ADDRESS: content, Description });
  // All three fields were to be remembered, but the two that carry a photo are left out.
  expect(JSON.parse(localStorage.getItem('_rdi_data')!)).toEqual({ Subject });
});

// Each case is a function, so that its record set is built inside the test that uses it.
test.each([
  ['there is no record', () => [recordSetOf(), {}]],
  ['the case is refused', () => [recordSetOf({}), {}]],
  ['there is no address', () => [recordSetOf({ Subject: 'a' }), { HostName: '' }]],
  [
    'a web page comes instead of an answer',
    () => [recordSetOf({ Subject: 'a' }), { HostName: `${location.origin}/index.html` }],
  ],
] as const)('whoever waits for the report hears that it failed when %s', async (_when, make) => {
  const [recordSet, params] = make();
  expect(await report(recordSet, params)).toBe(false);
});

test('a wrapper runs the command that it names, and nothing that is no command', () => {
  const runs: unknown[] = [];
  class Inner {
    constructor(
      readonly params: any,
      readonly context: unknown,
      readonly label: string,
    ) {}

    exec(recordSet: unknown): void {
      runs.push([this.params.Extra, this.label, recordSet]);
    }
  }
  publish('Qel.Cookbook.TestInner', Inner);
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The wrapped command must get this as `script` instead of `eval`. The configured object itself
  // must stay as it is, which the check after the runs makes sure of.
  const Extra = { eval: "record.val('ID')" };
  // What follows the comma in a class name is ignored. `Function` exists everywhere but is no
  // published command, and 5 is not even a text.
  for (const ClassName of ['Qel.Cookbook.TestInner, version 2', 'Function', '', 5]) {
    new VantuSurfaceCommand({ ClassName, Extra }, {} as any, 'Go').exec('rows');
  }
  expect(runs).toEqual([[{ script: "record.val('ID')" }, 'Go', 'rows']]);
  expect(Extra).toEqual({ eval: "record.val('ID')" });
  expect(log.mock.calls.flat()).toEqual([
    'Missing Command Class.',
    'Missing Command Class.',
    'Missing Command Class Name.',
  ]);
});

test('each run of a command is told to the data service', () => {
  const getJson = vi.fn();
  // The user id is taken apart at the underscore: "41_12" is sent as accountId 41 and uid 12.
  Connections.MX = { userId: '41_12', getJson } as any;
  const registry = new ObjectRegistry();
  registry.addObject('connectionID', 'MX');
  registry.addObject('KNOWNFOLDERLOCATIONS', { APP: 'App.Vantu' });
  const logger = new CommandLogger('QelTracker', registry);
  // A hit may be an object, whose command gives the id and whose params go along, or just the id
  // as a text.
  logger.sendHit({ command: { id: 'homeViewIcon' }, params: 'p' });
  logger.sendHit('undoIcon');
  new CommandLogger('', registry).sendHit('lost');
  const always = { output: 'JSON', accountId: '41', uid: '12', app: 'App.Vantu' };
  expect(getJson.mock.calls).toEqual([
    ['cmd.aspx', { ...always, id: 'homeViewIcon', params: 'p' }],
    ['cmd.aspx', { ...always, id: 'undoIcon' }],
  ]);
});
