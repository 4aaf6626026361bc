import { deselectFeature } from '../cards/tapped-card.ts';
import { NamedEvents } from '../foundation/events/named-callbacks.ts';
import { ApplicationObjectNames, appRegistry } from '../foundation/registries/application-objects.ts';
import { getConnectionObject } from '../foundation/registries/connections.ts';
import { dispatch, StoreManager } from '../foundation/store/store-manager.ts';
import { error } from '../foundation/util/log.ts';
import { Point } from '../geometry/point.ts';
import { readWkt } from '../geometry/texts/wkt.ts';
import { autoPanning } from '../map/facade/device-position.ts';
import { hiliteFeature } from '../map/selection/highlight.ts';
import { zoomToLocation } from '../map/selection/zoom.ts';
import type { Record as DataRecord } from '../records/record.ts';
import { RecordSet } from '../records/record-set.ts';
import { withSessionNames } from '../records/resource-names.ts';
import { show } from '../state/branches/detail-panel.ts';
import {
  enableSearch,
  type SearchToolbarState,
  type SuggestionItem,
  setAutocompleteResult,
} from '../state/branches/search-toolbar.ts';
import { whenOtherWorkBegins } from '../state/other-work.ts';
import { completeRecord } from './located-record.ts';
import { askNewest, followNewest } from './newest-question.ts';
import { endNotices, NO_SUCH_ADDRESS, NO_SUGGESTIONS, tellFailure } from './notices.ts';
import { isSearchingParcelNumbers } from './search-filter.ts';
import type { LocateOutcome, LocateResult, SearchBoxEvents } from './types.ts';
import { readOut, showWaiting } from './waiting.ts';

interface FoundRecord {
  record: DataRecord;
  recordType: string | undefined;
}

/** Joins the search bar and the search: what is entered becomes a request, what is found moves the map and opens a card. */
export class VantuLocateUI extends NamedEvents<SearchBoxEvents> {
  readonly params = { locateBoxId: '', locateButtonId: '' };
  editEnabled = false;
  private readonly genericName: string = ApplicationObjectNames.GENERIC_LOCATE_RESOURCE_NAME ?? '';
  private readonly searchBox: HTMLInputElement | null;
  /** The text that the shown suggestions were made for; none for other lists. */
  private suggestedFor: string | null = null;
  /** Whether somebody is still typing, so that suggestions are of use. */
  private isTyping = true;

  constructor(given: { locateBoxId?: string; locateButtonId?: string } = {}) {
    super('locateRequested', 'autocompleteloaded');
    Object.assign(this.params, given);
    this.handlelocatesloaded = this.handlelocatesloaded.bind(this);
    this.handlelocatecompleted = this.handlelocatecompleted.bind(this);
    this.searchBox = document.getElementById(this.params.locateBoxId) as HTMLInputElement | null;
    this.searchBox?.addEventListener('keydown', (event) => this.takeKey(event));
    this.searchBox?.addEventListener('input', () => {
      this.isTyping = true;
      this.forgetQuestion();
      this.dropOtherSuggestions();
    });
    this.searchBox?.addEventListener('focus', () => {
      this.isTyping = true;
      endNotices();
      deselectFeature();
    });
    // A late answer must not replace the card that somebody has opened meanwhile.
    const leave = () => {
      this.isTyping = false;
      this.forgetQuestion();
    };
    StoreManager.subscribe('QEL.OVV.DetailPanel.recordSet', (recordSet) => {
      if (recordSet) leave();
    });
    whenOtherWorkBegins(leave);
    document.getElementById(this.params.locateButtonId)?.addEventListener('click', () => {
      // Who taps twice doesn't mean the first line of the list that the search has brought.
      if (this.suggestedFor === null) dispatch(enableSearch());
      this.enter();
    });
  }

  /** Whatever is still on its way belongs to a text that is no longer wanted. */
  private forgetQuestion(): void {
    askNewest();
    showWaiting(this.searchBox, false);
  }

  // From the search bar to the search.

  private takeKey(event: KeyboardEvent): void {
    const isEnter = event.key === 'Enter' || event.keyCode === 13;
    if (!isEnter || event.isComposing || document.activeElement !== this.searchBox) return;
    this.enter();
  }

  /** The search bar's own handler comes after this one, and puts the chosen suggestion's text into the box. */
  private enter(): void {
    const isSuggestionTaken = this.isSuggestionTaken();
    this.request();
    // The suggestion that is taken next stands, whichever is answered last.
    if (isSuggestionTaken) askNewest();
    deselectFeature();
    // The phone's keyboard goes, so that there is room for what is found.
    this.searchBox?.blur();
  }

  /** Whether the search bar answers with a suggestion. */
  private isSuggestionTaken(): boolean {
    const state: SearchToolbarState | null = StoreManager.get('QEL.OVV.SearchToolbar');
    if (!state?.isSearching || !state.recordArray.length || isSearchingParcelNumbers()) return false;
    if (this.suggestedFor !== null && this.suggestedFor !== this.text) {
      // They were made for less than what is in the box now.
      dispatch(enableSearch());
      return false;
    }
    return typeof state.recordArray[0].locateObj?.handleSelect === 'function';
  }

  /** Suggestions stay while their text grows or shrinks. For another text they say nothing, and too short a one gets none. */
  private dropOtherSuggestions(): void {
    const { text, suggestedFor } = this;
    if (suggestedFor === null || (text && (text.startsWith(suggestedFor) || suggestedFor.startsWith(text))))
      return;
    this.suggestedFor = null;
    dispatch(enableSearch());
  }

