import { ChoiceList } from '../../platform/widgets/choice-list.ts';
import { makeSources, mergeSuggestions, trimExtraWhiteSpace } from '../suggestions/sources.ts';
import type { LocateTable, SelectCallback, Suggestion, SuggestionSource } from '../types.ts';
import { type RecordSuggestion, toRecordSuggestions } from './record-suggestions.ts';

type ListedSuggestion = Suggestion | RecordSuggestion;

/** How a caller of its own gets the suggestions, as records. */
export interface SuggestionSetup {
  /** "mobile" hands each list to the callback and shows none; "callbackOnSelect" hands over the chosen entry. */
  Type?: string;
  Callback?(given?: ListedSuggestion | ListedSuggestion[]): void;
}

const Z_INDEX = 100;

/** The suggestions of the older search box: all sources are asked at each keystroke, and answer as one list. */
export class Autocomplete {
  readonly setupType: string;
  readonly setupCallback: SuggestionSetup['Callback'] | '';
  private readonly sources: SuggestionSource[];
  private readonly list: ChoiceList<ListedSuggestion>;
  private searchList: ListedSuggestion[] | undefined;
  private lastQuestion = 0;

  constructor(
    mapName: string,
    locateInput: HTMLInputElement,
    locates: LocateTable,
    success: SelectCallback,
    setupConfig?: SuggestionSetup,
  ) {
    this.setupType = setupConfig?.Type ?? '';
    this.setupCallback = setupConfig?.Callback ?? '';
    this.sources = makeSources(mapName, locateInput, locates, success, this.setupType);
    this.list = new ChoiceList<ListedSuggestion>(locateInput, {
      zIndex: Z_INDEX,
      find: (text, offer) => this.ask(text, offer),
      choose: (item, event) => this.select(item, event),
    });
  }

  /** What was found last. */
  getSearchList(): ListedSuggestion[] | undefined {
    return this.searchList;
  }

  close(): void {
    this.list.close();
  }

  private ask(term: string, offer: (items: ListedSuggestion[]) => void): void {
    const question = ++this.lastQuestion;
    const text = trimExtraWhiteSpace(term);
    const merged: Suggestion[] = [];
    let answers = 0;
    const take = (suggestions: Suggestion[] | null) => {
      mergeSuggestions(merged, suggestions);
      answers++;
      // What was found for an earlier text is of no use any more.
      if (answers >= this.sources.length && question === this.lastQuestion) this.deliver(merged, offer);
    };
    for (const source of this.sources) source.getSource(text, take);
  }

  private deliver(merged: Suggestion[], offer: (items: ListedSuggestion[]) => void): void {
    this.searchList = this.setupType ? toRecordSuggestions(merged) : [...merged];
    if (this.setupType === 'mobile') this.callBack(this.searchList);
    else if (!this.setupType || this.setupType === 'callbackOnSelect') offer(this.searchList);
  }

  private callBack(given: ListedSuggestion | ListedSuggestion[]): void {
    if (typeof this.setupCallback === 'function') this.setupCallback(given);
  }

  private select(item: ListedSuggestion, event: Event): void {
    if (this.setupType === 'callbackOnSelect') this.callBack(item);
    else if ('locateObj' in item) item.locateObj?.handleSelect(event, { item });
  }
}
