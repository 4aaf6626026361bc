import { Bounds } from '../../geometry/bounds.ts';
import { editablePaths } from '../../geometry/multi-part.ts';
import { Point } from '../../geometry/point.ts';
import { NPointPolygon, Polygon } from '../../geometry/polygon.ts';
import { LineString, Polyline } from '../../geometry/polyline.ts';
import type { Geometry, PlanePoint } from '../../geometry/types.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { latLngToPixel, pixelToLatLng } from '../../resources/pixels.ts';
import { turned, wholeNumber } from '../shapes/canvas-shape.ts';
import {
  AnchorHandle,
  DisplayHandle,
  GeometryHandle,
  type Handle,
  InsertVertexHandle,
  RotationHandle,
  VertexHandle,
} from './handles.ts';

const MIDDLE: PlanePoint = { x: 0.5, y: 0.5 };

function turnPoints(map: ControlMap, points: readonly Point[], centre: Point, degrees: number): Point[] {
  const angle = (degrees * Math.PI) / 180;
  return points.map((point) => pixelToLatLng(map, turned(latLngToPixel(map, point), centre, angle)));
}

/**
 * A line or area turned clockwise on the screen, about its centre unless told otherwise. Anything else stays as it is. It is
 * a turn of the present view's pixels, not one on the ground.
 */
export function rotateGeom(
  map: ControlMap,
  geometry: Geometry,
  angle: number | null | undefined,
  origin?: Point | null,
): Geometry {
  if (!angle || !(geometry instanceof Polyline || geometry instanceof Bounds)) return geometry;
  const centre = origin ?? geometry.getCenter();
  if (!centre) return geometry;
  const points = turnPoints(map, geometry.getPoints(), latLngToPixel(map, centre), angle);
  return geometry instanceof LineString ? new LineString(points) : new Polygon(points);
}

/** Puts a handle into the list and gives all behind it their new places. */
function insert(handles: Handle[], handle: Handle): void {
  handles.splice(handle.index, 0, handle);
  for (let index = handle.index + 1; index < handles.length; index++) handles[index].index = index;
}

/**
 * All handles of a geometry, with those that turn it. The origin of a box is told in fractions of it, that of a line or area
 * as a place.
 *
 * @param hasOutline whether an outline shows what is drawn as an image
 */
export function getRotatedHandles(
  map: ControlMap,
  geometry: Geometry,
  origin: Point | null | undefined,
  angle: unknown,
  hasOutline: boolean,
): Handle[] {
  if (!(geometry instanceof Bounds)) {
    const isPolyline = geometry instanceof Polyline;
    const paths = isPolyline ? editablePaths(geometry) : [];
    if (isPolyline && paths[0] !== geometry) return handlesOfPaths(geometry, paths);
    const handles = (geometry as Polyline).getHandles(origin ?? undefined) as Handle[];
    if (isPolyline && origin) addAnchor(handles, new AnchorHandle(0, origin.getClone(), undefined, true));
    return handles;
  }
  const northwest = latLngToPixel(map, geometry.getNorthWest());
  const southeast = latLngToPixel(map, geometry.getSouthEast());
  const fractions = origin ?? MIDDLE;
  const centre = new Point(
    northwest.x + (southeast.x - northwest.x) * fractions.x,
    northwest.y + (southeast.y - northwest.y) * fractions.y,
    true,
  );
  const degrees = wholeNumber(angle) ?? 0;
  const corners = geometry.getPoints().slice(0, 4);
  const outline = degrees ? new NPointPolygon(turnPoints(map, corners, centre, degrees)) : geometry;
  const handles = outline.getHandles() as Handle[];
  if (hasOutline) {
    const drawn = outline instanceof Bounds ? new Polygon(outline.getPoints()) : outline.getClone();
    insert(handles, new DisplayHandle(handles.length - 1, drawn));
  }
  const place = pixelToLatLng(map, centre);
  insert(handles, new RotationHandle(0, place));
  if (origin) addAnchor(handles, new AnchorHandle(0, place.getClone(), { x: origin.x, y: origin.y }));
  return handles;
}

/** Shapes of several parts and those with holes are changed point by point or moved, and not turned. */
function handlesOfPaths(geometry: Polyline, paths: readonly Polyline[]): Handle[] {
  const handles: Handle[] = [];
  for (const [place, path] of paths.entries()) {
    for (const handle of path.getHandles() as Handle[]) {
      if (!(handle instanceof VertexHandle || handle instanceof InsertVertexHandle)) continue;
      handle.path = place;
      handle.index = handles.length;
      handles.push(handle);
    }
  }
  handles.push(new GeometryHandle(handles.length, geometry.getClone() as Geometry));
  return handles;
}

function addAnchor(handles: Handle[], anchor: AnchorHandle): void {
  for (const handle of handles) handle.anchorHandle = anchor;
  insert(handles, anchor);
}
