import { editQueue } from '../../edits/persistence.ts';
import type { IRemoteConnection } from '../../foundation/connection/types.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { type Bookmarks, type DeviceTables, inTransaction, writeBookmarks } from './device-tables.ts';
import { requestFor } from './push.ts';
import { RefusedRows } from './refused-rows.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** What one edit of the queue holds at most. */
const MAX_ROWS = 20;
const MAX_CHARACTERS = 1_000_000;

/** What has no room there would be lost with the page. Here it is safe. */
function needRoomInQueue(): void {
  if (editQueue.notKept().length > 0) throw new Error('The device has no room to take edits out of a table.');
}

/**
 * Gives what waits in a table to the queue of edits, and tells whether there was anything. What is given twice, because the app ends
 * meanwhile, does no harm.
 */
async function handOver(
  table: ReplicatedTable,
  tables: DeviceTables,
  connection: IRemoteConnection,
  connectionId: string,
): Promise<boolean> {
  const refusedRows = new RefusedRows(tables.database, [table]);
  await refusedRows.load();
  for (const { id } of refusedRows.list()) await refusedRows.retry(id);
  const { total, last } = await tables.countOutbox(table);
  if (total === 0) return false;
  needRoomInQueue();
  // Nobody knows any more which fields the configuration had fetched. The others must not be emptied.
  const fields = (await tables.fieldsInOutbox(table)).join();
  const readNext = () => tables.readOutbox(table, last, MAX_ROWS, MAX_CHARACTERS);
  for (let rows = await readNext(); rows.length > 0; rows = await readNext()) {
    editQueue.add({ connectionId, ...requestFor({ ...table, fields }, rows, connection) });
    await editQueue.whenKept();
    needRoomInQueue();
    table.lastRowId = rows.at(-1)!._SEQ_ID;
    await inTransaction(tables.database, (transaction) => writeBookmarks(transaction, table));
  }
  return true;
}

/**
 * The app's configuration may have other tables than before. What was entered in those that it no longer names reaches the data service
 * all the same, by way of the queue. One whose name or layer belongs to another table now makes way for that. The others stay, in case
 * they are named again, but the data service answers for them.
 */
export async function leaveFormerTables(
  configured: readonly ReplicatedTable[],
  bookmarks: Map<string, Bookmarks>,
  tables: DeviceTables,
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
    if (configured.some((table) => table.tableName === tableName && mayHaveLayer(table))) continue;
    const isInTheWay = configured.some((table) => hasName(table) || hasLayer(table));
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
        await tables.remove([former]);
        bookmarks.delete(tableName);
      } else if (isLoaded === 1) await tables.noteLoaded(former, false);
    } catch (failure) {
      if (isInTheWay) throw failure;
      logError(failure);
    }
  }
}
