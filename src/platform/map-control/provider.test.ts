/*
 * Runs the provider's loader alone, then loadMapControl() with an address that fails, so that the
 * fallback control has to take over.
 */
import { expect, test, vi } from 'vitest';
import { isMapControlLoaded, loadMapControl, mapControl } from './map-control.ts';
import { loadProviderControl } from './provider.ts';

test("the provider's script gets the key and announces its control through a function of the page", async () => {
  // The query with callback and key is appended to the data address and so lands in the script's
  // text, where the closing "//" turns it into a comment.
  const script = 'window.Microsoft = { Maps: { Map: class {}, Point: 1 } }; onMapControlLoaded(); //';
  const control = await loadProviderControl('a key', `data:text/javascript,${encodeURIComponent(script)}`);
  expect(control.Point).toBe(1);
  // URLSearchParams writes the key's space as "+".
  expect(document.head.querySelector('script[src*="key=a+key"]')).not.toBeNull();
});

test("without the provider's script there is a map all the same", async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Still false, since the test above called loadProviderControl() directly and only
  // loadMapControl() sets the page's control.
  expect(isMapControlLoaded()).toBe(false);
  expect(() => mapControl()).toThrow('loadMapControl');
  await loadMapControl({ mapKey: 'a key', scriptAddress: 'http://localhost:1/control.js' });
  expect(warned).toHaveBeenCalledOnce();
  expect(new (mapControl().Location)(1, 2).longitude).toBe(2);
  warned.mockRestore();
});
