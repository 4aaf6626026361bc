/*
 * Asks every datasource of the address search for addresses around the middle of the map and keeps
 * one running list of the nearest, which goes to the callback again after each answer. Datasources
 * on the device are searched one after another through a promise chain, the others over the
 * connection. A query number and an abort signal, both renewed by each question, keep answers to
 * an earlier text out of the list. A chosen suggestion is looked up by key, and its record goes to
 * the select callback together with the zoom settings.
 */
import { type IRemoteConnection, listOf, type ServerRow } from '../../foundation/connection/types.ts';
import { resolveName } from '../../foundation/names/names.ts';
import {
  ApplicationObjectNames,
  ApplicationObjects,
} from '../../foundation/registries/application-objects.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';
import type { Bounds } from '../../geometry/bounds.ts';
import { getBounds } from '../../map/facade/view.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { connectionOf, isOnDevice } from '../../resources/connection-of.ts';
import { remoteConnectionOf } from '../../state/application-context.ts';
import { findNearest } from '../nearest-on-device.ts';
import { askNewest } from '../newest-question.ts';
import { tellFailure, tellNothingFound } from '../notices.ts';
import {
  ADDRESS_SEARCH,
  type AddressEntry,
  type AutocompleteConfig,
  type LocateService,
  type LocateTable,
  type SelectCallback,
  type Suggestion,
  type SuggestionCallback,
  type SuggestionSource,
  type ZoomSettings,
} from '../types.ts';
import { showWaiting } from '../waiting.ts';

/**
 * Counted after trimming, unlike the manager's own minimum: "1234 " has five characters there and
 * four here, so it passes both.
 */
const MINIMUM_INPUT_LENGTH = 4;
/**
 * Limits the running list over all datasources of one question, and also what a single device
 * search may bring.
 */
const MOST_SUGGESTIONS = 10;

/** The connection that the map's data come from. */
export function connectionOfMap(mapName: string): IRemoteConnection {
  return remoteConnectionOf(ApplicationObjects[mapName]);
}

/** Suggests the addresses nearest to the middle of the map. */
export class ProximityAddressAutocomplete implements SuggestionSource {
  private readonly connection: IRemoteConnection;
  private readonly setting: AutocompleteConfig;
  private readonly zoomSettings: ZoomSettings = {};
  /** Where a chosen address is looked up, by its datasource. */
  private readonly candidates: { service: LocateService | undefined; datasource?: string }[];
  /**
   * Rises with each question, even one too short to be asked, so answers still under way lose
   * their claim in that case too.
   */
  private queryNumber = 0;
  private asking?: AbortController;
  /** Cards wait for the device too: whoever types quickly asks it only for what stands there when its last answer comes. */
  private deviceIsFree: Promise<unknown> = Promise.resolve();

  /**
   * Needs an address entry with at least one autocomplete setting; only the first setting is used.
   */
  constructor(
    private readonly mapName: string,
    private readonly searchBox: Element | null,
    locates: LocateTable,
    private readonly select: SelectCallback,
  ) {
    this.connection = connectionOfMap(mapName);
    const entry = locates[ADDRESS_SEARCH] as AddressEntry;
    this.setting = entry.autocompletes![0];
    const [behind, own] = [entry.dataService?.custom, entry.service?.custom];
    // The order counts: handleSelect takes the first whose service datasource equals the resource
    // of the suggestion. A match on the first is then looked up in its baseresource, not in the
    // datasource it was matched by.
    this.candidates = [
      { service: behind, datasource: behind?.baseresource },
      { service: own, datasource: own?.datasource },
    ];
    // A limit that is absent or zero gets no key at all in the params handed over with a result.
    for (const name of ['MinZoom', 'MaxZoom', 'Margin'] as const) {
      if (entry[name]) this.zoomSettings[name] = entry[name];
    }
  }

  /**
   * The callback may come once per datasource, with the whole list so far or with null for a
   * failure. A text that is too short ends the earlier question and calls nothing back.
   */
  getSource(text: string, listCallback: SuggestionCallback): void {
    const number = ++this.queryNumber;
    // Nobody waits any more for what was typed before.
    this.asking?.abort();
    this.asking = new AbortController();
    // Held in a constant because a device search may start late, when this.asking already belongs
    // to a newer question.
    const { signal } = this.asking;
    const addr = text.trim();
    if (addr.length < MINIMUM_INPUT_LENGTH) return;
    const view = getBounds(resolveName('map')!);
    const { xMin, xMax, yMin, yMax } = view;
    // The middle is worked out once per question, so all its answers are measured from the same
    // point even if the map moves meanwhile.
    const x = (xMin + xMax) / 2;
    const y = (yMin + yMax) / 2;
    // Plain distance in coordinate units: from a middle of (5, 0), a row at (8, 4) is hypot(3, 4)
    // = 5 away.
    const distance = (row: ServerRow) => Math.hypot(row._X_COORD - x, row._Y_COORD - y);
    let nearest: ServerRow[] = [];
    for (const datasource of this.setting.resourceList) {
      const take = (rows: ServerRow[]) => {
        if (number !== this.queryNumber) return;
        // Ten kept rows and ten new ones are sorted together and cut back to ten, so an address
        // listed earlier can drop out. At equal distance the earlier arrival stays ahead, since
        // the sort is stable.
        nearest = [...nearest, ...rows].sort((a, b) => distance(a) - distance(b)).slice(0, MOST_SUGGESTIONS);
        listCallback(this.suggestionsFor(nearest, datasource));
      };
      // Failures of an overtaken question stay silent; otherwise an aborted request could make the
      // newer one look unanswered.
      const fail = () => {
        if (number === this.queryNumber) listCallback(null);
      };
      if (isOnDevice(datasource, this.connectionId)) {
        const found = this.deviceIsFree.then(() => this.askDevice(datasource, addr, view, distance, signal));
        // The chain must never hold a rejection: a later then would skip its search and fail as
        // well.
        this.deviceIsFree = found.catch(() => {});
        // Both handlers go into one then, so an error thrown while the list is handed over is not
        // reported as a failed search.
        found.then(take, fail);
        continue;
      }
      // An answer whose first element is not a list counts as no rows. The callback still runs,
      // which the manager needs to count this source as answered.
      this.connection.getJson(
        `addressAutocomplete/${datasource}`,
        {
          addr,
          xmin: xMin,
          xmax: xMax,
          ymin: yMin,
          ymax: yMax,
          MX_CANDY: this.connection._candy,
          op: 'autocomplete',
          signal,
        },
        (answer: ServerRow[][]) => take(Array.isArray(answer?.[0]) ? answer[0] : []),
        fail,
      );
    }
  }

