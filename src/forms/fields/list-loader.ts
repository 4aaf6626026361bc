import {
  type ErrorCallback,
  errorMessage,
  type IConnection,
  type RequestError,
  type ServerJSON,
} from '../../foundation/connection/types.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { error as logError } from '../../foundation/util/log.ts';
import { inLiteral } from '../../foundation/util/query-text.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { Retry } from '../../platform/line/retry.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { Resource } from '../../resources/resource.ts';
import { formConnection, formConnectionId } from '../definition/form-connection.ts';
import { resolveAliases } from '../state/aliases.ts';
import type { FieldProps } from './types.ts';
import { valueText } from './value-text.ts';

/** One choice: what is read, and what is stored. */
export interface ListEntry {
  readonly text: string;
  readonly value: string;
}

type ListStatus = 'LOADING OPTIONS' | 'NO DATA RETURNED' | 'ERROR IN LOADING OPTIONS';

/** The entries, and in words why there are none. */
interface LoadedList {
  readonly entries: readonly ListEntry[];
  readonly status?: ListStatus;
  /** All that can be chosen now that the user has changed what the list depends on, where it came as a whole. */
  readonly newValues?: ReadonlySet<string>;
}

/** What the two fields that load their choices have of their own. */
export interface ListKind {
  /** Names the field in the log. */
  name: 'LayerPopulatedDropDown' | 'MultiSelect';
  /** Fields that hold text and value where the definition names none. */
  textField?: string;
  valueField?: string;
  /** Also offers the fields of a layer, and lists that are no record sets. */
  takesAll: boolean;
}

/** Gives a member of an item by its name. */
type Reader = (item: any, name: string) => unknown;

const readRecord: Reader = (record, name) => record.val(name);
const readMember: Reader = (item, name) =>
  item != null && Object.hasOwn(item, name) ? item[name] : undefined;

const NONE: ListEntry = { text: 'None', value: 'None' };

const wholeNumber = (text: unknown) => {
  const number = Number.parseInt(String(text), 10);
  return Number.isNaN(number) ? undefined : number;
};

/** Only "true" and an absent text keep an entry's text from coming twice. */
const dropsDuplicates = ({ removeduplicatelabels: text }: FieldProps) =>
  text === undefined || String(text).toLowerCase() === 'true';

/** As many records as a set takes. A list may have more, and is read in parts. */
const SET_SIZE = 2000;

/** Whether the answer holds all that there is. A limit of 0 or -1 is none. */
function isWhole({ Response }: ServerJSON, count: number, most = 0): boolean {
  const { recordNext, totalRecords = 0 } = Response.Results ?? {};
  return recordNext == null && Number(totalRecords) <= count && (most <= 0 || count < most);
}

function recordsOf(answer: ServerJSON): DataRecord[] {
  const results = answer.Response?.Results;
  const rows = results?.Data?.Row;
  if (!Array.isArray(rows) || rows.length <= SET_SIZE) {
    const sets = JSON2RecordSet(answer);
    if (sets.parseError) throw sets.parseError;
    return sets[0]?.toArray() ?? [];
  }
  const records: DataRecord[] = [];
  for (let start = 0; start < rows.length; start += SET_SIZE) {
    const Data = { ...results?.Data, Row: rows.slice(start, start + SET_SIZE) };
    records.push(
      ...recordsOf({ ...answer, Response: { ...answer.Response, Results: { ...results, Data } } }),
    );
  }
  return records;
}

/** Gets the choices of one field: by a query, from a layer's description, or from what the running workflow holds. */
export class ListLoader {
  list: LoadedList = { entries: [], status: 'LOADING OPTIONS' };
  /** The texts of all values that were ever offered: what was chosen from an earlier list is still read as it was. */
  readonly captions = new Map<string, string>();
  /** Called when there is another list. */
  changed: (() => void) | undefined;
  private readonly textField: string | undefined;
  private readonly valueField: string | undefined;
  private readonly connectionId: string;
  private readonly storeSource: unknown;
  private query: string | undefined;
  private layer: string | undefined;
  private lastQuestion = 0;
  private answered = 0;
  private hasBegun = false;
  /** Good without being in the list, once that may have changed under what was chosen. */
  private ownValues: readonly string[] | undefined;
  private isClosed = false;
  /** Also after a refusal: a layer that the device doesn't keep is there again with the network. */
  private readonly retry = new Retry(() => this.load());

