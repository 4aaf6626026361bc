/** Something that the phone's back button closes while it lies on top. */
interface Layer {
  element: HTMLElement;
  goBack(): void;
}

/** In the order in which they were opened. */
const layers = new Set<Layer>();

/** Dialogs and balloons lie above the whole page. */
const heightOf = ({ element }: Layer): number =>
  element.matches('dialog, [popover]') ? Infinity : Number(getComputedStyle(element).zIndex) || 0;

function goBack(): void {
  const visible = [...layers].filter(({ element }) => element.checkVisibility({ visibilityProperty: true }));
  const height = Math.max(...visible.map(heightOf));
  visible.findLast((layer) => heightOf(layer) === height)?.goBack();
}

/**
 * From now on the back button belongs to that element while nothing lies above it. Gives the function that ends this. As long as
 * somebody listens to the button, the phone itself does nothing with it; otherwise it leaves the app.
 */
export function takeBackButton(element: HTMLElement, goBackFrom: () => void): () => void {
  const layer = { element, goBack: goBackFrom };
  layers.add(layer);
  if (layers.size === 1) document.addEventListener('backbutton', goBack);
  return () => {
    if (layers.delete(layer) && layers.size === 0) document.removeEventListener('backbutton', goBack);
  };
}
