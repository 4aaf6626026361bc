import {
  type IConnection,
  listOf,
  type RequestParameters,
  type ServerJSON,
  type ServerRow,
} from '../foundation/connection/types.ts';

/** Where a record lies. */
const PLACE = '_QEL_ID,_X_COORD,_Y_COORD';

/**
 * Gives the answer with the nearest of all records of the device that a question finds, in the order of their distance. There
 * may be a hundred thousand: of all of them only the places are read.
 */
export async function findNearest(
  connection: IConnection,
  { fields = '*', ...question }: RequestParameters,
  most: number,
  distanceOf: (row: ServerRow) => number,
): Promise<ServerJSON> {
  const ask = (page: string, params: RequestParameters) =>
    new Promise<ServerJSON>((resolve, reject) => connection.getJson(page, params, resolve, reject));
  const sorted = (answer: ServerJSON) =>
    listOf<ServerRow>(answer.Response.Results?.Data?.Row)
      .map((row) => ({ row, distance: distanceOf(row) }))
      .sort((one, other) => one.distance - other.distance)
      .map(({ row }) => row);
  const places = sorted(await ask('GetQuery.aspx', { ...question, fields: PLACE }));
  const answer = await ask('GetByKey.aspx', {
    datasource: question.datasource,
    fields: `${fields},${PLACE}`,
    keyName: '_QEL_ID',
    keyValue: places.slice(0, most).map((row) => row._QEL_ID),
  });
  const { Results } = answer.Response;
  return {
    ...answer,
    Response: { ...answer.Response, Results: { ...Results, Data: { Row: sorted(answer) } } },
  };
}
