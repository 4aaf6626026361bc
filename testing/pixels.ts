/** Red, green, blue and alpha at a pixel of the page, for which a phone's canvas has several of its own. */
export function paintOn(context: CanvasRenderingContext2D, x: number, y: number): number[] {
  return [...context.getImageData(x * devicePixelRatio, y * devicePixelRatio, 1, 1).data];
}
