import { BasicSymbolizer } from '../../drawing/symbolizers/basic-symbolizer.ts';
import { noteUnchanged } from '../../edits/drafts/draft-marks.ts';
import { editQueue } from '../../edits/persistence.ts';
import {
  discardUnacceptedEdit,
  isRefused,
  retryUnacceptedEdit,
  unacceptedEditsOf,
} from '../../edits/queue/waiting-edits.ts';
import { Point } from '../../geometry/point.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { Symbolizer } from '../../styles/symbolizers/symbolizer.ts';

/** The colour of what is wrong. */
const DANGER = '#FF96190F';
const DASHES = ['10', '8'];

/** How a shape looks that the data service has not taken. */
export function refusedLooks(record: DataRecord, symbolizers: readonly Symbolizer[]): Symbolizer[] {
  return symbolizers.map((symbolizer) => {
    const copy = symbolizer.getClone();
    const properties = copy.renderingProperty;
    if (record.val('GEOMETRY') instanceof Point) properties.BORDER = '3 #96190f';
    else if (copy instanceof BasicSymbolizer) {
      Object.assign(properties, { STROKE_COLOR: DANGER, STROKE_DASHARRAY: DASHES, SIZE: 4 });
    }
    return copy;
  });
}

/** Tries once more. Tells whether the data service has taken it, or will when it can be reached. */
export async function sendRefused(record: DataRecord): Promise<boolean> {
  for (const id of unacceptedEditsOf(record)) await retryUnacceptedEdit(id);
  return !isRefused(record);
}

/** For good: the map shows the record again as the data service has it. */
export function discardRefused(record: DataRecord): void {
  const ids = unacceptedEditsOf(record);
  for (const id of ids) discardUnacceptedEdit(id);
  if (ids.length > 0) return;
  // No store has it, but its layer shows it, and a draft may be left.
  noteUnchanged(record);
  editQueue.discarded._notify([]);
}
