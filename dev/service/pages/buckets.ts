/*
 * Serves records in buckets, each belonging to a tile. The directory lists the buckets below the
 * wanted tiles, and the published pages find a bucket again by its id, run the query that came
 * with it, and answer with its geometries in Geobuf or its values as JSON. Nothing is stored
 * between the two: both work the buckets out from the table through the same function, so equal
 * settings are what makes their ids agree.
 */
import { encode } from 'geobuf';
import Pbf from 'pbf';
import { writeBds } from '../bds.ts';
import { type Bucket, bucketsBelow } from '../buckets.ts';
import { readFilter } from '../filter-text.ts';
import { type FoundRecords, findRecords } from '../records.ts';
import {
  type Answer,
  jsonAnswer,
  oneOrList,
  type Page,
  type ServiceRequest,
  textAnswer,
} from '../request.ts';
import type { Shape } from '../shapes.ts';
import { BUCKETS } from './layers.ts';

const binaryAnswer = (body: Uint8Array): Answer => ({ type: 'application/octet-stream', body });

/** The directory: which buckets lie in the tiles of the request, and how to ask for them. */
export const getDirectory: Page = async (request) => {
  const database = await request.world.database();
  const table = database.needTable(request.path(request.need('layer')));
  const filter = request.get('filter');
  const conditions = [
    database.visibleRows(table, request.versionId),
    ...(filter ? [readFilter(filter, table.columns)] : []),
  ];
  // A size or level that is missing, zero or no number falls back to 50 and 0.
  const rows = tilesOf(request.get('CftId') ?? '').flatMap((tile) =>
    bucketsBelow(
      database,
      table,
      tile,
      Number(request.get('minBucketSize')) || 50,
      Number(request.get('maxCftidLevel')) || 0,
      conditions,
    ),
  );
  // Without rows Data is null and recordTo becomes "-1", as it is the count less one.
  return jsonAnswer({
    Response: {
      status: 'success',
      Results: {
        datasource: '',
        Data: rows.length ? { Row: oneOrList(rows) } : null,
        recordFrom: '0',
        recordTo: String(rows.length - 1),
        totalRecords: String(rows.length),
      },
    },
  });
};

/**
 * Tiles are written in the digits 0 to 3. Other entries are dropped without an error, so an empty
 * text gives no tiles at all.
 */
const tilesOf = (text: string) => text.split(',').filter((tile) => /^[0-3]+$/.test(tile));

/** The rows of a query in binary form. */
export function bucketAnswer(
  database: Awaited<ReturnType<ServiceRequest['world']['database']>>,
  found: FoundRecords,
) {
  const shapeOf = (row: FoundRecords['rows'][number]) => database.shapeOf(found.table, Number(row._SEQ_ID));
  return binaryAnswer(writeBds(found.fields, found.rows, shapeOf));
}

/** The records of published buckets, which are made as the directory of a client with usual settings has them. */
async function publishedRecords(request: ServiceRequest, prefix: string, fields: string) {
  const database = await request.world.database();
  const resource = request.path(request.page.slice(prefix.length));
  const table = database.needTable(resource);
  const conditions = [database.visibleRows(table)];
  // A long id is looked for below its first digits up to the query level, a shorter one below its
  // coarse tile and no deeper than one level above the query level. That search may give
  // neighbours too, so only the bucket with exactly this id is kept.
  const buckets = tilesOf(request.need('storageId')).flatMap((id): Bucket[] => {
    const isFine = id.length >= BUCKETS.queryLevel;
    const tile = id.slice(0, isFine ? BUCKETS.queryLevel : BUCKETS.coarseLevel);
    const maxLevel = isFine ? 0 : BUCKETS.queryLevel - 1;
    const all = bucketsBelow(database, table, tile, BUCKETS.minSize, maxLevel, conditions);
    return all.filter(({ CFTID }) => CFTID === id);
  });
  const found = buckets.map(({ QUERY }) =>
    findRecords(database, { resource, fields, filters: [QUERY], maxRecords: -1 }),
  );
  return { database, found };
}

const GEO_JSON_TYPES: Record<Shape['kind'], string> = { point: 'Point', line: 'LineString', area: 'Polygon' };

function geoJsonOf({ kind, parts }: Shape): unknown {
  // Flat coordinates become pairs: [1, 2, 3, 4] gives [[1, 2], [3, 4]].
  const pairs = (list: number[]) =>
    Array.from({ length: list.length / 2 }, (_, i) => [list[i * 2], list[i * 2 + 1]]);
  // The depth differs by kind: an area keeps all its rings, a line has one list of pairs, and a
  // point is a single pair.
  const members = parts.map((part) => {
    if (kind === 'area') return part.map(pairs);
    return kind === 'line' ? pairs(part[0]) : pairs(part[0])[0];
  });
  const type = GEO_JSON_TYPES[kind];
  return members.length > 1
    ? { type: `Multi${type}`, coordinates: members }
    : { type, coordinates: members[0] };
}

/** The geometries of a published bucket. Points come without one; their coordinates say where they are. */
export const publishedGeometry: Page = async (request) => {
  const { database, found } = await publishedRecords(request, 'pmx/', '_QEL_ID,_X_COORD,_Y_COORD,_GEO_TYPE');
  const features = found.flatMap(({ table, rows }) =>
    rows.map(({ _SEQ_ID, _QEL_ID, _X_COORD, _Y_COORD, _GEO_TYPE }) => {
      const shape = database.shapeOf(table, Number(_SEQ_ID));
      // Spreading null or false adds nothing, so a row without a shape, like a point, simply has
      // no geometry member.
      return {
        type: 'Feature',
        properties: { _QEL_ID, _X_COORD, _Y_COORD, _GEO_TYPE },
        ...(shape && shape.kind !== 'point' && { geometry: geoJsonOf(shape) }),
      };
    }),
  );
  const pbf = new Pbf();
  return binaryAnswer(
    features.length ? encode({ type: 'FeatureCollection', features }, pbf) : new Uint8Array(0),
  );
};

/** The values of a published bucket. The text ends in two characters that don't belong to the list. */
export const publishedAttributes: Page = async (request) => {
  const { found } = await publishedRecords(request, 'attrchaining/', `_QEL_ID,${request.get('attr') ?? ''}`);
  // The names come from the first bucket found and set the order for the values of every row. When
  // no bucket matches, both lists are empty.
  const fields = (found[0]?.fields ?? []).map(({ name }) => name).filter((name) => name !== 'GEOMETRY');
  const values = found.flatMap(({ rows }) => rows.map((row) => fields.map((name) => row[name] ?? '')));
  return textAnswer(`${JSON.stringify([{ FIELDS: fields, VALUES: values }])}\r\n`);
};
