import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { editablePaths, joinPaths } from '../../geometry/multi-part.ts';
import { getUnrotatedPosition } from '../../geometry/plane.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { LineString, Polyline } from '../../geometry/polyline.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { latLngToPixel, pixelToLatLng } from '../../resources/pixels.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { sizeOnMap } from '../shapes/box-on-map.ts';
import { wholeNumber } from '../shapes/canvas-shape.ts';
import { MeasurementSymbolizer } from '../symbolizers/measurement-symbolizer.ts';

/**
 * One grab point of a geometry that is being edited. Its `modify` changes the geometry and the symbolizers that it is
 * given in place, and tells whether anything has changed.
 */
export class Handle {
  static readonly TYPE: string = 'Handle';

  /** Place in the list of handles, which its owner keeps right. */
  index: number;
  /** Set where the list has an anchor, which then keeps its place on the screen. */
  anchorHandle: AnchorHandle | undefined;
  /** Which line or ring the point belongs to, where a geometry has several. */
  path = 0;
  protected pointIndex: number;
  protected geometry: Geometry | null;

  /** @param pointIndex the stored point that the handle stands for; -1 for none */
  constructor(pointIndex: number, index: number, geometry: Geometry | null) {
    this.pointIndex = pointIndex;
    this.index = index;
    this.geometry = geometry;
  }

  getType(): string {
    return (this.constructor as typeof Handle).TYPE;
  }

  getPointIndex(): number {
    return this.pointIndex;
  }

  /** Where the handle stands, or what it stands for. */
  getGeometry(): Geometry | null {
    return this.geometry;
  }

  /** Follows a point that another handle has moved. */
  moveTo(place: Point): void {
    this.geometry = place;
  }

  canModify(): boolean {
    return true;
  }

  /** @param anchorPoint where the pointer was at the last step of the drag */
  modify(
    _geometry: Geometry,
    _point: Point,
    _anchorPoint: Point | null,
    _map: ControlMap,
    _symbolizers: readonly Symbolizer[],
    _isPolyLine?: boolean,
  ): unknown {
    return false;
  }

  canRemove(_geometry: Geometry): boolean {
    return false;
  }

  remove(_geometry: Geometry, _symbolizers: readonly Symbolizer[]): void {}
}

/** An outline that is only seen. */
export class DisplayHandle extends Handle {
  static override readonly TYPE: string = 'DisplayHandle';

  constructor(index: number, geometry: Geometry) {
    super(-1, index, geometry);
  }

  override canModify(): boolean {
    return false;
  }
}

/** The point about which something turns. */
export class AnchorHandle extends Handle {
  static override readonly TYPE: string = 'AnchorHandle';

  /** @param relativePosition fractions of the box, from its left and its top */
  constructor(
    index: number,
    geometry: Geometry,
    private readonly relativePosition?: PlanePoint,
    private readonly isStatic = false,
  ) {
    super(-1, index, geometry);
  }

  getRelativePosition(): PlanePoint | undefined {
    return this.relativePosition;
  }

  override canModify(): boolean {
    return false;
  }

  override canRemove(_geometry: Geometry): boolean {
    return !this.isStatic;
  }

  /** What has turned stands upright again. */
  override remove(_geometry: Geometry, symbolizers: readonly Symbolizer[]): void {
    for (const { renderingProperty } of symbolizers) {
      delete renderingProperty.ORIGIN;
      delete renderingProperty.ANGLE;
    }
  }
}

/** Turns to where the pointer is. */
export class RotationHandle extends Handle {
  static override readonly TYPE: string = 'RotationHandle';

  constructor(index: number, geometry: Geometry) {
    super(-1, index, geometry);
  }