  private get connectionId(): string {
    return ApplicationObjects[this.mapName].getObjectByName(ApplicationObjectNames.CONNECTION_ID);
  }

  /** Finds the nearest addresses in which every typed word begins one: in the view, or else anywhere. */
  private async askDevice(
    datasource: string,
    typed: string,
    { xMin, xMax, yMin, yMax }: Bounds,
    distance: (row: ServerRow) => number,
    signal: AbortSignal,
  ): Promise<ServerRow[]> {
    const names = [...this.setting.displayField.matchAll(/\$\((\w+)\)/g)].map(([, name]) => name);
    // The fields of the label become one SQL text with a blank before each. For NO and STREET, a
    // row of 12 and Oak reads " 12 Oak", so "% oa%" matches and "% ak%" does not. Without coalesce
    // one null field would make the whole text null.
    const text = names.map((name) => `' ' + coalesce(${name}, '')`).join(' + ');
    // A typed percent sign would act as a wildcard, so it goes. "12 Oak, 5%" gives 12, Oak and 5.
    const words = typed
      .replaceAll('%', '')
      .split(/[\s,]+/)
      .filter(Boolean);
    // Input such as "%%%%" leaves no word, and the query would have no condition.
    if (words.length === 0) return [];
    // Each word is a condition of its own, so "oak 12" finds "12 Oak" too.
    const query = words.map((word) => `${text} LIKE ${textLiteral(`% ${word}%`)}`).join(' AND ');
    const answer = await findNearest(
      connectionOf(datasource, this.connectionId),
      { datasource, query },
      {
        most: MOST_SUGGESTIONS,
        distanceOf: distance,
        firstWhere: `_X_COORD BETWEEN ${xMin} AND ${xMax} AND _Y_COORD BETWEEN ${yMin} AND ${yMax}`,
        signal,
      },
    );
    return listOf<ServerRow>(answer.Response.Results?.Data?.Row);
  }

  /**
   * The merge compares the upper-case value, so labels that differ only in case count as one
   * suggestion.
   */
  private suggestionsFor(rows: ServerRow[], resource: string): Suggestion[] {
    const { displayField, sortKey = '' } = this.setting;
    return rows.map((row, resultIndex) => {
      const label = String(fieldReplace(displayField, row) ?? '');
      return {
        row,
        results: rows,
        resultIndex,
        value: label.toUpperCase(),
        label,
        sortKeys: sortKey.split(','),
        locateObj: this,
        resource,
      };
    });
  }

  /** Fetches the record of the chosen address and hands it over. */
  handleSelect(_event: unknown, { item }: { item: Suggestion }): void {
    const { row } = item;
    const wanted = String(item.resource).toLowerCase();
    const match = this.candidates.find(({ service }) => service?.datasource.toLowerCase() === wanted);
    const { service } = match ?? {};
    const { setting } = this;
    const fill = (template: string | undefined) => fieldReplace(template, row);
    const keyValue = service?.keyvalue && fill(service.keyvalue);
    // Each part falls back on the setting by itself. With no matching service, a keyValue template
    // of $(ADDR) and the row "1 Oak" ask for the key "1 Oak".
    const request = {
      datasource: match?.datasource || setting.datasource,
      keyName: service?.keyname || setting.keyName,
      keyValue: keyValue || fill(setting.keyValue),
      fields: service?.fields || setting.fields,
    };
    const isNewest = askNewest();
    showWaiting(this.searchBox, true);
    connectionOf(request.datasource, this.connectionId).getJson(
      'GetByKey.aspx',
      request,
      (answer) => {
        // An overtaken lookup leaves before it touches the waiting sign, which the newer one may
        // still need.
        if (!isNewest()) return;
        showWaiting(this.searchBox, false);
        const record = JSON2RecordSet(answer)[0]?.getByIndex(0);
        if (!record) {
          tellNothingFound(item.value);
          return;
        }
        // The key field and value set below must not change the record that is handed over beside
        // this one.
        const transformRecord = record.clone();
        const keyName = service?.transformkeyname || setting.transformKeyName;
        if (keyName) {
          transformRecord.setKeyField(keyName);
          transformRecord.val(keyName, fill(service?.transformkeyvalue || setting.transformKeyValue));
        }
        // A record without geometry is still handed over, with geometry and bounds undefined.
        const geometry = record.val('GEOMETRY');
        const result = {
          geometry: geometry?.toString(),
          record,
          row,
          params: this.zoomSettings,
          bounds: geometry?.getBounds(),
          transformRecord,
          mapName: this.mapName,
          resource: setting.geocodeSourceName,
          keyValue,
        };
        this.select({ results: [result] });
      },
      (failure) => {
        if (!isNewest()) return;
        showWaiting(this.searchBox, false);
        tellFailure(failure);
      },
    );
  }
}
