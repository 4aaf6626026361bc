import { useLayoutEffect, useMemo } from 'preact/hooks';
import {
  askBeforeDiscarding,
  type Entries,
  openEntries,
  type SharedAnswers,
} from '../../state/open-entries.ts';
import type { SurfacePanel } from '../state/types.ts';

/** A modal with entries has just gone; the one that has pushed it out appears in the same turn. */
let isHandingOver = false;

/**
 * A workflow goes from panel to panel, each of which appears before the last one goes; of modals, sometimes right after.
 * What was entered on the way would still be lost with the newest.
 */
function leave(entries: Entries, isModal: boolean): void {
  const place = openEntries.indexOf(entries);
  if (place < 0) return;
  openEntries.splice(place, 1);
  if (!entries.hasAny || entries.shared) return;
  const newer = openEntries.slice(place).findLast(({ isHidden }) => !isHidden);
  if (newer) newer.hasAny = true;
  else if (isModal) {
    isHandingOver = true;
    queueMicrotask(() => {
      isHandingOver = false;
    });
  }
}

function askFirst(entries: Entries[], goOn: () => void): void {
  askBeforeDiscarding(entries, () => {
    // Nor do they pass to a panel that follows.
    for (const each of entries) each.hasAny = false;
    goOn();
  });
}

/** For a way out that lies beside the panel: it closes the newest. */
export const askBeforeClosingNewest = (goOn: () => void): void =>
  askFirst(openEntries.filter(({ isHidden }) => !isHidden).slice(-1), goOn);

/** An owner of several panels tells by itself what was entered in any of them. */
function entriesOf(shared: SharedAnswers | undefined, panelKey: string | undefined): Entries {
  if (!shared) return { hasAny: false, isHidden: true, panelKey };
  return {
    get hasAny() {
      return shared.hasAny;
    },
    set hasAny(hasAny) {
      shared.hasAny = hasAny;
    },
    shared,
    isHidden: true,
    panelKey,
  };
}

/** Keeps in mind whether the user entered something into a form of the panel; `note` hears its input events. */
export function useEntries(
  { isHidden, panelKey, answers }: Pick<SurfacePanel, 'isHidden' | 'panelKey' | 'answers'>,
  isModal = false,
) {
  const entries = useMemo(() => entriesOf(answers, panelKey), []);
  useLayoutEffect(() => () => leave(entries, isModal), []);
  useLayoutEffect(() => {
    entries.isHidden = isHidden === true;
    if (entries.isHidden) return;
    if (isModal && isHandingOver && !entries.shared) entries.hasAny = true;
    const place = openEntries.indexOf(entries);
    if (place >= 0) openEntries.splice(place, 1);
    openEntries.push(entries);
  }, [isHidden]);

  return {
    note(event: Event): void {
      if ((event.target as Element).closest('form')) entries.hasAny = true;
    },
    askFirst: (goOn: () => void) => askFirst([entries], goOn),
  };
}
