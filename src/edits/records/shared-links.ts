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
