/** Something that the phone's back button closes while it lies on top. */
interface Layer {
  element: HTMLElement;
  goBack(): void;
}

/** In the order in which they were opened. */
const layers = new Set<Layer>();

/** Covers the whole app, however small it is itself. */
const OVER_ALL = 1_000_000;

/** Dialogs and balloons lie above the whole page. */
function heightOf({ element }: Layer): number {
  if (element.matches('dialog, [popover]')) return Infinity;
  return element.ariaModal === 'true' ? OVER_ALL : Number(getComputedStyle(element).zIndex) || 0;
}

/** What stands beside a higher one isn't covered by it, such as a drawing beside the step of a workflow. */
function covers(higher: Layer, layer: Layer): boolean {
  const height = heightOf(higher);
  if (height <= heightOf(layer)) return false;
  const [above, below] = [higher, layer].map(({ element }) => element.getBoundingClientRect());
  return (
    height >= OVER_ALL ||
    (above.left < below.right &&
      below.left < above.right &&
      above.top < below.bottom &&
      below.top < above.bottom)
  );
}

function goBack(): void {
  const open = [...layers].filter(({ element }) => element.checkVisibility({ visibilityProperty: true }));
  open.findLast((layer) => !open.some((other) => covers(other, layer)))?.goBack();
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
