import { Point } from '../../geometry/point.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import type { QelMap } from '../../map/object/types.ts';
import type { Record } from '../../records/record.ts';
import { hexToRgba, rgbaToHex } from '../../styles/colours.ts';
import { type RenderingProperties, Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import { CanvasShape } from '../shapes/canvas-shape.ts';
import { CanvasPrimitive } from '../surface/canvas-primitive.ts';

const POINTS = new Set(['ANCHOR_POINT', 'OFFSET_POINT', 'ORIGIN', 'EDIT_ORIGIN']);

/** A colour with an alpha byte in the form that styles of page elements take; any other stays as it is. */
export function toCssColour(colour: string): string {
  return /^#?[\da-f]{8}$/i.test(colour) ? hexToRgba(colour) : colour;
}

/** The geometry with which a record is drawn; nothing for one that has none. */
export function geometryOf(record: Record): Geometry | null {
  return record.val('GEOMETRY') ?? null;
}

/** Gives the shape with that id another geometry and other properties, or puts a new one on the map. */
export function showShape<Shape extends CanvasShape>(
  ShapeClass: new (
    layer: DrawingLayer,
    id: string,
    geometry: Geometry,
    properties: RenderingProperties,
  ) => Shape,
  layer: DrawingLayer,
  id: string,
  geometry: Geometry,
  properties: RenderingProperties,
): { shape: Shape; isNew: boolean } {
  const known = layer.parentMap.getQelShapeById(id) as unknown as Shape | null;
  if (!known) {
    const shape = new ShapeClass(layer, id, geometry, properties);
    layer.parentMap.addEntity(shape);
    return { shape, isNew: true };
  }
  known.attr('geometry', geometry);
  known.attr('renderingProperties', properties);
  if (known._shape instanceof CanvasPrimitive) known._shape._render();
  return { shape: known, isNew: false };
}

/** Draws lines and areas, and is the base of the other symbolizers. */
export class BasicSymbolizer extends Symbolizer {
  /** Where it has drawn last; it finds what it has drawn by the record's id there. */
  declare _map: QelMap | null;

  constructor(renderingProperty?: RenderingProperties | null) {
    super(renderingProperty);
    this.name = 'BasicSymbolizer';
    this._map = null;
  }

  override draw(layer: DrawingLayer, record: Record): void {
    const geometry = this.beginDraw(layer, record);
    if (geometry) showShape(CanvasShape, layer, this.getID(record)!, geometry, this.renderingProperty);
  }

  /** Takes note of the map, and gives the geometry to draw when there is one. */
  protected beginDraw(
    layer: DrawingLayer | null | undefined,
    record: Record | null | undefined,
  ): Geometry | null {
    if (!layer) return null;
    this._map = layer.parentMap;
    return record ? geometryOf(record) : null;
  }

  private shapeOf(record: Record | null | undefined): CanvasShape | null {
    const id = this.getID(record);
    return id && this._map ? (this._map.getQelShapeById(id) as unknown as CanvasShape | null) : null;
  }

  /** What shows the record on the page; null when nothing does. */
  getElement(record: Record): ReturnType<CanvasShape['getElement']> {
    return this.shapeOf(record)?.getElement() ?? null;
  }

  override locate(record: Record, geometry: Geometry | null | undefined, pixel?: PlanePoint): boolean {
    return geometry ? (this.shapeOf(record)?.intersects(geometry, pixel) ?? false) : false;
  }

  /** Tells equal sets of properties apart from others. */
  override toString(): string {
    const pairs = Object.entries(this.renderingProperty).map(([name, value]) => `${name}:${value}`);
    return `-${pairs.join('')}`;
  }

  override _convertRenderingPropertyToString(name: string, value: unknown): string | undefined {
    if (value instanceof Point) return `${value.x},${value.y}`;
    const colour = typeof value === 'string' ? /rgba?\([^)]*\)/.exec(value) : null;
    if (!colour) return super._convertRenderingPropertyToString(name, value);
    return (value as string).replace(colour[0], rgbaToHex(colour[0]));
  }

  override _convertStringToRenderingProperty([name, text]: [name: string, text: string]): void {
    const properties = this.renderingProperty;
    if (POINTS.has(name)) {
      const [x, y] = text.split(text.includes(',') ? ',' : ' ').map(Number.parseFloat);
      // Whatever was placed there would be nowhere.
      if (Number.isFinite(x) && Number.isFinite(y)) properties[name] = new Point(x, y, true);
      else delete properties[name];
    } else if (name === 'BORDER') {
      const parts = text.split(' ');
      properties[name] = [...parts.slice(0, -1), toCssColour(parts[parts.length - 1])].join(' ');
    } else if (name === 'STROKE_DASHARRAY') {
      properties[name] = text.split(',');
    } else {
      super._convertStringToRenderingProperty([name === 'LINE_WIDTH' ? 'SIZE' : name, text]);
    }
  }
}
