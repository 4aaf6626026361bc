import { isDeviceOnline } from '../../foundation/connection/connectivity.ts';
import type { IRemoteConnection } from '../../foundation/connection/types.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { within } from '../../foundation/util/within.ts';
import { DOUBT_LIMIT } from '../../platform/line/limits.ts';
import { type Bookmarks, type DeviceTables, REFUSED, writeBookmarks } from './device-tables.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';
import type { RowCopies } from './row-copies.ts';
import { findUnsent, giveToQueue, readChange } from './unsent-changes.ts';

/** Gives what waits in a table to the queue of edits, and tells whether there was anything. */
async function handOver(
  table: ReplicatedTable,
  { database }: DeviceTables,
  connection: IRemoteConnection,
  connectionId: string,
): Promise<boolean> {
  const { tableName } = table;
  const unsent = await findUnsent(database, tableName);
  for (const record of unsent) {
    const change = await readChange(database, table, record);
    if (change && !(await giveToQueue(change, connection, connectionId)))
      throw new Error('The device has no room to take edits out of a table.');
  }
  if (unsent.length === 0) return false;
  table.lastRowId = Math.max(table.lastRowId ?? 0, ...unsent.map(({ number }) => number));
  await database.transaction((transaction) => {
    writeBookmarks(transaction, table);
    transaction.execute(`DELETE FROM ${REFUSED} WHERE tableName = ? AND words IS NOT NULL`, [tableName]);
  });
  return true;
}

/**
 * The app's configuration may have other tables than before. What was entered in those that it no longer names, or only has fetched from
 * now on, reaches the data service all the same, by way of the queue. One whose name or layer belongs to another table now makes way for
 * that. The others stay, in case they are named again, but the data service answers for them.
 */
export async function leaveFormerTables(
  configured: readonly ReplicatedTable[],
  bookmarks: Map<string, Bookmarks>,
  tables: DeviceTables,
  copies: RowCopies,
  connection: IRemoteConnection,
  connectionId: string,
): Promise<void> {
  for (const { tableName, resourceName, lastRowId, nextSyncId, metadata, isLoaded } of [
    ...bookmarks.values(),
  ]) {
    const hasName = (table: ReplicatedTable) => table.tableName.toLowerCase() === tableName.toLowerCase();
    const hasLayer = ({ resource }: ReplicatedTable) => resource.toLowerCase() === resourceName;
    // Without its folders, a start doesn't know which layer is meant.
    const mayHaveLayer = (table: ReplicatedTable) => hasLayer(table) || table.resource.includes('$(');
    const present = configured.find((table) => table.tableName === tableName && mayHaveLayer(table));
    // Out of reach, nobody could bring its rows again.
    if (present && (directionOf(present) !== 'pull' || !isDeviceOnline())) continue;
    const isInTheWay = !present && configured.some((table) => hasName(table) || hasLayer(table));
    const former = {
      ...{ tableName, resource: resourceName, lastRowId, nextSyncId },
      metadata: JSON.parse(metadata ?? 'null'),
    };
    try {
      const hadEdits = isLoaded === 1 && (await handOver(former, tables, connection, connectionId));
      // One that names no table at all may not have been read.
      if (configured.length === 0) continue;
      // What was handed over may be refused, or thrown away: then the table would be wrong.
      if (isInTheWay || hadEdits) {
        await within(DOUBT_LIMIT, copies.forget(tableName).catch(logError));
        await tables.remove([former]);
        bookmarks.delete(tableName);
      } else if (isLoaded === 1 && !present) await tables.noteLoaded(former, false);
    } catch (failure) {
      if (isInTheWay) throw failure;
      logError(failure);
    }
  }
}
