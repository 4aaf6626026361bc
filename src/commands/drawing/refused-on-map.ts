import { DrawnRecords } from '../../drawing/editing/drawn-records.ts';
import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import { MIDDLE, turnedBox } from '../../drawing/symbolizers/measurement-symbolizer.ts';
import { listUnacceptedEdits, watchDiscards, watchSending } from '../../edits/queue/waiting-edits.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { editablePaths, MultiLineString } from '../../geometry/multi-part.ts';
import { Point } from '../../geometry/point.ts';
import { Polyline } from '../../geometry/polyline.ts';
import type { Geometry } from '../../geometry/types.ts';
import type { QelMap } from '../../map/object/types.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';
import { refusedLooks } from './refused-shape.ts';

/** No resource of this name exists, so that nothing is taken for the drawing that a layer shows. */
const RESOURCE = 'Refused';

/** The drawings that the data service has not accepted and that the device still keeps. */
function refusedDrawings(): { [name: string]: string }[] {
  return listUnacceptedEdits().flatMap(({ rows }) =>
    rows.map(({ values }) => values).filter(({ GEOMETRY, _SYMBOLOGY }) => GEOMETRY && _SYMBOLOGY),
  );
}

function edgesOf(map: QelMap, geometry: Geometry, [symbolizer]: readonly Symbolizer[]): Point[][] {
  const { ANGLE, ORIGIN } = symbolizer?.renderingProperty ?? {};
  const angle = Number(ANGLE) || 0;
  const shape =
    geometry instanceof Bounds && angle ? turnedBox(map, geometry, angle, ORIGIN ?? MIDDLE) : geometry;
  return shape instanceof Polyline ? editablePaths(shape).map(({ points }) => points) : [shape.getPoints()];
}

/**
 * Marks the drawings on the map that the data service has refused, also those of an earlier start, until it takes them or they
 * are discarded.
 */
export function markRefusedShapes(map: QelMap): void {
  let marks: DrawnRecords | null = null;
  let marked = '[]';
  const update = () => {
    const rows = refusedDrawings();
    const text = JSON.stringify(rows);
    if (text === marked) return;
    marked = text;
    // Who has nothing refused needs no surface for it either.
    marks ??= new DrawnRecords(map);
    marks.clearRecords();
    const answer = { Response: { Results: { Data: { Row: rows } } } };
    const records = rows.length > 0 ? JSON2RecordSet(answer, ['_QEL_ID'], RESOURCE)[0]?.toArray() : [];
    const edges: Point[][] = [];
    let last: DataRecord | undefined;
    for (const record of records ?? []) {
      const symbolizers = Symbolizer.getSymbolizers(record.val('_SYMBOLOGY')) ?? [];
      const geometry: Geometry = record.val('GEOMETRY');
      if (geometry instanceof Point) marks.addRecord(record, refusedLooks(record, symbolizers));
      else {
        edges.push(...edgesOf(map, geometry, symbolizers));
        last = record;
      }
    }
    if (!last) return;
    // A surface shows one shape at a time.
    last.val('GEOMETRY', new MultiLineString(edges));
    marks.addRecord(last, refusedLooks(last, [new BasicSymbolizer({})]));
  };
  watchSending(update);
  watchDiscards(update);
  update();
}
