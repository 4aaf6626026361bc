/**
 * A layer may get other fields at any time. Its table gets a column for a new one at once, so that nothing that is entered there is
 * lost; then the values come that the data service has in it.
 */
import { type IRemoteConnection, listOf, type ServerRow } from '../../foundation/connection/types.ts';
import type { Row } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import { DEFAULT_KEYFIELD } from '../../records/key-fields.ts';
import { addLayerClasses, attributesOf, type LayerMetadata } from '../../resources/metadata.ts';
import { columnsIn } from './apply-page.ts';
import { type DeviceTables, LAST_EXCHANGED, NOT_REFUSED, writeDescription } from './device-tables.ts';
import { askService, eachPage } from './layer-questions.ts';
import { type PullTarget, pullRecords } from './page-request.ts';
import { directionOf, type ReplicatedTable, type TableMetadata } from './replicated-table.ts';

/** So many records are asked for by their ids in one question. */
const PORTION = 200;

export interface Target extends PullTarget {
  connection: IRemoteConnection;
  tables: DeviceTables;
  beforeRowsGo(): Promise<unknown>;
}

function portionsOf(ids: string[]): string[][] {
  const count = Math.ceil(ids.length / PORTION);
  return Array.from({ length: count }, (_, index) => ids.slice(index * PORTION, (index + 1) * PORTION));
}

/** Gives the table the fields that its layer has now. */
export async function followLayer(table: ReplicatedTable, target: Target): Promise<void> {
  const answer = await askService(target.connection, 'BrowseLayers.aspx', { layers: table.resource });
  const metadata = listOf<LayerMetadata>(answer?.Layers?.Layer)[0];
  // Half a description would make the table useless.
  const names = attributesOf(metadata ?? null).map(({ name }) => name.toUpperCase());
  if (!names.includes(DEFAULT_KEYFIELD) || (await isHalf(names, table, target))) return;
  addLayerClasses(metadata);
  // They may have been asked for by themselves.
  metadata.Permissions ??= table.metadata?.Permissions;
  await target.tables.reshape(table, metadata);
}

/** Whether records still have fields that the layer's description lacks: the next versions of them would be emptied there. */
async function isHalf(names: string[], table: ReplicatedTable, target: Target): Promise<boolean> {
  const lost = attributesOf(table.metadata ?? null).filter(({ name }) => !names.includes(name.toUpperCase()));
  if (lost.length === 0) return false;
  const sql = `SELECT _QEL_ID FROM ${quoted(table.tableName)} WHERE _SEQ_ID <= ? AND _STATUS = 'Active' LIMIT 1`;
  const ids = (await target.database.read(sql, [table.lastRowId])).map(({ _QEL_ID }) => _QEL_ID);
  const rows = ids.length > 0 ? await pullRecords(table, ids, target) : [];
  return rows.some((row) => lost.some(({ name }) => Object.hasOwn(row, name)));
}

/**
 * Gives the device's rows what the data service has in open fields, but where the user has entered something else since. What has
 * come from there after the row `exchanged` knows its values.
 */
async function takeValues(
  table: ReplicatedTable,
  found: ServerRow[],
  exchanged: number,
  { tables }: Target,
  description?: TableMetadata,
): Promise<void> {
  const { tableName, metadata } = table;
  const isOpen = ({ name }: { name: string }) => metadata?.openFields?.includes(name);
  const columns = found.length > 0 ? columnsIn(found[0], metadata).filter(isOpen) : [];
  if (columns.length === 0) return;
  const there = new Map(found.map((row) => [row._QEL_ID, row]));
  const name = quoted(tableName);
  const names = columns.map((column) => quoted(column.name));
  const sql = `SELECT _SEQ_ID, _QEL_ID, ${names.join()}, _SEQ_ID > ${LAST_EXCHANGED} OR NOT ${NOT_REFUSED} AS isUnsent
    FROM ${name} WHERE _QEL_ID IN (${found.map(() => '?').join()}) ORDER BY _SEQ_ID`;
  await tables.database.transaction((transaction) => {
    transaction.execute(sql, [tableName, tableName, ...there.keys()], ({ rows }) => {
      const sent = new Map<string, Row>();
      const changes = rows.flatMap((row) => {
        const former = sent.get(row._QEL_ID);
        if (!row.isUnsent) sent.set(row._QEL_ID, row);
        if (!row.isUnsent && row._SEQ_ID > exchanged) return [];
        const isEntered = (field: string) => row.isUnsent && row[field] !== (former?.[field] ?? null);
        const values = columns.map((column) =>
          isEntered(column.name) ? row[column.name] : column.write(there.get(row._QEL_ID)![column.name]),
        );
        return [[...values, row._SEQ_ID]];
      });
      const places = names.map((column) => `${column} = ?`);
      transaction.executeMany(`UPDATE ${name} SET ${places.join()} WHERE _SEQ_ID = ?`, changes);
    });
    if (description) writeDescription(transaction, table, description);
  });
}

