/** How many things lie over an element. */
const covers = new Map<HTMLElement, number>();

/** Takes from the keyboard and from screen readers what something covers. Gives the way to end that. */
export function keepOutOfReach(elements: readonly HTMLElement[]): () => void {
  const count = (more: number) => {
    for (const element of elements) {
      const left = (covers.get(element) ?? 0) + more;
      if (left > 0) covers.set(element, left);
      else covers.delete(element);
      element.inert = left > 0;
    }
  };
  count(1);
  return () => count(-1);
}

/** All that an element covers which lies over the whole app, except what fits the selector. Dialogs and notices lie beside the app. */
export function surroundingsOf(element: HTMLElement, isAbove: string): HTMLElement[] {
  const { parentElement: parent } = element;
  if (!parent || parent === document.body) return [];
  const beside = ([...parent.children] as HTMLElement[]).filter(
    (other) => other !== element && !other.matches(isAbove),
  );
  return [...beside, ...surroundingsOf(parent, isAbove)];
}
