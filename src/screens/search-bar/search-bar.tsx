import './search-bar.css';
import { Component, createRef } from 'preact';
import { connected } from '../../foundation/store/connected.tsx';
import { memo } from '../../foundation/store/memo.tsx';
import { takeBackButton } from '../../platform/shell/back-button.ts';
import { isGuess } from '../../search/guess.ts';
import { tellGuess } from '../../search/notices.ts';
import {
  disableSearch,
  enableSearch,
  type SearchToolbarState,
  type SuggestionItem,
  select,
  setFilter,
  textOf,
} from '../../state/branches/search-toolbar.ts';
import { MenuButton } from '../menus/menu-button.tsx';

const SEARCH_BOX_ID = 'search-bar-input';
const LIST_ID = 'search-suggestions';

/** What reads the page aloud says about the box. */
const BOX_WITH_LIST: object = { role: 'combobox', 'aria-autocomplete': 'list', 'aria-controls': LIST_ID };

const FILTERS = [
  { id: 'addres-locate', label: 'Search Address', choice: { addressFilter: true, apnFilter: false } },
  { id: 'apn-locate', label: 'Search APN', choice: { addressFilter: false, apnFilter: true } },
];

interface SearchToolbarProps extends SearchToolbarState {
  selectSearchItem(item: SuggestionItem): void;
  disableSearch(): void;
  enableSearch(): void;
  setFilter(choice: Partial<SearchToolbarState>): void;
}

/**
 * Keeps the focus, and with it the phone's keyboard, where it is. With it the filter goes, and on a phone on its side the bar gets
 * narrower: what was touched would move away from under the finger.
 */
const keepFocus = (event: Event) => event.preventDefault();

interface LineProps {
  entry: SuggestionItem;
  id: string;
  isActive: boolean;
  choose(entry: SuggestionItem): void;
}

const Line = memo(({ entry, id, isActive, choose }: LineProps) => (
  // biome-ignore lint/a11y/useKeyWithClickEvents: the arrow keys and Enter work in the search box
  <li
    id={id}
    // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
    role="option"
    tabIndex={-1}
    aria-selected={isActive}
    onMouseDown={keepFocus}
    onClick={() => choose(entry)}
  >
    <span>{textOf(entry)}</span>
  </li>
));

interface FilterProps {
  id: string;
  label: string;
  choice: Partial<SearchToolbarState>;
  isChosen: boolean;
  choose(choice: Partial<SearchToolbarState>): void;
}

