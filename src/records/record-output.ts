import type { ServerAttribute, ServerJSON, ServerRow } from '../foundation/connection/types.ts';
import { setField } from '../foundation/util/xml.ts';
import { isWholeDay, readDateText, writeDateTime, writeShortDate } from './answers/date-texts.ts';
import { NUMBER_TYPES, plainNumber } from './answers/number-texts.ts';
import { ValueMap } from './field-table.ts';
import type { Record } from './record.ts';
import type { RecordSet } from './record-set.ts';
import { IRowAction, StringRowAction } from './row-actions.ts';

/** What the description of a resource says about its fields. */
export interface ResourceMetadata {
  Schema?: { ElementType?: { AttributeType?: ServerAttribute | ServerAttribute[] } };
  [member: string]: any;
}

/** Field values under `record`, and one list of linked records per link name. */
export interface TemplateData {
  record: ValueMap;
  [linkName: string]: any;
}

/** Schema types by lower-case field name; a resource's attribute list doesn't change once it is loaded. */
const schemaTypes = new WeakMap<ServerAttribute[], Map<string, string | undefined>>();

function attributesOf(
  metadata: ResourceMetadata | null | undefined,
): ServerAttribute | ServerAttribute[] | undefined {
  return metadata?.Schema?.ElementType?.AttributeType;
}

export function schemaTypeOf(
  metadata: ResourceMetadata | null | undefined,
  fieldName: string,
): string | undefined {
  const attributes = attributesOf(metadata);
  if (!Array.isArray(attributes)) return undefined;
  let types = schemaTypes.get(attributes);
  if (!types) {
    types = new Map();
    for (const { name, Datatype } of attributes) {
      const key = String(name).toLowerCase();
      if (!types.has(key)) types.set(key, Datatype?.type?.toLowerCase());
    }
    schemaTypes.set(attributes, types);
  }
  return types.get(fieldName.toLowerCase());
}

/** An object that has no text form of its own: not a date or a geometry, and a list only when it holds one. */
function isPlainData(value: any): boolean {
  if (typeof value !== 'object' || value === null) return false;
  if (Array.isArray(value)) return value.some(isPlainData);
  return typeof value.toString !== 'function' || value.toString === Object.prototype.toString;
}

/** A whole day as services have always had it in their text fields, and a moment with its time of day. */
function dateText(date: Date): string | null {
  if (Number.isNaN(date.getTime())) return null;
  return isWholeDay(date) ? writeShortDate(date) : writeDateTime(date);
}

/** The local time of a date in a structure, as of all other dates. By itself it would be written in UTC. */
function withLocalTime(this: any, name: string, written: unknown): unknown {
  const value = this[name];
  return value instanceof Date && written !== null ? writeDateTime(value) : written;
}

/** The value as it is written out, by the data types that the record knows. The empty text takes the former value away. */
function getFieldValue(fieldName: string, value: any, dataTypes: { [name: string]: string }): any {
  if (value instanceof Date) return dateText(value);
  if (value === '') return value;
  if (dataTypes[fieldName] === 'json' || isPlainData(value)) return JSON.stringify(value, withLocalTime);
  return value;
}

/** The value as it is written out, by the type that the schema of the resource gives the field. */
export function getFieldValueFromMetadata(
  metadata: ResourceMetadata | null | undefined,
  fieldName: string,
  value: any,
  dataTypes: { [name: string]: string } = new ValueMap<string>(),
): any {
  const schemaType = schemaTypeOf(metadata, fieldName);
  if (typeof value === 'string' && NUMBER_TYPES.has(schemaType!)) return plainNumber(value);
  if (schemaType !== 'date' && schemaType !== 'datetime') return getFieldValue(fieldName, value, dataTypes);

  const isText = typeof value === 'string' && value.trim() !== '';
  const date = isText ? readDateText(value) : typeof value === 'number' ? new Date(value) : value;
  const isDate = date instanceof Date && !Number.isNaN(date.getTime());
  return isDate ? writeDateTime(date) : getFieldValue(fieldName, value, dataTypes);
}

