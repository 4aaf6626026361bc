import type { PlanePoint } from '../../geometry/types.ts';
import type { RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { outlineOf } from './image-outline.ts';
import type { SymbolImage } from './symbol-images.ts';

/** Pixels of a symbol whose size nobody tells. */
const UNKNOWN_SIZE = 16;

export interface ImageSize {
  width: number;
  height: number;
}

/** Pixels of the page. @param ground the size of what the image is stretched over, where it is an area */
export function imageSize(
  properties: RenderingProperties,
  image: SymbolImage,
  ground: ImageSize | null,
): ImageSize {
  const numberOf = (value: unknown) => Number.parseInt(String(value), 10) || 0;
  const ratio = image.naturalWidth && image.naturalHeight ? image.naturalWidth / image.naturalHeight : 1;
  const height = numberOf(properties.SIZE) || numberOf(properties.HEIGHT);
  const width = numberOf(properties.WIDTH);
  if (height) return { width: width || height * ratio, height };
  if (width) return { width, height: width / ratio };
  return ground ?? { width: UNKNOWN_SIZE, height: UNKNOWN_SIZE };
}

/** Pixels of the canvas from which on a symbol is large: whatever paints it takes as long as for the whole screen. */
const LARGE_SYMBOL = 500;

/** Corners from which on a symbol is painted once for all records that show it. */
const SLOW_WORK = 200;
/** Corners times pixels that a browser paints in about a second. A symbol that would take more is painted smaller, and stretched. */
const MOST_PAINTED = 30_000 * LARGE_SYMBOL ** 2;
const WIDEST_PICTURE = 2000;

/** Pixels that are kept of one symbol, in all its sizes. */
const MOST_KEPT = 2_000_000;

/** Symbols that take long, as they were painted, by their sizes: a style may give one to each value of a field. */
const paintedSymbols = new WeakMap<SymbolImage, Map<string, HTMLCanvasElement>>();

/** Hundreds of records may show a symbol that takes long. */
function paintSymbol(
  context: CanvasRenderingContext2D,
  image: SymbolImage,
  width: number,
  height: number,
): void {
  const { work = 0 } = image;
  if (work < SLOW_WORK) {
    context.drawImage(image, 0, 0, width, height);
    return;
  }
  const scale = Math.min(
    1,
    Math.sqrt(MOST_PAINTED / (work * width * height)),
    WIDEST_PICTURE / Math.max(width, height),
  );
  const size = { width: Math.ceil(width * scale) || 1, height: Math.ceil(height * scale) || 1 };
  const pictures = paintedSymbols.get(image) ?? new Map<string, HTMLCanvasElement>();
  paintedSymbols.set(image, pictures);
  const key = `${size.width} ${size.height}`;
  let picture = pictures.get(key);
  if (!picture) {
    picture = Object.assign(document.createElement('canvas'), size);
    // Graphics memory may be lost, and all that lay in it.
    const own = picture.getContext('2d', { willReadFrequently: true })!;
    own.drawImage(image, 0, 0, width * scale, height * scale);
    const kept = [picture, ...pictures.values()].reduce((sum, each) => sum + each.width * each.height, 0);
    if (kept > MOST_KEPT) pictures.clear();
    pictures.set(key, picture);
  }
  context.drawImage(picture, 0, 0, size.width / scale, size.height / scale);
}

/**
 * Paints a symbol at a pixel of the canvas, whose own pixels are smaller by the density than those of the size.
 *
 * @param isPoint the pixel is the place of a point; otherwise it is the corner from which the image is turned
 */
export function drawImage(
  context: CanvasRenderingContext2D,
  density: number,
  symbolizer: Symbolizer,
  image: SymbolImage,
  size: ImageSize,
  pixel: PlanePoint,
  isPoint: boolean,
): void {
  const properties = symbolizer.renderingProperty;
  const { OPACITY, ANGLE, ORIGIN, IMAGE } = properties;
  const width = size.width * density;
  const height = size.height * density;
  const opacity = OPACITY == null || OPACITY === '' ? 1 : Number.parseInt(OPACITY, 10) / 100;
  context.save();
  const angle = Number(ANGLE) || 0;
  if (ANGLE == null || ANGLE === '') {
    context.translate(Math.ceil(pixel.x - width / 2), Math.ceil(pixel.y - height / 2));
  } else {
    const originX = (ORIGIN?.x ?? 0.5) * width;
    const originY = (ORIGIN?.y ?? 0.5) * height;
    const shift = isPoint ? { x: 0, y: 0 } : { x: Math.floor(originX), y: Math.floor(originY) };
    context.translate(Math.floor(pixel.x + shift.x), Math.floor(pixel.y + shift.y));
    context.rotate((angle * Math.PI) / 180);
    context.translate(-originX, -originY);
  }
  const glow = (symbolizer as { overrides?: { [id: string]: { [name: string]: any } } }).overrides?.HILITE;
  if (glow)
    drawGlow(context, density, glow, outlineOf(image, String(IMAGE), Math.ceil(width), Math.ceil(height)));
  context.globalAlpha = opacity;
  paintSymbol(context, image, width, height);
  context.restore();
}

/** How often a glow is painted at most. Records say it themselves, and more can't be told apart. */
const MOST_PASSES = 50;
/** Pixels of the page. Each pass of a wider glow takes a canvas longer. */
const WIDEST_BLUR = 50;

/** A soft light around the outline of the symbol. */
function drawGlow(
  context: CanvasRenderingContext2D,
  density: number,
  { fill, opacity = 1, intensity = 10, blur = 20 }: { [name: string]: any },
  outline: [number, number][],
): void {
  context.beginPath();
  for (const [x, y] of outline) context.lineTo(x, y);
  context.closePath();
  context.globalAlpha = Number(opacity);
  context.strokeStyle = fill;
  context.shadowColor = fill;
  context.stroke();
  const isLarge = outline.some(([x, y]) => Math.max(x, y) > LARGE_SYMBOL);
  const passes = Math.min(Number(intensity), isLarge ? 1 : MOST_PASSES);
  const widest = Math.min(Number(blur), WIDEST_BLUR);
  for (let i = 0; i < passes; i++) {
    context.shadowBlur = (((i + 1) * widest) / passes) * density;
    context.stroke();
  }
  context.shadowBlur = 0;
  context.shadowColor = 'transparent';
  context.beginPath();
}
