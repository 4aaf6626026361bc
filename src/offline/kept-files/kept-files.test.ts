import { zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld } from '../../../dev/service/test-world.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { answersFromDevice, keepDescription } from './answers-from-device.ts';
import { DeviceCache, deviceCache, KEPT_FILES } from './device-cache.ts';
import { FileCacheManager } from './file-cache-manager.ts';
import { IOFileManager } from './file-manager.ts';
import { fetchPicture, keptPictureAt } from './kept-pictures.ts';

const database = openDatabase(KEPT_FILES.database);
/**
 * The account is what the folder $(ACCOUNT_NAME) leads to in the first test: its files are found
 * under "wrenford".
 */
const connection: any = { account: 'Wrenford', login: 'ida', group: 'Field' };

/**
 * Each table is sorted by itself, files before listings, so an expected list holds two sorted
 * runs. For instance "config/tools.xml_string" stands before "config.tools.xml_json", although a
 * dot sorts before a slash.
 */
async function ids(): Promise<string[]> {
  const tables = await Promise.all(
    [KEPT_FILES.files, KEPT_FILES.listings].map((table) =>
      database.read(`SELECT id FROM ${table} ORDER BY id`),
    ),
  );
  return tables.flat().map(({ id }) => id);
}

/**
 * Resolves with undefined when nothing is found. Without a context the text form is read; JSON has
 * to be asked for.
 */
const read = (service: string, key: string, context: object | null = null, cache = deviceCache) =>
  new Promise<any>((heard) => cache.get(service, key, context, heard));

const clear = (key: string, type?: string) =>
  new Promise((heard) => deviceCache.clear('PutFile', key, type, heard));

beforeEach(async () => {
  deviceCache.init(connection, new ObjectRegistry());
  for (const table of [KEPT_FILES.files, KEPT_FILES.listings]) {
    await database.transaction((transaction) => transaction.execute(`DELETE FROM ${table}`));
  }
  // The rows above were deleted by plain SQL, past the cache, so it has to be told before a test
  // reads from it.
  deviceCache.tablesChanged();
});

// Without this, the fetch of the picture test, which answers each address with the same four
// bytes, would stay in place for the tests after it.
afterEach(() => vi.unstubAllGlobals());

test('a file is found in whichever way its path is written, and in the form that was asked for', async () => {
  const path = '$(ACCOUNT_NAME)/Public/Config/Tools.xml';
  deviceCache.set('GetFile.aspx', path, '<a>\n  <b>one two</b>\n</a>');
  deviceCache.set('getfile', path, { a: { b: 'one two' } }, { OutputFormat: 'JSON' });
  deviceCache.set('BrowsePath.aspx', 'Wrenford.Public.Config.Tools.xml', { Files: {} }, null, {
    isError: true,
  });
  // An id is the path in lower case, with dots between the folders and the last slash kept,
  // followed by the form. The path without a slash keeps its dots, and its answer is stored
  // although it was marked as an error.
  expect(await ids()).toEqual([
    'wrenford.public.config/tools.xml_json',
    'wrenford.public.config/tools.xml_string',
    'wrenford.public.config.tools.xml_json',
  ]);
  expect(await read('getfile', 'WRENFORD.Public/Config/tools.xml')).toBe('<a><b>one two</b></a>');
  expect(await read('getfile', path, { outputformat: 'json' })).toEqual({ a: { b: 'one two' } });
  expect(await read('getfile', 'Wrenford.Public.Config/Other.xml')).toBe(undefined);
  expect(await read('getquery', path)).toBe(undefined);
  // A cache on which init was never called finds nothing, even while the tables hold the file.
  expect(await read('getfile', path, null, new DeviceCache())).toBe(undefined);
});

test('a changed file is forgotten with all that begins like it, and with the listings it stands in', async () => {
  // The underscore matters: in an SQL LIKE pattern it stands for any one character, so a careless
  // deletion of "a_c.xml" would take "abc.xml" along.
  for (const name of ['a_c.xml', 'a_c.xml.bak', 'abc.xml'])
    deviceCache.set('getfile', `Conf/${name}`, 'text');
  for (const pattern of ['Conf.a*.xml', 'Conf.b*.xml']) deviceCache.set('browsepath', pattern, {});
  await clear('Conf/a_c.xml');
  // Without a type the name has to match to its end, so the ".bak" file stays. Of the listings,
  // the one whose pattern fits the file is gone.
  expect(await ids()).toEqual(['conf/a_c.xml.bak_string', 'conf/abc.xml_string', 'conf.b*.xml_json']);
  deviceCache.set('getfile', 'Conf/a_c.xml', 'text');
  await clear('Conf/a_c', 'StartsWith');
  expect(await ids()).toEqual(['conf/abc.xml_string', 'conf.b*.xml_json']);
});

