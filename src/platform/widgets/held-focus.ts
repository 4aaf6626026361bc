/** What lies over the whole app, the newest at the end. */
const holders: HTMLElement[] = [];

function rootOf(element: Element): Element {
  const { parentElement: parent } = element;
  return !parent || parent === document.body ? element : rootOf(parent);
}

/** Dialogs and balloons lie beside the app, and notices over everything in it. */
function takeBack({ target }: FocusEvent): void {
  const holder = holders.at(-1)!;
  const element = target as Element;
  if (holder.contains(element) || element.closest('.is-translucent') || !rootOf(holder).contains(element))
    return;
  holder.focus({ preventScroll: true });
}

/**
 * From now on the keyboard doesn't get behind the element, which covers the app. Gives the function that ends this. The attribute
 * `inert` would have the browser style all that lies there anew, twice for each panel.
 */
export function holdFocus(element: HTMLElement): () => void {
  if (holders.push(element) === 1) document.addEventListener('focusin', takeBack);
  return () => {
    const place = holders.indexOf(element);
    if (place >= 0) holders.splice(place, 1);
    if (holders.length === 0) document.removeEventListener('focusin', takeBack);
  };
}
