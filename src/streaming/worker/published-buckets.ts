/*
 * Fetches the geometries and the attributes of a bucket side by side and joins them by "_QEL_ID".
 * The result goes out either as rows with their geometry as text, through the callback of the
 * class, or as rows and flat shapes apart, which the caller builds from the same features. The
 * property objects are shared on that way: the join and the flattening both write into them. A
 * fetch that fails gives no features and the error beside them, not a rejected promise.
 */
import { decode } from 'geobuf';
import Pbf from 'pbf';
import type { ServerJSON, ServerRow } from '../../foundation/connection/types.ts';
import { serviceErrorOf } from '../../foundation/connection/types.ts';
import { type GeoJson, geoJsonGeomToWKT } from '../../geometry/texts/geojson.ts';
import { silenceLimit } from '../../platform/line/limits.ts';
import { SilenceWatch } from '../../platform/line/silence-watch.ts';
import { type FlatShapes, ShapeBuilder, ShapeKind } from '../flat-shapes.ts';
import type { PublishedLayer } from './messages.ts';

interface PublishedFeature {
  properties: ServerRow;
  geometry?: GeoJson | null;
}

/** The two files of a bucket, put together; or why there is nothing. */
interface PublishedBucket {
  features: PublishedFeature[];
  error: unknown;
}

/** The text of the attributes ends in two characters that don't belong to it. */
const EXTRA_CHARACTERS = 2;

/** An answer that is an error of the service, in place of a file. */
function throwServiceError(text: string): void {
  if (!text.startsWith('{')) return;
  let answer: unknown;
  try {
    answer = JSON.parse(text);
  } catch {
    // A geometry file may begin with the byte of a brace by chance, so text that can't be parsed
    // is left to the caller.
    return;
  }
  // The parsed answer itself is thrown, so the error of a bucket need not be an Error.
  if (serviceErrorOf(answer)) throw answer;
}

async function fetchFile(address: string): Promise<Uint8Array> {
  const watch = new SilenceWatch(silenceLimit('records'));
  try {
    const response = await fetch(address, { signal: watch.signal });
    if (!response.ok) throw new Error(`${response.status} ${response.statusText}`);
    // The body is awaited within the try, so the watch ends only after the last byte or a failure.
    return new Uint8Array(await watch.follow(response).arrayBuffer());
  } finally {
    watch.end();
  }
}

async function fetchFeatures(address: string): Promise<PublishedFeature[]> {
  const bytes = await fetchFile(address);
  if (!bytes.length) return [];
  // The byte 0x7b is "{"; other files are spared the decoding into text.
  if (bytes[0] === 0x7b) throwServiceError(new TextDecoder().decode(bytes));
  const { features } = decode(new Pbf(bytes));
  if (!Array.isArray(features)) throw new Error('Error Decompressing PMX');
  // A feature without properties gets an empty object, since the join reads and fills it.
  return features.map((feature) => ({ ...feature, properties: feature.properties ?? {} }));
}

async function fetchAttributes(address: string): Promise<ServerRow[]> {
  const text = new TextDecoder().decode(await fetchFile(address));
  throwServiceError(text);
  if (text.length <= EXTRA_CHARACTERS) return [];
  // The service error is looked for before this cut, because it is whole JSON without the extra
  // characters.
  const [table] = JSON.parse(text.slice(0, -EXTRA_CHARACTERS));
  const { FIELDS: fields, VALUES: rows } = table as { FIELDS: string[]; VALUES: unknown[][] };
  // Fields and values are paired by position: the fields A and B with the values 1 and 2 give { A:
  // 1, B: 2 }.
  return rows.map((values) => Object.fromEntries(fields.map((name, i) => [name, values[i]])));
}

/** Copies the attributes onto the first feature with the same id; a number is not the same as its text. */
function merge(features: PublishedFeature[], attributes: ServerRow[]): void {
  const byId = new Map<unknown, ServerRow>();
  for (const { properties } of features) {
    if (!byId.has(properties._QEL_ID)) byId.set(properties._QEL_ID, properties);
  }
  for (const row of attributes) {
    const properties = byId.get(row._QEL_ID);
    // A row without a feature is dropped, and a feature without a row keeps what it has. Of
    // several rows with one id, the later ones overwrite the earlier.
    if (properties) Object.assign(properties, row);
  }
}

/** Fetches the buckets of one published layer. */
export class PublishMeridax {
  constructor(private readonly parameters: PublishedLayer) {}

  /** Requests go out with the token of the session as it is now. */
  setSessionKey(key: string): void {
    this.parameters.MX_CANDY = key;
  }

