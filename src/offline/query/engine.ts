import type { ServerAttribute, ServerJSON } from '../../foundation/connection/types.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { error as logError, warn } from '../../foundation/util/log.ts';
import { outerParts } from '../../foundation/util/texts.ts';
import { buffer } from '../../geometry/planar/buffers.ts';
import { loadPlanarLibrary, type PlanarGeometry, planar } from '../../geometry/planar/planar.ts';
import { attributesOf, keyFieldsOf, type LayerMetadata } from '../../resources/metadata.ts';
import { Resource } from '../../resources/resource.ts';
import { SLDProcessor } from '../../styles/compiler/sld-processor.ts';
import {
  type Columns,
  columnNamed,
  columnsOf,
  comparedColumn,
  comparedText,
  listOfTexts,
  type SqlPart,
  sqlOfFilter,
} from '../filter/sql.ts';
import { CalculatedFieldProcessor } from '../pipeline/calculated-fields.ts';
import { readPlanar } from '../pipeline/planar-io.ts';
import { ProcessorChain } from '../pipeline/processor-chain.ts';
import { ReturnGeoType, SpatialFilter } from '../pipeline/spatial-filter.ts';
import type { OutputWriter, Passed, PlainRow, RecordProcessor } from '../pipeline/types.ts';
import { AttributeLinker, UserScript } from '../pipeline/user-script.ts';
import { CsvWriter, DefaultWriter, GeoJsonWriter, type WriterParameters } from '../pipeline/writers.ts';
import { type Extent, WebSqlAdapter } from './reader.ts';

/** A query of the data service's pages, with the names that the local connection gives its parameters. */
export interface LocalQuery {
  datasource?: string;
  /** Serves when there is no `datasource`. */
  layer?: string;
  connectionId?: string;
  dbName?: string;
  tableName?: string;
  /** What is known of the layer; it is looked up otherwise. */
  metadata?: LayerMetadata | null;
  fields?: string;
  query?: string;
  Query?: string;
  subquery?: string;
  /** A look-up by key stands in place of the query. */
  keyName?: string;
  /** A text of one or several keys, or a list of them. */
  keyValue?: unknown;
  inGeo?: string;
  geo?: string;
  bufferDist?: number | string;
  bufferUnit?: number | string;
  /** A value of `ReturnGeoType`. */
  intersectionType?: number | string;
  width?: number | string;
  height?: number | string;
  exGeo?: string;
  /** JSON of one `{type, params}` or several. */
  recordProcessors?: string;
  maxRecords?: number | string;
  orderby?: string;
  orderBy?: string;
  sortDir?: string;
  output?: string;
  adapter?: string;
  [parameter: string]: unknown;
}

/** What a query gives: an answer as the data service writes it, or what its `output` asks for. */
export type LocalAnswer = ServerJSON | object | string;

type ProcessorClass = new (params: any) => RecordProcessor;

/** The steps that a query may name. */
export const recordProcessors: ReadonlyMap<string, ProcessorClass> = new Map<string, any>([
  ['AttributeLinker', AttributeLinker],
  ['CalculatedFieldProcessor', CalculatedFieldProcessor],
  ['SpatialFilter', SpatialFilter],
  ['UserScript', UserScript],
  ['SLDProcessor', SLDProcessor],
]);

type WriterClass = new (params: WriterParameters) => OutputWriter;

/** The forms of an answer by their names in upper case; all others are answered as the data service does. */
const writersByOutput: ReadonlyMap<string, WriterClass> = new Map<string, WriterClass>([
  ['GEOJSON', GeoJsonWriter],
  ['CSV', CsvWriter],
]);

const ROW_NUMBER = '_SEQ_ID';

const namesIn = (list: unknown): string[] =>
  String(list ?? '')
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);

function loadMetadata({ datasource, layer, connectionId }: LocalQuery): Promise<LayerMetadata> {
  return new Promise((resolve, reject) => {
    const name = String(datasource ?? layer);
    const resource = Resource.getResource(name, String(connectionId));
    const take = (metadata: LayerMetadata | null) => {
      if (metadata) resolve(metadata);
      else reject(new Error(`No resource found for ${name}_${connectionId}`));
    };
    if (resource) resource.loadResourceMetadata(take);
    else take(null);
  });
}

/**
 * The condition under which a row has one of the keys. In a text, values stand between ",", and those of several columns
 * between ":".
 */
