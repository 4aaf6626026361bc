import {
  type IRemoteConnection,
  listOf,
  type RequestParameters,
  type ServerRow,
} from '../../foundation/connection/types.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { inSpareTime } from '../../platform/line/spare-work.ts';
import { partOf, type ReplicatedTable } from './replicated-table.ts';

const PAGE_SIZE = 500;

/** Asks the data service itself: the device, which answers in place of one that is out of reach, would tell what it has. */
export function askService(
  connection: IRemoteConnection,
  page: string,
  params: RequestParameters,
): Promise<any> {
  return new Promise((resolve, reject) =>
    connection.request(page, { ...params, lineRank: 'spare' }, resolve, reject),
  );
}

/** What the records hold now that fit, at most a page of them, in the order of their ids. */
export async function findRecords(
  { resource }: ReplicatedTable,
  connection: IRemoteConnection,
  fields: readonly string[],
  query: string,
): Promise<ServerRow[]> {
  const answer = await askService(connection, 'GetQuery.aspx', {
    datasource: resource,
    fields: ['_QEL_ID', ...fields].join(),
    query,
    orderBy: '_QEL_ID',
    maxRecords: PAGE_SIZE,
    method: 'POST',
  });
  return listOf(answer.Response.Results.Data?.Row);
}

/** Goes through the records that the table is to hold, page by page, while nobody needs the line. */
export async function* eachPage(
  table: ReplicatedTable,
  connection: IRemoteConnection,
  fields: readonly string[] = [],
  condition = '',
): AsyncGenerator<ServerRow[]> {
  for (let last = ''; ; ) {
    const query = `${partOf(table)}${condition}_QEL_ID > ${textLiteral(last)}`;
    const rows = await inSpareTime(() => findRecords(table, connection, fields, query));
    // A service may give fewer than were asked for: only an empty page is the end.
    if (rows.length === 0) return;
    yield rows;
    last = String(rows.at(-1)!._QEL_ID);
  }
}
