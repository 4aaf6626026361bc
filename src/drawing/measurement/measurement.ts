import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { UtmZone } from '../../geometry/earth/utm.ts';
import { partsOf } from '../../geometry/multi-part.ts';
import { pathLength, ringArea } from '../../geometry/plane.ts';
import { Point } from '../../geometry/point.ts';
import { Polygon } from '../../geometry/polygon.ts';
import { Polyline } from '../../geometry/polyline.ts';
import type { PlanePoint } from '../../geometry/types.ts';
import type { ControlMap } from '../../platform/map-control/types.ts';
import { latLngToPixel } from '../../resources/pixels.ts';
import { labelVertices } from './label-vertices.ts';

/** Which labels are wanted; any other value asks for all. */
export const MeasurementStyle = { AREA: 1, BOUNDARY: 2, AREAANDBOUNDARY: 3 } as const;

/** Where a label goes and what it tells, in metres and square metres. */
export interface LabelPoint {
  /** 0 for the label of the whole geometry; its sides count from 1. */
  id: number;
  length: number;
  area?: number;
  /** Only of a circle. */
  radius?: number;
  geometry: Point;
  /** Degrees counter-clockwise from east. */
  angle: number;
}

/** Where a mark stands between two labelled sides. */
export interface TickPoint {
  geometry: Point;
  /** Degrees clockwise from the right edge of the screen. */
  angle: number;
}

export interface MeasurePoints {
  labelPoints: LabelPoint[];
  tickPoints: TickPoint[];
}

const DEGREES = 180 / Math.PI;
/** Metres; what is left of a projected north-south edge is no direction. */
const SAME_EASTING = 1e-6;

/** The direction of a side, told from west to east so that its label can be read. */
function readableAngle(from: PlanePoint, to: PlanePoint): number {
  const isUpright = Math.abs(to.x - from.x) < SAME_EASTING;
  const isBackwards = isUpright ? to.y < from.y : to.x < from.x;
  const [start, end] = isBackwards ? [to, from] : [from, to];
  return Math.atan2(end.y - start.y, end.x - start.x) * DEGREES;
}

/** The length of the way from one vertex to another, round past the end of a closed path when it lies before. */
function lengthBetween(path: readonly PlanePoint[], from: number, to: number): number {
  if (to > from) return pathLength(path.slice(from, to + 1));
  return pathLength(path.slice(from)) + pathLength(path.slice(0, to + 1));
}

/** The mean of the directions to two other points of the screen. */
function bisector(corner: PlanePoint, next: PlanePoint, previous: PlanePoint): number {
  const angleTo = (point: PlanePoint) => Math.atan2(point.y - corner.y, point.x - corner.x);
  return ((angleTo(next) + angleTo(previous)) / 2) * DEGREES;
}

function measureSides(
  points: readonly Point[],
  metres: readonly PlanePoint[],
  map: ControlMap,
  leastLength: number,
  isClosed: boolean,
  result: MeasurePoints,
): void {
  const pixels = points.map((point) => latLngToPixel(map, point));
  const chosen = labelVertices(metres, pixels, leastLength, isClosed);
  const last = chosen.length - 1;
  for (let i = 0; i < last; i++) {
    const from = chosen[i];
    const to = chosen[i + 1];
    result.labelPoints.push({
      id: result.labelPoints.length + 1,
      length: lengthBetween(metres, from, to),
      geometry: new Point((points[from].x + points[to].x) / 2, (points[from].y + points[to].y) / 2),
      angle: readableAngle(metres[from], metres[to]),
    });
    if (i === 0 && !isClosed) continue;
    const previous = chosen[i === 0 ? last - 1 : i - 1];
    result.tickPoints.push({
      geometry: points[from],
      angle: bisector(pixels[from], pixels[to], pixels[previous]),
    });
  }
}

function measureCircle(circle: Circle): MeasurePoints {
  const radius = circle.getRadius();
  const whole = { id: 0, length: 2 * Math.PI * radius, area: Math.PI * radius ** 2, radius, angle: 0 };
  return { labelPoints: [{ ...whole, geometry: circle.getCenter() }], tickPoints: [] };
}

/**
 * Measures a line, an area or a circle on the ground. Sides that are shorter on the screen than the pixel tolerance get no
 * label of their own. Gives nothing for what has no length.
 */
function getMeasurePoints(
  given: unknown,
  map: ControlMap,
  pixelTolerance: number,
  style?: number,
): MeasurePoints | undefined {
  if (given instanceof Circle) return given.points.length > 1 ? measureCircle(given) : undefined;
  const geometry = given instanceof Bounds ? new Polygon(given.getPoints()) : given;
  if (!(geometry instanceof Polyline) || geometry.points.length === 0) return undefined;

  const isArea = geometry instanceof Polygon;
  const centre = geometry.getCenter() ?? geometry.points[0];
  const zone = UtmZone.at(centre);
  const result: MeasurePoints = { labelPoints: [], tickPoints: [] };
  let length = 0;
  let area = 0;
  for (const [outline, ...holes] of partsOf(geometry)) {
    const metres = outline.map((point) => zone.project(point));
    length += pathLength(metres);
    area += ringArea(metres);
    for (const hole of holes) area -= ringArea(hole.map((point) => zone.project(point)));
    if (style !== MeasurementStyle.AREA) {
      measureSides(outline, metres, map, pixelTolerance, isArea, result);
    }
  }
  const whole = { id: 0, length, angle: 0 };
  if (!isArea) {
    result.labelPoints.push({ ...whole, geometry: geometry.points[geometry.points.length - 1] });
  } else if (style !== MeasurementStyle.BOUNDARY) {
    result.labelPoints.push({ ...whole, area, geometry: centre });
  }
  return result;
}

export const Measurement = { getMeasurePoints };
