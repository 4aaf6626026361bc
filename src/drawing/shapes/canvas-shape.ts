import { debug } from '../../foundation/util/log.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { LineSegment } from '../../geometry/line-segment.ts';
import { pathsOf } from '../../geometry/multi-part.ts';
import { getUnrotatedPosition } from '../../geometry/plane.ts';
import { Point } from '../../geometry/point.ts';
import { NPointPolygon, Polygon } from '../../geometry/polygon.ts';
import { LineString } from '../../geometry/polyline.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import { listShape, unlistShape } from '../../map/object/listed-shapes.ts';
import type { QelMap } from '../../map/object/types.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { Location } from '../../platform/map-control/types.ts';
import { latLngToPixel, pixelToLatLng } from '../../resources/pixels.ts';
import type { RenderingProperties } from '../../styles/symbolizers/symbolizer.ts';
import type { DrawingLayer } from '../layers/drawing-layer.ts';
import { type PinOptions, Pushpin } from '../pins/pushpin.ts';
import { CanvasLine } from '../surface/canvas-line.ts';
import { CanvasPolygon } from '../surface/canvas-polygon.ts';
import { CanvasPrimitive } from '../surface/canvas-primitive.ts';
import type { DrawingSurface } from '../surface/drawing-surface.ts';

/** Pixels, of pins without a size and of the reach of lines without a width. */
const DEFAULT_SIZE = 16;

export const isArea = (geometry: unknown): boolean =>
  geometry instanceof Polygon || geometry instanceof Circle || geometry instanceof Bounds;

/** A number at the head of a text or a number; undefined when there is none. */
export function wholeNumber(value: unknown): number | undefined {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? undefined : number;
}

export function locationOf({ x, y }: PlanePoint): Location {
  return new (mapControl().Location)(y, x);
}

/** Where a box of pixels has its fractions: (0, 0) is its first corner, (1, 1) the one across. */
function between(first: PlanePoint, across: PlanePoint, { x, y }: PlanePoint): Point {
  return new Point(first.x + (across.x - first.x) * x, first.y + (across.y - first.y) * y, true);
}

/** Where a pin stands, and its size in pixels. */
export interface PinBox {
  location: Location;
  anchor: PlanePoint;
  width: number;
  height: number;
}

const MIDDLE: PlanePoint = { x: 0.5, y: 0.5 };

/** The options of the pin that shows a point or an image with these properties. */
export function pinOptionsOf(properties: RenderingProperties): PinOptions {
  const { SIZE, ANCHOR_POINT: anchor, OFFSET_POINT: offset, ANGLE, ORIGIN } = properties;
  const size = wholeNumber(SIZE);
  const height = size ?? (wholeNumber(properties.HEIGHT) || DEFAULT_SIZE);
  const width = size ?? (wholeNumber(properties.WIDTH) || height);
  const options: PinOptions = { WIDTH: width, HEIGHT: height };
  if (anchor) {
    options.ANCHOR_POINT = {
      x: anchor.x * (width - 1) + (offset?.x ?? 0),
      y: (1 - anchor.y) * (height - 1) + (offset?.y ?? 0),
    };
  } else {
    options.ANCHOR_POINT = offset
      ? { x: offset.x, y: offset.y }
      : { x: (width - 1) / 2, y: (height - 1) / 2 };
  }
  if (properties.ZINDEX != null) options.zIndex = properties.ZINDEX;
  if (typeof properties.BORDER === 'string') options.BORDER = properties.BORDER;
  const opacity = wholeNumber(properties.OPACITY);
  if (opacity !== undefined) options.OPACITY = opacity / 100;
  if (typeof properties.VISIBILITY === 'boolean') options.VISIBILITY = properties.VISIBILITY;
  if (typeof properties.CURSOR === 'string') options.CURSOR = properties.CURSOR;
  if (typeof properties.IMAGE === 'string') options.IMAGE = properties.IMAGE;
  const angle = wholeNumber(ANGLE);
  if (angle !== undefined) {
    options.ANGLE = angle;
    if (ORIGIN instanceof Point) options.ORIGIN = ORIGIN;
  }
  return options;
}

/**
 * What a record looks like on the map with one symbolizer: a line or an area on the layer's surface, or a pin. The map
 * lists it in `qelShapes`, and finds it by its id.
 */
