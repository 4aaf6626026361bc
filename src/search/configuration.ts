/*
 * Reads XML search files into a table that leads from a keyword to its search. For each search the
 * free keywords are worked out first, then one entry is built and stored under all of them. An
 * address search goes under a fixed keyword and keeps its services by source, while other searches
 * have one main service and perhaps a second one for data. The caller's defaults are passed down
 * through every step and fill what a search leaves out. Since calls share the table, the order in
 * which files are read decides who gets a keyword.
 */
import { commandClassOf, tellCommandSlip } from '../commands/base/create-command.ts';
import { tellSlip } from '../foundation/util/author-slip.ts';
import {
  ADDRESS_SEARCH,
  type AutocompleteConfig,
  type LocateEntry,
  type LocateService,
  type LocateTable,
  type ZoomSettings,
} from './types.ts';

/** What the reader fills in where a search says nothing. */
interface SearchDefaults {
  mapViewConstraint?: string;
  constraintGeo?: string;
  geoBufferDist?: string;
  geoBufferUnit?: string;
  resolveAliases(text: string): string;
  /** Path of the file that is read. */
  path?: string;
}

const SERVICES = new Set(['getbykey', 'getbygeometry', 'getquery']);
/** Fields that a result needs to be fitted into the view. */
const BOX_FIELDS = ['_XMIN', '_XMAX', '_YMIN', '_YMAX'];
/**
 * The keys are in lower case because names are lowered before they are looked up.
 */
const ZOOM_SETTINGS: Record<string, keyof ZoomSettings> = {
  locateminzoom: 'MinZoom',
  locatemaxzoom: 'MaxZoom',
  margin: 'Margin',
};

/**
 * An absent attribute gives `undefined` but an empty one gives empty text, so a default behind
 * `??` does not replace an attribute that is written as empty.
 */
const attributeOf = (element: Element, name: string) => element.getAttribute(name) ?? undefined;
const childText = (element: Element, name: string) =>
  [...element.children].find((child) => child.nodeName === name)?.textContent ?? '';

/** Zoom settings of the first `CustomProperties` below. */
function readZoomSettings(parent: Element | Document): ZoomSettings {
  const settings: ZoomSettings = {};
  // Looks at every depth: for a whole document this may be the element inside its first search.
  const [custom] = parent.getElementsByTagName('CustomProperties');
  for (const property of custom?.getElementsByTagName('Property') ?? []) {
    const name = childText(property, 'Name').toLowerCase();
    // An own key is required, since a name such as "constructor" would otherwise be found on the
    // prototype.
    if (Object.hasOwn(ZOOM_SETTINGS, name)) {
      settings[ZOOM_SETTINGS[name]] = Number.parseInt(childText(property, 'Value'), 10);
    }
  }
  return settings;
}

/**
 * Expects names in upper case. "APN,_XMIN" becomes "APN,_XMIN,_XMAX,_YMIN,_YMAX": what is there
 * stays in front, and only the missing ones are added.
 */
function withBoxFields(fields: string): string {
  const names = fields.split(',').map((name) => name.trim());
  return [fields, ...BOX_FIELDS.filter((name) => !names.includes(name))].join(',');
}

/** Attributes become parameters in their order. Those of the main service are in upper case, the others as written. */
function readService(element: Element, isMain: boolean, { resolveAliases }: SearchDefaults): LocateService {
  // `name` and `datasource` are set first and so lead the order in which the keyword query later
  // writes its parameters.
  const service: LocateService = Object.assign(Object.create(null), {
    name: isMain ? element.nodeName.toLowerCase() : element.nodeName,
    datasource: resolveAliases(element.getAttribute('Datasource') ?? ''),
  });
  // The upper case of a main service reaches placeholders too: `$(apn)` becomes `$(APN)`.
  for (const { name: written, value } of element.attributes) {
    const name = written.toLowerCase();
    // Both are set already; an attribute called "name" would otherwise replace the kind of
    // service.
    if (name === 'datasource' || name === 'name') continue;
    if (name === 'baseresource') service[name] = resolveAliases(element.getAttribute('BaseResource') ?? '');
    else if (!isMain) service[name] = value;
    else service[name] = name === 'fields' ? withBoxFields(value.toUpperCase()) : value.toUpperCase();
  }
  return service;
}

/**
 * Only the data source has its aliases resolved and only `displayField` is put in upper case; the
 * rest stays as written.
 */
function readAutocomplete(
  element: Element,
  geocodeSourceName: string,
  resourceList: string[],
  { resolveAliases }: SearchDefaults,
): AutocompleteConfig {
  const read = (name: string) => attributeOf(element, name);
  return {
    fields: read('fields'),
    sortKey: read('sortKey'),
    uniqueKey1: read('uniqueKey1'),
    uniqueKey2: read('uniqueKey2'),
    datasource: resolveAliases(read('datasource') ?? ''),
    query: read('query'),
    maxRecords: read('maxRecords'),
    displayField: (read('displayField') ?? '').toUpperCase(),
    transformKeyName: read('transformKeyName'),
    transformKeyValue: read('transformKeyValue'),
    keyName: read('keyName'),
    keyValue: read('keyValue'),
    className: read('class'),
    connectionId: read('connectionId'),
    surfaceName: read('surfaceName'),
    maxWidth: read('maxWidth'),
    hideSurfaceEditor: read('hideSurfaceEditor'),
    geocodeSourceName,
    resourceList,
  };
}

