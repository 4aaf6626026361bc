/*
 * Makes the search box, the dispatcher, the suggestions and the list search, joins them by their
 * events, and puts the box, the list search and a pushpin layer into the registry. The parts are
 * made first because the binders and callbacks hold the objects themselves. The list search has no
 * binder: it reaches the box through two plain callbacks, one for a chosen result and one for a
 * changed list.
 */
import { Binder } from '../../foundation/events/binder.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { addressLocate } from '../../search/commands/address-locate.ts';
import { keywordQuery } from '../../search/commands/keyword-query.ts';
import { Locate } from '../../search/dispatcher.ts';
import { VantuList } from '../../search/record-list.ts';
import { VantuLocateUI } from '../../search/search-bar-link.ts';
import { VantuAutocomplete } from '../../search/suggestions/manager.ts';
import { StreamingFeatureLayer } from '../../streaming/layer/streaming-feature-layer.ts';

/** Ids of the search bar's elements. */
export interface LocateParameters {
  locateBoxId?: string;
  locateButtonId?: string;
}

/** The search wired together: what each part raises, the others handle. */
export function setupLocate(applicationObjects: ObjectRegistry, given: LocateParameters = {}): void {
  // An id that is left out keeps its default, but one given as undefined replaces it, since the
  // spread copies the key all the same.
  const params = { locateBoxId: '', locateButtonId: '', ...given };
  const names = ApplicationObjectNames;
  const searchBox = new VantuLocateUI(params);
  const dispatcher = new Locate({ mapName: applicationObjects.getObjectByName(names.MAP_NAME)! });
  const suggestions = new VantuAutocomplete(params);
  const listSearch = new VantuList(params, (result) => searchBox.handlelocatecompleted(result));

  new Binder(
    dispatcher,
    searchBox,
    ['locatesLoaded', 'locateStarted', 'locateCancelled'],
    ['locateRequested'],
  );
  // These two are imported, not made here, so a second call of setupLocate would bind the same
  // objects to another box.
  for (const locate of [keywordQuery, addressLocate])
    new Binder(locate, searchBox, ['locateStarted', 'locateCompleted'], []);
  new Binder(dispatcher, suggestions, ['locatesLoaded'], []);
  new Binder(suggestions, searchBox, ['autocompleteStarted', 'autocompleteLoaded', 'locateCompleted'], []);
  listSearch.listChanged.addCallback((list: unknown) => {
    if (Array.isArray(list)) searchBox.handlequerylocatesloaded(list);
  });

  applicationObjects.addObject(names.LOCATE_UI, searchBox);
  applicationObjects.addObject(names.LIST_OBJECT, listSearch);
  // It comes onto the map with the first composition.
  const pushpins = new StreamingFeatureLayer('PushpinLayer', 'MX');
  // With showInLegend false, setupLegend passes over the layer when it comes onto the map. With
  // isSerialized false, setupAppLayers leaves the metadata of its resources for spare time.
  Object.assign(pushpins, {
    zIndex: 999,
    renderGroup: 1,
    isSerialized: false,
    showInLegend: false,
    isAboveLabels: () => true,
  });
  applicationObjects.addObject(names.PUSHPIN_LAYER, pushpins);
}