function keyCondition(keyName: string, given: unknown, columns: Columns): SqlPart {
  const keyColumns = keyName.split(',').map((name) => columnNamed(name, columns));
  const names = keyColumns.map(comparedColumn);
  const keyValue = String(given ?? '');
  if (names.length === 1) {
    const texts = Array.isArray(given) ? given.map(String) : keyValue.split(',');
    const { sql, values } = listOfTexts(texts.map((text) => comparedText(text, keyColumns[0])));
    return { sql: `${names[0]} IN ${sql}`, values };
  }
  const keys = keyValue.split(',').map((entry) => entry.split(':'));
  const fitting = keys.filter((key) => {
    const isFitting = key.length === names.length;
    if (!isFitting) {
      warn(
        `Error occured in tier2 while parsing query. KeyName and KeyValue do not match. KeyName: ${keyName}. KeyValue: ${key.join(':')}`,
      );
    }
    return isFitting;
  });
  if (fitting.length === 0)
    throw new Error(`None of the keys "${keyValue}" has a value for each of ${keyName}.`);
  // The database finds rows by the first column alone through an index, and not by several with letter case left aside.
  const first = keyCondition(
    keyName.split(',', 1)[0],
    [...new Set(fitting.map(([value]) => value))],
    columns,
  );
  const parts = names.map((_name, i) => `json_extract(value, '$[${i}]')`);
  return {
    sql: `${first.sql} AND (${names.join()}) IN (SELECT ${parts.join()} FROM json_each(?))`,
    values: [
      ...first.values,
      JSON.stringify(fitting.map((key) => key.map((text, i) => comparedText(text, keyColumns[i])))),
    ],
  };
}

function conditionsOf(query: LocalQuery, columns: Columns): SqlPart[] {
  const { keyName, keyValue } = query;
  // A filter may be a number.
  const [filter, subquery] = [query.query ?? query.Query ?? '', query.subquery ?? ''].map(String);
  const byKey = keyName && keyValue !== undefined && keyCondition(keyName, keyValue, columns);
  return [
    ...(byKey ? [byKey] : filter.trim() ? [sqlOfFilter(filter, columns)] : []),
    ...(subquery.trim() ? [sqlOfFilter(subquery, columns)] : []),
  ];
}

/** The geometry that records must meet; null when the query names none. Several may be given, one after the other. */
function inclusionOf({ inGeo, geo, bufferDist, bufferUnit }: LocalQuery): PlanarGeometry | null {
  const text = inGeo || geo;
  if (!text) return null;
  const parts = outerParts(text, ',;|').map(readPlanar);
  const geometry = parts.length === 1 ? parts[0] : planar().factory.createGeometryCollection(parts);
  if (!bufferDist) return geometry;
  return buffer(geometry, Number(bufferDist), bufferUnit || 3);
}

function extentOf(geometry: PlanarGeometry): Extent {
  const box = geometry.getEnvelopeInternal();
  return { xMin: box.getMinX(), yMin: box.getMinY(), xMax: box.getMaxX(), yMax: box.getMaxY() };
}

/** Lets so many records pass, and no more. */
class RecordLimit implements RecordProcessor {
  private passed = 0;

  constructor(private readonly most: number) {}

  process(record: Passed, next: (record: Passed) => void): void {
    next(record && this.passed++ < this.most ? record : null);
  }

  signal(_totalRecords: number, done: () => void): void {
    done();
  }

  getRequiredFields(callback: (fieldNames: string[]) => void): void {
    callback([]);
  }
}

/** The steps that the query asks for by name. None of them is made when there is one that nobody knows. */
function namedProcessors(text: string | undefined, metadata: LayerMetadata): RecordProcessor[] {
  if (!text) return [];
  try {
    const wanted = [JSON.parse(text)].flat();
    const unknown = wanted.find(({ type }) => !recordProcessors.has(type));
    if (unknown) {
      const message = `Error occured in tier2: RecordProcessor "${unknown.type}" is not present.`;
      throw new Error(message);
    }
    return wanted.map(({ type, params = {} }) => {
      const Processor = recordProcessors.get(type)!;
      return new Processor({ ...params, _qel_: { metadata, fields: params.fields } });
    });
  } catch (failure) {
    logError(
      `Error occured in tier2: Error while parsing recordProcessors, ${(failure as Error)?.message ?? failure}`,
    );
    throw failure;
  }
}

const requiredFieldsOf = (processor: RecordProcessor): Promise<string[]> =>
  new Promise((resolve) => {
    processor.getRequiredFields((names: string[] | string) => resolve([names].flat().flatMap(namesIn)));
  });