  constructor(
    private readonly kind: ListKind,
    private readonly field: FieldProps,
  ) {
    this.textField = field.labelfieldname || kind.textField;
    this.valueField = field.valuefieldname || kind.valueField;
    if (!this.textField) this.report('No label field name provided');
    if (!this.valueField) this.report('No value field name provided');
    this.layer = field.layer;
    this.connectionId = this.readConnectionId(field.connectionid);
    this.query = field.query;
    if (!this.query) this.storeSource = field.storesource;
    else if (field.storesource) {
      this.report('Cannot have both query and store \n        source. Using query.');
    }
  }

  private report(message: string): void {
    logError(`${this.kind.name} - ${message}`);
  }

  private readConnectionId(text: string | undefined): string {
    if (!text || text === 'MX' || text === 'LOCAL') return formConnectionId(text || 'MX');
    try {
      return formConnectionId(String(evaluate(text)));
    } catch (failure) {
      this.report(`Error in ConnectionId script. ${errorMessage(failure)}`);
      return 'MX';
    }
  }

  /** Loads the list, and anew where the form asks for another one. The old list stays until the new one is there. */
  take({ query, layer }: FieldProps): void {
    const isOther = (next: string | undefined, known: string | undefined) => Boolean(next) && next !== known;
    const isReloaded = isOther(query, this.query) || (this.kind.takesAll && isOther(layer, this.layer));
    if (this.hasBegun && (this.storeSource || !isReloaded)) return;
    // An answer of an earlier visit was chosen from the list of then. What the record came with needs no list.
    this.ownValues = this.hasBegun ? [] : this.field.ownValues?.map(valueText);
    this.hasBegun = true;
    this.query = query || this.query;
    if (this.kind.takesAll) this.layer = layer || this.layer;
    this.load();
  }

  /** Whether another list is on its way, which may not have what is chosen. What the workflow holds is there at once, or never. */
  get isAwaited(): boolean {
    return this.ownValues !== undefined && !this.storeSource && this.answered < this.lastQuestion;
  }

  load(): void {
    this.retry.stop();
    if (this.query) this.loadByQuery(this.query);
    else if (this.kind.takesAll && this.layer) this.loadFieldsOf(this.layer);
    else if (this.storeSource) this.loadFromStore(this.storeSource);
    else this.report('Cannot have both query and store source');
  }

  /** By hand, after a failure. */
  loadAgain(): void {
    this.show({ entries: [], status: 'LOADING OPTIONS' });
    this.load();
  }

  close(): void {
    this.isClosed = true;
    this.retry.stop();
  }

  private show(list: LoadedList): void {
    this.list = list;
    this.changed?.();
  }

  /** What comes of one question. Answers may overtake each other: an older one never replaces a newer one. */
  private ask(): {
    answer: (list: LoadedList) => void;
    fail: (message: string, mayComeLater: boolean) => void;
  } {
    const question = ++this.lastQuestion;
    return {
      answer: (list) => {
        if (this.isClosed || question < this.answered) return;
        this.answered = question;
        if (question === this.lastQuestion) this.retry.succeeded();
        this.show(list);
      },
      fail: (message, mayComeLater) => {
        if (this.isClosed) return;
        this.report(message);
        if (question !== this.lastQuestion) return;
        this.answered = question;
        this.show({ entries: [], status: 'ERROR IN LOADING OPTIONS' });
        if (mayComeLater) this.retry.failed();
      },
    };
  }

