import { listWaitingEdits } from '../../edits/queue/waiting-edits.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { changeLink, hasKeyOf } from '../../records/links.ts';
import type { Record as DataRecord } from '../../records/record.ts';

interface Link {
  To?: string;
  FromKey?: string;
  ToKey?: string;
}

/**
 * The data service's answer doesn't know yet what this device has still to send: among the linked records, those that were made
 * here are added, and those that were deleted here are taken away.
 */
export async function takeUnsentLinks(records: DataRecord[], links: Record<string, Link>): Promise<void> {
  const rows = (await listWaitingEdits()).flatMap((edit) => edit.rows);
  for (const [name, { To = '', FromKey = '', ToKey = '' }] of Object.entries(links)) {
    for (const { action, resource, values } of rows) {
      if (resource.toLowerCase() !== To.toLowerCase()) continue;
      const isDeleted = action === 'Delete' || values._STATUS === 'Deleted';
      if (!isDeleted && action !== 'Insert') continue;
      const answer = { Response: { Results: { Data: { Row: values } } } };
      const unsent = JSON2RecordSet(answer as any, '_QEL_ID', To)?.[0]?.getByIndex(0);
      if (!unsent) continue;
      for (const record of records) {
        const known: DataRecord[] = record.getProperty('link')?.[name]?.toArray() ?? [];
        if (isDeleted) changeLink(record, name, unsent, 'remove');
        else if (
          String(record.val(FromKey)) === values[ToKey] &&
          !known.some((each) => hasKeyOf(each, unsent))
        )
          changeLink(record, name, unsent, 'put');
      }
    }
  }
}
