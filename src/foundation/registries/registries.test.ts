/*
 * Runs the connection registry, the object registries and the rewriting of window addresses
 * against small fakes. The registries are module-wide and outlive a test, so `TEST` is registered
 * afresh before a test and deleted after it, and a test that registers more connections removes
 * them itself. Assignments to `Connections` pass through its proxy and may announce the
 * connection, while a redirected connection mixes copied values with calls to the original, which
 * is why several tests change the original afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { QelEvent } from '../events/event.ts';
import { ApplicationObjectNames, ApplicationObjects } from './application-objects.ts';
import {
  appendSessionParameters,
  Connections,
  fileConnection,
  isOverrideHost,
  registeredConnections,
} from './connections.ts';
import { installWindowAddressRewrite, windowAddressSettings } from './window-addresses.ts';

/**
 * Fields are own members and methods sit on the prototype, so a redirected copy has to collect
 * both levels. Without `isReady` it counts as ready as soon as it is registered.
 */
class ServiceConnection {
  useCandy = false;
  _candy: string | null = null;
  userId: string | null = null;
  getJson = vi.fn();
  getBaseUrl() {
    return 'https://service.test/';
  }
  getServicesUrl() {
    return 'https://service.test';
  }
  getServicePath() {
    return '/data/';
  }
  whoAmI() {
    return this.userId;
  }
  getTransactionClient() {
    return null;
  }
}

let connection: ServiceConnection;
beforeEach(() => {
  connection = new ServiceConnection();
  Connections.TEST = connection as any;
});
afterEach(() => {
  delete Connections.TEST;
});

test('a walk over the connections meets connections only', () => {
  // The event is kept in the registry too, but as a member that isn't enumerable; assigning it
  // keeps it so, and `Object.entries` passes it by.
  Connections.connectionAdded = new QelEvent();
  expect(registeredConnections()).toEqual([['TEST', connection]]);
  expect(Object.keys(Connections)).toEqual(['TEST']);
});

test('files of the data service come by way of the device where it has data of its own', () => {
  Connections.MX = connection as any;
  expect(fileConnection('MX')).toBe(connection);
  Connections.LOCAL = new ServiceConnection() as any;
  expect(fileConnection('MX')).toBe(Connections.LOCAL);
  expect(fileConnection('TEST')).toBe(connection);
  // Left behind, these two would come before the next `TEST` in the order of registration, and
  // `getConnectionId` would give `MX` for an address they share.
  delete Connections.MX;
  delete Connections.LOCAL;
});

test('a connection is announced when it is registered and ready', () => {
  const announced: string[] = [];
  Connections.connectionAdded = new QelEvent<string>();
  Connections.connectionAdded.addCallback((id) => announced.push(id));
  const waiting: (() => void)[] = [];
  Connections.LATE = { isReady: () => false, _loadArray: waiting } as any;
  Connections.READY = { isReady: () => true } as any;
  // `LATE` isn't ready, so its announcement was only put into `waiting`.
  expect(announced).toEqual(['READY']);
  for (const work of waiting) work();
  delete Connections.LATE;
  // Running the same work again adds nothing: the announcement first compares the registered
  // connection with its own, and `LATE` is gone by now.
  for (const work of waiting) work();
  delete Connections.READY;
  expect(announced).toEqual(['READY', 'LATE']);
});

// Expected values are functions because the table is built before `beforeEach` has made a
// connection. An unknown id gives undefined from the lookup, whereas inherited names, the
// registry's own members and unusable addresses are turned down with null.
test.each<[string, unknown, () => unknown]>([
  ['TEST', undefined, () => connection],
  ['OTHER', undefined, () => undefined],
  ['toString', undefined, () => null],
  ['getConnectionObject', undefined, () => null],
  ['', undefined, () => null],
  ['TEST', 'ftp://other.test', () => null],
  ['TEST', 5, () => null],
])('the connection "%s" at %s', (source, address, expected) => {
  expect(Connections.getConnectionObject(source, address as any)).toBe(expected());
});

test('a redirected connection asks the other address and works on the state of the original', () => {
  const redirected = Connections.getConnectionObject('TEST', 'https://other.test/folder')!;
  expect(redirected.getBaseUrl()).toBe('https://other.test/folder/');
  expect(redirected.getBaseUrl('Acct/Parcels')).toBe('https://other.test/folder/');
  expect(redirected.getBaseUrl('x_t5y/Parcels')).toBe('https://other.test/folder/x_t5y/');
  const success = () => {};
  redirected.getJson('GetQuery.aspx', { a: 1 }, success);
  redirected.getJson('https://third.test/x', success);
  // A relative address gets the new base, a whole one passes unchanged. The trailing undefined
  // values are there because four arguments are handed on in either case.
  expect(connection.getJson.mock.calls).toEqual([
    ['https://other.test/folder/GetQuery.aspx', { a: 1 }, success, undefined],
    ['https://third.test/x', success, undefined, undefined],
  ]);

  // `whoAmI` is bound to the original and sees the new user, but `redirected` copied `useCandy` as
  // false and `userId` as null, so its `finalizeUrl` adds nothing.
  Object.assign(connection, { useCandy: true, _candy: 'a b', userId: 'u1' });
  expect((redirected as any).whoAmI()).toBe('u1');
  expect(redirected.finalizeUrl('x')).toBe('x');
  // Made while `useCandy` is true, this copy reads token and user from the original at the time of
  // the call, so the renewed token below shows up without a new copy.
  const withSession = Connections.getConnectionObject('TEST', 'https://other.test')!;
  expect(withSession.finalizeUrl('x?y=1')).toBe('x?y=1&MX_CANDY=a%20b&uid=u1');
  Object.assign(connection, { _candy: 'renewed' });
  expect(withSession.finalizeUrl('x?y=1')).toBe('x?y=1&MX_CANDY=renewed&uid=u1');
  expect([isOverrideHost('https://other.test/y'), isOverrideHost('https://third.test')]).toEqual([
    true,
    false,
  ]);
});

