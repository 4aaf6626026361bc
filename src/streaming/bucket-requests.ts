import type { RequestParameters } from '../foundation/connection/types.ts';
import { getFit, latLongToPix, type Quadkey, TILE_SIZE } from '../geometry/earth/quadkeys.ts';
import type { ViewBox, ViewRequest } from './types.ts';

/** What is asked for when the layer names no fields. */
const USUAL_FIELDS = '_QEL_ID,_CFTID,GEOMETRY,_GEO_TYPE,_X_COORD,_Y_COORD,_SYMBOLOGY';

/** Levels of the records that a bucket query returns, where only one limit is set. */
const LOWEST_RECORD_LEVEL = 12;
const HIGHEST_RECORD_LEVEL = 21;
const LEVELS_BELOW_LOWEST = 3;

/** The code for whole geometries. */
const WHOLE_GEOMETRY = '3';

/** Settings come as numbers, as texts or not at all. */
export function numberOf(setting: unknown): number | null {
  const number = Number.parseFloat(String(setting ?? ''));
  return Number.isNaN(number) ? null : number;
}

/** The tiles of a level that cover a box. */
export function cellsCovering({ xMin, yMin, xMax, yMax }: ViewBox, level: number): Quadkey[] {
  const last = TILE_SIZE * 2 ** level - 1;
  const inWorld = (pixel: number) => Math.max(0, Math.min(last, pixel));
  const { x: left, y: top } = latLongToPix(xMin, yMax, level);
  const { x: right, y: bottom } = latLongToPix(xMax, yMin, level);
  return getFit(inWorld(left), inWorld(top), inWorld(right), inWorld(bottom), TILE_SIZE, level);
}

/** The settings that directory and bucket requests share; what isn't set is left out. */
function commonParameters(params: ViewRequest): RequestParameters {
  return {
    ...(params.FOLDER_LOCATION && { FOLDER_LOCATION: params.FOLDER_LOCATION }),
    ...(params.inclusionGeometrySource && { inclusionGeoSource: params.inclusionGeometrySource }),
    ...(params.exclusionGeometrySource && { exclusionGeoSource: params.exclusionGeometrySource }),
    ...(params.bbox && { bbox: params.bbox }),
    method: 'POST',
  };
}

/** Asks which buckets lie in the cells. @param maxLevel the deepest level of records that count */
export function directoryParameters(
  params: ViewRequest,
  cells: string[],
  minBucketSize: number,
  maxLevel?: number,
): RequestParameters {
  return {
    layer: params.resourceName,
    CftId: cells.join(','),
    minBucketSize,
    ...(params.filter && { filter: params.filter }),
    ...(maxLevel !== undefined && { maxCftidLevel: maxLevel }),
    ...commonParameters(params),
  };
}

export const quotedKey = (key: string) => `'${key}'`;

/** The query text of the records that belong to these very quadkeys. */
export const queryOfKeys = (keys: string[]) => `_CFTID IN (${keys.map(quotedKey).join(',')})`;

function limitedQuery(params: ViewRequest, query: string): string {
  const lowest = numberOf(params.minQueryLevel);
  const highest = numberOf(params.maxQueryLevel);
  let text = query;
  if (lowest !== null || highest !== null) {
    const from = lowest === null ? LOWEST_RECORD_LEVEL : lowest + LEVELS_BELOW_LOWEST;
    text += ` and len(_CFTID) between ${from} and ${highest ?? HIGHEST_RECORD_LEVEL}`;
  }
  if (params.filter) text += ` and (${params.filter})`;
  return text;
}

/** Asks for the records of a bucket, or without a quadkey for those that the query finds. */
export function bucketParameters(
  params: ViewRequest,
  query: string,
  cftid: string | null,
  isLocal: boolean,
): RequestParameters {
  return {
    datasource: params.resourceName,
    maxRecords: -1,
    query: limitedQuery(params, query),
    ...(cftid !== null && { cftid }),
    ...(params.returnFullWkt && { returnFullWkt: true }),
    ...(params.nested && { nested: true }),
    fields: params.fields ?? USUAL_FIELDS,
    ...(params.displayPoint && { returnGeoType: WHOLE_GEOMETRY }),
    ...(params.dynamicLink && { links: params.dynamicLink }),
    showSchema: false,
    output: params.output || 'bds',
    ...(isLocal && params.recordsInView && { filterByIndex: params.recordsInView.join(',') }),
    ...commonParameters(params),
  };
}
