/*
 * Turns the changes of a stored page into 'recordChanged' notices on the resource, at most one for
 * each action. Records are built together from the changed rows and then split by the action noted
 * for their id. Ids of records that have gone take the same path, as deletions.
 */
import type { RecordAction } from '../../edits/records/edited-records.ts';
import type { ServerRow } from '../../foundation/connection/types.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Resource } from '../../resources/resource.ts';
import type { AppliedChanges } from './apply-page.ts';
import type { ReplicatedTable } from './replicated-table.ts';

const ACTIONS: RecordAction[] = ['Insert', 'Update', 'Delete'];

/** Tells whoever shows records of the resource what others have changed. */
export function announceChanges(
  resource: Resource,
  table: ReplicatedTable,
  changes: AppliedChanges,
  rows: ServerRow[],
): void {
  const actions = new Map<string, string>();
  // A later list wins: an id under both Insert and Delete ends as 'Delete', so no record is told
  // of under two actions.
  for (const action of ACTIONS) for (const id of changes[action]) actions.set(id, action);
  for (const { _QEL_ID } of changes.joined) actions.set(_QEL_ID, 'Update');
  if (actions.size === 0) return;
  const isJoined = (row: ServerRow) => changes.joined.some(({ _QEL_ID }) => _QEL_ID === row._QEL_ID);
  // The joined version stands in for the row that came with the same id; with both, the record
  // would be told of twice.
  const brought = rows.filter((row) => actions.has(row._QEL_ID) && !isJoined(row));
  const changed = [...brought, ...(changes.joined as ServerRow[])];
  const [records] = JSON2RecordSet(changed, resource.keyFields, table.resource, table.metadata?.Schema);
  for (const action of ACTIONS) {
    const concerned = (records?.toArray() ?? []).filter(
      (record) => actions.get(record.val('_QEL_ID')) === action,
    );
    if (concerned.length > 0) callSafely(() => resource.notify('recordChanged', concerned, action, true));
  }
}

/** Tells them of records that the table has no longer. */
export function announceGone(resource: Resource, table: ReplicatedTable, ids: string[]): void {
  // The id alone is enough to match a row with its action; without rows nobody would be told.
  const rows = ids.map((id) => ({ _QEL_ID: id }));
  announceChanges(resource, table, { Insert: [], Update: [], Delete: ids, joined: [] }, rows);
}
