/** A canvas beyond this many pixels a side costs more memory than phones have, or shows nothing at all. */
const LONGEST_SIDE = 4096;
/** Pixels of the page after which it meets those of the screen, also at densities such as 2.625. Between them a part is blurred. */
export const RASTER = 8;

/** Pixels of the screen for each of the page, on a canvas of that size. */
export function densityOf(width: number, height: number): number {
  return Math.min(window.devicePixelRatio || 1, LONGEST_SIDE / Math.max(width, height, 1));
}

/**
 * Gives a canvas its size on the page and as many pixels as the screen has there, so that it is as sharp as the text of
 * the page. Its context then draws in pixels of the page. Erases the canvas and resets all styles.
 */
export function sizeCanvas(
  canvas: HTMLCanvasElement,
  width: number,
  height: number,
  density = densityOf(width, height),
): number {
  canvas.width = Math.round(width * density);
  canvas.height = Math.round(height * density);
  canvas.style.width = `${canvas.width / density}px`;
  canvas.style.height = `${canvas.height / density}px`;
  canvas.getContext('2d')?.scale(density, density);
  return density;
}
