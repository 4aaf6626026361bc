import { findPlugin } from './runtime.ts';

/** Whether the device has a network at all; the data service may be out of reach all the same. */
export function isOnline(): boolean {
  return navigator.onLine !== false && findPlugin('navigator.connection.type') !== 'none';
}

/** Calls back whenever the network comes or goes; gives the function that ends it. */
export function watchNetwork(callback: (isOnline: boolean) => void): () => void {
  let last = isOnline();
  const ending = new AbortController();
  const check = () => {
    const now = isOnline();
    if (now === last) return;
    last = now;
    callback(now);
  };
  // The browser tells the window, the shell's plugin the document.
  for (const target of [window, document]) {
    for (const name of ['online', 'offline']) target.addEventListener(name, check, { signal: ending.signal });
  }
  return () => ending.abort();
}
