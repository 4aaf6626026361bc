import { editQueue } from '../../edits/persistence.ts';
import type { IRemoteConnection } from '../../foundation/connection/types.ts';
import { type Bookmarks, type DeviceTables, inTransaction, writeBookmarks } from './device-tables.ts';
import { requestFor } from './push.ts';
import { RefusedRows } from './refused-rows.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** What one edit of the queue holds at most. */
const MAX_ROWS = 20;
const MAX_CHARACTERS = 1_000_000;

/** Gives what waits in a table to the queue of edits. What is given twice, because the app ends meanwhile, does no harm. */
async function handOver(
  table: ReplicatedTable,
  tables: DeviceTables,
  connection: IRemoteConnection,
  connectionId: string,
): Promise<void> {
  const refusedRows = new RefusedRows(tables.database, [table]);
  await refusedRows.load();
  for (const { id } of refusedRows.list()) await refusedRows.retry(id);
  const { last } = await tables.countOutbox(table);
  const readNext = () => tables.readOutbox(table, last, MAX_ROWS, MAX_CHARACTERS);
  for (let rows = await readNext(); rows.length > 0; rows = await readNext()) {
    editQueue.add({ connectionId, ...requestFor(table, rows, connection) });
    await editQueue.whenKept();
    table.lastRowId = rows.at(-1)!._SEQ_ID;
    await inTransaction(tables.database, (transaction) => writeBookmarks(transaction, table));
  }
}

/**
 * The app's configuration may have other tables than before. What was entered in those that it no longer names reaches the data service
 * all the same, by way of the queue. One whose name or layer belongs to another table now makes way for that.
 */
export async function leaveFormerTables(
  configured: readonly ReplicatedTable[],
  bookmarks: Map<string, Bookmarks>,
  tables: DeviceTables,
  connection: IRemoteConnection,
  connectionId: string,
): Promise<void> {
  for (const { tableName, resourceName, lastRowId, metadata, isLoaded } of [...bookmarks.values()]) {
    const hasName = (table: ReplicatedTable) => table.tableName.toLowerCase() === tableName.toLowerCase();
    const hasLayer = ({ resource }: ReplicatedTable) => resource.toLowerCase() === resourceName;
    // Without its folders, a start doesn't know which layer is meant.
    const mayHaveLayer = (table: ReplicatedTable) => hasLayer(table) || table.resource.includes('$(');
    if (configured.some((table) => table.tableName === tableName && mayHaveLayer(table))) continue;
    const former = { tableName, resource: resourceName, lastRowId, metadata: JSON.parse(metadata ?? 'null') };
    if (isLoaded) await handOver(former, tables, connection, connectionId);
    if (!configured.some((table) => hasName(table) || hasLayer(table))) continue;
    await tables.remove([former]);
    bookmarks.delete(tableName);
  }
}
