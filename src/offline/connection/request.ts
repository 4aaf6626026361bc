import { normalizeParameters } from '../../foundation/connection/query-proxy.ts';
import {
  NOT_KEPT_CODE,
  type RequestParameters,
  type ServiceError,
} from '../../foundation/connection/types.ts';
import { fieldReplace } from '../../foundation/util/texts.ts';

/** An error as the data service tells it. */
export class LocalError extends Error implements ServiceError {
  Response: ServiceError['Response'];

  constructor(message: string) {
    super(message);
    this.Response = { Error: { message } };
  }
}

/** The device doesn't hold what was asked for. The data service may. */
export class NotOnDevice extends LocalError {
  constructor(message: string) {
    super(message);
    this.Response = { Error: { message, code: NOT_KEPT_CODE } };
  }

  /** The same where the data service was asked too, and has refused: then the fault lies in the question. */
  refusedBy(refusal: unknown): LocalError {
    return Object.assign(new LocalError(this.message), { cause: refusal });
  }
}

/** The parameters that keep a form of their own, as callers and the query engine know them; all others are in lower case. */
const NAMES = [
  ...['keyName', 'keyValue', 'connectionId', 'inGeo', 'bufferDist', 'bufferUnit', 'exGeo', 'Query'],
  ...['dataBoundsMinZoom', 'dataBoundsMaxZoom', 'calculatedFields', 'intersectionType', 'recordProcessors'],
  ...['dbName', 'tableName', 'orderBy', 'sortDir', 'returnGeoType', 'maxRecords', 'outputFormat'],
  ...['Class', 'To', 'FromKey', 'ToKey', 'RTable', 'RQuery', 'HideUnlinkedRows'],
  ...['minBucketSize', 'minCftidLevel', 'maxCftidLevel', 'numOfRecordsLimit'],
];

/** These count also when they are empty. A look-up by an empty key finds nothing, and not the whole table. */
const GIVEN_WHEN_EMPTY = ['keyValue', 'minBucketSize', 'minCftidLevel', 'maxCftidLevel', 'numOfRecordsLimit'];

/** The same parameters in a new object, each under the one name by which the device's data are asked. */
export function canonicalParameters(params: RequestParameters | null | undefined): RequestParameters {
  const request = normalizeParameters(params);
  // Some callers write "any text" in this way, since "%" has a meaning of its own in addresses.
  if (String(request.isencoded).toLowerCase() === 'true' && typeof request.query === 'string') {
    request.query = request.query.replaceAll('._-', '%');
  }
  if (!request.ingeo && request.inclusiongeometries) {
    request.ingeo = request.inclusiongeometries;
    delete request.inclusiongeometries;
  }
  for (const name of NAMES) {
    const key = name.toLowerCase();
    if (!(key in request) || !(request[key] || GIVEN_WHEN_EMPTY.includes(name))) continue;
    const value = request[key];
    delete request[key];
    request[name] = value;
  }
  return request;
}

/** Parameters that hold names of folders, files or layers, in lower case. */
const PATHS = new Set([
  ...['datasource', 'definitionpath', 'destfile', 'destfolder', 'destlayer', 'directories', 'directory'],
  ...['file', 'filename', 'file_name', 'folder', 'foldername', 'folder_name', 'layer', 'layers'],
  ...['search_pattern', 'sld'],
]);

/** Puts the names of account and login into the request's paths. */
export function resolvePaths(request: RequestParameters, names: object | undefined): void {
  for (const [name, value] of Object.entries(request)) {
    if (typeof value !== 'string' || !PATHS.has(name.toLowerCase())) continue;
    request[name] = fieldReplace(value, names) ?? value;
  }
}