/** The steps that every row goes through, and the columns that have to be read for them. */
async function planSteps(query: LocalQuery, metadata: LayerMetadata, fields: string[]) {
  const attributes = new Map<string, ServerAttribute>(
    attributesOf(metadata).map((attribute) => [attribute.name, attribute]),
  );
  const isCalculated = (name: string) => {
    const { script, sourceFields } = attributes.get(name)!;
    return Boolean(script && sourceFields);
  };
  const known = fields.filter((name) => attributes.has(name));
  const calculatedFields = known.filter(isCalculated);
  const calculation = new CalculatedFieldProcessor({ calculatedFields, _qel_: { metadata } });
  const sources = calculation.sourceFields.filter((name) => {
    // What stands behind a point belongs to a linked record.
    if (name.includes('.')) return false;
    const isThere = attributes.has(name);
    if (!isThere) {
      const wrong = `A calculated field reads "${name}", which the layer doesn't have.`;
      tellSlip(String(query.datasource ?? query.layer), wrong, 'It is calculated as if that were empty.');
    }
    return isThere;
  });
  const inclusion = inclusionOf(query);
  const { intersectionType = ReturnGeoType.GEOMETRY, exGeo, width, height } = query;
  const others: RecordProcessor[] = [];
  if (inclusion && Number(intersectionType) !== ReturnGeoType.NONE) {
    others.push(
      new SpatialFilter({
        filterOperation: 'intersects',
        filterGeometry: inclusion,
        filterType: intersectionType,
        width: Number(width),
        height: Number(height),
      }),
    );
  }
  if (exGeo) others.push(new SpatialFilter({ filterOperation: 'nintersects', filterGeometry: exGeo }));
  others.push(...namedProcessors(query.recordProcessors, metadata));
  const required = await Promise.all(others.map(requiredFieldsOf));
  return {
    processors: calculatedFields.length > 0 ? [calculation, ...others] : others,
    extent: inclusion && extentOf(inclusion),
    columns: new Set([
      ...known.filter((name) => !isCalculated(name)),
      ...(keyFieldsOf(metadata) ?? ['_QEL_ID']),
      ...sources,
      ...required.flat(),
    ]),
  };
}

/** Runs the rows through the steps. Gives what the writer makes of those that are left. */
function process(
  rows: PlainRow[],
  processors: RecordProcessor[],
  writer: OutputWriter,
): Promise<LocalAnswer> {
  return new Promise((resolve, reject) => {
    const chain = new ProcessorChain(processors, [writer]);
    chain.onEnd.addCallback(resolve);
    chain.onError.addCallback(reject);
    chain.runAll(rows);
    chain.end();
  });
}

/** The data service tells a field without a value as an empty text, which steps and readers of answers rely on. */
function tellNothingAsText(rows: PlainRow[], names: Iterable<string>, columns: Columns): void {
  const texts = [...names].filter((name) => {
    return !name.startsWith('_') && columns.get(name.toUpperCase())?.holds !== 'numbers';
  });
  for (const row of rows) for (const name of texts) row[name] ??= '';
}

function readRows(options: ConstructorParameters<typeof WebSqlAdapter>[0]): Promise<PlainRow[]> {
  return new Promise((resolve, reject) => {
    const adapter = new WebSqlAdapter(options);
    adapter.connect((reader) => {
      const rows: PlainRow[] = [];
      reader.onData.addCallback((row) => rows.push(row));
      reader.onEnd.addCallback(() => resolve(rows));
      reader.onError.addCallback(reject);
      reader.read();
    });
    adapter.close();
  });
}

async function answer(query: LocalQuery): Promise<LocalAnswer> {
  const output = String(query.output ?? '').toUpperCase();
  if (output === 'INDEXEDDB' || String(query.adapter).toUpperCase() === 'INDEXEDDB') {
    throw new Error('The device keeps no records of that kind: "indexedDB".');
  }
  const metadata = query.metadata ?? (await loadMetadata(query));
  if (query.inGeo || query.geo || query.exGeo || query.recordProcessors) await loadPlanarLibrary();
  const columns = columnsOf(attributesOf(metadata));
  const all = () =>
    attributesOf(metadata).flatMap(({ name }) => (name.toUpperCase() === ROW_NUMBER ? [] : name));
  const asked = namesIn(query.fields ?? '*').flatMap((name) => (name === '*' ? all() : name));
  const fields = [...new Set(asked)];
  const conditions = conditionsOf(query, columns);
  const steps = await planSteps(query, metadata, fields);
  const maxRecords = Number.parseInt(String(query.maxRecords), 10) || 0;
  const isSpatial = steps.extent !== null || Boolean(query.exGeo);
  if (isSpatial && maxRecords > 0) steps.processors.push(new RecordLimit(maxRecords));
  const Writer = writersByOutput.get(output) ?? DefaultWriter;
  const rows = await readRows({
    dbName: String(query.dbName),
    tableName: String(query.tableName),
    columns,
    fields: [...steps.columns],
    conditions,
    extent: steps.extent,
    orderBy: query.orderby ?? query.orderBy,
    sortDir: query.sortDir,
    maxRecords: isSpatial ? null : maxRecords,
  });
  tellNothingAsText(rows, steps.columns, columns);
  const writer = new Writer({ datasource: query.datasource ?? query.layer, fields: fields.join() });
  return process(rows, steps.processors, writer);
}

/** Answers a query from a table of the device. The callback comes once, with an error or with the answer. */
export function HandleRequest(
  query: LocalQuery,
  callback: (error: Error | null, output: LocalAnswer | null) => void,
): void {
  answer(query).then(
    (output) => callSafely(callback, null, output),
    (failure) => callSafely(callback, failure, null),
  );
}
