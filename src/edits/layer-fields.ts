import { type IConnection, listOf } from '../foundation/connection/types.ts';
import { getNodeXml } from '../foundation/util/xml.ts';
import { getFieldValueFromMetadata, type ResourceMetadata } from '../records/record-output.ts';
import { askForLayer } from './queue/service-questions.ts';
import {
  bringsMoreThan,
  type RequestRow,
  requestRoot,
  rowsOf,
  type TransactionRequest,
} from './request-rows.ts';

/**
 * Those of the names for which the layer has no field, such as an answer that only led through a form: the service would
 * refuse the whole record for one of them. None as long as nothing is known of the layer.
 */
export function foreignFields(names: string[], metadata: ResourceMetadata | null | undefined): string[] {
  const attributes = listOf(metadata?.Schema?.ElementType?.AttributeType);
  if (attributes.length === 0) return [];
  const known = new Set(attributes.map(({ name }) => name.toUpperCase()));
  return names.filter(
    (name) => !name.startsWith('_') && name !== 'GEOMETRY' && !known.has(name.toUpperCase()),
  );
}

/**
 * Tells in sentences which of the names in a file are no field of the layer. One in other letters is none either for whoever reads
 * records, though the data service takes it.
 */
export function faultsOfNames(
  names: string[],
  layer: string,
  metadata: ResourceMetadata | null | undefined,
): string[] {
  const own = listOf(metadata?.Schema?.ElementType?.AttributeType).map(({ name }) => name);
  const foreign = foreignFields(names, metadata);
  return names.flatMap((name) => {
    const meant = own.find((field) => field.toUpperCase() === name.toUpperCase());
    if (own.includes(name) || !(meant || foreign.includes(name))) return [];
    return `The layer "${layer}" has no field "${name}"${meant ? `, but "${meant}"` : ''}.`;
  });
}

/** Makes of a request what it would be if its layers had been described when it was written. */
export function fitToLayers(
  xml: string,
  layers: ReadonlyMap<string, ResourceMetadata | null | undefined>,
): string {
  const root = requestRoot(xml)!;
  for (const { resource, row } of rowsOf(root)) {
    const metadata = layers.get(resource);
    for (const name of foreignFields(row.getAttributeNames(), metadata)) row.removeAttribute(name);
    for (const { name, value } of [...row.attributes]) {
      row.setAttribute(name, String(getFieldValueFromMetadata(metadata, name, value)));
    }
  }
  return getNodeXml(root);
}

/**
 * The fields of refused rows that their layers don't have any more: somebody may have taken them away since the row was written.
 * None where a row brings nothing else.
 */
export async function lostFieldsOf(
  rows: readonly RequestRow[],
  connection: IConnection,
  request: TransactionRequest,
): Promise<string[][]> {
  const names = [...new Set(rows.map(({ resource }) => resource))];
  const ask = (name: string) => askForLayer(name, connection, request).catch(() => undefined);
  const layers = new Map(await Promise.all(names.map(async (name) => [name, await ask(name)] as const)));
  return rows.map((entry) => {
    const fields = foreignFields(entry.row.getAttributeNames(), layers.get(entry.resource));
    return bringsMoreThan(fields, entry) ? fields : [];
  });
}

/** The request without the fields that are named for each row. */
export function withoutFields(xml: string, fields: readonly (readonly string[])[]): string {
  const root = requestRoot(xml)!;
  for (const [index, { row }] of rowsOf(root).entries())
    for (const name of fields[index]) row.removeAttribute(name);
  return getNodeXml(root);
}
