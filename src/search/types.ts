import type { ServerRow } from '../foundation/connection/types.ts';
import type { Bounds } from '../geometry/bounds.ts';
import type { Record as DataRecord } from '../records/record.ts';

/** One service element of a search: its name, and the parameters of the request in the order in which they are sent. */
export interface LocateService {
  /** The page: "getbykey", "getbygeometry" or "getquery". */
  name: string;
  datasource: string;
  baseresource?: string;
  keyname?: string;
  /** Names the fields of the key, as in "$(APN),$(UNIT)". */
  keyvalue?: string;
  fields?: string;
  query?: string;
  [parameter: string]: string | undefined;
}

/** One `Autocomplete` element: where suggestions come from, and how they are shown and fetched. */
export interface AutocompleteConfig {
  fields?: string;
  sortKey?: string;
  uniqueKey1?: string;
  uniqueKey2?: string;
  datasource: string;
  query?: string;
  maxRecords?: string | number;
  displayField: string;
  transformKeyName?: string;
  transformKeyValue?: string;
  keyName?: string;
  keyValue?: string;
  className?: string;
  connectionId?: string;
  surfaceName?: string;
  maxWidth?: string;
  hideSurfaceEditor?: string;
  cmdLabel?: string;
  /** The geocode source that the element stands in; "search" in a keyword search. */
  geocodeSourceName: string;
  resourceList: string[];
}

export interface ZoomSettings {
  MinZoom?: number;
  MaxZoom?: number;
  Margin?: number;
}

/** One search of the configuration. */
export interface LocateEntry extends ZoomSettings {
  /** Path of the file that it stands in. */
  file?: string;
  keyword?: string;
  type?: string;
  title?: string;
  label?: string;
  className?: string;
  description?: string;
  keyField?: string;
  connectionId?: string;
  mapViewConstraint?: string;
  constraintGeo?: string;
  geoBufferDist?: string;
  geoBufferUnit?: string;
  url?: string;
  commandNode: Element;
  /** Of a keyword search one service, of the address search one for each geocode source. */
  service?: LocateService | Record<string, LocateService>;
  dataService?: LocateService | Record<string, LocateService>;
  autocompletes?: AutocompleteConfig[];
}

/** The search for addresses, which has its services by geocode source. */
export interface AddressEntry extends LocateEntry {
  service?: Record<string, LocateService>;
  dataService?: Record<string, LocateService>;
}

/** The searches by keyword; without a prototype, because people type the keywords. */
export type LocateTable = Record<string, LocateEntry>;

/** Stands for the address search in the table. No text that is typed leads to it. */
export const ADDRESS_SEARCH = '_locate';

/** What a text can begin with, and what is found then. */
export interface SearchHint {
  keyword: string;
  title?: string;
}

/** What the dispatcher hands to a search beside the configuration. */
export interface LocateRequest {
  userInput: string;
  mapName?: string;
  defaultZoomParams?: ZoomSettings;
}

/** One located item. Sources fill different members. */
export interface LocateResult {
  /** WKT, or the record's own geometry. */
  geometry?: any;
  record?: DataRecord;
  row?: any;
  params?: any;
  bounds?: Bounds | null;
  /** The record through which the item is shown, where that is another one. */
  transformRecord?: DataRecord | null;
  mapName?: string;
  /** Geocode source or resource that the item comes from. */
  resource?: string;
  keyValue?: any;
  keyField?: string;
  label?: string;
  connectionId?: string;
  recordSet?: any;
  editEnabled?: boolean;
}

/** Payload of `locateCompleted`: nothing found is an empty object. */
export interface LocateOutcome {
  results?: LocateResult[];
  error?: boolean;
  /** Somebody looks for something else by now. */
  isOvertaken?: boolean;
}

/** What every search raises. */
export interface LocateEvents {
  locateStarted(event: object): void;
  locateCompleted(outcome: LocateOutcome): void;
  locateCancelled(outcome: LocateOutcome): void;
}

/** What a search box raises. */
export interface SearchBoxEvents {
  locateRequested(event: { userInput: string }): void;
  autocompleteloaded(): void;
}

/** An entry of the list under the search box. */
export interface Suggestion {
  value: string;
  /** The text that is shown, where it isn't the value. */
  label?: string;
  row: ServerRow;
  locateObj: SuggestionSource;
  [member: string]: any;
}

export type SuggestionCallback = (suggestions: any[] | null) => void;

/** What gives suggestions while somebody types. */
export interface SuggestionSource {
  /** Calls back any number of times. */
  getSource(text: string, listCallback: SuggestionCallback): void;
  /** One of its suggestions was chosen. */
  handleSelect(event: unknown, selection: { item: any }): void;
}

export type SelectCallback = (selection: { results: LocateResult[] }) => void;