  private get recordValues(): object | undefined {
    return this.field.record?.toJSON().record;
  }

  private layerName(connection: IConnection | undefined): string | undefined {
    if (!this.kind.takesAll) return this.layer;
    const { applicationObjects } = this.field;
    return resolveFolderAliases(this.layer, connection, applicationObjects, this.recordValues as any);
  }

  private loadByQuery(query: string): void {
    const { answer, fail } = this.ask();
    const { field, connectionId } = this;
    const layer = this.layerName(formConnection(connectionId));
    const connection = connectionOf(layer, connectionId);
    if (!connection) {
      fail(`Unsuccessful query: There is no connection "${connectionId}"`, true);
      return;
    }
    const { minrecords, maxrecords, orderby, sortdir } = field;
    const params: Record<string, unknown> = {
      dataSource: layer,
      fields: [...new Set([this.textField, this.valueField])].filter(Boolean).join(','),
      connectionId,
      query: resolveAliases({ str: query, dataObj: this.recordValues, write: inLiteral }),
    };
    const [least, most] = [wholeNumber(minrecords), wholeNumber(maxrecords)];
    if (least !== undefined) params.minRecords = least;
    if (most !== undefined) params.maxRecords = most;
    if (orderby) Object.assign(params, { orderBy: orderby, sortDir: sortdir || 'ASC' });
    const refuse: ErrorCallback = (failure) => fail(`Unsuccessful query: ${errorMessage(failure)}`, true);
    connection.getJson(
      'GetQuery.aspx',
      params,
      (json) => {
        let records: DataRecord[];
        try {
          records = recordsOf(json);
        } catch (failure) {
          refuse(failure as RequestError);
          return;
        }
        answer(this.listOf(records, readRecord, isWhole(json, records.length, most)));
      },
      refuse,
    );
  }

  private loadFieldsOf(layer: string): void {
    const { answer, fail } = this.ask();
    const name = this.layerName(formConnection(this.connectionId)) ?? layer;
    const resource = Resource.getResource(name, this.connectionId);
    const refuse = () =>
      fail(`Unsuccessful Query: Layer Metadata could not be loaded for layer "${name}".`, true);
    if (!resource) {
      refuse();
      return;
    }
    resource.loadResourceMetadata((metadata) => {
      if (metadata) answer(this.listOf(resource.getFields(), readMember));
      else refuse();
    });
  }

  private loadFromStore(source: unknown): void {
    const { answer, fail } = this.ask();
    let data: any;
    if (typeof source === 'string') {
      data = StoreManager.get('QEL.MX.Workflow.data');
      for (const step of source.split('.')) data = readMember(data, step);
    } else {
      this.report('Store source provided is not valid');
      if (!this.kind.takesAll) return;
    }
    if (data == null) fail('No data returned when retrieving from store', false);
    else if (data instanceof RecordSet) answer(this.listOf(data.toArray(), readRecord));
    else if (this.kind.takesAll && Array.isArray(data)) answer(this.listOf(data, readMember));
  }

  private listOf(items: readonly unknown[], read: Reader, isAll = true): LoadedList {
    const { field, textField = '', valueField = '' } = this;
    const entries = field.none === 'true' ? [NONE] : [];
    const isUnique = dropsDuplicates(field);
    const taken = new Set<string>();
    const own = this.ownValues?.flatMap((value) => [value, ...value.split(',')]) ?? [];
    const values = new Set([...own, ...entries.map(({ value }) => value)]);
    for (const item of items) {
      const text = String(read(item, textField) ?? '');
      const value = String(read(item, valueField) ?? '');
      values.add(value);
      if (!text || !value || (isUnique && taken.has(text))) continue;
      taken.add(text);
      entries.push({ text, value });
      this.captions.set(value, text);
    }
    return {
      entries,
      ...(entries.length === 0 && { status: 'NO DATA RETURNED' }),
      ...(this.ownValues && isAll && { newValues: values }),
    };
  }
}
