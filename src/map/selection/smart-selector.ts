import type { ServerRow } from '../../foundation/connection/types.ts';
import { addCallback, callbacksOf, type NamedCallbacks } from '../../foundation/events/named-callbacks.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { JSON2RecordSet } from '../../records/answer-reader.ts';
import { getJSONRow } from '../../records/answer-rows.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { PixelReference } from '../facade/pixels.ts';
import type { IMapLayer } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import type { PointerEventRecord } from '../pointer/event-manager.ts';
import { DEFAULT_KEYFIELD } from '../resources/metadata.ts';
import type { ResourceReference } from '../resources/resource-reference.ts';

/** One record that lies under the finger. */
export interface SelectionEntry {
  record: ServerRow;
  resourceReference: ResourceReference;
  /** The object that was asked. */
  sfi?: unknown;
}

/** Where the pointer was, as the map's pointer events tell it. */
type PointerPosition = Pick<PointerEventRecord, 'xy' | 'eventType' | 'cancel' | 'mapEvent'>;

/**
 * Milliseconds after which a layer no longer keeps those below it waiting. A layer that asks the data service needs
 * some time on a phone, and what it shows must stay within reach above parcels that answer at once.
 */
const PATIENCE = 2500;

/**
 * Finds what lies under a tap. "rlsSearching" is raised when a tap begins a search, "rlsFound" with the records of the
 * topmost layer that has some there.
 */
export class SmartSelector {
  observers: NamedCallbacks = {};

  // The lists and balloons that show what lies under the pointer read and write these.

  /** What was found last: one list of entries for each layer that has some, the topmost first. */
  rlsSortedList: SelectionEntry[][] = [];
  activeRLS: SelectionEntry | null = null;
  lastPosition: PointerPosition | null = null;
  lastClickedPosition: PointerPosition | null = null;
  /** The pointer is on such a list, and the map below is left alone. */
  mouseEnter = false;
  canceled = false;

  /** Shows an entry on its layer: `highlight.call(entry, event)`. */
  readonly highlight: (this: SelectionEntry, event?: unknown) => void;

  private highlightedLayer: IMapLayer | null = null;
  private taps = 0;

  constructor(
    readonly _map: QelMap,
    readonly _appObj: ObjectRegistry,
  ) {
    const selector = this;
    this.highlight = function () {
      selector.showEntry(this);
    };
  }

  /** With `true`, taps are answered from now on. */
  init(answersTaps: boolean): void {
    const { EM: pointerEvents } = this._map;
    if (!answersTaps || !pointerEvents) return;
    pointerEvents.addCallback('onmousemove', (event?: PointerEventRecord) => {
      if (event) this.lastPosition = event;
    });
    pointerEvents.addCallback('onmouseclick', (event: PointerEventRecord) => {
      if (this.mouseEnter) return;
      this.lastPosition = event;
      this.lastClickedPosition = event;
      this.search(event).catch(error);
    });
  }

  /** Gives the callback back. */
  addCallback(name: 'rlsSearching' | 'rlsFound', callback: (recordSet: RecordSet) => void): typeof callback {
    addCallback(this, name, callback);
    return callback;
  }

  private tell(name: string, ...values: unknown[]): void {
    for (const callback of callbacksOf(this, name)) callback(...values);
  }

  private async search(event: PointerEventRecord): Promise<void> {
    const tap = ++this.taps;
    this.clearHighlight();
    this.rlsSortedList = [];
    this.activeRLS = null;
    this.canceled = false;
    this.tell('rlsSearching');

    const answers = this.askedReferences().map((reference) =>
      this.ask(reference, event).catch((failure): SelectionEntry[] => {
        error(failure);
        return [];
      }),
    );
    const patience = new Promise<SelectionEntry[]>((resolve) => setTimeout(resolve, PATIENCE, []));
    const inTime = answers.map((answer) => Promise.race([answer, patience]));
    const entries = (await firstWithEntries(inTime)) ?? (await firstWithEntries(answers));
    // The user has tapped somewhere else meanwhile.
    if (tap !== this.taps || !entries) return;

    this.rlsSortedList = [entries];
    this.activeRLS = entries[0];
    this.highlight.call(entries[0]);
    this.tell('rlsFound', recordSetOf(entries));
  }

  /** From the topmost layer down. */
  private askedReferences(): ResourceReference[] {
    const layers = [...this._map.qelLayers].sort((one, other) => (other.zIndex ?? 0) - (one.zIndex ?? 0));
    return layers
      .filter(({ visibility }) => visibility !== false)
      .flatMap((layer) => layer.getResourceReferences() as ResourceReference[])
      .filter((reference) => reference.isVisible(this._map) && reference.isIdentifiable());
  }

  /** A layer that knows its records answers by itself; for one that only shows images, the data service does. */
  private ask(reference: ResourceReference, event: PointerEventRecord): Promise<SelectionEntry[]> {
    return new Promise((resolve) => {
      if (typeof reference.search === 'function') {
        reference.search({ map: this._map, e: event }, (_params: unknown, entries: SelectionEntry[]) =>
          resolve(entries ?? []),
        );
        return;
      }
      const { x, y } = event.xy;
      const location =
        event.mapEvent?.location ?? this._map.tryPixelToLocation(event.xy, PixelReference.Control);
      if (!location) {
        resolve([]);
        return;
      }
      const position = { lat: location.latitude, lon: location.longitude, pixX: x, pixY: y };
      reference.locate(position, this._map, ['*'], (answer) => {
        const [rows = []] = Object.values(getJSONRow(answer));
        resolve(rows.map((record) => ({ record, resourceReference: reference, sfi: reference })));
      });
    });
  }

  private showEntry({ record, resourceReference }: SelectionEntry): void {
    this.clearHighlight();
    const layer = this._map.getQelLayerFromResRefOrRes(resourceReference);
    if (typeof layer?.highlight !== 'function') return;
    layer.highlight({ map: this._map, e: this.lastClickedPosition, record });
    this.highlightedLayer = layer;
  }

  clearHighlight(): void {
    this.highlightedLayer?.clearHighlight();
    this.highlightedLayer = null;
  }
}

/** In the order of the list, whichever answers sooner. */
async function firstWithEntries(answers: Promise<SelectionEntry[]>[]): Promise<SelectionEntry[] | undefined> {
  for (const answer of answers) {
    const entries = await answer;
    if (entries.length > 0) return entries;
  }
  return undefined;
}

function recordSetOf(entries: SelectionEntry[]): RecordSet {
  const { resourceReference } = entries[0];
  const resource = resourceReference.getResource();
  // What the layers note on their rows is no field of the record.
  const rows = entries.map(({ record: { _qel_visible, ...row } }) => row);
  const [recordSet] = JSON2RecordSet(
    rows,
    resource?.keyFields ?? [DEFAULT_KEYFIELD],
    resourceReference.getDataResourceName(),
    resource?.getMetadata()?.Schema,
  );
  return recordSet;
}
