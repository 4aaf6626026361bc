import type { ServerRow } from '../../foundation/connection/types.ts';
import { ShapeBuilder } from '../flat-shapes.ts';
import { BdsFormatter, BdsRowReader, messageOf } from './bds.ts';
import type { BdsDecodeRequest, BucketReply } from './messages.ts';

/**
 * Reads an answer of binary rows. Rows that can't be read are left out; when the service broke off, or the line, the
 * reply brings what came until then and says so.
 */
export function decodeBucket([json, bytes, cftid, override, number]: BdsDecodeRequest): BucketReply {
  const shapes = new ShapeBuilder();
  const formatter = new BdsFormatter(false, null, true, shapes);
  const reader = new BdsRowReader();
  const rows: ServerRow[] = [];
  let error: string | null = null;
  reader.on('columns', (row) => formatter.deserialize(row));
  reader.on('values', (row) => rows.push(...(formatter.deserialize(row) as ServerRow[])));
  reader.on('error', (row) => {
    error ??= row instanceof Error ? row.message : messageOf(row);
  });
  reader.read(new Uint8Array(bytes));
  if (reader.isCutOff()) error ??= 'The answer breaks off within a row.';

  const results = json.Response.Results!;
  results.totalRecords = rows.length;
  results.Data ??= {};
  if (rows.length) results.Data.Row = rows.length === 1 ? rows[0] : rows;
  return { json, cftid, override, number, error, shapes: formatter.hasGeometry() ? shapes.finish() : null };
}
