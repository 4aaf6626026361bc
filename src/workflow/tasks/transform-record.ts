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

/** One value on its way: a field, or a place in its object, what to write in its place, and where to. */
interface Transfer {
  path: string;
  given?: string;
  destination: string;
}

function transfersOf({
  FieldsToTransform,
  ValuesToInsert,
  FieldDestinations,
}: TransformParameters): Transfer[] {
  const fixed = rawEntriesOf(ValuesToInsert);
  const destinations = entriesOf(FieldDestinations);
  return entriesOf(FieldsToTransform).flatMap((path, index) => {
    // A value to insert needs no field that it comes from.
    const destination = destinations[index] || path;
    // A single blank stands for the empty text.
    const given = fixed[index] ? withoutBlank(fixed[index]) : undefined;
    return destination ? [{ path, given, destination }] : [];
  });
}

const fieldOf = (path: string): string => path.split('.')[0];

/** The fields that the lists name: those that are read, and those that are written. */
export function namedFields(params: TransformParameters): { read: string[]; written: string[] } {
  const transfers = transfersOf(params);
  return {
    read: transfers.flatMap(({ path, given }) => (given === undefined ? [fieldOf(path)] : [])),
    written: transfers.map(({ destination }) => fieldOf(destination)),
  };
}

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
    const target = this.findTarget() ?? source.clone();
    for (const { path, given, destination } of transfersOf(this.params)) {
      const value = given === undefined ? read(source, path) : given === 'null' ? null : given;
      write(target, destination, value);
    }
    callback?.(target);
  }

  private findTarget(): DataRecord | undefined {
    const { UseNewRecord, storeDestinationRecord } = this.params;
    if (UseNewRecord instanceof DataRecord) return UseNewRecord;
    if (UseNewRecord instanceof RecordSet) return UseNewRecord.getByIndex(0);
    return storeDestinationRecord;
  }
}