export const RecordUtils = { getFieldValue, getFieldValueFromMetadata };

/** The `Row` element of a transaction: one attribute per field with a value, then the row actions. */
export function toRowElement(
  record: Record,
  xmlDocument: Document,
  includeAllFields?: boolean,
  connection?: any,
  metadata?: ResourceMetadata | null,
): Element {
  const row = xmlDocument.createElement('Row');
  let rowActions: unknown;
  for (const name of record.getNames()) {
    const value = record.val(name);
    if (name === IRowAction.QEL_ROW_ACTION_FIELD) {
      rowActions = value;
      continue;
    }
    if (!includeAllFields && record._calculatedFields?.has(name)) continue;
    const written = metadata
      ? getFieldValueFromMetadata(metadata, name, value, record._dataTypes)
      : getFieldValue(name, value, record._dataTypes);
    if (written != null) setField(row, name, written);
  }
  for (const action of Array.isArray(rowActions) ? rowActions : []) {
    if (action instanceof IRowAction || action instanceof StringRowAction)
      appendFragment(row, action.toXml(connection));
  }
  return row;
}

/** Appends the children of the fragment's root element. */
function appendFragment(row: Element, xml: string): void {
  const fragment = new DOMParser().parseFromString(xml, 'text/xml');
  const failure = fragment.querySelector('parsererror');
  if (failure) throw new Error(`Record.toXml: unreadable row action: ${failure.textContent}`);
  for (const child of fragment.documentElement.childNodes) {
    row.appendChild(row.ownerDocument.importNode(child, true));
  }
}

/** Records whose template data is being made; one that is linked back to is given without its own links. */
const underway = new Set<Record>();

export function linkedTemplateData(record: Record): ValueMap<TemplateData[]> {
  const data = new ValueMap<TemplateData[]>();
  const links: ValueMap<RecordSet> | undefined = record.getProperty('link');
  if (!links || underway.has(record)) return data;
  underway.add(record);
  try {
    for (const name of Object.keys(links)) {
      const linkedSet = links[name];
      // Rows that were read from a bare list keep their link entries here, which hold no records.
      if (linkedSet?.toArray) data[name] = linkedSet.toArray().map((linked) => linked.toJSON());
    }
  } finally {
    underway.delete(record);
  }
  return data;
}

export function toTemplateData(record: Record, metadata?: ResourceMetadata | null): TemplateData {
  const data = linkedTemplateData(record) as unknown as TemplateData;
  record._updateCalculatedFields();
  data.record = attributesOf(metadata) ? convertedValues(record, metadata) : record._liveValues();
  return data;
}

function convertedValues(record: Record, metadata?: ResourceMetadata | null): ValueMap {
  const values = new ValueMap();
  for (const name of record.getNames()) {
    values[name] = getFieldValueFromMetadata(metadata, name, record.getByName(name), record._dataTypes);
  }
  return values;
}

export function toServerAnswer(record: Record): ServerJSON {
  record._updateCalculatedFields();
  const row: ServerRow = {};
  for (const name of record.getNames()) row[name] = record.getByName(name);
  return {
    Response: {
      Results: {
        Data: { Row: row },
        datasource: record.getResourceName(),
        recordFrom: '0',
        recordTo: '0',
        Schema: { ElementType: { AttributeType: [] } },
        totalRecords: '1',
        ...extentOf(record.val('GEOMETRY')),
      },
      status: 'success',
    },
  };
}

function extentOf(geometry: any): { xMax: string; xMin: string; yMax: string; yMin: string } | undefined {
  if (typeof geometry?.getBounds !== 'function') return undefined;
  const { xMax, xMin, yMax, yMin } = geometry.getBounds();
  if (xMin === undefined) return undefined;
  return { xMax: String(xMax), xMin: String(xMin), yMax: String(yMax), yMin: String(yMin) };
}
