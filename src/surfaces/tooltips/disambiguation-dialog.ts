/*
 * Lets the user choose between records that were hit by the same tap. The caller hands over the
 * hits with updateSortedList and then calls showDisplay, which builds one entry for each listed
 * hit and shows a list only when there are at least two. While it is visible, a timer, the back
 * button, the close entry, a choice or the deletion of a listed record can end it, and all of them
 * go through hideDisplay. One box element is made on first use and serves every later tap.
 */
import { QelEvent } from '../../foundation/events/event.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Hit } from '../../map/selection/hits.ts';
import type { SmartSelector } from '../../map/selection/smart-selector.ts';
import { takeBackButton } from '../../platform/shell/back-button.ts';
import { isListed, nameOthers } from './entries.ts';
import { fillBox, hideBox, type MapLocation, makeEntry, makeMapBox, pixelOf, showBox } from './map-box.ts';
import { PlacedList } from './placed-list.ts';
import type { TooltipUpdate } from './tooltip.ts';
import { preferActiveLayer } from './tooltip-list.ts';

interface DisambiguationParameters {
  viewAllMessage: string;
  /** Pixels between the tapped place and the list. */
  verticalOffset: number;
  maxFields: number;
  zIndex: number;
  /** Whether the tooltip tells more of the entry under the pointer. */
  showTooltipInDialog: boolean;
  /** Milliseconds without the pointer until the list hides itself. */
  dialogTimeout: number;
  /**
   * When false, no timer is started and the list stays until something else hides it.
   */
  enableDialogTimeout: boolean;
  /**
   * The markup must keep the two ids infoboxText-recordList and infoboxText-showMoreLabel, because
   * showDisplay looks them up to place the entries.
   */
  html: string;
}

/**
 * Both ends are positions, not a start and a length.
 */
type Span = readonly [from: number, to: number];

/** The part of the map that nothing covers, in pixels. */
export type FreeRoom = () => { x: Span; y: Span };

/** Pixels between the list and what it must not cover. */
const MARGIN = 8;

/** Where something so long comes to lie between the ends, as near as can be to where it is wanted. */
function within([from, to]: Span, wanted: number, length: number): number {
  // In a span from 0 to 400, a length of 100 wanted at 350 comes to 292, and one wanted at -20
  // comes to 8. If the thing is longer than the span, the outer max wins, so its start stays in
  // view and its end runs over.
  return Math.max(from + MARGIN, Math.min(wanted, to - length - MARGIN));
}

/** Names the records that lie on top of each other at a tapped place, below it. */
export class DisambiguationDialog extends PlacedList {
  static readonly DEFAULT_DISPLAY_PARAMS: DisambiguationParameters = {
    viewAllMessage: 'More Results',
    verticalOffset: 10,
    maxFields: 20,
    zIndex: 2,
    showTooltipInDialog: true,
    dialogTimeout: 5000,
    enableDialogTimeout: true,
    html: '<ul class="infoboxText-group" id="infoboxText-recordList"></ul><ul class="infoboxText-group id-infoboxText-showMoreLabel" id="infoboxText-showMoreLabel"></ul>',
  };

  readonly type = 'dialog';
  /** The pointer is on an entry. */
  readonly entryEntered = new QelEvent<TooltipUpdate>();
  readonly onEnteredDialog = new QelEvent<void>();
  readonly onLeaveDialog = new QelEvent<void>();
  /** Where the list may lie. */
  freeRoom: FreeRoom = () => ({ x: [0, this.map.getWidth()], y: [0, this.map.getHeight()] });

  /**
   * These three flags follow the pointer over the records, the close entry and the whole box, and
   * are read through the isEntered methods.
   */
  private isOnList = false;
  private isOnClose = false;
  private isOnBox = false;
  private groups: Hit[][] = [];
  /**
   * Keeps the place of the last tap, so a display whose selector has no clicked position uses the
   * former place.
   */
  private location: MapLocation | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private params = DisambiguationDialog.DEFAULT_DISPLAY_PARAMS;
  private box: HTMLElement | null = null;
  /**
   * Ends the record watches of the list on show; empty until watchRecords sets it.
   */
  private endWatching = () => {};
  private leaveBackButton = () => {};

  constructor(
    private readonly map: QelMap,
    private readonly registry: ObjectRegistry,
  ) {
    super();
  }

