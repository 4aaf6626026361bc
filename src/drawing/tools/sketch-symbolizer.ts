import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { projectPath } from '../../geometry/earth/utm.ts';
import { pathLength } from '../../geometry/plane.ts';
import type { Point } from '../../geometry/point.ts';
import { LineString, Polyline } from '../../geometry/polyline.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Record } from '../../records/record.ts';
import { latLngToPixel, PixelReference, pixelToLatLng } from '../../resources/pixels.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import { CORNER, HANDLE_SIZE, LAST_CORNER } from '../editing/handle-looks.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import { CanvasShape } from '../shapes/canvas-shape.ts';
import { Label } from '../shapes/label.ts';
import { splitColour } from '../surface/canvas-primitive.ts';
import { BasicSymbolizer, showShape } from '../symbolizers/basic-symbolizer.ts';

const CORNER_PIN = 'Corner';
const LENGTH = 'Length';
/** Pixels of the shortest stretch that has room for its length. */
const SHORTEST_LABELLED = 40;

const LENGTH_LOOKS: RenderingProperties = {
  FONT_SIZE: 11,
  FONT_WEIGHT: 'bold',
  FILL_COLOR: '#12211d',
  EFFECT: '#ffffff 0 5',
};
/** Pixels of the words with those looks, and their distance from the line. */
const LETTER = { width: 8, height: 16 };
const GAP = 8;

/**
 * What is drawn around a path while it grows: its corners with the last one marked, the area that it will enclose, and the
 * length of each stretch. Belongs to the sketch alone and is never stored.
 */
export class SketchSymbolizer extends BasicSymbolizer {
  /**
   * @param fill the colour of the area; none for a line
   * @param writeLength the text for so many metres, where lengths are shown
   */
  constructor(
    private readonly fill?: string,
    private readonly writeLength?: (metres: number) => string,
  ) {
    super();
    this.name = 'SketchSymbolizer';
  }

  override getClone(): this {
    return new SketchSymbolizer(this.fill, this.writeLength) as this;
  }

  private idOf(record: Record, part: string, index: number): string {
    return `${this.getID(record)}_${part}${index}`;
  }

  override draw(layer: DrawingLayer, record: Record): void {
    const geometry = this.beginDraw(layer, record);
    const isGrowing = record.val('DRAW_TYPE') == null;
    const corners = isGrowing ? cornersOf(geometry) : [];
    if (isGrowing && this.fill && geometry instanceof LineString) this.paintArea(layer, geometry.points);
    corners.forEach((corner, index) => {
      const properties = {
        IMAGE: index === corners.length - 1 ? LAST_CORNER : CORNER,
        WIDTH: HANDLE_SIZE,
        HEIGHT: HANDLE_SIZE,
        ZINDEX: 2,
      };
      const { shape } = showShape(
        CanvasShape,
        layer,
        this.idOf(record, CORNER_PIN, index),
        corner,
        properties,
      );
      letThrough(shape);
    });
    this.removeFrom(layer.parentMap, record, CORNER_PIN, corners.length);
    if (!this.writeLength) return;
    const closes = isGrowing && this.fill && corners.length > 2;
    const path = geometry instanceof Polyline && !isGrowing ? geometry.points : corners;
    this.drawLengths(layer, record, closes ? [...path, path[0]] : path);
  }

  /** Onto the line that has just been drawn there. */
  private paintArea(layer: DrawingLayer, points: readonly Point[]): void {
    if (points.length < 3) return;
    const { context } = layer.getShapeLayer();
    const pixels = points.map((point) => latLngToPixel(layer.parentMap, point, PixelReference.Control));
    const { colour, alpha } = splitColour(this.fill!);
    context.save();
    context.beginPath();
    for (const { x, y } of pixels) context.lineTo(x, y);
    context.globalAlpha = alpha;
    context.fillStyle = colour;
    context.fill();
    context.restore();
    const last = pixels[pixels.length - 1];
    context.beginPath();
    context.moveTo(last.x, last.y);
    context.lineTo(pixels[0].x, pixels[0].y);
    context.stroke();
  }

  private drawLengths(layer: DrawingLayer, record: Record, path: readonly Point[]): void {
    const map = layer.parentMap;
    const pixels = path.map((corner) => latLngToPixel(map, corner));
    const last = path.length - 1;
    const isClosed = last > 2 && pixels[0].x === pixels[last].x && pixels[0].y === pixels[last].y;
    let count = 0;
    for (let index = 0; index < last; index++) {
      const [from, to] = pixels.slice(index, index + 2);
      if (Math.hypot(to.x - from.x, to.y - from.y) < SHORTEST_LABELLED) continue;
      const _LABEL_TEXT = this.writeLength!(pathLength(projectPath(path.slice(index, index + 2))));
      const before = pixels[index - 1] ?? (isClosed ? pixels[last - 1] : from);
      const after = pixels[index + 2] ?? (isClosed ? pixels[1] : to);
      const place = pixelToLatLng(map, besideStretch(from, to, [before, after], _LABEL_TEXT));
      const { shape } = showShape(Label, layer, this.idOf(record, LENGTH, count), place, {
        ...LENGTH_LOOKS,
        _LABEL_TEXT,
      });
      letThrough(shape);
      count += 1;
    }
    this.removeFrom(map, record, LENGTH, count);
  }

  override clearDraw(mapOrLayer: QelMap | Pick<DrawingLayer, 'parentMap'>, record: Record): void {
    const map: QelMap = (mapOrLayer as DrawingLayer).parentMap ?? mapOrLayer;
    this.removeFrom(map, record, CORNER_PIN, 0);
    this.removeFrom(map, record, LENGTH, 0);
  }

  private removeFrom(map: QelMap, record: Record, part: string, first: number): void {
    for (let index = first; ; index++) {
      const shape = map.getQelShapeById(this.idOf(record, part, index));
      if (!shape) return;
      map.removeEntity(shape);
    }
  }
}

/** The points that the user has set so far. */
function cornersOf(geometry: Geometry | null): Point[] {
  // The last point of a path follows the pointer.
  if (geometry instanceof LineString) return geometry.points.slice(0, -1);
  if (geometry instanceof Circle) return [geometry.getCenter()];
  return geometry instanceof Bounds && geometry.isEmpty() ? [geometry.getNorthWest()] : [];
}

/**
 * The middle of words that stand close to a stretch: on the side from which the path bends away, where the words of the next
 * stretch don't come. A straight one has them below, or to its left where it goes up.
 */
function besideStretch(
  from: PlanePoint,
  to: PlanePoint,
  neighbours: readonly PlanePoint[],
  words: string,
): PlanePoint {
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  const across = { x: (from.y - to.y) / length, y: (to.x - from.x) / length };
  const bend = neighbours.reduce(
    (sum, { x, y }) => sum + Math.sign(Math.round((x - from.x) * across.x + (y - from.y) * across.y)),
    0,
  );
  const usual = across.y > 0.1 || (across.y > -0.1 && across.x < 0) ? 1 : -1;
  const side = bend === 0 ? usual : -Math.sign(bend);
  const room = (Math.abs(across.x) * words.length * LETTER.width + Math.abs(across.y) * LETTER.height) / 2;
  const distance = side * (GAP + room);
  return { x: (from.x + to.x) / 2 + across.x * distance, y: (from.y + to.y) / 2 + across.y * distance };
}

/** Nobody grabs it, so that taps and drags go to the map. */
function letThrough({ _shape: pin }: CanvasShape): void {
  if (pin && 'element' in pin) pin.element.style.pointerEvents = 'none';
}
