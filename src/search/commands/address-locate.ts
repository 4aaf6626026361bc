/*
 * Sends a free text to the locate service and turns the rows of the answer into results that can
 * be displayed. `exec` builds the query, announces the start, and on an answer or a failure
 * announces the end, with notices to the user in between. The keys of each result depend on the
 * shape of the answer: a row that came alone is looked up in the request's service tables, while
 * rows of a list get keys only if they are parcels. An answer that a newer question has overtaken
 * is still announced, but marked, and brings no notices.
 */
import type { ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import { NamedEvents } from '../../foundation/events/named-callbacks.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { remoteConnectionWithId } from '../../foundation/registries/connections.ts';
import { getMapView } from '../../foundation/util/map-element.ts';
import { rowsOfAnswer } from '../../records/answers/answer-rows.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { isGuess } from '../guess.ts';
import { askNewest } from '../newest-question.ts';
import { tellFailure, tellGuess, tellNothingFound, tellSearchesMissing } from '../notices.ts';
import { getBoundsForDisplayResults } from '../result-bounds.ts';
import type {
  AddressEntry,
  LocateEvents,
  LocateOutcome,
  LocateRequest,
  LocateResult,
  LocateService,
  SearchHint,
} from '../types.ts';

/** The geocode sources that are searched, in this order. */
const SOURCES = 'CUSTOM,PARCELS,STREET_CENTERLINE,ZIP9,ZIP7,ZIP5';

export interface AddressRequest extends Partial<AddressEntry>, LocateRequest {
  /** Other searches that the user may begin with, named when nothing is found. */
  keywords?: SearchHint[];
  /** Whether more searches are still on their way to the device. */
  isIncomplete?: boolean;
}

/**
 * "$(Loc_Id),$(Unit)" gives LOC_ID and UNIT. Blanks around a comma aren't removed and would become
 * part of the name. An empty template gives one empty name, not an empty list.
 */
const fieldsIn = (template: string) =>
  template
    .replace(/\$\(([^)]*)\)/g, (_whole, name: string) => name)
    .toUpperCase()
    .split(',');

/** Values of the key's fields, joined; an empty one counts as a blank. */
function keyOf(row: ServerRow, names: string[]): string {
  return names
    .map((name) => {
      // The values 12, an empty text and null give "12: :". Each field keeps its place between the
      // colons, and an empty text stays distinct from a missing value.
      const value = row[name];
      return value == null ? '' : value === '' ? ' ' : String(value);
    })
    .join(':');
}

function keyedRecord(keyField: string, resourceName: string, keyValue: unknown): DataRecord {
  const record = new DataRecord(keyField, resourceName);
  record.val(keyField, keyValue);
  return record;
}

/** An address in one line; what the row lacks takes no room. */
function addressOf(row: ServerRow, separators: [city: string, state: string, zip: string]): string {
  // Each separator belongs to the part behind it. With ", ", ", " and " ", the address "1 Oak"
  // without a city, in state VM with zip 9, gives "1 Oak, VM 9".
  const parts = [row.CITY, row.STATE, row.ZIPCODE].map((part, i) => (part ? separators[i] + part : ''));
  return (row.ADDRESS ?? '') + parts.join('');
}

/**
 * An empty `keyField` goes with a `keyValue` that is only an address text, for rows that no
 * service table describes.
 */
interface Key {
  resource: string;
  keyField: string;
  keyValue: string;
}

/** Where the only row leads: the record that its source's service names, and the one through which it is shown. */
function keysOfOne(row: ServerRow, { service, dataService }: AddressRequest): { own: Key; data?: Key } {
  const source = String(row.DATASOURCE ?? '').toLowerCase();
  // The service tables are keyed by source names in lower case, so the row's name is lowered
  // before the lookup. Without an entry, the address itself stands in for a key.
  const found = service?.[source];
  if (!found) {
    const isOutside = source === 'bing';
    const keyValue = addressOf(row, [', ', ', ', ' ']);
    return { own: { resource: isOutside ? row.EntityType : row.DATASOURCE, keyField: '', keyValue } };
  }
  const names = found.keyvalue ? fieldsIn(found.keyvalue) : [];
  const own = {
    resource: found.datasource,
    keyField: found.keyname ?? '',
    keyValue: names.length ? keyOf(row, names) : '',
  };
  const behind = dataService?.[source];
  if (!behind) return { own };
  // The second table may leave out its key template. The fields of the first one are then read
  // again, under the second table's own key name.
  const keyValue = keyOf(row, behind.keyvalue ? fieldsIn(behind.keyvalue) : names);
  return { own, data: { resource: behind.datasource, keyField: behind.keyname ?? '', keyValue } };
}

/** Of several rows only parcels have a key of their own; the others are known by their label. */
function keysOfMany(row: ServerRow, label: string, params: AddressRequest): { own: Key; data?: Key } {
  const isParcel = String(row.DATASOURCE ?? '').toLowerCase() === 'parcels';
  const keyIn = (service: LocateService | undefined): Key | undefined => {
    if (!service) return undefined;
    const names = fieldsIn(service.keyvalue ?? '');
    // A single field is passed on as it is, so a null stays null and a number stays a number. Only
    // several fields go through `keyOf` and become a text.
    const keyValue = names.length === 1 ? row[names[0]] : keyOf(row, names);
    return { resource: service.datasource, keyField: service.keyname ?? '', keyValue };
  };
  // Without a service entry for parcels, a parcel is treated like any other row, and its entry in
  // `dataService` isn't used.
  const own = isParcel ? keyIn(params.service?.parcels) : undefined;
  if (own) return { own, data: keyIn(params.dataService?.parcels) };
  return { own: { resource: row.DATASOURCE, keyField: '', keyValue: label } };
}

