/*
 * Drives Connection against a fake data service: starting a session with or without a network,
 * deciding which addresses may carry the session token, shaping requests and answers, and
 * reporting failures. The fake answers by page name in lower case and logs what it was sent in
 * `service.requests`, which the tests read back. A successful start leaves a record in
 * protectedStorage from which a later start without a network is served, so the storage is emptied
 * before each test. The Connections registry and the online switch are shared too; tests that
 * enter a connection there remove it again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FakeService } from '../../../testing/fake-service.ts';
import { fakeService, SESSION, serviceError } from '../../../testing/fake-service.ts';
import { protectedStorage } from '../../platform/shell/protected-storage.ts';
import { publish, Qel, resolveName } from '../names/names.ts';
import '../../resources/names.ts';
import { Resource } from '../../resources/resource.ts';
import { Connections, getConnectionObject } from '../registries/connections.ts';
import { connectionValues } from './connectivity.ts';
import type { ConnectionParameters } from './remote-connection.ts';
import { Connection } from './remote-connection.ts';
import type { IConnection } from './types.ts';
import {
  CONNECTION_DATA_KEY,
  errorMessage,
  isOffline,
  isRefusal,
  isSessionExpired,
  isTimeout,
} from './types.ts';

const INIT_URL = 'https://data.test/InitSession.aspx';

let service: FakeService;
beforeEach(async () => {
  service = fakeService();
  // A record left by another test would let a start without a network succeed where it should
  // fail.
  await protectedStorage.clear();
});
afterEach(() => {
  vi.unstubAllGlobals();
  // Also covers a test that stops halfway while the switch is off.
  connectionValues.isOnline = true;
});

function newConnection(params?: ConnectionParameters): Connection {
  // The four names are image hosts, which `getDomainUrl` puts before the host of the service. An
  // ID in `params` wins over 'MX', since it is spread later.
  return new Connection(INIT_URL, ['t0', 't1', 't2', 't3'], { ID: 'MX', ...params });
}

function startSession(connection: Connection, key = 'key'): Promise<void> {
  // A failed start rejects with the error just as the connection reports it, so tests can compare
  // it whole.
  return new Promise((resolve, reject) => connection.init(key, resolve, undefined, reject as any));
}

async function startedConnection(): Promise<Connection> {
  const connection = newConnection();
  await startSession(connection);
  // Drops the request that started the session, so that `requests[0]` is the first one a test
  // makes itself.
  service.requests.length = 0;
  return connection;
}

/**
 * Asks only for `getJson`, so that redirected connections fit as well.
 */
function ask(
  connection: Pick<IConnection, 'getJson'>,
  address: string,
  params = {},
  outputType?: string,
): Promise<any> {
  return new Promise((resolve, reject) =>
    connection.getJson(address, params, resolve, reject as any, outputType),
  );
}

test('a session starts, runs what waited for it, and is kept for a start without a network', async () => {
  const connection = newConnection();
  const order: string[] = [];
  // What waits in `_loadArray` runs before the callback given to `init`, and the array is empty
  // afterwards.
  connection._loadArray.push(() => order.push('waiting'));
  // Sends back the token it received, which shows that the early request waited for the session
  // instead of going out without one.
  service.answers['getquery.aspx'] = ({ params }) => ({ token: params.mx_candy });
  const early = ask(connection, 'GetQuery.aspx');
  expect(connection.isReady()).toBe(false);

  await startSession(connection, 'secret key').then(() => order.push('callback'));
  expect(order).toEqual(['waiting', 'callback']);
  expect(service.requests[0]).toMatchObject({ page: 'initsession.aspx', params: { sik: 'secret key' } });
  // The key arrives among the parameters, but must not be part of the address.
  expect(service.requests[0].url.search).toBe('');
  expect(connection).toMatchObject({
    userId: '4107_12',
    _candy: 'token/1',
    account: 'Wrenford',
    _loadArray: [],
  });
  expect(connection.accountSettingsMap.KNOWN_FOLDER_MEDIA.Property).toBe('Wrenford.Media');
  expect(connection.getInstantActive()).toBe(true);
  expect(await early).toEqual({ token: 'token/1' });

  // The record is written in its own time after the callback. Until it is there, parsing null
  // gives null, the comparison fails and the wait goes on.
  await vi.waitFor(async () => {
    const record = JSON.parse((await protectedStorage.get(CONNECTION_DATA_KEY))!);
    expect(record).toMatchObject({
      Candy: 'token/1',
      _initService: 'InitSession.aspx',
      Domains: SESSION.Domains.join(','),
    });
  });

  connectionValues.isOnline = false;
  // A new object, so whatever it knows of the session can only come from the record.
  const restarted = newConnection();
  service.requests.length = 0;
  await startSession(restarted);
  expect(service.requests).toEqual([]);
  // User and login come back from the record, but the token is not used until a session has
  // started online.
  expect(restarted).toMatchObject({ userId: '4107_12', login: 'ida', useCandy: false });
  expect(restarted.getBaseUrl()).toBe('https://dc1.data.test/');
  await expect(ask(restarted, 'GetQuery.aspx')).rejects.toThrow('offline');

  connectionValues.isOnline = true;
  await new Promise<void>((resolve) => restarted.offlineToOnline('new key', resolve));
  // The renewal goes to the address the connection was created with, not to the dc1 host that the
  // record made its base.
  expect(service.requests.map(({ url }) => url.href)).toEqual([INIT_URL]);
  expect(restarted.useCandy).toBe(true);
});