export class CanvasShape {
  id: string;
  geometry: Geometry;
  /** The caller's own properties, which are never written. */
  renderingProperties: RenderingProperties;
  /** What is drawn; nothing before the shape is on a map, and for what can't be drawn. */
  _shape: CanvasPrimitive | Pushpin | null = null;
  declare _map: QelMap;
  protected readonly container: DrawingLayer;

  constructor(
    container: DrawingLayer,
    id: string,
    geometry: Geometry,
    renderingProperties: RenderingProperties,
  ) {
    this.container = container;
    this.id = id;
    this.geometry = geometry;
    this.renderingProperties = renderingProperties;
  }

  _addEntity(map: QelMap): void {
    this._map = map;
    if (this._addShape()) listShape(map, this);
  }

  /** Draws the shape for the first time, and tells whether it can be drawn. */
  _addShape(): boolean {
    const { geometry, container } = this;
    const isImage = geometry instanceof Bounds && Boolean(this.renderingProperties.IMAGE);
    if (geometry instanceof Point || isImage) {
      const pin = new Pushpin(locationOf(geometry.getPoints()[0]));
      this._shape = pin;
      pin.setContent(document.createElement('img'));
      this._setOptions();
      container.getFeatureLayer().add(pin);
      return true;
    }
    const Primitive = isArea(geometry) ? CanvasPolygon : geometry instanceof LineString ? CanvasLine : null;
    if (!Primitive) return false;
    const primitive = new Primitive(container.getShapeLayer(), this._map, []);
    this._shape = primitive;
    this.placePrimitive(primitive);
    primitive._setRendProps(this.paintedProperties());
    primitive._render();
    return true;
  }

  private placePrimitive(primitive: CanvasPrimitive): void {
    const { geometry } = this;
    const paths = pathsOf(geometry);
    const starts = new Set<number>();
    let count = 0;
    for (const path of paths) {
      if (count > 0) starts.add(count);
      count += path.length;
    }
    // What has no points yet, such as a circle that is only begun, has no centre either.
    primitive._center = count > 0 ? (geometry.getCenter() ?? undefined) : undefined;
    primitive._starts = starts;
    primitive.setLocation(paths.flat().map(locationOf));
  }

  /** The properties of the moment. A box tells in fractions where it turns, and the canvas wants a place. */
  private paintedProperties(): RenderingProperties {
    const shape = this;
    return Object.create(this.renderingProperties, {
      ORIGIN: {
        enumerable: true,
        get() {
          const { ANGLE, ORIGIN } = shape.renderingProperties;
          if (ANGLE == null || !(shape.geometry instanceof Bounds)) return ORIGIN;
          return pixelToLatLng(shape._map, shape.originOfBox(shape.geometry));
        },
      },
    });
  }

  /** Pixels from the middle of the map. */
  private originOfBox(box: Bounds): Point {
    const northwest = latLngToPixel(this._map, box.getNorthWest());
    const southeast = latLngToPixel(this._map, box.getSouthEast());
    return between(northwest, southeast, this.renderingProperties.ORIGIN ?? MIDDLE);
  }

  _setOptions(): void {
    if (this._shape instanceof Pushpin) this._shape.setOptions(pinOptionsOf(this.renderingProperties));
  }

  setRendProps(renderingProperties: RenderingProperties): void {
    this.renderingProperties = renderingProperties;
  }

  /** Reads a member, or with a value sets it. A pin shows a change at once, a line or area from its next render on. */
  attr(name: string, value?: any): any {
    const members = this as { [member: string]: any };
    if (value === undefined) return members[name];
    members[name] = value;
    if (name === 'geometry') this.takeGeometry();
    else if (name === 'renderingProperties') this.takeProperties(value);
    return null;
  }

  protected takeGeometry(): void {
    const { _shape: shape, geometry } = this;
    if (!shape) return;
    if (!this.isSuitable()) {
      debug('invalid geometry ');
      if (shape instanceof CanvasPrimitive) shape._render();
    } else if (shape instanceof Pushpin) {
      shape.setLocation(locationOf(geometry.getPoints()[0]));
    } else {
      this.placePrimitive(shape);
    }
  }