/** Looks up a free text: addresses, parcels, streets and places. There is one for the whole page. */
class AddressLocate extends NamedEvents<LocateEvents> {
  private sessionKey = '';

  constructor() {
    super('locateStarted', 'locateCompleted');
  }

  /** The key for the outside geocoder, in place of the map provider's. */
  init(sessionKey: string): void {
    // The instance is shared by the whole page, so the key holds for each later search. While it
    // is empty, `exec` falls back to the map's key.
    this.sessionKey = sessionKey;
  }

  isEnabled(): boolean {
    return true;
  }

  exec(params: AddressRequest, _context?: unknown): void {
    const connectionId = params.connectionId || resolveName('connectionID')!;
    const connection = remoteConnectionWithId(connectionId);
    const base = connection.getBaseUrl();
    const { yMin, xMin, yMax, xMax } = getMapView(resolveName('map'));
    // Values left undefined are dropped from the query, while empty texts are sent as "name=".
    // That is why the optional ones turn an empty text into undefined. The view's corners go out
    // with y before x.
    const values: [name: string, value: string | undefined][] = [
      ['query', params.userInput.replaceAll('&', 'and')],
      ['MX_CANDY', connection._candy ?? ''],
      ['resources', SOURCES],
      ['host', base],
      ['mapView', [yMin, xMin, yMax, xMax].join(',')],
      ['mapViewConstraint', params.mapViewConstraint || undefined],
      ['bingCredentials', this.sessionKey || (resolveName('MAPKEY') ?? '')],
      ['constraintGeo', params.constraintGeo || undefined],
      ['geoBufferDist', params.geoBufferDist || undefined],
      ['geoBufferUnit', params.geoBufferUnit || undefined],
    ];
    const query = values
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `${name}=${encodeURIComponent(value!)}`)
      .join('&');
    // Taken before the request is sent, so that the answer can be compared with questions asked in
    // the meantime. Listeners hear of the completion in either case and can end what they began at
    // `locateStarted`.
    const isNewest = askNewest();
    const complete = (outcome: LocateOutcome) =>
      this.notify('locateCompleted', isNewest() ? outcome : { ...outcome, isOvertaken: true });
    this.notify('locateStarted', {});
    connection.getJson(
      `${base}apputils/locate.ashx?${query}`,
      (answer: ServerJSON) => {
        const results = resultsIn(answer, params, connectionId);
        if (!results.length && isNewest()) {
          // A colon suggests a keyword in front of the text. While searches are still loading,
          // that keyword may belong to one of them, so the user is told this instead of "nothing
          // found".
          if (params.isIncomplete && params.userInput.includes(':')) tellSearchesMissing();
          else tellNothingFound(params.userInput, params.keywords);
        }
        const [first] = results;
        if (first && isNewest() && isGuess(params.userInput, first.row))
          tellGuess(params.userInput, first.row.ADDRESS || first.keyValue, params.keywords);
        complete(results.length ? { results } : {});
      },
      (failure: unknown) => {
        // The user is told of the failure here, and the outcome that follows carries neither
        // results nor an error.
        if (isNewest()) tellFailure(failure);
        complete({});
      },
    );
  }
}

function resultsIn(answer: ServerJSON, params: AddressRequest, connectionId: string): LocateResult[] {
  const { rows, isList } = rowsOfAnswer(answer);
  // The shape decides, not the number of rows: a list with a single row is still treated as
  // several, and so gets a label.
  const toResult = isList ? severalResult : onlyResult;
  return rows.map((row) => toResult(row, params, connectionId));
}

function recordsFor({ own, data }: { own: Key; data?: Key }) {
  // The first record stands for the result itself. The second exists only if `dataService` has an
  // entry for the source; otherwise `transformRecord` is undefined.
  return {
    record: keyedRecord(own.keyField, own.resource, own.keyValue),
    transformRecord: data && keyedRecord(data.keyField, data.resource, data.keyValue),
    keyValue: own.keyValue,
  };
}

function onlyResult(row: ServerRow, params: AddressRequest, connectionId: string): LocateResult {
  // Only a row that came alone gets bounds, and it has no label, since there is nothing to choose
  // from.
  return {
    geometry: row.GEOMETRY,
    row,
    params: params.defaultZoomParams,
    bounds: getBoundsForDisplayResults(row),
    mapName: params.mapName,
    resource: row.DATASOURCE,
    connectionId,
    ...recordsFor(keysOfOne(row, params)),
  };
}

function severalResult(row: ServerRow, params: AddressRequest, connectionId: string): LocateResult {
  // The label is also the key value of rows that aren't parcels, so changing its format changes
  // those keys too.
  const label = addressOf(row, [' ', ' ', ' ']);
  return {
    geometry: row.GEOMETRY,
    row,
    params: params.defaultZoomParams,
    mapName: params.mapName,
    label,
    resource: String(row.DATASOURCE ?? '').toLowerCase(),
    connectionId,
    ...recordsFor(keysOfMany(row, label, params)),
  };
}

export const addressLocate = new AddressLocate();
