import type { QelEvent } from '../../foundation/events/event.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Hit } from '../../map/selection/hits.ts';
import type { PixelPoint } from '../../platform/map-control/types.ts';
import { addLines, isListed, nameOthers, tooltipLines } from './entries.ts';
import { fillBox, hideBox, type MapLocation, makeMapBox, pixelOf, placeAbove, showBox } from './map-box.ts';

/** Whether tooltips are wanted at all. */
export interface TooltipSwitch {
  onToggle: QelEvent<{ state: boolean }>;
  /** Tells the state as it is. */
  stateNotify(): void;
}

interface TooltipParameters {
  /** Pixels between the pointer's tip and the place. */
  verticalOffsetTooltip: number;
  maxFieldsTooltip: number;
  zIndexTooltip: number;
  htmlTooltip: string;
}

/** What has changed about the tooltip. */
export interface TooltipUpdate {
  record?: Hit;
  location?: MapLocation | null;
  /** Relative to the map. */
  point?: PixelPoint;
  displayParams?: Partial<TooltipParameters>;
  /** Whether to show it; yes unless told otherwise. */
  showDisplay?: boolean;
}

/** Shows what is known of one record above its place on the map. */
export class Tooltip {
  static readonly DEFAULT_DISPLAY_PARAMS: TooltipParameters = {
    verticalOffsetTooltip: 10,
    maxFieldsTooltip: 20,
    // Above the canvas of streamed layers, below the list of overlapping records.
    zIndexTooltip: 1,
    htmlTooltip:
      '<ul class="tooltipText-group" id="tooltip-group"></ul><div class="tooltipText-pointer" id="tooltip-pointer"></div>',
  };

  readonly type = 'tooltip';
  readonly state = { visible: false, clickable: true };
  readonly config = { tooltipEnabled: true };
  private entry: Hit | null = null;
  private place: PixelPoint | null = null;
  private displayParams: TooltipParameters | null = null;
  private box: HTMLElement | null = null;

  constructor(
    private readonly map: QelMap,
    private readonly registry: ObjectRegistry,
  ) {}

  /** Follows the switch of all tooltips and the list of overlapping records. */
  addCallbackEvents(): void {
    const tooltipSwitch = this.registry.getObjectByName('globalTooltipToggle');
    tooltipSwitch?.onToggle.addCallback((update) => this.updateState(update));
    tooltipSwitch?.stateNotify();
    const list = this.registry.getObjectByName('DisambiguationDialog');
    list?.entryEntered.addCallback((update) => this.updateActiveRLS(update));
    list?.onEnteredDialog.addCallback(() => this.hideDisplay());
    list?.onLeaveDialog.addCallback(() => this.hideDisplay());
  }

  updateState({ state }: { state: boolean }): void {
    this.config.tooltipEnabled = state;
  }

  isEnabled(): boolean {
    return this.config.tooltipEnabled;
  }

  isVisible(): boolean {
    return this.state.visible;
  }

  updateActiveRLS({ record, location, point, displayParams, showDisplay = true }: TooltipUpdate): void {
    if (record) this.entry = record;
    if (location) this.place = pixelOf(this.map, location);
    else if (point) this.place = point;
    if (displayParams) this.displayParams = { ...Tooltip.DEFAULT_DISPLAY_PARAMS, ...displayParams };
    if (showDisplay && this.isEnabled() && this.displayParams) this.showDisplay(this.displayParams);
  }

  showDisplay(displayParams?: Partial<TooltipParameters>): void {
    const params = { ...Tooltip.DEFAULT_DISPLAY_PARAMS, ...displayParams };
    this.displayParams = params;
    this.box ??= makeMapBox(this.map, 'tooltipText', params.zIndexTooltip);
    const { box, entry } = this;
    fillBox(box, params.htmlTooltip);
    // Unlike in the lists, a layer that is only there to be asked is told of even without tooltips.
    this.state.visible =
      entry !== null && (isListed(entry) || Boolean(entry.resourceReference.disableRendering));
    if (!entry || !this.state.visible) {
      hideBox(box);
      return;
    }
    const item = document.createElement('li');
    item.className = 'tooltipText-value';
    item.id = 'tooltip-text';
    const lines = tooltipLines(entry, params.maxFieldsTooltip);
    addLines(item, lines.length > 0 ? lines : [nameOthers()(entry)]);
    box.querySelector('#tooltip-group')?.append(item);
    if (this.place) placeAbove(box, this.place, params.verticalOffsetTooltip);
    showBox(box);
  }

  hideDisplay(): void {
    if (!this.state.visible || !this.box) return;
    this.state.visible = false;
    hideBox(this.box);
  }
}