/** One of the things that can be searched for. Others read from the page which one is chosen. */
function Filter({ id, label, choice, isChosen, choose }: FilterProps) {
  const mark = (item: HTMLElement | null) => {
    item?.setAttribute('name', 'locate-filter');
    // As a property, the value of a list item is a number.
    item?.setAttribute('value', isChosen ? 'checked' : '');
  };
  const takeKey = (event: KeyboardEvent) => {
    const isArrow = event.key.startsWith('Arrow');
    if (!isArrow && event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    const other = FILTERS.find((filter) => filter.id !== id)!;
    choose(isArrow ? other.choice : choice);
    if (isArrow) document.getElementById(other.id)?.focus();
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: others look for list items
    <li
      id={id}
      ref={mark}
      // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
      role="radio"
      aria-checked={isChosen}
      tabIndex={isChosen ? 0 : -1}
      onMouseDown={keepFocus}
      onClick={() => choose(choice)}
      onKeyDown={takeKey}
    >
      {label}
    </li>
  );
}

/**
 * The search bar. Others find its elements by their ids and listen to them: what is typed or entered is none of its
 * business, only the list of what can be chosen.
 */
class SearchToolbar extends Component<SearchToolbarProps, { active: number }> {
  override state = { active: -1 };
  private readonly input = createRef<HTMLInputElement>();
  private readonly list = createRef<HTMLElement>();
  /** The field has the focus since this touch, and not from an earlier one. */
  private isEntered = false;
  private leaveBackButton: (() => void) | undefined;

  override componentDidMount(): void {
    document.addEventListener('click', this.collapse);
    this.componentDidUpdate(this.props);
  }

  override componentWillUnmount(): void {
    document.removeEventListener('click', this.collapse);
    this.leaveBackButton?.();
  }

  override componentDidUpdate(before: SearchToolbarProps): void {
    const { isSearching, selectedRecord, recordArray } = this.props;
    if (!isSearching && selectedRecord) this.input.current!.value = textOf(selectedRecord);
    if (before.recordArray !== recordArray && this.state.active >= 0) this.setState({ active: -1 });
    // A touch beside it may have closed the list since the last drawing.
    this.showFound();
  }

  private showFound(): void {
    this.showList(this.lines.length > 0 || this.note !== undefined);
  }

  private get lines(): SuggestionItem[] {
    const { isSearching, recordArray } = this.props;
    return isSearching === true && recordArray ? recordArray : [];
  }

  private get note(): string | undefined {
    const { isSearching, note } = this.props;
    return isSearching === true ? note : undefined;
  }

  /** Only after the click, for the browser itself sets the cursor with it. */
  private touchField = () => {
    const input = this.input.current!;
    if (this.isEntered && input.selectionStart === input.selectionEnd) input.select();
    this.isEntered = false;
    // The back button may have closed the list, and left the focus here.
    this.showFound();
  };

  private enter = () => {
    this.isEntered = true;
    this.props.enableSearch();
  };

  private showList(isShown: boolean): void {
    this.list.current!.classList.toggle('is-collapsed', !isShown);
    this.input.current!.setAttribute('aria-expanded', String(isShown));
    if (isShown) {
      const bar = this.list.current!.parentElement!;
      this.leaveBackButton ??= takeBackButton(bar, () => this.showList(false));
    } else {
      this.leaveBackButton?.();
      this.leaveBackButton = undefined;
    }
  }

  private collapse = ({ target }: Event) => {
    // Who sets the cursor goes on typing.
    if (target !== this.input.current) this.showList(false);
  };

  private choose = (entry: SuggestionItem) => {
    // The phone's keyboard goes, so that there is room for the card.
    this.input.current!.blur();
    entry.locateObj?.handleSelect?.({}, { item: entry });
    this.props.selectSearchItem(entry);
  };

  /** Enter takes the suggestion that is what was typed. Where none is, the first one comes closest, and the user hears of it. */
  private chooseFor(typed: string): void {
    const { lines } = this;
    const meant = lines.find((entry) => !isGuess(typed, { text: textOf(entry) }));
    this.choose(meant ?? lines[0]);
    if (!meant) tellGuess(typed, textOf(lines[0]));
  }

  /** What Enter and the search button do. */
  private takeSuggestion(): void {
    const { lines } = this;
    if (!lines.length || this.props.apnFilter) return;
    const chosen = lines[this.state.active];
    if (chosen) this.choose(chosen);
    else this.chooseFor(this.input.current!.value);
  }

  private takeClick = ({ target }: MouseEvent) => {
    if ((target as Element).closest('#search-bar-button')) this.takeSuggestion();
  };

  /** Like the clicks, it is heard above the box: whoever listens to that itself still finds there what was typed. */
  private takeKey = (event: KeyboardEvent) => {
    const { lines } = this;
    if (event.target !== this.input.current || event.isComposing || !lines.length) return;
    const { active } = this.state;
    if (event.key === 'Enter' || event.keyCode === 13) {
      this.takeSuggestion();
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault();
      const step = event.key === 'ArrowDown' ? 1 : -1;
      const next = active < 0 && step < 0 ? lines.length - 1 : (active + step + lines.length) % lines.length;
      this.setState({ active: next }, () => this.line(next)?.scrollIntoView({ block: 'nearest' }));
    } else if (event.key === 'Escape' && !this.list.current!.classList.contains('is-collapsed')) {
      // The first time only the list goes, and not the text; Enter then searches for what was typed.
      event.preventDefault();
      this.props.enableSearch();
    }
  };

  private line(position: number): Element | undefined {
    return this.list.current!.querySelectorAll('li')[position];
  }

  private clear = () => {
    const input = this.input.current!;
    input.value = '';
    // Whoever listens to the box sees it as if the text had been deleted by hand.
    input.dispatchEvent(new Event('input', { bubbles: true }));
    this.props.disableSearch();
  };

  render({ apnFilter = false, addressFilter = true, setFilter }: SearchToolbarProps) {
    const { lines, note } = this;
    const { active } = this.state;
    const request = apnFilter ? 'Enter APN' : 'Enter Address';
    const count = lines.length === 1 ? '1 suggestion' : `${lines.length} suggestions`;
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the search box inside
      <div class="search-toolbar" onKeyDown={this.takeKey} onClick={this.takeClick}>
        <div class="search-row">
          <MenuButton />
          <label class="search-field">
            <input
              id={SEARCH_BOX_ID}
              ref={this.input}
              type="search"
              name="search"
              placeholder={request}
              aria-label={request}
              autocomplete="off"
              autocorrect="off"
              spellcheck={false}
              enterkeyhint="search"
              {...BOX_WITH_LIST}
              aria-activedescendant={lines[active] && `${LIST_ID}-${active}`}
              onFocus={this.enter}
              onClick={this.touchField}
            />
            <i class="fa fa-caret-down" aria-hidden="true" />
            <i class="fa fa-times" aria-hidden="true" onMouseDown={keepFocus} onClick={this.clear} />
          </label>
          <button
            type="button"
            id="search-bar-button"
            class="icon-button"
            aria-label="Search"
            onMouseDown={keepFocus}
          >
            <i class="fa fa-search" aria-hidden="true" />
          </button>
        </div>
        <ul
          class="search-filter"
          // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
          role="radiogroup"
          aria-label="Search for"
        >
          <Filter {...FILTERS[0]} isChosen={addressFilter} choose={setFilter} />
          <Filter {...FILTERS[1]} isChosen={apnFilter} choose={setFilter} />
        </ul>
        <section id="locateList" ref={this.list}>
          <ul
            id={LIST_ID}
            // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: the lists of the page are such elements
            role="listbox"
            aria-label="Suggestions"
          >
            {lines.map((entry, i) => (
              <Line
                key={`${entry.row?._QEL_ID}/${entry.value}`}
                id={`${LIST_ID}-${i}`}
                entry={entry}
                isActive={i === active}
                choose={this.choose}
              />
            ))}
          </ul>
          {note && <p role="status">{note}</p>}
        </section>
        <p class="only-read-out" role="status">
          {lines.length > 0 && count}
        </p>
        {/* The search itself writes into it. */}
        <p class="search-news only-read-out" role="status" />
      </div>
    );
  }
}

export const SearchToolbarContainer = connected(SearchToolbar, 'QEL.OVV.SearchToolbar', (dispatch) => ({
  selectSearchItem: (item: SuggestionItem) => dispatch(select(item)),
  disableSearch: () => dispatch(disableSearch()),
  enableSearch: () => dispatch(enableSearch()),
  setFilter: (choice: Partial<SearchToolbarState>) => dispatch(setFilter(choice)),
}));
