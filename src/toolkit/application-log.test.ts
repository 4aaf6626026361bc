/*
 * Runs the log against a real device table, local storage and a test service. Each test gets a
 * fresh database name and an empty storage key, so no rows or waiting entries pass between tests.
 * Entries are followed from memory into the table and on to the service, with failures forced at
 * both steps. The constructor makes the table asynchronously, so tests that need it first wait
 * until it can be read.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWorld, type TestWorld } from '../../dev/service/test-world.ts';
import { openSession } from '../../testing/session.ts';
import { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { Connections } from '../foundation/registries/connections.ts';
import { initLog } from '../foundation/util/log.ts';
import { openDatabase } from '../platform/database/database.ts';
import { ApplicationLog, type LogEntry } from './application-log.ts';

const DAY = 86_400_000;
let world: TestWorld;
let name: string;

beforeEach(async () => {
  localStorage.removeItem('Log');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  name = `log-${crypto.randomUUID()}`;
  world = await openWorld();
  await openSession(world);
});
afterEach(() => {
  initLog(null);
  localStorage.removeItem('Log');
  vi.restoreAllMocks();
  delete Connections.MX;
});

const texts = (log: ApplicationLog) => log.globalLog.map((entry) => entry.log);
const rows = () => openDatabase(name).read('SELECT log, timestamp FROM LogTable ORDER BY rowid');
/**
 * Resolves with the failure instead of rejecting, so a test compares the outcome directly:
 * undefined means success.
 */
const whenDone = (work: (finish: (failure?: unknown) => void) => void) =>
  new Promise<unknown>((resolve) => work(resolve));

// Levels compare by position: "warn" is raised to upper case and stands at 3, so FATAL (1), ERROR
// (2) and WARN (3) pass while INFO (4) does not. Without settings the level is NONE at 0, and an
// unknown name gives -1; both let nothing pass.
test.each([
  [undefined, []],
  ['warn', ['FATALa', 'ERROR: b', 'WARN:c']],
  ['ALL', ['FATALa', 'ERROR: b', 'WARN:c', 'INFO: d', 'DEBUG: e']],
  ['LOUD', []],
])('level %s lets its own entries pass and the graver ones', (logLevel, expected) => {
  const log = new ApplicationLog(name, 'MX', logLevel ? { logLevel } : undefined);
  log.Fatal('a');
  log.Error('b');
  log.Warn('c');
  log.Info('d');
  log.Debug('e');
  expect(texts(log)).toEqual(expected);
});

test('what an earlier page left is moved into the table, once, and old entries leave it', async () => {
  const left: LogEntry[] = [{ log: 'INFO: left', timeStamp: Date.now() - 5000 }];
  localStorage.setItem('Log', JSON.stringify(left));
  const log = new ApplicationLog(name, 'MX', { logLevel: 'ALL' });
  await vi.waitFor(async () => expect(await rows()).toMatchObject([{ log: 'INFO: left' }]));
  // One millisecond past the limit. A move deletes old rows before it inserts, so this entry
  // survives its own move and goes only with the next write, even an empty one.
  log.Info('Sync: Sync Complete', new Date(Date.now() - DAY - 1));
  // The next call finds this move running and queues behind it. By its turn nothing waits, so the
  // entry is not inserted twice.
  log.checkLocalStorageAndWriteToDisk();
  await whenDone((finish) => log.checkLocalStorageAndWriteToDisk(finish));
  expect((await rows()).length).toBe(2);
  expect([log.globalLog, localStorage.getItem('Log')]).toEqual([[], '']);
  await whenDone((finish) => log.writeToDisk([], finish));
  expect(await rows()).toMatchObject([{ log: 'INFO: left' }]);
});

test('entries outlive a table that takes none and a storage that is full', async () => {
  const log = new ApplicationLog(name, 'MX', { logLevel: 'ERROR' });
  const registry = new ObjectRegistry();
  registry.addObject('appLogger', log);
  initLog(registry);
  // Reading fails until the constructor has made the table; dropping it earlier would fail.
  await vi.waitFor(rows);
  await openDatabase(name).transaction((transaction) => transaction.execute('DROP TABLE LogTable'));
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  log.Error('kept');
  expect(await whenDone((finish) => log.checkLocalStorageAndWriteToDisk(finish))).toBeInstanceOf(Error);
  expect(texts(log)[0]).toBe('ERROR: kept');
  expect(texts(log)).toContain('ERROR: Console: SQL Transaction error. no such table: LogTable');
});

test('an upload takes what is there to the service, once, and asks for nothing when there is nothing', async () => {
  const log = new ApplicationLog(name, 'MX', { logLevel: 'ALL' });
  const ask = vi.spyOn(Connections.MX, 'getJson');
  await vi.waitFor(rows);
  expect(await whenDone((finish) => log.pushToServer(finish))).toBeUndefined();
  expect(ask).not.toHaveBeenCalled();

  log.Info('first');
  await world.control({ offline: true });
  expect(await whenDone((finish) => log.pushToServer(finish))).toBeTruthy();
  await world.control({ offline: false });
  log.Info('second');
  // The next call joins this upload, so only two requests go out: the offline one and this one.
  // The offline attempt left its row in the table, because rows are deleted only after the file
  // was taken.
  log.pushToServer();
  expect(await whenDone((finish) => log.pushToServer(finish))).toBeUndefined();
  expect(await rows()).toEqual([]);
  expect(ask).toHaveBeenCalledTimes(2);
  const { FILE, DATA } = ask.mock.calls[1][1] as any;
  expect(FILE).toMatch(/^ErrorLog\/[^_]+_[^_]+_.+_\d+-\d+-\d{4}_\d+:\d+\.txt$/);
  expect(DATA).toMatch(/^\w{3} \w{3} \d\d \d{4} .+\tINFO: first\n[^\n]+\tINFO: second\n$/);
});
