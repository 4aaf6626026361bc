import type { ServerJSON } from '../foundation/connection/types.ts';
import { error } from '../foundation/util/log.ts';
import { JSON2RecordSet } from '../records/answers/answer-reader.ts';
import { getJSONRow } from '../records/answers/answer-rows.ts';
import type { RecordSet } from '../records/record-set.ts';
import type { BucketCache } from './bucket-cache.ts';
import { adoptGeometry, type BucketRow, putShape } from './bucket-row.ts';
import type { BucketAnswer } from './bucket-source.ts';
import { inspectorList, runProcessors } from './inspectors.ts';
import type { ViewRequest } from './types.ts';

const KEY_FIELD = '_QEL_ID';

/** An answer that says nothing. */
const NO_ROWS: ServerJSON = { Response: { Results: { totalRecords: 0 } } };

/** What the device knows of records that the service may still have in an older form. */
export interface KnownEdits {
  /** Writes the edits of a record onto the service's row. */
  update(row: BucketRow): void;
  /** Whether the record is deleted, or on the device in another form. */
  isReplaced(row: BucketRow): boolean;
}

export const hasRows = (answer: ServerJSON | null) => Number(answer?.Response?.Results?.totalRecords) > 0;

function remember(cache: BucketCache, records: RecordSet | undefined): void {
  for (const record of records?.toArray() ?? []) cache.remember(record);
}

/** Runs records through processors, and keeps what they have become in the cache's table of records, if there is one. */
export function runInspectors(
  cache: BucketCache | null,
  inspectors: any[] | null | undefined,
  outputWriters: any[] | null | undefined,
  recordSet: RecordSet,
  resourceName: string,
): ServerJSON {
  const list = inspectorList(inspectors);
  if (!list.length) {
    if (cache) remember(cache, recordSet);
    return recordSet.toServerJSON();
  }
  const answer = runProcessors(list, outputWriters, recordSet, resourceName);
  if (cache) remember(cache, JSON2RecordSet(answer, recordSet.getKeyFields())[0]);
  return answer;
}

/** Gives the rows their geometries and edits, and runs them through the layer's processors. */
function process(
  cache: BucketCache,
  { answer, shapes }: BucketAnswer & { answer: ServerJSON },
  params: ViewRequest,
  edits: KnownEdits | undefined,
): ServerJSON {
  for (const rows of Object.values(getJSONRow(answer))) {
    rows.forEach((row: BucketRow, i) => {
      if (shapes && typeof row.GEOMETRY !== 'string') putShape(row, shapes, i);
      else adoptGeometry(row);
      edits?.update(row);
    });
  }
  const inspectors = inspectorList(params.inspectors);
  if (!inspectors.length && !params.displayFilters?.length) return answer;
  const keyFields = String(params.metadata?.Schema?.ElementType?.KeyFields || KEY_FIELD).split(',');
  const [records] = JSON2RecordSet(answer, keyFields, params.resourceName);
  if (!records) return answer;
  if (inspectors.length) return runInspectors(cache, inspectors, null, records, params.resourceName);
  remember(cache, records);
  return answer;
}

/** The records that the layer shows; null when its processors have failed, since others must not be seen. */
export function shownRecords(
  cache: BucketCache,
  { answer, ...rest }: BucketAnswer,
  params: ViewRequest,
  edits: KnownEdits | undefined,
): ServerJSON | null {
  if (!answer || !hasRows(answer)) return answer ?? NO_ROWS;
  try {
    return process(cache, { answer, ...rest }, params, edits);
  } catch (failure) {
    error(failure);
    return null;
  }
}
