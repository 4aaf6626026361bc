import { changeLink, hasKeyOf, putFirst } from '../../records/links.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { WidgetBinding } from './binding.ts';

/** The class of a link to whatever lies near by. */
export const SPATIAL_LINK = 'Qel.Sorbel.Links.SpatialLink';

const isEmpty = (value: unknown) => value === undefined || value === null || value === '';

/** Whether both records say the same. */
export const sameForm = (one: DataRecord, other: DataRecord) =>
  JSON.stringify(one.toJSON()) === JSON.stringify(other.toJSON());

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
    LinkType === SPATIAL_LINK ||
    Boolean(FromKey && ToKey && !isEmpty(parent.val(FromKey)) && parent.val(FromKey) === record.val(ToKey));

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
    else putFirst(record, shown);
    isChanged = true;
  }
  return isChanged;
}
