import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { type Bucket, rowsOf, shapeOf } from '../bucket-row.ts';
import { placeAtPixel, toCanvas } from '../renderer/canvas-place.ts';
import { notePaint } from '../renderer/canvas-renderer.ts';
import type { DrawingOrder } from './canvas-overlay.ts';

/** How records become a density surface. */
export interface HeatSettings {
  /** Pixels of a record's disc. */
  radius: number;
  /** Darkness in the middle of a disc, from 0 to 1. */
  intensity: number;
  /** Opacity of the coloured surface, from 0 to 1. */
  opacity: number;
  /** Colours with their place between 0 and 1, such as "#ff0000:0.5". */
  gradientProps: string[];
}

const alphaOf = (colour: unknown): number | undefined =>
  typeof colour === 'string' && colour.length > 7 ? Number.parseInt(colour.slice(1, 3), 16) / 255 : undefined;

export function heatSettingsOf(properties: RenderingProperties): HeatSettings {
  const { SIZE, HEATMAP, OPACITY, FILL_COLOR, STROKE_COLOR } = properties;
  // Style files name all properties in capitals.
  const { RADIUS, radius = RADIUS, INTENSITY, intensity = INTENSITY } = properties;
  const given = OPACITY == null || OPACITY === '' ? undefined : Number(OPACITY) / 100;
  return {
    radius: Number.parseInt(SIZE ?? radius, 10),
    intensity: Number(intensity) / 255,
    opacity: given ?? alphaOf(FILL_COLOR) ?? alphaOf(STROKE_COLOR) ?? 1,
    gradientProps: Array.isArray(HEATMAP) ? HEATMAP : HEATMAP ? String(HEATMAP).split(',') : [],
  };
}

/** The colours from no darkness to the deepest: 256 times red, green, blue and alpha. None without colour stops. */
function colourTableOf(stops: readonly string[]): Uint8ClampedArray | null {
  if (stops.length === 0) return null;
  const strip = document.createElement('canvas');
  strip.width = 256;
  strip.height = 1;
  const context = strip.getContext('2d')!;
  const gradient = context.createLinearGradient(0, 0, 256, 0);
  for (const stop of stops) {
    const [colour, offset] = stop.split(':');
    gradient.addColorStop(Number(offset), colour.trim());
  }
  context.fillStyle = gradient;
  context.fillRect(0, 0, 256, 1);
  return context.getImageData(0, 0, 256, 1).data;
}

/** Gives each pixel the colour of its darkness, which stays its opacity. */
function colourHeat(pixels: Uint8ClampedArray, colours: Uint8ClampedArray): void {
  for (let i = 0; i < pixels.length; i += 4) {
    const colour = pixels[i + 3] * 4;
    pixels[i] = colours[colour];
    pixels[i + 1] = colours[colour + 1];
    pixels[i + 2] = colours[colour + 2];
  }
}

/** One disc, which is stamped for every record. */
function discOf({ radius, intensity }: HeatSettings): HTMLCanvasElement {
  const disc = document.createElement('canvas');
  disc.width = disc.height = 2 * radius;
  const context = disc.getContext('2d')!;
  const gradient = context.createRadialGradient(radius, radius, 0, radius, radius, radius);
  gradient.addColorStop(0, `rgba(0, 0, 0, ${intensity})`);
  gradient.addColorStop(1, 'transparent');
  context.fillStyle = gradient;
  context.fillRect(0, 0, 2 * radius, 2 * radius);
  return disc;
}

/** The darkness of one view. It grows where records crowd, and is coloured once all are there. */
export class HeatSurface {
  private readonly canvas = document.createElement('canvas');
  private readonly context: CanvasRenderingContext2D;
  private settings: HeatSettings | null = null;

  constructor(private readonly order: DrawingOrder) {
    // A soft surface needs no more pixels than the page has.
    const density = order.canvas.density ?? 1;
    this.canvas.width = Math.round(order.whole.width / density);
    this.canvas.height = Math.round(order.whole.height / density);
    this.context = this.canvas.getContext('2d', { willReadFrequently: true })!;
  }

  addBucket(bucket: Bucket, settings: HeatSettings): void {
    this.settings = settings;
    const { radius, intensity } = settings;
    if (!(radius > 0) || Number.isNaN(intensity)) return;
    const disc = discOf(settings);
    const place = placeAtPixel(this.order.corner, this.order.zoom, 1);
    const { width, height } = this.canvas;
    for (const row of rowsOf(bucket)) {
      let [x, y] = [Number(row._X_COORD), Number(row._Y_COORD)];
      const shape = y ? null : shapeOf(row);
      if (shape) {
        const box = shape.shapes.boxes.subarray(shape.index * 4);
        [x, y] = [(box[0] + box[2]) / 2, (box[1] + box[3]) / 2];
      }
      const pixel = toCanvas(place, x, y);
      if (pixel.x < 0 || pixel.y < 0 || pixel.x > width || pixel.y > height) continue;
      this.context.drawImage(disc, pixel.x - radius, pixel.y - radius);
    }
  }

  /** Puts the coloured surface onto the layer's canvas. */
  finish(): void {
    const colours = this.settings && colourTableOf(this.settings.gradientProps);
    if (!colours) return;
    const { width, height } = this.canvas;
    const image = this.context.getImageData(0, 0, width, height);
    colourHeat(image.data, colours);
    this.context.putImageData(image, 0, 0);
    const { canvas, open } = this.order;
    open();
    notePaint(canvas, true);
    canvas.context.globalAlpha = this.settings!.opacity;
    canvas.context.drawImage(this.canvas, 0, 0, canvas.width, canvas.height);
    canvas.context.globalAlpha = 1;
    this.canvas.width = 0;
  }
}
