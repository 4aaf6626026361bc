import type { ServerRow } from '../../foundation/connection/types.ts';
import { ReturnGeoType, SpatialFilter } from '../../offline/pipeline/spatial-filter.ts';
import { readGround } from '../../resources/own-ground.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';

/**
 * Of the rows that the data service has found at a place, those that the layer draws: the service isn't told which ground is
 * the layer's own.
 */
export function drawnRows(reference: ResourceReference, rows: ServerRow[]): ServerRow[] {
  if (reference.isTiled) return rows;
  const filters = [
    {
      filterOperation: 'intersects array',
      filterGeometry: readGround(reference.inclusionGeometries).geometries,
    },
    {
      filterOperation: 'nintersects array',
      filterGeometry: readGround(reference.exclusionGeometries).geometries,
    },
  ]
    .filter(({ filterGeometry }) => filterGeometry)
    .map((params) => new SpatialFilter({ ...params, filterType: ReturnGeoType.GEOMETRY }));
  return rows.filter((row) => filters.every((filter) => filter.passes(row)));
}
