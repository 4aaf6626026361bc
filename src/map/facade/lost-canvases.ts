import { notify } from './callbacks.ts';

/** Maps that are about to be painted again. */
const waiting = new WeakSet<object>();

/**
 * A phone that needs its graphics memory for something else, such as the camera, takes away what canvases show. Once they can be painted
 * on again, everybody who paints on the map hears of it as of a new view.
 *
 * @param forget has whoever owns the canvas know that nothing is on it any more
 */
export function repaintWhenLost(map: object, canvas: HTMLCanvasElement, forget?: () => void): void {
  canvas.addEventListener('contextrestored', () => {
    forget?.();
    if (waiting.has(map)) return;
    waiting.add(map);
    // All canvases of the page are lost together.
    setTimeout(() => {
      waiting.delete(map);
      notify(map, 'viewchangeend', { target: map });
    });
  });
}
