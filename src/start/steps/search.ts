import { resolveName } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';

/** Ids of the search bar's elements. */
export interface LocateParameters {
  locateBoxId?: string;
  locateButtonId?: string;
}

/** The search wired together: what each part raises, the others handle. */
export function setupLocate(applicationObjects: ObjectRegistry, given: LocateParameters = {}): void {
  const params = { locateBoxId: '', locateButtonId: '', ...given };
  const SearchBox = resolveName('Qel.Toolkit.UI.VantuLocateUI');
  const Dispatcher = resolveName('Qel.Toolkit.Locate');
  const Suggestions = resolveName('Qel.Toolkit.UI.Locate.VantuAutocomplete');
  const ListSearch = resolveName('Qel.Cookbook.VantuList');
  const commands = resolveName('Qel.Toolkit.Commands.Locate');
  if (!SearchBox || !Dispatcher || !Suggestions || !ListSearch || !commands) {
    error('Missing Locate package');
    return;
  }
  const Binder = resolveName('Qel.Toolkit.UI.Binder');
  const StreamingFeatureLayer = resolveName('Qel.Layer.StreamingFeatureLayer')!;
  const names = ApplicationObjectNames;

  const searchBox = new SearchBox(params);
  const dispatcher = new Dispatcher({ mapName: applicationObjects.getObjectByName(names.MAP_NAME) });
  const suggestions = new Suggestions(params);
  const listSearch = new ListSearch(params, (result) => searchBox.handlelocatecompleted(result));

  new Binder(dispatcher, searchBox, ['locatesLoaded'], ['locateRequested']);
  for (const locate of [commands.Query, commands.Address])
    new Binder(locate, searchBox, ['locateStarted', 'locateCompleted'], []);
  new Binder(dispatcher, suggestions, ['locatesLoaded'], []);
  new Binder(suggestions, searchBox, ['autocompleteLoaded', 'locateCompleted'], []);
  listSearch.listChanged.addCallback((list: unknown) => {
    if (Array.isArray(list)) searchBox.handlequerylocatesloaded(list);
  });

  applicationObjects.addObject(names.LOCATE_UI, searchBox);
  applicationObjects.addObject(names.LIST_OBJECT, listSearch);
  // It comes onto the map with the first composition.
  const pushpins = new StreamingFeatureLayer('PushpinLayer', 'MX');
  Object.assign(pushpins, { zIndex: 999, renderGroup: 1, isSerialized: false, showInLegend: false });
  applicationObjects.addObject(names.PUSHPIN_LAYER, pushpins);
}