test('an address in place of an id gives a bare connection', () => {
  // The scheme may be in capitals. Nothing is registered under the address, and `finalizeUrl` adds
  // no session.
  const bare = Connections.getConnectionObject('HTTPS://other.test')!;
  expect([bare.getBaseUrl(), bare.isReady(), bare.finalizeUrl('x')]).toEqual([
    'HTTPS://other.test/',
    true,
    'x',
  ]);
});

test('session parameters are added once', () => {
  const client: any = { hasActiveVersion: () => true, getVersionId: () => '17' };
  const url = appendSessionParameters('a.aspx', { useCandy: true, _candy: 'c', userId: 'u' }, client);
  expect(url).toBe('a.aspx?MX_CANDY=c&uid=u&activeVersionId=17');
  // A parameter that is present is kept even if its value differs: the address still says `c`,
  // though the session now holds `d`.
  expect(appendSessionParameters(url, { useCandy: true, _candy: 'd', userId: 'u' }, client)).toBe(url);
});

test('a connection is found by the address of its services', () => {
  expect(Connections.getConnectionId('HTTPS://Service.test/data/GetFile.aspx')).toBe('TEST');
  expect(Connections.getConnectionId('https://service.test/other')).toBeNull();
});

test('objects are sorted by what they can do, and found in any letter case', () => {
  ApplicationObjects.addMap('sample');
  // What configuration registers stands in no table of names.
  const registry: any = ApplicationObjects.sample;
  const panel = { exec() {}, show() {}, hide() {} };
  registry.addObject('Panel', panel);
  // Both spellings are separate keys, and the lookup takes the one registered first, so `PANEL`
  // finds the object. A string has no `exec`, `show` or `hide` and lands in the general table
  // only.
  registry.addObject('panel', 'second');
  // False is a value to register; only null and undefined count as no object.
  registry.addObject('flag', false);
  for (const kind of ['commands', 'uiComponents', 'general', ''])
    expect(registry.getObjects(kind).Panel).toBe(panel);
  expect(registry.getObjectByName('PANEL')).toBe(panel);
  expect(registry.getObjectByName('FLAG')).toBe(false);
  expect(registry.getObjects('widgets')).toBeUndefined();

  registry.addObject('Panel', null);
  expect(registry.getObjectByName('Panel')).toBe(panel);
  registry.addObject('Panel', null, true);
  // The emptied name remains a key, so the lookup ends at its null and doesn't go on to `panel`.
  expect([registry.getObjectByName('Panel'), registry.getObjects('commands').Panel]).toEqual([null, null]);
  ApplicationObjects.addMap('sample');
  expect(ApplicationObjects.sample.getObjectByName('flag' as string)).toBeUndefined();
});

test('the standard names are there', () => {
  // Only the standard names are counted. The type also promises those of `AppObjectNames`, which
  // the object doesn't hold at this point.
  expect(Object.keys(ApplicationObjectNames)).toHaveLength(74);
  expect(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS).toBe('KNOWNFOLDERLOCATIONS');
});

// The port goes together with the host, and so does the number after `dev.box/`. `localhost` with
// a port of one digit is left alone, and `devxbox` shows that the dot in a configured host matches
// only a dot.
test.each([
  ['http://localhost:8080/a?b=LOCALHOST:99', 'http://app.test/a?b=app.test'],
  ['http://localhost:8/a', 'http://localhost:8/a'],
  ['http://cluster.local:8/a', 'http://app.test/a'],
  ['http://dev.box/12/a', 'http://app.test/a'],
  ['http://devxbox/12/a', 'http://devxbox/12/a'],
])('%s is opened as %s', (address, expected) => {
  // The settings are one shared object, so their values are copied here and put back at the end.
  const before = { ...windowAddressSettings };
  Object.assign(windowAddressSettings, {
    clusterHost: 'cluster.local',
    developmentHost: 'dev.box',
    productionHost: 'app.test',
  });
  const open = vi.fn();
  const page = { open };
  installWindowAddressRewrite(page);
  page.open(address, '_blank', 'width=5');
  // The page is a plain object whose `open` gets replaced; the mock held in `open` shows what
  // reaches the original function, with target and features unchanged.
  expect(open).toHaveBeenCalledWith(expected, '_blank', 'width=5');
  Object.assign(windowAddressSettings, before);
});
