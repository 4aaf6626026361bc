import type { IConnection, ServerRow } from '../../foundation/connection/types.ts';
import { keyOf, recordIdOf, recordsOf, requestRoot, rowsOf } from '../request-rows.ts';
import type { StoredEdit } from './edit-journal.ts';
import { isMadeBy, versionsIn } from './service-questions.ts';

/** A try to send an edit of which nobody knows whether it has arrived. */
export interface OpenTry {
  /** The edit version that it went into. No other page writes into that. */
  versionId: string;
  /** How many other edits of the same records went into it before, by their keys. */
  earlier: Record<string, number>;
  /** Where it went out as a version with a time of its own: that time. */
  madeAt?: string;
}

/** Counts what goes out, so that the service's versions of a record tell whether an edit is among them. */
export class OpenTries {
  /** Edits by the edit version and the record that they went out with. */
  private readonly sent = new Map<string, Set<string>>();

  begin(edit: StoredEdit, versionId: string): OpenTry {
    const earlier: OpenTry['earlier'] = {};
    for (const record of recordsOf(edit)) {
      const place = `${versionId} ${record}`;
      const edits = this.sent.get(place) ?? new Set();
      this.sent.set(place, edits.add(edit.id));
      earlier[record] = edits.size - 1;
    }
    return { versionId, earlier };
  }
}

/** Tells of each row whether the service has it from the open try. Fails when that can't be found out now. */
export async function findArrived(
  { xml, openTry, temporaryResourceName }: StoredEdit,
  connection: IConnection,
): Promise<boolean[]> {
  const rows = rowsOf(requestRoot(xml)!).map((row) => ({ ...row, id: recordIdOf(row.row), key: keyOf(row) }));
  const { versionId, earlier, madeAt } = openTry!;
  const versions = new Map<string, Map<string, ServerRow[]>>();
  for (const resource of new Set(rows.map((row) => row.resource))) {
    const ids = rows.filter((row) => row.resource === resource && row.id).map(({ id }) => id!);
    const asked = { versionId, resource, ids: [...new Set(ids)], temporaryResourceName };
    if (ids.length > 0) versions.set(resource, await versionsIn(asked, connection));
  }
  return rows.map(({ resource, id, key }) => {
    if (id === null || key === null) return false;
    const found = versions.get(resource)?.get(id) ?? [];
    if (madeAt) return found.some(({ _CREATEDDATE }) => _CREATEDDATE === madeAt);
    if (found.length <= earlier[key]) return false;
    // An earlier edit may have left several: then the latest has to be of this one. Rows of one record share their fate.
    const own = rows.filter((row) => row.key === key);
    return (earlier[key] === 0 && own.length === 1) || isMadeBy(own.at(-1)!, found.at(-1)!);
  });
}