test('a service that has moved since the last start is asked at its new address, also after a start without a network', async () => {
  await startedConnection();
  // The second connection reads the record, so it must not be created before the record is
  // written.
  await vi.waitFor(async () => expect(await protectedStorage.get(CONNECTION_DATA_KEY)).toBeTruthy());
  const moved = new Connection('https://new.test/InitSession.aspx', []);
  // Takes the user from the record but keeps its own host, because the recorded hosts belong to
  // the old address. They no longer count as its own and would get no token.
  await new Promise<void>((resolve) => moved.initOffline('', resolve));
  expect(moved).toMatchObject({ userId: '4107_12' });
  expect(moved.getBaseUrl()).toBe('https://new.test/');
  expect(moved.ownsAddress('https://dc1.data.test/')).toBe(false);
  await new Promise<void>((resolve) => moved.offlineToOnline('new key', resolve));
  expect(service.requests.map(({ url }) => url.host)).toEqual(['new.test']);
});

test('after a start without a network, only hosts below the service see the session token', async () => {
  const address = 'https://field.data.test/';
  // Here the only domain of the session is the address of the service itself, one level below
  // data.test.
  service.answers['initsession.aspx'] = () => ({ Response: { ...SESSION, Domains: [address] } });
  const open = () => new Connection(`${address}InitSession.aspx`, ['t0']);
  await startSession(open());
  // Waits for this very address in the record, not just for any record.
  await vi.waitFor(async () => expect(await protectedStorage.get(CONNECTION_DATA_KEY)).toContain(address));
  const restarted = open();
  await new Promise<void>((resolve) => restarted.initOffline('', resolve));
  expect(restarted.getDomainUrl()).toBe('https://t0.field.data.test/');
  // A neighbour under the shared parent data.test is not below field.data.test, so it doesn't
  // count as the service's own.
  expect(restarted.ownsAddress('https://t0.data.test/')).toBe(false);
});

// All three failures hit the same object: a failed start can be followed by another, and none of
// them makes the connection ready.
test('a start that fails is reported, and leaves the connection waiting', async () => {
  const connection = newConnection();
  service.answers['initsession.aspx'] = () => serviceError('unknown key');
  await expect(startSession(connection)).rejects.toEqual(serviceError('unknown key'));
  // A network that wants a login answers with its own page and a status of success. That must not
  // pass for a session, and is reported as a text.
  service.answers['initsession.aspx'] = () => '<!DOCTYPE html><title>Wi-Fi login</title>';
  await expect(startSession(connection)).rejects.toMatch(/web page/);
  // No start has succeeded, so there is no record to fall back on.
  connectionValues.isOnline = false;
  await expect(startSession(connection)).rejects.toThrow('offline');
  expect(connection.isReady()).toBe(false);
});