  override modify(
    _geometry: Geometry,
    point: Point,
    _anchorPoint: Point | null,
    map: ControlMap,
    symbolizers: readonly Symbolizer[],
    isPolyLine?: boolean,
  ): boolean {
    const centre = latLngToPixel(map, this.geometry as Point);
    const { x, y } = latLngToPixel(map, point);
    // A pointer right on the handle names no direction.
    if (x === centre.x && y === centre.y) return false;
    const angle = (Math.atan2(y - centre.y, x - centre.x) * 180) / Math.PI;
    for (const { renderingProperty } of symbolizers) {
      renderingProperty[isPolyLine ? 'EDIT_ANGLE' : 'ANGLE'] = angle < -90 ? angle + 360 : angle;
    }
    return true;
  }
}

/** Moves one point of a line or area, one corner of a box, or the middle or the edge of a circle. */
export class VertexHandle extends Handle {
  static override readonly TYPE: string = 'VertexHandle';

  override modify(
    geometry: Geometry,
    point: Point,
    anchorPoint: Point | null,
    map: ControlMap,
    symbolizers: readonly Symbolizer[],
  ): Point[] | false {
    if (geometry instanceof Point) return false;
    const moved =
      geometry instanceof Bounds
        ? this.moveCorner(geometry, point, anchorPoint ?? point, map, symbolizers)
        : this.movePoint(geometry, point, symbolizers);
    if (moved) this.geometry = point.getClone();
    return moved;
  }

  private moveCorner(
    box: Bounds,
    point: Point,
    anchorPoint: Point,
    map: ControlMap,
    symbolizers: readonly Symbolizer[],
  ): Point[] {
    const turned = symbolizers.find(({ renderingProperty }) => renderingProperty.ANGLE != null);
    const angle = wholeNumber(turned?.renderingProperty.ANGLE);
    const [to, from] = angle
      ? [point, anchorPoint].map((place) =>
          placeInUprightBox(map, box, place, angle, turned!.renderingProperty.ORIGIN),
        )
      : [point, anchorPoint];
    const isWest = this.pointIndex === 0 || this.pointIndex === 3;
    const isNorth = this.pointIndex < 2;
    box[isWest ? 'xMin' : 'xMax'] += to.x - from.x;
    box[isNorth ? 'yMax' : 'yMin'] += to.y - from.y;
    if (this.anchorHandle) keepAnchor(map, box, this.anchorHandle);
    return [box.getPoints()[this.pointIndex]];
  }

  private movePoint(
    geometry: Geometry,
    { x, y }: Point,
    symbolizers: readonly Symbolizer[],
  ): Point[] | false {
    const path = geometry instanceof Polyline ? pathOfHandle(geometry, this) : (geometry as Circle);
    const { points } = path;
    if (!points[this.pointIndex]) return false;
    const move = (index: number) => {
      // Copies of several lines share their points.
      if (path === geometry) Object.assign(points[index], { x, y });
      else points[index] = new Point(x, y);
    };
    move(this.pointIndex);
    const last = points.length - 1;
    if (path instanceof Polygon && (this.pointIndex === 0 || this.pointIndex === last)) {
      move(last - this.pointIndex);
    }
    if (geometry instanceof Polyline) joinPaths(geometry);
    if (geometry instanceof Circle) {
      geometry.clearBoundPoly();
      const RADIUS = geometry.getRadius();
      for (const symbolizer of symbolizers) {
        if (!(symbolizer instanceof MeasurementSymbolizer)) symbolizer.renderingProperty.RADIUS = RADIUS;
      }
    }
    return points.slice(Math.max(0, this.pointIndex - 1), this.pointIndex + 2);
  }

  override canRemove(geometry: Geometry): boolean {
    const path = geometry instanceof Polyline ? pathOfHandle(geometry, this) : geometry;
    // The closing point of an area counts, so that a triangle is left.
    if (path instanceof Polygon) return path.points.length > 4;
    return path instanceof LineString && path.points.length > 2;
  }

  override remove(geometry: Geometry): void {
    if (!this.canRemove(geometry)) return;
    const path = pathOfHandle(geometry as Polyline, this);
    const { points } = path;
    points.splice(this.pointIndex, 1);
    if (path instanceof Polygon) {
      if (this.pointIndex === 0) points[points.length - 1] = points[0].getClone();
      else if (this.pointIndex === points.length) points[0] = points[points.length - 1].getClone();
    }
    joinPaths(geometry as Polyline);
    this.geometry = null;
  }
}

