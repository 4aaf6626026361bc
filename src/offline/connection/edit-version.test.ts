/*
 * Checks how a LocalConnection gets, keeps and replaces its edit version, and that record numbers
 * stay unique over several starts of the app. A fake data service notes each action in a shared
 * list and answers as two flags tell it, so a test can cut the network or spoil an answer midway.
 * Opening another connection under the same name plays a restart. Protected and local storage are
 * both emptied before each test, so that none begins with the version of another.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TransactionClient } from '../../edits/transaction-client.ts';
import { protectedStorage } from '../../platform/shell/protected-storage.ts';
import { LocalConnection } from './local-connection.ts';

/** A data service that gives edit versions, unless it can't be reached. */
let isOnline = true;
/** It says nothing of a version that it is to take rows of. */
let isHalf = false;
const asked: string[] = [];
const remote = {
  account: 'Acct',
  login: 'ida',
  getBaseUrl: () => 'https://service.test/',
  getJson(address: string, success: (answer: unknown) => void, error: (failure: unknown) => void) {
    const action = new URL(address).searchParams.get('action')!;
    asked.push(action);
    const answer = isHalf && action === 'checkIn' ? {} : { Response: { versionId: '77_1' } };
    // Whether the service can be reached is decided when the timer fires, but the answer itself is
    // fixed at the call. Calling back later keeps the order of a real request.
    setTimeout(() => (isOnline ? success(answer) : error(new Error('offline'))));
  },
} as any;

const open = () => new LocalConnection({ name: 'versions' }, remote);
/**
 * The keys begin with the name that open() gives its connection. Call this first, so that the
 * connection finds the values when it starts.
 */
const keep = (sequence: string, version: string) => {
  localStorage.setItem('versions_RECSEQ', sequence);
  localStorage.setItem('versions_VERSIONID', version);
};
const alerts = () => [...document.querySelectorAll('dialog')].map((dialog) => dialog.textContent);

beforeEach(async () => {
  await protectedStorage.clear();
  asked.length = 0;
  isOnline = true;
  isHalf = false;
  localStorage.clear();
});
afterEach(() => {
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove();
});

// A start with a kept version raises the number after the underscore, 5_3 to 5_4, without asking
// the service. A new version takes two questions, create and then checkIn. An empty version counts
// as lost even though the sequence is still there.
test.each<[string, [string, string] | null, string[], string]>([
  ['a new device begins one', null, ['create', 'checkIn'], '77_1'],
  ['a known device goes on with its own', ['12', '5_3'], [], '5_4'],
  ['too many records begin another', ['1000000000', '5_3'], ['create', 'checkIn'], '77_1'],
  ['a lost one is replaced', ['12', ''], ['create', 'checkIn'], '77_1'],
])('%s', async (_case, kept, actions, version) => {
  if (kept) keep(...kept);
  const connection = open();
  await vi.waitFor(() => expect(connection.isReady()).toBe(true));
  expect(asked).toEqual(actions);
  expect(connection.getTransactionClient().getVersionId()).toBe(version);
  // The session is the part before the underscore, 77 for 77_1, so it stays the same from start to
  // start.
  expect(connection.sessionId).toBe(version.split('_')[0]);
  expect(localStorage.getItem('versions_VERSIONID')).toBe(version);
});

// The flag sets both the network and the half answer: either nothing can be reached, or create
// succeeds and checkIn comes back without a version.
test.each([
  ['without a network', false],
  ['with half an answer', true],
])('%s a new device is told so, reads all the same, and gets its version later', async (_case, isThere) => {
  isOnline = isThere;
  isHalf = isThere;
  const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(isThere);
  const connection = open();
  const proceed = vi.fn();
  // Callbacks waiting for the load must run although there is no version, or nothing could be read
  // offline.
  connection._loadArray.push(proceed);
  await vi.waitFor(() => expect(proceed).toHaveBeenCalledOnce());
  // One lost question says nothing.
  expect(alerts()).toEqual([]);
  await vi.waitFor(
    () => expect(alerts()).toEqual([expect.stringContaining('Could not find an active Version')]),
    5000,
  );
  expect(connection.isReady()).toBe(false);
  isOnline = true;
  isHalf = false;
  network.mockRestore();
  // The event stands for the network's return and has to prompt a new try. The service and
  // navigator.onLine must be restored before it, or that try would fail too.
  window.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(connection.isReady()).toBe(true));
  expect(alerts()).toHaveLength(1);
});

test('a version that local storage has lost with the end of the app serves on without a network', async () => {
  const first = open();
  await vi.waitFor(() => expect(first.isReady()).toBe(true));
  localStorage.clear();
  // With the service out of reach, 77_2 can only come from what the device still holds beside
  // local storage.
  isOnline = false;
  const connection = open();
  await vi.waitFor(() => expect(connection.isReady()).toBe(true));
  const client = connection.getTransactionClient();
  expect(client.getVersionId()).toBe('77_2');
  // Nobody knows the last number that was given to a record.
  expect(client.getSequenceId()).toBeGreaterThan(1_000_000);
});

// Each start puts local storage back to sequence 12, as if nothing written later had reached the
// disk. Protected storage is not set back.
test('no number is given twice, however often a phone ends the app before the disk knows the last one', async () => {
  keep('12', '5_3');
  const saved = { ...localStorage };
  const given: Record<'local' | 'remote', number[]> = { local: [], remote: [] };
  for (let start = 0; start < 4; start++) {
    localStorage.clear();
    Object.assign(localStorage, saved);
    const connection = open();
    const client = new TransactionClient(remote);
    await client.reserveNumbers();
    await vi.waitFor(() => expect(connection.isReady()).toBe(true));
    for (let record = 0; record < 700; record++) {
      given.local.push(connection.getTransactionClient().getNextSequenceId()!);
      given.remote.push(client.getNextSequenceId());
    }
  }
  // Four starts of 700 records must give 2800 different numbers. Counting on from the restored
  // sequence each time would give just 700. Local and remote numbers are compared separately.
  for (const numbers of Object.values(given)) expect(new Set(numbers).size).toBe(4 * 700);
});

test('before there is any table, the data service answers', async () => {
  const answer = { Response: { Results: {} } };
  const connection = new LocalConnection(
    { name: 'no tables' },
    { ...remote, query: (_params: object, success: (given: object) => void) => success(answer) },
  );
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const given = new Promise((resolve, reject) =>
    connection.getJson('GetQuery.aspx', { datasource: 'a/b' }, resolve, reject),
  );
  // Must be the very object that the service gave, handed on without a copy.
  expect(await given).toBe(answer);
});

// The same sequence makes a connection begin another version when the service can be reached.
// Offline it goes on with session 5 instead, so that work need not stop.
test('a used up version serves on while there is no network', async () => {
  isOnline = false;
  keep('1000000000', '5_3');
  const connection = open();
  await vi.waitFor(() => expect(connection.isReady()).toBe(true));
  expect(connection.getTransactionClient().getVersionId()).toBe('5_4');
});
