import { createCommand } from '../../commands/base/create-command.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import type { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { addCallback } from '../../map/facade/callbacks.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { PointerEventRecord } from '../../map/pointer/event-manager.ts';
import type { SmartSelector } from '../../map/selection/smart-selector.ts';
import { DisambiguationDialog, type FreeRoom } from './disambiguation-dialog.ts';
import { Tooltip, type TooltipSwitch } from './tooltip.ts';
import { TooltipList } from './tooltip-list.ts';

/** Pixels that the pointer may go from its place before the list above it closes: enough to reach the list. */
const REACH = 40;

/** Tooltips are on until somebody switches them off. */
function makeTooltipSwitch(): TooltipSwitch {
  const onToggle = new QelEvent<{ state: boolean }>();
  const state = { state: true };
  onToggle.addCallback((change) => Object.assign(state, change));
  return { onToggle, stateNotify: () => onToggle._notify({ ...state }) };
}

/**
 * Has the map tell what lies at a tapped place when that is more than one record, and, where there is a mouse, what
 * lies under it.
 */
export function setupMapLists(selector: SmartSelector, registry: ObjectRegistry, freeRoom?: FreeRoom): void {
  const map: QelMap = selector._map;
  const dialog = new DisambiguationDialog(map, registry);
  if (freeRoom) dialog.freeRoom = freeRoom;
  registry.addObject('DisambiguationDialog', dialog);
  registry.addObject('globalTooltipToggle', makeTooltipSwitch());
  registry.addObject('tooltipPicker', {
    // By its name: the command needs all kinds of layers, and the first screen doesn't wait for those.
    load: (resource) =>
      createCommand('Qel.Toolkit.Commands.EditTooltipFields', { resource })?.exec({ resource }),
  });

  const tooltip = new Tooltip(map, registry);
  tooltip.updateActiveRLS({ displayParams: {}, showDisplay: false });
  tooltip.addCallbackEvents();
  const hideAll = () => {
    dialog.hideDisplay();
    tooltip.hideDisplay();
  };
  selector.addCallback('rlsSearching', hideAll);
  selector.addCallback('rlsListed', (groups) => {
    dialog.updateSortedList(groups);
    dialog.showDisplay(selector);
  });
  const placeList = () => {
    if (dialog.isVisible()) dialog.updateDisplayLocation();
  };
  selector.addCallback('rlsFound', () => {
    tooltip.hideDisplay();
    // Whoever hears this too opens a card, which takes some of the room.
    queueMicrotask(placeList);
  });
  addCallback(map, 'viewchange', () => {
    tooltip.hideDisplay();
    placeList();
  });
  addCallback(map, 'mapresize', placeList);

  if (matchMedia('(hover: hover)').matches) followMouse(selector, tooltip, dialog);
}

function followMouse(selector: SmartSelector, tooltip: Tooltip, dialog: DisambiguationDialog): void {
  const { _map: map, _appObj: registry } = selector;
  const list = new TooltipList(map, registry);
  let place = { x: 0, y: 0 };
  const hide = () => {
    if (list.state.visible) list.hideDisplay(selector);
  };
  map.EM?.addCallback('onmousepause', (event?: PointerEventRecord) => {
    if (!event || selector.mouseEnter || dialog.isVisible() || !tooltip.isEnabled()) return;
    place = event.xy;
    selector.lastPosition = event;
    selector.rlsSortedList = selector.findKnown(event);
    list.showDisplay(selector);
  });
  map.EM?.addCallback('onmousemove', (event?: PointerEventRecord) => {
    const isNear = event && Math.hypot(event.xy.x - place.x, event.xy.y - place.y) < REACH;
    if (!isNear && !selector.mouseEnter) hide();
  });
  map.EM?.addCallback('onmousedown', hide);
  selector.addCallback('rlsSearching', hide);
  addCallback(map, 'viewchange', hide);
}