/** The services and suggestions among the children; reading stops at the second service. */
function readSource(parent: Element, sourceName: string, resourceList: string[], defaults: SearchDefaults) {
  const services: LocateService[] = [];
  const autocompletes: AutocompleteConfig[] = [];
  for (const child of parent.children) {
    const kind = child.nodeName.toLowerCase();
    // The first service found is the main one, recognised by the list still being empty.
    if (SERVICES.has(kind)) services.push(readService(child, services.length === 0, defaults));
    else if (kind === 'autocomplete') {
      autocompletes.push(readAutocomplete(child, sourceName, resourceList, defaults));
    }
    // Suggestions have to stand before the second service, as nothing behind it is read.
    if (services.length === 2) break;
  }
  const [service, dataService] = services;
  return { service, dataService, autocompletes };
}

function readEntry(search: Element, isAddressSearch: boolean, defaults: SearchDefaults): LocateEntry {
  const read = (name: string) => attributeOf(search, name);
  // Attributes of the search win over the defaults of the caller. The path is kept so that a later
  // notice can name the file.
  const entry: LocateEntry = {
    file: defaults.path,
    keyword: read('Keyword'),
    type: read('type'),
    title: read('Title'),
    label: read('Label'),
    className: read('Class'),
    description: read('Description'),
    keyField: read('KeyField'),
    connectionId: read('ConnectionId'),
    mapViewConstraint: read('mapViewConstraint') ?? defaults.mapViewConstraint,
    constraintGeo: read('constraintGeo') ?? defaults.constraintGeo,
    geoBufferDist: read('geoBufferDist') ?? defaults.geoBufferDist,
    geoBufferUnit: read('geoBufferUnit') ?? defaults.geoBufferUnit,
    url: read('url'),
    commandNode: search,
    ...readZoomSettings(search),
  };
  const [resource] = search.getElementsByTagName('Resource');
  // Without a `Resource` the list is empty, and suggestions are read all the same.
  const names = resource?.getAttribute('datasources')?.split(',') ?? [];
  const resourceList = names.map(defaults.resolveAliases);
  const autocompletes: AutocompleteConfig[] = [];
  if (isAddressSearch) {
    const service: Record<string, LocateService> = Object.create(null);
    const dataService: Record<string, LocateService> = Object.create(null);
    // Each child is taken as a source, with its name in lower case as the key. One that holds
    // neither services nor suggestions, such as `CustomProperties`, adds nothing.
    for (const element of search.children) {
      const name = element.nodeName.toLowerCase();
      const source = readSource(element, name, resourceList, defaults);
      if (source.service) service[name] = source.service;
      if (source.dataService) dataService[name] = source.dataService;
      autocompletes.push(...source.autocompletes);
    }
    Object.assign(entry, { service, dataService });
  } else {
    const source = readSource(search, 'search', resourceList, defaults);
    // A GetQuery whose Query is missing or empty is not put into the entry. The entry itself
    // remains and keeps its keywords.
    if (source.service?.name !== 'getquery' || source.service.query) entry.service = source.service;
    else {
      tellSlip(
        defaults.path ?? 'A search file',
        `The GetQuery of "${entry.keyword}" has no Query, and would find any record.`,
        'The search finds nothing.',
      );
    }
    // An unknown class is told to the author, but the entry is still used.
    const className = childText(search, 'Class');
    if (className && !commandClassOf(className))
      tellCommandSlip(defaults.path ?? 'A search file', className, undefined, entry.keyword);
    if (source.dataService) entry.dataService = source.dataService;
    autocompletes.push(...source.autocompletes);
  }
  if (autocompletes.length) entry.autocompletes = autocompletes;
  return entry;
}

/**
 * Adds the searches of one file to the table. Who comes first keeps a keyword; a search that finds all of its keywords
 * taken is left out. Gives the zoom settings that the file has for everybody.
 */
export function readSearches(file: Document, table: LocateTable, defaults: SearchDefaults): ZoomSettings {
  for (const search of file.getElementsByTagName('Search')) {
    const isAddressSearch = search.getAttribute('type')?.toLowerCase() === 'locate';
    // The reserved keyword is filtered out of ordinary searches, so none of them can take the
    // place of the address search.
    const named = isAddressSearch
      ? [ADDRESS_SEARCH]
      : (search.getAttribute('Keyword')?.toLowerCase().split(';') ?? []).filter(
          (keyword) => keyword !== ADDRESS_SEARCH,
        );
    // If "apn" is taken, "APN;owner" goes on with "owner" alone. `in` also sees inherited names,
    // so the table should have no prototype.
    const keywords = named.filter((keyword) => !(keyword in table));
    if (!keywords.length) continue;
    const entry = readEntry(search, isAddressSearch, defaults);
    // All keywords share one entry object; a change made through one shows under the others.
    for (const keyword of keywords) table[keyword] = entry;
  }
  return readZoomSettings(file);
}
