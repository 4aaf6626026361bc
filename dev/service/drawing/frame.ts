import { type Box, latitudeAt, mercatorX, mercatorY, type Shape } from '../shapes.ts';

/** A picture of a piece of the map: where on the ground it lies, and how big it is in pixels. */
export interface Frame {
  width: number;
  height: number;
  /** Degrees. */
  box: Box;
  /** Zoom level, also between two levels. */
  zoom: number;
  pixelsPerMetre: number;
  /** Pixels of the whole world at this zoom, and of the picture's corner in it. */
  world: number;
  left: number;
  top: number;
}

function frameAt(left: number, top: number, world: number, width: number, height: number): Frame {
  const box: Box = [
    (left / world) * 360 - 180,
    latitudeAt((top + height) / world),
    ((left + width) / world) * 360 - 180,
    latitudeAt(top / world),
  ];
  const middle = ((box[1] + box[3]) / 2) * (Math.PI / 180);
  const pixelsPerMetre = world / (2 * Math.PI * 6378137 * Math.cos(middle));
  return { width, height, box, zoom: Math.log2(world / 256), pixelsPerMetre, world, left, top };
}

export function frameOfTile(zoom: number, column: number, row: number): Frame {
  return frameAt(column * 256, row * 256, 256 * 2 ** zoom, 256, 256);
}

export function frameOfBox(box: Box, width: number, height: number): Frame {
  const world = width / (mercatorX(box[2]) - mercatorX(box[0]));
  return frameAt(mercatorX(box[0]) * world, mercatorY(box[3]) * world, world, width, height);
}

/** The frame's box with some pixels around, so that strokes and labels of neighbours reach in. */
export function boxAround(frame: Frame, pixels: number): Box {
  const { left, top, world, width, height } = frame;
  return frameAt(left - pixels, top - pixels, world, width + 2 * pixels, height + 2 * pixels).box;
}

export const pixelX = (frame: Frame, longitude: number) => mercatorX(longitude) * frame.world - frame.left;
export const pixelY = (frame: Frame, latitude: number) => mercatorY(latitude) * frame.world - frame.top;

/** Strokes at the cut edges of an area stay this far outside, in pixels. */
const MARGIN = 24;

/** Cuts a ring at the picture's edges (and a little outside, where its stroke doesn't show). */
function clipRing(points: number[], width: number, height: number, margin: number): number[] {
  let ring = points;
  const cut = (axis: 0 | 1, limit: number, sign: 1 | -1) => {
    const kept: number[] = [];
    const count = ring.length;
    for (let i = 0, j = count - 2; i < count; j = i, i += 2) {
      const a = (ring[j + axis] - limit) * sign;
      const b = (ring[i + axis] - limit) * sign;
      if (a >= 0 !== b >= 0) {
        const t = a / (a - b);
        kept.push(ring[j] + (ring[i] - ring[j]) * t, ring[j + 1] + (ring[i + 1] - ring[j + 1]) * t);
      }
      if (b >= 0) kept.push(ring[i], ring[i + 1]);
    }
    ring = kept;
  };
  cut(0, -margin, 1);
  cut(0, width + margin, -1);
  cut(1, -margin, 1);
  cut(1, height + margin, -1);
  return ring;
}

/**
 * Path text of a shape. Corners are rounded in steps of the whole world, so that neighbouring pictures agree; steps
 * from corner to corner keep the text short. Shapes smaller than a pixel come out empty.
 */
export function pathOf(frame: Frame, shape: Shape, margin = MARGIN): string {
  const digits = frame.zoom >= 17 ? 1 : 0;
  const { left, top, world, width, height } = frame;
  const [west, south, east, north] = shape.box;
  const size = Math.max((east - west) / 360, mercatorY(south) - mercatorY(north)) * world;
  if (size < 0.7 && shape.kind !== 'point') return '';
  const step = 10 ** digits;
  const isArea = shape.kind === 'area';
  const isInside =
    pixelX(frame, west) > -margin &&
    pixelX(frame, east) < width + margin &&
    pixelY(frame, north) > -margin &&
    pixelY(frame, south) < height + margin;
  let path = '';
  for (const part of shape.parts) {
    for (const ring of part) {
      let points = new Array<number>(ring.length);
      for (let i = 0; i < ring.length; i += 2) {
        points[i] = mercatorX(ring[i]) * world - left;
        points[i + 1] = mercatorY(ring[i + 1]) * world - top;
      }
      if (isArea && !isInside) points = clipRing(points, width, height, margin);
      path += pathOfPoints(points, step, isArea);
    }
  }
  return path;
}

/** Coordinates are whole numbers of steps while the differences are taken, so that no error adds up. */
export function pathOfPoints(points: number[], step: number, isClosed: boolean): string {
  if (points.length < 2) return '';
  let x = Math.round(points[0] * step);
  let y = Math.round(points[1] * step);
  let path = `M${x / step} ${y / step}l`;
  let corners = 0;
  for (let i = 2; i < points.length; i += 2) {
    const nextX = Math.round(points[i] * step);
    const nextY = Math.round(points[i + 1] * step);
    if (nextX === x && nextY === y) continue;
    path += `${corners ? ' ' : ''}${(nextX - x) / step} ${(nextY - y) / step}`;
    x = nextX;
    y = nextY;
    corners++;
  }
  if (corners === 0 || (isClosed && corners < 2)) return '';
  return isClosed ? `${path}z` : path;
}

export const svg = (frame: Frame, content: string, definitions = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${frame.width}" height="${frame.height}" viewBox="0 0 ${frame.width} ${frame.height}">${definitions ? `<defs>${definitions}</defs>` : ''}${content}</svg>`;