// A missing scheme is filled in, whatever follows the page name is dropped, and a port or a folder
// before it stays.
test.each([
  ['data.test/InitSession.aspx', 'http://data.test/'],
  ['https://data.test/InitSession.aspx/more', 'https://data.test/'],
  ['http://localhost:5180/service/InitSession.aspx', 'http://localhost:5180/service/'],
])('the base address of %s is %s', (initUrl, expected) => {
  expect(new Connection(initUrl).getBaseUrl()).toBe(expected);
});

test('the addresses of pages, temporary layers and image hosts', () => {
  const connection = newConnection();
  expect(connection.getHostName()).toBe('data.test');
  expect(connection.getBaseUrl('Parcels/Tracts')).toBe('https://data.test/');
  // A first folder such as "x_t5y" or "_T12" becomes part of the address, while "Parcels" does
  // not.
  expect(connection.getBaseUrl('x_t5y/Tracts')).toBe('https://data.test/x_t5y/');
  expect(connection.getDomainUrl('_T12/Tracts', 3)).toBe('https://t3.data.test/_T12/');
  expect(connection.getDomainUrl(null, '3')).toBe('https://t3.data.test/');
  // Without a number the hosts take turns: four calls, four different hosts.
  const turns = [1, 2, 3, 4].map(() => connection.getDomainUrl());
  expect(new Set(turns).size).toBe(4);
  // "localhost" gets no image host before it, and port 80 stays written out, although the URL
  // class would drop it as the default.
  expect(new Connection('http://localhost:80/InitSession.aspx', ['t0']).getDomainUrl()).toBe(
    'http://localhost:80/',
  );
});

test('an address gets token, user and edit version once each', async () => {
  const connection = newConnection();
  // Before the session starts there is nothing to add.
  expect(connection.finalizeUrl('a.png')).toBe('a.png');
  await startSession(connection);
  // The slash in "token/1" has to be encoded to travel as a value.
  const session = 'MX_CANDY=token%2F1&uid=4107_12';
  expect(connection.finalizeUrl('a.png', true)).toBe(`a.png?${session}`);
  // A token already in the address stays as it is, in whatever case its name is written; only the
  // missing user is added.
  expect(connection.finalizeUrl('a.png?x=1&mx_candy=2')).toBe('a.png?x=1&mx_candy=2&uid=4107_12');
  // Just enough of a transaction client to report an active version. The space in "v 1" shows that
  // the version is encoded too.
  connection.setTransactionClient({
    setInstantActive: () => {},
    hasActiveVersion: () => true,
    getVersionId: () => 'v 1',
  } as any);
  expect(connection.finalizeUrl('a.png')).toBe(`a.png?${session}&activeVersionId=v%201`);
});

// What decides is the host, compared without regard to case. The last three addresses contain the
// name of the service in other places: at the start of a longer host, before an "@", where it is
// only a user name, and inside a parameter.
test.each([
  ['GetQuery.aspx', true],
  ['https://T2.data.test/GetQuery.aspx', true],
  ['https://dc2.data.test/GetQuery.aspx', true],
  ['https://data.test.evil.test/GetQuery.aspx', false],
  ['https://data.test@evil.test/GetQuery.aspx', false],
  ['https://evil.test/GetQuery.aspx?next=https://data.test/', false],
])('a request to %s shows the session token: %s', async (address, isShown) => {
  const connection = await startedConnection();
  // No answer is set, so the request may fail; only what was sent matters.
  await ask(connection, address).catch(() => {});
  expect('mx_candy' in service.requests[0].params).toBe(isShown);
});

test.each([
  ['below the service', 'https://maps.data.test', 'token/1'],
  ["that the account's settings name", 'https://partner.test/maps', 'token/1'],
  ['elsewhere', 'https://evil.test', undefined],
])('a host %s to which configuration redirects the connection: %s', async (_where, address, token) => {
  // The capital letter shows that hosts from the settings are compared regardless of case.
  const AccountSettings = [{ Name: 'MAPS', Property: 'https://Partner.test/' }];
  service.answers['initsession.aspx'] = () => ({ Response: { ...SESSION, AccountSettings } });
  const connection = await startedConnection();
  Connections.MX = connection;
  const { host, pathname } = new URL(address);
  // The path becomes the key of an answer: "/maps" gives "maps/getquery.aspx", and a bare host,
  // whose path is "/", gives "getquery.aspx".
  service.answers[`${pathname}/getquery.aspx`.replace(/^\/+/, '')] = ({ url, params }) => [
    url.host,
    params.mx_candy ?? null,
    params.fields,
  ];
  const redirected = getConnectionObject('MX', address)!;
  // The request reaches the new host with its own parameters in each case; only the token depends
  // on whose host it is.
  expect(await ask(redirected, 'GetQuery.aspx', { fields: 'A' })).toEqual([host, token ?? null, 'A']);
  delete Connections.MX;
});

