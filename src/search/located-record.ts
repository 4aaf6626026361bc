import { listOf, type RequestError, type ServerJSON } from '../foundation/connection/types.ts';
import { ApplicationObjectNames, appRegistry } from '../foundation/registries/application-objects.ts';
import { JSON2RecordSet } from '../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../records/record.ts';
import { connectionOf } from '../resources/connection-of.ts';

/** What the map and the card need of a parcel; the card fetches the rest itself. */
const FIELDS = ['_QEL_ID', '_DESCRIPTOR', 'GEOMETRY'];

/** Under this name a found record may carry another one, which is shown in its place. */
export const SUMMARY_LINK = 'SUMMARY_CONTENT';

/**
 * Hands over the record of the data service that a search has found by its key; the given one when it already has all that
 * the map and the card need. A record that isn't there is a failure.
 */
export function completeRecord(
  located: DataRecord,
  connectionId: string | undefined,
  callback: (record: DataRecord) => void,
  fail: (failure: RequestError) => void,
): void {
  if (FIELDS.every((field) => located.val(field) !== undefined)) {
    callback(located);
    return;
  }
  const id = connectionId || appRegistry()?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) || '';
  const keyname = located.getKeyField()!;
  connectionOf(located.getResourceName(), id)?.getJson(
    'getbykey.aspx',
    {
      datasource: located.getResourceName(),
      keyname,
      keyvalue: located.val(keyname),
      maxRecords: 1,
      fields: FIELDS.join(','),
    },
    (answer: ServerJSON) => {
      const record = listOf(JSON2RecordSet(answer))[0]?.getByIndex(0);
      if (record) callback(record);
      else fail({ Response: { Error: { message: 'There is no such record.' } } } as RequestError);
    },
    fail,
  );
}