  /** The records of the tap: one list for each layer. */
  updateSortedList(groups: Hit[][]): void {
    // Only stores the hits. Nothing on the screen changes until showDisplay runs.
    this.groups = groups;
  }

  getLocation(): MapLocation | null {
    return this.location;
  }

  isVisible(): boolean {
    return this.state.visible;
  }

  isEnteredEntry(): boolean {
    return this.isOnList;
  }

  isEnteredClose(): boolean {
    return this.isOnClose;
  }

  isEnteredDialog(): boolean {
    return this.isOnBox;
  }

  showDisplay(selector: SmartSelector, displayParams?: Partial<DisambiguationParameters>): void {
    // Starts from the defaults each time, so settings given for one tap do not carry over to the
    // next.
    this.params = { ...DisambiguationDialog.DEFAULT_DISPLAY_PARAMS, ...displayParams };
    // A list that is still open must release its watches and the back button first, since both
    // fields are overwritten below.
    this.hideDisplay();
    this.awaitInactivity();
    const box = this.findBox();
    fillBox(box, this.params.html);
    const clicked = selector.lastClickedPosition?.mapEvent?.location;
    if (clicked) this.location = { latitude: clicked.latitude, longitude: clicked.longitude };

    const entries = this.groups.flatMap((group) => this.makeEntries(group, selector));
    // A single record leaves nothing to choose, so one entry or none keeps the list hidden.
    this.state.visible = entries.length > 1;
    if (!this.state.visible) {
      // The countdown was started above, before the number of entries was known.
      clearTimeout(this.timer);
      return;
    }
    this.watchRecords();
    this.leaveBackButton = takeBackButton(box, () => this.hideDisplay());
    const list = box.querySelector<HTMLElement>('#infoboxText-recordList');
    list?.append(...entries);
    list?.addEventListener('pointerenter', () => {
      this.isOnList = true;
    });
    list?.addEventListener('pointerleave', () => {
      this.isOnList = false;
    });
    // The entry for more results appears only if the selector may know more than these hits; the
    // close entry is there in either case.
    const further = selector.mayKnowMore() ? [this.makeMoreEntry(selector)] : [];
    box.querySelector('#infoboxText-showMoreLabel')?.append(...further, this.makeCloseEntry());
    if (this.isPositioned) this.updateDisplayLocation();
    // Observers are told only when a list is really shown, as the early return above skips this.
    this.observers.notify('onDisplayComplete', {
      eventType: 'onDisplayComplete',
      layer: this,
      success: true,
    });
  }

  /** Puts the list below its place, above it where there is no room below, or else as near as can be. */
  updateDisplayLocation(): void {
    const { box, location } = this;
    // Without a known place, a pixel for it or a box there is nothing to position, and the box is
    // not shown either.
    const pixel = location && pixelOf(this.map, location);
    if (!box || !pixel) return;
    const { offsetWidth: width, offsetHeight: height } = box;
    const room = this.freeRoom();
    const { verticalOffset } = this.params;
    const below = pixel.y + verticalOffset;
    const above = pixel.y - verticalOffset - height;
    // Take a free height of 0 to 200, an offset of 10 and a list 120 high. A tap at 180 gives
    // below 190 and above 50, so the list goes above at 50. A tap at 100 gives below 110 and above
    // -30: neither side has room, and within moves it to 72, over the tapped place.
    const isAbove = below + height > room.y[1] && above >= room.y[0];
    box.style.left = `${within(room.x, pixel.x - width / 2, width)}px`;
    // A list too high for the room with both margins keeps its place below the tap and runs over
    // the edge.
    const hasRoom = height + 2 * MARGIN <= room.y[1] - room.y[0];
    box.style.top = `${isAbove ? above : hasRoom ? within(room.y, below, height) : below}px`;
    showBox(box);
  }

  hideDisplay(): void {
    // Does nothing for a list that is not on show, so timer, back button and watches may all call
    // it without checking.
    if (!this.state.visible || !this.box) return;
    clearTimeout(this.timer);
    this.endWatching();
    this.leaveBackButton();
    this.state.visible = false;
    // The flags are reset by hand, so none of them depends on a pointerleave from a box that is
    // about to be hidden.
    this.isOnList = this.isOnClose = this.isOnBox = false;
    hideBox(this.box);
  }

