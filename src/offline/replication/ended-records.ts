import { RequestDraft } from '../../edits/request-draft.ts';
import type { IRemoteConnection, ServerRow } from '../../foundation/connection/types.ts';
import { setField } from '../../foundation/util/xml.ts';
import type { Database } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { keepForDeleted } from '../device-edits/deleted-records.ts';
import { enteredColumnsIn } from './apply-page.ts';
import { NOT_REFUSED } from './device-tables.ts';
import { changesUnseenBy } from './joined-changes.ts';
import type { ReplicatedTable } from './replicated-table.ts';

interface Target {
  connection: IRemoteConnection;
  database: Database;
  /** Begins the names of all edit versions of this device. */
  device?: string;
}

/** Called before the rows are stored. What they take away without knowing of it stays among the edits that are not sent. */
export async function keepUnseenChanges(
  { tableName, metadata, resource, lastRowId = 0 }: ReplicatedTable,
  rows: ServerRow[],
  { connection, database, device }: Target,
): Promise<void> {
  const ends = rows.filter(({ _STATUS, _RETIREDBY }) => _STATUS === 'Deleted' && !_RETIREDBY);
  for (const end of ends) {
    const here = await database.read(
      `SELECT * FROM ${quoted(tableName)} WHERE _QEL_ID = ? AND ${NOT_REFUSED} ORDER BY _SEQ_ID`,
      [end._QEL_ID, tableName],
    );
    const isOwn = ({ _SEQ_ID, _CREATEDBY }: ServerRow) =>
      _SEQ_ID > lastRowId || (!!device && String(_CREATEDBY).startsWith(device));
    const unseen = changesUnseenBy(end, here, isOwn, enteredColumnsIn(end, metadata));
    if (!unseen) continue;
    const toXml = (document: Document) => {
      const element = document.createElement('Row');
      const values = { _QEL_ID: end._QEL_ID, ...unseen };
      for (const [name, value] of Object.entries(values)) setField(element, name, value ?? '');
      return element;
    };
    const draft = new RequestDraft(connection, connection.getTransactionClient()?.getVersionId() ?? null);
    draft.add('Update', { toXml }, resource);
    await keepForDeleted(draft.toRequest(), connection);
  }
}
