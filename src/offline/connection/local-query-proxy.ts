import { listingKeyOf, normalizeParameters } from '../../foundation/connection/query-proxy.ts';
import {
  type CacheMarks,
  type ErrorCallback,
  type IQueryProxy,
  type RequestParameters,
  type ServerAttribute,
  type ServerJSON,
  type ServiceError,
  type SuccessCallback,
  serviceErrorOf,
} from '../../foundation/connection/types.ts';
import { resolveName } from '../../foundation/names/names.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { debug, error as logError, warn } from '../../foundation/util/log.ts';
import { isDamage } from '../../platform/database/damage.ts';
import { type Database, openDatabase, type Row, type SqlValue } from '../../platform/database/database.ts';
import { quoted } from '../../platform/database/quoted.ts';
import { DEFAULT_KEYFIELD } from '../../records/key-fields.ts';
import { standardResourceName } from '../../records/resource-names.ts';
import { attributesOf, type LayerMetadata } from '../../resources/metadata.ts';
import { type CompiledStyle, compileStyle } from '../../styles/compiler/compiled-style.ts';
import { SLDCompiler } from '../../styles/compiler/sld-compiler.ts';
import { bucketsOf, countTiles, directoryAnswer } from '../query/buckets/directory.ts';
import { HandleRequest, type LocalAnswer, type LocalQuery } from '../query/engine.ts';
import { LocalError, NotOnDevice } from './request.ts';

/** What the back end asks of the connection that it belongs to. */
export interface OwningConnection {
  attachSourceFields(request: RequestParameters, fields: unknown): string;
}

/** A table of the device with what is known of its resource. */
interface LocalTable {
  name: string;
  /** The metadata as the database keeps it. */
  text: string | null;
  metadata: LayerMetadata | null;
}

/** The error that the data service would tell of a failed statement. */
function databaseError(failure: Error): ServiceError {
  logError(`Error in execute local query: ${failure.message}`);
  return {
    Response: { Error: { code: -1, id: -1, message: failure.message }, status: 'error' },
  } as ServiceError;
}

/** Exactly one of the callbacks is called, and never within the call. */
function respond<Answer>(
  answer: Promise<Answer>,
  success?: SuccessCallback<Answer>,
  error?: ErrorCallback,
): void {
  answer.then(
    (given) => callSafely(success, given),
    (failure) => callSafely(error, failure),
  );
}

/** Wishes that need more than the present records of a table: geometries found elsewhere, the past, a result that is kept. */
const FOR_SERVICE = ['inclusiongeosource', 'exclusiongeosource', 'viewintime', 'cache'];

const wholeNumber = (value: unknown) => Number.parseInt(String(value), 10) || 0;

/** Answers the calls of the local connection from the tables and the kept files of the device. */
export class LCQueryProxy implements IQueryProxy {
  private readonly database: Database;
  private readonly databaseName: string;
  /** The tables that were asked last, by the resources in lower case. */
  private readonly tables = new Map<string, LocalTable>();
  /** The look-ups of tables that are under way: the buckets of a view ask for the same one. */
  private readonly lookUps = new Map<string, Promise<LocalTable | undefined>>();

  constructor(
    private readonly connection: OwningConnection,
    { name }: { name: string },
  ) {
    this.databaseName = name;
    this.database = openDatabase(name);
  }

  /** Reads the list of tables. Before the first of them is made there is no such list either. */
  private read(sql: string, values: SqlValue[]): Promise<Row[]> {
    return this.database.read(sql, values).catch((failure) => {
      throw Object.assign(new NotOnDevice(failure.message), databaseError(failure));
    });
  }

  /** The table that holds a resource's records; undefined before its first load has ended. */
  private tableOf(resourceName: string): Promise<LocalTable | undefined> {
    const key = resourceName.toLowerCase();
    const known = this.lookUps.get(key);
    if (known) return known;
    const lookUp = this.lookUp(key).finally(() => this.lookUps.delete(key));
    this.lookUps.set(key, lookUp);
    return lookUp;
  }

  private async lookUp(key: string): Promise<LocalTable | undefined> {
    // Folders may be written with "/" between them too.
    const names = [key, standardResourceName(key)];
    const rows = await this.read('SELECT * FROM LastSyncIdTable WHERE resourceName IN (?, ?)', names);
    const [{ tableName: name, metadata: text, isLoaded } = {} as Row] = rows;
    const known = this.tables.get(key);
    if (known && known.name === name && known.text === text && isLoaded !== 0) return known;
    this.tables.delete(key);
    if (rows.length !== 1 || !name || isLoaded === 0) return undefined;
    const table: LocalTable = { name, text, metadata: JSON.parse(text ?? 'null') };
    this.tables.set(key, table);
    return table;
  }