// The second address is rewritten as a whole: scheme and host in lower case, port 80 gone, the
// space encoded, and "&" in place of "?" because a parameter is there already. On port 8080 the
// address stays as it was and gets no token.
test.each([
  ['http://data.test/a.png', 'https://data.test/a.png?'],
  ['HTTP://T1.data.test:80/a b.png?x=1', 'https://t1.data.test/a%20b.png?x=1&'],
  ['http://data.test:8080/a.png', 'http://data.test:8080/a.png'],
  ['http://evil.test/a.png', 'http://evil.test/a.png'],
])('the token of a service that speaks "https:" never travels in the clear: %s', async (address, begin) => {
  const connection = await startedConnection();
  const isOwn = begin.startsWith('https:');
  expect(connection.finalizeUrl(address)).toBe(isOwn ? `${begin}MX_CANDY=token%2F1&uid=4107_12` : begin);
  Connections.MX = connection;
  // A redirect to a plain "http:" host below the service is raised to "https:" as well, both for
  // addresses and for requests.
  const redirected = getConnectionObject('MX', 'http://maps.data.test')!;
  expect(redirected.finalizeUrl('http://maps.data.test/a')).toContain('https://maps.data.test/a?MX_CANDY=');
  await ask(redirected, 'GetQuery.aspx').catch(() => {});
  expect(service.requests.at(-1)!.url.protocol).toBe('https:');
  delete Connections.MX;
});

// The first address uses the scheme that the page does not have. With the page's own scheme,
// "http:evil.test" would be read as a relative path; with the other one, evil.test is the host.
test.each([
  ['without slashes', `${location.protocol === 'http:' ? 'https:' : 'http:'}evil.test/a.png`],
  ['without a scheme', '//evil.test/a.png'],
  ['with a host that nobody has', 'http://relative.invalid/a.png'],
  ['with a host of one word', 'http://here/a.png'],
])('an address %s leads to a foreign host, which learns nothing of the session', async (_how, foreign) => {
  const connection = await startedConnection();
  // Unchanged means that neither token nor user was added.
  expect(connection.finalizeUrl(foreign)).toBe(foreign);
});

test('the three forms of a request, and how parameters travel', async () => {
  const connection = await startedConnection();
  // Leaves out token and user, so that the comparisons show only what the caller passed.
  const echo = ({ method, params: { mx_candy, uid, ...params } }: any) => ({ method, params });
  service.answers['getquery.aspx'] = echo;

  // Null parameters are left out, zero is sent, and `timeout` steers the request without
  // travelling along.
  expect(
    await ask(connection, 'GetQuery.aspx', { query: "A='é&b'", n: 0, none: null, timeout: 9000 }),
  ).toEqual({
    method: 'GET',
    params: { query: "A='é&b'", n: '0' },
  });
  // The callback may take the place of the parameters.
  const short = new Promise((resolve) => connection.getJson('GetQuery.aspx?a=1', resolve));
  expect(await short).toEqual({ method: 'GET', params: { a: '1' } });
  // Parameters of the address and of the object are joined. `method` counts in any case and is not
  // sent as a parameter.
  expect(await ask(connection, 'https://data.test/GetQuery.aspx?a=1', { b: true, method: 'post' })).toEqual({
    method: 'POST',
    params: { a: '1', b: 'true' },
  });
  // A value of this length turns the request into a POST by itself.
  const long = 'x'.repeat(2000);
  expect(await ask(connection, 'GetQuery.aspx?a=1', { long })).toEqual({
    method: 'POST',
    params: { a: '1', long },
  });
  // The fourth request is the long one: even in a POST the token stands in the address.
  expect(service.requests[3].url.searchParams.get('MX_CANDY')).toBe('token/1');
});

