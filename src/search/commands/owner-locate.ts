/*
 * Searches for properties by the beginning of an owner's name and offers those nearest to the
 * centre of the map. A resource on the device is searched directly and gives its records at once;
 * for others a context query runs first, and its answer names a kept result, which is either shown
 * as a list or asked again for its nearest rows. Listeners hear `locateCompleted` with the
 * results, or `locateCancelled` when the records go to the list, nothing is found or a newer
 * search has taken over. An instance serves one search, since `exec` uses up its parameters.
 */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import {
  errorMessage,
  isSessionExpired,
  isUnanswered,
  type RequestError,
  type ServerJSON,
  type ServerRow,
} from '../../foundation/connection/types.ts';
import { Binder } from '../../foundation/events/binder.ts';
import type { EventValues } from '../../foundation/events/event-table.ts';
import {
  addCallback,
  eventLists,
  type NamedCallbacks,
  notify,
  removeCallback,
} from '../../foundation/events/named-callbacks.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { debug, error } from '../../foundation/util/log.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import { distanceBetweenLatLongs } from '../../geometry/earth/sphere.ts';
import { getBounds } from '../../map/facade/view.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { connectionOf, isOnDevice } from '../../resources/connection-of.ts';
import { ResourceReference } from '../../resources/resource-reference.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { findNearest } from '../nearest-on-device.ts';
import { askNewest } from '../newest-question.ts';
import { tellFailure } from '../notices.ts';
import type { LocateEvents, LocateOutcome, LocateResult } from '../types.ts';
import { type ContextQueryParameters, contextQuery } from './context-query.ts';

interface OwnerParameters extends ContextQueryParameters {
  /** The beginning of the owner's name. */
  OwnerIn?: string;
  Fields?: string;
  /** "CARD_LIST" offers all records as a list; anything else finds the nearest. */
  DisplayMode?: string;
  /**
   * May be text: it is parsed as a whole number for a search on the device and sent as it stands
   * to the server.
   */
  MaxDisambiguationRecords?: number | string;
  SummaryElement?: string;
  /** Names fields, as in "$(OWNER_NAME_1)". */
  Label?: string;
  MinZoomLevel?: number | string;
  mapName?: string;
}

const DEFAULTS: OwnerParameters = {
  ResourceName: 'MX.Prop.ParcelDetail/ParcelDetail',
  OwnerIn: '',
  Fields: '*',
  DisplayMode: 'DISAMBIGUATION',
  DistanceFieldName: 'DIST_TO_CONTEXT_POINT',
  MaxDisambiguationRecords: 5,
  SummaryElement: '#balloonDivId',
  Label: '',
  MinZoomLevel: 11,
};

/** A list from the device goes no further: nobody looks through more. */
const MOST_LISTED = 500;

const isList = ({ DisplayMode }: OwnerParameters) => DisplayMode === 'CARD_LIST';

/** Finds the properties of an owner near the centre of the map. A new one is made for each search. */
export class OwnerLocate extends AbstractCommand<OwnerParameters> {
  observers: NamedCallbacks = eventLists('locateStarted', 'locateCompleted', 'locateCancelled');
  private isReady = false;
  /**
   * Set just before `locateStarted` is told. A search refused earlier, because of the zoom, must
   * not tell of a cancellation, as nobody has heard of its start.
   */
  private hasStarted = false;
  /**
   * Counts as the newest until `exec` asks, so that a refusal because of the zoom still reaches
   * the user.
   */
  private isNewest = () => true;

  constructor(params?: OwnerParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    // `||=` replaces empty and zero values as well as missing ones: a `MinZoomLevel` of 0 becomes
    // 11, an empty `Fields` becomes "*".
    for (const [name, value] of Object.entries(DEFAULTS)) this.params[name] ||= value;
    const searchBox = this.context.applicationObjects.getObjectByName(ApplicationObjectNames.LOCATE_UI);
    // Without a search box there is nobody to tell, and the command stays disabled.
    if (!searchBox) return;
    new Binder(this, searchBox, ['locateStarted', 'locateCompleted', 'locateCancelled'], []);
    this.isReady = true;
  }

  override getName(): string {
    return 'Owner Locate';
  }

  override isEnabled(): boolean {
    return this.isReady;
  }

  addCallback<Name extends keyof LocateEvents>(eventName: Name, callback?: LocateEvents[Name]) {
    return addCallback(this, eventName, callback);
  }

