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

async function findRecords(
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
  const { Data, totalRecords } = answer.Response.Results;
  const rows = listOf<ServerRow>(Data?.Row);
  if (rows.length === 0 && Number(totalRecords) > 0)
    throw new Error('The data service counts records that it does not give.');
  return rows;
}

/**
 * Goes through the records that the table is to hold, page by page, while nobody needs the line: in the order of their ids, from the
 * one behind `last`.
 */
export async function* eachPage(
  table: ReplicatedTable,
  connection: IRemoteConnection,
  fields: readonly string[] = [],
  last = '',
): AsyncGenerator<ServerRow[]> {
  for (;;) {
    const query = `${partOf(table)}_QEL_ID > ${textLiteral(last)}`;
    const rows = await inSpareTime(() => findRecords(table, connection, fields, query));
    // A service may give fewer than were asked for: only an empty page is the end.
    if (rows.length === 0) return;
    yield rows;
    last = String(rows.at(-1)!._QEL_ID);
  }
}
