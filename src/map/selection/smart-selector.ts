import { addCallback, type NamedCallbacks, notify } from '../../foundation/events/named-callbacks.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { countDown } from '../../foundation/util/count-down.ts';
import { error } from '../../foundation/util/log.ts';
import { DOUBLE_TAP_PAUSE } from '../../platform/map-control/taps.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { getJSONRow } from '../../records/answers/answer-rows.ts';
import { DEFAULT_KEYFIELD } from '../../records/key-fields.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { PixelReference } from '../../resources/pixels.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { IMapLayer } from '../object/map-layer.ts';
import type { QelMap } from '../object/types.ts';
import type { PointerEventRecord } from '../pointer/event-manager.ts';
import { drawnRows } from './drawn-rows.ts';
import { type Hit, type HitQuestion, isBeside, isDrawn, keyOf, locationOf } from './hits.ts';
import { touchedHits } from './lines-beside.ts';

/** Where the pointer was, as the map's pointer events tell it. */
type PointerPosition = Pick<PointerEventRecord, 'xy' | 'eventType' | 'cancel' | 'mapEvent'>;

/** Milliseconds between two looks whether a layer has loaded a tapped place by now, and after which none is taken. */
const LOADING_CHECK = 100;
const LONGEST_WAIT = 30_000;

/** Milliseconds until a data service that didn't answer is asked again. */
const SERVICE_PAUSE = 2000;

interface Tap {
  event: PointerPosition;
  /** What lies there: one list for each layer, the topmost first, which is empty until the layer has answered. */
  hits: Hit[][];
  /** The same without the lines beside it that it doesn't mean. */
  touched: Hit[][];
  /** What the tap means among them, with the records made of it. */
  chosen?: { hits: Hit[]; recordSet: RecordSet };
  /** How many layers have still to load the place, or to be answered for by the data service. */
  awaited: number;
  /** The user knows that the data service doesn't answer. */
  isUnanswered?: boolean;
}

interface SelectorEvents {
  /** The tap was no half of a double tap: what was selected before goes. */
  rlsSearching: () => void;
  /** The records of the topmost layer that has some there. They come again when a higher layer answers later. */
  rlsFound: (recordSet: RecordSet) => void;
  /** A tap has these records outlined. They are the ones to come, if no second tap follows: time to prepare. */
  rlsOutlined: (recordSet: RecordSet) => void;
  /** Nothing is known yet of a tapped place, because it is still being loaded. Null when no tap waits any more. */
  rlsAwaited: (position: PointerPosition | null) => void;
  /** A second tap followed: what was selected before stays, and the outline is to go. */
  rlsWithdrawn: () => void;
  /** All that lies at the tapped place, one list for each layer. It comes again whenever more of it is known. */
  rlsListed: (hits: Hit[][]) => void;
}

/**
 * Finds what lies under a tap. Layers that know their records answer at once; where others lie above them, their answer
 * takes that one's place when it comes.
 */
export class SmartSelector {
  observers: NamedCallbacks = {};

  // The lists and balloons that show what lies under the pointer read and write these.

  /** What was found last: one list of entries for each layer that has some, the topmost first, drawn or not. */
  rlsSortedList: Hit[][] = [];
  activeRLS: Hit | null = null;
  lastPosition: PointerPosition | null = null;
  lastClickedPosition: PointerPosition | null = null;
  /** The pointer is on such a list, and the map below is left alone. */
  mouseEnter = false;
  canceled = false;

  /** Shows an entry on its layer: `highlight.call(entry, event)`. */
  readonly highlight: (this: Hit, event?: unknown) => void;

  private highlightedLayer: IMapLayer | null = null;
  /** The tap that a second one may still follow. */
  private pending: Tap | null = null;
  /** The tap of which the selection comes. */
  private selected: Tap | null = null;
  private secondTap?: ReturnType<typeof setTimeout>;
  /** The tap that waits for a place to be loaded. */
  private awaiting: Tap | null = null;
  /** The tapped place of which the data service has told all. */
  private exhausted: PointerPosition | null = null;
  /** The tapped place of which the data service is to tell more, as long as somebody waits for that. */
  private searched: PointerPosition | null = null;
  /** Where the last tap was that has been answered. */
  private answered: PointerPosition | null = null;

