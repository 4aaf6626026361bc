/**
 * Who writes keeps the field in sight while the phone is turned, or while its keyboard takes half of the page. Not every web view
 * sees to it, and in a low window another element scrolls than before. A field with a list of its own comes with that.
 */
export function keepFocusInSight(): void {
  const show = () => {
    const field = document.activeElement?.closest('input, textarea, select');
    (field?.closest('.theme-material') ?? field)?.scrollIntoView({ block: 'nearest' });
  };
  addEventListener('resize', show);
  visualViewport?.addEventListener('resize', show);
}
