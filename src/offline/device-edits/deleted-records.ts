import { detachMedia } from '../../edits/media/media.ts';
import { editQueue } from '../../edits/persistence.ts';
import { requestRoot, rowsOf, type TransactionRequest } from '../../edits/request-rows.ts';
import type { IConnection } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getConnectionId } from '../../foundation/util/basics.ts';
import { getNodeXml } from '../../foundation/util/xml.ts';

export const DELETED = 'This record was deleted meanwhile.';
const WORDS = `${DELETED} “Send again” brings it back with your change.`;

/**
 * Keeps changes of records that somebody else has deleted, among the edits that are not sent. The user decides: thrown away, the
 * records stay deleted.
 */
export async function keepForDeleted(request: TransactionRequest, connection: IConnection): Promise<void> {
  const root = requestRoot(request.xml)!;
  for (const { row } of rowsOf(root)) row.setAttribute('_STATUS', 'Active');
  const { xml, media, contents } = detachMedia(getNodeXml(root));
  const connectionId = getConnectionId(connection) ?? 'MX';
  const { userId: user } = Connections[connectionId];
  const unkept = Object.fromEntries(contents);
  await editQueue.spare({ ...request, xml, media, unkept, connectionId, user }, WORDS, true);
}