  constructor(
    readonly _map: QelMap,
    readonly _appObj: ObjectRegistry,
  ) {
    const selector = this;
    this.highlight = function () {
      const { mouseEnter, lastPosition, lastClickedPosition } = selector;
      selector.outline(this, mouseEnter ? lastPosition : lastClickedPosition);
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
      if (!this.mouseEnter) this.answer(event);
    });
    // The second tap counts from its press.
    pointerEvents.addCallback('onmousedown', () => this.awaitSecondTap());
    pointerEvents.addCallback('onmousedoubleclick', () => this.withdraw());
  }

  /** Gives the callback back. */
  addCallback<Name extends keyof SelectorEvents>(
    name: Name,
    callback: SelectorEvents[Name],
  ): SelectorEvents[Name] {
    addCallback(this, name, callback);
    return callback;
  }

  private tell<Name extends keyof SelectorEvents>(
    name: Name,
    ...values: Parameters<SelectorEvents[Name]>
  ): void {
    notify(this, name, ...values);
  }

  private answer(event: PointerPosition): void {
    const references = this.askedReferences();
    const tap: Tap = { event, hits: references.map(() => []), touched: [], awaited: 0 };
    this.lastPosition = event;
    this.pending = tap;
    let isAsking = true;
    references.forEach((reference, place) => {
      const take = (hits: Hit[]) => {
        tap.hits[place] = hits;
        if (!isAsking && hits.length > 0) this.choose(tap);
      };
      try {
        this.ask(reference, tap, take);
      } catch (failure) {
        error(failure);
      }
    });
    isAsking = false;
    this.choose(tap);
    this.awaitAnswer(tap.awaited > 0 && !tap.chosen ? tap : null);
    this.awaitSecondTap();
  }

  /** While a second tap may follow, a tap outlines what it found, and changes nothing else. */
  private awaitSecondTap(): void {
    clearTimeout(this.secondTap);
    if (this.pending) this.secondTap = setTimeout(() => this.select(), DOUBLE_TAP_PAUSE);
  }

  private awaitAnswer(tap: Tap | null): void {
    if (tap === this.awaiting) return;
    this.awaiting = tap;
    this.tell('rlsAwaited', tap?.event ?? null);
  }

  private tellUnanswered(tap: Tap): void {
    if (tap !== this.awaiting || tap.isUnanswered) return;
    tap.isUnanswered = true;
    showToast('The data service can’t be reached.');
  }

  /** Decides anew with each answer. */
  private choose(tap: Tap): void {
    const isSelected = tap === this.selected;
    tap.touched = this.touchedBy(tap);
    if (isSelected) this.list(tap.touched);
    // What came too late for its tap, or comes while the next one is being decided on.
    if (tap !== (this.pending ?? this.selected)) return;
    const hits = meantHits(tap.touched);
    if (!hits || hits[0] === tap.chosen?.hits[0]) return;
    tap.chosen = { hits, recordSet: recordSetOf(hits) };
    if (tap === this.awaiting) this.awaitAnswer(null);
    if (isSelected) this.announce(tap);
    else {
      this.outline(hits[0], tap.event);
      this.tell('rlsOutlined', tap.chosen.recordSet);
    }
  }

  /** Pixels from the middle of a finger to its edge. */
  private get reach(): number {
    return (this._appObj.getObjectByName('PixelTolerance') ?? 0) / 2;
  }

  private touchedBy({ hits, event }: Pick<Tap, 'hits' | 'event'>): Hit[][] {
    const { _map: map } = this;
    return touchedHits(hits, this.reach, (x, y, reach) => {
      const location = locationOf({ map, e: event });
      const middle = (location && map.tryLocationToPixel(location, PixelReference.Control)) ?? event.xy;
      return this.findKnown({ xy: { x: middle.x + x, y: middle.y + y } }, reach);
    });
  }

  private select(): void {
    const tap = this.pending;
    if (!tap) return;
    this.pending = null;
    this.activeRLS = null;
    this.canceled = false;
    this.lastClickedPosition = this.answered = tap.event;
    this.searched = null;
    this.clearHighlight();
    this.tell('rlsSearching');
    this.selected = tap;
    this.list(tap.touched);
    this.announce(tap);
  }

  private list(hits: Hit[][]): void {
    this.rlsSortedList = hits.filter(({ length }) => length > 0);
    this.tell('rlsListed', this.rlsSortedList);
  }

  /** The user has chosen one of the records that lie at the tapped place. */
  selectEntry(entry: Hit): void {
    // A late answer must not take its place.
    this.selected = null;
    this.activeRLS = entry;
    this.outline(entry, this.lastClickedPosition);
    this.tell('rlsFound', recordSetOf([entry]));
  }

  /** What the device itself knows at a place, and of lines that lie beside it within the reach. */
  findKnown(position: HitQuestion['e'], reach?: number): Hit[][] {
    const found: Hit[][] = [];
    for (const reference of this.askedReferences()) {
      reference.search?.({ map: this._map, e: position, reach }, (_question, hits) => {
        if (hits?.length > 0) found.push(hits);
      });
    }
    return found;
  }

  /** Whether the data service may know more of the place that was tapped last. */
  mayKnowMore(): boolean {
    return this.exhausted === null || this.exhausted !== this.lastClickedPosition;
  }

  /**
   * Carries out the click that "More Results" of a list has marked. Where the user has clicked before, the data service
   * is asked what else there is.
   */
  answerMarked(): void {
    const event = this.lastClickedPosition;
    this.canceled = false;
    if (!event) return;
    if (event === this.answered) {
      this.searchFurther(event);
      return;
    }
    this.answer(event);
    clearTimeout(this.secondTap);
    this.select();
  }

  private searchFurther(event: PointerPosition): void {
    // On a slow line people tap again.
    if (event === this.searched) return;
    this.searched = event;
    const endNotice = tellWhenSlow('Looking for more…');
    const references = this.askedReferences();
    const known = references.map(() => [] as Hit[]);
    references.forEach((reference, place) => {
      reference.search?.({ map: this._map, e: event, reach: this.reach }, (_question, found) => {
        known[place] = found ?? [];
      });
    });
    const hits = this.touchedBy({ hits: known, event });
    const countHits = () => hits.flat().length;
    const countBefore = Math.max(countHits(), this.rlsSortedList.flat().length);
    let isUnanswered = false;
    const finishOne = countDown(references.length, () => {
      endNotice();
      if (event !== this.searched) return;
      this.searched = null;
      this.exhausted = isUnanswered ? null : event;
      if (countHits() > countBefore) this.list(hits);
      else if (isUnanswered) showToast('The data service can’t be reached.');
      else showToast('Nothing else was found here.');
    });
    references.forEach((reference, place) => {
      this.askService(reference, event, (found) => {
        isUnanswered ||= found === null;
        hits[place] = withNew(hits[place], found ?? []);
        finishOne();
      });
    });
  }

  private announce({ chosen, event }: Tap): void {
    if (!chosen) return;
    this.activeRLS = chosen.hits[0];
    this.outline(chosen.hits[0], event);
    this.tell('rlsFound', chosen.recordSet);
  }

  /** The tap was the second of two, which mean the map and not what lies on it. */
  private withdraw(): void {
    if (!this.pending) return;
    this.pending = null;
    clearTimeout(this.secondTap);
    this.clearHighlight();
    this.tell('rlsWithdrawn');
    const { selected } = this;
    if (!selected) return;
    if (selected.chosen) this.outline(selected.chosen.hits[0], selected.event);
    this.choose(selected);
  }

  /** The selection has become another one than the last tap's, whose late answers no longer count. */
  forget(): void {
    this.selected = null;
  }

  /** The user has gone on to something else, and waits for no answer to a tap any more. */
  dismiss(): void {
    this.forget();
    this.searched = null;
    this.withdraw();
    this.awaitAnswer(null);
  }

  /** From the topmost layer down. */
  private askedReferences(): ResourceReference[] {
    const layers = [...this._map.qelLayers].sort((one, other) => (other.zIndex ?? 0) - (one.zIndex ?? 0));
    return layers
      .filter(({ visibility }) => visibility !== false)
      .flatMap((layer) => layer.getResourceReferences() as ResourceReference[])
      .filter((reference) => reference.isVisible(this._map) && mayBeIdentified(reference));
  }

  /** Gives the answer of the layer or, for what it doesn't know, the first one of the data service and the layer. */
  private ask(reference: ResourceReference, tap: Tap, take: (hits: Hit[]) => void): void {
    const question = { map: this._map, e: tap.event, reach: this.reach };
    if (!reference.search) {
      this.askService(reference, tap.event, (hits) => take(hits ?? []));
      return;
    }
    const isBeingDrawn = () => this.isBeingDrawn(reference);
    reference.search(question, (_question, answer) => {
      const hits = answer ?? [];
      const under = hits.filter((hit) => !isBeside(hit));
      const isWaitingForPaint = under.length > 0 && !under.some(isDrawn) && isBeingDrawn();
      const isKnown = under.length > 0 || reference.isLoadedAt?.(question) !== false;
      take(hits);
      if (isKnown && !isWaitingForPaint) return;
      tap.awaited += 1;
      let isOpen = true;
      const finish = (found: Hit[] | null) => {
        if (!isOpen) return;
        isOpen = false;
        clearInterval(waiting);
        tap.awaited -= 1;
        if (found) take(withNew(found, hits.filter(isBeside)));
        if (tap.awaited > 0) return;
        if (!found) this.tellUnanswered(tap);
        if (tap === this.awaiting) this.awaitAnswer(null);
      };
      const end = performance.now() + LONGEST_WAIT;
      const waiting = setInterval(() => {
        const isWanted = tap === this.pending || tap === this.selected;
        if (!isWanted) {
          if (tap === this.awaiting) this.awaitAnswer(null);
          finish(null);
        } else if (isKnown ? !isBeingDrawn() : reference.isLoadedAt?.(question)) {
          clearInterval(waiting);
          reference.search?.(question, (_question, found) => finish(found ?? []));
        } else if (performance.now() > end) finish(isKnown ? hits : null);
      }, LOADING_CHECK);
      if (isKnown) return;
      // Without an answer of the data service, the layer may still get there, or the line come back.
      const askUntilAnswered = () =>
        this.askService(reference, tap.event, (found) => {
          if (found) finish(found);
          else {
            this.tellUnanswered(tap);
            setTimeout(() => isOpen && askUntilAnswered(), SERVICE_PAUSE);
          }
        });
      askUntilAnswered();
    });
  }

  /** Records that are on the device and still to be painted can't be told from those that the layer doesn't show. */
  private isBeingDrawn(reference: ResourceReference): boolean {
    return this._map.getQelLayerFromResRefOrRes(reference)?.displayCompleted === false;
  }

  /** Gives null when there is no answer. */
  private askService(
    reference: ResourceReference,
    event: PointerPosition,
    take: (hits: Hit[] | null) => void,
  ): void {
    const { x, y } = event.xy;
    const location =
      event.mapEvent?.location ?? this._map.tryPixelToLocation(event.xy, PixelReference.Control);
    if (!location) {
      take(null);
      return;
    }
    const position = { lat: location.latitude, lon: location.longitude, pixX: x, pixY: y };
    reference.locateOnService(position, this._map, ['*'], (answer) => {
      if (!answer) {
        take(null);
        return;
      }
      // By now the data service has told about the layer.
      const [rows = []] = reference.isIdentifiable() ? Object.values(getJSONRow(answer)) : [];
      const isDrawn = !reference.disableRendering;
      take(
        drawnRows(reference, rows).map((row) => ({
          record: { ...row, _qel_visible: isDrawn },
          resourceReference: reference,
          sfi: reference,
        })),
      );
    });
  }

  private outline({ record, resourceReference }: Hit, event: PointerPosition | null): void {
    this.clearHighlight();
    const layer = this._map.getQelLayerFromResRefOrRes(resourceReference);
    if (!event || !layer?.highlight) return;
    layer.highlight({ map: this._map, e: event, record });
    this.highlightedLayer = layer;
  }

  clearHighlight(): void {
    this.highlightedLayer?.clearHighlight?.();
    this.highlightedLayer = null;
  }
}

