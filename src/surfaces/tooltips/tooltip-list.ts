/*
 * Fills a box on the map with one entry per listed record and a last entry that leads to a search
 * at the same place. showDisplay reads rlsSortedList and lastPosition from the selector, so
 * whoever calls it sets both first, as followMouse does. The list answers through the same
 * selector: it sets mouseEnter, activeRLS and the highlight, and while mouseEnter is true
 * followMouse leaves the list open. The content is built anew at each call, whereas the box is
 * kept in the registry and used again.
 */
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import type { QelMap } from '../../map/object/types.ts';
import { type Hit, keyOf } from '../../map/selection/hits.ts';
import type { SmartSelector } from '../../map/selection/smart-selector.ts';
import { addLines, isListed, nameOthers, tooltipLines } from './entries.ts';
import { fillBox, hideBox, makeEntry, makeMapBox, placeAbove, showBox } from './map-box.ts';
import { PlacedList } from './placed-list.ts';

interface TooltipListParameters {
  viewAllMessage: string;
  /** Pixels between the tip of the list's pointer and the pointer on the map. */
  verticalOffset: number;
  /**
   * The names are cut to this number before empty values drop out, so a field without a value uses
   * up a place too.
   */
  maxFields: number;
  /** Shows the way to more results even where there is none to begin with. */
  showIfEmpty?: boolean;
  /**
   * Needs two elements of class infoboxText-group, the first for the records and the second for
   * the closing entry. The pointer is optional, since placeAbove does without it.
   */
  html: string;
}

const BOX = 'mapTooltip';

/** Names all records with tooltips that lie under the resting pointer, above it. */
export class TooltipList extends PlacedList {
  static readonly DEFAULT_DISPLAY_PARAMS: TooltipListParameters = {
    viewAllMessage: 'More Results',
    verticalOffset: 10,
    maxFields: 20,
    html: '<ul class="infoboxText-group" style="max-height: 145px"></ul><ul class="infoboxText-group"></ul><div class="infoboxText-pointer"></div>',
  };

  readonly type = 'tooltip';
  /**
   * Null until the first showDisplay; hideDisplay may come earlier and then only resets the state.
   */
  private box: HTMLElement | null = null;

  constructor(
    _map: QelMap,
    private readonly registry: ObjectRegistry,
  ) {
    super();
  }

  showDisplay(selector: SmartSelector, displayParams?: Partial<TooltipListParameters>): void {
    const params = { ...TooltipList.DEFAULT_DISPLAY_PARAMS, ...displayParams };
    const box = this.findBox(selector);
    fillBox(box, params.html);
    const [list, last] = box.querySelectorAll<HTMLElement>('.infoboxText-group');
    // Each group is named on its own, so the numbers of nameless records start again at 1 in every
    // group.
    const entries = selector.rlsSortedList.flatMap((group) => this.makeEntries(group, selector, params));
    list.append(...entries);
    this.state.visible = entries.length > 0 || params.showIfEmpty === true;
    if (!this.state.visible) {
      // The box may still be on screen from an earlier call. Observers hear nothing in this case.
      hideBox(box);
      return;
    }
    last.append(this.makeMoreEntry(selector, params.viewAllMessage));
    const position = selector.lastPosition?.xy;
    // After disablePosition the list counts as visible although its box is neither placed nor
    // shown here; that is left to whoever disabled it.
    if (this.isPositioned && position) {
      // Measures the box, so it has to come after the entries are in. With a pointer at y 200, a
      // box 80 high, a tip of 10 and the offset of 10, the top lands at 200 - (80 + 10 + 10) =
      // 100.
      placeAbove(box, position, params.verticalOffset);
      showBox(box);
    }
    this.observers.notify('onDisplayComplete', {
      eventType: 'onDisplayComplete',
      layer: this,
      success: true,
    });
  }

