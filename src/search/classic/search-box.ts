/*
 * Links a page's own text box, buttons and dialog to a search that runs elsewhere. What the user
 * types leaves as a `locateRequested` event, and the search reports back through the
 * `handlelocate...` methods. Loading the searches has to come first, since it fills the keyword
 * menu, creates the suggestions and sets `editEnabled`, which is later copied onto the results. A
 * completed search then leads to a list to choose from, a direct display or a notice. Results on
 * parcels take one more request before they are displayed, and `displayComplete` reports what was
 * shown.
 */
import { createCommand } from '../../commands/base/create-command.ts';
import { tellMissingCommand } from '../../commands/toolbar/missing-command.ts';
import { listOf, type ServerJSON } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { NamedEvents } from '../../foundation/events/named-callbacks.ts';
import {
  ApplicationObjectNames,
  ApplicationObjects,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { DialogButton } from '../../platform/widgets/dialog.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import type { SFLResourceReference } from '../../streaming/reference/sfl-resource-reference.ts';
import { MenuBalloon } from '../../surfaces/balloon-menu/menu-balloon.ts';
import { followNewest } from '../newest-question.ts';
import type { LocateOutcome, LocateResult, LocateTable, SearchBoxEvents } from '../types.ts';
import { showWaiting } from '../waiting.ts';
import { displayResult } from './display-result.ts';
import { ResultDialog } from './result-dialog.ts';
import { Autocomplete, type SuggestionSetup } from './suggestion-list.ts';

const names = ApplicationObjectNames;
const DEFAULT_TEXT = 'Find a location';
const EDIT_LOCATION = 'Qel.Toolkit.Commands.EditLocation';
/** Pixels, so that titles and descriptions stand beside each other. */
const MENU_WIDTH = 320;

interface SearchBoxParameters {
  mapName: string;
  setup?: SuggestionSetup;
  surface?: unknown;
  /** Another name for `surface`. */
  Surface?: unknown;
  [setting: string]: unknown;
}

/**
 * A search box for a page that has plain elements for it: a text box with a button, a menu of the searches by keyword, a
 * dialog of results, and suggestions. Other classes are published below this one's name.
 */
export class ClassicSearchBox extends NamedEvents<SearchBoxEvents> {
  readonly setup: SuggestionSetup | undefined;
  /** The summary of a result is on the screen. */
  readonly displayComplete = new QelEvent<unknown>();
  private readonly params: SearchBoxParameters;
  private readonly registry: ObjectRegistry;
  private readonly box: HTMLInputElement;
  private readonly results: ResultDialog;
  private readonly menu: MenuBalloon;
  private editEnabled = false;
  private suggestions: Autocomplete | undefined;

  constructor(
    locateBoxId: string,
    locateBoxButtonId: string,
    resultSelectorId: string,
    locateSelectorButtonId: string,
    params: SearchBoxParameters = {} as SearchBoxParameters,
  ) {
    super('locateRequested');
    this.params = params;
    // Only an undefined `surface` gives way to the other name, so an explicit null stays. The
    // caller's own object is changed here, and `params` keeps pointing to it.
    if (params.surface === undefined && params.Surface !== undefined) params.surface = params.Surface;
    this.setup = params.setup;
    this.registry = ApplicationObjects[params.mapName];
    // The method is passed on as a bare function when the suggestions are made. Unbound, it would
    // lose `this` and could reach neither the dialog nor the registry.
    this.handlelocatecompleted = this.handlelocatecompleted.bind(this);
    this.results = new ResultDialog(resultSelectorId);
    this.menu = new MenuBalloon({
      surface: document.getElementById(locateSelectorButtonId),
      positions: 'bottom',
      isTable: true,
      headers: ['Title', 'Description'],
      width: MENU_WIDTH,
      selectCallback: (data) => this.takeKeyword((data as { keyword?: string }).keyword),
    });
    for (const id of [locateSelectorButtonId, locateBoxButtonId]) {
      document.getElementById(id)?.classList.add('button');
    }
    this.box = document.getElementById(locateBoxId) as HTMLInputElement;
    this.box.classList.add('locate-box');
    this.box.addEventListener('focus', () => {
      scrollTo(0, 0);
      // The hint is an ordinary value of the box, so it must go before the user types. The
      // comparison is exact, and any other text survives the focus.
      if (this.box.value === DEFAULT_TEXT) this.box.value = '';
    });
    this.box.addEventListener('keypress', (event) => {
      if (event.key === 'Enter' && document.activeElement === this.box && !this.isPickAhead()) this.request();
    });
    // Browsers that know this event raise it on a search field for Enter and also when the field
    // is cleared, so the handler can't assume that there is text.
    this.box.addEventListener('search', (event) => {
      event.preventDefault();
      event.stopPropagation();
      this.pickFirst();
    });
    document.getElementById(locateBoxButtonId)?.addEventListener('click', () => this.request());
  }

  // What the user does.

  private request(): void {
    // The phone's keyboard goes, so that there is room for what is found.
    this.box.blur();
    this.notify('locateRequested', { userInput: this.box.value.trim() });
  }

  /** Writes the keyword in front of what was typed behind another one. */
  private takeKeyword(keyword?: string): void {
    // With "addr:12 Oak" in the box, the keyword "parcel" gives "parcel:12 Oak", and no keyword
    // gives "12 Oak". Only the part between the first and second colon is kept, so a text without
    // a colon leaves just "parcel:".
    const typed = this.box.value === DEFAULT_TEXT ? '' : this.box.value;
    const kept = typed.split(':')[1] ?? '';
    this.box.value = keyword ? `${keyword}:${kept}` : kept;
    const end = this.box.value.length;
    this.box.focus();
    this.box.setSelectionRange(end, end);
  }

  /**
   * Whether Enter in this box also raises "search", which hands over the first suggestion. The text isn't searched for as
   * well then: of two answers the last would win.
   */
  private isPickAhead(): boolean {
    // The type alone isn't enough: a browser without this event would never call `pickFirst`, and
    // Enter would then do nothing. There the ordinary request has to go out.
    const raisesSearch = this.box.type === 'search' && 'onsearch' in this.box;
    return (
      raisesSearch &&
      typeof this.setup?.Callback === 'function' &&
      Boolean(this.suggestions?.getSearchList()?.length)
    );
  }

  private pickFirst(): void {
    // The callback is called even if there are no suggestions yet, and gets undefined then. It
    // must accept that as "nothing chosen".
    const callback = this.setup?.Callback;
    if (typeof callback !== 'function') {
      error('Invalid callback');
      return;
    }
    if (!this.suggestions) debug('AutoComplete is not ready.');
    // Clearing the box raises the event too, and chooses nothing.
    callback(this.box.value ? this.suggestions?.getSearchList()?.[0] : undefined);
    this.suggestions?.close();
  }

  // What the search tells.

  handlelocatesloaded({ locates, editEnabled }: { locates: LocateTable; editEnabled: boolean }): void {
    this.editEnabled = editEnabled;
    this.menu.clear();
    // For the keyword "addr;Address", the row with the key "address" writes "Address". Only the
    // keyword's side is lower-cased, so a key with capitals finds no match and its row gets the
    // whole text "addr;Address".
    for (const [key, { title, description, keyword }] of Object.entries(locates)) {
      // Of a search with several keywords, each row writes its own.
      const own = keyword?.split(';').find((each) => each.toLowerCase() === key) ?? keyword;
      this.menu.addItem({
        text: [title ?? '', description ?? ''],
        data: { keyword: own },
      });
    }
    this.menu.init();
    const { setup } = this;
    // Without a setup, or with an empty `Type`, the plain suggestions are made. A setup whose
    // `Type` isn't a text makes none, and the menu, filled above, works all the same.
    if (setup && typeof setup.Type !== 'string') return;
    // The sources get the handler that also ends a search, so a chosen suggestion can pass through
    // the same steps as a searched text.
    const given = [this.params.mapName, this.box, locates, this.handlelocatecompleted] as const;
    this.suggestions = setup?.Type ? new Autocomplete(...given, setup) : new Autocomplete(...given);
  }

  handlelocatestarted(): void {
    this.results.close();
    this.results.showWaiting(`${this.registry.getObjectByName(names.APP_LOCATION)}/Images/ajax-loader.gif`);
  }

  handlelocatecancelled(): void {
    this.results.close();
  }

  handlelocatecompleted({ error: hasFailed, results = [] }: LocateOutcome): void {
    // A failure is decided before the results are looked at, so results that come along with it
    // are ignored. An outcome with neither field counts as nothing found.
    if (hasFailed) {
      this.results.show(
        'Results',
        'There was a problem contacting the locate service, please try again later.',
      );
      return;
    }
    this.results.close();
    if (results.length > 1) this.offer(results);
    else if (results.length === 1) this.take(results[0]);
    else this.tellNothingFound();
  }

  private offer(results: LocateResult[]): void {
    // Each result gives two nodes, its button and a line break, which `flatMap` puts into one flat
    // list for the dialog. The flag for editing is read at the click, so it has the value of that
    // moment.
    const links = results.flatMap((result) => {
      const link = document.createElement('button');
      link.type = 'button';
      link.className = 'Link';
      link.textContent = result.label ?? '';
      link.addEventListener('click', () => {
        this.results.close();
        result.editEnabled = this.editEnabled;
        if (isShownThroughParcel(result))
          this.checkParcel(result, '_QEL_ID, _DESCRIPTOR,ASSOCIATE_PARCEL_COUNT');
        else this.display(result);
      });
      return [link, document.createElement('br')];
    });
    const question = 'More than one result was returned. Please select the result you were looking for.';
    this.results.show('Results', [new Text(question), document.createElement('hr'), ...links]);
  }

  private take(result: LocateResult): void {
    // On equal names the box's parameters win over the result's, because they are spread last. A
    // parcel leaves before the pushpin is set, and its display waits for the answer about its
    // address.
    result.editEnabled = this.editEnabled;
    // A new object: results share theirs with the configuration.
    result.params = { ...result.params, ...this.params };
    if (isShownThroughParcel(result)) {
      this.checkParcel(result, '_QEL_ID,_DESCRIPTOR,ASSOCIATE_PARCEL_COUNT');
      return;
    }
    this.setPushpin(result);
    this.display(result);
  }

  private setPushpin({ geometry }: LocateResult): void {
    const layer = this.registry.getObjectByName(names.PUSHPIN_LAYER);
    // Only the layer's first resource reference is used. A map without this layer, or a layer
    // without a data manager, gets no pin, and the result is still displayed by the caller.
    const [reference] = (layer?.getResourceReferences() ?? []) as SFLResourceReference[];
    const manager = reference?.getDataManager();
    if (!layer || !manager) return;
    const place = (typeof geometry === 'string' ? readWkt(geometry) : geometry) ?? undefined;
    // The old pin goes first: each one is recorded under the same fixed `_QEL_ID`, and the layer
    // is to show the latest place alone. The refresh comes last, when the new record is in.
    manager.clearCache();
    manager.addRecordCA({
      GEOMETRY: place,
      _GEO_TYPE: 1,
      _X_COORD: place?.x,
      _Y_COORD: place?.y,
      _QEL_ID: '12345',
    });
    layer.refresh();
  }

  /** Several parcels at one address are shown through the address, a single one by itself. */
  private checkParcel(result: LocateResult, fields: string): void {
    // Taken before the request goes out, so that `finish` can tell whether this question still
    // counts. If it doesn't, neither the waiting mark nor the display is touched. A failed request
    // ends in `finish` too, and the result is then shown as it came.
    const isNewest = followNewest();
    // Results that get here must carry a record with a key field, as the request is built from
    // both.
    const record = result.record!;
    const keyname = record.getKeyField()!;
    const finish = () => {
      if (!isNewest()) return;
      showWaiting(this.box, false);
      this.display(result);
    };
    const take = (answer: ServerJSON) => {
      const results = answer?.Response?.Results;
      // A total of "0" means no row, whatever else the answer holds. A missing total becomes NaN,
      // which isn't 0, so the rows are read all the same.
      const [row] = Number(results?.totalRecords) === 0 ? [] : listOf(results?.Data?.Row);
      for (const field of ['_QEL_ID', '_DESCRIPTOR']) if (row?.[field]) record.val(field, row[field]);
      // A count of "1" drops the transform record, and the parcel is shown by itself; "3" keeps
      // it. A missing count gives NaN, which isn't below 2, so the address is kept as well.
      if (Number.parseFloat(row?.ASSOCIATE_PARCEL_COUNT) < 2) result.transformRecord = undefined;
      finish();
    };
    showWaiting(this.box, true);
    // The connection that found the result comes first; the map's own serves for results that name
    // none.
    const id = result.connectionId || this.registry.getObjectByName(names.CONNECTION_ID);
    const request = {
      datasource: record.getResourceName(),
      keyname,
      keyvalue: record.val(keyname),
      fields,
      maxRecords: '1',
    };
    connectionOf(record.getResourceName(), id)?.getJson('getbykey.aspx', request, take, finish);
  }

  private display(result: LocateResult): void {
    displayResult(result, (shown) => this.displayComplete._notify(shown));
  }

  private tellNothingFound(): void {
    const addLocation: DialogButton = {
      label: 'Add This Location',
      // The layer names and the connection are looked up when the button is pressed, not when the
      // dialog opens, so later changes in the registry count.
      onPress: () => {
        const params = {
          DbLayerName: this.registry.getObjectByName('customAddressLayer'),
          PublishedLayerName: this.registry.getObjectByName('publishedCustomAddressLayer'),
          ConnectionId: this.registry.getObjectByName(names.CONNECTION_ID),
          balloonDiv: 'balloonDivId',
        };
        const command = createCommand(EDIT_LOCATION, params);
        if (command) command.exec(null, null);
        else tellMissingCommand(addLocation.label);
      },
    };
    this.results.show('Results', 'No results were found.', this.editEnabled ? [addLocation] : []);
  }
}

function isShownThroughParcel({ resource, transformRecord }: LocateResult): boolean {
  // The case is ignored because a single result carries the source's name as the service wrote it,
  // while results of a list have it in lower case.
  return resource?.toLowerCase() === 'parcels' && Boolean(transformRecord);
}
