import { publish, publishAll } from '../foundation/names/names.ts';
import { addressLocate } from './commands/address-locate.ts';
import { contextQuery } from './commands/context-query.ts';
import { fieldValueLocate, keywordQuery } from './commands/keyword-query.ts';
import { OwnerLocate } from './commands/owner-locate.ts';
import { Locate } from './dispatcher.ts';
import { VantuList, VantuLocateItem } from './record-list.ts';
import { getBoundsForDisplayResults } from './result-bounds.ts';
import { VantuLocateUI } from './search-box.ts';
import { ContactAutocomplete } from './suggestions/contact-source.ts';
import { VantuAutocomplete } from './suggestions/manager.ts';
import { ProximityAddressAutocomplete } from './suggestions/proximity-source.ts';
import { AddressAutocomplete } from './suggestions/template-source.ts';

// The class is also the place where the others are found, so it comes first.
publish('Qel.Toolkit.Locate', Locate);
publishAll('Qel.Toolkit.Locate', {
  Generic: fieldValueLocate,
  GetBoundsForDisplayResults: getBoundsForDisplayResults,
});
publishAll('Qel.Toolkit.Commands.Locate', { Address: addressLocate, Query: keywordQuery });
publish('Qel.MXD.Locate.OwnerLocate', OwnerLocate);
publishAll('Qel.Toolkit.UI.Locate', {
  AddressAutocomplete,
  ContactAutocomplete,
  ProximityAddressAutocomplete,
  VantuAutocomplete,
});
publish('Qel.Util.Query.ContextQuery', contextQuery);
publish('Qel.Toolkit.UI.VantuLocateUI', VantuLocateUI);
publishAll('Qel.Cookbook', { VantuList, VantuLocateItem });
