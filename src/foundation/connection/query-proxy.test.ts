/*
 * Runs QueryProxy and the helpers of files.ts against a fake connection and looks at which
 * requests go out. A test sets answers by page name, makes its calls and compares `asked`, so a
 * read served from the cache shows as an entry that isn't there. The cache is one object for the
 * whole module and is emptied before each test, since kept answers would change the counts of the
 * next one. `connectionValues.isOnline` is shared in the same way, and the test that turns it off
 * turns it on again.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { serviceError } from '../../../testing/fake-service.ts';
import { connectionValues } from './connectivity.ts';
import { findFile, getAllFiles, getFile, putFile } from './files.ts';
import { QueryProxy } from './query-proxy.ts';
import { responseCache } from './response-cache.ts';
import type { ErrorCallback, SuccessCallback } from './types.ts';

/** Answers each page at once, as the service would later; a service error goes to the error callback. */
class ProxiedService {
  /**
   * With this id the proxy takes `responseCache` itself, the object that the tests clear and
   * inspect, without looking up a published cache.
   */
  id = 'MX';
  userId = 'u1';
  answers: Record<string, (params: any) => any> = {};
  asked: [page: string, params: any][] = [];
  request = (page: string, params: any, success?: SuccessCallback, error?: ErrorCallback) => {
    // A copy, because the object may change after the call; the log has to show the parameters as
    // they were sent.
    this.asked.push([page, { ...params }]);
    const answer = this.answers[page]?.(params);
    // A page without an answer fails with a plain text, unlike the object of a service error. The
    // helpers of files.ts treat the two differently.
    if (answer === undefined) error?.('404 Not Found');
    else if (answer?.Response?.Error) error?.(answer);
    else success?.(answer);
  };
  /**
   * Fields are set from top to bottom, so this has to stay below `request`.
   */
  getJson = this.request;
}

let service: ProxiedService;
let proxy: QueryProxy;
beforeEach(() => {
  responseCache.clearAll();
  service = new ProxiedService();
  proxy = new QueryProxy(service);
});

/**
 * Resolves for a failure too, as `{ error }`, so that a test can compare either result without
 * catching anything.
 */
function outcome(call: (success: SuccessCallback, error: ErrorCallback) => void): Promise<any> {
  return new Promise((resolve) => call(resolve, (error) => resolve({ error })));
}
const read = (params: object) => outcome((success, error) => proxy.getFile(params, success, error));
const list = (params: object) => outcome((success, error) => proxy.browse(params, success, error));

// A key needs both its value and its name. The second query has no name and falls back to its
// geometry; the third has an empty one, which counts as not given, and no geometry either.
test.each([
  [{ KeyValue: '7', KEYNAME: 'APN', geo: 'POINT(1 1)' }, 'GetByKey.aspx'],
  [{ keyValue: '7', geo: 'POINT(1 1)' }, 'GetByGeometry.aspx'],
  [{ keyValue: '7', keyName: '', query: 'A=1' }, 'GetQuery.aspx'],
])('the query %o goes to %s', (params, page) => {
  proxy.query(params);
  expect(service.asked).toEqual([[page, params]]);
});

test('a file is asked for once, and every caller gets a copy, after the call', async () => {
  service.answers['GetFile.aspx'] = () => ({ Menu: { Item: 'a' } });
  // Held in a variable because `getFile` writes the output format into the caller's own object;
  // the ending ".Xml" counts in any case.
  const params: any = { file: 'Config/Menu.Xml' };
  const first = await read(params);
  expect(params.outputFormat).toBe('JSON');
  first.Menu.Item = 'changed';

  const later = vi.fn();
  // Neither the case of the parameter name nor that of the path makes this another file. A kept
  // answer comes through a timer, hence the check that nothing has arrived yet.
  proxy.getFile({ File: 'config/menu.xml' }, later);
  expect(later).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(later).toHaveBeenCalledWith({ Menu: { Item: 'a' } }));
  expect(service.asked).toHaveLength(1);

  // Another output format is an entry of its own, and a staging read goes past what is kept: one
  // request before, two here, three in all.
  await read({ file: 'Config/Menu.xml', outputFormat: 'string' });
  await read({ file: 'Config/Menu.xml', folder_location: 'STAGING' });
  expect(service.asked).toHaveLength(3);
  expect(() => proxy.getFile({})).toThrow("Connection.getFile: Missing required parameter 'file'!");
});

test('a missing file stays missing until it is written, even when the writing fails', async () => {
  const missing = serviceError('File not found: a.sld');
  service.answers['GetFile.aspx'] = () => missing;
  expect(await read({ file: 'a.sld' })).toEqual({ error: missing });
  expect(await read({ file: 'a.sld' })).toEqual({ error: missing });
  expect(service.asked).toHaveLength(1);
  // No answer is set for PutFile.aspx, so the writing fails. The file is forgotten before the
  // request is sent, which is why the next read asks again.
  proxy.putFile({ file: 'a.sld', data: '' });
  await read({ file: 'a.sld' });
  expect(service.asked.map(([page]) => page)).toEqual(['GetFile.aspx', 'PutFile.aspx', 'GetFile.aspx']);

  // Only "file not found" is remembered for files. "busy" is not, so both reads are sent: three
  // requests and two make five.
  service.answers['GetFile.aspx'] = () => serviceError('busy');
  await read({ file: 'b.sld' });
  await read({ file: 'b.sld' });
  expect(service.asked).toHaveLength(5);
});

