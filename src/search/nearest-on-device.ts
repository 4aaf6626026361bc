import {
  type IConnection,
  listOf,
  type RequestParameters,
  type ServerJSON,
  type ServerRow,
} from '../foundation/connection/types.ts';

/** Where a record lies. */
const PLACE = '_QEL_ID,_X_COORD,_Y_COORD';

interface Nearest {
  most: number;
  distanceOf(row: ServerRow): number;
  /** A condition that is quickly checked: only when too few records meet it, all others are looked at. */
  firstWhere?: string;
  /** Ends the search: the device answers one question after the other. */
  signal?: AbortSignal;
}

/**
 * Gives the answer with the nearest of all records of the device that a question finds, in the order of their distance. There
 * may be a hundred thousand: of all of them only the places are read.
 */
export async function findNearest(
  connection: IConnection,
  { fields = '*', query, ...question }: RequestParameters,
  { most, distanceOf, firstWhere, signal }: Nearest,
): Promise<ServerJSON> {
  const ask = (page: string, params: RequestParameters) => {
    signal?.throwIfAborted();
    return new Promise<ServerJSON>((resolve, reject) => connection.getJson(page, params, resolve, reject));
  };
  const sorted = (answer: ServerJSON) =>
    listOf<ServerRow>(answer.Response.Results?.Data?.Row)
      .map((row) => ({ row, distance: distanceOf(row) }))
      .sort((one, other) => one.distance - other.distance)
      .map(({ row }) => row);
  const findPlaces = async (condition: unknown) =>
    sorted(await ask('GetQuery.aspx', { ...question, query: condition, fields: PLACE }));
  let places = firstWhere ? await findPlaces(`${firstWhere} AND (${query})`) : [];
  if (places.length < most) places = await findPlaces(query);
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
