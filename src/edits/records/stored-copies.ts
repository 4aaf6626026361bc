import { clone } from '../../foundation/util/copies.ts';
import { changedFields, isSameContent, noteAsRead } from '../../records/as-read.ts';
import type { ValueMap } from '../../records/field-table.ts';
import type { Record } from '../../records/record.ts';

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
/** The records on cards that have taken over what was changed in another one. */
const followers = new WeakMap<Record, Record[]>();
const stored = new WeakMap<Record, Stored>();
let discards = 0;

/** Whatever becomes of the copy when it is stored has become of the record, but for the field that the copy alone is given. */
export function storeFor(record: Record, copy: Record, added?: string | null): Record {
  originals.set(copy, { record, added });
  return copy;
}

/**
 * A record on a card has taken over these fields of a changed one. That may still be on its way to the stores: until it is kept, a
 * save that fails can be tried again.
 */
export function noteTakenOver(record: Record, names: readonly string[], changed: Record): void {
  if (changed._asRead) noteAsRead(record, names, changed._asRead);
  followers.set(changed, [...(followers.get(changed) ?? []), record]);
}

function keepNote(record: Record, names: readonly string[], values: ValueMap): void {
  noteAsRead(record, names, values);
  const earlier = stored.get(record);
  const all = earlier?.discards === discards ? [...new Set([...earlier.names, ...names])] : names;
  stored.set(record, { names: all, discards });
}

/** The fields of a copy have been stored, or wait for it on the device. */
export function noteStored(copy: Record, names: readonly string[]): void {
  const values = copy._fieldArray;
  const tellFollowers = (changed: Record) => {
    for (const record of followers.get(changed) ?? []) keepNote(record, names, values);
  };
  noteAsRead(copy, names);
  tellFollowers(copy);
  let own = names;
  for (let origin = originals.get(copy); origin; origin = originals.get(origin.record)) {
    const { record, added } = origin;
    own = own.filter((name) => name !== added);
    keepNote(record, own, values);
    tellFollowers(record);
  }
}

/** An undo or redo gives a copy's fields these values. The record that it was made of goes along, unless it has changed since. */
export function takeBack(copy: Record, names: readonly string[], values: ValueMap): void {
  let record = copy;
  for (let origin = originals.get(copy); origin; origin = originals.get(record)) record = origin.record;
  for (const name of record === copy ? [] : names) {
    const isAsStored = isSameContent(
      record.getByName(name),
      copy.getByName(name),
      record.getDataTypeByName(name),
    );
    if (record.contains(name) && isAsStored) record.val(name, clone(values[name]) ?? null);
  }
}

/** The user has thrown edits away: what an open card has saved may not have reached anybody. */
export function noteDiscard(): void {
  discards += 1;
}

/** The fields that are to be stored of a record or a copy; null when nobody knows how the record was read. */
export function fieldsToStore(record: Record): readonly string[] | null {
  const changed = changedFields(record);
  let origin: Record | undefined = record;
  while (origin && !stored.has(origin)) origin = originals.get(origin)?.record;
  const earlier = origin && stored.get(origin);
  if (!changed || !earlier || earlier.discards === discards) return changed;
  return [...new Set([...changed, ...earlier.names.filter((name) => record.contains(name))])];
}
