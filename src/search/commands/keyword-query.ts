/*
 * Turns a keyword search into one request to a data service and reports the rows that come back as
 * locate results. The address is built from the service's own parameters with the user's text
 * filled in, and the answer becomes either one full result or a list of light ones. Callbacks of a
 * single shared instance hear of the start and the end, so overlapping searches are told apart by
 * the check that is taken from `askNewest` before the request goes out. A second entry point
 * parses "datasource:field:value" into the same kind of request and hands it to that instance.
 */
import type { ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import { NamedEvents } from '../../foundation/events/named-callbacks.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { inLiteral, textLiteral } from '../../foundation/util/query-text.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { rowsOfAnswer } from '../../records/answers/answer-rows.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { askNewest } from '../newest-question.ts';
import { tellFailure, tellNothingFound } from '../notices.ts';
import type {
  LocateEntry,
  LocateEvents,
  LocateOutcome,
  LocateRequest,
  LocateResult,
  LocateService,
} from '../types.ts';

export interface KeywordRequest extends Partial<LocateEntry>, LocateRequest {
  service: LocateService;
}

/** What one answer is mapped from. With one row it becomes the result itself. */
interface FoundResults extends LocateResult {
  recordSet: ServerJSON;
  params: KeywordRequest;
}

function addressOf(base: string, { name, ...parameters }: LocateService, userInput: string): string {
  const query = Object.entries(parameters).map(([parameter, value]) => {
    // In `query` the text stands inside a quoted literal, so a quote in it has to be doubled:
    // O'Brien becomes O''Brien there, while other parameters get it as typed.
    const text = parameter === 'query' ? inLiteral(userInput) : userInput;
    // The replacement is a function because a plain string would have patterns such as `$&`
    // expanded, and the user may type them.
    const filled = String(value ?? '').replaceAll('$(USER_INPUT)', () => text);
    return `${encodeURIComponent(parameter)}=${encodeURIComponent(filled)}`;
  });
  return `${base}${name}.aspx?${query.join('&')}`;
}

/** Runs the configured query of a keyword. There is one for the whole page. */
class KeywordQuery extends NamedEvents<LocateEvents> {
  constructor() {
    super('locateStarted', 'locateCompleted');
  }

  isEnabled(): boolean {
    return true;
  }

  exec(params: KeywordRequest, _context?: unknown): void {
    const connection = connectionOf(params.service.datasource, resolveName('connectionID')!);
    const address = addressOf(connection.getBaseUrl(), params.service, params.userInput);
    const isNewest = askNewest();
    this.notify('locateStarted', {});
    connection.getJson(
      address,
      (recordSet: ServerJSON) =>
        this.onFoundResults({ recordSet, params, mapName: params.mapName }, !isNewest()),
      (failure: unknown) => {
        // An overtaken search fails silently for the user, but its end is still told.
        if (isNewest()) tellFailure(failure, params.file);
        this.complete({ error: true }, !isNewest());
      },
    );
  }

  private complete(outcome: LocateOutcome, isOvertaken: boolean): void {
    this.notify('locateCompleted', isOvertaken ? { ...outcome, isOvertaken } : outcome);
  }

  /**
   * An answer without rows completes too, with no `results`, so listeners get an end for the start
   * they heard.
   */
  onFoundResults(found?: FoundResults, isOvertaken = false): void {
    if (!found) return;
    const { rows, isList } = rowsOfAnswer(found.recordSet);
    if (!rows.length) {
      if (!isOvertaken) tellNothingFound(found.params?.userInput ?? '');
      this.complete({}, isOvertaken);
      return;
    }
    const results = isList
      ? rows.map((row) => severalResult(row, found.params))
      : [completeResult(found, rows[0])];
    this.complete({ results }, isOvertaken);
  }
}

function severalResult(row: ServerRow, { keyField = '', label, service }: KeywordRequest): LocateResult {
  // Columns are looked up in upper case: a key field "apn" reads `row.APN`.
  const keyValue = row[keyField.toUpperCase()];
  // This record holds its key field and nothing else; the other columns stay in `row`.
  const record = new DataRecord(keyField, service.datasource);
  record.val(keyField, keyValue);
  return {
    keyField,
    keyValue,
    geometry: row.GEOMETRY,
    record,
    row,
    label: label ? String(fieldReplace(label, row) ?? '') : String(keyValue ?? ''),
  };
}

function completeResult(found: FoundResults, row: ServerRow): LocateResult {
  const { keyField = '', service } = found.params;
  const record = JSON2RecordSet(found.recordSet)[0]?.getByIndex(0);
  record?.setKeyField(keyField);
  record?.setResourceName(service.datasource);
  // Writes into `found` itself, so the result also carries `recordSet`, `params` and `mapName`.
  return Object.assign(found, {
    geometry: row.GEOMETRY,
    record,
    row,
    keyValue: row[keyField.toUpperCase()],
  });
}

export const keywordQuery = new KeywordQuery();

/** Looks for records by "datasource:field:value". */
export const fieldValueLocate = {
  isEnabled: () => true,

  exec({ userInput }: { userInput: string }, context?: unknown): void {
    const [datasource, ...others] = userInput.split(':');
    const field = others.shift()?.trim() ?? '';
    // Further colons belong to the value: "P:APN:12:3" gives the field APN and the value "12:3".
    const value = others.join(':').trim();
    // Anything else would become a part of the query.
    if (!/^\w+$/.test(field)) {
      tellNothingFound(userInput);
      return;
    }
    const query = `${field} LIKE ${textLiteral(`${value}._-`)}`;
    const params = {
      service: { name: 'getquery', datasource, query, isEncoded: 'true' },
      keyField: field,
      keyValue: field,
      query: value,
      userInput,
    };
    keywordQuery.exec(params, context);
  },
};