  hideDisplay(selector: SmartSelector): void {
    this.state.visible = false;
    // followMouse shows no new list while this is true, so it must not outlast the list.
    selector.mouseEnter = false;
    if (this.box) hideBox(this.box);
    selector.clearHighlight();
  }

  /** The list of overlapping records stands in the same box. */
  private findBox({ _appObj, _map }: SmartSelector): HTMLElement {
    let box = _appObj.getObjectByName(BOX);
    if (!box) {
      box = makeMapBox(_map, 'infoboxText', 1);
      _appObj.addObject(BOX, box);
    }
    this.box = box;
    return box;
  }

  private makeEntries(
    group: Hit[],
    selector: SmartSelector,
    { maxFields }: TooltipListParameters,
  ): HTMLElement[] {
    const nameOther = nameOthers();
    return group.filter(isListed).map((entry) => {
      const item = document.createElement('li');
      item.className = 'infoboxText-value';
      item.append(this.makeEditIcon(entry));
      const lines = tooltipLines(entry, maxFields);
      // A record takes a number only when it has no lines: after one with lines, the first
      // nameless record of Notes is still "Notes 1".
      addLines(item, lines.length > 0 ? lines : [nameOther(entry)]);
      // highlight gets the entry as its this, not the selector.
      item.addEventListener('pointerenter', (event) => selector.highlight.call(entry, event));
      item.addEventListener('pointerleave', () => selector.clearHighlight());
      return item;
    });
  }

  private makeEditIcon(entry: Hit): HTMLElement {
    const icon = document.createElement('span');
    icon.className = 'tooltip_icon';
    icon.title = 'Edit Tooltip';
    icon.innerHTML =
      '<a href="#" aria-label="Edit Tooltip"><i class="fa fa-pencil" aria-hidden="true"></i></a>';
    icon.addEventListener('click', (event) => {
      // Keeps the link's "#" from changing the page's address.
      event.preventDefault();
      event.stopPropagation();
      const picker = this.registry.getObjectByName(ApplicationObjectNames.TOOLTIP_PICKER);
      picker?.load(entry.resourceReference, keyOf(entry));
      // The selector must not take this click for one on the map.
      this.state.clickable = false;
      // Runs in a later task, when the current click has been through all its listeners.
      setTimeout(() => {
        this.state.clickable = true;
      });
    });
    return icon;
  }

  private makeMoreEntry(selector: SmartSelector, text: string): HTMLElement {
    const more = makeEntry('infoboxText-showMore', text, () => {
      // Reads activeRLS, so it has to precede the line that clears it.
      preferActiveLayer(selector);
      selector.canceled = true;
      selector.activeRLS = null;
      const { lastPosition } = selector;
      if (!lastPosition) return;
      // Turns the stored event itself into a click, so that the search treats the resting place as
      // a tapped one. lastPosition and lastClickedPosition are the same object afterwards.
      Object.assign(lastPosition, { eventType: 'onmouseclick', cancel: false });
      selector.lastClickedPosition = lastPosition;
      selector.answerMarked();
    });
    more.addEventListener('pointerenter', () => {
      selector.mouseEnter = true;
      // The first entry of the first group decides which layer the search prefers; with no entries
      // the active one stays.
      selector.activeRLS = selector.rlsSortedList[0]?.[0] ?? selector.activeRLS;
    });
    more.addEventListener('pointerleave', () => selector.clearHighlight());
    const { box } = this;
    if (box) {
      // The box may show the other list by then.
      box.onpointerenter = () => {
        selector.mouseEnter = this.state.visible;
      };
      box.onpointerleave = () => {
        selector.mouseEnter = false;
      };
    }
    return more;
  }
}

/** What is identified next prefers the layer of the active entry. */
export function preferActiveLayer({ activeRLS, _appObj }: SmartSelector): void {
  const reference = activeRLS?.resourceReference;
  // Without an active entry the earlier preference stays in force.
  if (!reference) return;
  _appObj.getObjectByName(ApplicationObjectNames.IDENTIFY_COMMAND)?.setPreferredResource('USER', reference);
}
