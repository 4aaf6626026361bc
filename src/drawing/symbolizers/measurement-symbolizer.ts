/*
 * Labels a geometry with its measurements: Measurement gives the points for labels and ticks, and
 * each point becomes a Label or Marker shape of its own on the layer. Every shape's id ends in a
 * suffix and a number, by which later draws and clearDraw find it again, so draw can remove what
 * the new result no longer covers. One length unit is chosen per draw and used in all its labels.
 * Names that style rules write in capitals are translated back to the names read here when the
 * properties are converted.
 */
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import type { Geometry } from '../../geometry/types.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Record } from '../../records/record.ts';
import { latLngToPixel, pixelToLatLng } from '../../resources/pixels.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import {
  type LabelPoint,
  Measurement,
  MeasurementStyle,
  type MeasurePoints,
  type TickPoint,
} from '../measurement/measurement.ts';
import { FEET_PER_METER, MeasureTexts, SQUFEET_PER_SQUMETER } from '../measurement/units.ts';
import { turned } from '../shapes/canvas-shape.ts';
import { Label } from '../shapes/label.ts';
import { Marker } from '../shapes/marker.ts';
import { BasicSymbolizer, showShape, toCssColour } from './basic-symbolizer.ts';

/** Style rules write every name in capitals and give labels a font size. These are the names read here. */
const OWN_NAMES = new Map([
  ...[
    'measurementStyle',
    'boundaryLabelPixelTolerance',
    'units',
    'lengthUnitSteps',
    'lengthUnitCutoffs',
    'lengthUnitLabels',
    'areaUnitSteps',
    'areaUnitCutoffs',
    'areaUnitLabels',
    'significantDigits',
    'lengthLabelOffset',
    'boundaryLabelOffset',
    'tick-color',
    'tick-height',
    'tick-width',
  ].map((name): [string, string] => [name.toUpperCase().replace('-', '_'), name]),
  ['FONT_SIZE', 'SIZE'],
]);

const LABEL = 'Label';
const TICK = 'TickMark';
/** Pixels of the shortest side with a label of its own, where the style doesn't tell. */
const LEAST_SIDE = 50;
/**
 * Stands in when Measurement gives nothing, so that draw still removes the old shapes and adds
 * none.
 */
const NOTHING: MeasurePoints = { labelPoints: [], tickPoints: [] };
export const MIDDLE = new Point(0.5, 0.5, true);

/** A box that stands turned on the screen, as the area that it covers. */
export function turnedBox(map: QelMap, box: Bounds, degrees: number, origin: Point): Polygon {
  // The corners are turned in pixels, as the box is seen on the screen, and only then taken back
  // to the ground. With opposite corners at 100,100 and 300,200 and an origin of 0.5,0.5 they turn
  // about 200,150.
  const first = latLngToPixel(map, box.getNorthWest());
  const across = latLngToPixel(map, box.getSouthEast());
  const centre = {
    x: first.x + (across.x - first.x) * origin.x,
    y: first.y + (across.y - first.y) * origin.y,
  };
  const angle = (degrees * Math.PI) / 180;
  return new Polygon(
    box.getPoints().map((corner) => pixelToLatLng(map, turned(latLngToPixel(map, corner), centre, angle))),
  );
}

/** The longest length that is told, which chooses the unit of all. Where sides are labelled, theirs count alone. */
function longestLength(labelPoints: readonly LabelPoint[], isLine: boolean): number {
  // Needs at least one label; draw makes sure of that. The last point is taken as the one for the
  // whole.
  const last = labelPoints[labelPoints.length - 1];
  // With a radius the diameter decides, not the longer circumference: a radius of 600 gives 1200.
  if (last.radius) return 2 * last.radius;
  const isWhole = isLine || Boolean(last.area);
  // Sides of 30 and 40 with a whole of 70 give 40. When the whole is the only label, its 70
  // counts.
  const counted = isWhole && labelPoints.length > 1 ? labelPoints.slice(0, -1) : labelPoints;
  return Math.max(...counted.map(({ length }) => length));
}

