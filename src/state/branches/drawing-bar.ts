const SHOW_DRAWING_BAR = 'SHOW_DRAWING_BAR';
const HIDE_DRAWING_BAR = 'HIDE_DRAWING_BAR';

/** A button of the bar. One that rests shows what will be possible. */
export interface DrawingBarButton {
  label: string;
  /** Of the icon font, without "fa-". */
  icon: string;
  isMain?: boolean;
  isResting?: boolean;
  onPress(): void;
}

/** What is shown while somebody draws, measures or changes a shape. */
export interface DrawingBarState {
  isShown: boolean;
  title: string;
  /** What to do next. */
  hint: string;
  /** How large it is so far. */
  measure: string;
  buttons: DrawingBarButton[];
}

const HIDDEN: DrawingBarState = { isShown: false, title: '', hint: '', measure: '', buttons: [] };

export const showDrawingBar = (bar: Omit<DrawingBarState, 'isShown'>) =>
  ({ type: SHOW_DRAWING_BAR, bar }) as const;
export const hideDrawingBar = () => ({ type: HIDE_DRAWING_BAR }) as const;

export function drawingBarReducer(
  state: DrawingBarState = HIDDEN,
  action: ReturnType<typeof showDrawingBar> | ReturnType<typeof hideDrawingBar>,
): DrawingBarState {
  switch (action.type) {
    case SHOW_DRAWING_BAR:
      return { ...action.bar, isShown: true };
    case HIDE_DRAWING_BAR:
      return HIDDEN;
    default:
      return state;
  }
}
