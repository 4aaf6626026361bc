import { Point } from '../../geometry/point.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import { latLngToPixel } from '../../resources/pixels.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import type { PinOptions, Pushpin } from '../pins/pushpin.ts';
import {
  fontSizeFor,
  haloOf,
  labelFont,
  lineHeightOf,
  pixelsOfHeight,
  pixelsOfPoints,
} from './label-text.ts';
import { PaintedPin } from './painted-pin.ts';

/** Pixels of a font whose size isn't known yet. */
const UNKNOWN_SIZE = 10;
/** Pixels between the text and the edge of its box. */
const PADDING = 2;
/** Pixels left free around the box, for the halo. */
const MARGIN = 6;

interface TextBox {
  lines: string[];
  lineHeight: number;
  width: number;
  height: number;
  border: { width: number; colour: string };
}

/** "1,1,1,1 #000000" has a width for each side, of which the first counts for all. */
function borderOf(border: unknown): TextBox['border'] {
  if (typeof border !== 'string') return { width: 0, colour: '' };
  const [width, colour] = border.split(' ');
  return colour === undefined
    ? { width: 1, colour: width }
    : { width: Number.parseInt(width, 10) || 0, colour };
}

const radiansOf = (angle: unknown): number => ((Number(angle) || 0) * Math.PI) / 180;

/** The pixel of a square canvas that sits on the place of the label. */
function labelAnchor(properties: RenderingProperties, side: number): PlanePoint {
  const shift = shiftOf(properties, side);
  const { ANCHOR_POINT: anchor } = properties;
  if (!anchor) return shift ?? { x: (side - 1) / 2, y: (side - 1) / 2 };
  return {
    x: anchor.x * (side - 1) + (shift?.x ?? 0) / 2,
    y: (1 - anchor.y) * (side - 1) + (shift?.y ?? 0) / 2,
  };
}

function shiftOf(properties: RenderingProperties, side: number): PlanePoint | null {
  const { HORIZONTAL_OFFSET, VERTICAL_OFFSET, PERPENDICULAR_OFFSET, OFFSET_POINT, ANGLE } = properties;
  if (typeof HORIZONTAL_OFFSET === 'number') return { x: -HORIZONTAL_OFFSET * side, y: 0 };
  if (typeof VERTICAL_OFFSET === 'number') return { x: 0, y: VERTICAL_OFFSET * side };
  if (typeof PERPENDICULAR_OFFSET === 'number') {
    const distance = PERPENDICULAR_OFFSET * side;
    const angle = radiansOf(ANGLE);
    return { x: -distance * Math.sin(angle), y: distance * Math.cos(angle) };
  }
  return OFFSET_POINT ?? null;
}

/**
 * A text at a point, in one or more lines. Its canvas is a square that holds the text at any angle; only what is painted
 * on it can be hit.
 */
export class Label extends PaintedPin {
  private lineHeight = 0;

  /** Pixels of one line; 0 before the first paint. */
  getLineHeight(): number {
    return this.lineHeight;
  }

  protected override paint(context: CanvasRenderingContext2D, pin: Pushpin): void {
    const properties = this.renderingProperties;
    const fontSize = this.fontSize(context);
    const font = labelFont(properties, fontSize);
    context.font = font;
    const box = this.measure(context);
    this.lineHeight = box.lineHeight;

    const { border } = box;
    const side = Math.ceil(Math.hypot(box.width + border.width + MARGIN, box.height + border.width + MARGIN));
    const options: PinOptions = { WIDTH: side, HEIGHT: side, ANCHOR_POINT: labelAnchor(properties, side) };
    if (properties.ZINDEX != null) options.zIndex = properties.ZINDEX;
    options.VISIBILITY = fontSize > 0 && properties.VISIBILITY !== false;
    if (typeof properties.CURSOR === 'string') options.CURSOR = properties.CURSOR;
    pin.setOptions(options);

    context.font = font;
    context.textBaseline = 'middle';
    context.translate(side / 2, side / 2);
    const isUpright = (Number(properties.ANGLE) || 0) % 360 === 0;
    if (!isUpright) context.rotate(radiansOf(properties.ANGLE));
    this.paintBox(context, box, isUpright ? side / 2 : null);
  }

