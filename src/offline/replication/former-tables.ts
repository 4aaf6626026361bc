import { editQueue } from '../../edits/persistence.ts';
import { plainRow, RequestDraft } from '../../edits/request-draft.ts';
import { IDENTITY, recordsOf, type TransactionRequest } from '../../edits/request-rows.ts';
import type { IRemoteConnection, ServerRow } from '../../foundation/connection/types.ts';
import { error as logError } from '../../foundation/util/log.ts';
import type { Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { enteredColumnsIn } from './apply-page.ts';
import { type Bookmarks, type DeviceTables, inTransaction, writeBookmarks } from './device-tables.ts';
import { changesIn, isEnd } from './joined-changes.ts';
import { RefusedRows } from './refused-rows.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** What has no room there would be lost with the page. Here it is safe. */
export function needRoomInQueue(): void {
  if (editQueue.notKept().length > 0) throw new Error('The device has no room to take edits out of a table.');
}

/**
 * What was entered in a record since the last exchange, as an edit of the queue. That takes no whole versions: nobody would join them with
 * what others have changed. Null where nothing is left of it.
 */
export function editOf(
  versions: Row[],
  { metadata, resource, lastRowId = 0 }: ReplicatedTable,
  connection: IRemoteConnection,
): TransactionRequest | null {
  const current = versions.find(({ _RETIREDBY }) => !_RETIREDBY);
  if (!current || current._SEQ_ID <= lastRowId) return null;
  const former = versions.findLast(({ _SEQ_ID }) => _SEQ_ID <= lastRowId);
  const action = isEnd(current) ? 'Delete' : former ? 'Update' : 'Insert';
  const columns = enteredColumnsIn(current as ServerRow, metadata);
  const changes = action === 'Delete' ? {} : changesIn(current, former, columns);
  if (action === 'Update' && Object.keys(changes).length === 0) return null;
  const row = plainRow({
    ...Object.fromEntries(IDENTITY.map((name) => [name, current[name]])),
    ...changes,
  });
  const draft = new RequestDraft(connection, connection.getTransactionClient()?.getVersionId() ?? null);
  draft.add(action, row, resource);
  const request = draft.toRequest();
  // A new one may have arrived before, without an answer, or be given twice because the app ends meanwhile.
  return action === 'Insert' ? { ...request, takenIn: [...recordsOf(request)] } : request;
}

/** Gives what waits in a table to the queue of edits, and tells whether there was anything. */
async function handOver(
  table: ReplicatedTable,
  tables: DeviceTables,
  connection: IRemoteConnection,
  connectionId: string,
): Promise<boolean> {
  const { database } = tables;
  const refusedRows = new RefusedRows(database, [table]);
  await refusedRows.load();
  for (const { id } of refusedRows.list()) await refusedRows.retry(id);
  const { total, last } = await tables.countOutbox(table);
  if (total === 0) return false;
  needRoomInQueue();
  const name = quoted(table.tableName);
  const waiting = await database.read(
    `SELECT _QEL_ID FROM ${name} WHERE _SEQ_ID > ? GROUP BY _QEL_ID ORDER BY min(_SEQ_ID)`,
    [table.lastRowId],
  );
  for (const { _QEL_ID } of waiting) {
    const versions = await database.read(`SELECT * FROM ${name} WHERE _QEL_ID = ? ORDER BY _SEQ_ID`, [
      _QEL_ID,
    ]);
    const edit = editOf(versions, table, connection);
    if (!edit) continue;
    editQueue.add({ connectionId, ...edit });
    await editQueue.whenKept();
    needRoomInQueue();
  }
  table.lastRowId = last;
  await inTransaction(database, (transaction) => writeBookmarks(transaction, table));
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