  async fetchBucket(quadkeys: string | string[], fields: string): Promise<PublishedBucket> {
    const { pmx_jsonUrl, attr_jsonUrl, layer, MX_CANDY } = this.parameters;
    const ids = [quadkeys].flat().join(',');
    const key = `&MX_CANDY=${encodeURIComponent(MX_CANDY)}`;
    try {
      // Both files are needed: when one fails, the other is given up too and the bucket comes back
      // empty.
      const [features, attributes] = await Promise.all([
        fetchFeatures(`${pmx_jsonUrl}pmx/${layer}?storageId=${ids}${key}`),
        fetchAttributes(
          `${attr_jsonUrl}attrChaining/${layer}?storageId=${ids}&attr=${encodeURIComponent(fields)}${key}`,
        ),
      ]);
      merge(features, attributes);
      return { features, error: null };
    } catch (error) {
      console.error('A published bucket could not be read:', error);
      return { features: [], error };
    }
  }

  /** Calls back once, with the bucket as an answer whose rows hold their geometry as text. */
  getBucket(
    bucketID: string | string[],
    fields: string,
    callback: (answer: ServerJSON, error?: unknown) => void,
  ): void {
    this.fetchBucket(bucketID, fields).then(({ features, error }) => {
      const rows = features.map(({ properties, geometry }) => {
        // Read after the join, so the coordinates may come from either file. Without a geometry, 3
        // and 5 give "POINT (3  5)".
        const { _X_COORD: x, _Y_COORD: y } = properties;
        return { ...properties, GEOMETRY: geometry ? geoJsonGeomToWKT(geometry) : `POINT (${x}  ${y})` };
      });
      callback(this.answerOf(rows), error);
    });
  }

  answerOf(rows: ServerRow[]): ServerJSON {
    const { layerAttr, sdmParams } = this.parameters;
    // An empty answer has null for its data, so whoever reads the rows must check that first.
    if (!rows.length) {
      return {
        Response: {
          status: 'success',
          Results: {
            Data: null,
            datasource: '',
            recordFrom: '-1',
            recordTo: '-1',
            Schema: { ElementType: { name: 'Row' }, id: 'RowsetSchema' } as object,
            totalRecords: '0',
          },
        },
      };
    }
    // Positions count from zero: three rows run from 0 to 2, with a total of 3. A single row stays
    // in an array here.
    return {
      Response: {
        status: 'success',
        Results: {
          Data: { Row: rows },
          datasource: sdmParams.dataResourceName || sdmParams.resourceName,
          recordFrom: '0',
          recordTo: rows.length - 1,
          Schema: { ElementType: { AttributeType: layerAttr?.Schema?.ElementType?.AttributeType } },
          totalRecords: rows.length,
          xMax: '',
          xMin: '',
          yMax: '',
          yMin: '',
        },
      },
    };
  }
}

/**
 * Types that are not listed, such as GeometryCollection, fall back to the kind "none" and travel
 * as text.
 */
const KINDS: { [type: string]: ShapeKind } = {
  Point: ShapeKind.point,
  LineString: ShapeKind.line,
  Polygon: ShapeKind.area,
  MultiPoint: ShapeKind.points,
  MultiLineString: ShapeKind.lines,
  MultiPolygon: ShapeKind.areas,
};

/** The geometries of features, one shape each. What can't be flat is put into the row as text. */
export function shapesOfFeatures(features: PublishedFeature[]): FlatShapes {
  const builder = new ShapeBuilder();
  // Only the first two coordinates of a point are taken; a height is passed over.
  const addPath = (points: number[][], isPart = true) => {
    builder.beginPath(isPart);
    for (const [x, y] of points) builder.addPoint(x, y);
  };
  const addRings = (rings: number[][][]) => {
    // The first ring begins a new part, and the rings after it belong to that part.
    for (const [i, ring] of rings.entries()) addPath(ring, i === 0);
  };
  for (const { properties, geometry } of features) {
    const place = [Number(properties._X_COORD), Number(properties._Y_COORD)];
    const { type, coordinates } = geometry ?? { type: 'Point', coordinates: place };
    const kind = KINDS[type ?? ''] ?? ShapeKind.none;
    // A shape is begun even for the kind "none", so that the index of a shape stays that of its
    // row.
    builder.beginShape(kind);
    switch (kind) {
      case ShapeKind.none:
        // The geometry can't be null here, since a missing one was replaced by a point above.
        properties.GEOMETRY = geoJsonGeomToWKT(geometry!);
        break;
      case ShapeKind.point:
        addPath([coordinates]);
        break;
      case ShapeKind.line:
        addPath(coordinates);
        break;
      case ShapeKind.area:
        addRings(coordinates);
        break;
      case ShapeKind.points:
        for (const point of coordinates) addPath([point]);
        break;
      case ShapeKind.lines:
        for (const line of coordinates) addPath(line);
        break;
      case ShapeKind.areas:
        // Two polygons of two rings each give four paths, of which the first and the third begin a
        // part.
        for (const rings of coordinates) addRings(rings);
    }
  }
  return builder.finish();
}
