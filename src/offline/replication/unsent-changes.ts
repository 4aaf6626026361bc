import { detachMedia } from '../../edits/media/media.ts';
import { editQueue } from '../../edits/persistence.ts';
import { MAY_COME_BACK } from '../../edits/queue/deleted-records.ts';
import { plainRow, RequestDraft } from '../../edits/request-draft.ts';
import { IDENTITY, recordsOf, type TransactionRequest } from '../../edits/request-rows.ts';
import type { IConnection, IRemoteConnection, ServerRow } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getConnectionId } from '../../foundation/util/basics.ts';
import type { Database, Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { changesIn, isEnd, MARKS } from '../tables/joined-changes.ts';
import { enteredColumnsIn } from './apply-page.ts';
import { columnsOf, LAST_EXCHANGED, NOT_REFUSED, REFUSED } from './device-tables.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** A record of which the data service hasn't taken all. */
export interface UnsentRecord {
  id: string;
  /** The number of its last row that waits or was refused. */
  number: number;
  /** What that row was to do, where it was refused. */
  refused: string | null;
  /** What that row is called beside other versions of the record. */
  versionId: string;
  madeAt: string;
}

/** In the order in which they were changed. */
export async function findUnsent(database: Database, tableName: string): Promise<UnsentRecord[]> {
  const version = '_QEL_ID AS id, _SEQ_ID AS number, _CREATEDBY AS versionId, _CREATEDDATE AS madeAt';
  // All but the id come from the row with the highest number.
  const sql = `SELECT id, max(number) AS number, versionId, madeAt, refused FROM (
      SELECT ${version}, NULL AS refused FROM ${quoted(tableName)} WHERE _SEQ_ID > ${LAST_EXCHANGED}
      UNION ALL SELECT ${version}, refusal.action FROM ${REFUSED} AS refusal JOIN ${quoted(tableName)} ON _SEQ_ID = refusal.rowNumber
        WHERE refusal.tableName = ? AND refusal.words IS NOT NULL
    ) GROUP BY id ORDER BY number`;
  return (await database.read(sql, [tableName, tableName])) as UnsentRecord[];
}

/** What was entered in a record since the data service has last taken something of it. */
export interface UnsentChange {
  action: 'Insert' | 'Update' | 'Delete';
  resource: string;
  values: Row;
  /** The edit version and the time under which its table would send it. No other version of the record has both. */
  versionId: string;
  madeAt: string;
}

/**
 * It is no whole version: outside of its table, nobody would join that with what others have changed. Null where there is nothing to send
 * any more.
 */
export async function readChange(
  database: Database,
  { tableName, resource, metadata }: ReplicatedTable,
  { id, number, refused }: UnsentRecord,
): Promise<UnsentChange | null> {
  const name = quoted(tableName);
  const known = `SELECT max(_SEQ_ID) FROM ${name}
    WHERE _QEL_ID = ? AND _SEQ_ID < ? AND _SEQ_ID <= ${LAST_EXCHANGED} AND ${NOT_REFUSED}`;
  // What both hold alike may be a photo: it stays where it is.
  const read = async (version: string, other: string) => {
    const columns = columnsOf(metadata).map((column) => {
      const field = quoted(column.name);
      const value = `${version}.${field}`;
      return MARKS.test(column.name) ? value : `nullif(${value}, ${other}.${field}) AS ${field}`;
    });
    const sql = `SELECT ${columns.join()} FROM ${name} AS last LEFT JOIN ${name} AS former ON former._SEQ_ID = (${known}) WHERE last._SEQ_ID = ?`;
    return (await database.read(sql, [id, number, tableName, tableName, number]))[0];
  };
  const [row, former] = await Promise.all([read('last', 'former'), read('former', 'last')]);
  // Where somebody else's version has taken its place, a later one says what both have entered.
  if (!row || (row._RETIREDBY && !refused)) return null;
  const isDeleted = refused ? refused === 'Delete' : isEnd(row);
  const action = isDeleted ? 'Delete' : former._QEL_ID ? 'Update' : 'Insert';
  const entered = enteredColumnsIn(row as ServerRow, metadata);
  // Only tables on the device know what "SIDX" holds in an edited record.
  const { SIDX: _mark, ...changes } = isDeleted ? {} : changesIn(row, former, entered);
  if (action === 'Update' && Object.keys(changes).length === 0) return null;
  const identity = Object.fromEntries(IDENTITY.map((name) => [name, row[name]]));
  const { _CREATEDBY: versionId, _CREATEDDATE: madeAt } = row;
  return { action, resource, values: { ...identity, ...changes }, versionId, madeAt };
}

/**
 * Gives a change to the queue of edits, once. That asks first whether the data service has got it from the table. False where the device
 * has no room for it there: it would be lost with the page.
 */
export async function giveToQueue(
  { action, resource, values, versionId, madeAt }: UnsentChange,
  connection: IRemoteConnection,
  connectionId: string,
): Promise<boolean> {
  const id = [resource, values._QEL_ID, versionId, madeAt].join(' ');
  if (!editQueue.knows(id)) {
    const draft = new RequestDraft(connection, connection.getTransactionClient()?.getVersionId() ?? null);
    draft.add(action, plainRow(values), resource);
    const request = draft.toRequest();
    // An earlier version of a new record may have arrived.
    if (action === 'Insert') request.takenIn = [...recordsOf(request)];
    editQueue.add({ connectionId, id, ...request, openTry: { versionId, earlier: {}, madeAt } });
  }
  await editQueue.whenKept();
  return editQueue.notKept().length === 0;
}

/** Keeps changes of records that somebody else has deleted, among the edits that are not sent. */
export async function keepForDeleted(request: TransactionRequest, connection: IConnection): Promise<void> {
  const { xml, media, contents } = detachMedia(request.xml);
  const connectionId = getConnectionId(connection) ?? 'MX';
  const { userId: user } = Connections[connectionId];
  const unkept = Object.fromEntries(contents);
  await editQueue.spare({ ...request, xml, media, unkept, connectionId, user }, MAY_COME_BACK, true);
}
