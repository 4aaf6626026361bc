/**
 * Holds what the search bar offers, what was chosen from it and which filters apply. An answer
 * fills the list, and choosing a suggestion empties it and ends the search. Enabling the search
 * starts afresh without list, choice or note, whereas disabling it only lowers the flag.
 */
const SEARCHTOOLBAR_AUTOCOMPLETE = 'SEARCHTOOLBAR_AUTOCOMPLETE';
const SEARCHTOOLBAR_SELECT = 'SEARCHTOOLBAR_SELECT';
const SEARCHTOOLBAR_ENABLESEARCH = 'SEARCHTOOLBAR_ENABLESEARCH';
const SEARCHTOOLBAR_DISABLESEARCH = 'SEARCHTOOLBAR_DISABLESEARCH';
const SEARCHTOOLBAR_SETFILTER = 'SEARCHTOOLBAR_SETFILTER';

/** A suggestion as the search side builds it. */
export interface SuggestionItem {
  value: string;
  /** The text that is shown, where it isn't the value. */
  label?: string;
  [field: string]: any;
}

export interface SearchToolbarState {
  recordArray: SuggestionItem[];
  selectedRecord?: SuggestionItem | null;
  isSearching?: boolean;
  addressFilter?: boolean;
  apnFilter?: boolean;
  /** Why there is nothing to choose. */
  note?: string;
}

/** What the search bar shows of a suggestion. */
export const textOf = ({ label, value }: SuggestionItem): string => label ?? value;

export const setAutocompleteResult = (recordArray?: SuggestionItem[], note?: string) =>
  ({ type: SEARCHTOOLBAR_AUTOCOMPLETE, recordArray, note }) as const;
export const select = (selectedRecord: SuggestionItem) =>
  ({ type: SEARCHTOOLBAR_SELECT, selectedRecord }) as const;
export const enableSearch = () => ({ type: SEARCHTOOLBAR_ENABLESEARCH }) as const;
export const disableSearch = () => ({ type: SEARCHTOOLBAR_DISABLESEARCH }) as const;
export const setFilter = (filter: Partial<SearchToolbarState>) =>
  ({ type: SEARCHTOOLBAR_SETFILTER, filter }) as const;

type SearchToolbarAction = ReturnType<
  typeof setAutocompleteResult | typeof select | typeof enableSearch | typeof disableSearch | typeof setFilter
>;

/** A note holds only for the answer that it came with. */
function withNote({ note: _former, ...state }: SearchToolbarState, note?: string): SearchToolbarState {
  // The former note has been taken out above, so without a new one the field is missing
  // altogether. An empty text counts as no note.
  return note ? { ...state, note } : state;
}

export function searchToolbarReducer(
  state: SearchToolbarState = { recordArray: [] },
  action: SearchToolbarAction,
): SearchToolbarState {
  switch (action.type) {
    case SEARCHTOOLBAR_AUTOCOMPLETE: {
      // The default stands in for undefined only: an answer without a list becomes an empty one,
      // so that `recordArray` can be read as an array.
      const { recordArray = [], note } = action;
      // A new answer drops the earlier choice, since that need not be among the new suggestions.
      return withNote({ ...state, recordArray, selectedRecord: null, isSearching: true }, note);
    }
    case SEARCHTOOLBAR_SELECT:
      return withNote({
        ...state,
        recordArray: [],
        selectedRecord: action.selectedRecord,
        isSearching: false,
      });
    case SEARCHTOOLBAR_ENABLESEARCH:
      return withNote({ ...state, recordArray: [], selectedRecord: null, isSearching: true });
    case SEARCHTOOLBAR_DISABLESEARCH:
      return { ...state, isSearching: false };
    case SEARCHTOOLBAR_SETFILTER:
      // The filter is spread last, so it wins: { apnFilter: true } ends the search, but a filter
      // that brings `isSearching: true` keeps it on. List, choice and note stay unless the filter
      // names them.
      return { ...state, isSearching: false, ...action.filter };
    default:
      return state;
  }
}
