import { readWkt } from '../../geometry/texts/wkt.ts';
import type { LatitudeLongitude } from '../../platform/shell/navigation.ts';
import type { Record as DataRecord } from '../../records/record.ts';

/** Where a way to the record leads: the middle of the geometry in that field, which may be a text. */
export function destinationOf(
  record: DataRecord | null | undefined,
  geometryField: string,
): LatitudeLongitude | null {
  const value = record?.val(geometryField);
  const geometry = typeof value === 'string' ? readWkt(value) : value;
  const centre = geometry?.getCenter?.();
  return centre ? [centre.y, centre.x] : null;
}