  /** Nobody is to choose a record that has just been deleted, here or by somebody else. */
  private watchRecords(): void {
    // One watch is set for each hit. A reference without a resource gives undefined, which is why
    // the ends are called with a question mark.
    const ends = this.groups.flat().map(({ record, resourceReference }) =>
      resourceReference.getResource()?.watchRecords(({ action, records: [changed] }) => {
        if (action === 'Delete' && changed.val('_QEL_ID') === record._QEL_ID) this.hideDisplay();
      }),
    );
    this.endWatching = () => {
      for (const end of ends) end?.();
    };
  }

  private awaitInactivity(): void {
    // Clearing first leaves at most one countdown running, and each call starts the full time
    // again.
    clearTimeout(this.timer);
    const { enableDialogTimeout, dialogTimeout } = this.params;
    if (enableDialogTimeout) this.timer = setTimeout(() => this.hideDisplay(), dialogTimeout);
  }

  private findBox(): HTMLElement {
    // The listeners below are attached once, when the box is made, and later calls return the same
    // element.
    if (this.box) return this.box;
    const box = makeMapBox(this.map, 'infoboxText', this.params.zIndex);
    box.id = 'dialogbox';
    box.addEventListener('pointerenter', () => {
      this.isOnBox = true;
      this.onEnteredDialog._notify();
      // The list does not vanish under the pointer; leaving the box starts a new countdown.
      clearTimeout(this.timer);
    });
    box.addEventListener('pointerleave', () => {
      this.isOnBox = false;
      this.onLeaveDialog._notify();
      this.awaitInactivity();
    });
    this.registry.addObject('mapTooltip', box);
    this.box = box;
    return box;
  }

  private makeEntries(group: Hit[], selector: SmartSelector): HTMLElement[] {
    // Each layer's group gets its own namer for records that have no name.
    const nameOther = nameOthers();
    return group.filter(isListed).map((entry) => {
      const name = this.nameOf(entry) || nameOther(entry);
      const item = makeEntry('infoboxText-value', name, () => {
        // Hides the list before the selection begins, so whatever the selection opens does not
        // meet it.
        this.hideDisplay();
        selector.selectEntry(entry);
      });
      item.addEventListener('pointerenter', (event) => {
        // Read when the pointer enters, not when the entry is made, so the tooltip gets the
        // current place and settings.
        const { location, params } = this;
        this.entryEntered._notify({ record: entry, location, showDisplay: params.showTooltipInDialog });
        // The highlight method expects the hit as its this value.
        selector.highlight.call(entry, event);
      });
      item.addEventListener('pointerleave', () => selector.clearHighlight());
      return item;
    });
  }

  /** A site often has the name of the parcel that it lies on: then the layer tells which is which. */
  private nameOf({ record, resourceReference }: Hit): string {
    const name = String(record._DESCRIPTOR || '');
    // If Sites and Parcels both hit a record named Mill, the entries read "Mill, Sites" and "Mill,
    // Parcels". Two hits called Mill from the same layer both stay Mill. A missing name comes back
    // empty, and makeEntries then asks the namer instead.
    const isShared = this.groups
      .flat()
      .some((other) => other.resourceReference !== resourceReference && other.record._DESCRIPTOR === name);
    return name && isShared && resourceReference.title ? `${name}, ${resourceReference.title}` : name;
  }

  private makeMoreEntry(selector: SmartSelector): HTMLElement {
    const more = makeEntry('infoboxText-showMore', this.params.viewAllMessage, () => {
      preferActiveLayer(selector);
      // The state of the selector is set first, because answerMarked is called last and works from
      // it.
      selector.canceled = true;
      selector.activeRLS = null;
      if (selector.lastPosition) selector.lastPosition.eventType = 'onmouseclick';
      if (selector.lastClickedPosition) selector.lastClickedPosition.cancel = false;
      selector.answerMarked();
    });
    more.addEventListener('pointerenter', () => {
      selector.clearHighlight();
      // Points the selector at the first hit of the first group, and leaves its present one if
      // there are no hits.
      selector.activeRLS = this.groups[0]?.[0] ?? selector.activeRLS;
    });
    more.addEventListener('pointerleave', () => selector.clearHighlight());
    return more;
  }

  private makeCloseEntry(): HTMLElement {
    const close = makeEntry('infoboxText-close', 'Close', () => this.hideDisplay());
    // The close entry lies outside the record list, so the list's own flag does not cover it.
    close.addEventListener('pointerenter', () => {
      this.isOnClose = true;
    });
    close.addEventListener('pointerleave', () => {
      this.isOnClose = false;
    });
    return close;
  }
}
