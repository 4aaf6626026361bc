import { Point } from '../../geometry/point.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { ProximityAddressAutocomplete } from '../suggestions/proximity-source.ts';
import { addressKeyOf } from '../suggestions/sources.ts';
import type { Suggestion } from '../types.ts';

/** The resource name of records whose answer names none. */
const UNNAMED_RESOURCE = 'QueryRecordSet';

/** A suggestion that is a record already. */
export interface RecordSuggestion {
  /** "Address" or "Contact". */
  recordType: string;
  recordObject: DataRecord;
  value: string;
}

const textOf = (record: DataRecord, field: string) => record.val(field) ?? '';

function addressOf(record: DataRecord): string {
  const [address, city, state, zip] = ['ADDR', 'CITY', 'STATE', 'ZIP'].map((part) =>
    textOf(record, `SITE_${part}`),
  );
  return `${address} ${city}, ${state} ${zip}`;
}

/** Makes records of suggestions, each address once. What is neither a record nor an address is left out. */
export function toRecordSuggestions(merged: (Suggestion | RecordSuggestion)[]): RecordSuggestion[] {
  const taken: RecordSuggestion[] = [];
  const addressKeys = new Set<string>();
  let isAnswerRead = false;
  for (const suggestion of merged) {
    if ('recordObject' in suggestion && suggestion.recordObject?.getResourceName() === UNNAMED_RESOURCE) {
      taken.push(suggestion as RecordSuggestion);
      continue;
    }
    const { results, locateObj, row, value } = suggestion as Suggestion;
    if (results?.Response) {
      if (!isAnswerRead) addAnswers(taken, merged as Suggestion[], results.Response.Results?.datasource);
      isAnswerRead = true;
    } else if (locateObj instanceof ProximityAddressAutocomplete) {
      const key = addressKeyOf(suggestion as Suggestion);
      if (addressKeys.has(key)) continue;
      addressKeys.add(key);
      const recordObject = new DataRecord('_QEL_ID', 'SearchResult');
      for (const [field, given] of Object.entries(row)) recordObject.val(field, given);
      recordObject.val('GEOMETRY', new Point(Number(row._X_COORD), Number(row._Y_COORD)));
      taken.push({ recordType: 'Address', recordObject, value });
    }
  }
  return taken;
}

/** Adds the records of all answers, but none of a place that is there already. */
function addAnswers(taken: RecordSuggestion[], merged: Suggestion[], datasource: unknown): void {
  const isDetail = /propertydetail/i.test(String(datasource ?? ''));
  const field = isDetail ? 'ADDRESS_ID' : 'LOCATION_ID';
  const places = new Set(taken.map(({ recordObject }) => recordObject.val(field)));
  // Without a value nothing says that two are the same.
  places.delete(undefined);
  // All suggestions of one answer hold it.
  const answers = new Set(merged.map(({ results }) => results).filter((results) => results?.Response));
  for (const recordObject of [...answers]
    .flatMap((answer) => JSON2RecordSet(answer))
    .flatMap((set) => set.toArray())) {
    const place = recordObject.val(field);
    if (places.has(place)) continue;
    if (place !== undefined) places.add(place);
    taken.push({ recordType: 'Address', recordObject, value: addressOf(recordObject) });
  }
}