  // Files and listings.

  getFile(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    const { file, outputformat } = normalizeParameters(params);
    if (!file) throw new LocalError("Connection.getFile: Missing required parameter 'file'!");
    const isObject = !outputformat && /\.(xml|json)$/i.test(file);
    const context = isObject ? { outputFormat: 'json' } : { outputFormat: outputformat };
    const missing = 'Error in getFile: File not available in cache';
    respond(this.readKept('getfile', String(file), context, missing), success, error);
  }

  private async readKept(
    service: string,
    key: string,
    context: RequestParameters,
    missing: string,
  ): Promise<unknown> {
    const cache = resolveName('Qel.Core.Cache');
    const [content, marks] = await new Promise<[content?: any, marks?: CacheMarks]>((resolve) => {
      if (cache) cache.get(service, key, context, (...kept) => resolve(kept));
      else resolve([]);
    });
    if (content && (marks?.isError || serviceErrorOf(content))) throw content;
    if (content) return content;
    debug(`${missing}: ${key}`);
    throw new NotOnDevice(`${missing}.`);
  }

  /** Describes layers, takes one away, or lists a folder, as `queryName` says. */
  browse(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    const queryName = String(params.queryName ?? '').toLowerCase();
    if (queryName.includes('browselayers')) respond(this.describe(params), success, error);
    else if (queryName.includes('managelayers')) respond(this.manage(params), success, error);
    else {
      const missing = 'Error in browsePath: Path not available in cache';
      respond(this.readKept('browsepath', listingKeyOf(params), params, missing), success, error);
    }
  }

  /** There is nowhere to write to: files belong to the data service. */
  putFile(_params: RequestParameters, _success?: SuccessCallback, error?: ErrorCallback): void {
    respond(Promise.reject(new LocalError('Files can not be written on this device.')), undefined, error);
  }

  // Layers.

  private async describe({ layers }: RequestParameters): Promise<{ Layers: { Layer?: LayerMetadata[] } }> {
    // As for a single table, folders may be written with "/" between them too.
    const names = String(layers ?? '')
      .toLowerCase()
      .split(',')
      .flatMap((name) => [name.trim(), standardResourceName(name.trim())]);
    const places = names.map(() => '?').join();
    const sql = `SELECT metadata FROM LastSyncIdTable WHERE resourceName IN (${places})`;
    const rows = await this.read(sql, names);
    const known = rows.flatMap(({ metadata }) => (metadata ? [JSON.parse(metadata) as LayerMetadata] : []));
    return { Layers: known.length > 0 ? { Layer: known } : {} };
  }

  /** Only layers that the data service doesn't have can be taken away here. */
  private async manage({ action, folder = '', layer = '' }: RequestParameters): Promise<void> {
    if (!action) throw new LocalError('Missing required parameter "action".');
    if (String(action).toUpperCase() !== 'DELETE') {
      throw new LocalError(`"action" is invalid. Only 'Delete' is supported.`);
    }
    const resourceName = `${folder}/${layer}`.toLowerCase();
    let refusal: LocalError | undefined;
    const removed = this.database.transaction((transaction) => {
      const find = 'SELECT tableName, nextSyncId FROM LastSyncIdTable WHERE resourceName = ?';
      transaction.execute(find, [resourceName], ({ rows: [row] }) => {
        if (!row) refusal = new LocalError(`Resource '${layer}' does not exist in folder '${folder}'.`);
        else if (row.nextSyncId > 0) {
          refusal = new LocalError(`You do not have access to modify folder "${folder}".`);
        } else {
          transaction.execute('DELETE FROM LastSyncIdTable WHERE resourceName = ?', [resourceName]);
          transaction.execute(`DROP TABLE ${quoted(row.tableName)}`);
        }
      });
    });
    await removed.catch((failure) => {
      throw databaseError(failure);
    });
    if (refusal) throw refusal;
  }

  // Records.

  query(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    const isComplete = params?.datasource && typeof success === 'function' && typeof error === 'function';
    const answer = isComplete
      ? this.findRecords(params)
      : Promise.reject(new LocalError('Error in GetQuery: Invalid parameters'));
    respond(answer, success, error);
  }

