import { QelEvent } from '../../foundation/events/event.ts';
import type { Point } from '../../geometry/point.ts';
import type { ControlMap, Location } from '../../platform/map-control/types.ts';
import { latLngToPixel, PixelReference } from '../../resources/pixels.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import type { DrawingSurface } from './drawing-surface.ts';

/** Splits a colour into its alpha, which comes first in a text of more than seven characters, and the rest. */
export function splitColour(colour: string): { colour: string; alpha: number } {
  if (colour.length <= 7) return { colour, alpha: 1 };
  const digits = colour.replace(/^#/, '');
  return { colour: `#${digits.slice(2)}`, alpha: Number.parseInt(digits.slice(0, 2), 16) / 255 };
}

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
    this.canvas.clear();
    this.setOptions(this.renderingProperties);
    const { context } = this.canvas;
    const isRotated = this.rotate(context);
    this.paint();
    if (isRotated) context.restore();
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
    // Whole pixels, and no line is thinner than one.
    context.lineWidth = Math.max(1, Number.parseInt(SIZE, 10) || 1);
    context.setLineDash((STROKE_DASHARRAY ?? []).map(Number));
  }

  protected applyColour(style: 'strokeStyle' | 'fillStyle', value: string): void {
    const { colour, alpha } = splitColour(value);
    this.canvas.context[style] = colour;
    this.canvas.context.globalAlpha = alpha;
  }

  /** Begins a path through all locations, with a gap before each further line or ring. */
  protected trace(): void {
    const { context } = this.canvas;
    context.beginPath();
    this._loc.forEach((location, index) => {
      const { x, y } = latLngToPixel(this._map, location, PixelReference.Control);
      if (index === 0 || this._starts.has(index)) context.moveTo(x, y);
      else context.lineTo(x, y);
    });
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