test('a file that is changed while it is being read is read as it was, and then as it is', async () => {
  const file = 'Conf/form.xml';
  // This miss must not be remembered, or the file that is set next would not be found.
  expect(await read('getfile', file)).toBe(undefined);
  deviceCache.set('getfile', file, 'one');
  // This read is not awaited, so that the next line changes the file while the read is still under
  // way.
  const first = read('getfile', file);
  deviceCache.set('getfile', file, 'two');
  expect([await first, await read('getfile', file), await read('getfile', file)]).toEqual([
    'one',
    'two',
    'two',
  ]);
  await clear(file);
  expect(await read('getfile', file)).toBe(undefined);
});

test('a picture that has been shown is found again by the address at which the data service has it', async () => {
  // The answer names no content type, so the "image/png" expected below can't come from a header.
  vi.stubGlobal('fetch', async () => new Response(new Uint8Array([137, 80, 78, 71])));
  const { data, keep } = await fetchPicture(
    'https://qel/GetImage.aspx?file=a%2Fplan%201.png',
    'a/plan 1.png',
  );
  // Differs from the fetched address in its format, its token, the order of its parameters and the
  // case of the file's name. The picture must be found all the same.
  const address = 'https://qel/GetImage.aspx?format=jpeg&file=A%2FPlan%201.png&token=1';
  // Fetching alone stores nothing; the picture can be found once keep has been called.
  expect([data, await keptPictureAt(address)]).toEqual(['data:image/png;base64,iVBORw==', undefined]);
  keep();
  expect(await keptPictureAt(address)).toBe(data);
});

test('a layer whose records are not on the device is described as the data service did last', async () => {
  const local: any = {
    getJson: (_page: string, _params: object, take: (answer: object) => void) => take({ Layers: {} }),
  };
  const ask = (layers: string) => answersFromDevice(local)('BrowseLayers.aspx', { layers });
  await expect(ask('Wrenford.ida/Own')).rejects.toThrow('does not know');
  const own = { resourceName: 'Wrenford.ida/Own', getMetadata: () => ({ Name: 'Wrenford.ida/Own' }) };
  await keepDescription(own as any);
  expect(await ask('Wrenford.ida/Own')).toEqual({ Layers: { Layer: { Name: 'Wrenford.ida/Own' } } });
});

test('what is kept on the device is what the data service answers', async () => {
  const world = await openWorld();
  const folders = { APP: 'App.Vantu', USER: 'Wrenford.ida', PRODUCTION: 'Wrenford.Public' };
  const service: any = {
    ...connection,
    getFile: ({ file }: { file: string }, success: (answer: any) => void, error: () => void) =>
      deviceCache.get('getfile', file, { outputformat: 'json' }, (answer) =>
        answer ? success(answer) : error(),
      ),
  };
  // The path of a file is put straight behind this address, so a query at its end has to go.
  FileCacheManager._domainName = world.address('UserData/').replace(/\?.*/, '');
  const stages: string[] = [];
  // The manager notifies with one and the same object and changes it in place. It is turned into
  // text at once, since a list of the objects would show the last state in each entry.
  FileCacheManager.executed.addCallback((state) => stages.push(Object.values(state).join(' ')));
  await FileCacheManager.run('$(APP).CacheConfig/OVVCacheConfig.xml', folders, service);
  expect([stages[0], stages.at(-1)]).toEqual(['RUNNING WAITING WAITING', 'DONE DONE DONE']);

  const kept = (await ids()).filter((id) => /\/.*_(json|string)$/.test(id));
  expect(kept.length).toBeGreaterThan(100);
  for (const file of [
    'Wrenford.Public.Vantu/MapCompositions/Home.mc.v2.xml',
    'Wrenford.Public.Vantu/AppConfig.json',
    'Wrenford.Public/Cards/ParcelCard.binding.xml',
    'Wrenford.Public.Property/Styles/Parcels/Default.sld.xml',
    'Wrenford/Public/Cards/ParcelCard.html',
  ]) {
    // A page is stored as text alone, whereas XML is compared in its JSON form. The conversion on
    // the device must therefore give what the service gives.
    const isText = file.endsWith('.html');
    const answer = await fetch(
      world.address('GetFile.aspx', { file, outputFormat: isText ? 'string' : 'json' }),
    );
    const expected = isText ? await answer.text() : await answer.json();
    expect(await read('getfile', file, { outputformat: isText ? 'string' : 'json' }), file).toEqual(expected);
    expect(await read('browsepath', file), file).toMatchObject({ Files: { File: { type: 'File' } } });
  }

  const isMissing = (file: string) => deviceCache.isMissing(file);
  const own = 'Wrenford/ida/Transformers/Parcels_summary.xml';
  expect(await isMissing(own)).toBe(true);
  expect(await isMissing('Wrenford.Public/Transformers/Parcels_summary.xml')).toBe(false);
  // "Wrenford.idaho" begins with the letters of "Wrenford.ida" but is another folder, so what is
  // known of one must not be applied to the other.
  expect(await isMissing('Wrenford.idaho/Transformers/Parcels_summary.xml')).toBe(false);
  deviceCache.doubtArchiveOf(own);
  expect(await isMissing(own)).toBe(false);
  await deviceCache.trustArchives();
  expect(await isMissing(own)).toBe(true);

  // Once it is cleared, the device knows nothing of the data service until the files are back.
  const tools = 'Wrenford.Public.Vantu/AppConfig.json';
  await deviceCache.clearAll();
  expect([await isMissing(own), await read('browsepath', tools)]).toEqual([false, undefined]);
  // With the listings gone, files are asked for without a date and come in full. The result is
  // true because no file was left without an answer.
  expect(await FileCacheManager.runAgain()).toBe(true);
  expect([await isMissing(own), await read('browsepath', tools)]).toEqual([true, expect.anything()]);
});

