import { StoreManager } from '../foundation/store/store-manager.ts';
import { COMMAND_MENU_PANEL, FULL_SCREEN_PANEL, WORKFLOW_PANEL } from './state/kinds.ts';
import type { SurfacePanel } from './state/types.ts';

/** As they lie on each other. */
const KINDS = [WORKFLOW_PANEL, COMMAND_MENU_PANEL, FULL_SCREEN_PANEL];

/** Tells apart what lies over the main screen; null where nothing does. Panels of one owner, such as steps, are the same. */
export function panelOnTop(): unknown {
  for (const { branch, list } of KINDS) {
    const panels: SurfacePanel[] = StoreManager.get(`${branch}.${list}`) ?? [];
    const shown = panels.findLast(({ isHidden }) => !isHidden);
    if (shown) return shown.answers ?? shown.panelKey ?? shown.id;
  }
  return null;
}
