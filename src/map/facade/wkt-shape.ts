/*
 * Turns a WKT text into a pushpin, polyline or polygon of the map control and tags it with a Type,
 * the only mark that tells a circle from a point, since both become pushpins. Text that gives no
 * structure, or too few points for its type, throws instead of giving null.
 */
import { getGeoStructFromWkt } from '../../geometry/texts/wkt-tools.ts';
import { mapControl } from '../../platform/map-control/map-control.ts';
import type { Entity } from '../../platform/map-control/types.ts';

type TaggedShape = Entity & { Type: 'Point' | 'Linestring' | 'Polygon' | 'Circle' };

/** A shape of the map control for a WKT text, of a multi-polygon its first ring; null for a type without a shape. */
export function toShape(wkt: string): TaggedShape | null {
  const { Pushpin, Polyline, Polygon, Location } = mapControl();
  const structure = getGeoStructFromWkt(wkt);
  if (!structure) throw new Error();
  // Location takes the latitude first, so x 1 and y 2 become new Location(2, 1).
  const locations = structure.Points.map(({ x, y }) => new Location(y, x));
  const need = (isEnough: boolean) => {
    if (!isEnough) throw new Error();
  };
  switch (structure.Type) {
    case 'POINT':
      need(locations.length === 1);
      return Object.assign(new Pushpin(locations[0]), { Type: 'Point' as const });
    case 'LINESTRING':
      need(locations.length >= 2);
      return Object.assign(new Polyline(locations), { Type: 'Linestring' as const });
    case 'POLYGON':
    case 'MULTIPOLYGON':
      need(locations.length >= 3);
      return Object.assign(new Polygon(locations), { Type: 'Polygon' as const });
    case 'CIRCLE':
      // Only the first point places the pushpin.
      need(locations.length >= 2);
      return Object.assign(new Pushpin(locations[0]), { Type: 'Circle' as const });
    default:
      return null;
  }
}
