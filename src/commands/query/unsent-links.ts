import { waitingInOutboxes } from '../../edits/queue/outboxes.ts';
import { unsentRecords } from '../../edits/queue/waiting-edits.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { parserOf } from '../../records/answers/value-parsers.ts';
import { changeLink, hasKeyOf } from '../../records/links.ts';
import type { Record as DataRecord } from '../../records/record.ts';

interface Link {
  To?: string;
  FromKey?: string;
  ToKey?: string;
}

/** A record that the data service doesn't have as the user has left it. */
interface Unsent {
  isNew: boolean;
  isDeleted: boolean;
  /** What is known of it, as texts: of long ones perhaps only the beginnings. */
  values: Record<string, string>;
  /** It stands in a table of the device, with all its values. */
  isInTable?: boolean;
}

async function unsentOf(resource: string): Promise<Unsent[]> {
  const queued = Object.keys(Connections).flatMap((id) => unsentRecords(id, resource));
  const edits = (await waitingInOutboxes()).sort((one, other) => one.savedAt - other.savedAt);
  const rows = edits.flatMap((edit) => edit.rows);
  const inTables = rows
    .filter((row) => row.resource.toLowerCase() === resource.toLowerCase())
    .map(({ action, values }) => ({
      isNew: action === 'Insert',
      isDeleted: action === 'Delete',
      values,
      isInTable: true,
    }));
  return [...queued, ...inTables];
}

function recordOf(
  resource: string,
  { isInTable, isDeleted, values }: Unsent,
): Promise<DataRecord | undefined> {
  const read = (answer: any) => JSON2RecordSet(answer, '_QEL_ID', resource)?.[0]?.getByIndex(0);
  if (!isInTable || isDeleted)
    return Promise.resolve(read({ Response: { Results: { Data: { Row: values } } } }));
  const question = { datasource: resource, fields: '*', keyName: '_QEL_ID', keyValue: values._QEL_ID };
  return new Promise((resolve) => {
    Connections.LOCAL.getJson(
      'GetByKey.aspx',
      question,
      (answer) => resolve(read(answer)),
      () => resolve(undefined),
    );
  });
}

/** Puts the values of a record, which need not have all fields and may be texts, into one that has. */
function takeValues(record: DataRecord, changed: DataRecord): void {
  for (const name of changed.getNames()) {
    if (record._calculatedFields?.has(name)) continue;
    const value = changed.val(name);
    const isDate = record.val(name) instanceof Date;
    const parse = parserOf(isDate ? 'datetime' : (record.getDataTypeByName(name) ?? ''));
    record.val(name, parse && value != null ? parse(value) : value, false);
  }
}

/**
 * The data service's answer doesn't know yet what this device has still to send: among the linked records, those that were made
 * here are added, those that were changed here get their new values, and those that were deleted here are taken away. `links` is
 * the configured text.
 */
export async function takeUnsentLinks(records: DataRecord[], links: string): Promise<void> {
  const configured: Record<string, Link> = JSON.parse(links);
  for (const [name, { To = '', FromKey = '', ToKey = '' }] of Object.entries(configured)) {
    for (const unsent of await unsentOf(To)) {
      const parentKey = unsent.values[ToKey];
      const linked: DataRecord[] = records.flatMap(
        (record) => record.getProperty('link')?.[name]?.toArray() ?? [],
      );
      const isLinked = linked.some((record) => String(record.val('_QEL_ID')) === unsent.values._QEL_ID);
      const owners = records.filter((record) => String(record.val(FromKey)) === parentKey);
      if (!isLinked && owners.length === 0) continue;
      const changed = await recordOf(To, unsent);
      if (!changed) continue;
      for (const record of records) {
        const known: DataRecord[] = record.getProperty('link')?.[name]?.toArray() ?? [];
        const former = known.find((each) => hasKeyOf(each, changed));
        const isElsewhere = parentKey !== undefined && !owners.includes(record);
        if (unsent.isDeleted || isElsewhere) changeLink(record, name, changed, 'remove');
        else if (former) takeValues(former, changed);
        else if (unsent.isNew) changeLink(record, name, changed, 'put');
      }
    }
  }
}
