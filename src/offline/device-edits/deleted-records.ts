/*
 * Sets a change aside in the edit queue under the MAY_COME_BACK words, with its media detached
 * from the XML and with the connection and user that it belongs to.
 */
import { detachMedia } from '../../edits/media/media.ts';
import { editQueue } from '../../edits/persistence.ts';
import { MAY_COME_BACK } from '../../edits/queue/deleted-records.ts';
import type { TransactionRequest } from '../../edits/request-rows.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getConnectionId } from '../../foundation/util/basics.ts';

/** Keeps changes of records that somebody else has deleted, among the edits that are not sent. */
export async function keepForDeleted(request: TransactionRequest, connection: IConnection): Promise<void> {
  const { xml, media, contents } = detachMedia(request.xml);
  // A connection without an id counts as 'MX'. The registry must have an entry under the id, since
  // the user is read from there.
  const connectionId = getConnectionId(connection) ?? 'MX';
  const { userId: user } = Connections[connectionId];
  const unkept = Object.fromEntries(contents);
  await editQueue.spare({ ...request, xml, media, unkept, connectionId, user }, MAY_COME_BACK, true);
}
