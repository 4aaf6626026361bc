import type { MapEntity, QelMap } from './types.ts';

/** By id. A shape under change has up to two thousand handles, and each touch looks for all of them. */
const shapesOfMaps = new WeakMap<QelMap, Map<string | undefined, MapEntity>>();

function shapesOf(map: QelMap): Map<string | undefined, MapEntity> {
  let shapes = shapesOfMaps.get(map);
  if (!shapes) {
    shapes = new Map();
    shapesOfMaps.set(map, shapes);
  }
  return shapes;
}

export const shapeById = (map: QelMap, id: string): MapEntity | null => shapesOf(map).get(id) ?? null;

/** Ids are unique: who draws a record again changes the shape that is there. */
export function listShape(map: QelMap, shape: MapEntity): void {
  map.qelShapes.push(shape);
  const shapes = shapesOf(map);
  if (!shapes.has(shape.id)) shapes.set(shape.id, shape);
}

export function unlistShape(map: QelMap, shape: MapEntity): void {
  const index = map.qelShapes.indexOf(shape);
  if (index >= 0) map.qelShapes.splice(index, 1);
  const shapes = shapesOf(map);
  if (shapes.get(shape.id) === shape) shapes.delete(shape.id);
}
