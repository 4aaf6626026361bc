import type { SurfaceBox } from '../../drawing/surface/changed-box.ts';
import type { Area } from '../renderer/canvas-place.ts';
import type { RecordCanvas } from '../renderer/canvas-renderer.ts';

/** A canvas beside the page, on which a layer draws a view. */
export interface DrawingCanvas extends RecordCanvas {
  painted: readonly SurfaceBox[];
  whole: Area;
  density: number;
  /** A view is being drawn on it. */
  isOpen: boolean;
}

export const NOWHERE: Area = { left: 0, top: 0, width: 0, height: 0 };

/** A canvas on which nothing has been drawn yet. */
export const UNTOUCHED = { painted: [], isShown: false, hasSymbols: false } satisfies Partial<RecordCanvas>;

/** Has no size, and so no memory, until it is opened. */
export function makeCanvas(): DrawingCanvas {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 0;
  const context = canvas.getContext('2d')!;
  return Object.assign(canvas, { context, whole: NOWHERE, density: 1, isOpen: false, ...UNTOUCHED });
}

/**
 * Canvases that were given back and still have their size, of all layers together. A new one costs a slow processor 60 ms before anything
 * is drawn on it, and each view of a map that is on the move needs two for every layer that shows something.
 */
const warm = new Set<DrawingCanvas>();
/**
 * No more than the layers of a usual map hold anyway while they draw: an iPhone has little memory for canvases. The other browsers tell
 * how many GB the device has.
 */
const MOST_WARM = (navigator as { deviceMemory?: number }).deviceMemory! >= 4 ? 6 : 3;
/** Milliseconds without a new view after which the map is at rest, and needs none. */
const REST = 5000;
let cooling: ReturnType<typeof setTimeout> | undefined;

function shrink(canvas: DrawingCanvas): void {
  canvas.width = canvas.height = 1;
  // A canvas without any painted pixel isn't told that the phone has taken away what the page shows.
  canvas.context.fillRect(0, 0, 1, 1);
}

function coolDown(): void {
  for (const canvas of warm) if (!canvas.isOpen) shrink(canvas);
  warm.clear();
}

/** Gives the canvas its size, with nothing on it. */
export function openCanvas(canvas: DrawingCanvas): void {
  const { whole, context } = canvas;
  canvas.isOpen = true;
  if (canvas.width === whole.width && canvas.height === whole.height) {
    context.reset();
    return;
  }
  canvas.width = whole.width;
  canvas.height = whole.height;
}

/** What was drawn on it is no longer needed. */
export function giveBack(canvas: DrawingCanvas): void {
  if (!canvas.isOpen) return;
  Object.assign(canvas, { isOpen: false, cachedRenderingProperty: null });
  if (warm.has(canvas) || warm.size < MOST_WARM) warm.add(canvas);
  else shrink(canvas);
  clearTimeout(cooling);
  cooling = setTimeout(coolDown, REST);
}

/** Nobody will draw on it any more. Some phones keep the memory of a canvas for long after it is gone. */
export function endCanvas(canvas: DrawingCanvas): void {
  warm.delete(canvas);
  canvas.width = canvas.height = 0;
}
