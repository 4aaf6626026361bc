/*
 * Holds at most one record set for the contact details. `show` replaces whatever was there, and
 * `close` takes it away.
 */
import type { RecordSet } from '../../records/record-set.ts';

const CONTACTDETAILPANEL_SHOW = 'CONTACTDETAILPANEL_SHOW';
const CONTACTDETAILPANEL_CLOSE = 'CONTACTDETAILPANEL_CLOSE';

interface ContactDetailState {
  recordSet?: RecordSet | null;
}

export const show = (recordSet: RecordSet) => ({ type: CONTACTDETAILPANEL_SHOW, recordSet }) as const;
export const close = () => ({ type: CONTACTDETAILPANEL_CLOSE }) as const;

export function contactDetailReducer(
  state: ContactDetailState = {},
  action: ReturnType<typeof show> | ReturnType<typeof close>,
): ContactDetailState {
  switch (action.type) {
    case CONTACTDETAILPANEL_SHOW:
      return { ...state, recordSet: action.recordSet };
    case CONTACTDETAILPANEL_CLOSE:
      // After a close the field is null, but before the first `show` it is undefined: a reader has
      // to take both as nothing to show.
      return { ...state, recordSet: null };
    default:
      return state;
  }
}
