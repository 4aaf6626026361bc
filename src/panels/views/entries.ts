import { useLayoutEffect, useRef } from 'preact/hooks';
import { confirmNatively } from '../../platform/shell/dialogs.ts';

interface Entries {
  hasAny: boolean;
}

/** Of the panels that are shown, the newest last. */
const shown: Entries[] = [];

/** A modal with entries has just gone; the one that has pushed it out appears in the same turn. */
let isHandingOver = false;

/**
 * A workflow goes from panel to panel, each of which appears before the last one goes; of modals, right after. What was
 * entered on the way would still be lost with the newest.
 */
function leave(entries: Entries, isModal: boolean): void {
  const place = shown.indexOf(entries);
  shown.splice(place, 1);
  if (!entries.hasAny) return;
  if (place < shown.length) shown[shown.length - 1].hasAny = true;
  else if (isModal) {
    isHandingOver = true;
    queueMicrotask(() => {
      isHandingOver = false;
    });
  }
}

const DISCARD = 2;

/** Goes on at once where nothing would be lost with the panel, else only when the user says so. */
function askFirst(entries: Entries | undefined, goOn: () => void): void {
  if (!entries?.hasAny) {
    goOn();
    return;
  }
  confirmNatively(
    'What you entered here has not been saved. It will be lost when you close this.',
    (button) => {
      if (button !== DISCARD) return;
      entries.hasAny = false;
      goOn();
    },
    'Discard your entries?',
    ['Keep editing', 'Discard'],
  );
}

/** For a way out that lies beside the panel: it closes the newest. */
export const askBeforeClosingNewest = (goOn: () => void): void => askFirst(shown.at(-1), goOn);

/** Keeps in mind whether the user entered something into a form of the panel; `note` hears its input events. */
export function useEntries(isHidden: boolean | undefined, isModal = false) {
  const entries = useRef<Entries>({ hasAny: false }).current;
  useLayoutEffect(() => {
    if (isHidden) return;
    if (isModal && isHandingOver) entries.hasAny = true;
    shown.push(entries);
    return () => leave(entries, isModal);
  }, [isHidden]);

  return {
    note(event: Event): void {
      if ((event.target as Element).closest('form')) entries.hasAny = true;
    },
    askFirst: (goOn: () => void) => askFirst(entries, goOn),
  };
}