  removeCallback(callback: unknown): void {
    removeCallback(this, callback);
  }

  private tell<Name extends keyof LocateEvents>(
    eventName: Name,
    ...values: EventValues<LocateEvents, Name>
  ): void {
    notify(this, eventName, ...values);
  }

  override exec(): void {
    debug('OwnerLocate: Started.');
    const { params, context } = this;
    const map = context.map!;
    // With the default of 11, zoom 10 is refused and zoom 11 goes on. Nothing has been asked or
    // told up to here.
    if (map.getZoom() < Number.parseInt(String(params.MinZoomLevel), 10)) {
      this.report('Please zoom into the area of interest and try again.');
      return;
    }
    // `contextQuery` is handed this same object, so the point has to be set before the call.
    params.ContextPointWkt = getBounds(map).getCenter().toString();
    const owner = String(params.OwnerIn ?? '');
    // The name was read just before and from now on lives only in the query text. A second `exec`
    // of the same instance would find none.
    delete params.OwnerIn;
    delete params.DialogID;
    this.hasStarted = true;
    // Taken before the start is told and before anything is asked; each later answer is judged by
    // this check.
    this.isNewest = askNewest();
    this.tell('locateStarted', {});
    // The wildcard makes it a search for beginnings: SMITH gives `OWNER_NAME_1 LIKE 'SMITH%'`.
    const question = { query: `OWNER_NAME_1 LIKE ${textLiteral(`${owner}%`)}`, fields: params.Fields };
    const fail = (cause: unknown) => this.report('Error: Query for records failed.', cause as RequestError);
    const connectionId = params.ConnectionId || 'MX';
    if (isOnDevice(params.ResourceName, connectionId)) {
      const centre = getBounds(map).getCenter();
      const connection = connectionOf(params.ResourceName, connectionId);
      // A list takes up to 500 records, the choice on the map as many as the parameter says, 5 by
      // default.
      const most = isList(params)
        ? MOST_LISTED
        : Number.parseInt(String(params.MaxDisambiguationRecords), 10);
      // Measured here for each row, from the centre at the time of the search; moving the map
      // later changes nothing.
      const distanceOf = (row: ServerRow) =>
        distanceBetweenLatLongs(centre, { x: Number(row._X_COORD), y: Number(row._Y_COORD) });
      // `fail` is the second argument of `then`, so it hears of a failed search but not of an
      // error thrown in `takeFound`.
      findNearest(connection, { datasource: params.ResourceName, ...question }, { most, distanceOf }).then(
        (answer) => this.takeFound(answer),
        fail,
      );
      return;
    }
    contextQuery(
      params,
      question,
      context,
      (answer) => this.takeAnswer(answer),
      (_message, cause) => fail(cause),
    );
  }

  /** The device gives the records themselves, and not a result that is kept with their distances. */
  private takeFound(answer: ServerJSON): void {
    const { ResourceName = '' } = this.params;
    const found = JSON2RecordSet(answer, '_QEL_ID', ResourceName)[0]?.toArray() ?? [];
    // Comes first, so that an overtaken search neither shows a message nor puts its records in the
    // list of a newer one.
    if (!this.isNewest()) this.end('locateCancelled', {});
    else if (found.length === 0) this.report('No results were found');
    else if (isList(this.params)) {
      // The list takes the records over, so the search box gets a cancellation and no results of
      // its own.
      this.end('locateCancelled', {});
      const list = this.context.applicationObjects.getObjectByName(ApplicationObjectNames.LIST_OBJECT);
      list?.showRecords(found, ResourceName);
    } else this.end('locateCompleted', { results: found.map((record) => this.toResult(record)) });
  }

  /**
   * Tells three cases apart: overtaken, no answer in time, and an answer that counts nothing or
   * names no kept result. The order matters, since an overtaken search must not show a message.
   */
  private takeAnswer(answer: ServerJSON | undefined): void {
    debug('OwnerLocate: Context query completed successfully.');
    if (!this.isNewest()) {
      this.end('locateCancelled', {});
      return;
    }
    if (!answer) {
      // Nobody has said that there are none.
      this.report('No answer has come in time. Please search again.');
      return;
    }
    const results = answer.Response?.Results;
    const count = Number(results?.totalRecords);
    const cachedName = (results?.RecordSet as unknown as { CachedAs?: string } | undefined)?.CachedAs;
    // Written as a negation because a missing total gives NaN, which `count <= 0` would let
    // through.
    if (!(count > 0) || !cachedName) {
      this.report('No results were found');
      return;
    }
    if (isList(this.params)) this.showList(cachedName);
    else this.findNearest(cachedName, answer);
  }

