/** Where the keyboard was when something opened, and what that had been opened from, if it lay in something that opens itself. */
interface Opening {
  opener: HTMLElement | null;
  before?: Opening;
}

const openings = new WeakMap<Element, Opening>();

function openingFrom(opener: HTMLElement | null): Opening {
  for (let element: Element | null = opener; element; element = element.parentElement) {
    if (openings.has(element)) return { opener, before: openings.get(element) };
  }
  return { opener };
}

/**
 * Notes where the keyboard is while the element is about to open. Gives the function that takes it back there or, where that is gone
 * too, such as the menu or the last step of a workflow, to where that was opened from.
 */
export function rememberOpener(element: HTMLElement): () => void {
  const opening = openingFrom(document.activeElement as HTMLElement | null);
  openings.set(element, opening);
  return () => {
    for (let each: Opening | undefined = opening; each; each = each.before) {
      each.opener?.focus({ preventScroll: true });
      if (each.opener && each.opener === document.activeElement) return;
    }
  };
}

/** The same for what closes without a word: the keyboard is only taken back if it is in there when the returned function is called. */
export function keepWayBack(element: HTMLElement): () => void {
  const returnFocus = rememberOpener(element);
  const isInside = () => element.contains(document.activeElement);
  return () => {
    if (!isInside()) return;
    // Never within the drawing: a field that loses the focus may run commands.
    queueMicrotask(() => {
      if (document.activeElement === document.body || isInside()) returnFocus();
    });
  };
}
