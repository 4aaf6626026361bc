import { QelEvent } from '../../foundation/events/event.ts';
import type { Point } from '../../geometry/point.ts';
import type { ControlMap, Location } from '../../platform/map-control/types.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { changedBox, grown } from './changed-box.ts';
import type { DrawingSurface } from './drawing-surface.ts';
import { hasCountlessDashes, isEndless, isScribble, outlineInPieces } from './endless-outline.ts';

/** Splits a colour into its alpha, which comes first in a text of more than seven characters, and the rest. */
export function splitColour(colour: string): { colour: string; alpha: number } {
  if (colour.length <= 7) return { colour, alpha: 1 };
  const digits = colour.replace(/^#/, '');
  return { colour: `#${digits.slice(2)}`, alpha: Number.parseInt(digits.slice(0, 2), 16) / 255 };
}

/** Half widths of a line that its pointed corners may reach out, and room for soft edges. */
const MITRE = 10;
const SOFT_EDGE = 2;

/** Pixels lie where they are. */
const UNMOVED = { scaleX: 1, scaleY: 1, left: 0, top: 0 };

/** Whole pixels, and no line is thinner than one. */
const lineWidthOf = (size: unknown): number => Math.max(1, Number.parseInt(String(size), 10) || 1);

/** One line or area on a drawing surface, which shows only what was rendered last. */
export abstract class CanvasPrimitive {
  /** Several primitives may be given the same one. */
  canvas: DrawingSurface;
  _map: ControlMap;
  _loc: Location[];
  /** The places in the list at which a further line or ring begins: a hole in the one before, or a part beside it. */
  _starts: ReadonlySet<number> = new Set();
  /** Read afresh at every render, never written. */
  declare renderingProperties: RenderingProperties;
  /** The place around which a rotated drawing turns when its properties name none. */
  declare _center: Point | undefined;
  readonly locationChanged = new QelEvent<{ self: CanvasPrimitive }>();

  constructor(canvas: DrawingSurface, map: ControlMap, locations: Location[]) {
    this.canvas = canvas;
    this._map = map;
    this._loc = locations;
  }

  _setRendProps(renderingProperties: RenderingProperties): void {
    this.renderingProperties = renderingProperties;
  }

  /** Paints the outline and what is inside it with the properties and styles of the moment. */
  protected abstract paint(): void;

  _render(): void {
    this.erase();
    this.setOptions(this.renderingProperties);
    const { context } = this.canvas;
    const isRotated = this.rotate(context);
    this.paint();
    if (isRotated) context.restore();
  }

  /** Where the same outline shows with a few points elsewhere, what is far from them stays. */
  private erase(): void {
    const { canvas, renderingProperties: properties, _starts: starts } = this;
    const { ANGLE, SIZE, STROKE_COLOR, FILL_COLOR, STROKE_DASHARRAY } = properties;
    const pixels = this.pixels();
    // Turned as a whole, or with dashes that all shift, no part stays.
    const isWhole = ANGLE != null || STROKE_DASHARRAY?.length > 0;
    const looks = [this.constructor.name, SIZE, STROKE_COLOR, FILL_COLOR, ...starts].join();
    const { painted } = canvas;
    if (!isWhole && painted?.looks === looks && painted.pixels.length === pixels.length) {
      const box = changedBox(painted.pixels, pixels, starts);
      if (box && canvas.clearPart(grown(box, (MITRE * lineWidthOf(SIZE)) / 2 + SOFT_EDGE))) return;
    }
    canvas.clear();
    if (!isWhole) canvas.painted = { pixels, looks };
  }

  private pixels(): Float64Array {
    const pixels = new Float64Array(2 * this._loc.length);
    this._loc.forEach((location, index) => {
      const { x, y } = latLngToPixel(this._map, location, PixelReference.Control);
      pixels[2 * index] = x;
      pixels[2 * index + 1] = y;
    });
    return pixels;
  }

  private rotate(context: CanvasRenderingContext2D): boolean {
    const { ANGLE, ORIGIN = this._center } = this.renderingProperties;
    if (ANGLE == null || !ORIGIN) return false;
    const { x, y } = latLngToPixel(this._map, ORIGIN, PixelReference.Control);
    context.save();
    context.translate(x, y);
    context.rotate((ANGLE * Math.PI) / 180);
    context.translate(-x, -y);
    return true;
  }

  /** Styles the surface's next strokes without painting. */
  setOptions({ SIZE, STROKE_DASHARRAY }: RenderingProperties): void {
    const { context } = this.canvas;
    context.lineWidth = lineWidthOf(SIZE);
    context.setLineDash((STROKE_DASHARRAY ?? []).map(Number));
  }

  protected applyColour(style: 'strokeStyle' | 'fillStyle', value: string): void {
    const { colour, alpha } = splitColour(value);
    this.canvas.context[style] = colour;
    this.canvas.context.globalAlpha = alpha;
  }

  /** Begins a path through all locations, with a gap before each further line or ring. */
  protected trace(): void {
    this.canvas.context.beginPath();
    this.traceFrom(this.pixels(), 0, this._loc.length);
  }

  private traceFrom(pixels: Float64Array, from: number, end: number): void {
    const { context } = this.canvas;
    for (let index = from; index < end; index++) {
      const [x, y] = [pixels[2 * index], pixels[2 * index + 1]];
      if (index === from || this._starts.has(index)) context.moveTo(x, y);
      else context.lineTo(x, y);
    }
  }

  private get pathStarts(): number[] {
    return [0, ...this._starts, this._loc.length];
  }

  /** Strokes the path that was traced; in pieces when it is very long. */
  protected stroke(): void {
    const { context } = this.canvas;
    const dash = context.getLineDash().reduce((sum, length) => sum + length, 0);
    if (dash) {
      const size = { width: this._map.getWidth(), height: this._map.getHeight() };
      if (hasCountlessDashes(this.pixels(), 0, this._loc.length, UNMOVED, size, dash))
        context.setLineDash([]);
    }
    if (!isEndless(this._loc.length)) {
      context.stroke();
      return;
    }
    const pixels = this.pixels();
    const paint = () => {
      context.stroke();
      context.beginPath();
    };
    context.beginPath();
    outlineInPieces(this.pathStarts, (from, end) => this.traceFrom(pixels, from, end), paint);
  }

  /** Fills the path that was traced, unless its lines cross so often that nobody can tell what they enclose. */
  protected fill(): void {
    if (isEndless(this._loc.length)) {
      const pixels = this.pixels();
      if (isScribble(this.pathStarts, (point) => pixels[2 * point + 1], this._map.getHeight())) return;
    }
    this.canvas.context.fill(this._starts.size > 0 ? 'evenodd' : 'nonzero');
  }

  /** Takes new locations, which show from the next render on. */
  setLocation(locations?: Location[] | null): void {
    if (!locations) return;
    this._loc = locations;
    this.locationChanged._notify({ self: this });
  }

  getLocation(): Location[] {
    return this._loc;
  }

  getElement(): DrawingSurface {
    return this.canvas;
  }
}