  private isSuitable(): boolean {
    const { _shape: shape, geometry } = this;
    if (shape instanceof Pushpin) return geometry instanceof Point || geometry instanceof Bounds;
    if (shape instanceof CanvasLine) return geometry instanceof LineString || geometry instanceof Polygon;
    return isArea(geometry);
  }

  protected takeProperties(properties: RenderingProperties): void {
    this.setRendProps(properties);
    if (!(this._shape instanceof CanvasPrimitive)) {
      this._setOptions();
      return;
    }
    const painted = this.paintedProperties();
    this._shape._setRendProps(painted);
    this._shape.setOptions(painted);
  }

  /** Whether a tap hits what is drawn, or a box or area meets the geometry. */
  intersects(geometry: Geometry, _pixel?: PlanePoint): boolean {
    const own = this.geometry;
    // A line can't tell by itself; areas compare their bounds too.
    if (geometry instanceof Bounds && own instanceof LineString) return geometry.intersects(own.getBounds());
    if (!(geometry instanceof Point)) return own.intersects(geometry as Bounds & Point);
    if (own instanceof Point) return this.isOnPin(geometry);
    if (own instanceof LineString) return this.isOnLine(geometry, own);
    if (own instanceof Bounds && wholeNumber(this.renderingProperties.ANGLE)) {
      return geometry.intersects(this.rotatedBox(own));
    }
    return geometry.intersects(own);
  }

  protected pinBox(): PinBox | null {
    const pin = this._shape;
    if (!(pin instanceof Pushpin)) return null;
    return { location: pin.location!, anchor: pin.anchor, width: pin.getWidth(), height: pin.getHeight() };
  }

  private isOnPin(point: Point): boolean {
    const pin = this.pinBox();
    if (!pin) return false;
    const { ANGLE, ORIGIN } = this.renderingProperties;
    const position = latLngToPixel(this._map, point);
    const { x, y } = latLngToPixel(this._map, pin.location);
    const corner = { x: x - pin.anchor.x, y: y - pin.anchor.y };
    const { width, height } = pin;
    const angle = wholeNumber(ANGLE);
    if (angle) getUnrotatedPosition(position, corner, width, height, angle, ORIGIN ?? undefined);
    return (
      corner.x <= position.x &&
      position.x <= corner.x + width &&
      corner.y <= position.y &&
      position.y <= corner.y + height
    );
  }

  private isOnLine(point: Point, line: LineString): boolean {
    const { SIZE, WIDTH, HEIGHT } = this.renderingProperties;
    const reach =
      typeof SIZE === 'number' ? SIZE : (Number(WIDTH ?? DEFAULT_SIZE) + Number(HEIGHT ?? DEFAULT_SIZE)) / 2;
    const position = latLngToPixel(this._map, point);
    return pathsOf(line).some((vertices) => {
      const path = vertices.map((vertex) => latLngToPixel(this._map, vertex));
      return path.some(
        (vertex, i) => i > 0 && new LineSegment(path[i - 1], vertex).isCloseTo(position, reach),
      );
    });
  }

  /** The box as its turned drawing lies on the ground. */
  private rotatedBox(box: Bounds): Polygon {
    const angle = (wholeNumber(this.renderingProperties.ANGLE)! * Math.PI) / 180;
    const origin = this.originOfBox(box);
    const corners = box.getPoints().map((corner) => {
      const pixel = latLngToPixel(this._map, corner);
      return pixelToLatLng(this._map, turned(pixel, origin, angle));
    });
    return new NPointPolygon(corners);
  }

  clear(): void {
    this.container.getShapeLayer().clear();
  }

  getElement(): HTMLElement | DrawingSurface | null {
    return this._shape?.getElement() ?? null;
  }

  /** Takes the drawing off the map; of a line or area everything on its surface with it. */
  _removeEntity(map: QelMap): void {
    unlistShape(map, this);
    if (this._shape instanceof Pushpin) this.container.getFeatureLayer().remove(this._shape);
    else if (this._shape) this.clear();
  }
}

/** Turns a pixel clockwise around another; the angle is in radians. */
export function turned(pixel: PlanePoint, origin: PlanePoint, angle: number): Point {
  const x = pixel.x - origin.x;
  const y = pixel.y - origin.y;
  const cosine = Math.cos(angle);
  const sine = Math.sin(angle);
  return new Point(cosine * x - sine * y + origin.x, sine * x + cosine * y + origin.y, true);
}
