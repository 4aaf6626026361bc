/*
 * Fills the configured query templates with the typed text, asks those that got usable values, and
 * hands over one sorted list when the last of them has answered. The answers of a question sit in
 * an array with one slot per setting, where undefined means still awaited and null means nothing
 * to come. A newer question raises the query number, after which older answers are ignored. When
 * an address is chosen, its record is read from the answer that brought it, and only the geometry
 * is fetched.
 */
import {
  type AccountSetting,
  type IRemoteConnection,
  listOf,
  type ServerJSON,
  type ServerRow,
} from '../../foundation/connection/types.ts';
import { inLiteral, textLiteral } from '../../foundation/util/query-text.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { getBoundsForDisplayResults } from '../result-bounds.ts';
import {
  ADDRESS_SEARCH,
  type AddressEntry,
  type AutocompleteConfig,
  type LocateTable,
  type SelectCallback,
  type SuggestionCallback,
  type SuggestionSource,
} from '../types.ts';
import { connectionOfMap } from './proximity-source.ts';

/**
 * A shorter text is still asked if it ends with a blank: "1 " passes, "12" does not.
 */
const MINIMUM_INPUT_LENGTH = 3;
const USUAL_MAXIMUM = 10;

/**
 * The whole answer and the position in it are kept so that handleSelect can build the record
 * without asking for its fields again.
 */
interface AddressSuggestion {
  value: any;
  row: ServerRow;
  results: ServerJSON;
  resultIndex: number;
  /** Position of the setting that brought it. */
  autocompleteIndex: number;
  /**
   * Taken from the setting that brought the row, so two suggestions in one list may have different
   * sort fields.
   */
  sortKeys: string[];
  locateObj: SuggestionSource;
}

/** Suggests addresses by the query templates that the address search configures. */
export class AddressAutocomplete implements SuggestionSource {
  private readonly connection!: IRemoteConnection;
  private readonly entry!: AddressEntry;
  private readonly settings: AutocompleteConfig[] = [];
  private queryNumber = 0;

  constructor(
    private readonly mapName: string,
    _searchBox: unknown,
    locates: LocateTable,
    private readonly select: SelectCallback,
    _setupType?: string,
  ) {
    const entry = locates[ADDRESS_SEARCH] as AddressEntry | undefined;
    if (!entry?.autocompletes) return;
    this.connection = connectionOfMap(mapName);
    this.entry = entry;
    this.settings = entry.autocompletes;
  }

  /** The account's area codes, each as a value of a query. */
  private areaCodes(): string {
    const settings: AccountSetting[] = this.connection.accountSettings ?? [];
    // If the account has several such settings, the last one counts. Its value 06,07 becomes
    // '06','07', ready for an IN list.
    const codes = settings.findLast(({ Name }) => Name === 'FIPS')?.Property;
    return codes ? String(codes).split(',').map(textLiteral).join(',') : '';
  }

  getSource(text: string, listCallback: SuggestionCallback): void {
    // Raised before the length is checked, so a text that is too short still cancels the answers
    // under way.
    const number = ++this.queryNumber;
    if (text.length < MINIMUM_INPUT_LENGTH && !text.endsWith(' ')) return;
    // The names are in capitals because the templates are put in capitals before they are filled.
    // Only the first blank of the text is replaced.
    const values: Record<string, string> = {
      // The pattern for one blank.
      USER_INPUT: inLiteral(text.replace(' ', '[ ]')),
      FIPS: this.areaCodes(),
    };
    // "1 O'K x" gives number 1 and street "O'K x". Without a blank neither is set, and their
    // placeholders stay in the query.
    const [first, ...others] = text.split(' ');
    if (others.length)
      Object.assign(values, { NUMBER: inLiteral(first), STREET: inLiteral(others.join(' ')) });

    const answers: (ServerJSON | null | undefined)[] = this.settings.map(({ query }) => {
      const template = (query ?? '').toUpperCase();
      const filled = fieldReplace(template, values);
      // A template that is unchanged got no value at all, and a bare '%' would match every text,
      // as when "1 " leaves the street empty. Both get null and are never sent.
      return filled === template || String(filled).indexOf("'%'") > 0 ? null : undefined;
    });
    const take = (position: number, answer: ServerJSON | null) => {
      if (number !== this.queryNumber) return;
      answers[position] = answer;
      // A failed query fills its slot with null, so it cannot hold up the others; its rows are
      // just missing.
      if (answers.every((each) => each !== undefined)) listCallback(this.suggestionsIn(answers));
    };
    // All slots are settled before the first request goes out, so even an immediate answer cannot
    // complete the list too early.
    const asked = [...answers.entries()].filter(([, answer]) => answer === undefined);
    for (const [position] of asked) {
      const setting = this.settings[position];
      // Written into the configuration object itself, so it stays for later questions. A maximum
      // of zero is replaced too.
      setting.maxRecords ||= USUAL_MAXIMUM;
      const { fields, datasource, maxRecords } = setting;
      const query = fieldReplace((setting.query ?? '').toUpperCase(), values);
      this.connection.getJson(
        'getQuery.aspx',
        { query, showSchema: 'false', fields, datasource, maxRecords },
        (answer: ServerJSON) => take(position, answer),
        () => take(position, null),
      );
    }
  }

