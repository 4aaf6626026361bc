import { ValueMap } from '../../records/field-table.ts';
import { getFieldValueFromMetadata } from '../../records/record-output.ts';
import { attributesOf, type LayerMetadata } from '../../resources/metadata.ts';

/** The schema type of each column, by its name. */
export type ColumnTypes = ValueMap<string | undefined>;

/** The fields of a resource that its table on the device keeps values of: all but the calculated ones. */
export function columnTypesOf(metadata: LayerMetadata | null): ColumnTypes {
  const types: ColumnTypes = new ValueMap();
  for (const { name, script, Datatype } of attributesOf(metadata)) if (!script) types[name] = Datatype?.type;
  return types;
}

/** Versions with a later date have a form that nobody reads. Milliseconds since 1970. */
export const LAST_TIME = Date.UTC(9999, 11, 31, 23, 59, 59);

/** Column types of SQLite by schema types; all other columns have none. */
const NUMBER_COLUMNS: ReadonlyMap<string | undefined, string> = new Map([
  ['int', 'INTEGER'],
  ['double', 'REAL'],
  ['long', 'REAL'],
]);

/** What a column of the schema type is declared as. Empty for a column without a type, which texts go into. */
export function declaredTypeOf(schemaType: string | undefined): string {
  return NUMBER_COLUMNS.get(schemaType?.toLowerCase()) ?? '';
}

/** They are written in UTC, and never in the form that other dates go to the data service in. */
const SYSTEM_DATES = ['_CREATEDDATE', '_RETIREDDATE'];

/**
 * Whether a column may hold an empty text, which only some fields of the system do. In all others a field without a value holds
 * nothing, as it does at the data service: otherwise it would differ from every text that a filter names.
 */
export function mayBeEmptyText(name: string, schemaType: string | undefined): boolean {
  return name.startsWith('_') && !declaredTypeOf(schemaType);
}

/**
 * A field's value as the table keeps it: texts, as the data service sends them, and numbers where the column is made for
 * them.
 */
export function storedValue(
  metadata: LayerMetadata | null,
  name: string,
  schemaType: string | undefined,
  value: unknown,
): string | number | null {
  const written = SYSTEM_DATES.includes(name) ? value : getFieldValueFromMetadata(metadata, name, value);
  if (written === null || written === undefined) return null;
  const isForNumbers = declaredTypeOf(schemaType) !== '';
  if (isForNumbers && typeof written === 'number') return written;
  const text = String(written);
  const isEmpty = (isForNumbers ? text.trim() : text) === '';
  return isEmpty && !mayBeEmptyText(name, schemaType) ? null : text;
}
