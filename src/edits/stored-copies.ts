import { noteAsRead } from '../records/as-read.ts';
import type { Record } from '../records/record.ts';

/** The records that copies of them are stored for. */
const originals = new WeakMap<Record, Record>();

/** Whatever becomes of the copy when it is stored has become of the record. */
export function storeFor(record: Record, copy: Record): Record {
  originals.set(copy, record);
  return copy;
}

/** The fields of a copy have been stored, or wait for it on the device. */
export function noteStored(copy: Record, names: readonly string[]): void {
  for (let record: Record | undefined = copy; record; record = originals.get(record))
    noteAsRead(record, names, copy._fieldArray);
}
