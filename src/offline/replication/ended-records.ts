/*
 * Picks the fetched rows that end a record and pairs each with the active row the table still
 * holds for it. Pairs where this device's entry is no later than the end are compared with the
 * record's other versions, and what the end did not see becomes an update request handed to
 * keepForDeleted. The active rows must still be in the table at that point, so this has to finish
 * before the page is applied.
 */
import { plainRow, RequestDraft } from '../../edits/request-draft.ts';
import type { IRemoteConnection, ServerRow } from '../../foundation/connection/types.ts';
import type { Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { changesUnseenBy, isEnd, timeOf } from '../tables/joined-changes.ts';
import { enteredColumnsIn } from './apply-page.ts';
import { NOT_REFUSED } from './device-tables.ts';
import { versionsOf } from './others-changes.ts';
import type { PullTarget } from './page-request.ts';
import type { ReplicatedTable } from './replicated-table.ts';
import { keepForDeleted } from './unsent-changes.ts';

/** Called before the rows are stored. What they take away without knowing of it stays among the edits that are not sent. */
export async function keepUnseenChanges(
  table: ReplicatedTable,
  rows: ServerRow[],
  target: PullTarget & { connection: IRemoteConnection },
): Promise<void> {
  const { tableName, metadata, resource, lastRowId = 0 } = table;
  const { connection, database, device } = target;
  // Without a device id no row counts as its own by creator, and only the row number decides.
  const isOfDevice = ({ _CREATEDBY }: Row) => !!device && String(_CREATEDBY).startsWith(device);
  const sql = `SELECT * FROM ${quoted(tableName)} WHERE _QEL_ID = ? AND _STATUS = 'Active' AND ${NOT_REFUSED}`;
  // With lastRowId 40, an own row numbered 43 from 10:00 is taken by an end from 10:05, and also
  // by one from 10:00. An own row from 10:06 is left alone.
  const found = rows.filter(isEnd).map(async (end) => {
    // The table name fills the placeholder inside NOT_REFUSED, so the order of the values matters.
    const [own] = await database.read(sql, [end._QEL_ID, tableName]);
    // The later one holds.
    const isTaken = own && (own._SEQ_ID > lastRowId || isOfDevice(own)) && timeOf(own) <= timeOf(end);
    return isTaken ? [{ end, own }] : [];
  });
  const taken = (await Promise.all(found)).flat();
  if (taken.length === 0) return;
  const ids = taken.map(({ end }) => end._QEL_ID);
  // Asked for once for all records together, which is why the loop filters by id.
  const versions = await versionsOf(table, ids, target);
  for (const { end, own } of taken) {
    const there = versions.filter(({ _QEL_ID }) => _QEL_ID === end._QEL_ID);
    const unseen = changesUnseenBy(end, own, there, isOfDevice, enteredColumnsIn(end, metadata));
    if (!unseen) continue;
    const draft = new RequestDraft(connection, connection.getTransactionClient()?.getVersionId() ?? null);
    draft.add('Update', plainRow({ _QEL_ID: end._QEL_ID, ...unseen }), resource);
    // One after another: a failure rejects the whole call and leaves the remaining records unkept.
    await keepForDeleted(draft.toRequest(), connection);
  }
}
