import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import { getCurrentState } from '../state/current-state.ts';

/** The first record of a step. Where a query has found none, it is a new one of the layer that was asked. */
export function firstOrNew(recordSet: RecordSet): DataRecord {
  const first = recordSet.getByIndex(0);
  if (first) return first;
  const connectionId = getCurrentState()?.ConnectionId ?? 'MX';
  const resource = Resource.getResource(recordSet.resourceName ?? '', connectionId);
  return resource?.getNewRecord() ?? recordSet.newRecord();
}