// A file is handed on as text unless JSON is asked for, be it in the parameters or in the address,
// and in any case. Even then "17" and a page of HTML stay texts. The answer of GetQuery.aspx is
// parsed without asking.
test.each<[string, object, string, unknown]>([
  ['GetFile.aspx', { file: 'a.json' }, '{"a":1}', '{"a":1}'],
  ['getfile.aspx', { file: 'a.json', OUTPUTFORMAT: 'Json' }, '{"a":1}', { a: 1 }],
  ['GetFile.aspx?output=JSON', { file: 'a.json' }, '{"a":1}', { a: 1 }],
  ['GetFile.aspx', { file: 'version', output: 'json' }, '17', '17'],
  ['GetFile.aspx', { file: 'a.html', output: 'jsonxml' }, '<html></html>', '<html></html>'],
  ['PutFile.aspx', { file: 'a', data: '' }, 'OK', 'OK'],
  ['GetQuery.aspx', {}, '[1]', [1]],
])('%s with %o answers %s as %o', async (page, params, content, expected) => {
  const connection = await startedConnection();
  service.answers[page.split('?')[0].toLowerCase()] = () => content;
  expect(await ask(connection, page, params)).toEqual(expected);
});

test('an answer arrives as bytes or as a document when asked for so', async () => {
  const connection = await startedConnection();
  // The byte 250 cannot occur in UTF-8, so reading the answer as text on the way would damage it.
  service.answers['getquery.aspx'] = () => new Uint8Array([1, 2, 250]).buffer;
  expect(new Uint8Array(await ask(connection, 'GetQuery.aspx', { output: 'BDS' }))).toEqual(
    new Uint8Array([1, 2, 250]),
  );
  // An error is recognised even when bytes were asked for, and arrives as the usual object.
  service.answers['getquery.aspx'] = () => serviceError('no such layer');
  await expect(ask(connection, 'GetQuery.aspx', { output: 'bds' })).rejects.toEqual(
    serviceError('no such layer'),
  );

  service.answers['process.xml'] = () => '<process id="p1"/>';
  const document = await ask(connection, 'https://data.test/process.xml', { method: 'GET' }, 'XML');
  expect(document.documentElement.getAttribute('id')).toBe('p1');
});

test('failures reach the caller in their four forms', async () => {
  const connection = await startedConnection();
  // Turns both endings into a value, so that an unexpected success shows up as a wrong result.
  const failureOf = (answer: () => unknown, params = {}) => {
    service.answers['getfile.aspx'] = answer;
    return ask(connection, 'GetFile.aspx', params).then(
      () => 'success',
      (error) => error,
    );
  };
  // The service's own error in the body counts for more than the status 500 around it.
  const refused = await failureOf(
    () => new Response(JSON.stringify(serviceError('file not found')), { status: 500 }),
  );
  expect(refused).toEqual(serviceError('file not found'));
  expect(isRefusal(refused)).toBe(true);

  // Never answers, so the 20 milliseconds run out. A timeout is no refusal, since the service may
  // still have done the work.
  const late = await failureOf(() => new Promise(() => {}), { timeout: 20 });
  expect([isTimeout(late), isRefusal(late), errorMessage(late)]).toEqual([true, false, 'Timeout']);

  const broken = await failureOf(() => new Response('', { status: 503, statusText: 'Service Unavailable' }));
  expect(broken).toBe('503 Service Unavailable');
  // This is how `fetch` reports that no connection came about.
  const cut = () => {
    throw new TypeError('Failed to fetch');
  };
  const outOfReach = await failureOf(cut);
  expect([isOffline(outOfReach), isRefusal(outOfReach)]).toEqual([true, false]);

  service.answers['tile.json'] = cut;
  // The same failure at a foreign host says nothing about the service. It counts as offline only
  // once the browser itself reports that it has no network.
  const elsewhere = () => ask(connection, 'https://other.test/tile.json').catch((error) => error);
  expect(await elsewhere()).toBe('Failed to fetch');
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  expect(isOffline(await elsewhere())).toBe(true);
  // The hook after each test takes back stubbed globals, but not spies like this one.
  vi.restoreAllMocks();
});