  /** Pixels. A height on the ground is kept as a font size from then on. */
  private fontSize(context: CanvasRenderingContext2D): number {
    const properties = this.renderingProperties;
    const { FONT_SIZE, LABEL_HEIGHT } = properties;
    if (FONT_SIZE != null) return pixelsOfPoints(FONT_SIZE) || 0;
    if (LABEL_HEIGHT == null) return UNKNOWN_SIZE;
    const metres = Number(LABEL_HEIGHT);
    let size = 0;
    if (metres > 0) {
      const height = pixelsOfHeight(
        this.geometry as Point,
        metres,
        ({ x, y }) => latLngToPixel(this._map, new Point(x, y)).y,
      );
      size = fontSizeFor(height, context, (pixels) => labelFont(properties, pixels));
    }
    properties.FONT_SIZE = Math.round((size * 3) / 4);
    return size;
  }

  private measure(context: CanvasRenderingContext2D): TextBox {
    const { _LABEL_TEXT, BORDER } = this.renderingProperties;
    const lines = String(_LABEL_TEXT ?? '').split('\n');
    const border = borderOf(BORDER);
    const longest = lines.reduce((longest, line) => (line.length > longest.length ? line : longest));
    const lineHeight = lineHeightOf(context);
    return {
      lines,
      lineHeight,
      width: context.measureText(longest).width + border.width,
      height: lineHeight * lines.length + border.width,
      border,
    };
  }

  /**
   * Paints around the origin. An upright box, whose distance from the canvas's edge is given, begins on a whole pixel of
   * the screen, or its edges and letters would be blurred.
   */
  private paintBox(context: CanvasRenderingContext2D, box: TextBox, uprightFrom: number | null): void {
    const { BACKGROUND, EFFECT, FILL_COLOR } = this.renderingProperties;
    const { lines, lineHeight, border } = box;
    const density = context.getTransform().a;
    const sharp = (value: number, shift = 0): number => {
      if (uprightFrom === null) return value;
      return (Math.round((value + uprightFrom) * density - shift) + shift) / density - uprightFrom;
    };
    const edge = border.width > 0 && Math.round(border.width * density) % 2 === 1 ? 0.5 : 0;
    const left = sharp(-box.width / 2 - PADDING, edge);
    const top = sharp(-box.height / 2 - PADDING, edge);
    const width = sharp(box.width / 2 + PADDING, edge) - left;
    const height = sharp(box.height / 2 + PADDING, edge) - top;
    if (typeof BACKGROUND === 'string') {
      context.fillStyle = BACKGROUND;
      context.fillRect(left, top, width, height);
    }
    if (border.width > 0) {
      context.strokeStyle = border.colour;
      context.lineWidth = border.width;
      context.strokeRect(left, top, width, height);
    }

    const textLeft = sharp(left + border.width / 2 + PADDING);
    const firstLine = (-box.height + lineHeight + border.width) / 2;
    const eachLine = (paint: (line: string, y: number) => void) => {
      for (const [i, line] of lines.entries()) paint(line, sharp(firstLine + lineHeight * i));
    };
    const halo = haloOf(EFFECT);
    if (halo) {
      context.strokeStyle = halo.colour;
      context.lineWidth = halo.width;
      context.lineJoin = 'round';
      eachLine((line, y) => context.strokeText(line, textLeft, y));
    }
    if (typeof FILL_COLOR === 'string') {
      context.fillStyle = FILL_COLOR;
      eachLine((line, y) => context.fillText(line, textLeft, y));
    }
  }

  override intersects(geometry: Geometry, pixel?: PlanePoint): boolean {
    const pin = this._shape;
    if (!(geometry instanceof Point)) return (this.geometry as Point).intersects(geometry);
    if (!pin || !this._context) return false;
    const { x, y } = pixel ?? latLngToPixel(this._map, geometry);
    const place = latLngToPixel(this._map, pin.location!);
    return this.isPainted(x - place.x + pin.anchor.x, y - place.y + pin.anchor.y);
  }

  /** Whether something is painted at a pixel of the canvas, or right beside it. */
  private isPainted(x: number, y: number): boolean {
    const pin = this._shape!;
    if (!(x >= 0 && x < pin.getWidth() && y >= 0 && y < pin.getHeight())) return false;
    const density = this._canvas!.width / pin.getWidth();
    const reach = Math.max(2, Math.round(2 * density));
    const left = Math.floor(Math.floor(x) * density);
    const top = Math.floor(Math.floor(y) * density);
    const { data } = this._context!.getImageData(left, top, reach, reach);
    return data.some((value, i) => i % 4 === 3 && value > 0);
  }
}
