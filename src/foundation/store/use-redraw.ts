import { useReducer } from 'preact/hooks';

/** Gives what draws the component anew, for one that also shows what is no state of its own. It stays the same function. */
export function useRedraw(): () => void {
  const [, redraw] = useReducer<number, void>((drawings) => drawings + 1, 0);
  return redraw;
}
