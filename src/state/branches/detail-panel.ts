import type { RecordSet } from '../../records/record-set.ts';

export const DETAILPANEL_SHOW = 'DETAILPANEL_SHOW';
export const DETAILPANEL_CLOSE = 'DETAILPANEL_CLOSE';
export const DETAILPANEL_CLEAR = 'DETAILPANEL_CLEAR';

interface DetailPanelOptions {
  title?: string;
  /** The card takes the record as it is and runs no on-load commands. */
  isLoaded?: boolean;
}

export interface DetailPanelState {
  /** Type of the last action; the panel is gone while it is "DETAILPANEL_CLOSE". */
  status: string;
  recordSet?: RecordSet | null;
  connectionId?: string;
  options?: DetailPanelOptions | null;
}

export const show = (recordSet: RecordSet, connectionId?: string, options?: DetailPanelOptions) =>
  ({ type: DETAILPANEL_SHOW, recordSet, connectionId, options }) as const;
export const close = () => ({ type: DETAILPANEL_CLOSE }) as const;
/** Leaves the panel drawn, without a record. */
export const clear = () => ({ type: DETAILPANEL_CLEAR }) as const;

type DetailPanelAction = ReturnType<typeof show> | ReturnType<typeof close> | ReturnType<typeof clear>;

export function detailPanelReducer(
  state: DetailPanelState = { status: DETAILPANEL_CLOSE },
  action: DetailPanelAction,
): DetailPanelState {
  switch (action.type) {
    case DETAILPANEL_SHOW: {
      const { recordSet, connectionId, options } = action;
      return { ...state, recordSet, connectionId, options, status: DETAILPANEL_SHOW };
    }
    case DETAILPANEL_CLOSE:
    case DETAILPANEL_CLEAR:
      return { ...state, recordSet: null, options: null, status: action.type };
    default:
      return state;
  }
}
