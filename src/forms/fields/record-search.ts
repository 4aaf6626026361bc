import { errorMessage } from '../../foundation/connection/types.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { debug, error as logError } from '../../foundation/util/log.ts';
import { inLiteral } from '../../foundation/util/query-text.ts';
import { Retry } from '../../platform/line/retry.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { formConnectionId } from '../definition/form-connection.ts';
import type { ListEntry } from './list-loader.ts';
import type { FieldProps } from './types.ts';

/** Finds the records whose text has a word that begins as typed, and keeps the latest ones. */
export class RecordSearch {
  private suggestions: readonly ListEntry[] = [];
  state: 'rest' | 'asking' | 'answered' | 'failed' = 'rest';
  /** Called when there is something else to show. */
  changed: () => void = () => {};
  /** The fields of each suggested record. */
  private records = new Map<string, object>();
  private lastQuestion = 0;
  private answered = 0;
  private isClosed = false;
  private lastText = '';
  /** Also after a refusal: a layer that the device doesn't keep is there again with the network. */
  private readonly retry = new Retry(() => this.getSuggestionData(this.lastText));

  constructor(public field: FieldProps) {}

  recordOf(suggestion: string): object | undefined {
    return this.records.get(suggestion);
  }

  /** Until the answer to a text is there, those of the earlier ones that fit it. Whoever has chosen one may choose again. */
  suggestionsFor(text: string): readonly ListEntry[] {
    const isAnswered = this.state === 'answered' && text === this.lastText;
    if (isAnswered || this.records.has(text)) return this.suggestions;
    const searched = text.trim().toLowerCase();
    return this.suggestions.filter((each) => each.text.toLowerCase().includes(searched));
  }

  /** Searches for a text that was typed, where it is long enough. */
  type(text: string): void {
    const { autocomplete, mincharacters } = this.field;
    const isOn = autocomplete === true || autocomplete === 'true';
    if (isOn && text.length >= (Number.parseInt(mincharacters, 10) || 0)) this.getSuggestionData(text);
  }

  getSuggestionData(text: string): void {
    debug('query data');
    const { datasource, fields, connectionid = 'LOCAL', name } = this.field;
    this.retry.stop();
    this.lastText = text;
    const question = ++this.lastQuestion;
    const report = (message: string) => logError(`LinkRecord ${name}: ${message}`);
    const connection = connectionOf(datasource, formConnectionId(connectionid));
    if (!datasource || !fields) {
      report('Query params are invalid');
      return;
    }
    if (!connection) {
      report('Connection is not ready');
      return;
    }
    const fail = (failure: unknown) => {
      if (this.isClosed) return;
      report('Error in querying data');
      if (question !== this.lastQuestion) return;
      debug(errorMessage(failure));
      this.show('failed');
      this.retry.failed();
    };
    this.show('asking');
    connection.getJson(
      'GetQuery.aspx',
      {
        dataSource: datasource,
        fields: '*',
        connectionId: formConnectionId(connectionid),
        query: `(' ' + ${fields} like '% ${inLiteral(text)}%')`,
      },
      (answer) => {
        const sets = JSON2RecordSet(answer);
        if (sets.parseError) {
          fail(sets.parseError);
          return;
        }
        // An answer to an older text never replaces a newer one.
        if (this.isClosed || question < this.answered) return;
        this.answered = question;
        this.take(sets[0]?.toArray() ?? []);
        if (question === this.lastQuestion) this.retry.succeeded();
        this.show(question === this.lastQuestion ? 'answered' : this.state);
      },
      fail,
    );
  }

  private take(found: readonly { val(name: string): any; toJSON(): { record: object } }[]): void {
    const { valuefield, name } = this.field;
    const valueField = valuefield || name.slice(name.lastIndexOf('.') + 1);
    if (found.length > 0 && found.every((record) => record.val(valueField) === undefined)) {
      const wrong = `The records of "${this.field.datasource}" have no field "${valueField}".`;
      tellSlip(`The search field "${name}"`, wrong, 'Nothing is suggested.');
    }
    this.records = new Map();
    for (const record of found) {
      const suggestion = String(record.val(valueField) ?? '').trim();
      if (suggestion) this.records.set(suggestion, record.toJSON().record);
    }
    this.suggestions = [...this.records.keys()].map((text) => ({ text, value: text }));
  }

  private show(state: RecordSearch['state']): void {
    this.state = state;
    this.changed();
  }

  close(): void {
    this.isClosed = true;
    this.retry.stop();
  }
}
