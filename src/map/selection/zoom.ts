import { ApplicationObjectNames, appRegistry } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { getPointFromDistance } from '../../geometry/earth/sphere.ts';
import { Point } from '../../geometry/point.ts';
import { RecordSet } from '../../records/record-set.ts';
import { setBounds, setView } from '../facade/view.ts';
import type { QelMap } from '../object/types.ts';

/** Metres around a parcel, so that its neighbours are seen too. */
const PARCEL_SURROUNDINGS = 50;
const POINT_ZOOM = 14;

function currentMap(): QelMap {
  return appRegistry()!.getObjectByName(ApplicationObjectNames.MAP)!;
}

/** The box around all geometries of the set, grown by so many metres on every side; without records, the whole world. */
export function getRecordSetBBox(recordSet: RecordSet | null | undefined, buffer?: number | string): Bounds {
  const records = recordSet instanceof RecordSet ? recordSet.toArray() : [];
  if (records.length === 0) return new Bounds([new Point(-180, -90), new Point(180, 90)]);
  const box = new Bounds();
  for (const record of records) {
    for (const point of record.val('GEOMETRY')?.getPoints?.() ?? []) box.extend(point);
  }
  const metres = Number.parseFloat(String(buffer));
  if (Number.isNaN(metres)) return box;
  const [northWest, southEast] = [box.getNorthWest(), box.getSouthEast()];
  return new Bounds([
    getPointFromDistance(northWest, 0, metres),
    getPointFromDistance(southEast, 90, metres),
    getPointFromDistance(southEast, 180, metres),
    getPointFromDistance(northWest, 270, metres),
  ]);
}

/** Fits the map to the records, with 50 metres around them unless the buffer says otherwise. */
export function zoomToParcel(recordSet: RecordSet | null | undefined, buffer?: number | string): void {
  if (!(recordSet instanceof RecordSet)) {
    error('Invalid RecordSet');
    return;
  }
  setBounds(currentMap(), getRecordSetBBox(recordSet, buffer || PARCEL_SURROUNDINGS));
}

export function zoomToLocation(point: Point, zoomLevel?: number): void {
  if (point instanceof Point) setView(currentMap(), { center: point, zoom: zoomLevel || POINT_ZOOM });
}