  /** Each address once, in the configured order. */
  private suggestionsIn(answers: (ServerJSON | null | undefined)[]): AddressSuggestion[] {
    // Without a prototype, a key such as "constructor" is not mistaken for an entry that is
    // already there.
    const byFirstKey: Record<string, AddressSuggestion> = Object.create(null);
    answers.forEach((answer, position) => {
      const { displayField, sortKey = '', uniqueKey2 = '' } = this.settings[position];
      listOf(answer?.Response?.Results?.Data?.Row).forEach((row, resultIndex) => {
        const value = fieldReplace(displayField, row);
        // The first to come keeps its place, so for the same key an earlier setting wins over a
        // later one, whichever answered first.
        byFirstKey[row[uniqueKey2]] ??= {
          row,
          results: answer!,
          resultIndex,
          autocompleteIndex: position,
          value: typeof value === 'string' ? value.toUpperCase() : value,
          sortKeys: sortKey.split(','),
          locateObj: this,
        };
      });
    });
    const kept = new Map<unknown, AddressSuggestion>();
    // Whole-number keys come out in ascending order, whatever the order of insertion. Of IDs 7 and
    // 3 with the same uniqueKey1 value, 3 is kept.
    for (const suggestion of Object.values(byFirstKey)) {
      const key = suggestion.row[this.settings[suggestion.autocompleteIndex].uniqueKey1 ?? ''];
      if (!kept.has(key)) kept.set(key, suggestion);
    }
    return [...kept.values()].sort(inOrder);
  }

  /** Fetches the geometry of the chosen address. Without it the address is handed over all the same. */
  handleSelect(_event: unknown, { item }: { item: AddressSuggestion }): void {
    const { row, autocompleteIndex } = item;
    const setting = this.settings[autocompleteIndex];
    const source = setting.geocodeSourceName;
    const service = this.entry.service?.[source];
    const behind = this.entry.dataService?.[source];
    const keyValue = fieldReplace(setting.keyValue, row);
    // The answer is converted on each call, because record and transformRecord need different key
    // fields and values. The position was counted over the rows, so the record set must have the
    // same order.
    const recordOf = (datasource = '', keyField = '', value: unknown): DataRecord | undefined => {
      const record = JSON2RecordSet(item.results)[0]?.getByIndex(item.resultIndex);
      record?.setResourceName(datasource);
      record?.setKeyField(keyField);
      record?.val(keyField, value);
      return record;
    };
    // Runs after success and failure alike; only the place differs. Without a data service
    // transformRecord stays undefined.
    const hand = (place: object) => {
      const transformValue = fieldReplace(setting.transformKeyValue, row);
      const result = {
        ...place,
        record: recordOf(service?.datasource, service?.keyname, keyValue),
        row,
        params: this.entry,
        transformRecord: behind && recordOf(behind.datasource, setting.transformKeyName, transformValue),
        mapName: this.mapName,
        keyValue,
      };
      this.select({ results: [result] });
    };
    const { keyName, datasource } = setting;
    // A failure still hands the address over, without geometry or bounds and with the datasource
    // of the service as its resource.
    this.connection.getJson(
      'getbykey.aspx',
      { keyName, keyValue, fields: 'GEOMETRY', datasource, maxrecords: 1 },
      (answer: ServerJSON) => {
        const results = answer?.Response?.Results;
        // A missing total becomes NaN, which is not above zero, and so counts as nothing found.
        const found = Number(results?.totalRecords) > 0 ? listOf(results?.Data?.Row)[0] : undefined;
        const geometry = found?.GEOMETRY;
        hand({ geometry, bounds: getBoundsForDisplayResults(geometry) ?? undefined, resource: source });
      },
      () => hand({ resource: service?.datasource }),
    );
  }
}

/** By the sort fields of each, one after the other, without regard to case. */
function inOrder(one: AddressSuggestion, other: AddressSuggestion): number {
  // A missing field, or a position past the end of the shorter key list, reads as empty text and
  // sorts first.
  const textAt = ({ row, sortKeys }: AddressSuggestion, i: number) =>
    String(row[sortKeys[i]] ?? '').toUpperCase();
  for (let i = 0; i < Math.max(one.sortKeys.length, other.sortKeys.length); i++) {
    // Compared as text, not as numbers, so "10" comes before "9".
    const [a, b] = [textAt(one, i), textAt(other, i)];
    if (a !== b) return a < b ? -1 : 1;
  }
  // Equal suggestions keep the order they had, since the sort is stable.
  return 0;
}