  private get text(): string {
    return this.searchBox?.value.trim() ?? '';
  }

  private request(): void {
    this.isTyping = false;
    const { note }: SearchToolbarState = StoreManager.get('QEL.OVV.SearchToolbar') ?? { recordArray: [] };
    if (note) dispatch(enableSearch());
    const userInput = isSearchingParcelNumbers() ? `APN: ${this.text}` : this.text;
    this.notify('locateRequested', { userInput });
  }

  // From the search to the search bar.

  handlelocatesloaded({ editEnabled }: { editEnabled: boolean }): void {
    this.editEnabled = editEnabled;
  }

  handleautocompletestarted(): void {
    showWaiting(this.searchBox, true);
  }

  handleautocompleteloaded(
    results?: Record<string, SuggestionItem> | SuggestionItem[] | null,
    isUnanswered = false,
  ): void {
    if (!results || !this.isTyping) return;
    showWaiting(this.searchBox, false);
    this.suggestedFor = this.text;
    const suggestions = Object.values(results);
    // What begins with a keyword is no address.
    const isNoteWanted = suggestions.length === 0 && !this.text.includes(':');
    const note = isUnanswered ? NO_SUGGESTIONS : NO_SUCH_ADDRESS;
    dispatch(setAutocompleteResult(suggestions, isNoteWanted ? note : undefined));
  }

  handlequerylocatesloaded(entries: unknown): void {
    this.suggestedFor = null;
    dispatch(setAutocompleteResult(Array.isArray(entries) ? (entries as SuggestionItem[]) : []));
  }

  handlelocatestarted(): void {
    showWaiting(this.searchBox, true);
  }

  handlelocatecancelled({ isOvertaken }: LocateOutcome = {}): void {
    if (!isOvertaken) showWaiting(this.searchBox, false);
  }

  // From the search to the map.

  handlelocatecompleted({ error: hasFailed, results, isOvertaken }: LocateOutcome): void {
    if (isOvertaken) return;
    showWaiting(this.searchBox, false);
    if (hasFailed || !Array.isArray(results)) return;
    deselectFeature();
    const [result] = results;
    if (!result) return;
    result.editEnabled = this.editEnabled;
    this.analyzeRecordObject(result, ({ record }) => this.showRecord(record, result));
  }

  private showRecord(record: DataRecord, { connectionId, label, row }: LocateResult): void {
    const recordSet = new RecordSet(['_QEL_ID']);
    recordSet.setRecord(record);
    autoPanning.deactivate();
    const geometry = record.val('GEOMETRY');
    if (geometry instanceof Point) zoomToLocation(geometry);
    else hiliteFeature(recordSet, Boolean(geometry));
    const isLoaded = record.getResourceName() === this.genericName;
    dispatch(show(recordSet, connectionId, { isLoaded }));
    // What was found may not be what was typed.
    const found = label || row?.ADDRESS || record.val('APN') || this.text;
    readOut(this.searchBox, `The card of ${found} is open.`);
  }

  /** Builds the record of a located item: a parcel as the data service has it, anything else from what was found. */
  analyzeRecordObject(result: LocateResult, callback?: (found: FoundRecord) => void): void {
    if (typeof callback !== 'function') return;
    const recordType = result.resource;
    // Without a search file nobody says by which key a parcel is known.
    if (recordType?.toLowerCase() !== 'parcels' || !result.record?.getKeyField()) {
      callback({ record: recordOfLayer(result) ?? this.constructGenericRecord(result), recordType });
      return;
    }
    const isNewest = followNewest();
    showWaiting(this.searchBox, true);
    const finish = (record: DataRecord) => {
      if (!isNewest()) return;
      showWaiting(this.searchBox, false);
      callback({ record, recordType });
    };
    completeRecord(result.record, result.connectionId, finish, (failure) => {
      if (!isNewest()) return;
      showWaiting(this.searchBox, false);
      error('Cannot get the record');
      tellFailure(failure);
    });
  }

  constructGenericRecord(result: LocateResult): DataRecord {
    const record = result.record!.clone();
    if (!record.val('GEOMETRY')) record.val('GEOMETRY', readWkt(result.geometry));
    if (!record.val('DESCRIPTION')) record.val('DESCRIPTION', result.row?.ADDRESS || 'Location');
    if (!result.transformRecord) record.setResourceName(this.genericName);
    return record;
  }
}

/** What a layer of the map shows gets the card that a tap on it opens, however it was found. Null for anything else. */
function recordOfLayer({ record: found, row, geometry, transformRecord, connectionId }: LocateResult) {
  const id = found?.val('_QEL_ID') ?? row?._QEL_ID;
  const registry = appRegistry();
  if (!found || !id || transformRecord || !registry) return null;
  const connection = getConnectionObject(
    connectionId || registry.getObjectByName(ApplicationObjectNames.CONNECTION_ID),
  );
  const wanted = withSessionNames(found.getResourceName() ?? '', connection).toLowerCase();
  const layers = registry.getObjectByName(ApplicationObjectNames.MAP)?.qelLayers ?? [];
  const resourceName = layers
    .flatMap((layer) => layer.getResourceReferences())
    .map((reference) => reference.getDataResourceName())
    .find((name) => name.toLowerCase() === wanted);
  if (!resourceName) return null;
  const record = found.clone();
  record.setResourceName(resourceName);
  record.setKeyField('_QEL_ID');
  record.val('_QEL_ID', id);
  if (!record.val('GEOMETRY')) record.val('GEOMETRY', readWkt(geometry));
  return record;
}
