import { StoreManager } from '../foundation/store/store-manager.ts';
import { COMMAND_MENU_PANEL, FULL_SCREEN_PANEL, type PanelKind, WORKFLOW_PANEL } from './state/kinds.ts';
import type { SurfacePanel } from './state/types.ts';

/** As they lie on each other. */
const KINDS = [WORKFLOW_PANEL, COMMAND_MENU_PANEL, FULL_SCREEN_PANEL];

function topOf(kind: PanelKind): unknown {
  const { branch, list } = kind;
  const panels: SurfacePanel[] = StoreManager.get(`${branch}.${list}`) ?? [];
  const shown = panels.findLast(({ isHidden }) => !isHidden);
  // Beside a full-screen step there is no room for what stood beside the one before it.
  const owner = kind === FULL_SCREEN_PANEL ? undefined : shown?.answers;
  return shown && (owner ?? shown.panelKey ?? shown.id);
}

/** Tells apart what lies over the main screen; null where nothing does. Panels of one owner, such as steps, are the same. */
export function panelOnTop(): unknown {
  for (const kind of KINDS) {
    const top = topOf(kind);
    if (top) return top;
  }
  return null;
}

/** The same for the steps of workflows alone. */
export const stepOnTop = (): unknown => topOf(WORKFLOW_PANEL) ?? null;
