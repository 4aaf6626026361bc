import type { IMapLayer } from '../../map/object/map-layer.ts';

/** What tells when it has drawn: streamed layers, and those of single images. */
interface DrawnLayer {
  addCallback(name: 'onDisplayComplete', callback: (event: { success?: boolean }) => void): string | number;
  removeCallback(name: 'onDisplayComplete', id: string | number): void;
}

export type MapLayer = IMapLayer & DrawnLayer;

/** Milliseconds; a layer that is hidden or removed never tells. */
const LONGEST_DRAWING = 5000;

/** Calls back once the layer has drawn, which it may have done by then. */
export type DisplayWaiter = (callback: (isShown: boolean) => void) => void;

/** Listens for the layer's next drawing. Where that doesn't come, the wait ends all the same. */
export function awaitDisplay(layer: MapLayer | null | undefined): DisplayWaiter {
  if (!layer) return (callback) => callback(true);
  let result: boolean | undefined;
  let waiting: ((isShown: boolean) => void)[] = [];
  const finish = (isShown: boolean) => {
    if (result !== undefined) return;
    result = isShown;
    clearTimeout(timer);
    layer.removeCallback('onDisplayComplete', id);
    for (const callback of waiting) callback(isShown);
    waiting = [];
  };
  const timer = setTimeout(() => finish(true), LONGEST_DRAWING);
  const id = layer.addCallback('onDisplayComplete', ({ success }) => finish(success !== false));
  return (callback) => {
    if (result === undefined) waiting.push(callback);
    else callback(result);
  };
}
