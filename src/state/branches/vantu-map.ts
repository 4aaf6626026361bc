/**
 * Remembers whether the map is hidden. Hiding and showing set one flag, and `openLeft` is carried
 * along as it was.
 */
const VANTUMAP_HIDE = 'VANTUMAP_HIDE';
const VANTUMAP_SHOW = 'VANTUMAP_SHOW';

interface MapViewState {
  openLeft: boolean;
  /**
   * Undefined until the first action, which reads as not hidden.
   */
  isHidden?: boolean;
}

export const hide = () => ({ type: VANTUMAP_HIDE }) as const;
export const show = () => ({ type: VANTUMAP_SHOW }) as const;

export function vantuMapReducer(
  state: MapViewState = { openLeft: false },
  action: ReturnType<typeof hide> | ReturnType<typeof show>,
): MapViewState {
  switch (action.type) {
    case VANTUMAP_HIDE:
      return { ...state, isHidden: true };
    case VANTUMAP_SHOW:
      return { ...state, isHidden: false };
    default:
      return state;
  }
}
