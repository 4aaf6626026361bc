/**
 * Photos and recordings within sections stand in the text of one field. It may have no room for their contents, and the data
 * service may refuse a row for them. Then the row goes without them, and they become an edit of their own.
 */
import { type IConnection, listOf } from '../../foundation/connection/types.ts';
import { getNodeXml } from '../../foundation/util/xml.ts';
import { describeLayer } from '../queue/service-questions.ts';
import {
  bringsMoreThan,
  IDENTITY,
  type RequestRow,
  rename,
  requestRoot,
  requestWith,
  rowsOf,
  type TransactionRequest,
} from '../request-rows.ts';
import { keptIdsIn } from './media.ts';
import { isSections, keptIdOf, replaceTexts } from './media-names.ts';

/** The fields whose sections hold photos or recordings. */
const sectionsWithMedia = ({ action, row }: RequestRow): string[] =>
  action === 'Delete'
    ? []
    : [...row.attributes]
        .filter(({ value }) => keptIdsIn(value).length > 0 && isSections(value))
        .map(({ name }) => name);

/** The fields whose photos the row can go without. None where it brings nothing else. */
export function sparedFieldsOf(entry: RequestRow): string[] {
  const fields = sectionsWithMedia(entry);
  return bringsMoreThan(fields, entry) ? fields : [];
}

/** Says which fields have no room for the contents of their photos, as far as the layer tells; null when all have. */
export async function findLackOfRoom(
  entry: RequestRow,
  contents: ReadonlyMap<string, string>,
  connection: IConnection,
  request: TransactionRequest,
): Promise<string | null> {
  const fields = sectionsWithMedia(entry);
  if (fields.length === 0) return null;
  const layer = await describeLayer(entry.resource, connection, request).catch(() => undefined);
  const described = listOf(layer?.Schema?.ElementType?.AttributeType);
  const tight = fields.filter((field) => {
    const room = Number(described.find(({ name }) => name.toUpperCase() === field.toUpperCase())?.length);
    const value = entry.row.getAttribute(field)!;
    const sizes = keptIdsIn(value).map((id) => contents.get(id)?.length ?? 0);
    return room > 0 && sizes.reduce((sum, size) => sum + size, value.length) > room;
  });
  return tight.length > 0 ? `The data service has no room for the photos in ${tight.join(', ')}.` : null;
}

/** The request without the photos and recordings in sections of the fields that are named for each row. */
export function withoutSectionMedia(xml: string, fields: readonly (readonly string[])[]): string {
  if (fields.every(({ length }) => length === 0)) return xml;
  const root = requestRoot(xml)!;
  for (const [index, { row }] of rowsOf(root).entries()) {
    for (const field of fields[index]) {
      const value = row.getAttribute(field)!;
      const light = replaceTexts(value, (text) => (keptIdOf(text) === undefined ? undefined : ''));
      row.setAttribute(field, light ?? value);
    }
  }
  return getNodeXml(root);
}

/** The request that brings these fields of a row once the record is there. */
export function onlyFields(xml: string, rowIndex: number, fields: readonly string[]): string {
  const root = requestRoot(requestWith(xml, (_row, index) => index === rowIndex)!)!;
  const [entry] = rowsOf(root);
  for (const name of entry.row.getAttributeNames()) {
    if (!IDENTITY.includes(name) && !fields.includes(name)) entry.row.removeAttribute(name);
  }
  entry.row.replaceChildren();
  rename(entry, 'Update');
  return getNodeXml(root);
}
