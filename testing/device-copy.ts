/*
 * Fills a device table from a connection's answers. The resource's metadata comes first, since it
 * decides both the table's columns and how each value is stored; the records follow in one query,
 * and the rows go in through a single transaction once the empty table stands.
 */
import type { IConnection, RequestParameters } from '../src/foundation/connection/types.ts';
import { listOf } from '../src/foundation/connection/types.ts';
import { columnTypesOf, storedValue } from '../src/offline/tables/columns.ts';
import type { Database } from '../src/platform/database/database.ts';
import { quoted } from '../src/platform/database/quoted.ts';
import { makeDeviceTable } from './device-tables.ts';

export function ask(connection: IConnection, page: string, params: RequestParameters): Promise<any> {
  return new Promise((resolve, reject) => connection.getJson(page, params, resolve, reject));
}

/** Puts all records of a resource into a table of the device, as a first load would. */
export async function copyToDevice(
  connection: IConnection,
  resource: string,
  database: Database,
  tableName: string,
): Promise<void> {
  const [metadata] = listOf((await ask(connection, 'BrowseLayers.aspx', { layers: resource })).Layers.Layer);
  const answer = await ask(connection, 'GetQuery.aspx', { datasource: resource, maxRecords: -1 });
  const types = columnTypesOf(metadata);
  // One list of names sets the columns, the placeholders and the values of a row, so their order
  // agrees; two names give (?,?).
  const names = Object.keys(types);
  await makeDeviceTable(database, tableName, metadata, resource);
  await database.transaction((transaction) => {
    transaction.executeMany(
      `INSERT INTO ${quoted(tableName)} (${names.map(quoted).join()}) VALUES (${names.map(() => '?').join()})`,
      listOf(answer.Response.Results.Data?.Row).map((row: any) =>
        names.map((name) => storedValue(metadata, name, types[name], row[name])),
      ),
    );
    // Dropping the former table took its indexes along, so these names are free again when a copy
    // is repeated.
    transaction.execute(`CREATE INDEX ${quoted(`${tableName} bucket`)} ON ${quoted(tableName)} (_CFTID)`);
    transaction.execute(`CREATE INDEX ${quoted(`${tableName} state`)} ON ${quoted(tableName)} (_STATUS)`);
  });
}