// Answers that are cut short, empty or come from someone in between must fail here instead of
// reaching the caller as data. For a file, the ending ".xml" is enough to rule out a web page,
// even when no format is asked for.
test.each([
  ['GetQuery.aspx', {}, '<!DOCTYPE html><title>Wi-Fi login</title>', /web page/],
  ['GetFile.aspx', { file: 'Menu.xml', outputFormat: 'JSON' }, '<html><body>Log in', /web page/],
  ['GetFile.aspx', { File: 'Default.sld.xml' }, '<html><body>Log in', /web page/],
  ['GetQuery.aspx', {}, '{"Response": {"Results": {"Da', /no JSON/],
  ['BrowsePath.aspx', {}, '', /no JSON/],
  ['apputils/locate.ashx', {}, '', /no JSON/],
  ['GetByKey.aspx', {}, 'upstream timed out', /no JSON/],
])('%s with %o does not take %s for an answer', async (page, params, content, message) => {
  const connection = await startedConnection();
  service.answers[page.toLowerCase()] = () => content;
  await expect(ask(connection, page, params)).rejects.toMatch(message);
});

test('a text that ends in the middle of an emoji is sent all the same', async () => {
  const connection = await startedConnection();
  service.answers['transaction.aspx'] = ({ params }) => [params.xml];
  // The dog takes two UTF-16 units, and cutting off one leaves half a pair, on which
  // `encodeURIComponent` would throw. It arrives as the replacement character U+FFFD.
  const note = 'Gate open 🐕'.slice(0, -1);
  expect(await ask(connection, 'Transaction.aspx', { xml: note, method: 'POST' })).toEqual([
    'Gate open \ufffd',
  ]);
});

test('a file that is read while it is being written is not kept', async () => {
  const connection = await startedConnection();
  let content = 'old';
  // Does nothing until the fake has received the write and replaced it. Called earlier, it would
  // leave `written` waiting for good.
  let finishWriting = () => {};
  service.answers['getfile.aspx'] = () => content;
  service.answers['putfile.aspx'] = ({ params }) =>
    new Promise((resolve) => {
      finishWriting = () => {
        content = params.data;
        resolve('OK');
      };
    });
  const read = () => new Promise((resolve) => connection.getFile({ file: 'a.txt' }, resolve));
  const written = ask(connection, 'PutFile.aspx', { file: 'a.txt', data: 'new' });
  // This read falls between the start and the end of the write. Were its answer kept, the second
  // read would get "old" from the cache.
  expect(await read()).toBe('old');
  finishWriting();
  await written;
  expect(await read()).toBe('new');
});

test('who asks for a file that is on its way shares the request, and gets a copy of its own', async () => {
  const connection = await startedConnection();
  const answer = vi.fn(() => ({ list: [] }));
  service.answers['getfile.aspx'] = answer;
  const read = () => new Promise((resolve) => connection.getFile({ file: 'a.json' }, resolve));
  // Both reads begin before the answer is there, so the second joins the first instead of sending
  // its own request.
  const [one, other] = await Promise.all([read(), read()]);
  expect([one, other]).toEqual([{ list: [] }, { list: [] }]);
  // Equal but not the same object: what one caller changes must not reach the other.
  expect(one).not.toBe(other);
  expect(answer).toHaveBeenCalledOnce();
});

test('an expired session is announced once per session, and renewed on the same object', async () => {
  const connection = await startedConnection();
  const announced = vi.fn();
  connection.sessionExpired.addCallback(announced);
  // Replaced once the fake receives the request, so that the test decides when the answer comes.
  let answerLate = () => {};
  const expired = serviceError('The session has ended.', 'SESSION_EXPIRED');
  service.answers['getquery.aspx'] = () => expired;
  service.answers['identify.aspx'] = () =>
    new Promise((resolve) => {
      answerLate = () => resolve(expired);
    });
  const late = ask(connection, 'Identify.aspx');
  const failure = await ask(connection, 'GetQuery.aspx').catch((error) => error);
  // An expired session is told apart from a refusal, although both come as errors of the service.
  expect([isSessionExpired(failure), isRefusal(failure)]).toEqual([true, false]);
  expect(announced).toHaveBeenCalledTimes(1);

  service.answers['initsession.aspx'] = () => ({ Response: { ...SESSION, Candy: 'token/2' } });
  await startSession(connection);
  // This answer belongs to the first session. Announcing it now would declare the renewed session
  // expired.
  answerLate();
  await expect(late).rejects.toEqual(expired);
  expect(announced).toHaveBeenCalledTimes(1);
});