/** A layer of which the data service has told nothing yet is asked too, and what it told is asked for again. */
function mayBeIdentified(reference: ResourceReference): boolean {
  if (reference.isIdentifiable()) return true;
  const resource = reference.getResource();
  if (!reference.identifiablePreference || !resource || resource.getMetadata()) return false;
  resource.loadResourceMetadata();
  return true;
}

/** What a finger means: what it sees. Layers that are there to be asked, and draw nothing, come after all others. */
function meantHits(hits: Hit[][]): Hit[] | undefined {
  const drawn = hits.map((ofLayer) => ofLayer.filter(isDrawn));
  const undrawn = hits.map((ofLayer) =>
    ofLayer.filter(({ resourceReference }) => resourceReference.disableRendering),
  );
  return [...drawn, ...undrawn].find(({ length }) => length > 0);
}

/** The hits with those of the others that are no record among them. */
function withNew(hits: Hit[], others: Hit[]): Hit[] {
  const known = new Set(hits.map(keyOf));
  return [...hits, ...others.filter((hit) => !known.has(keyOf(hit)))];
}

function recordSetOf(hits: Hit[]): RecordSet {
  const { resourceReference } = hits[0];
  const resource = resourceReference.getResource();
  // What the layers note on their rows is no field of the record.
  const rows = hits.map(({ record: { _qel_visible, ...row } }) => row);
  const [recordSet] = JSON2RecordSet(
    rows,
    resource?.keyFields ?? [DEFAULT_KEYFIELD],
    resourceReference.getDataResourceName(),
    resource?.getMetadata()?.Schema,
  );
  return recordSet;
}
