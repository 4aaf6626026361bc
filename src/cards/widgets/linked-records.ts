import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { WidgetBinding } from './binding.ts';

/** Whether both records say the same. */
export const sameForm = (one: DataRecord, other: DataRecord) =>
  JSON.stringify(one.toJSON()) === JSON.stringify(other.toJSON());

/** Whether the record has the key of a changed one, whatever its own set takes for the key. */
const hasKeyOf = (record: DataRecord, changed: DataRecord) =>
  changed.getCompositeKeyField().every((name) => String(record.val(name)) === String(changed.val(name)));

/** A changed record keeps its place. One that was just made stands first, where whoever made it looks for it. */
function put(record: DataRecord, set: RecordSet): void {
  const isNew = !set.getRecord(record.getKey());
  const others = isNew ? set.toArray() : [];
  if (isNew) set.clear();
  for (const member of [record, ...others]) set.setRecord(member, true);
}

/**
 * Puts a linked record in the place of the one with its key, or takes that away, in the links of the record above it. Whoever
 * draws that record hears of it.
 */
function changeLink(owner: DataRecord, path: string, record: DataRecord, change: 'put' | 'remove'): void {
  const name = path.slice(path.lastIndexOf('.') + 1);
  const links: RecordSet | undefined = owner.getProperty('link')?.[name];
  const former = links?.toArray().find((other) => hasKeyOf(other, record));
  if (!name || (change === 'remove' && !former)) return;
  const next = links ?? new RecordSet(record.getCompositeKeyField());
  if (former && (change === 'remove' || former.getKey() !== record.getKey()))
    next.removeRecord(former.getKey(), true);
  if (change === 'put') put(record, next);
  owner.addLink(name, next);
  // Templates ask whether there is such a link at all.
  if (next.getCount() === 0) delete owner.getProperty('link')[name];
}

/** The records that are linked along a dotted path of link names, or the starting ones where there are none. */
export function linkedRecordSet(start: RecordSet, path: string): RecordSet {
  let current = start;
  for (const name of path.split('.')) {
    const next = new RecordSet(current.getKeyFields());
    for (const record of current.toArray()) {
      const linked: RecordSet | undefined = record.getProperty('link')?.[name];
      for (const member of linked?.toArray?.() ?? []) next.setRecord(member, true);
    }
    current = next;
  }
  return current.getCount() ? current : start;
}

/** The linked records that a widget draws. */
export interface LinkedRecords {
  shown: RecordSet;
  /** All that the link has brought. */
  list: DataRecord[];
  /** Those that they are linked to. */
  parents: DataRecord[];
}

/**
 * Takes in what was changed among the linked records. It goes into the links of the records above too: whoever draws them, or
 * opens them elsewhere, finds the same there.
 */
export function takeLinked(
  { shown, list, parents }: LinkedRecords,
  { Record: linkName = '', Resource: link = {} }: WidgetBinding,
  records: DataRecord[],
  action: string,
): boolean {
  const { LinkType, FromKey, ToKey } = link;
  const belongsTo = (record: DataRecord) => (parent: DataRecord) =>
    LinkType === 'Qel.Sorbel.Links.SpatialLink' ||
    Boolean(FromKey && ToKey && parent.val(FromKey) === record.val(ToKey));

  let isChanged = false;
  for (const record of records) {
    const kept = list.find((other) => hasKeyOf(other, record));
    if (action === 'Insert') {
      const owners = parents.filter(belongsTo(record));
      if (owners.length === 0) continue;
      if (!kept) list.unshift(record);
      for (const owner of owners) changeLink(owner, linkName, record, 'put');
    } else if (!kept) continue;
    else if (action === 'Delete') {
      list.splice(list.indexOf(kept), 1);
      for (const parent of parents) changeLink(parent, linkName, record, 'remove');
    } else if (sameForm(kept, record)) continue;
    else {
      list[list.indexOf(kept)] = record;
      for (const owner of parents.filter(belongsTo(record))) changeLink(owner, linkName, record, 'put');
    }
    if (kept && kept.getKey() !== record.getKey()) shown.removeRecord(kept.getKey(), true);
    if (action === 'Delete') shown.removeRecord(record.getKey(), true);
    else put(record, shown);
    isChanged = true;
  }
  return isChanged;
}
