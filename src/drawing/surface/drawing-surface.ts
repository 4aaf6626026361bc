import { repaintWhenLost } from '../../map/facade/lost-canvases.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { CanvasLayer } from './canvas-layer.ts';
import { grown, joined, type SurfaceBox } from './changed-box.ts';
import { RASTER, sizeCanvas } from './density.ts';

/** An outline as it was painted on an empty surface. */
interface PaintedOutline {
  /** Pixels, across and down by turns. */
  pixels: Float64Array;
  /** All else that its paint depends on. */
  looks: string;
}

/**
 * A canvas over a map, in pixels from the map's top-left corner. It follows neither the view nor the size of the map:
 * whoever paints on it repaints and resizes it.
 */
export interface DrawingSurface {
  /** What is painted on by now: ask for it before each paint. An empty surface takes no memory until then. */
  context: CanvasRenderingContext2D;
  /** Noted by whoever has painted it, for `clearPart`. Gone once the surface is cleared. */
  painted: PaintedOutline | null;
  /** Erases everything and resets all styles of the context, like `clear`. */
  resize(width: number, height: number): void;
  clear(): void;
  /**
   * Erases no more than a box in which something has changed and what lies close to it, and resets all styles. Until the
   * surface is cleared, paint reaches only there. A browser takes much longer to show a whole screen painted anew. False,
   * and nothing erased, when so much has changed that it isn't worth it.
   */
  clearPart(box: SurfaceBox): boolean;
  /** Takes the surface off the map for good. */
  dispose(): void;
}

/** Pixels around a change that are taken along, since what has moved will move on. */
const MARGIN = 64;
/** Milliseconds after which an empty surface gives its memory back. Most are painted on again for the next frame. */
const REST = 500;
/** Share of the surface beyond which a part isn't worth a canvas of its own. */
const LARGEST_PART = 0.4;

const contains = (outer: SurfaceBox, inner: SurfaceBox): boolean =>
  outer.left <= inner.left &&
  outer.top <= inner.top &&
  outer.right >= inner.right &&
  outer.bottom >= inner.bottom;

export function getDrawingSurface(
  map: ControlMap,
  zIndex?: number | null,
  id?: string | null,
): DrawingSurface {
  const layer = CanvasLayer.create(id, zIndex);
  const { canvas, partCanvas, stillCanvas } = layer;
  const whole = canvas.getContext('2d')!;
  const ofPart = partCanvas.getContext('2d')!;
  const still = stillCanvas.getContext('bitmaprenderer')!;
  let size = { width: 0, height: 0 };
  let density = 1;
  let context = whole;
  let isOpen = false;
  let resting: ReturnType<typeof setTimeout> | undefined;
  /** What is painted on the small canvas. The large one is empty there. */
  let part: SurfaceBox | null = null;

  /** As much of the box as lies on the surface, up to the next raster lines. */
  const onSurface = ({ left, top, right, bottom }: SurfaceBox): SurfaceBox => ({
    left: Math.floor(Math.max(0, left) / RASTER) * RASTER,
    top: Math.floor(Math.max(0, top) / RASTER) * RASTER,
    right: Math.ceil(Math.min(right, size.width) / RASTER) * RASTER,
    bottom: Math.ceil(Math.min(bottom, size.height) / RASTER) * RASTER,
  });

  const show = (shown: HTMLCanvasElement, isShown: boolean) => {
    shown.style.display = isShown ? 'block' : 'none';
  };

  const giveBack = () => {
    isOpen = false;
    canvas.width = canvas.height = 0;
  };

  const takeAsPart = (next: SurfaceBox) => {
    const { left, top, right, bottom } = next;
    whole.clearRect(left, top, right - left, bottom - top);
    Object.assign(partCanvas.style, { left: `${left}px`, top: `${top}px` });
    show(partCanvas, true);
    part = next;
    show(canvas, true);
    show(stillCanvas, false);
    void restBeside(next);
  };

  /** A canvas that can be painted on may be copied for every frame. A picture of it isn't, so that one takes its place. */
  const restBeside = async (own: SurfaceBox) => {
    const picture = await createImageBitmap(canvas).catch(() => null);
    if (!picture || part !== own) {
      picture?.close();
      return;
    }
    Object.assign(stillCanvas, { width: canvas.width, height: canvas.height });
    Object.assign(stillCanvas.style, { width: canvas.style.width, height: canvas.style.height });
    still.transferFromImageBitmap(picture);
    show(stillCanvas, true);
    show(canvas, false);
  };

  const surface: DrawingSurface = {
    get context() {
      clearTimeout(resting);
      if (!isOpen) density = sizeCanvas(canvas, size.width, size.height);
      isOpen = true;
      return context;
    },
    set context(given) {
      context = given;
    },
    painted: null,
    resize(width, height) {
      size = { width, height };
      surface.painted = null;
      if (isOpen) {
        density = sizeCanvas(canvas, width, height);
        clearTimeout(resting);
        resting = setTimeout(giveBack, REST);
      }
      if (!part) return;
      part = null;
      still.transferFromImageBitmap(null);
      for (const each of [stillCanvas, partCanvas]) {
        each.width = each.height = 0;
        show(each, false);
      }
      show(canvas, true);
      context = whole;
    },
    clear: () => surface.resize(size.width, size.height),
    clearPart(box) {
      // Somebody else's context has been put in place of ours.
      if (!isOpen || context !== (part ? ofPart : whole)) return false;
      const isInside = part !== null && contains(part, onSurface(box));
      const next = isInside ? part! : joined(part, onSurface(grown(box, MARGIN)));
      const [width, height] = [next.right - next.left, next.bottom - next.top];
      if (width * height >= LARGEST_PART * size.width * size.height) return false;
      if (!isInside) takeAsPart(next);
      sizeCanvas(partCanvas, width, height, density);
      ofPart.translate(-next.left, -next.top);
      context = ofPart;
      return true;
    },
    dispose() {
      map.layers.remove(layer);
      surface.clear();
      clearTimeout(resting);
      giveBack();
    },
  };
  surface.resize(map.getWidth(), map.getHeight());
  for (const each of [canvas, partCanvas]) repaintWhenLost(map, each, surface.clear);
  map.layers.insert(layer);
  return surface;
}
