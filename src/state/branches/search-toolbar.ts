export const SEARCHTOOLBAR_AUTOCOMPLETE = 'SEARCHTOOLBAR_AUTOCOMPLETE';
export const SEARCHTOOLBAR_SELECT = 'SEARCHTOOLBAR_SELECT';
export const SEARCHTOOLBAR_ENABLESEARCH = 'SEARCHTOOLBAR_ENABLESEARCH';
export const SEARCHTOOLBAR_DISABLESEARCH = 'SEARCHTOOLBAR_DISABLESEARCH';
export const SEARCHTOOLBAR_SETFILTER = 'SEARCHTOOLBAR_SETFILTER';

/** A suggestion as the search side builds it. */
export interface SuggestionItem {
  /** The text that is shown. */
  value: string;
  [field: string]: any;
}

export interface SearchToolbarState {
  recordArray: SuggestionItem[];
  selectedRecord?: SuggestionItem | null;
  isSearching?: boolean;
  addressFilter?: boolean;
  apnFilter?: boolean;
}

export const setAutocompleteResult = (recordArray?: SuggestionItem[]) =>
  ({ type: SEARCHTOOLBAR_AUTOCOMPLETE, recordArray }) as const;
export const select = (selectedRecord: SuggestionItem) =>
  ({ type: SEARCHTOOLBAR_SELECT, selectedRecord }) as const;
export const enableSearch = () => ({ type: SEARCHTOOLBAR_ENABLESEARCH }) as const;
export const disableSearch = () => ({ type: SEARCHTOOLBAR_DISABLESEARCH }) as const;
export const setFilter = (filter: Partial<SearchToolbarState>) =>
  ({ type: SEARCHTOOLBAR_SETFILTER, filter }) as const;

type SearchToolbarAction = ReturnType<
  typeof setAutocompleteResult | typeof select | typeof enableSearch | typeof disableSearch | typeof setFilter
>;

export function searchToolbarReducer(
  state: SearchToolbarState = { recordArray: [] },
  action: SearchToolbarAction,
): SearchToolbarState {
  switch (action.type) {
    case SEARCHTOOLBAR_AUTOCOMPLETE:
      return { ...state, recordArray: action.recordArray ?? [], selectedRecord: null, isSearching: true };
    case SEARCHTOOLBAR_SELECT:
      return { ...state, recordArray: [], selectedRecord: action.selectedRecord, isSearching: false };
    case SEARCHTOOLBAR_ENABLESEARCH:
      return { ...state, recordArray: [], selectedRecord: null, isSearching: true };
    case SEARCHTOOLBAR_DISABLESEARCH:
      return { ...state, isSearching: false };
    case SEARCHTOOLBAR_SETFILTER:
      return { ...state, isSearching: false, ...action.filter };
    default:
      return state;
  }
}
