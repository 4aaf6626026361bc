/*
 * Translates the parameters of the application's queries into requests to the REST folder of an
 * ArcGIS map service. A query first has its parameter names normalized, then becomes an address
 * with conditions, fields, order and geometry, and its answer is parsed as JSON. Browsing and
 * identifying build their addresses directly from the names as given, and the map request hands
 * back the raw `XMLHttpRequest`. The connection supplies addresses and token, which are read anew
 * for each request.
 */
import { textLiteral } from '../util/query-text.ts';
import { normalizeParameters } from './query-proxy.ts';
import type { ErrorCallback, RequestParameters, SuccessCallback } from './types.ts';

/** A connection to a map service that is asked through its REST folder. */
interface MapServiceConnection {
  /** Address of the service's REST folder, to which the path of a service or layer is appended. */
  getServicesUrl(): string;
  getMapUrl(): string;
  access_token?: string | null;
}

/**
 * Callers get this plain text as the failure, not an `Error` object.
 */
const UNAVAILABLE = 'Connection Temporarily Unavailable';

/** Degrees of longitude and latitude. */
const WGS84 = 4326;

const SPATIAL_REFERENCE = { wkid: WGS84 };

/**
 * Both outcomes carry the request itself, so that a caller can still read its status. An answer
 * with a status of 400 or above counts as a failure, although `onload` fires for it.
 */
function get(address: string): Promise<XMLHttpRequest> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open('GET', address);
    request.onload = () => (request.status < 400 ? resolve(request) : reject(request));
    request.onerror = () => reject(request);
    request.send();
  });
}

/**
 * A broken line, an error status and a text that isn't JSON all end in the same failure.
 */
async function getAnswer(address: string): Promise<any> {
  try {
    return JSON.parse((await get(address)).responseText);
  } catch {
    throw UNAVAILABLE;
  }
}

/**
 * Parameters that are null or undefined are left out, so callers can pass optional ones unchecked.
 * Values are encoded, names are not.
 */
