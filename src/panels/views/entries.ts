import { useLayoutEffect, useMemo } from 'preact/hooks';
import { askBeforeDiscarding, type Entries, openEntries } from '../../state/open-entries.ts';
import type { SurfacePanel } from '../state/types.ts';

function askFirst(entries: Entries[], goOn: () => void): void {
  askBeforeDiscarding(entries, () => {
    // Nor are they asked for again in a panel that follows.
    for (const each of entries) each.hasAny = false;
    goOn();
  });
}

/** For a way out that lies beside the panel: it closes the newest. */
export const askBeforeClosingNewest = (goOn: () => void): void =>
  askFirst(openEntries.filter(({ isHidden }) => !isHidden).slice(-1), goOn);

/** An owner of several panels tells by itself what was entered in any of them. */
function entriesOf({ answers: shared, panelKey, title, id }: Partial<SurfacePanel>): Entries {
  if (!shared) return { hasAny: false, isHidden: true, panelId: id, panelKey, title };
  return {
    get hasAny() {
      return shared.hasAny;
    },
    set hasAny(hasAny) {
      shared.hasAny = hasAny;
    },
    get title() {
      return shared.title;
    },
    shared,
    behind: shared.behind,
    isHidden: true,
    panelId: id,
    panelKey,
  };
}

/** Keeps in mind whether the user entered something into a form of the panel; `note` hears its input events. */
export function useEntries(panel: Partial<SurfacePanel>) {
  const { isHidden } = panel;
  const entries = useMemo(() => entriesOf(panel), []);
  const leave = () => {
    const place = openEntries.indexOf(entries);
    if (place >= 0) openEntries.splice(place, 1);
  };
  useLayoutEffect(() => leave, []);
  useLayoutEffect(() => {
    entries.isHidden = isHidden === true;
    if (entries.isHidden) return;
    leave();
    openEntries.push(entries);
  }, [isHidden]);

  return {
    note(event: Event): void {
      if (!(event.target as Element).closest('form')) return;
      entries.hasAny = true;
    },
    askFirst: (goOn: () => void) => askFirst([entries], goOn),
  };
}
