/*
 * Clears the caches over a database with one table, once with and once without a row that waits,
 * and looks whether the bookmark table is still there.
 */
import { expect, test } from 'vitest';
import { makeDeviceTable, NOTES_METADATA } from '../../../testing/device-tables.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { openDatabase } from '../../platform/database/database.ts';
import { clearCaches } from './clear-caches.ts';

test.each([
  ['go with the caches', 0, 0],
  ['stay while rows wait to be sent', 1, 1],
])('the bookmarks of the tables on the device %s', async (_what, waiting, left) => {
  const database = openDatabase('appDBs');
  await makeDeviceTable(database, 'notes', NOTES_METADATA);
  if (waiting) {
    await database.transaction((transaction) =>
      transaction.execute("INSERT INTO notes (TITLE) VALUES ('Gate')"),
    );
  }
  // The connection reports at once that it is online, so that clearCaches goes on without asking
  // for a confirmation nobody would tap.
  Connections.MX = {
    checkConnectionStatus: (_params: object, take: (speed: object) => void) => take({ online: true }),
  } as any;
  await clearCaches();
  delete Connections.MX;
  // The answer has one row while the table stands, and none once it is dropped.
  const tables = "SELECT name FROM sqlite_master WHERE name = 'LastSyncIdTable'";
  expect(await database.read(tables)).toHaveLength(left);
});
