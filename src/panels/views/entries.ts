import { useLayoutEffect, useRef } from 'preact/hooks';
import { askBeforeDiscarding, type Entries, openEntries } from '../../state/open-entries.ts';

/** A modal with entries has just gone; the one that has pushed it out appears in the same turn. */
let isHandingOver = false;

/**
 * A workflow goes from panel to panel, each of which appears before the last one goes; of modals, right after. What was
 * entered on the way would still be lost with the newest.
 */
function leave(entries: Entries, isModal: boolean): void {
  const place = openEntries.indexOf(entries);
  openEntries.splice(place, 1);
  if (!entries.hasAny) return;
  if (place < openEntries.length) openEntries[openEntries.length - 1].hasAny = true;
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
export const askBeforeClosingNewest = (goOn: () => void): void => askFirst(openEntries.slice(-1), goOn);

/** Keeps in mind whether the user entered something into a form of the panel; `note` hears its input events. */
export function useEntries(isHidden: boolean | undefined, isModal = false) {
  const entries = useRef<Entries>({ hasAny: false }).current;
  useLayoutEffect(() => {
    if (isHidden) return;
    if (isModal && isHandingOver) entries.hasAny = true;
    openEntries.push(entries);
    return () => leave(entries, isModal);
  }, [isHidden]);

  return {
    note(event: Event): void {
      if ((event.target as Element).closest('form')) entries.hasAny = true;
    },
    askFirst: (goOn: () => void) => askFirst([entries], goOn),
  };
}