/** Labels the sides of a geometry with their lengths, and the whole with its length or area. */
export class MeasurementSymbolizer extends BasicSymbolizer {
  static readonly FEET_PER_METER = FEET_PER_METER;
  static readonly SQUFEET_PER_SQUMETER = SQUFEET_PER_SQUMETER;

  constructor(renderingProperty?: RenderingProperties | null) {
    super(renderingProperty);
    this.name = 'MeasurementSymbolizer';
  }

  /** Each label and each mark is a shape of its own, told apart by the suffix. */
  override getID(record?: Record | null, suffix?: string): string | null {
    const id = super.getID(record);
    // A missing id stays null and isn't turned into a text with a suffix.
    return id && suffix ? `${id}_${suffix}` : id;
  }

  override draw(layer: DrawingLayer, record: Record): void {
    const geometry = this.beginDraw(layer, record);
    if (!layer || !record) return;
    if (!geometry) {
      this.clearDraw(layer, record);
      return;
    }
    const { labelPoints, tickPoints } = this.measure(layer.parentMap, geometry);
    // What an earlier, longer result has left.
    const ids = labelPoints.map(({ id }) => id);
    // The whole has number 0 and is checked on its own, because counting starts after the highest
    // number still in use: with the ids 1 and 2, Label0 goes here and the next line removes from
    // Label3 on.
    if (!ids.includes(0)) this.removeShape(layer.parentMap, record, `${LABEL}0`);
    this.removeShapes(layer.parentMap, record, LABEL, Math.max(0, ...ids) + 1);
    // Ticks are numbered from 0 without gaps, so their count is the first number that is no longer
    // needed.
    this.removeShapes(layer.parentMap, record, TICK, tickPoints.length);
    if (labelPoints.length > 0) this.drawLabels(layer, record, geometry, labelPoints);
    for (const [i, tick] of tickPoints.entries()) this.drawTick(layer, record, i, tick);
  }

  private measure(map: QelMap, geometry: Geometry): MeasurePoints {
    const { ANGLE, ORIGIN, measurementStyle, boundaryLabelPixelTolerance } = this.renderingProperty;
    const angle = Number(ANGLE) || 0;
    const measured =
      geometry instanceof Bounds && angle ? turnedBox(map, geometry, angle, ORIGIN ?? MIDDLE) : geometry;
    const styles: { [name: string]: number } = MeasurementStyle;
    // A missing name, or one that MeasurementStyle doesn't have, gives undefined here.
    const style = styles[String(measurementStyle).toUpperCase()];
    // A tolerance of 0 is kept. Only what can't be read as a number falls back to LEAST_SIDE.
    const tolerance = Number.parseFloat(boundaryLabelPixelTolerance);
    const leastSide = Number.isNaN(tolerance) ? LEAST_SIDE : tolerance;
    return Measurement.getMeasurePoints(measured, map, leastSide, style) ?? NOTHING;
  }

  private drawLabels(
    layer: DrawingLayer,
    record: Record,
    geometry: Geometry,
    labelPoints: readonly LabelPoint[],
  ): void {
    const { FILL_COLOR, SIZE, FONT_FAMILY, lengthLabelOffset, boundaryLabelOffset } = this.renderingProperty;
    const isLine = geometry.TYPE === 'LINESTRING' || geometry.TYPE === 'MULTILINESTRING';
    const texts = new MeasureTexts(this.renderingProperty);
    // Chosen once before the loop, so that the lengths of one geometry don't come in different
    // units.
    const unit = texts.lengthUnit(longestLength(labelPoints, isLine));
    for (const point of labelPoints) {
      // A label's angle counts the other way round from its point's: 30 degrees become 330. Ticks
      // take their angle unchanged.
      const properties: RenderingProperties = {
        FILL_COLOR: FILL_COLOR ?? '#000000',
        FONT_SIZE: SIZE,
        FONT_FAMILY: FONT_FAMILY || 'Arial',
        BORDER: '1 #000000',
        BACKGROUND: '#ffffff',
        ANCHOR_POINT: MIDDLE,
        ANGLE: 360 - point.angle,
        ZINDEX: 1,
        _LABEL_TEXT: textOf(point, texts, unit),
      };
      const offset = Number.parseFloat(point.id === 0 ? lengthLabelOffset : boundaryLabelOffset);
      if (!Number.isNaN(offset)) {
        // Sides are shifted across and the whole of a line along. The whole of an area gets no
        // offset, even when lengthLabelOffset is set.
        if (point.id !== 0) properties.PERPENDICULAR_OFFSET = offset;
        else if (isLine) properties.HORIZONTAL_OFFSET = offset;
      }
      const id = this.getID(record, `${LABEL}${point.id}`)!;
      const { shape } = showShape(Label, layer, id, point.geometry, properties);
      // Nobody can grab a measurement, so the map beneath it can be moved.
      if (shape._shape) shape._shape.element.style.pointerEvents = 'none';
    }
  }