test('the files of one user are not served to the next', async () => {
  const connection = await startedConnection();
  service.answers['getfile.aspx'] = ({ params }) => `menu of ${params.uid}`;
  const readMenu = () => new Promise((resolve) => connection.getFile({ file: 'Menu.txt' }, resolve));
  expect(await readMenu()).toBe('menu of 4107_12');
  // The same user starts again and the kept file stays valid, hence a single request for both
  // reads.
  await startSession(connection);
  await readMenu();
  expect(service.pages().filter((page) => page === 'getfile.aspx')).toHaveLength(1);

  service.answers['initsession.aspx'] = () => ({ Response: { ...SESSION, UserId: '4107_13' } });
  await startSession(connection);
  expect(await readMenu()).toBe('menu of 4107_13');
});

test('a query asks for the fields that calculated fields read', async () => {
  const connection = await startedConnection();
  // Sends back the list of fields it was asked for.
  service.answers['getquery.aspx'] = ({ params }) => [params.fields];
  Connections.MX = connection;
  const attributes = [
    { name: 'OWNER' },
    { name: 'STREET' },
    { name: 'ADDRESS', script: "record.val('STREET')", sourceFields: 'STREET,OWNER' },
  ];
  const Schema = { ElementType: { KeyFields: 'OWNER', AttributeType: attributes } };
  // Loading the metadata makes the attributes known under the path that the queries below name as
  // their source.
  new Resource('Parcels/Tracts', 'MX').loadResourceMetadata({ Permissions: 'r', Schema });
  const fieldsOf = (fields: string) =>
    new Promise((resolve) => connection.query({ datasource: 'Parcels/Tracts', fields }, resolve));
  // ADDRESS is calculated from STREET and OWNER. OWNER is already in the list, so only STREET is
  // added.
  expect(await fieldsOf('OWNER,ADDRESS')).toEqual(['OWNER,ADDRESS,STREET']);
  expect(await fieldsOf('*')).toEqual(['*']);
  // A list with no calculated field in it goes out as it was written.
  expect(await fieldsOf('OWNER,Link(A)')).toEqual(['OWNER,Link(A)']);
  delete Connections.MX;
});

test('a script of the service defines classes that work isolated', async () => {
  const connection = await startedConnection();
  // The script defines a class, tries to replace a function that already exists, and tries to
  // change the prototype of `Qel`. Only the class may take effect.
  service.answers['getfile.aspx'] = ({ params }) =>
    params.file === 'Scripts/Sizes.js'
      ? `Qel.Toolkit.Sizes = function (start) { this.total = start; };
         Qel.Toolkit.Sizes.prototype.add = function (size) { return (this.total += size); };
         Qel.Util.getGuid = function () { return typeof document; };
         Object.defineProperty(Qel, '__proto__', { value: { isTaken: true }, enumerable: true });`
      : serviceError('file not found');
  const load = (name: string) => new Promise<void>((resolve) => connection.getScript(name, resolve));
  const getGuid = () => '1';
  // Published before the script loads, so that the script finds the name taken.
  publish('Qel.Util.getGuid', getGuid);
  await load('Scripts/Sizes.js');
  const sizes = new (resolveName('Qel.Toolkit.Sizes' as string))(2);
  // The total lives on between calls: 2 + 3 is 5, and 5 + 4 is 9. Results come back directly, not
  // as promises.
  expect([sizes.add(3), sizes.add(4)]).toEqual([5, 9]);
  expect(resolveName('Qel.Util.getGuid' as string)).toBe(getGuid);
  expect('isTaken' in Qel).toBe(false);
  // A script that isn't there calls back as well; otherwise the load would never end.
  await load('Scripts/Missing.js');

  // A file beside the page has no more rights.
  vi.stubGlobal(
    'fetch',
    async () => new Response('Qel.Toolkit.Own = function () { this.page = typeof document }'),
  );
  await load('./scripts/own.js');
  // The constructor ran where `document` does not exist, although the script came from beside the
  // page.
  expect(new (resolveName('Qel.Toolkit.Own' as string))().page).toBe('undefined');
});
