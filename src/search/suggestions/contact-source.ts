/*
 * Turns typed text into at most two queries, one for names and one for phone numbers, and the
 * answers into suggestions. Both searches write into the same request and the same list of
 * queries, so they have to run before anything is sent. The callback gets the joined suggestions
 * when the last query has been answered, and null when a query fails or can't be read. A chosen
 * suggestion opens the details of its contact.
 */
import { createCommand } from '../../commands/base/create-command.ts';
import { listOf, type ServerJSON } from '../../foundation/connection/types.ts';
import { Qel, resolveName } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  ApplicationObjects,
} from '../../foundation/registries/application-objects.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { layerNameOf } from '../../records/resource-names.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import type { AutocompleteConfig, Suggestion, SuggestionCallback, SuggestionSource } from '../types.ts';

const DETAILS_COMMAND = 'Qel.Toolkit.Commands.DetailsCommand';
/**
 * With fewer digits no phone query is made.
 */
const MIN_DIGITS = 3;

interface ContactRequest {
  dataSource: string;
  fields: string;
  showSchema: 'false';
  maxRecords?: number;
}

const like = (field: string, pattern: string) => `${field} LIKE ${textLiteral(pattern)}`;

/**
 * Changes the request in place, and leaves out names that its fields hold already.
 */
function addFields(request: ContactRequest, names: string[]): void {
  for (const name of names) if (!request.fields.includes(name)) request.fields += `,${name}`;
}

/** Whether the letters and digits of a text read as a number: "555-0110", but also "12E45" and "0xFF". */
function readsAsNumber(text: string): boolean {
  // Expects capital letters, as getSource passes them; small ones would be dropped here like
  // hyphens and blanks.
  const plain = text.replace(/[^A-Z\d]/g, '');
  // The whole pattern is optional, so a text without letters and digits passes too. It is the
  // count of digits in primaryPhonesSearch that stops it.
  return /^(\d+(E\d+)?|0X[\dA-F]+|0O[0-7]+|0B[01]+)?$/.test(plain);
}

/** Suggests contacts by their names and phone numbers. */
export class ContactAutocomplete implements SuggestionSource {
  constructor(
    private readonly mapName: string,
    readonly locate: AutocompleteConfig,
    readonly setupType?: string,
  ) {}

  getSource(text: string, listCallback: SuggestionCallback): void {
    // A typed percent sign would act as a wildcard, so it is removed.
    const input = text.toUpperCase().replaceAll('%', '');
    // A missing setting gives NaN here, and the request then carries no limit.
    const maxRecords = Number.parseInt(String(this.locate.maxRecords), 10);
    const request: ContactRequest = {
      dataSource: this.locate.datasource.toUpperCase(),
      fields: this.locate.fields ?? '',
      showSchema: 'false',
      ...(!Number.isNaN(maxRecords) && { maxRecords }),
    };
    const queries: string[] = [];
    // The two tests don't exclude each other: "555-0110" leads to the phone query alone, "SMITH"
    // to the name query alone, and "12E45" to both.
    if (/[A-Z]/.test(input)) this.nameSearch(input, request, queries);
    if (readsAsNumber(input)) this.primaryPhonesSearch(input, request, queries);

    const found: object[][] = [];
    const fail = () => listCallback(null);
    const take = (answer: ServerJSON, position: number) => {
      let records: DataRecord[];
      try {
        records = JSON2RecordSet(answer).flatMap((recordSet) => recordSet.toArray());
      } catch {
        fail();
        return;
      }
      // Counts the answers that came before this one; an empty list counts as an answer. If the
      // second of two queries is answered first, it sees 0 and fills position 1. The other then
      // sees 1, fills position 0 and completes the list, so names stand before phone numbers
      // whichever comes first.
      const replies = found.filter(Boolean).length;
      found[position] = records.map((record, i) => this.suggestionFor(record, i, answer, replies));
      if (replies + 1 === queries.length) listCallback(found.flat());
    };
    const connection = connectionOf(this.locate.datasource, resolveName('connectionID')!);
    queries.forEach((query, i) => {
      connection.getJson(
        'GetQuery.aspx',
        { ...request, query },
        (answer: ServerJSON) => take(answer, i),
        fail,
      );
    });
  }

