/*
 * Keeps the state of the one question put to the user: its buttons, the chosen button and whether
 * it is hidden. Setup merges the given params over the state, each added button goes to the end of
 * the list, and opening only lifts the hidden flag, so the question should be prepared before it
 * opens.
 */
import {
  CONFIRM_ADD_BUTTON,
  CONFIRM_BUTTON_CLICKED,
  CONFIRM_CLEAR,
  CONFIRM_CLOSE,
  CONFIRM_OPEN,
  CONFIRM_SETUP,
  type Question,
} from './actions.ts';

export interface Answer {
  buttonId: string;
  buttonLabel: string;
  onClick?: (() => void) | null;
  /** Name in the icon font, without "fa-". */
  icon?: string;
}

/** The branch "QEL.GC.Confirm": there is one question at a time. */
export interface ConfirmState extends Question {
  /** The last action. */
  type?: string;
  buttons: Answer[];
  selectedButtonId: string;
  isHidden: boolean;
}

const unasked = (): ConfirmState => ({
  buttons: [],
  selectedButtonId: '',
  isHidden: true,
  onCloseCallback: null,
});

export function confirmReducer(state: ConfirmState = unasked(), action: any): ConfirmState {
  const { type } = action;
  switch (type) {
    case CONFIRM_ADD_BUTTON: {
      const { buttonId, buttonLabel, onClick } = action;
      return { ...state, type, buttons: [...state.buttons, { buttonId, buttonLabel, onClick }] };
    }
    case CONFIRM_BUTTON_CLICKED:
      return { ...state, type, selectedButtonId: action.buttonId };
    case CONFIRM_OPEN:
      return { ...state, type, isHidden: false };
    case CONFIRM_CLOSE:
      // The defaults come last, so buttons, choice and callback are emptied, while the other
      // fields of the question and this `type` stay; `CONFIRM_CLEAR` drops those too.
      return { ...state, type, ...unasked() };
    case CONFIRM_SETUP:
      return { ...state, type, ...action.params };
    case CONFIRM_CLEAR:
      return unasked();
    default:
      return state;
  }
}