/** Becomes a new point as soon as it is dragged. */
export class InsertVertexHandle extends Handle {
  static override readonly TYPE: string = 'InsertVertexHandle';

  override modify(geometry: Geometry): true {
    if (!(geometry instanceof Polyline)) return true;
    const path = pathOfHandle(geometry, this);
    const segments = path.getVertexCount() - 1;
    const { x, y } = this.geometry as Point;
    if (!path.insertVertex(new Point(x, y), this.pointIndex + 1)) return true;
    joinPaths(geometry);
    this.pointIndex += 1;
    // There stands the handle of the new point, with which the drag goes on.
    this.index -= segments;
    return true;
  }
}

/** Moves the whole. */
export class GeometryHandle extends Handle {
  static override readonly TYPE: string = 'GeometryHandle';

  constructor(index: number, geometry: Geometry) {
    super(geometry instanceof Point ? 0 : -1, index, geometry);
  }

  override modify(
    geometry: Geometry,
    point: Point,
    anchorPoint: Point | null,
    _map: ControlMap,
    symbolizers: readonly Symbolizer[],
    isPolyLine?: boolean,
  ): true {
    this.geometry = geometry;
    if (geometry instanceof Point) {
      Object.assign(geometry, { x: point.x, y: point.y });
      return true;
    }
    const x = point.x - (anchorPoint ?? point).x;
    const y = point.y - (anchorPoint ?? point).y;
    const shift = (place: PlanePoint) => {
      place.x += x;
      place.y += y;
    };
    if (geometry instanceof Bounds) {
      geometry.setBounds(geometry.xMin + x, geometry.yMin + y, geometry.xMax + x, geometry.yMax + y);
      return true;
    }
    const paths = geometry instanceof Polyline ? editablePaths(geometry) : [geometry as Circle];
    if (paths[0] === geometry) for (const each of new Set<PlanePoint>(geometry.points)) shift(each);
    else {
      for (const path of paths) path.points = path.points.map((each) => new Point(each.x + x, each.y + y));
      joinPaths(geometry as Polyline);
    }
    const origin = isPolyLine ? symbolizers[0]?.renderingProperty.EDIT_ORIGIN : undefined;
    if (origin) shift(origin);
    if (geometry instanceof Circle) geometry.clearBoundPoly();
    return true;
  }
}

/** The line or ring that holds the handle's point. */
export function pathOfHandle(geometry: Polyline, { path }: Handle): Polyline {
  return editablePaths(geometry)[path] ?? geometry;
}

/** Where the pointer would be if the box that it is on stood upright. */
function placeInUprightBox(
  map: ControlMap,
  box: Bounds,
  place: Point,
  angle: number,
  origin: PlanePoint | undefined,
): Point {
  const pixel = latLngToPixel(map, place);
  const { width, height } = sizeOnMap(map, box);
  getUnrotatedPosition(pixel, latLngToPixel(map, box.getNorthWest()), width, height, angle, origin);
  return pixelToLatLng(map, pixel);
}

/** Shifts a box that has grown, so that its anchor stands where it stood on the screen. */
function keepAnchor(map: ControlMap, box: Bounds, anchor: AnchorHandle): void {
  const northwest = latLngToPixel(map, box.getNorthWest());
  const southeast = latLngToPixel(map, box.getSouthEast());
  const [width, height] = [southeast.x - northwest.x, southeast.y - northwest.y];
  const { x, y } = latLngToPixel(map, anchor.getGeometry() as Point);
  const fractions = anchor.getRelativePosition() ?? { x: 0.5, y: 0.5 };
  const left = x - fractions.x * width;
  const top = y - fractions.y * height;
  const topLeft = pixelToLatLng(map, { x: left, y: top });
  const bottomRight = pixelToLatLng(map, { x: left + width, y: top + height });
  box.setBounds(topLeft.x, bottomRight.y, bottomRight.x, topLeft.y);
}
