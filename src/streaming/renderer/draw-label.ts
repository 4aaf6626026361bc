import {
  fontSizeFor,
  haloOf,
  labelFont,
  lineHeightOf,
  pixelsOfHeight,
  pixelsOfPoints,
} from '../../drawing/shapes/label-text.ts';
import { Bounds } from '../../geometry/bounds.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { type CanvasPlace, toCanvas, toDegrees } from './canvas-place.ts';

/** Pixels of a font whose size isn't known. */
const UNKNOWN_SIZE = 10;
/** Pixels between the place of a label and the middle of its text. */
const DROP = 4;
const WHOLE_TURN = 2 * Math.PI;

interface LabelText {
  /** What is written; line breaks split a text. */
  value: unknown;
  /** Where it is written, in degrees. */
  anchor: PlanePoint;
  /** The middle of the record's geometry, in degrees. */
  centre: PlanePoint;
}

/** Pixels of the page. A height on the ground is kept as a font size from then on. */
function fontSizeOf(
  properties: RenderingProperties,
  context: CanvasRenderingContext2D,
  centre: PlanePoint,
  place: CanvasPlace,
): number {
  const { FONT_SIZE, SIZE, LABEL_HEIGHT } = properties;
  if (FONT_SIZE != null) return pixelsOfPoints(FONT_SIZE) || 0;
  if (SIZE != null) return Math.trunc((Number.parseInt(SIZE, 10) * 4) / 3) || 0;
  if (LABEL_HEIGHT == null) return UNKNOWN_SIZE;
  const metres = Number(LABEL_HEIGHT);
  let size = 0;
  if (metres > 0) {
    const height = pixelsOfHeight(centre, metres, ({ x, y }) => toCanvas(place, x, y).y / place.density);
    size = fontSizeFor(height, context, (pixels) => labelFont(properties, pixels));
  }
  properties.FONT_SIZE = Math.round((size * 3) / 4);
  return size;
}

interface LetterColours {
  fill: string | null;
  halo: { colour: string; width: number };
}

/** A style that has one colour only means that of the letters, though it stands where others have their halo. */
function coloursOf({ FILL_COLOR, STROKE_COLOR, EFFECT }: RenderingProperties): LetterColours {
  const stroke = STROKE_COLOR ? `#${String(STROKE_COLOR).slice(-6)}` : null;
  const effect = haloOf(EFFECT);
  if (typeof FILL_COLOR === 'string') {
    return { fill: FILL_COLOR, halo: effect ?? { colour: stroke ?? '#ffffff', width: 2 } };
  }
  return { fill: stroke, halo: effect ?? { colour: '#ffffff', width: 2 } };
}

/** Writes a label, and gives the ground that it covers: a mere point for one that can't reach into the canvas. */
export function drawLabel(
  context: CanvasRenderingContext2D,
  place: CanvasPlace,
  properties: RenderingProperties,
  { value, anchor, centre }: LabelText,
): Bounds {
  const { density } = place;
  const covered = new Bounds();
  const size = fontSizeOf(properties, context, centre, place);
  const lines = typeof value === 'string' ? value.split(/\r?\n/) : [String(value ?? '')];
  const longest = lines.reduce((longest, line) => (line.length > longest.length ? line : longest));
  const pixel = toCanvas(place, anchor.x, anchor.y);
  // A bucket holds many more labels than a close view shows, and measuring a text takes longest. No letter is wider.
  const reach = (longest.length + lines.length) * size * density;
  const { canvas } = context;
  const isNear = (at: number, length: number) => at >= -reach && at <= length + reach;
  if (!isNear(pixel.x, canvas.width) || !isNear(pixel.y, canvas.height)) {
    covered.setBounds(anchor.x, anchor.y, anchor.x, anchor.y);
    return covered;
  }

  context.font = labelFont(properties, size);
  const lineHeight = lineHeightOf(context);
  const width = context.measureText(longest).width + 2;

  if (size > 0) {
    const angle = (Number(properties.ANGLE) || 0) / 360;
    context.save();
    // Letters are as sharp as the screen allows when the canvas itself stands on whole pixels.
    context.setTransform(density, 0, 0, density, pixel.x, pixel.y + DROP * density);
    if (angle % 1) context.rotate(angle * WHOLE_TURN);
    context.textBaseline = 'middle';
    context.lineJoin = 'round';
    const write = (draw: (line: string, x: number, y: number) => void) => {
      for (const [i, line] of lines.entries()) {
        draw(line, -width / 2 + 1, (i - (lines.length - 1) / 2) * lineHeight);
      }
    };
    const { fill, halo } = coloursOf(properties);
    context.strokeStyle = halo.colour;
    context.lineWidth = halo.width;
    write((line, x, y) => context.strokeText(line, x, y));
    if (fill) {
      context.fillStyle = fill;
      write((line, x, y) => context.fillText(line, x, y));
    }
    context.restore();
  }

  const middle = toCanvas(place, centre.x, centre.y);
  const halfWidth = (context.measureText(String(value ?? '')).width * density) / 2;
  const halfHeight = (size * density) / 2;
  const northwest = toDegrees(place, middle.x - halfWidth, middle.y - halfHeight);
  const southeast = toDegrees(place, middle.x + halfWidth, middle.y + halfHeight);
  covered.setBounds(northwest.x, southeast.y, southeast.x, northwest.y);
  return covered;
}
