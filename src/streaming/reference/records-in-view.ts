/*
 * Collects records from buckets that are already on the device, without asking the service. One
 * path runs the rendered buckets through a view filter and further processors and gives answers;
 * the other picks loaded buckets by bounding box, then tests each record against the geometry and
 * gives a record set. Both turn bucket rows into records with the reference's key fields.
 */
import type { ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import type { Geometry } from '../../geometry/types.ts';
import { getBounds } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';
import { ReturnGeoType, SpatialFilter } from '../../offline/pipeline/spatial-filter.ts';
import type { RecordProcessor } from '../../offline/pipeline/types.ts';
import { DefaultWriter } from '../../offline/pipeline/writers.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import { buildJsonResponse, getJSONRow } from '../../records/answers/answer-rows.ts';
import { RecordSet } from '../../records/record-set.ts';
import { rowsOf } from '../bucket-row.ts';
import { CATCH_ALL } from '../types.ts';
import type { SFLResourceReference } from './sfl-resource-reference.ts';

/** A row without the geometry object that others hold too: its copy has the text. */
export function copyOf(row: ServerRow): ServerRow {
  // The copy is shallow, so replacing GEOMETRY below leaves the caller's row as it was; other
  // nested values are still shared.
  const copy = { ...row };
  if (copy.GEOMETRY && typeof copy.GEOMETRY === 'object') copy.GEOMETRY = String(copy.GEOMETRY);
  return copy;
}

/** The drawn records in the map's view that the processors let through, one answer per bucket. */
export function recordsInView(
  reference: SFLResourceReference,
  map: QelMap,
  processors: RecordProcessor[],
  withCatchAll = false,
): ServerJSON[] {
  // One filter serves all buckets, and it stands before the caller's processors in the list.
  const filter = new SpatialFilter({
    filterOperation: 'intersects array',
    filterGeometry: [getBounds(map)],
    filterType: ReturnGeoType.GEOMETRY,
  });
  return Object.entries(reference.sDataManager.getRenderedBuckets())
    .filter(([key]) => withCatchAll || key !== CATCH_ALL)
    .map(([, bucket]) => {
      const [records] = JSON2RecordSet(bucket, reference.getKeyFields());
      // Each bucket gets a writer of its own, which keeps the answers apart.
      const writers = [new DefaultWriter({ datasource: reference.resourceName })];
      return reference.runInspectors([filter, ...processors], writers, records, reference.resourceName, true);
    });
}

/** Copies of the records on the device that touch a geometry. */
export function recordsTouching(reference: SFLResourceReference, geometry: Geometry): RecordSet {
  const { sDataManager: manager } = reference;
  // This is only a coarse choice: a bucket whose box meets the bounds may hold no record that
  // touches the geometry. Buckets still loading or not loaded add nothing.
  const { arrayLD } = manager.getNodesByBBox(geometry.getBounds());
  const found = new RecordSet(reference.getKeyFields());
  for (const bucket of manager.getRecordSetsByCftids(arrayLD)) {
    const name = reference.getDataResourceName();
    const rows = getJSONRow(bucket)[name] ?? rowsOf(bucket);
    // Records are built from copies, so the geometry objects in the cached rows are not handed to
    // them.
    const answer = buildJsonResponse(name, rows.map(copyOf) as any);
    const [records] = JSON2RecordSet(answer, reference.getKeyFields());
    // The exact test happens here. A bucket that yields no record set counts as empty, and clones
    // go into the result.
    for (const record of records?.getIntersectedRecords(geometry) ?? [])
      found.setRecord(record.clone(), true);
  }
  return found;
}
