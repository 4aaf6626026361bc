import type { Record } from './record.ts';

/** Joins the values of a composite key. It stands apart from the records, because they load only after the login. */
export const KEY_DELIMITER = '+*+';

/** The key field of a resource whose schema names none. */
export const DEFAULT_KEYFIELD = '_QEL_ID';

/** By these the stores know a record and its version: they go out with every change. */
export const ORIGIN_FIELDS = ['_QEL_ID', '_SESSIONID', '_RECSEQ', '_CREATEDBY', '_CREATEDDATE'];

/** The id of a record that was made on a device: its session and its number there. */
export function originOf(record: Record): string {
  return `${record.getByName('_SESSIONID')}_${record.getByName('_RECSEQ')}`;
}

/** Names a record among those of all resources, by its id or key there. */
export const recordName = (resourceName: string | null | undefined, id: string | undefined): string =>
  `${resourceName} ${id}`.toUpperCase();
