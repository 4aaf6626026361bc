import { clone } from '../../foundation/util/copies.ts';
import type { ValueMap } from '../../records/field-table.ts';
import type { Record } from '../../records/record.ts';

/** The properties that hold linked records. */
export const LINK_PROPERTIES = ['link', 'chainedRecordSets'];

/** A copy with the same linked record sets: they may be large, and are no part of the edit. */
export function copySharingLinks(record: Record): Record {
  const names = LINK_PROPERTIES.filter((name) => record.hasProperty(name));
  if (names.length === 0) return record.clone();
  const properties = record.getProperties();
  const links = names.map((name) => properties[name]);
  for (const name of names) properties[name] = null;
  const copy = record.clone();
  names.forEach((name, index) => {
    properties[name] = copy.getProperties()[name] = links[index];
  });
  return copy;
}

/** A copy that knows nothing of linked records. */
export function copyWithoutLinks(record: Record): Record {
  const copy = copySharingLinks(record);
  for (const name of LINK_PROPERTIES) delete copy.getProperties()[name];
  return copy;
}

/** The property that holds a record as it was before somebody began to edit it. Copies of the record have it too. */
const FORMER = 'former';

/**
 * Whoever lets a user edit a record calls this first: an undo of what is saved then goes back to the values of now. A record
 * that is being edited already keeps what it had.
 */
export function keepFormer(record: Record): void {
  if (!record.getProperty(FORMER)) record.getProperties()[FORMER] = copyWithoutLinks(record);
}

/** The record as it was when the user began to edit it. */
export function formerOf(record: Record): Record | undefined {
  return record.getProperty(FORMER) ?? undefined;
}

/** These values have been saved: the next undo goes back to them. */
export function renewFormer(record: Record, names: readonly string[], values: ValueMap): void {
  const former = formerOf(record);
  for (const name of names) former?._store(name, clone(values[name]));
}
