/**
 * A layer may get other fields at any time. Its table gets a column for a new one at once, so that nothing that is entered there is
 * lost; then the values come that the data service has in it.
 */
import {
  type IRemoteConnection,
  isUnanswered,
  listOf,
  type ServerRow,
} from '../../foundation/connection/types.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import type { Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { DEFAULT_KEYFIELD } from '../../records/key-fields.ts';
import { addLayerClasses, attributesOf, type LayerMetadata } from '../../resources/metadata.ts';
import { columnsIn } from './apply-page.ts';
import { type DeviceTables, inTransaction, LAST_EXCHANGED, NOT_REFUSED } from './device-tables.ts';
import { askService, eachPage, findRecords } from './layer-questions.ts';
import { directionOf, type ReplicatedTable } from './replicated-table.ts';

interface Target {
  connection: IRemoteConnection;
  tables: DeviceTables;
}

/** Gives the table the fields that its layer has now. */
export async function followLayer(table: ReplicatedTable, { connection, tables }: Target): Promise<void> {
  const answer = await askService(connection, 'BrowseLayers.aspx', { layers: table.resource });
  const metadata = listOf<LayerMetadata>(answer?.Layers?.Layer)[0];
  // Half a description would make the table useless.
  if (!attributesOf(metadata ?? null).some(({ name }) => name === DEFAULT_KEYFIELD)) return;
  addLayerClasses(metadata);
  // They may have been asked for by themselves.
  metadata.Permissions ??= table.metadata?.Permissions;
  await tables.reshape(table, metadata);
}

/** The open fields, as they are stored of these rows. */
function openColumns({ metadata }: ReplicatedTable, [first]: ServerRow[]) {
  const columns = first ? columnsIn(first, metadata) : [];
  return columns.filter(({ name }) => metadata?.openFields?.includes(name));
}

/** A version goes out whole: it takes along what it was made without. */
export async function withOpenValues(
  table: ReplicatedTable,
  waiting: Row[],
  connection: IRemoteConnection,
): Promise<Row[]> {
  const known = waiting.filter(({ isKnown }) => isKnown).map(({ _QEL_ID }) => textLiteral(_QEL_ID));
  const fields = table.metadata?.openFields;
  if (!fields || known.length === 0) return waiting;
  const question = findRecords(table, connection, fields, `_QEL_ID IN (${known.join()})`);
  const rows = await question.catch((failure): ServerRow[] => {
    if (isUnanswered(failure)) throw failure;
    return [];
  });
  const columns = openColumns(table, rows);
  const found = new Map(rows.map((row) => [row._QEL_ID, row]));
  return waiting.map((row) => {
    const there = found.get(row._QEL_ID);
    const values = there ? columns.map(({ name, write }) => [name, row[name] ?? write(there[name])]) : [];
    return { ...row, ...Object.fromEntries(values) };
  });
}

/** Fetches the values of open fields for all records. Nobody waits for that. */
export async function fillFields(table: ReplicatedTable, { connection, tables }: Target): Promise<void> {
  const fields = table.metadata?.openFields;
  if (!fields) return;
  const name = quoted(table.tableName);
  const findLast = async () =>
    (await tables.database.read(`SELECT max(_SEQ_ID) AS number FROM ${name}`))[0].number;
  const isGiven = `(${fields.map((field) => `${field} is not NULL`).join(' OR ')}) AND `;
  let last = await findLast();
  for await (const rows of eachPage(table, connection, fields, isGiven)) {
    const columns = openColumns(table, rows);
    const values = columns.map((column) => `${quoted(column.name)} = coalesce(${quoted(column.name)}, ?)`);
    // What has come from the service since the question knows its values. What was written here was made without them.
    const sql = `UPDATE ${name} SET ${values.join()}
      WHERE _QEL_ID = ? AND (_SEQ_ID <= ? OR _SEQ_ID > ${LAST_EXCHANGED})`;
    const changes = rows.map((row) => [
      ...columns.map((column) => column.write(row[column.name])),
      ...[row._QEL_ID, last, table.tableName],
    ]);
    await inTransaction(tables.database, (transaction) => transaction.executeMany(sql, changes));
    last = await findLast();
  }
  const { openFields: _filled, ...metadata } = table.metadata!;
  await tables.describe(table, metadata);
}

/**
 * A table that holds a part of its layer only hears of what fits. Takes away the records that the part has no longer, and gives
 * their ids.
 */
export async function dropMoved(table: ReplicatedTable, { connection, tables }: Target): Promise<string[]> {
  if (!table.query || directionOf(table) === 'push') return [];
  // What comes after that the list may not know.
  const { tableName, lastRowId = 0 } = table;
  const fitting = new Set<string>();
  for await (const rows of eachPage(table, connection)) for (const row of rows) fitting.add(row._QEL_ID);
  // A service that gives nothing at all may have its reasons.
  if (fitting.size === 0) return [];
  const name = quoted(tableName);
  const settled = `_SEQ_ID <= ? AND ${NOT_REFUSED} AND _QEL_ID NOT IN (SELECT _QEL_ID FROM ${name} WHERE _SEQ_ID > ?)`;
  const values = [lastRowId, tableName, lastRowId];
  const sql = `SELECT DISTINCT _QEL_ID FROM ${name} WHERE _STATUS = 'Active' AND ${settled}`;
  const here = await tables.database.read(sql, values);
  const moved = here.map(({ _QEL_ID }) => _QEL_ID).filter((id) => !fitting.has(id));
  await inTransaction(tables.database, (transaction) =>
    transaction.executeMany(
      `DELETE FROM ${name} WHERE _QEL_ID = ? AND ${settled}`,
      moved.map((id) => [id, ...values]),
    ),
  );
  return moved;
}
