/*
 * Registers the search classes, commands and helper functions under dotted names, so that code and
 * configuration can reach them by text instead of by import. It exports nothing: importing it is
 * enough to run the registrations, from top to bottom.
 */
import { publish, publishAll } from '../foundation/names/names.ts';
import { displayResult } from './classic/display-result.ts';
import { ClassicSearchBox } from './classic/search-box.ts';
import { Autocomplete } from './classic/suggestion-list.ts';
import { ProximityAutocomplete } from './classic/suggestion-service.ts';
import { addressLocate } from './commands/address-locate.ts';
import { contextQuery } from './commands/context-query.ts';
import { fieldValueLocate, keywordQuery } from './commands/keyword-query.ts';
import { OwnerLocate } from './commands/owner-locate.ts';
import { Locate } from './dispatcher.ts';
import { VantuList, VantuLocateItem } from './record-list.ts';
import { getBoundsForDisplayResults } from './result-bounds.ts';
import { VantuLocateUI } from './search-bar-link.ts';
import { ContactAutocomplete } from './suggestions/contact-source.ts';
import { VantuAutocomplete } from './suggestions/manager.ts';
import { ProximityAddressAutocomplete } from './suggestions/proximity-source.ts';
import { AddressAutocomplete } from './suggestions/template-source.ts';

// Two classes are also the places where others are found, so they come first.
publish('Qel.Toolkit.Locate', Locate);
publishAll('Qel.Toolkit.Locate', {
  DisplayResult: displayResult,
  Generic: fieldValueLocate,
  GetBoundsForDisplayResults: getBoundsForDisplayResults,
});
// The same function as Qel.Toolkit.Locate.DisplayResult, reachable under a second name.
publish('Qel.Locate.displayResult', displayResult);
// The dispatcher calls these same two objects directly, Address for plain text and Query for
// keywords with a service.
publishAll('Qel.Toolkit.Commands.Locate', { Address: addressLocate, Query: keywordQuery });
publish('Qel.MXD.Locate.OwnerLocate', OwnerLocate);
publish('Qel.Toolkit.UI.Locate', ClassicSearchBox);
// The shorthand keys are the published names, so renaming one of these imports would also change
// the name under which it is found.
publishAll('Qel.Toolkit.UI.Locate', {
  AddressAutocomplete,
  Autocomplete,
  ContactAutocomplete,
  ProximityAddressAutocomplete,
  ProximityAutocomplete,
  VantuAutocomplete,
});
publish('Qel.Util.Query.ContextQuery', contextQuery);
publish('Qel.Toolkit.UI.VantuLocateUI', VantuLocateUI);
publishAll('Qel.Cookbook', { VantuList, VantuLocateItem });
