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
 * A field's value as the table keeps it: texts, as the data service sends them, and numbers where the column is made for
 * them. There, an empty text would be greater than every number, so it becomes null.
 */
export function storedValue(
  metadata: LayerMetadata | null,
  name: string,
  schemaType: string | undefined,
  value: unknown,
): string | number | null {
  const written = SYSTEM_DATES.includes(name) ? value : getFieldValueFromMetadata(metadata, name, value);
  if (written === null || written === undefined) return null;
  if (!declaredTypeOf(schemaType)) return String(written);
  if (typeof written === 'number') return written;
  return String(written).trim() === '' ? null : String(written);
}
