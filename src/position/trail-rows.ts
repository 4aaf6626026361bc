import { errorMessage, type ServerJSON } from '../foundation/connection/types.ts';
import { error } from '../foundation/util/log.ts';
import { JSON2RecordSet } from '../records/answers/answer-reader.ts';
import type { Record } from '../records/record.ts';
import { connectionOf } from '../resources/connection-of.ts';
import type { PositionFix } from './fix.ts';
import { GeoPoint } from './trail.ts';

/** Where trails are kept. */
interface TrailResource {
  resourceName: string;
  connectionId: string;
}

interface TrailQuery {
  /** Names, joined by ",". */
  fields: string;
  keyName: string;
  keyValue: string;
}

/** Asks for rows of a trail resource, the oldest first; says why when there is no answer. */
export function findTrailRows(
  { resourceName, connectionId }: TrailResource,
  query: TrailQuery,
  onFound: (rows: Record[]) => void,
  onFailure: (message: string) => void,
): void {
  const connection = connectionOf(resourceName, connectionId);
  if (!connection) {
    onFailure(`there is no connection "${connectionId}"`);
    return;
  }
  const take = (answer: ServerJSON) => {
    const rows = readRows(answer);
    if (rows) onFound(rows);
  };
  const params = { ...query, orderBy: '_CREATEDDATE', dataSource: resourceName };
  connection.getJson('getByKey.aspx', params, take, (failure) => onFailure(errorMessage(failure)));
}

function readRows(answer: ServerJSON): Record[] | null {
  try {
    const sets = JSON2RecordSet(answer);
    if (sets.parseError) throw new Error(errorMessage(sets.parseError));
    return sets[0]?.toRecordArray() ?? [];
  } catch (failure) {
    error(`Error in converting json to RecordSet: ${errorMessage(failure)}`);
    return null;
  }
}

/** The points of a row, in recording order; null when it holds none that can be read. */
export function readPoints(row: Record): GeoPoint[] | null {
  try {
    const value = row.val('_TRAIL');
    const { trail } = (typeof value === 'string' ? JSON.parse(value) : value) ?? {};
    return Array.isArray(trail) ? trail.map((fix: PositionFix) => new GeoPoint(fix)) : null;
  } catch (failure) {
    error(`Invalid Json : ${errorMessage(failure)}`);
    return null;
  }
}
