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

/** The same where only their ids are asked for. */
const IDS_AT_ONCE = 5000;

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

/** Gives a page of the records that fit, in the order of their ids, and how many there are with those that follow. */
async function findRecords(
  { resource }: ReplicatedTable,
  connection: IRemoteConnection,
  fields: readonly string[],
  query: string,
): Promise<{ rows: ServerRow[]; total: number }> {
  const answer = await askService(connection, 'GetQuery.aspx', {
    datasource: resource,
    fields: ['_QEL_ID', ...fields].join(),
    query,
    orderBy: '_QEL_ID',
    maxRecords: fields.length > 0 ? PAGE_SIZE : IDS_AT_ONCE,
    method: 'POST',
  });
  const { Data, totalRecords } = answer.Response.Results;
  return { rows: listOf(Data?.Row), total: Number(totalRecords) || 0 };
}

/**
 * Goes through the records that the table is to hold, page by page, while nobody needs the line: in the order of their ids, from the
 * one behind `last`. Fails where the data service counts more than it gives.
 */
export async function* eachPage(
  table: ReplicatedTable,
  connection: IRemoteConnection,
  fields: readonly string[] = [],
  last = '',
): AsyncGenerator<ServerRow[]> {
  for (let left = 0; ; ) {
    const query = `${partOf(table)}_QEL_ID > ${textLiteral(last)}`;
    const { rows, total } = await inSpareTime(() => findRecords(table, connection, fields, query));
    if (total < left || (rows.length === 0 && total > 0))
      throw new Error('Some records are missing in the list of the data service.');
    // A service may give fewer than were asked for: only an empty page is the end.
    if (rows.length === 0) return;
    yield rows;
    left = total - rows.length;
    last = String(rows.at(-1)!._QEL_ID);
  }
}
