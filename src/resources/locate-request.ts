import type { RequestParameters } from '../foundation/connection/types.ts';
import { distanceBetweenPoints } from './ground-distance.ts';
import { GeometryType } from './metadata.ts';
import type { Resource } from './resource.ts';

/** A place on the map: pixels from the middle of the map, and degrees. */
export interface LocatePosition {
  pixX: number;
  pixY: number;
  lat: number;
  lon: number;
}

export interface LocateParameters {
  time?: string | null;
  filter?: string | null;
  inclusionGeoSource?: string | null;
  exclusionGeoSource?: string | null;
  transformer?: string | null;
  [name: string]: any;
}

/** What the data service is asked when somebody wants to know which records of the resource lie at a place. */
export function locateRequest(
  resource: Resource,
  position: LocatePosition,
  map: any,
  fields: string[],
  params: LocateParameters,
): RequestParameters {
  const request: RequestParameters = {
    dataSource: resource.resourceName,
    pixX: Math.round(position.pixX),
    pixY: Math.round(position.pixY),
    lat: position.lat,
    long: position.lon,
  };
  if (resource.useStagingFolder) request.Folder_Location = 'Staging';
  const keyFields = resource.keyFields ?? [];
  request.keyField = keyFields.join(',');
  const wanted = fields.includes('*')
    ? ['*']
    : [...new Set([...fields.filter((name) => resource.hasField(name)), ...keyFields])];
  if (wanted.length > 0) request.fields = wanted.join(',');
  if (params.time) request.viewInTime = params.time;
  if (params.filter) request.query = params.filter;
  for (const name of ['inclusionGeoSource', 'exclusionGeoSource', 'transformer']) {
    if (params[name]) request[name] = params[name];
  }
  const tolerance = toleranceInMetres(resource, map);
  if (tolerance) {
    request.bufferDist = Math.round(tolerance);
    request.bufferUnit = '3';
  }
  return request;
}

/** Areas are hit from inside; lines and points need some room around the finger. */
function toleranceInMetres(resource: Resource, map: any): number {
  const type = resource.getGeometryType();
  if (!map || type === GeometryType.NONE || type === GeometryType.POLYGON) return 0;
  return distanceBetweenPoints(map, 0, 0, resource.LOCATE_TOLERANCE, resource.LOCATE_TOLERANCE);
}
