import { noteReturn } from '../../edits/drafts/draft-marks.ts';
import { forgetMade } from '../../edits/records/new-records.ts';
import { debug } from '../../foundation/util/log.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Circle } from '../../geometry/circle.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import type { Geometry } from '../../geometry/types.ts';
import { readDateText, writeDateTime } from '../../records/answers/date-texts.ts';
import { noteAsRead, valuesAsRead } from '../../records/as-read.ts';
import type { ValueMap } from '../../records/field-table.ts';
import { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';

/** What a JSON text can hold. */
export type Plain = string | number | boolean | null | Plain[] | { [name: string]: Plain };

/** A value as plain data. Records hold each other in circles, so they stand in a list and are named by their place there. */
export interface WrittenValue {
  value: Plain;
  items: Plain[];
}

/** Marks an object that stands for something else than a table, and says for what. */
const KIND = '~';

/** Photos and other large texts, which are kept beside the data. */
export interface KeptTexts {
  /** The id under which the text is kept; none for one that stays where it is. */
  idOf(text: string): string | undefined;
}

/** Gives such a text back, as long as the device has it. */
export type TextOf = (id: string) => string | undefined;

/** They belong to the answer that a record came with, and no step needs them. */
const NOT_WRITTEN = new Set(['chainedRecordSets']);

const isGeometry = (value: any): value is Geometry =>
  typeof value.TYPE === 'string' && typeof value.getBounds === 'function';

const isTable = (value: object): boolean => {
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype || Object.getPrototypeOf(prototype) === null;
};

class Writer {
  readonly items: Plain[] = [];
  private readonly places = new Map<object, number>();

  constructor(private readonly texts: KeptTexts) {}

  /** Undefined for what can't be written down, such as a function or a part of the page. */
  write(value: any): Plain | undefined {
    if (typeof value === 'string') {
      const id = this.texts.idOf(value);
      return id === undefined ? value : { [KIND]: 'text', id };
    }
    if (value === null || typeof value === 'boolean') return value;
    if (typeof value === 'number') return Number.isFinite(value) ? value : null;
    if (typeof value !== 'object') return undefined;
    // As the clock showed it: the draft may be taken up in another time zone.
    if (value instanceof Date) return { [KIND]: 'date', time: writeDateTime(value) };
    if (value instanceof DataRecord) return this.writeItem(value, () => this.writeRecord(value));
    if (value instanceof RecordSet) return this.writeItem(value, () => this.writeSet(value));
    if (Array.isArray(value)) return value.map((each) => this.write(each) ?? null);
    if (isGeometry(value)) return { [KIND]: 'shape', type: value.TYPE, wkt: value.toString() };
    if (isTable(value)) return this.writeTable(value);
    debug(`A ${value.constructor?.name} is not kept on the device.`);
    return undefined;
  }

  private writeTable(table: Record<string, unknown>): Plain {
    const entries = Object.entries(table).flatMap(([name, value]) => {
      const written = this.write(value);
      return written === undefined || NOT_WRITTEN.has(name) ? [] : [[name, written] as const];
    });
    return Object.hasOwn(table, KIND)
      ? { [KIND]: 'table', entries: entries.map((entry) => [...entry]) }
      : Object.fromEntries(entries);
  }

  private writeItem(item: object, write: () => Plain): Plain {
    let place = this.places.get(item);
    if (place === undefined) {
      place = this.items.push(null) - 1;
      this.places.set(item, place);
      this.items[place] = write();
    }
    return { [KIND]: 'item', place };
  }

  private writeRecord(record: DataRecord): Plain {
    const { _calculatedFields: calculated, _properties: properties = {} } = record;
    const asRead = valuesAsRead(record);
    return {
      keys: record.getCompositeKeyField(),
      resource: record.getResourceName() ?? null,
      fields: record
        .getNames()
        .map((name) => [
          name,
          this.write(record.getByName(name)) ?? null,
          record.getDataTypeByName(name) ?? null,
          calculated?.get(name)?.script ?? null,
        ]),
      properties: this.writeTable(properties),
      ...(asRead && { asRead: this.writeTable(asRead) }),
    };
  }

  private writeSet(records: RecordSet): Plain {
    return {
      keys: records.getKeyFields() ?? null,
      columns: records.getColumnNames(),
      resource: records.resourceName ?? null,
      limit: records.getMaxRecords(),
      records: records.toArray().map((record) => this.write(record) as Plain),
    };
  }
}

/** Writes a value down with all records that it holds. What has no text form is left out. */
export function writeDown(value: unknown, texts: KeptTexts): WrittenValue {
  const writer = new Writer(texts);
  return { value: writer.write(value) ?? null, items: writer.items };
}

function readShape(type: string, wkt: string): Geometry | null {
  const shape: any = readWkt(wkt);
  if (!shape?.getPoints || shape.TYPE === type) return shape;
  if (type === 'CIRCLE') return new Circle(shape.getPoints());
  return type === 'BOUNDS' ? new Bounds(shape.getPoints()) : shape;
}

class Reader {
  private readonly made: (DataRecord | RecordSet)[] = [];

  constructor(
    private readonly items: any[],
    private readonly textOf: TextOf,
  ) {}

  read(value: any): any {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map((each) => this.read(each));
    switch (value[KIND]) {
      case undefined:
        return this.readTable(Object.entries(value));
      case 'text':
        return this.textOf(value.id) ?? null;
      case 'date':
        // Older drafts have milliseconds.
        return typeof value.time === 'number' ? new Date(value.time) : readDateText(value.time);
      case 'shape':
        return readShape(value.type, value.wkt);
      case 'item':
        return this.made[value.place] ?? this.readItem(value.place);
      case 'table':
        return this.readTable(value.entries);
      default:
        throw new Error(`What was kept on the device holds an unknown "${value[KIND]}".`);
    }
  }

  private readTable(entries: [string, unknown][]): object {
    return Object.fromEntries(entries.map(([name, value]) => [name, this.read(value)]));
  }

  private readItem(place: number): DataRecord | RecordSet {
    const item = this.items[place];
    if (item.fields) {
      const record = new DataRecord(item.keys, item.resource ?? undefined);
      this.made[place] = record;
      for (const [name, value, type, script] of item.fields) {
        if (script) record.val(name, this.read(value), script);
        else record.setByName(name, this.read(value), type);
      }
      const properties = this.readTable(Object.entries(item.properties));
      if (Object.keys(properties).length > 0) Object.assign(record.getProperties(), properties);
      if (item.asRead) {
        const asRead: ValueMap = this.readTable(Object.entries(item.asRead));
        noteAsRead(record);
        noteAsRead(record, Object.keys(asRead), asRead);
        forgetMade(record);
      } else {
        // Of what earlier versions of the app have kept, it tells what the user has changed.
        const former: DataRecord | undefined = record.getProperty('former');
        if (former) noteAsRead(record, former.getNames(), former._fieldArray);
      }
      noteReturn(record);
      return record;
    }
    const records = new RecordSet(item.keys, item.columns, item.limit);
    records.resourceName = item.resource ?? undefined;
    this.made[place] = records;
    for (const record of item.records) records.setRecord(this.read(record), true);
    return records;
  }
}

/** Reads back what `writeDown` gave. `textOf` gives the texts that were kept beside it. */
export function readBack({ value, items }: WrittenValue, textOf: TextOf): any {
  return new Reader(items, textOf).read(value);
}
