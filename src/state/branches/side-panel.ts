/*
 * Keeps the open side panels in a table by panel id, whose order of keys is the order of opening.
 * Showing a panel adds it, moves it to the end or replaces it in place, depending on what it held
 * before.
 */
import type { RecordSet } from '../../records/record-set.ts';
import { emptyTable, type Table, withEntry, withoutEntry } from './tables.ts';

const SIDEPANEL_SHOW = 'SIDEPANEL_SHOW';
const SIDEPANEL_CLOSE = 'SIDEPANEL_CLOSE';
const SIDEPANEL_CLOSEALL = 'SIDEPANEL_CLOSEALL';

export interface SidePanelEntry {
  recordSet: RecordSet;
  connectionId?: string;
  options?: Record<string, any>;
}

export interface SidePanelState {
  /** By panel id, in the order in which their lists were opened. */
  panels: Table<SidePanelEntry>;
}

export const show = (
  recordSet: RecordSet,
  connectionId: string | undefined,
  panelId: string,
  options?: Record<string, any>,
) => ({ type: SIDEPANEL_SHOW, recordSet, connectionId, options, panelId }) as const;
export const close = (panelId: string) => ({ type: SIDEPANEL_CLOSE, panelId }) as const;
export const closeAll = () => ({ type: SIDEPANEL_CLOSEALL }) as const;

export function sidePanelReducer(
  state: SidePanelState = { panels: emptyTable() },
  action: ReturnType<typeof show | typeof close | typeof closeAll>,
): SidePanelState {
  switch (action.type) {
    case SIDEPANEL_SHOW: {
      const { panelId, recordSet, connectionId, options } = action;
      const former = state.panels[panelId];
      // What was awaited keeps its place: meanwhile another list may have been opened over it.
      const isAnswer = former?.options?.isWaiting && !options?.isWaiting;
      // For a panel that isn't open, `former` is undefined and this is false; there is then
      // nothing to take out below.
      const isSameList = isAnswer || former?.recordSet === recordSet;
      // A key that is assigned again keeps its place, so it has to be removed first to move to the
      // end. With a and b open, another record set for a gives b, a; the same one with new options
      // leaves a, b. Ids that are whole numbers would be sorted by number instead.
      const others = isSameList ? state.panels : withoutEntry(state.panels, panelId);
      return { ...state, panels: withEntry(others, panelId, { recordSet, connectionId, options }) };
    }
    case SIDEPANEL_CLOSE: {
      const panels = withoutEntry(state.panels, action.panelId);
      return panels === state.panels ? state : { ...state, panels };
    }
    case SIDEPANEL_CLOSEALL:
      // With nothing open the same state goes back, so nobody sees a change.
      return Object.keys(state.panels).length === 0 ? state : { ...state, panels: emptyTable() };
    default:
      return state;
  }
}