/** A version goes out whole, and would empty the open fields of its record: fetches what stands there. */
export async function fillUnsent(table: ReplicatedTable, target: Target): Promise<void> {
  if (!table.metadata?.openFields) return;
  const { lastRowId = 0 } = table;
  const name = quoted(table.tableName);
  const known = await target.database.read(
    `SELECT DISTINCT _QEL_ID FROM ${name}
     WHERE _SEQ_ID > ? AND _QEL_ID IN (SELECT _QEL_ID FROM ${name} WHERE _SEQ_ID <= ?)`,
    [lastRowId, lastRowId],
  );
  for (const ids of portionsOf(known.map(({ _QEL_ID }) => _QEL_ID)))
    await takeValues(table, await pullRecords(table, ids, target), lastRowId, target);
}

/** Fetches the values of open fields for all records. Nobody waits for that: what breaks off goes on with the next run. */
export async function fillFields(table: ReplicatedTable, target: Target): Promise<void> {
  const { metadata } = table;
  if (!metadata?.openFields) return;
  const { openFields, openFrom } = metadata;
  let { lastRowId = 0 } = table;
  for await (const rows of eachPage(table, target.connection, openFields, openFrom)) {
    // The layer has got others meanwhile.
    if (table.metadata !== metadata) return;
    const done = { ...metadata, openFrom: rows.at(-1)!._QEL_ID };
    await takeValues(table, rows, lastRowId, target, done);
    metadata.openFrom = done.openFrom;
    lastRowId = table.lastRowId ?? 0;
  }
  if (table.metadata !== metadata) return;
  const { openFields: _filled, openFrom: _last, ...described } = metadata;
  await target.tables.describe(table, described);
}

/**
 * A table that holds a part of its layer only hears of what fits. Takes away the records that the part has no longer, and gives
 * their ids.
 */
export async function dropMoved(table: ReplicatedTable, target: Target): Promise<string[]> {
  if (!table.query || directionOf(table) === 'push') return [];
  // What comes after that the list may not know.
  const { tableName, lastRowId = 0 } = table;
  const fitting = new Set<string>();
  for await (const rows of eachPage(table, target.connection))
    for (const row of rows) fitting.add(row._QEL_ID);
  // A service that gives nothing at all may have its reasons.
  if (fitting.size === 0) return [];
  const name = quoted(tableName);
  const settled = `_SEQ_ID <= ? AND ${NOT_REFUSED} AND _QEL_ID NOT IN (SELECT _QEL_ID FROM ${name} WHERE _SEQ_ID > ?)`;
  const values = [lastRowId, tableName, lastRowId];
  const sql = `SELECT DISTINCT _QEL_ID FROM ${name} WHERE _STATUS = 'Active' AND ${settled}`;
  const here = await target.database.read(sql, values);
  const moved: string[] = [];
  for (const ids of portionsOf(here.map(({ _QEL_ID }) => _QEL_ID).filter((id) => !fitting.has(id)))) {
    // One that it doesn't tell of at all has not moved: the list wasn't whole.
    const wanted = { ...table, fields: '_QEL_ID' };
    const rows = await inSpareTime(() => pullRecords(wanted, ids, target));
    moved.push(...rows.map(({ _QEL_ID }) => _QEL_ID));
  }
  await target.beforeRowsGo();
  await target.database.transaction((transaction) =>
    transaction.executeMany(
      `DELETE FROM ${name} WHERE _QEL_ID = ? AND ${settled}`,
      moved.map((id) => [id, ...values]),
    ),
  );
  return moved;
}