/** The phone's file system with one file, and a file server that counts what it sends. */
function stubPhone() {
  // Lives outside the managers, so a new IOFileManager finds the dates that an earlier one has
  // logged. The same file is given for whatever name is asked.
  let log = '';
  const file = {
    file: (done: (blob: Blob) => void) => done(new Blob([log])),
    createWriter: (done: (writer: object) => void) => {
      const writer: any = {
        // Answers later, so that a handler set after the call is still heard. The text may stay,
        // because write replaces it as a whole.
        truncate: () => setTimeout(() => writer.onwriteend()),
        write: async (blob: Blob) => {
          log = await blob.text();
          writer.onwriteend();
        },
      };
      done(writer);
    },
  };
  vi.stubGlobal('cordova', { file: { dataDirectory: 'file:///data/' } });
  vi.stubGlobal('resolveLocalFileSystemURL', (_address: string, done: (folder: object) => void) =>
    done({ getFile: (_name: string, _options: object, found: (entry: object) => void) => found(file) }),
  );
  const sent: string[] = [];
  const gateway = { isInTheWay: false };
  const archive = { data: new Uint8Array(), modified: 'Monday' };
  vi.stubGlobal('fetch', async (address: string, { headers }: { headers?: Record<string, string> } = {}) => {
    const name = address.split('/').at(-1)!;
    if (gateway.isInTheWay) {
      return new Response('<!DOCTYPE html><html>Welcome</html>', {
        headers: { 'Content-Type': 'text/html' },
      });
    }
    if (name === 'gone.xml') return new Response('', { status: 404 });
    const isArchive = name.endsWith('.zip');
    const modified = isArchive ? archive.modified : 'Monday';
    // The body must be null: Response throws when a status of 304 comes with one. Such answers are
    // not counted as sent.
    if (headers?.['If-Modified-Since'] === modified) return new Response(null, { status: 304 });
    sent.push(name);
    return new Response(isArchive ? archive.data : '<a/>', {
      headers: { 'Content-Type': isArchive ? 'application/zip' : 'text/xml', 'Last-Modified': modified },
    });
  });
  // The log is given as a function because its text is replaced with each write; the plain value
  // would stay empty.
  return { sent, gateway, archive, log: () => log };
}

/** An archive with one file, which may lie about its size. */
function archiveWith(text: string, size?: number): Uint8Array<ArrayBuffer> {
  const data = zipSync({ 'tool.xml': new TextEncoder().encode(text) }) as Uint8Array<ArrayBuffer>;
  const view = new DataView(data.buffer);
  // In a ZIP file without a comment, the closing record takes the last 22 bytes and holds the
  // position of the file list at its byte 16, hence 6 before the end. In the list's first entry,
  // the unpacked size stands at byte 24.
  const list = view.getUint32(data.length - 6, true);
  if (size !== undefined) view.setUint32(list + 24, size, true);
  return data;
}

