import { clone } from '../../foundation/util/copies.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import type { Table } from '../process/process-file.ts';

interface TransformParameters {
  /** Fields to read, joined by ","; "FIELD.key.key" leads into the object of a field. */
  FieldsToTransform?: string;
  /** What to write in place of what was read, where an entry isn't empty. */
  ValuesToInsert?: string;
  /** Where each value goes; without an entry to the field that it comes from. */
  FieldDestinations?: string;
  /** The record that gets the values; without it, a copy of the one that they come from. */
  UseNewRecord?: unknown;
  storeDestinationRecord?: DataRecord;
  [member: string]: any;
}

const rawEntriesOf = (list: unknown): string[] => (typeof list === 'string' && list ? list.split(',') : []);

/** One blank behind a comma belongs to the list, and not to the entry. */
const withoutBlank = (entry: string): string => entry.replace(/^ /, '');

const entriesOf = (list: unknown): string[] => rawEntriesOf(list).map(withoutBlank);

const isObject = (value: unknown): value is Table => typeof value === 'object' && value !== null;

function read(record: DataRecord, path: string): unknown {
  const [field, ...keys] = path.split('.');
  let value: any = clone(record.val(field));
  if (!value) return value;
  for (const key of keys) {
    value = isObject(value) && Object.hasOwn(value, key) ? value[key] : null;
    if (!value) return null;
  }
  return value;
}

function write(record: DataRecord, path: string, value: unknown): void {
  const [field, ...keys] = path.split('.');
  const last = keys.pop();
  if (last === undefined) {
    record.val(field, value);
    return;
  }
  const held = record.val(field);
  const root: Table = isObject(held) ? clone(held) : {};
  let place = root;
  for (const key of keys) {
    if (key === '__proto__') return;
    if (!Object.hasOwn(place, key) || place[key] == null) place[key] = {};
    place = place[key];
    // What is no object stays as it is.
    if (!isObject(place)) return;
  }
  if (last !== '__proto__') place[last] = clone(value);
  record.val(field, root);
}

/** Copies values from one record to another, field by field, as three lists say. */
export class TransformRecord {
  constructor(
    private readonly params: TransformParameters,
    _context?: unknown,
  ) {}

  exec(source: DataRecord, callback?: (target: DataRecord) => void): void {
    const { FieldsToTransform, ValuesToInsert, FieldDestinations } = this.params;
    const target = this.findTarget() ?? source.clone();
    const fixed = rawEntriesOf(ValuesToInsert);
    const destinations = entriesOf(FieldDestinations);
    entriesOf(FieldsToTransform).forEach((path, index) => {
      // A value to insert needs no field that it comes from.
      const destination = destinations[index] || path;
      if (!destination) return;
      // A single blank stands for the empty text.
      const given = fixed[index] ? withoutBlank(fixed[index]) : undefined;
      const value = given === undefined ? read(source, path) : given === 'null' ? null : given;
      write(target, destination, value);
    });
    callback?.(target);
  }

  private findTarget(): DataRecord | undefined {
    const { UseNewRecord, storeDestinationRecord } = this.params;
    if (UseNewRecord instanceof DataRecord) return UseNewRecord;
    if (UseNewRecord instanceof RecordSet) return UseNewRecord.getByIndex(0);
    return storeDestinationRecord;
  }
}