test('a folder listing is asked for once; one that failed again while the page is online', async () => {
  service.answers['BrowsePath.aspx'] = () => ({ Files: {} });
  // `cacheOnError` is taken out before sending. The listing is kept under "Config.*.xml", and so
  // is that of "Config" without the slash.
  await list({ folder_name: 'Config/', search_pattern: '*.xml', cacheOnError: true });
  expect(service.asked).toEqual([['BrowsePath.aspx', { folder_name: 'Config/', search_pattern: '*.xml' }]]);
  expect(await list({ folder_name: 'Config', search_pattern: '*.xml' })).toEqual({ Files: {} });
  expect(service.asked).toHaveLength(1);

  service.answers = {};
  await list({ search_pattern: 'a' });
  await list({ search_pattern: 'a' });
  expect(service.asked).toHaveLength(3);
  // The failure was kept all along, but is handed out only while there is nobody to ask.
  connectionValues.isOnline = false;
  expect(await list({ search_pattern: 'a' })).toEqual({ error: '404 Not Found' });
  expect(service.asked).toHaveLength(3);
  connectionValues.isOnline = true;

  await list({ layers: 'Parcels' });
  expect(service.asked.at(-1)).toEqual(['BrowseLayers.aspx', { layers: 'Parcels' }]);
});

test('writing a file clears its forms, the files named after it and the listings it falls under', () => {
  const files = ['Users/u1/Config/menu.xml', 'Users/u1/Config/menu.xml.bak', 'Users/u1/Config/other.xml'];
  // Keys as `listingKeyOf` builds them: folder, dot, pattern. The first two can contain menu.xml;
  // the third has another pattern, the last another folder.
  const listings = ['Users/u1/Config.*.xml', 'Users/u1/Config.', 'Users/u1/Config.*.json', 'Users/u1/Other.'];
  const fill = () => {
    for (const file of files) responseCache.set('GetFile.aspx', file, file, { OutputFormat: 'JSON' });
    // A second form of the first file, without an output format. Three files, this form and four
    // listings make the eight entries counted below.
    responseCache.set('GetFile.aspx', files[0], 'text');
    for (const listing of listings)
      responseCache.set('BrowsePath.aspx', listing, listing, { outputFormat: 'xml' });
  };
  const kept = () => {
    const found: string[] = [];
    // Entries that are gone add nothing. The list is returned at once, so the cache has to call
    // back before `get` returns.
    const keep = (content?: string) => content && found.push(content);
    for (const file of files) responseCache.get('getfile', file, { outputformat: 'json' }, keep);
    responseCache.get('getfile', files[0], null, keep);
    for (const listing of listings) responseCache.get('browsepath', listing, null, keep);
    return found;
  };
  fill();
  expect(kept()).toHaveLength(8);
  // Takes both forms of menu.xml, the ".bak" whose name begins with it and the two matching
  // listings, although the path is in another case.
  responseCache.clear('putFile', 'USERS/u1/Config/menu.xml', 'startswith');
  expect(kept()).toEqual([files[2], listings[2], listings[3]]);
  fill();
  // Without "startswith" the ".bak" stays.
  responseCache.clear('putFile', 'Users/u1/Config/menu.xml');
  expect(kept()).toEqual([files[1], files[2], listings[2], listings[3]]);
});

test('the first path that works wins, one request after the other', async () => {
  // `Object.assign` returns the service itself, so what the helpers send also lands in
  // `service.asked`.
  const connection: any = Object.assign(service, { getFile: proxy.getFile.bind(proxy) });
  service.answers['BrowsePath.aspx'] = (params) => ({
    Files: params.SEARCH_PATTERN === 'c' ? { File: {} } : {},
  });
  service.answers['GetFile.aspx'] = (params) =>
    params.FILE === 'b' ? 'content of b' : serviceError('file not found');
  service.answers['PutFile.aspx'] = (params) => (params.File === 'b' ? 'OK' : serviceError('read only'));

  const found = vi.fn();
  const params: any = { FOLDER_LOCATION: 'STAGING' };
  // The fake answers within the call, so the result can be checked right away. The search stops at
  // 'c', index 2, and 'd' is never asked for.
  findFile(connection, ['a', 'b', 'c', 'd'], found, params);
  expect(found.mock.calls).toEqual([['c', 2]]);
  expect(params.SEARCH_PATTERN).toBe('c');
  expect(service.asked).toHaveLength(3);
  findFile(connection, [], found);
  expect(found).toHaveBeenLastCalledWith();

  // `QueryProxy.getFile` throws on an empty name, yet the blank path does not end the search.
  expect(await new Promise((resolve) => getFile(connection, ['a', '', 'b', 'c'], resolve))).toBe(
    'content of b',
  );
  expect(await new Promise((resolve) => getFile(connection, ['a'], resolve))).toBeUndefined();
  expect(await new Promise((resolve) => putFile(connection, ['a', 'b'], 'text', resolve))).toBe('b');

  // Results keep the order of the list, and a refused entry stays in it with null.
  const all = await new Promise((resolve) =>
    getAllFiles(
      connection,
      'PutFile.aspx',
      [
        { file: 1, File: 'a' },
        { file: 2, File: 'b' },
      ],
      resolve,
    ),
  );
  expect(all).toEqual([
    { file: 1, response: null },
    { file: 2, response: 'OK' },
  ]);

  // A failure on the way doesn't say that nothing was written.
  delete service.answers['PutFile.aspx'];
  expect(await new Promise((resolve) => putFile(connection, ['a', 'b'], 'text', resolve))).toBeUndefined();
  // After a refusal the next path is tried, as with 'b' above. Here the write to 'a' may have
  // happened, so 'b' is left alone.
  expect(service.asked.at(-1)).toEqual(['PutFile.aspx', { File: 'a', Data: 'text' }]);
});
