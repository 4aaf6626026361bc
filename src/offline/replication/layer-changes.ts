/**
 * A layer may get other fields at any time. Its table gets a column for a new one at once, so that nothing that is entered there is
 * lost; then the values come that the data service has in it.
 */
import {
  type IRemoteConnection,
  isUnanswered,
  listOf,
  type RequestParameters,
  type ServerRow,
} from '../../foundation/connection/types.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import type { Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import { DEFAULT_KEYFIELD } from '../../records/key-fields.ts';
import { addLayerClasses, attributesOf, type LayerMetadata } from '../../resources/metadata.ts';
import { type Column, columnsIn } from './apply-page.ts';
import { type DeviceTables, inTransaction, LAST_EXCHANGED } from './device-tables.ts';
import type { ReplicatedTable } from './replicated-table.ts';

/** Records of which the new values are asked for at a time. */
const PAGE_SIZE = 500;

interface Target {
  connection: IRemoteConnection;
  tables: DeviceTables;
}

/** The device, which answers in place of a service that is out of reach, would tell of the former fields. */
const ask = (connection: IRemoteConnection, page: string, params: RequestParameters) =>
  new Promise<any>((resolve, reject) =>
    connection.request(page, { ...params, lineRank: 'spare' }, resolve, reject),
  );

/** Gives the table the fields that its layer has now. */
export async function followLayer(table: ReplicatedTable, { connection, tables }: Target): Promise<void> {
  const answer = await ask(connection, 'BrowseLayers.aspx', { layers: table.resource });
  const metadata = listOf<LayerMetadata>(answer?.Layers?.Layer)[0];
  // Half a description would make the table useless.
  if (!attributesOf(metadata ?? null).some(({ name }) => name === DEFAULT_KEYFIELD)) return;
  addLayerClasses(metadata);
  // They may have been asked for by themselves.
  metadata.Permissions ??= table.metadata?.Permissions;
  await tables.reshape(table, metadata);
}

/** What the data service has in the open fields of the records that fit, by their order. */
async function openValues(
  table: ReplicatedTable,
  connection: IRemoteConnection,
  query: string,
): Promise<{ rows: ServerRow[]; columns: Column[] }> {
  const fields = table.metadata!.openFields!;
  const answer = await ask(connection, 'GetQuery.aspx', {
    datasource: table.resource,
    fields: ['_QEL_ID', ...fields].join(),
    query: `(${fields.map((field) => `${field} is not NULL`).join(' OR ')}) AND ${query}`,
    orderBy: '_QEL_ID',
    maxRecords: PAGE_SIZE,
    method: 'POST',
  });
  const rows = listOf<ServerRow>(answer.Response.Results.Data?.Row);
  const columns = rows.length > 0 ? columnsIn(rows[0], table.metadata) : [];
  return { rows, columns: columns.filter(({ name }) => fields.includes(name)) };
}

/** A version goes out whole: it takes along what it was made without. */
export async function withOpenValues(
  table: ReplicatedTable,
  waiting: Row[],
  connection: IRemoteConnection,
): Promise<Row[]> {
  const known = waiting.filter(({ isKnown }) => isKnown).map(({ _QEL_ID }) => textLiteral(_QEL_ID));
  if (!table.metadata?.openFields || known.length === 0) return waiting;
  const question = openValues(table, connection, `_QEL_ID IN (${known.join()})`);
  const { rows, columns } = await question.catch((failure) => {
    if (isUnanswered(failure)) throw failure;
    return { rows: [], columns: [] };
  });
  const found = new Map(rows.map((row) => [row._QEL_ID, row]));
  return waiting.map((row) => {
    const there = found.get(row._QEL_ID);
    const values = there ? columns.map(({ name, write }) => [name, row[name] ?? write(there[name])]) : [];
    return { ...row, ...Object.fromEntries(values) };
  });
}

/** Fetches the values of open fields for all records. Nobody waits for that. */
export async function fillFields(table: ReplicatedTable, { connection, tables }: Target): Promise<void> {
  if (!table.metadata?.openFields) return;
  const name = quoted(table.tableName);
  const filter = table.query ? `(${table.query}) AND ` : '';
  for (let last: string | null = ''; last !== null; ) {
    const [{ number }] = await tables.database.read(`SELECT max(_SEQ_ID) AS number FROM ${name}`);
    const query: string = `${filter}_QEL_ID > ${textLiteral(last)}`;
    const { rows, columns } = await inSpareTime(() => openValues(table, connection, query));
    const values = columns.map((column) => `${quoted(column.name)} = coalesce(${quoted(column.name)}, ?)`);
    if (rows.length > 0) {
      // What has come from the service since the question knows its values. What was written here was made without them.
      const sql = `UPDATE ${name} SET ${values.join()}
        WHERE _QEL_ID = ? AND (_SEQ_ID <= ? OR _SEQ_ID > ${LAST_EXCHANGED})`;
      const changes = rows.map((row) => [
        ...columns.map((column) => column.write(row[column.name])),
        ...[row._QEL_ID, number, table.tableName],
      ]);
      await inTransaction(tables.database, (transaction) => transaction.executeMany(sql, changes));
    }
    last = rows.length < PAGE_SIZE ? null : String(rows.at(-1)!._QEL_ID);
  }
  const { openFields: _filled, ...metadata } = table.metadata;
  await tables.describe(table, metadata);
}
