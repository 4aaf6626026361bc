import { changedFields, noteAsRead } from '../records/as-read.ts';
import type { Record } from '../records/record.ts';

/** What was stored of a record, and how often the user had thrown edits away by then. */
interface Stored {
  names: readonly string[];
  discards: number;
}

interface Original {
  record: Record;
  /** A field that the copy alone was given. */
  added?: string | null;
}

/** What the copies that are stored were made of. */
const originals = new WeakMap<Record, Original>();
const stored = new WeakMap<Record, Stored>();
let discards = 0;

/** Whatever becomes of the copy when it is stored has become of the record, but for the field that the copy alone is given. */
export function storeFor(record: Record, copy: Record, added?: string | null): Record {
  originals.set(copy, { record, added });
  return copy;
}

/** The fields of a copy have been stored, or wait for it on the device. */
export function noteStored(copy: Record, names: readonly string[]): void {
  noteAsRead(copy, names);
  let own = names;
  for (let origin = originals.get(copy); origin; origin = originals.get(origin.record)) {
    const { record, added } = origin;
    own = own.filter((name) => name !== added);
    noteAsRead(record, own, copy._fieldArray);
    const earlier = stored.get(record);
    const all = earlier?.discards === discards ? [...new Set([...earlier.names, ...own])] : own;
    stored.set(record, { names: all, discards });
  }
}

/** The user has thrown edits away: what an open card has saved may not have reached anybody. */
export function noteDiscard(): void {
  discards += 1;
}

/** The fields that are to be stored of a copy; null when nobody knows how the record was read. */
export function fieldsToStore(copy: Record): readonly string[] | null {
  const changed = changedFields(copy);
  let origin = originals.get(copy);
  while (origin && !stored.has(origin.record)) origin = originals.get(origin.record);
  const earlier = origin && stored.get(origin.record);
  if (!changed || !earlier || earlier.discards === discards) return changed;
  return [...new Set([...changed, ...earlier.names.filter((name) => copy.contains(name))])];
}
