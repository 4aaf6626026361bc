import { getNodeXml } from '../../foundation/util/xml.ts';
import { requestRoot, rowsOf } from '../request-rows.ts';

export const DELETED = 'This record was deleted meanwhile.';

/** Stands beside a change of a record that somebody else has deleted. The user decides: thrown away, the record stays deleted. */
export const MAY_COME_BACK = `${DELETED} “Send again” brings it back with your change.`;

/** The changes as ones that bring their records back. */
export function bringingBack(xml: string): string {
  const root = requestRoot(xml)!;
  for (const { row } of rowsOf(root)) row.setAttribute('_STATUS', 'Active');
  return getNodeXml(root);
}