  /** The given name, and behind a blank any of the surnames; one word may be either. */
  nameSearch(input: string, request: ContactRequest, queries: string[]): void {
    addFields(request, ['GIVENNAME', 'SURNAME']);
    // "JO SMITH LEE" asks for a given name that begins with JO and a surname that begins with
    // SMITH or LEE.
    const [first, ...others] = input.split(' ');
    const given = like('GIVENNAME', `${first}%`);
    if (!others.length) {
      queries.push(`(${given} OR ${like('SURNAME', `${first}%`)})`);
      return;
    }
    // A blank at the end leaves an empty word, which is dropped. "JO " therefore asks for the
    // given name alone, while "JO" also looks among the surnames.
    const surnames = others.filter(Boolean).map((word) => like('SURNAME', `${word}%`));
    queries.push(`(${[given, ...(surnames.length ? [`(${surnames.join(' OR ')})`] : [])].join(' AND ')})`);
  }

  /** Numbers that hold all groups of three digits, however they are written. */
  primaryPhonesSearch(input: string, request: ContactRequest, queries: string[]): void {
    const numbers = ['WORKNUMBER', 'CELLNUMBER'];
    addFields(request, numbers);
    const digits = input.replace(/\D/g, '');
    if (digits.length < MIN_DIGITS) return;
    // 5550110 becomes 555, 011 and 0. At least three digits are left at this point, so there is
    // always a match.
    const groups = digits.match(/\d{1,3}/g)!;
    // All groups must occur in the same field, but their order isn't checked.
    const conditions = numbers.map(
      (field) => `(${groups.map((group) => like(field, `%${group}%`)).join(' AND ')})`,
    );
    queries.push(`(${conditions.join(' OR ')})`);
  }

  private suggestionFor(
    record: DataRecord,
    resultIndex: number,
    answer: ServerJSON,
    replies: number,
  ): object {
    // With a setup type the caller gets the record itself and the full name, without the parts
    // that handleSelect reads.
    if (this.setupType) {
      const value = `${record.val('GIVENNAME') ?? ''} ${record.val('SURNAME') ?? ''}`;
      return { recordType: 'Contact', recordObject: record, value };
    }
    // The index counts records, yet it picks from the raw rows, so both must have the same order
    // and number.
    const row = listOf(answer.Response.Results?.Data?.Row)[resultIndex];
    return {
      autocompleteIndex: replies,
      locateObj: this,
      results: answer.Response,
      sortKeys: (this.locate.sortKey ?? '').split(','),
      resultIndex,
      row,
      value: fieldReplace(this.locate.displayField, row),
    };
  }

  /** Shows the chosen contact. */
  handleSelect(_event: unknown, { item }: { item: Suggestion }): void {
    // The settings come from the source that made the suggestion, which travels with the item.
    const setting: AutocompleteConfig = (item.locateObj as ContactAutocomplete).locate;
    // The same name tells the command its key field and picks the value from the row, so the row
    // has to hold that field.
    const keyField = setting.transformKeyName || '_QEL_ID';
    const registry = ApplicationObjects[this.mapName];
    const folders = registry.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
    // The map folder goes before the user's folder, and only the layer name of the data source is
    // kept behind it.
    const resourceName = `${folders.MAP_FOLDER || folders.USER}/${layerNameOf(setting.datasource ?? '')}`;
    const connectionId = setting.connectionId || resolveName('connectionID')!;
    const params = {
      MaxWidth: setting.maxWidth,
      HideSurfaceEditor: setting.hideSurfaceEditor,
      ResourceName: resourceName,
      KeyFields: keyField,
      KeyValues: item.row[keyField],
      SurfaceName: setting.surfaceName,
      ConnectionId: connectionId,
      resource: new ResourceReference(resourceName, connectionId),
    };
    const label = setting.cmdLabel ?? 'Contact Information';
    createCommand(DETAILS_COMMAND, params, Qel.CommandContext, label)?.exec();
  }
}
