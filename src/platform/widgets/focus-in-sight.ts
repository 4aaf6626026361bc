/** Whether somebody writes on at the end of a text that fills the page. */
const isAtLongEnd = (field: Element) =>
  field instanceof HTMLTextAreaElement &&
  field.offsetHeight > innerHeight / 2 &&
  field.selectionEnd === field.value.length;

/**
 * Who writes keeps the field in sight while the phone is turned, or while its keyboard takes half of the page. Not every web view
 * sees to it, and in a low window another element scrolls than before. A field with a list of its own comes with that.
 */
export function keepFocusInSight(): void {
  const sizeNow = () => [visualViewport?.width ?? innerWidth, visualViewport?.height ?? innerHeight];
  let size = sizeNow();
  const show = () => {
    const [width, height] = size;
    size = sizeNow();
    // The keyboard has gone, and whoever reads on elsewhere stays there.
    if (size[0] === width && size[1] >= height) return;
    const field = document.activeElement?.closest('input, textarea, select');
    if (!field) return;
    const place = field.closest('.theme-material') ?? field;
    place.scrollIntoView({ block: isAtLongEnd(field) ? 'end' : 'nearest' });
  };
  addEventListener('resize', show);
  visualViewport?.addEventListener('resize', show);
}
