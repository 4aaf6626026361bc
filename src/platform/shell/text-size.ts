/** The text size of an iPhone as it is delivered, in pixels, and how much larger a text the screens are made for. */
const USUAL_SIZE = 17;
const LARGEST = 2;

/** Takes over the text size that the user has chosen for the whole phone, now and whenever the app comes back. */
export function followTextSize(): void {
  takeTextSize();
  document.addEventListener('visibilitychange', takeTextSize);
}

function takeTextSize(): void {
  const { documentElement: page } = document;
  const probe = page.appendChild(document.createElement('span'));
  const sizeOf = (font: string) => {
    probe.style.font = font;
    return Number.parseFloat(getComputedStyle(probe).fontSize);
  };
  // Android's web view enlarges texts by itself, and nothing else.
  page.style.setProperty('--text-zoom', String(sizeOf('100px serif') / 100));
  // An iPhone's leaves it to the page.
  if (CSS.supports('-webkit-touch-callout', 'none')) {
    const times = sizeOf('-apple-system-body') / USUAL_SIZE;
    page.style.fontSize = `${100 * Math.min(Math.max(times, 1), LARGEST)}%`;
  }
  probe.remove();
}