  private async findRecords(params: RequestParameters): Promise<LocalAnswer> {
    const wish = FOR_SERVICE.find((name) => params[name] && String(params[name]).toLowerCase() !== 'false');
    if (wish) throw new NotOnDevice(`The device can not answer a query with "${wish}".`);
    const datasource = String(params.datasource).toLowerCase();
    const fields = params.fields && this.connection.attachSourceFields(params, params.fields);
    const request = { ...params, datasource, ...(fields && { fields }) };
    const known = this.tables.get(datasource);
    const current = this.tableOf(datasource);
    if (known) {
      // The table is asked at once. Its answer counts when nothing has changed there.
      const answer = this.askTable(known, request);
      answer.catch(() => {});
      if ((await current) === known) return answer;
    }
    const table = await current;
    if (table) return this.askTable(table, request);
    debug(`Could not find local table for resource: ${datasource}`);
    throw new NotOnDevice('Cannot get table name.');
  }

  private async askTable({ name, metadata }: LocalTable, request: RequestParameters): Promise<LocalAnswer> {
    const { datasource, fields } = request;
    if (!metadata) {
      throw new LocalError(`Cannot find resource name [${datasource}] in LastSyncIdTable.`);
    }
    const query: LocalQuery = {
      ...request,
      tableName: name,
      metadata,
      dbName: this.databaseName,
    };
    const answer = await new Promise<LocalAnswer>((resolve, reject) =>
      HandleRequest(query, (failure, output) => {
        if (failure && isDamage(failure)) reject(new NotOnDevice(failure.message));
        else if (failure) reject({ Response: { Error: failure } });
        else resolve(output!);
      }),
    );
    const results = (answer as ServerJSON).Response?.Results;
    if (request.isExpected && metadata.part && results && !results.Data?.Row) {
      throw new NotOnDevice('The device holds a part of the layer, without that record.');
    }
    const schema = results?.Schema?.ElementType;
    if (schema) schema.AttributeType = describedBy(attributesOf(metadata), fields);
    return answer;
  }

  /** Gives the rules of a style, which the data service only gives the text of. */
  getLDR(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    const { sld, sld_body: body } = params;
    const compile = async () => {
      if (body) return compileStyle(String(body));
      const style = await new Promise<CompiledStyle | null>((done) => new SLDCompiler().compile(sld, done));
      if (!style) throw new LocalError(`File not found ${sld}`);
      return style;
    };
    respond(compile(), success, error);
  }

  /** Tells which buckets lie in the tiles. What could not be read is an error, so that it is asked for again. */
  getDD(params: RequestParameters, success?: SuccessCallback, error?: ErrorCallback): void {
    respond(this.listBuckets(params), success, error);
  }

  private async listBuckets({ layer, cftid, ...wishes }: RequestParameters): Promise<ServerJSON> {
    const tiles = [cftid ?? []].flat().flatMap((text) => String(text).split(',').filter(Boolean));
    if (tiles.length === 0) return directoryAnswer([]);
    const maxCftidLevel = wholeNumber(wishes.maxCftidLevel);
    const lowest = wholeNumber(wishes.minCftidLevel);
    if (lowest < 0) warn('minCftidLevel must not be negative');
    const table = await this.tableOf(String(layer));
    if (!table) throw new NotOnDevice('Cannot get table name.');
    const rows = await Promise.all(
      tiles.map(async (tile) => {
        const minCftidLevel = lowest || tile.length;
        if (maxCftidLevel > 0 && maxCftidLevel < minCftidLevel) {
          const limit = lowest ? `minCftidLevel (${lowest})` : `level of CFTID (${tile})`;
          warn(`maxCftidLevel (${maxCftidLevel}) cannot be less than ${limit}`);
        }
        const counts = await countTiles(this.database, table.name, tile, maxCftidLevel).catch((failure) => {
          throw databaseError(failure);
        });
        return bucketsOf(counts, { minBucketSize: wishes.minBucketSize, minCftidLevel, maxCftidLevel });
      }),
    );
    return directoryAnswer(rows.flat());
  }
}

/** The description of the fields that were asked for, in the order of the schema; of all when there is no list. */
function describedBy(attributes: ServerAttribute[], fields: string | undefined): ServerAttribute[] {
  if (!fields?.trim() || fields.trim() === '*') return attributes;
  const names = new Set(fields.split(',').map((name) => name.trim()));
  if (names.has('*')) return attributes;
  const asked = attributes.filter(({ name }) => names.has(name));
  return asked.length > 0 ? asked : attributes.filter(({ name }) => name === DEFAULT_KEYFIELD);
}
