import { NamedEvents } from '../../foundation/events/named-callbacks.ts';
import { Qel } from '../../foundation/names/names.ts';
import { isSearchingParcelNumbers } from '../search-filter.ts';
import type { LocateOutcome, LocateTable, SelectCallback, Suggestion, SuggestionSource } from '../types.ts';
import { ProximityAddressAutocomplete } from './proximity-source.ts';
import { addressKeyOf, makeSources, mergeSuggestions, trimExtraWhiteSpace } from './sources.ts';

/** Suggestions by the ids of their place and address, in the order in which they are shown. */
type SuggestionTable = Record<string, Suggestion>;

interface SuggestionEvents {
  /** The sources are asked for a text. */
  autocompleteStarted(): void;
  /** With word of whether a source has found nobody to ask. */
  autocompleteLoaded(suggestions: SuggestionTable, isUnanswered: boolean): void;
  /** A suggestion was chosen, and its record is there. */
  locateCompleted(outcome: LocateOutcome): void;
}

/** What somebody types in the search box is asked of all sources at once; their answers become one list. */
export class VantuAutocomplete extends NamedEvents<SuggestionEvents> {
  readonly params = { locateBoxId: '', minLen: 5 };
  autocompleteObjs: SuggestionSource[] = [];
  returnRecords: SuggestionTable | undefined;
  private listening?: AbortController;

  constructor(given: { locateBoxId?: string; minLen?: number; [other: string]: unknown } = {}) {
    super('autocompleteStarted', 'autocompleteLoaded', 'locateCompleted');
    const { locateBoxId = this.params.locateBoxId, minLen = this.params.minLen } = given;
    this.params = { locateBoxId, minLen };
    this.handlelocateSelected = this.handlelocateSelected.bind(this);
    this.getSearchList = this.getSearchList.bind(this);
    this.handlelocatesloaded = this.handlelocatesloaded.bind(this);
    this.constructAutocomplete = this.constructAutocomplete.bind(this);
    this.execute = this.execute.bind(this);
  }

  private get searchBox(): HTMLInputElement | null {
    return document.getElementById(this.params.locateBoxId) as HTMLInputElement | null;
  }

  getSearchList(): SuggestionTable | undefined {
    return this.returnRecords;
  }

  handlelocatesloaded({ locates }: { locates: LocateTable }): void {
    this.constructAutocomplete(locates);
  }

  /** Makes the sources that the configuration names, in place of those of an earlier one. */
  constructAutocomplete(locateConfig: LocateTable): void {
    this.listening?.abort();
    this.autocompleteObjs = [];
    const { searchBox } = this;
    const select = this.handlelocateSelected as SelectCallback;
    this.autocompleteObjs = makeSources(Qel.CommandContext.mapName, searchBox, locateConfig, select);
    this.listen(searchBox);
  }

  private listen(searchBox: HTMLInputElement | null): void {
    this.listening = new AbortController();
    const { signal } = this.listening;
    const ask = () => {
      if (!isSearchingParcelNumbers()) this.execute(searchBox!.value);
    };
    for (const name of ['input', 'paste', 'focus']) searchBox?.addEventListener(name, ask, { signal });
    // On a slow line somebody may have typed before there were any sources.
    if (searchBox && searchBox === document.activeElement) ask();
  }

  /** Asks all sources, and announces the list as soon as as many answers have come as there are sources. */
  execute(strInput: string): void {
    const text = this.trimExtraWhiteSpace(strInput);
    if (text.length < this.params.minLen) return;
    const sources = this.autocompleteObjs;
    const textInBox = this.searchBox?.value;
    const merged: Suggestion[] = [];
    let answers = 0;
    let isUnanswered = false;
    const take = (suggestions: Suggestion[] | null) => {
      answers++;
      isUnanswered ||= suggestions === null;
      mergeSuggestions(merged, suggestions);
      // The list belongs to a text that is no longer there.
      if (answers < sources.length || this.searchBox?.value !== textInBox) return;
      this.returnRecords = tableOf(merged);
      this.notify('autocompleteLoaded', this.returnRecords, isUnanswered);
    };
    if (sources.length > 0) this.notify('autocompleteStarted');
    for (const source of sources) source.getSource(text, take);
  }

  /** An address suggestion was chosen, and its record is there. */
  handlelocateSelected(selectedLocateResults: LocateOutcome): void {
    this.notify('locateCompleted', selectedLocateResults);
  }

  trimExtraWhiteSpace(inputString: string): string {
    return trimExtraWhiteSpace(inputString);
  }
}

/** Only addresses near the view are listed; the other sources take part in the merge. */
function tableOf(merged: Suggestion[]): SuggestionTable {
  const table: SuggestionTable = Object.create(null);
  for (const suggestion of merged) {
    if (!(suggestion.locateObj instanceof ProximityAddressAutocomplete)) continue;
    table[addressKeyOf(suggestion)] ??= suggestion;
  }
  return table;
}
