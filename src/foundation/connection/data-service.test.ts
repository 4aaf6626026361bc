/*
 * Exercises the connection from end to end against a running data service, so that sending,
 * answers and session handling are tested together. Before each test a new world is opened, a
 * connection is made to its address and a session is started, in this order, because both the
 * address and the session key come from the world. The tests share `world` and `connection`, and
 * wrap callbacks into promises so that a failed request rejects.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../../dev/service/test-world.ts';
import { Connection } from './remote-connection.ts';
import type { ServerJSON } from './types.ts';
import { isSessionExpired } from './types.ts';

/** The connection against the development data service, each test in a world of its own. */
let world: TestWorld;
let connection: Connection;

/**
 * Can be called again on the connection that exists: a new key is fetched, and `init` puts it to
 * use without a new `Connection`.
 */
async function startSession(): Promise<void> {
  const key = (await world.ask('admin/getsik.aspx')).Response.Success.message;
  await new Promise<void>((resolve, reject) => connection.init(key, resolve, undefined, reject as any));
}

beforeEach(async () => {
  world = await openWorld();
  const base = world.address('').split('?')[0];
  connection = new Connection(`${base}InitSession.aspx`, ['t0', 't1'], { ID: 'MX' });
  await startSession();
});

type Operation = 'query' | 'getFile' | 'browse' | 'putFile';
const call = (operation: Operation, params: object): Promise<any> =>
  new Promise((resolve, reject) => connection[operation](params, resolve, reject as any));

test('queries, files and listings of a started session', async () => {
  expect(connection).toMatchObject({ account: 'Wrenford', login: 'ida' });
  const datasource = 'Wrenford.Public.Property/Parcels';
  const { Response }: ServerJSON = await call('query', {
    datasource,
    fields: 'APN',
    query: "APN LIKE '11-100-%'",
  });
  expect(Response.Results?.Data?.Row).toHaveLength(20);

  const file = 'Wrenford.ida/Config/Menu.xml';
  const listing = { folder_name: 'Wrenford.ida/Config/', search_pattern: 'Menu.*' };
  // Before the file is written, reading it fails with a message, whereas listing it succeeds
  // without a `File`.
  await expect(call('getFile', { file })).rejects.toHaveProperty('Response.Error.message');
  expect((await call('browse', { ...listing })).Files?.File).toBeUndefined();
  // 12 characters taken 300 times make 3600, more than the 2000 that page-request.ts allows for a
  // GET address.
  const label = 'Träg & "süß"'.repeat(300);
  await call('putFile', { file, data: `<Menu><Label>${label.replaceAll('&', '&amp;')}</Label></Menu>` });
  expect(await call('getFile', { file })).toEqual({ Menu: { Label: label } });
  expect((await call('browse', { ...listing })).Files.File.name).toBe('Menu.xml');
});

test('an expired session is announced, and the same connection goes on with the next one', async () => {
  const expired = vi.fn();
  connection.sessionExpired.addCallback(expired);
  await world.control({ expire: true });
  const query = { datasource: 'Wrenford.Public.Property/Parcels', fields: 'APN', query: "APN = '11-100-01'" };
  // The caught error becomes the value of `failure`, so that the next line can examine it.
  const failure = await call('query', query).catch((error) => error);
  expect(isSessionExpired(failure)).toBe(true);
  expect(expired).toHaveBeenCalledTimes(1);
  await startSession();
  expect((await call('query', query)).Response.Results).toBeDefined();
});

test('the line to the service has a speed', async () => {
  const result = await new Promise<any>((resolve) => connection.checkConnectionStatus({}, resolve));
  expect(result).toMatchObject({ online: true, kbps: expect.any(Number) });
});
