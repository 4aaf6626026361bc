import { listOf } from '../foundation/connection/types.ts';
import { getNodeXml } from '../foundation/util/xml.ts';
import { getFieldValueFromMetadata, type ResourceMetadata } from '../records/record-output.ts';
import { requestRoot, rowsOf } from './request-rows.ts';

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