  private drawTick(layer: DrawingLayer, record: Record, index: number, { geometry, angle }: TickPoint): void {
    // The names cross over below: the tick's height becomes the marker's WIDTH and the tick's
    // width its HEIGHT, 15 by 5 where the style gives none.
    const { 'tick-color': colour, 'tick-height': length, 'tick-width': width } = this.renderingProperty;
    showShape(Marker, layer, this.getID(record, `${TICK}${index}`)!, geometry, {
      FILL_COLOR: colour ? toCssColour(colour) : '#F5DEB3',
      WIDTH: length || 15,
      HEIGHT: width || 5,
      ANCHOR_POINT: MIDDLE,
      ANGLE: angle,
      ZINDEX: 1,
    });
  }

  override clearDraw(mapOrLayer: QelMap | Pick<DrawingLayer, 'parentMap'>, record: Record): void {
    // Callers may pass a layer or the map itself; what has no parentMap is taken as the map.
    const map: QelMap = (mapOrLayer as DrawingLayer).parentMap ?? mapOrLayer;
    // The sides count from 1, and the whole may have no label.
    this.removeShape(map, record, `${LABEL}0`);
    this.removeShapes(map, record, LABEL, 1);
    this.removeShapes(map, record, TICK, 0);
  }

  /** Removes the shapes from that number on until one is missing. */
  private removeShapes(map: QelMap, record: Record, suffix: string, from: number): void {
    // The number to start from may lie beyond the last shape; then the first try finds nothing and
    // the loop ends at once.
    let number = from;
    while (this.removeShape(map, record, `${suffix}${number}`)) number++;
  }

  private removeShape(map: QelMap, record: Record, suffix: string): boolean {
    const shape = map.getQelShapeById(this.getID(record, suffix)!);
    if (shape) map.removeEntity(shape);
    // The loop in removeShapes ends on this false, so the lookup has to give exactly null for an
    // id that isn't on the map.
    return shape !== null;
  }

  override _convertStringToRenderingProperty([name, text]: [name: string, text: string]): void {
    const ownName = OWN_NAMES.get(name);
    // The name in capitals goes before its own name is stored, so no value is held twice:
    // TICK_COLOR disappears and `tick-color` takes its place.
    if (ownName) delete this.renderingProperty[name];
    if (name === 'FILL_COLOR') this.renderingProperty[name] = toCssColour(text);
    else super._convertStringToRenderingProperty([ownName ?? name, text]);
  }
}

function textOf({ length, area, radius }: LabelPoint, texts: MeasureTexts, unit: number): string {
  // Without an area, or with one of 0, the bare length is the whole text. An area adds headings:
  // two lines, or three when there is a radius.
  if (!area) return texts.length(length, unit);
  const lines = radius
    ? [`Circumference: ${texts.length(length, unit)}`, `Radius: ${texts.length(radius, unit)}`]
    : [`Perimeter: ${texts.length(length, unit)}`];
  return [...lines, `Area: ${texts.area(area)}`].join('\n');
}