test.each([
  ['names more than a device can hold', '<b/>', 300_000_000],
  ['holds more than it names', `<b>${' '.repeat(1e6)}</b>`, 50],
])('an archive that %s is refused once, and the files before it stay', async (_what, text, size) => {
  const phone = stubPhone();
  const download = () =>
    new IOFileManager().download({ fileList: [{ file: 'Conf/All.zip' }], domainName: 'https://files.test/' });
  phone.archive.data = archiveWith('<a/>');
  await download();
  expect(await read('getfile', 'Conf/tool.xml')).toBe('<a/>');
  Object.assign(phone.archive, { data: archiveWith(text, size), modified: 'Tuesday' });
  await download();
  // The download does not wait for its log entry. If the next one began earlier, it would not send
  // Tuesday's date and the archive would come again.
  await vi.waitFor(() => expect(phone.log()).toContain('Tuesday'));
  await download();
  // Monday's and Tuesday's archives were sent, and the third request got a 304. Unpacking fails
  // before any row is stored, so Monday's file is still there.
  expect([phone.sent.length, await read('getfile', 'Conf/tool.xml')]).toEqual([2, '<a/>']);
  Object.assign(phone.archive, { data: archiveWith('<c/>'), modified: 'Wednesday' });
  await download();
  expect(await read('getfile', 'Conf/tool.xml')).toBe('<c/>');
});

test('a file with too many elements is only listed, and all others are kept, however long they are', async () => {
  const phone = stubPhone();
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const long = 'long '.repeat(2e5);
  // The limit is 300,000 elements, and huge.xml has 1,000,001. The marks in long.json would count
  // as 500,000, two signs to a match, but the count is made for XML alone.
  const files = {
    'huge.xml': `<a>${'<b/>'.repeat(1e6)}</a>`,
    'long.xml': `<a>${long}</a>`,
    'long.json': JSON.stringify({ long, marks: '<'.repeat(1e6) }),
    'tool.xml': '<a/>',
  };
  const bytes = Object.entries(files).map(([name, text]) => [name, new TextEncoder().encode(text)]);
  phone.archive.data = zipSync(Object.fromEntries(bytes)) as Uint8Array<ArrayBuffer>;
  const download = () =>
    new IOFileManager().download({ fileList: [{ file: 'Conf/All.zip' }], domainName: 'https://files.test/' });
  await download();
  expect(await read('browsepath', 'Conf/huge.xml')).toMatchObject({ Files: { File: { name: 'huge.xml' } } });
  expect(await read('getfile', 'Conf/huge.xml')).toBe(undefined);
  expect(log.mock.calls.flat().join()).toContain('conf/huge.xml');
  // The hook after each test takes back stubbed globals, not spies, so this one is restored here.
  log.mockRestore();
  expect((await read('getfile', 'Conf/long.xml', { outputformat: 'json' })).a).toBe(long.trim());
  expect((await read('getfile', 'Conf/long.json', { outputformat: 'json' })).long).toBe(long);
  expect(await read('getfile', 'Conf/tool.xml')).toBe('<a/>');
  await vi.waitFor(() => expect(phone.log()).toContain('All.zip'));
  // One file that can't be kept does not spoil its archive: it was logged as downloaded, so it is
  // not sent again.
  await download();
  expect(phone.sent).toEqual(['All.zip']);
});

test('unchanged files are not sent again, unless the device has lost them', async () => {
  const phone = stubPhone();
  const download = (fileList: any = ['a', 'gone', 'b'].map((name) => ({ file: `Conf/${name}.xml` }))) =>
    new Promise<void>((done) => {
      // Each small XML file gives three rows, its listing, JSON and text, so the first to arrive
      // already fills a batch of two. The log is thus written in several steps that have to add
      // up.
      const manager = new IOFileManager({ bucketSize: 2 });
      manager.completeEvent.addCallback(() => done());
      manager.download({ fileList, domainName: 'https://files.test/' });
    });
  await download();
  expect(phone.sent.splice(0).sort()).toEqual(['a.xml', 'b.xml']);
  // An empty log makes JSON.parse throw, which waitFor takes as a reason to try again. The missing
  // file gets no entry, hence two.
  await vi.waitFor(() => expect(Object.keys(JSON.parse(phone.log()))).toHaveLength(2));
  await download();
  expect(phone.sent).toEqual([]);
  phone.gateway.isInTheWay = true;
  await download();
  // The gateway's page came with status 200, but it is HTML where XML was listed, so it replaces
  // neither the stored file nor its logged date.
  expect(await read('getfile', 'Conf/a.xml')).toBe('<a/>');
  phone.gateway.isInTheWay = false;
  await clear('Conf/a.xml');
  await download();
  // Clearing took the listing too, so this file is asked for without a date. The other one still
  // sends its date and gets a 304.
  expect(phone.sent).toEqual(['a.xml']);
  // Neither an empty list nor something that is no list may keep completeEvent from being
  // notified; otherwise these lines would wait until the test times out.
  await download([]);
  await download('no list');
});