  /**
   * Asks again at the moment of telling, so even an event sent after a second request is marked if
   * a newer search has begun.
   */
  private end(eventName: 'locateCompleted' | 'locateCancelled', outcome: LocateOutcome): void {
    this.tell(eventName, this.isNewest() ? outcome : { ...outcome, isOvertaken: true });
  }

  /**
   * Passes on names instead of records: the kept result is the source of the rows, ordered by
   * distance, and the searched resource is given as their base.
   */
  private showList(cachedName: string): void {
    this.end('locateCancelled', {});
    const resource = new ResourceReference(this.params.ResourceName, this.params.ConnectionId);
    const resourceName = resource.getResourceName();
    this.context.applicationObjects.getObjectByName(ApplicationObjectNames.LIST_OBJECT)?.addList({
      listResourceName: cachedName,
      baseResourceName: resourceName,
      resourceName,
      resource,
      orderBy: this.params.DistanceFieldName,
    });
  }

  /**
   * The second request of a search on the server. It sorts the kept result by distance and cuts it
   * off, so the defaults bring the five nearest. The imported function of the same name is for the
   * device.
   */
  private findNearest(cachedName: string, whole: ServerJSON): void {
    const { Fields, MaxDisambiguationRecords, DistanceFieldName } = this.params;
    const registry = this.context.applicationObjects;
    const connection = Connections[registry.getObjectByName(ApplicationObjectNames.CONNECTION_ID)];
    connection.getJson(
      `${connection.getBaseUrl(cachedName)}GetQuery.aspx`,
      {
        datasource: cachedName,
        fields: Fields,
        maxRecords: MaxDisambiguationRecords,
        orderBy: DistanceFieldName,
        sortDir: 'ASC',
      },
      (answer: ServerJSON) => this.offer(answer),
      (failure: RequestError) => {
        this.report(errorMessage(failure), failure);
        this.offer(whole);
      },
    );
  }

  /** Hands over the records of an answer, the nearest first. */
  private offer(answer: ServerJSON): void {
    const { CachedAs } = (answer.Response?.Results?.RecordSet ?? {}) as { CachedAs?: string };
    // The note where a result is kept holds no records itself.
    const [recordSet] = CachedAs ? [] : JSON2RecordSet(answer, '_QEL_ID', this.params.ResourceName);
    const results = recordSet?.toArray().map((record) => this.toResult(record)) ?? [];
    // Without records `results` is left out altogether instead of being an empty list.
    this.end('locateCompleted', results.length ? { results } : {});
  }

  private toResult(record: DataRecord): LocateResult {
    // In a kept result it names the record that a row stands for.
    const original = record.val('_QEL_ID_FK');
    // Has to happen before `getKey` and `toJSON`, so that the result points to the original record
    // and not to its row in the kept result. Records without this field keep their own id.
    if (original != null) record.val('_QEL_ID', original);
    const { mapName, SummaryElement, Label } = this.params;
    const { record: row } = record.toJSON();
    const text = (name: string) => record.val(name) ?? '';
    // Used when no `Label` is given or its fields come out empty; missing fields count as empty
    // text.
    const usual = `${text('OWNER_NAME_1')} - ${text('SITE_ADDR')} ${text('SITE_CITY')} ${text('SITE_STATE')}`;
    return {
      record,
      transformRecord: null,
      resource: record.getResourceName(),
      keyValue: record.getKey(),
      params: { mapName, surface: SummaryElement },
      label: String((Label && fieldReplace(Label, row)) || usual),
      bounds: null,
      geometry: record.val('GEOMETRY'),
      row,
      mapName,
    };
  }

  /** Tells the user what has come in between. */
  private report(message: string, cause?: RequestError): void {
    // Logged even for an overtaken search, whereas the user is told only by the newest one.
    error(`OwnerLocate: Error occured. Message: ${message}`);
    if (this.isNewest()) {
      // A request without an answer and an expired session are left to the common notice; other
      // causes show the given message.
      if (cause && (isUnanswered(cause) || isSessionExpired(cause))) tellFailure(cause);
      else showToast(message, { header: 'Owner Locate' });
    }
    if (this.hasStarted) this.end('locateCancelled', {});
  }
}
