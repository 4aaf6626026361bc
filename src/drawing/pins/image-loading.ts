import { keptPictureAt } from '../../offline/kept-files/kept-pictures.ts';

/** Milliseconds after which an image that could not be had is asked for again. */
const PAUSES = [1000, 3000, 10_000, 30_000];
const LAST_PAUSE = 60_000;

interface Loading {
  address: string;
  failures: number;
  timer?: ReturnType<typeof setTimeout>;
}

const loadings = new WeakMap<HTMLImageElement, Loading>();

/**
 * Shows the image at an address. While it can't be had nothing stands in its place, and it is asked for again after a
 * pause for as long as the element is on the page.
 */
export function showImage(image: HTMLImageElement, address: string): void {
  let loading = loadings.get(image);
  if (loading?.address === address) return;
  if (!loading) {
    loading = { address, failures: 0 };
    loadings.set(image, loading);
    listen(image, loading);
  }
  clearTimeout(loading.timer);
  loading.address = address;
  loading.failures = 0;
  image.alt = '';
  image.src = address;
}

function listen(image: HTMLImageElement, loading: Loading): void {
  image.draggable = false;
  image.addEventListener('load', () => {
    image.style.opacity = '';
    loading.failures = 0;
  });
  image.addEventListener('error', () => {
    const { address } = loading;
    // Without a network, the picture may be on the device.
    if (loading.failures === 0) {
      keptPictureAt(address).then((kept) => {
        if (kept && loading.address === address && image.style.opacity === '0') image.src = kept;
      });
    }
    // The browser's own sign for a broken image.
    image.style.opacity = '0';
    clearTimeout(loading.timer);
    loading.timer = setTimeout(
      () => {
        if (image.isConnected) image.src = loading.address;
        // The next one to show it asks anew.
        else loading.address = '';
      },
      PAUSES[loading.failures++] ?? LAST_PAUSE,
    );
  });
}
