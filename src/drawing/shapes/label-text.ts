import { UtmZone } from '../../geometry/earth/utm.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';

/** The height of a line of text is taken as the width of this one. */
const LINE_SAMPLE = 'mi';

/** Font sizes, in pixels, from which the growth of a line is told. */
const SMALL = 8;
const LARGE = 72;

/** The font of a label as a canvas takes it. */
export function labelFont(properties: RenderingProperties, pixels: number): string {
  const { FONT_STYLE, FONT_WEIGHT, FONT_FAMILY } = properties;
  const style = FONT_STYLE ? `${String(FONT_STYLE).toLowerCase()} ` : '';
  const weight = FONT_WEIGHT ? `${String(FONT_WEIGHT).toLowerCase()} ` : '';
  const family = FONT_FAMILY ? String(FONT_FAMILY).replace(/[_-]/g, ' ') : 'sans-serif';
  return `${style}${weight}${pixels}px ${family}`;
}

/** The height of a line in the context's font. */
export function lineHeightOf(context: CanvasRenderingContext2D): number {
  return context.measureText(LINE_SAMPLE).width;
}

/** Points to pixels. */
export function pixelsOfPoints(points: unknown): number {
  return Math.round((Number(points) * 4) / 3);
}

/** A height on the ground around a place, in pixels; both ends of it count. */
export function pixelsOfHeight(
  place: PlanePoint,
  metres: number,
  pixelYOf: (place: PlanePoint) => number,
): number {
  const zone = UtmZone.at(place);
  const { x, y } = zone.project(place);
  const north = pixelYOf(zone.unproject({ x, y: y + metres / 2 }));
  const south = pixelYOf(zone.unproject({ x, y: y - metres / 2 }));
  return south - north + 1;
}

/**
 * The font size, in whole pixels, whose lines come closest to a height; 0 when there is none. The context is left with
 * the font of the last size that was tried.
 */
export function fontSizeFor(
  height: number,
  context: CanvasRenderingContext2D,
  fontOf: (pixels: number) => string,
): number {
  const measure = (pixels: number) => {
    context.font = fontOf(pixels);
    return lineHeightOf(context);
  };
  const small = measure(SMALL);
  const growth = (measure(LARGE) - small) / (LARGE - SMALL);
  let size = SMALL + Math.round((height - small) / growth);
  if (!(size > 0) || !Number.isFinite(size)) return 0;
  let distance = Math.abs(height - measure(size));
  const step = height < lineHeightOf(context) ? -1 : 1;
  while (size + step >= 1) {
    const next = Math.abs(height - measure(size + step));
    if (next > distance) break;
    size += step;
    if (next === distance) break;
    distance = next;
  }
  return size;
}

/** The colour and width of the outline around the letters. */
export function haloOf(effect: unknown): { colour: string; width: number } | null {
  if (typeof effect !== 'string') return null;
  const parts = effect.split(' ');
  if (parts.length >= 3) return { colour: parts[0], width: Number.parseFloat(parts[2]) };
  return { colour: 'black', width: parts.length === 2 ? Number.parseFloat(parts[1]) : 1 };
}
