import { recordName } from '../../records/key-fields.ts';
import type { Record } from '../../records/record.ts';

/** The property of a record that was made here: its id. Copies of the record have it too. */
const MADE = 'madeAs';

export function noteMade(record: Record, id: string): void {
  record.getProperties()[MADE] = id;
}

/** An earlier page has saved it. */
export function forgetMade(record: Record): void {
  delete record.getProperties()[MADE];
}

/** Whether the record was made here. One that was given the id of another record since then stands for that. */
export function isMadeHere(record: Record, id: string): boolean {
  const own = record.getByName('_QEL_ID');
  return record.getProperty(MADE) === id && (own == null || own === '' || own === id);
}

/** So many keep their values for an undo. Of the others it is only known that they were saved. */
const LIMIT = 100;

/** New records that this page has saved, the latest last. */
const saved = new Map<string, Record | null>();

/**
 * Remembers that a new record has been saved: when it is saved again, it is one that changes. The data service would refuse
 * a second insert, and it would pass for a repetition of the first.
 */
export function noteNewRecord(resourceName: string, key: string, record: Record): void {
  const name = recordName(resourceName, key);
  saved.delete(name);
  saved.set(name, record);
  const tooOld = [...saved.keys()].at(-LIMIT - 1);
  if (tooOld !== undefined) saved.set(tooOld, null);
}

/** The record as it was saved, or as it is now where that is forgotten. Undefined for one that wasn't saved. */
export function findNewRecord(resourceName: string, key: string, record: Record): Record | undefined {
  const former = saved.get(recordName(resourceName, key));
  return former === undefined ? undefined : (former ?? record);
}

/** It is gone, or the user has thrown it away before the data service had it. */
export function forgetNewRecord(resourceName: string, key: string): void {
  saved.delete(recordName(resourceName, key));
}
