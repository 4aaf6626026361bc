import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { useRedraw } from '../../foundation/store/use-redraw.ts';
import { choose } from './choosing.ts';
import { type ListKind, ListLoader } from './list-loader.ts';
import type { FieldProps } from './types.ts';

/** The choices of a field, which are loaded once it is shown, and anew when its query changes. */
export function useLoadedList(field: FieldProps, kind: ListKind): ListLoader {
  const [loader] = useState(() => new ListLoader(kind, field));
  const redraw = useRedraw();
  // A list that is at hand belongs to this drawing.
  loader.changed = undefined;
  loader.take(field);
  loader.changed = redraw;
  useLayoutEffect(() => () => loader.close(), [loader]);
  return loader;
}

/**
 * Lets go of what was chosen from an earlier list, once the new one is there without it. It comes back with a list that has it: whoever
 * types leads the field through many. Who wants to go on before the new list is there waits for it.
 */
export function useListedChoice(
  field: FieldProps,
  { list, isAwaited }: ListLoader,
  chosen: readonly string[],
): void {
  const dropped = useRef<readonly string[]>([]);
  const isOpen = isAwaited && chosen.length > 0 && !field.hidden;
  useLayoutEffect(() => (isOpen ? field.awaitList() : undefined), [isOpen]);
  if (chosen.length > 0) dropped.current = [];
  useLayoutEffect(() => {
    const { newValues } = list;
    if (!newValues || isAwaited) return;
    const former = chosen.length > 0 ? chosen : dropped.current;
    const left = former.filter((value) => newValues.has(value));
    if (left.length === chosen.length) return;
    dropped.current = former;
    if (left.length < chosen.length) field.onLoss();
    choose(field, left.join());
  }, [list]);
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
