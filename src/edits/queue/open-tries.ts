import type { IConnection } from '../../foundation/connection/types.ts';
import { recordIdOf, recordsOf, requestRoot, rowsOf } from '../request-rows.ts';
import type { StoredEdit } from './edit-journal.ts';
import { changesIn } from './service-questions.ts';

/** A try to send an edit of which nobody knows whether it has arrived. */
export interface OpenTry {
  /** The edit version that it went into. No other page writes into that. */
  versionId: string;
  /** How many other edits of the same record went into it before. */
  before: number;
}

/** Counts what goes out, so that the service's versions of a record tell whether an edit is among them. */
export class OpenTries {
  /** Edits by the edit version and the record that they went out with. */
  private readonly sent = new Map<string, Set<string>>();

  begin(edit: StoredEdit, versionId: string): OpenTry {
    let before = 0;
    for (const record of recordsOf(edit)) {
      const place = `${versionId} ${record}`;
      const edits = this.sent.get(place) ?? new Set();
      before = Math.max(before, edits.has(edit.id) ? edits.size - 1 : edits.size);
      this.sent.set(place, edits.add(edit.id));
    }
    return { versionId, before };
  }
}

/** Tells of each row whether the service has it from the open try. Fails when that can't be found out now. */
export async function findArrived(
  { xml, openTry, temporaryResourceName }: StoredEdit,
  connection: IConnection,
): Promise<boolean[]> {
  const rows = rowsOf(requestRoot(xml)!).map(({ resource, row }) => ({ resource, id: recordIdOf(row) }));
  const { versionId, before } = openTry!;
  const changes = new Map<string, Map<string, number>>();
  for (const resource of new Set(rows.map((row) => row.resource))) {
    const ids = rows.filter((row) => row.resource === resource && row.id).map(({ id }) => id!);
    const asked = { versionId, resource, ids: [...new Set(ids)], temporaryResourceName };
    if (ids.length > 0) changes.set(resource, await changesIn(asked, connection));
  }
  return rows.map(({ resource, id }) => (changes.get(resource)?.get(id ?? '') ?? 0) > before);
}
