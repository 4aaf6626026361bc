import { useLayoutEffect, useReducer, useState } from 'preact/hooks';
import { type ListKind, ListLoader } from './list-loader.ts';
import type { FieldProps } from './types.ts';

/** The choices of a field, which are loaded once it is shown, and anew when its query changes. */
export function useLoadedList(field: FieldProps, kind: ListKind): ListLoader {
  const [loader] = useState(() => new ListLoader(kind, field));
  const [, redraw] = useReducer((drawings: number) => drawings + 1, 0);
  // A list that is at hand belongs to this drawing.
  loader.changed = undefined;
  loader.take(field);
  loader.changed = () => redraw(undefined);
  useLayoutEffect(() => () => loader.close(), [loader]);
  return loader;
}

/** Says that there is no list, and offers to ask again. */
export function ListFailure({ loader }: { loader: ListLoader }) {
  if (loader.list.status !== 'ERROR IN LOADING OPTIONS') return null;
  return (
    <p class="help-text list-failure" role="status">
      The choices could not be loaded.
      <button type="button" class="button" onClick={() => loader.loadAgain()}>
        Try again
      </button>
    </p>
  );
}