function withParameters(address: string, params: RequestParameters): string {
  const given = Object.entries(params).filter(([, value]) => value != null);
  const query = given.map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`).join('&');
  return `${address}${address.includes('?') ? '&' : '?'}${query}`;
}

/**
 * Only plain decimal numbers stay bare: "12" and "-3.5" do, while "007" goes through
 * `textLiteral`, because its leading zeros would be lost in a number.
 */
function literal(text: string): string {
  return /^-?(0|[1-9]\d*)(\.\d+)?$/.test(text) ? text : textLiteral(text);
}

/** One clause per key value; a key of several fields has its values joined by ":". */
function whereKeys(keyName: string, keyValue: unknown): string {
  const names = keyName.split(',');
  const clauses = String(keyValue)
    .split(',')
    .map((value) => {
      // For the names "A,B", the value "1:x:y" gives the parts "1", "x" and "y", which become "1"
      // and "x:y". The value "2" gives "2" and an empty text for B.
      const parts = value.split(':');
      // What is left over belongs to the last field.
      parts.splice(names.length - 1, parts.length, parts.slice(names.length - 1).join(':'));
      return `(${names.map((name, i) => `${name}=${literal(parts[i] ?? '')}`).join(' AND ')})`;
    });
  return clauses.join(' OR ');
}

/**
 * Directions are matched to fields by position, and a field without one is left bare: "A,B" with
 * "DESC" gives "A DESC,B".
 */
function orderBy(fields: string, directions: unknown): string {
  if (!directions) return fields;
  const directionList = String(directions).split(',');
  return fields
    .split(',')
    .map((field, i) => `${field} ${directionList[i] ?? ''}`.trim())
    .join(',');
}

/** The fields without the geometry, which the service sends anyway. */
function outFields(fields: unknown, order: unknown): string {
  // The comma goes together with the name, wherever it stands: "APN,GEOMETRY" and "GEOMETRY,APN"
  // both leave "APN". "GEOMETRY" alone leaves nothing, which then asks for all fields by "*".
  const wanted = String(fields ?? '')
    .replace('GEOMETRY,', '')
    .replace(',GEOMETRY', '')
    .replace('GEOMETRY', '');
  return (wanted || '*') + (order ? `,${order}` : '');
}

/** WKT text, or a geometry of the planar library, in the map service's own form. */
async function geometryParameters(source: unknown): Promise<RequestParameters> {
  // The geometry library is loaded on demand, so queries without an area never wait for it.
  const [{ default: GeometryFactory }, { default: WKTReader }, { default: GeoJSONWriter }] =
    await Promise.all([
      import('jsts/org/locationtech/jts/geom/GeometryFactory.js'),
      import('jsts/org/locationtech/jts/io/WKTReader.js'),
      import('jsts/org/locationtech/jts/io/GeoJSONWriter.js'),
    ]);
  const geometry = typeof source === 'string' ? new WKTReader(new GeometryFactory()).read(source) : source;
  const { type, coordinates } = new GeoJSONWriter().write(geometry as any) as any;
  const inForm = (geometryType: string, shape: object): RequestParameters => ({
    geometry: JSON.stringify({ ...shape, spatialReference: SPATIAL_REFERENCE }),
    geometryType,
  });
  // GeoJSON coordinates mostly fit as they are. Only a single line must be wrapped, since `paths`
  // expects a list of lines; a polygon is already a list of rings.
  switch (type) {
    case 'Point':
      return inForm('esriGeometryPoint', { x: coordinates[0], y: coordinates[1] });
    case 'LineString':
      return inForm('esriGeometryPolyline', { paths: [coordinates] });
    case 'MultiLineString':
      return inForm('esriGeometryPolyline', { paths: coordinates });
    case 'Polygon':
      return inForm('esriGeometryPolygon', { rings: coordinates });
    case 'MultiPoint':
      return inForm('esriGeometryMultipoint', { points: coordinates });
    default:
      return {};
  }
}

/** The query proxy of a connection to an ArcGIS map service. */
export class QueryProxyArcGIS {
  private readonly connection: MapServiceConnection;

  constructor(connection: MapServiceConnection) {
    this.connection = connection;
  }

  query(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    // `success` and `error` are given to the same `then`, so an exception thrown within `success`
    // isn't reported to `error` as a failed query.
    this.queryAddress(normalizeParameters(params)).then(getAnswer).then(success, error);
  }

  browse(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    // ArcGIS can report an error within an answer of status 200, so the body is examined before
    // `success` is called.
    const address = `${this.connection.getServicesUrl()}${params.service}/layers`;
    getAnswer(withParameters(address, { f: 'json', token: this.connection.access_token })).then(
      (answer) => (answer?.error ? error?.(answer.error.message) : success?.(answer)),
      error,
    );
  }

  getMap(
    _params: RequestParameters,
    success?: (request: XMLHttpRequest) => void,
    error?: (request: XMLHttpRequest) => void,
  ): void {
    get(this.connection.getMapUrl()).then(success, error);
  }

  identify(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    // The point arrives as text: "-120.5,38" becomes x = -120.5 and y = 38, longitude first.
    const [x, y] = String(params.geometry).split(',').map(Number);
    const address = withParameters(`${this.connection.getServicesUrl()}${params.service}/identify`, {
      f: 'json',
      layers: `visible:${params.layerId}`,
      imageDisplay: params.imageDisplay,
      geometryType: 'esriGeometryPoint',
      geometry: JSON.stringify({ x, y, spatialReference: SPATIAL_REFERENCE }),
      mapExtent: params.mapExtent,
      tolerance: params.tolerance,
      token: this.connection.access_token,
      sr: params.sr,
    });
    getAnswer(address).then(success, error);
  }

  private async queryAddress(params: RequestParameters): Promise<string> {
    // The names are in lower case because `query` has normalized them; parameters in mixed case
    // would be missed here.
    const { datasource, output, keyname, keyvalue, query, fields, orderby, sortdir } = params;
    // A missing output becomes the text "undefined", which isn't among the known formats and so
    // leads to "json".
    const format = String(output).toLowerCase();
    // A key value of 0 counts as given, hence the comparison with null. The clauses built here are
    // used only when there is no `query`.
    const keys =
      keyname && keyvalue != null && keyname !== '_QEL_ID' ? whereKeys(keyname, keyvalue) : undefined;
    // An area takes precedence and is converted first; a geometry already in the service's form is
    // used only without one, and only together with its type.
    const area = params.inclusiongeometries || params.geo;
    const ownGeometry = params.geometry &&
      params.geometrytype && {
        geometry: typeof params.geometry === 'string' ? params.geometry : JSON.stringify(params.geometry),
        geometryType: params.geometrytype,
      };
    return withParameters(`${this.connection.getServicesUrl()}${datasource}/query`, {
      f: ['html', 'json', 'kmz'].includes(format) ? format : 'json',
      where: query || keys,
      outFields: outFields(fields, orderby),
      orderByFields: orderby ? orderBy(orderby, sortdir) : undefined,
      ...(area ? await geometryParameters(area) : ownGeometry),
      inSR: WGS84,
      outSR: WGS84,
      token: this.connection.access_token,
    });
  }
}
