import type { Record as DataRecord } from './record.ts';
import { RecordSet } from './record-set.ts';

/** Whether the record has the key of a changed one, whatever its own set takes for the key. */
export const hasKeyOf = (record: DataRecord, changed: DataRecord) =>
  changed.getCompositeKeyField().every((name) => String(record.val(name)) === String(changed.val(name)));

/** A changed record keeps its place. One that was just made stands first, where whoever made it looks for it. */
export function putFirst(record: DataRecord, set: RecordSet): void {
  const isNew = !set.getRecord(record.getKey());
  const others = isNew ? set.toArray() : [];
  if (isNew) set.clear();
  for (const member of [record, ...others]) set.setRecord(member, true);
}

/** Has a copy hear of the changes of its linked records, as the record does that it was made of. */
export function hearLinks(copy: DataRecord): DataRecord {
  for (const [name, linked] of Object.entries(copy.getProperty('link') ?? {}))
    if (linked instanceof RecordSet) copy.addLink(name, linked, true);
  return copy;
}

/**
 * Puts a linked record in the place of the one with its key, or takes that away, in the links of the record above it. Whoever
 * draws that record hears of it.
 */
export function changeLink(
  owner: DataRecord,
  path: string,
  record: DataRecord,
  change: 'put' | 'remove',
): void {
  const name = path.slice(path.lastIndexOf('.') + 1);
  const links: RecordSet | undefined = owner.getProperty('link')?.[name];
  const former = links?.toArray().find((other) => hasKeyOf(other, record));
  if (!name || (change === 'remove' && !former)) return;
  const next = links ?? new RecordSet(record.getCompositeKeyField());
  if (former && (change === 'remove' || former.getKey() !== record.getKey()))
    next.removeRecord(former.getKey(), true);
  if (change === 'put') putFirst(record, next);
  owner.addLink(name, next);
  // Templates ask whether there is such a link at all.
  if (next.getCount() === 0) delete owner.getProperty('link')[name];
}
